/*
 * Checks the kernels for arcsine, arccosine and the one- and two-argument arctangent, in double
 * and float, along with their forms divided by pi and the scalar atan2. Arguments sampled from
 * chosen ranges are measured against the same function computed in Real, while tables of exact
 * cases fix signed zeros, infinities, NaN bits and status codes. Where a kernel's own rounding
 * matters, KNOWN or an index into its _ttab table reaches one level directly. Tests that need
 * subnormal numbers flushed declare a FlushToZero object after their ordinary checks, so the order
 * of statements decides which mode a check runs in.
 */
#include <bit>

#include "support/vector_math.hpp"
#include "vm/kernels/invtrig/scalar_atan2.hpp"

using namespace test;

namespace {

constexpr double smallest = 0x1p-1074, largest = std::numeric_limits<double>::max();
// Pi is rounded to double once, here. Halving or quartering it is exact, but 0.75 * pi rounds
// again, and the tests below want that product to the bit.
const double pi = Real::pi().to<double>();

// Results of one level that no estimate of the processor has a say in.
template <class T>
void known(void (*kernel)(int, const T*, T*), std::initializer_list<std::pair<T, T>> cases) {
  // The comparison is plain equality, so a NaN can't be a wanted value, and 0 and -0.0 count as
  // the same.
  for (const auto& [a, wanted] : cases) {
    T r;
    kernel(1, &a, &r);
    EXPECT_EQ(r, wanted) << "of " << std::hexfloat << a;
  }
}
// The enumerators are indices into the _ttab tables: la is 0, ha 1 and ep 2.
enum Level { la, ha, ep };
// The preprocessor splits {0.5, 0.52} at its comma, so the cases come in as variadic arguments and
// are put back together inside the outer braces. T follows from the kernel's type alone, which
// lets a float case be written as 1.
#define KNOWN(function, level, ...) known(qor_zem_kernel_##function##_ttab[level], {__VA_ARGS__})

}  // namespace

TEST(ScalarAtan2, IsAccurateAtAnyDistanceOfTheExponents) {
  for (int distance : {-1073, -1022, -80, -54, -53, -30, -3, -2, -1, 0, 1, 2, 30, 53, 54, 73, 74, 1000}) {
    for (double x : sample<double>({-2, 2}, 500)) {
      // The factor 1.3 + x / 4 stays between 0.8 and 1.8, so y is positive and the sign of x alone
      // picks the quadrant. At distance -1073 y is only a few units of the least subnormal number.
      const double y = std::ldexp(1.3 + x / 4, distance);
      // The division by pi happens in Real, so the reference for half turns carries no rounding to
      // double from the angle.
      const Real angle = atan2(Real(y), Real(x)), half_turns = angle / Real::pi();
      // Correct rounding alone may cost 0.5 ulp, so 0.51 leaves almost nothing for the method
      // itself; the form in half turns is allowed a quarter more.
      EXPECT_LE(ulps(qor::vm::scalar_atan2(y, x), angle), 0.51) << std::hexfloat << y << ", " << x;
      EXPECT_LE(ulps(qor::vm::scalar_atan2pi(y, x), half_turns), 0.76) << std::hexfloat << y << ", " << x;
    }
  }
  // With y = -x the angle is three quarters of pi at any size. These sizes are the least subnormal
  // number, one just under the normal range and the largest finite one.
  for (double size : {smallest, 0x1.fffffp-1023, largest}) {
    EXPECT_EQ(qor::vm::scalar_atan2(size, -size), 0.75 * pi);
    EXPECT_EQ(qor::vm::scalar_atan2pi(size, -size), 0.75);
  }
}

