/*
 * Checks square and cube roots, their reciprocals, the powers 2/3 and 3/2, the hypotenuse and two
 * kinds of remainder, in double and float. Roots and hypotenuses are held to an error bound
 * against Real, remainders to the exact result of MPFR. Tables of special cases fix signs, status
 * codes and NaN bits, then again with subnormal numbers flushed, where kernels differ in what they
 * do. Forms with increments and with a level in their name are called separately, since they may
 * round or flush differently from the plain call.
 */
#include "support/vector_math.hpp"

using namespace test;

namespace {

constexpr double smallest = 0x1p-1074, largest = std::numeric_limits<double>::max();
// The limits of float are kept as doubles, where small multiples and 0x1p-126 - smallest_float are
// exact. They are also representable in float, so nothing is lost when they are passed on.
constexpr double smallest_float = 0x1p-149, largest_float = std::numeric_limits<float>::max();

}  // namespace

TEST(Sqrt, IsAccurate) {
  ACCURACY(dSqrt, sqrt(x), {1, 4}, {smallest, 1e-300}, {1e-10, largest});
  ACCURACY(sSqrt, sqrt(x), {1, 4}, {smallest_float, 1e-37}, {1e-10, largest_float});
}
TEST(Sqrt, SpecialValues) {
  // The root of -0.0 is -0.0, but the least negative number below it is already outside the
  // domain.
  SPECIAL(dSqrt, {0, 0}, {-0.0, -0.0}, {inf, inf}, {-1, qnan, ZEM_DOMAIN}, {-smallest, qnan, ZEM_DOMAIN},
          {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sSqrt, {0, 0}, {-0.0, -0.0}, {inf, inf}, {-1, qnan, ZEM_DOMAIN}, {-smallest_float, qnan, ZEM_DOMAIN},
          {-inf, qnan, ZEM_DOMAIN}, {smallest_float * 2, 0x1p-74});
  // A NaN keeps its sign and payload and becomes quiet, whereas negative infinity gives a positive
  // NaN.
  SAME_BITS(dSqrt, {0xFFF0000000000005, 0xFFF8000000000005}, {0xFFF0000000000000, 0x7FF8000000000000});
  SAME_BITS(sSqrt, {0xFF800005, 0xFFC00005}, {0xFF800000, 0x7FC00000});
  const FlushToZero mode;
  // In this mode the square root hands a subnormal argument back unchanged, a negative one too and
  // without a domain error.
  SPECIAL(dSqrt, {smallest, smallest}, {-smallest, -smallest}, {0x1p-1022, 0x1p-511});
  SPECIAL(sSqrt, {smallest_float, smallest_float}, {-smallest_float, -smallest_float});
}

TEST(InvSqrt, IsAccurate) {
  ACCURACY(dInvSqrt, Real(1) / sqrt(x), {1, 4}, {smallest, 1e-290}, {1e-10, largest});
  ACCURACY(sInvSqrt, Real(1) / sqrt(x), {1, 4}, {smallest_float, 1e-37}, {1e-10, largest_float});
}
TEST(InvSqrt, SpecialValues) {
  // A zero passes its sign on to the infinity and is reported as a singularity, not as a domain
  // error. The least subnormal number needs no such care: its result, 2^537, is far from overflow.
  SPECIAL(dInvSqrt, {0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {inf, 0}, {-1, qnan, ZEM_DOMAIN},
          {smallest, 0x1p537}, {0x1p1022, 0x1p-511}, {-smallest, qnan, ZEM_DOMAIN});
  // 0x1p-126 - smallest_float is the largest subnormal float, 2^-126 * (1 - 2^-23). Its reciprocal
  // root is a trace above 2^63 * (1 + 2^-24), halfway between two floats, and so must round up.
  SPECIAL(sInvSqrt, {0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {inf, 0}, {-1, qnan, ZEM_DOMAIN},
          {smallest_float * 2, 0x1p74}, {0x1p-126 - smallest_float, 0x1.000002p63},
          {-smallest_float, qnan, ZEM_DOMAIN});
  // The sign of the new NaN depends on the argument: negative for -inf, positive for -1.
  SAME_BITS(dInvSqrt, {0xFFF0000000000005, 0xFFF8000000000005}, {0xFFF0000000000000, 0xFFF8000000000000},
            {0xBFF0000000000000, 0x7FF8000000000000});
  SAME_BITS(sInvSqrt, {0xFF800005, 0xFFC00005}, {0xFF800000, 0xFFC00000}, {0xBF800000, 0x7FC00000});
  const FlushToZero mode;
  // Here a flushed argument acts as a zero of its sign, unlike in Sqrt, which returns it.
  SPECIAL(dInvSqrt, {smallest, inf, ZEM_SINGULARITY}, {-smallest, -inf, ZEM_SINGULARITY});
  SPECIAL(sInvSqrt, {smallest_float, inf, ZEM_SINGULARITY}, {-smallest_float, -inf, ZEM_SINGULARITY});
  // The reciprocal of a float above 2^126 is subnormal, but its root is not: for the largest float
  // it is about 5.4e-20. The mode must therefore cost no accuracy here.
  ACCURACY(sInvSqrt, Real(1) / sqrt(x), {1e37, largest_float});
}

TEST(Cbrt, IsAccurate) {
  ACCURACY(dCbrt, cbrt(x), {1, 8}, {-1e-300, 1e-300}, {-largest, largest});
  ACCURACY(sCbrt, cbrt(x), {1, 8}, {-1e-37, 1e-37}, {-largest_float, largest_float});
}
TEST(Cbrt, SpecialValues) {
  // Exact cubes must give exact roots: the exponent -1074 is divisible by 3, so the least
  // subnormal number has the root 2^-358.
  SPECIAL(dCbrt, {0, 0}, {-0.0, -0.0}, {inf, inf}, {-inf, -inf}, {-27, -3}, {1000, 10}, {0.001, 0.1},
          {smallest, 0x1p-358}, {-1e-310, -4.641588833612774e-104}, {largest, 5.643803094122362e+102});
  SPECIAL(sCbrt, {0, 0}, {-0.0, -0.0}, {inf, inf}, {-inf, -inf}, {-27, -3}, {1000, 10}, {0x1p-126, 0x1p-42},
          {-smallest_float * 4, -0x1p-49}, {0x1p-126 - smallest_float, 0x1.fffffep-43});
  SAME_BITS(dCbrt, {0xFFF0000000000005, 0xFFF8000000000005});
  SAME_BITS(sCbrt, {0xFF800005, 0xFFC00005});
  const FlushToZero mode;
  // The two precisions part here: dCbrt flushes a subnormal argument to a zero of its sign, while
  // sCbrt returns it as it is.
  SPECIAL(dCbrt, {smallest, 0}, {-smallest, -0.0});
  SPECIAL(sCbrt, {smallest_float, smallest_float}, {-smallest_float, -smallest_float});
}

TEST(InvCbrt, IsAccurate) {
  ACCURACY(dInvCbrt, Real(1) / cbrt(x), {1, 8}, {smallest, 1e-300}, {-largest, -1});
  ACCURACY(sInvCbrt, Real(1) / cbrt(x), {1, 8}, {smallest_float, 1e-37}, {-largest_float, -1});
}
TEST(InvCbrt, SpecialValues) {
  // Infinities lead to zeros of their own sign, and the least negative subnormal number to -2^358,
  // well within range.
  SPECIAL(dInvCbrt, {0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {inf, 0}, {-inf, -0.0}, {-8, -0.5},
          {27, 1 / 3.0}, {-smallest, -0x1p358});
  SPECIAL(sInvCbrt, {0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {inf, 0}, {-inf, -0.0}, {-8, -0.5},
          {27, 1 / 3.0}, {-smallest_float * 4, -0x1p49});
  SAME_BITS(dInvCbrt, {0xFFF0000000000005, 0xFFF8000000000005});
  SAME_BITS(sInvCbrt, {0xFF800005, 0xFFC00005});
  const FlushToZero mode;
  SPECIAL(dInvCbrt, {-smallest, -inf, ZEM_SINGULARITY});
  SPECIAL(sInvCbrt, {smallest_float, inf, ZEM_SINGULARITY});
}

TEST(Pow2o3, IsAccurate) {
  // The square is formed in Real, whose exponents reach far beyond those of double: 1e-300 squared
  // would vanish in double, though the result, 1e-200, is ordinary.
  ACCURACY(dPow2o3, cbrt(x * x), {1, 8}, {-1e-300, 1e-300}, {-largest, largest});
  ACCURACY(sPow2o3, cbrt(x * x), {1, 8}, {-1e-37, 1e-37}, {-largest_float, largest_float});
}
TEST(Pow2o3, SpecialValues) {
  // The square removes the sign, so -0.0 gives 0 and -inf gives inf. For the least subnormal
  // number the exponent is -1074 * 2 / 3 = -716.
  SPECIAL(dPow2o3, {-0.0, 0}, {-inf, inf}, {-27, 9}, {1000, 100}, {0.001, 0.01}, {smallest, 0x1p-716},
          {-1e-310, 2.1544346900318794e-207});
  SPECIAL(sPow2o3, {-0.0, 0}, {-inf, inf}, {-8, 4}, {1000, 100}, {0x1p-126, 0x1p-84}, {-smallest_float * 4, 0x1p-98});
  SAME_BITS(dPow2o3, {0xFFF0000000000005, 0xFFF8000000000005});
  SAME_BITS(sPow2o3, {0xFF800005, 0xFFC00005});
}
// Calls with other increments compute by another method.
TEST(Pow2o3, KeepsItsStridedBits) {
  const double a[] = {5.221769981853581, 6.873775482177734};
  const float a_float[] = {float(a[0]), float(a[1])};
  double r[3];
  float r_float[3];
  _zemdPow2o3I(2, a, 1, r, 1);
  // Checked before the next call, which writes to the same element. Only the increment of the
  // result changes between the two, and the last digits with it.
  EXPECT_EQ(r[0], 3.009852118847651);
  _zemdPow2o3I(2, a, 1, r, 2);
  EXPECT_EQ(r[0], 3.0098521188476504);
  _zemsPow2o3I(2, a_float, 1, r_float, 1);
  EXPECT_EQ(r_float[1], 3.615182638168335f);
  _zemsPow2o3I(2, a_float, 1, r_float, 2);
  // This is the second result again, now two places on; with increment 1 it was 3.6151826.
  EXPECT_EQ(r_float[2], 3.615182399749756f);
  const float three_cubed = 27;
  _zemsPow2o3_21(1, &three_cubed, r_float);
  // One unit below 9: this level's own rounding is wanted, not the exact power.
  EXPECT_EQ(r_float[0], 0x1.1ffffep3f);
}

TEST(Pow3o2, IsAccurate) {
  // The upper ends keep the result finite: 3e205^1.5 is about 1.64e308 and 4.8e25^1.5 about
  // 3.3e38, both just under the largest number of their type.
  ACCURACY(dPow3o2, x * sqrt(x), {1, 4}, {1e-200, 1e-190}, {1e-10, 3e205});
  ACCURACY(sPow3o2, x * sqrt(x), {1, 4}, {2e-25, 1e-20}, {1e-10, 4.8e25});
}
TEST(Pow3o2, SpecialValues) {
  // The first two large arguments are neighbours: one overflows to infinity without an error, the
  // one below it still gives the largest finite number. At the other end 2^-716 gives 2^-1074, the
  // least number there is.
  SPECIAL(dPow3o2, {0, 0}, {-0.0, 0}, {inf, inf}, {-1, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN},
          {0x1.965fea53d6e3dp682, inf}, {0x1.965fea53d6e3cp682, largest}, {0x1p-716, smallest},
          {0x1.feffffffffffp-717, 0}, {0x1p-700, 0x1p-1050}, {smallest, 0});
  SPECIAL(sPow3o2, {0, 0}, {-0.0, 0}, {inf, inf}, {-1, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN}, {0x1.428a3p85, inf},
          {0x1p-98, 0x1p-147}, {0x1.fffffep-102, 0}, {smallest_float, 0});
  SAME_BITS(dPow3o2, {0xFFF0000000000005, 0xFFF8000000000005}, {0xBFF0000000000000, 0x7FF8000000000000});
  SAME_BITS(sPow3o2, {0xFF800005, 0xFFC00005}, {0xBF800000, 0x7FC00000});
  const FlushToZero mode;
  // A negative subnormal number stays a domain error in this mode, unlike in Sqrt. 2^-700 is
  // normal, but its result, 2^-1050, is not and is flushed.
  SPECIAL(dPow3o2, {smallest, 0}, {-smallest, qnan, ZEM_DOMAIN}, {0x1p-700, 0});
  SPECIAL(sPow3o2, {smallest_float, 0}, {-smallest_float, qnan, ZEM_DOMAIN}, {0x1p-98, 0});
}

TEST(Hypot, IsAccurate) {
  ACCURACY2(dHypot, hypot(x, y), {-4, 4}, {1, 9});
  // Squares of numbers this small or large leave the range of double, though the hypotenuse itself
  // does not.
  ACCURACY2(dHypot, hypot(x, y), {1e-320, 1e300}, {1e-310, 1e305});
  ACCURACY2(sHypot, hypot(x, y), {-4, 4}, {1, 9});
  ACCURACY2(sHypot, hypot(x, y), {1e-44, 1e38}, {1e-40, 1e38});
}
TEST(Hypot, SpecialValues) {
  // An infinity wins over a NaN in either place, since the length is infinite whatever the other
  // side is. 1e308 twice must still be finite, and 3, 4 and 5 units of the least subnormal number
  // must come out exactly.
  SPECIAL2(dHypot, {0, -0.0, 0}, {inf, qnan, inf}, {qnan, -inf, inf}, {qnan, 1, qnan}, {1, qnan, qnan}, {-inf, 2, inf},
           {1e308, 1e308, 1.4142135623730951e308}, {largest, largest, inf}, {3 * smallest, 4 * smallest, 5 * smallest},
           {0, -smallest, smallest}, {1e200, 0, 1e200});
  SPECIAL2(sHypot, {0, -0.0, 0}, {inf, qnan, inf}, {qnan, -inf, inf}, {qnan, 1, qnan}, {1, qnan, qnan}, {-inf, 2, inf},
           {0x1p127, 0x1p127, 0x1.6a09e6p127}, {3e38, 4e38, inf},
           {3 * smallest_float, 4 * smallest_float, 5 * smallest_float}, {1e30, 0, 1e30});
}
// The high level computes by another method when the increments are not 1.
template <class T>
void strided_hypot_is_accurate(void (*hypot_strided)(int, const T*, int, const T*, int, T*, int)) {
  // For float the squares of the first operand reach from 1e-50 to 1e50, beyond the type at both
  // ends.
  const std::vector<T> a = sample<T>({1e-25, 1e25}, 3000), b = sample<T>({1e-3, 1e3}, 3000);
  // Twice the length, because results are written with increment 2; that increment alone is enough
  // to leave the plain form.
  std::vector<T> r(2 * a.size());
  hypot_strided(int(a.size()), a.data(), 1, b.data(), 1, r.data(), 2);
  for (std::size_t i = 0; i < a.size(); ++i) {
    ASSERT_LE(ulps(r[2 * i], hypot(Real(a[i]), Real(b[i]))), 0.99) << a[i] << ", " << b[i];
  }
}
TEST(Hypot, IsAccurateStrided) {
  strided_hypot_is_accurate(_zemdHypotI);
  strided_hypot_is_accurate(_zemsHypotI);
}
TEST(Hypot, IsExactForPythagoras) {
  // A negative side counts by its size. 20 and 99 give 101, as 400 + 9801 = 10201.
  const double a[] = {3, -5, 20}, b[] = {4, 12, 99};
  double r[6] = {};
  _zemdHypot(3, a, b, r);
  EXPECT_TRUE(r[0] == 5 && r[1] == 13 && r[2] == 101);
  _zemdHypotI(3, a, 1, b, 1, r, 2);
  // r[0] was 5 before this call, so it is r[2], which held 101, and r[4], which held 0, that show
  // the results were placed by the increment.
  EXPECT_TRUE(r[0] == 5 && r[2] == 13 && r[4] == 101);
}

// Pairs of all magnitudes, with quotients from none to huge and many near a half.
template <class T>
void remainders_are_exact(const char* name, void (*function)(int, const T*, const T*, T*),
                          int (*exact)(mpfr_t, mpfr_srcptr, mpfr_srcptr, mpfr_rnd_t)) {
  const double top = std::numeric_limits<T>::max(), bottom = std::numeric_limits<T>::denorm_min();
  std::vector<T> a, b, quotients = sample<T>({-1e5, 1e5}, 60);
  for (T y : sample<T>({bottom, top}, 60)) {
    for (T x : sample<T>({-top, top}, 60)) a.push_back(x), b.push_back(y);
    // Whole multiples of y / 2 make quotients at or next to a tie, where the rounding rule decides
    // the remainder. For large y the product may overflow to infinity.
    for (T q : quotients) a.push_back(std::round(q) * T(0.5) * y), b.push_back(y);
    // y itself, its neighbour towards zero, the half, the number just above the half, and the
    // least subnormal number: these surround the points where the quotient changes.
    for (T x : {y, std::nextafter(y, T(0)), y / 2, std::nextafter(y / 2, y), T(bottom)}) a.push_back(x), b.push_back(y);
  }
  std::vector<T> r(a.size());
  function(int(a.size()), a.data(), b.data(), r.data());
  for (std::size_t i = 0; i < a.size(); ++i) {
    // These are products that overflowed above. They go through the kernel with the rest but are
    // not compared.
    if (std::isinf(a[i])) continue;
    // The remainder of two numbers of type T is itself a number of that type, so the conversion
    // from Real drops nothing and equality can be asked for.
    const T wanted = Real::make([&](auto out) { exact(out, Real(a[i]).v, Real(b[i]).v, MPFR_RNDN); }).template to<T>();
    ASSERT_TRUE(same(r[i], wanted)) << name << " " << std::hexfloat << a[i] << ", " << b[i] << " gives " << r[i]
                                    << ", not " << wanted;
  }
}
TEST(Remainder, IsExact) {
  // The same pairs serve both functions: mpfr_remainder rounds the quotient to the nearest
  // integer, ties to even, and mpfr_fmod cuts it towards zero.
  remainders_are_exact("dRemainder", _zemdRemainder, mpfr_remainder);
  remainders_are_exact("sRemainder", _zemsRemainder, mpfr_remainder);
  remainders_are_exact("dFmod", _zemdFmod, mpfr_fmod);
  remainders_are_exact("sFmod", _zemsFmod, mpfr_fmod);
}
TEST(Remainder, SpecialValues) {
  // Ties go to the even quotient: 7 / 2 = 3.5 becomes 4, leaving -1, and 2 / 4 = 0.5 becomes 0,
  // leaving 2. In the last case the quotient 1.5 becomes 2, and twice the divisor would overflow,
  // yet the result is finite.
  SPECIAL2(dRemainder, {7, 2, -1}, {6, 4, -2}, {2, 4, 2}, {-4, 2, -0.0}, {4, -2, 0}, {-0.0, 3, -0.0}, {-5, inf, -5},
           {1, 0, qnan, ZEM_DOMAIN}, {inf, 0, qnan, ZEM_DOMAIN}, {inf, 2, qnan}, {qnan, 0, qnan},
           {0x1.8p1023, 0x1p1023, -0x1p1022});
  SPECIAL2(sRemainder, {7, 2, -1}, {6, 4, -2}, {2, 4, 2}, {-4, 2, -0.0}, {4, -2, 0}, {-0.0, 3, -0.0}, {-5, inf, -5},
           {1, 0, qnan, ZEM_DOMAIN}, {inf, 0, qnan, ZEM_DOMAIN}, {inf, 2, qnan}, {qnan, 0, qnan});
  // The result takes the sign of the dividend, also when it is zero. A zero divisor or an infinite
  // dividend is reported as a singularity; dRemainder calls the first a domain error and reports
  // nothing for infinity over 2.
  SPECIAL2(dFmod, {-5.5, 2, -1.5}, {5.5, -2, 1.5}, {-6, 3, -0.0}, {-0.0, 3, -0.0}, {-5, inf, -5},
           {1, 0, qnan, ZEM_SINGULARITY}, {inf, 2, qnan, ZEM_SINGULARITY}, {inf, largest, qnan, ZEM_SINGULARITY},
           {qnan, 0, qnan}, {0x1p40 + 0.5, 1, 0.5}, {-0x1p53, 1, -0.0});
  SPECIAL2(sFmod, {-5.5, 2, -1.5}, {5.5, -2, 1.5}, {-6, 3, -0.0}, {-0.0, 3, -0.0}, {-5, inf, -5},
           {1, 0, qnan, ZEM_SINGULARITY}, {inf, 2, qnan, ZEM_SINGULARITY}, {inf, largest_float, qnan, ZEM_SINGULARITY},
           {qnan, 0, qnan});
  const double one = 1, zero = 0;
  const float one_float = 1, zero_float = 0;
  double r;
  float r_float;
  _zemdRemainder(1, &one, &zero, &r);
  // The sign of a NaN shows in no comparison, so it is read directly. Of the three kernels asked
  // here only dRemainder gives a negative one.
  EXPECT_TRUE(std::signbit(r));
  _zemsRemainder(1, &one_float, &zero_float, &r_float);
  EXPECT_FALSE(std::signbit(r_float));
  _zemdFmod(1, &one, &zero, &r);
  EXPECT_FALSE(std::signbit(r));
}
// The mode decides about a subnormal result only for Fmod of floats.
TEST(Remainder, OfSubnormalNumbers) {
  const FlushToZero mode;
  // 8 / 3 rounds to 3, and 8 - 9 leaves -1 unit. In the second case 1 is 2^1074 units, and an even
  // power of 2 leaves 1 when divided by 3, which takes a quotient of over a thousand bits.
  SPECIAL2(dRemainder, {8 * smallest, 3 * smallest, -smallest}, {1, 3 * smallest, smallest});
  SPECIAL2(dFmod, {8 * smallest, 3 * smallest, 2 * smallest}, {-2 * smallest, 3 * smallest, -2 * smallest});
  // -8 units leave -2, which is flushed to -0.0. A dividend smaller than the divisor is the result
  // already and comes back unflushed.
  SPECIAL2(sFmod, {-8 * smallest_float, 3 * smallest_float, -0.0},
           {2 * smallest_float, 3 * smallest_float, 2 * smallest_float});
}

// These kernels follow the caller's own treatment of subnormal numbers, their other forms and levels the thread's mode.
TEST(Roots, OfSubnormalNumbersByCallersOrThreadsMode) {
  const FlushToZero mode;
  const double a[] = {3 * smallest, 0}, b[] = {4 * smallest, 0};
  const float a_float[] = {8 * smallest_float, 0};
  double r[4];
  float r_float[4];
  _zemdPow2o3(1, b, r);
  // The argument is 2^-1072, and two thirds of that exponent is -714.67, so the result is the cube
  // root of 2 times 2^-715. It is normal, so a zero could only come from flushing the argument, as
  // in the strided call below.
  EXPECT_EQ(r[0], 1.2599210498948732 * 0x1p-715);
  _zemdPow2o3I(1, b, 1, r, 2);
  EXPECT_EQ(r[0], 0);
  _zemsPow2o3(1, a_float, r_float);
  EXPECT_GT(r_float[0], 0);
  _zemsPow2o3_21(1, a_float, r_float);
  EXPECT_EQ(r_float[0], 0);
  _zemdHypot(1, a, b, r);
  // The plain call keeps 3, 4 and 5 units although the mode is on; the _50 form obeys the mode and
  // gives 0.
  EXPECT_EQ(r[0], 5 * smallest);
  _zemdHypot_50(1, a, b, r);
  EXPECT_EQ(r[0], 0);
  // The second operand is the zero in a_float[1], so the length is the first operand, unchanged.
  _zemsHypot(1, a_float, &a_float[1], r_float);
  EXPECT_EQ(r_float[0], a_float[0]);
}