TEST(AsinAcos, AreAccurate) {
  // Near zero, around the ends of the series at 1/2, and near 1.
  const Range all = {-1, 1}, middle = {0.49, 0.51}, end = {1 - 0x1p-20, 1}, tiny = {-1e-30, 1e-30};
  ACCURACY(dAsin, asin(x), all, middle, end, tiny);
  ACCURACY(sAsin, asin(x), all, middle, end, tiny);
  ACCURACY(dAcos, acos(x), all, middle, end, tiny);
  ACCURACY(sAcos, acos(x), all, middle, end, tiny);
  // The quotient by pi turns subnormal below pi * 2^-1022, about 7e-308, while the argument itself
  // is still normal. The last range lies around that point.
  ACCURACY(dAsinpi, asin(x) / Real::pi(), all, middle, end, {-1e-300, 1e-300}, {0, 1e-307});
  ACCURACY(sAsinpi, asin(x) / Real::pi(), all, middle, end, {-1e-35, 1e-35}, {0, 1e-37});
  ACCURACY(dAcospi, acos(x) / Real::pi(), all, middle, end, tiny);
  ACCURACY(sAcospi, acos(x) / Real::pi(), all, middle, end, tiny);
}

TEST(AsinAcos, SpecialValues) {
  // These are the next double and the next float above 1, the closest arguments that must already
  // be refused.
  constexpr double above = 1 + 0x1p-52, above_float = 1 + 0x1p-23;
  SPECIAL(dAsin, {0, 0}, {-0.0, -0.0}, {1, pi / 2}, {-1, -pi / 2}, {smallest, smallest}, {1e-300, 1e-300},
          {above, qnan, ZEM_DOMAIN}, {-2, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sAsin, {0, 0}, {-0.0, -0.0}, {1, pi / 2}, {-1, -pi / 2}, {0x1p-149, 0x1p-149},
          {above_float, qnan, ZEM_DOMAIN}, {-2, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  // Both zeros give pi / 2, as does the least subnormal number, whose difference from pi / 2 is
  // lost in rounding.
  SPECIAL(dAcos, {0, pi / 2}, {-0.0, pi / 2}, {1, 0}, {-1, pi}, {smallest, pi / 2}, {-above, qnan, ZEM_DOMAIN},
          {2, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sAcos, {0, pi / 2}, {-0.0, pi / 2}, {1, 0}, {-1, pi}, {0x1p-149, pi / 2}, {-above_float, qnan, ZEM_DOMAIN},
          {2, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(dAsinpi, {0, 0}, {-0.0, -0.0}, {1, 0.5}, {-1, -0.5}, {-above, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN});
  // 2^-126 is the least normal float, and its quotient by pi, 3.74e-39, is subnormal but must not
  // become zero in the default mode.
  SPECIAL(sAsinpi, {0, 0}, {-0.0, -0.0}, {1, 0.5}, {-1, -0.5}, {0x1p-126, 3.74171493e-39},
          {-above_float, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN});
  SPECIAL(dAcospi, {0, 0.5}, {-0.0, 0.5}, {1, 0}, {-1, 1}, {above, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sAcospi, {0, 0.5}, {-0.0, 0.5}, {1, 0}, {-1, 1}, {above_float, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});

  // NaNs pass through, quiet; the others are the processor's own.
  SAME_BITS(dAsin, {0xFFF0000000000005, 0xFFF8000000000005}, {0x4000000000000000, 0xFFF8000000000000});
  // 0xFF800005 is a signalling NaN: setting the quiet bit 0x00400000 gives 0xFFC00005, with sign
  // and payload kept. A NaN that is quiet already stays as it is, and infinity gives the negative
  // default NaN.
  SAME_BITS(sAsin, {0xFF800005, 0xFFC00005}, {0x7FC00005, 0x7FC00005}, {0x7F800000, 0xFFC00000});
  SAME_BITS(dAcos, {0xFFF0000000000005, 0xFFF8000000000005}, {0x7FF0000000000005, 0x7FF8000000000005});
  SAME_BITS(sAcos, {0xFF800005, 0xFFC00005}, {0x7FC00005, 0x7FC00005}, {0x40000000, 0xFFC00000});
  SAME_BITS(dAsinpi, {0xFFF4000000000000, 0xFFFC000000000000});
  SAME_BITS(sAsinpi, {0xFFA00000, 0xFFE00000});
  SAME_BITS(dAcospi, {0xFFF4000000000000, 0xFFFC000000000000});
  SAME_BITS(sAcospi, {0xFFA00000, 0xFFE00000});

  const FlushToZero mode;
  SPECIAL(dAsin, {smallest, 0}, {-smallest, -0.0}, {0x1p-1022, 0x1p-1022}, {1, pi / 2});
  // The result is flushed as well as the argument: 2^-126 is normal, but divided by pi it is not
  // and becomes 0. 2^-124 / pi is 1.27 * 2^-126, just large enough to stay.
  SPECIAL(sAsinpi, {0x1p-126, 0}, {-0x1p-149, -0.0}, {0x1p-124, 0x1.45f306p-126});
  SPECIAL(dAcos, {-smallest, pi / 2}, {1, 0}, {-1, pi});
}

TEST(AsinAcos, KnownBits) {
  // 1/2 and the double just below it stand on either side of the point where the series ends.
  KNOWN(dAsin, ha, {0.5, 0.5235987755982989}, {0.49999999999999994, 0.5235987755982988});
  KNOWN(sAsin, la, {0.5f, 0.52359879f}, {0.49999997f, 0.523598731f});
  KNOWN(sAcos, la, {0.5f, 1.04719758f}, {-0.5f, 2.09439516f}, {0.25f, 1.31811619f}, {0.99999994f, 0.000345266977f});
  KNOWN(sAcos, ha, {0.25f, 1.31811607f}, {-0.25f, 1.82347655f});
  // These are the level's own bits, not the nearest floats: the arccosine of 0.25 is 1.31811607,
  // which ha returns, while la gives 1.31811619 and ep 1.31812406. A change of formula or constant
  // shows here even if it stays within the error bound.
  KNOWN(sAcos, ep, {0.5f, 1.04716575f}, {0.49999997f, 1.04721355f}, {-0.5f, 2.09442711f}, {0.25f, 1.31812406f},
        {0.99999994f, 0.000345277949f});
}

TEST(Atan, IsAccurate) {
  // Every centre, the bounds between them, and where the formulas end.
  const Range all = {-10, 10}, first = {0.37, 0.45}, second = {0.68, 0.73}, huge = {1e3, 1e38}, tiny = {-1e-20, 1e-20};
  // Double and float share the first two narrow ranges; further out each precision has its own.
  ACCURACY(dAtan, atan(x), all, first, second, {1.18, 1.19}, {2.43, 2.44}, huge, tiny, {1e-290, 1e-270},
           {1e280, 1e307});
  ACCURACY(sAtan, atan(x), all, first, second, {1.7, 1.8}, {2.6, 2.8}, huge, tiny, {0x1p-126, 1e-30});
  ACCURACY(dAtanpi, atan(x) / Real::pi(), all, first, second, {1.18, 1.19}, {2.43, 2.44}, huge, tiny, {0, 1e-307});
  ACCURACY(sAtanpi, atan(x) / Real::pi(), all, first, second, {1.7, 1.8}, {2.6, 2.8}, huge, tiny, {0, 1e-37});
}

TEST(Atan, SpecialValues) {
  SPECIAL(dAtan, {0, 0}, {-0.0, -0.0}, {inf, pi / 2}, {-inf, -pi / 2}, {largest, pi / 2}, {0x1p993, pi / 2},
          {smallest, smallest}, {-0x1p-1020, -0x1p-1020}, {0x1p-906, 0x1p-906}, {1, pi / 4}, {-1, -pi / 4},
          {0.5, 0.46364760900080609}, {1.5, 0.98279372324732905}, {qnan, qnan});
  SPECIAL(sAtan, {0, 0}, {-0.0, -0.0}, {inf, pi / 2}, {-inf, -pi / 2}, {3.4028235e38, pi / 2}, {qnan, qnan});
  // The least subnormal number divided by pi is 0.32 of itself and rounds to 0, whereas dAtan
  // returns it unchanged.
  SPECIAL(dAtanpi, {0, 0}, {-0.0, -0.0}, {inf, 0.5}, {-inf, -0.5}, {largest, 0.5}, {1, 0.25}, {-1, -0.25},
          {0.5, 0.14758361765043326}, {-2.2e-308, -7.002817496043395e-309}, {smallest, 0}, {qnan, qnan});
  SPECIAL(sAtanpi, {0, 0}, {-0.0, -0.0}, {inf, 0.5}, {-inf, -0.5}, {3.4028235e38, 0.5}, {1, 0.25}, {-1, -0.25},
          {0.5, 0.147583619f}, {2, 0.352416396f}, {0x1.fffffep-126, 7.48342846e-39f}, {0x1p-149, 0}, {qnan, qnan});
  KNOWN(sAtan, ha, {1, 0.785398185f}, {0.5f, 0.463647604f}, {2, 1.10714877f}, {0x1p-149f, 0x1p-149f});
  // Near zero the ep level is off by a constant factor. Scaling by 2^-20 is exact, so the product
  // states the wanted bits.
  KNOWN(sAtan, ep, {1, 0.78531599f}, {-1, -0.78531599f}, {0x1p-20f, 0x1p-20f * 0.999775231f});
  SAME_BITS(dAtan, {0xFFF0000000000005, 0xFFF8000000000005});
  SAME_BITS(dAtanpi, {0x7FF0000000000005, 0x7FF8000000000005});

  const FlushToZero mode;
  SPECIAL(dAtan, {smallest, 0}, {-smallest, -0.0}, {0x1p-1020, 0x1p-1020}, {inf, pi / 2});
  SPECIAL(sAtan, {0x1p-149, 0}, {-0x1p-149, -0.0});
  // 2^-1022 / pi would be subnormal and is flushed, while 2^-1020 / pi, about 2.83e-308, is still
  // above the least normal number.
  SPECIAL(dAtanpi, {-smallest, -0.0}, {0x1p-1022, 0}, {0x1p-1020, 2.833052026607821e-308});
  SPECIAL(sAtanpi, {0x1.fffffep-126, 0}, {0x1p-126, 0});
  ACCURACY(dAtan, atan(x), {0x1p-1020, 1e-290});
}

TEST(Atan2, IsAccurate) {
  // In the formula given to ACCURACY2, x is the first argument and y the second; the loop's x is
  // the range of the second. Tiny second arguments bring the angle close to a quarter turn, huge
  // ones close to zero.
  for (Range x : {Range{-3, 3}, {0.9, 1.1}, {-1e-5, -1e-6}, {1e20, 1e30}}) {
    ACCURACY2(dAtan2, atan2(x, y), {-3, 3}, x);
    ACCURACY2(sAtan2, atan2(x, y), {-3, 3}, x);
    ACCURACY2(dAtan2pi, atan2(x, y) / Real::pi(), {-3, 3}, x);
    ACCURACY2(sAtan2pi, atan2(x, y) / Real::pi(), {-3, 3}, x);
  }
  // Where the formulas end.
  ACCURACY2(dAtan2, atan2(x, y), {1e-308, 1e-260}, {-1e-270, 1e-270});
  ACCURACY2(dAtan2, atan2(x, y), {1e250, largest}, {-largest, largest});
  ACCURACY2(dAtan2pi, atan2(x, y) / Real::pi(), {1e-300, 1e-260}, {1, 1e30});
  ACCURACY2(sAtan2, atan2(x, y), {1e-38, 1e-28}, {-1e-30, 1e-30});
  ACCURACY2(sAtan2pi, atan2(x, y) / Real::pi(), {1e30, 3e38}, {-3e38, 3e38});

  // Differences of tiny arguments must not be flushed.
  const FlushToZero mode;
  ACCURACY2(dAtan2, atan2(x, y), {0x1p-1020, 0x1p-1010}, {0x1p-1020, 0x1p-1010});
  // Each range is only sixteen units in the last place wide, and the two arguments differ by about
  // one part in a thousand.
  ACCURACY2(dAtan2, atan2(x, y), {0x1.bcab29da0e947p-54, 0x1.bcab29da0e957p-54},
            {0x1.bc41f4d2294b8p-54, 0x1.bc41f4d2294c8p-54});
  ACCURACY2(sAtan2, atan2(x, y), {0x1p-124, 0x1p-115}, {0x1p-124, 0x1p-115});
}

TEST(Atan2, SpecialValues) {
  // The angle of the point (x, y) in eighths of a turn.
  const struct {
    double y, x, eighths;
  } cases[] = {{0, 0, 0},       {-0.0, 0, -0.0},   {0, -0.0, 4},    {-0.0, -0.0, -4},  {0, 5, 0},
               {-0.0, 5, -0.0}, {0, -5, 4},        {-0.0, -5, -4},  {5, 0, 2},         {-5, 0, -2},
               {5, -0.0, 2},    {-5, -0.0, -2},    {inf, inf, 1},   {inf, -inf, 3},    {-inf, -inf, -3},
               {inf, 2, 2},     {-inf, -2, -2},    {inf, 0, 2},     {2, inf, 0},       {-2, inf, -0.0},
               {2, -inf, 4},    {-2, -inf, -4},    {0, -inf, 4},    {0, inf, 0},       {qnan, 1, qnan},
               {1, qnan, qnan}, {inf, qnan, qnan}, {0, qnan, qnan}, {qnan, -inf, qnan}};
  for (const auto& [y, x, eighths] : cases) {
    // Multiplying keeps the sign of a zero, so -0.0 eighths asks for an angle of -0.0.
    const double angle = eighths * (pi / 4);
    SPECIAL2(dAtan2, {y, x, angle});
    SPECIAL2(sAtan2, {y, x, angle});
    // Only the forms in half turns report the angle of the origin as an error. The comparison
    // holds for -0.0 too, so the four pairs of zeros are covered, and it fails for NaN.
    const int status = y == 0 && x == 0 ? ZEM_DOMAIN : ZEM_OK;
    SPECIAL2(dAtan2pi, {y, x, eighths / 4, status});
    SPECIAL2(sAtan2pi, {y, x, eighths / 4, status});
  }
  SPECIAL2(dAtan2, {smallest, 1, smallest}, {1e-300, -1, pi}, {1, 1e-300, pi / 2}, {smallest, smallest, pi / 4});
  SPECIAL2(sAtan2, {0x1p-149, 0x1p-149, pi / 4}, {3e38, -3e38, 0.75 * pi}, {0x1p-149, 1, 0x1p-149});
  // Twice the least subnormal number over pi is 0.64 units and rounds up to one; a single unit
  // gives 0.32 and rounds to 0.
  SPECIAL2(dAtan2pi, {1, 1, 0.25}, {1, -1, 0.75}, {-1, -1, -0.75}, {2 * smallest, 1, smallest}, {smallest, 1, 0},
           {smallest, -1, 1}, {0x1p80, 1, 0.5});
  SPECIAL2(sAtan2pi, {1, 1, 0.25}, {1, -1, 0.75}, {-1, -1, -0.75}, {0x1p-149, 0x1p-149, 0.25});

  // Of two NaNs the first argument's is the result.
  const double y = std::bit_cast<double>(0x7FF8000000000005), x = std::bit_cast<double>(0x7FF8000000000007);
  // The payloads 5 and 7 tell the arguments apart. The bits are compared because a NaN is unequal
  // even to itself.
  for (auto* kernel : qor_zem_kernel_dAtan2_ttab) {
    double r;
    kernel(1, &y, &x, &r);
    EXPECT_EQ(std::bit_cast<std::uint64_t>(r), 0x7FF8000000000005);
  }

  const FlushToZero mode;
  // Arguments are flushed before the quotient is formed: 1e-310 over 1e-300 would be 1e-10, yet
  // the result is 0. Two negative subnormal numbers become -0.0 and -0.0, hence -pi and not -0.75
  // * pi.
  SPECIAL2(dAtan2, {smallest, 1, 0}, {1, -smallest, pi / 2}, {1e-310, 1e-300, 0}, {-smallest, -smallest, -pi});
  SPECIAL2(sAtan2, {0x1p-149, 1, 0}, {1, -0x1p-149, pi / 2}, {-0x1p-149, -0x1p-149, -pi});
  // Once flushed, two subnormal arguments are the origin, so the call reports ZEM_DOMAIN just as
  // for true zeros.
  SPECIAL2(dAtan2pi, {smallest, 0, 0, ZEM_DOMAIN}, {smallest, -smallest, 1, ZEM_DOMAIN}, {-1, smallest, -0.5});
  SPECIAL2(sAtan2pi, {0x1p-149, 0, 0, ZEM_DOMAIN}, {0x1p-149, -0x1p-149, 1, ZEM_DOMAIN}, {-1, 0x1p-149, -0.5});
}

TEST(Atan2, KnownBits) {
  // The result takes the type of y, so the literals must match the kernel: 5.0f for a float table,
  // 5.0 for a double one.
  const auto angle = [](auto* kernel, auto y, auto x) {
    decltype(y) r;
    kernel(1, &y, &x, &r);
    return r;
  };
  EXPECT_EQ(angle(qor_zem_kernel_dAtan2_ttab[la], 1.0, 1.0), pi / 4);
  EXPECT_EQ(angle(qor_zem_kernel_dAtan2_ttab[la], 3.0, 4.0), 0.6435011087932845);
  EXPECT_EQ(angle(qor_zem_kernel_dAtan2_ttab[ha], 1.0, -1.0), 0.75 * pi);
  // The la level ends one unit below the nearest float to pi / 4, 0.785398185.
  EXPECT_EQ(angle(qor_zem_kernel_sAtan2_ttab[la], 5.0f, 5.0f), 0.785398126f);
  EXPECT_EQ(angle(qor_zem_kernel_sAtan2_ttab[ha], 5.0f, -5.0f), 2.3561945f);
}

TEST(InverseCircular, ReportsTheFunctionsName) {
  // Static, because the callback becomes a plain function pointer and so can't capture a local
  // variable.
  static std::string name;
  _zemSetErrorCallBack([](ZemErrorContext* context) -> int32_t {
    name = context->name;
    return 0;
  });
  const auto expect = [](const char* wanted, auto& table, auto x) {
    for (auto* kernel : table) {
      auto r = x;
      // Without this, a kernel that reports nothing would pass on the name left by the one before.
      name.clear();
      // The call with three arguments compiles only for kernels of one operand; the others get x
      // as both operands.
      if constexpr (requires { kernel(1, &x, &r); })
        kernel(1, &x, &r);
      else
        kernel(1, &x, &x, &r);
      EXPECT_EQ(name, wanted);
    }
  };
  expect("vdAsin", qor_zem_kernel_dAsin_ttab, 2.0);
  expect("vsAsin", qor_zem_kernel_sAsin_ttab, 2.0f);
  expect("vdAcos", qor_zem_kernel_dAcos_ttab, 2.0);
  expect("vsAcos", qor_zem_kernel_sAcos_ttab, 2.0f);
  expect("vdAsinpi", qor_zem_kernel_dAsinpi_ttab, 2.0);
  expect("vsAsinpi", qor_zem_kernel_sAsinpi_ttab, 2.0f);
  expect("vdAcospi", qor_zem_kernel_dAcospi_ttab, 2.0);
  expect("vsAcospi", qor_zem_kernel_sAcospi_ttab, 2.0f);
  // 2 lies within the domain of an arctangent, so these two are given the origin instead.
  expect("vdAtan2pi", qor_zem_kernel_dAtan2pi_ttab, 0.0);
  expect("vsAtan2pi", qor_zem_kernel_sAtan2pi_ttab, 0.0f);
  // The callback would otherwise stay in place for the tests that run later.
  _zemClearErrorCallBack();
}
