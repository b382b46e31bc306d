// Bessel functions, the gamma function and the exponential integral.
#include <algorithm>
#include <cmath>
#include <string>

#include "support/vector_math.hpp"

using namespace test;

namespace {

constexpr double smallest = 0x1p-1074, smallest_float = 0x1p-149;

// The error in units of the last place of the height that a wave has around x: right next to its zeros, far from the
// origin, the relative error has no bound.
template <class T>
double wave_ulps(T result, const Real& exact, double height) {
  // The unit belongs to the larger of the result and the height, so a result close to 0 is still
  // measured against the wave. For a float result of 0.001 and a height of 0.06 the exponent is -5
  // and the unit 2^(-5 + 1 - 24) = 2^-28.
  const int exponent = std::ilogb(std::max(std::fabs(double(result)), height));
  return (abs(Real(result) - exact) / exp2(Real(exponent + 1 - std::numeric_limits<T>::digits))).to<double>();
}

template <class T, class Kernel>
void expect_wave(const char* name, Kernel* kernel, Real exact(const Real&), Range range) {
  const std::vector<T> a = sample<T>(range, 300);
  std::vector<T> r(a.size());
  kernel(int(a.size()), a.data(), r.data());
  for (std::size_t i = 0; i < a.size(); ++i) {
    // Far out the functions swing within sqrt(2 / (pi x)), about sqrt(0.64 / x), and 0.6 keeps the
    // height a little below that. At x = 100 it is 0.077, which gives a float the unit 2^-27. The
    // arguments have to be above 0 for the root to exist.
    EXPECT_LE(wave_ulps(r[i], exact(Real(a[i])), std::sqrt(0.6 / a[i])), claims(name).level[0].ulp)
        << name << " of " << a[i];
  }
}
#define WAVE(function, exact, ...)                                                                                   \
  expect_wave<ElementOf<decltype(qor_zem_kernel_##function##_ttab)>>(#function, qor_zem_kernel_##function##_ttab[0], \
                                                                     exact, __VA_ARGS__)

// Jn and Yn for arguments from `from` to `to` times the order.
template <class T, class Kernel>
void expect_order(const char* name, Kernel* kernel, Real exact(int, const Real&), int order, Range parts) {
  std::vector<T> a = sample<T>({parts.from * order, parts.to * order}, 20), r(a.size());
  kernel(int(a.size()), a.data(), T(order), r.data());
  for (std::size_t i = 0; i < a.size(); ++i) {
    const Real wanted = exact(order, Real(a[i]));
    // Past x = order the functions swing, with a height of about sqrt(0.64 / sqrt(x^2 - order^2));
    // for order 3 at x = 5 the code takes sqrt(0.6 / 4) = 0.39. Up to the order neither Jn nor Yn
    // has a zero, so the ordinary relative error will do.
    const double square = double(a[i]) * a[i] - double(order) * order;
    const double error = square > 0 ? wave_ulps(r[i], wanted, std::sqrt(0.6 / std::sqrt(square))) : ulps(r[i], wanted);
    EXPECT_LE(error, claims(name).level[0].ulp) << name << " of order " << order << " at " << a[i] << " gives " << r[i];
  }
}
#define ORDER(t, F, exact, order, ...)                                                                           \
  expect_order<ElementOf<decltype(qor_zem_kernel_##t##F##_ttab)>>(#t #F, qor_zem_kernel_##t##F##_ttab[0], exact, \
                                                                  order, __VA_ARGS__)

// One element of Jn or Yn, with its status.
struct OrderCase {
  double x, order, r;
};
template <class T, class Kernel>
void expect_cases(const char* name, Kernel* kernel, std::initializer_list<OrderCase> cases) {
  for (const auto& [x, order, wanted] : cases) {
    const T a = T(x);
    T r;
    _zemClearErrStatus();
    kernel(1, &a, T(order), &r);
    EXPECT_TRUE(same(r, T(wanted))) << name << " of order " << order << " at " << x << " gives " << r;
    // The clearing call returns the status that it removes, so it checks this row and resets for
    // the next. Rows that give NaN or infinity have to end with ZEM_OK as well.
    EXPECT_EQ(_zemClearErrStatus(), ZEM_OK);
  }
}
#define ORDER_CASES(function, ...)                                                                                    \
  expect_cases<ElementOf<decltype(qor_zem_kernel_##function##_ttab)>>(#function, qor_zem_kernel_##function##_ttab[0], \
                                                                      {__VA_ARGS__})

}  // namespace

TEST(Bessel, OrdersZeroAndOneAreAccurateNextToTheirZerosToo) {
  // Neighbouring ranges overlap or touch: second starts at 0.1 and low ends at 0.13, and the far
  // ranges below start at 37.9. Y0 and Y1 fall to minus infinity at 0, so their ranges stop short
  // of it.
  const Range near = {0, 38}, second = {0.1, 38}, low = {1e-3, 0.13}, tiny = {1e-30, 1e-3};
  ACCURACY(sJ0, j0(x), near);
  ACCURACY(dJ0, j0(x), near, {2.404825557695, 2.404825557696}, {36.917098353664, 36.917098353665});
  ACCURACY(sJ1, j1(x), near, {-38, 0}, tiny);
  ACCURACY(dJ1, j1(x), near, {-38, 0}, tiny, {35.33230755008, 35.33230755009}, {1e-300, 1e-290}, {2.3, 2.405});
  ACCURACY(sY0, y0(x), second, low, tiny);
  // Y0 falls only as (2 / pi) ln x and stays finite down to the smallest subnormal. Y1 goes as -2
  // / (pi x), already -6.4e306 at 1e-307, so its lowest range can't go as far.
  ACCURACY(dY0, y0(x), second, low, tiny, {0.89357696627, 0.89357696628}, {smallest, 1e-300});
  ACCURACY(sY1, y1(x), second, low, tiny);
  ACCURACY(dY1, y1(x), second, low, tiny, {2.197141326, 2.197141327}, {1e-307, 1e-300});

  // The last range ends below the largest float, 3.4e38, so it serves both types. From 1e8 on
  // neighbouring floats are at least 8 apart, more than a whole wave of 2 pi, so an error in the
  // reduction of the argument can't hide.
  for (const Range far : {Range{37.9, 300}, Range{1e5, 2e5}, Range{1e8, 1e10}, Range{1e30, 1e38}}) {
    WAVE(sJ0, j0, far);
    WAVE(dJ0, j0, far);
    WAVE(sJ1, j1, far);
    WAVE(dJ1, j1, far);
    WAVE(sY0, y0, far);
    WAVE(dY0, y0, far);
    WAVE(sY1, y1, far);
    WAVE(dY1, y1, far);
  }
}

TEST(Bessel, HigherOrdersAreAccurateAroundTheOrderAndFarFromIt) {
  for (int order : {2, 3, 10, 51, 120}) {
    for (const Range parts : {Range{0.02, 0.3}, Range{0.3, 0.95}, Range{0.95, 1.05}, Range{1.05, 8}}) {
      ORDER(s, Jn, jn, order, parts);
      ORDER(d, Jn, jn, order, parts);
      ORDER(s, Yn, yn, order, parts);
      ORDER(d, Yn, yn, order, parts);
    }
  }
  // Where the recurrence gives way to waves.
  for (const auto& [order, x] : {std::pair{32, 100.}, {33, 102.}, {50, 117.}, {101, 187.}, {200, 300.}}) {
    // expect_order multiplies by the order again, so the samples lie within 5% of x: for order 32
    // from 95 to 105.
    const Range parts = {0.95 * x / order, 1.05 * x / order};
    ORDER(s, Jn, jn, order, parts);
    ORDER(d, Jn, jn, order, parts);
    ORDER(s, Yn, yn, order, parts);
    ORDER(d, Yn, yn, order, parts);
  }
  // The recurrence starts with numbers that soon leave the range if it isn't watched.
  ORDER(s, Jn, jn, 2, {1e-21, 1e-20});
  ORDER(d, Jn, jn, 2, {1e-152, 1e-150});
  // Orders of many thousands stay waves of a height below 1.
  ORDER_CASES(dJn, {41000, 2000, jn(2000, Real(41000)).to<double>()});
}

TEST(Bessel, SpecialValues) {
  SPECIAL(sJ0, {0.0, 1}, {-0.0, 1}, {1e-5, 1}, {inf, 0.0}, {-inf, 0.0}, {2, 0.223890781}, {-2, 0.223890781});
  SPECIAL(dJ0, {0.0, 1}, {-0.0, 1}, {1e-9, 1}, {inf, 0.0}, {-inf, 0.0}, {-5, -0.17759677131433830});
  // J1 is about x / 2 for small x. Half of smallest_float is a tie that rounds to 0, while twice
  // smallest_float halves exactly.
  SPECIAL(sJ1, {0.0, 0.0}, {-0.0, -0.0}, {-smallest_float, 0.0}, {2 * smallest_float, smallest_float}, {inf, 0.0},
          {-inf, -0.0});
  SPECIAL(dJ1, {0.0, 0.0}, {-0.0, -0.0}, {5e-300, 2.5e-300}, {inf, 0.0}, {-inf, -0.0}, {1, 0.4400505857449335});
  SPECIAL(sY0, {0.0, -inf}, {-0.0, -inf}, {-1, qnan}, {-inf, qnan}, {inf, 0.0}, {1, 0.08825696421567696});
  SPECIAL(dY0, {0.0, -inf}, {-0.0, -inf}, {-1, qnan}, {-inf, qnan}, {inf, 0.0}, {smallest, -0x1.d9ffc3469e1b3p+8});
  SPECIAL(sY1, {0.0, -inf}, {-0.0, -inf}, {-1, qnan}, {-inf, qnan}, {inf, 0.0}, {smallest_float, -inf});
  SPECIAL(dY1, {0.0, -inf}, {-0.0, -inf}, {-1, qnan}, {-inf, qnan}, {inf, 0.0}, {smallest, -inf});

  // A NaN comes back as it was, a signalling one too; J0 of a double drops the sign.
  SAME_BITS(sJ0, {0xFF800123, 0xFF800123});
  SAME_BITS(sY1, {0xFF800123, 0xFF800123});
  SAME_BITS(dJ0, {0xFFF0000000000123, 0x7FF0000000000123});
  SAME_BITS(dJ1, {0xFFF0000000000123, 0xFFF0000000000123});
  SAME_BITS(dY0, {0xFFF0000000000123, 0xFFF0000000000123}, {0xBFF0000000000000, 0x7FF8000000000000});

  // The object lives until the test ends, so rows that need subnormals have to stand above it. Now
  // -1e-40 counts as a zero and gives -inf, where a negative number would give NaN.
  const FlushToZero on;
  SPECIAL(sY0, {1e-40, -inf}, {-1e-40, -inf});
  SPECIAL(dY1, {1e-310, -inf}, {1e-300, y1(Real(1e-300)).to<double>()});
  // Results are flushed too: -3e-308 is a normal number, but its half is not and becomes -0.0.
  // Half of 7e-307 is still normal.
  SPECIAL(dJ1, {1e-310, 0.0}, {-3e-308, -0.0}, {7e-307, 3.5e-307}, {-7e-307, -3.5e-307});
  ORDER_CASES(dJn, {7e-307, 1, 3.5e-307}, {7e-307, -1, -3.5e-307});
}

TEST(Bessel, OrdersAreCutToIntegersAndMayBeNegative) {
  const double j2 = 0.35283402861563773, j3 = 0.12894324947440206, y3 = -1.1277837768404277;  // at 2
  // Orders are cut towards 0, so 2.9 is 2 and -0.7 is 0. With an odd order a minus sign on x or on
  // the order flips the result, and two of them cancel: (-2, -3) gives j3 again. A NaN as order
  // gives 0, but a NaN as x comes through.
  ORDER_CASES(dJn, {2, 2.9, j2}, {2, -2.9, j2}, {-2, 2, j2}, {2, 3, j3}, {2, -3, -j3}, {-2, 3, -j3}, {-2, -3, j3},
              {2, -0.7, 0.22389077914123567}, {2, 1, 0.5767248077568734}, {2, -1, -0.5767248077568734}, {0.0, 0, 1},
              {0.0, 3, 0.0}, {-0.0, 3, -0.0}, {0.0, -3, -0.0}, {-0.0, 2, 0.0}, {inf, 3, 0.0}, {-inf, 3, -0.0},
              {inf, -3, -0.0}, {2, qnan, 0.0}, {2, 1e300, 0.0}, {1e-200, 2, 0.0}, {-1e-200, 3, -0.0}, {qnan, 3, qnan});
  ORDER_CASES(sJn, {2, 3, j3}, {-2, 3, -j3}, {-2, -3, j3}, {0.0, -3, -0.0}, {inf, -3, 0.0}, {-inf, 1, 0.0});
  // An odd negative order flips the sign of an overflow too, hence inf for 1e-200 at order -3. At
  // x = 0 itself the answer is -inf even for order -3.
  ORDER_CASES(dYn, {2, 3.5, y3}, {2, -3, -y3}, {2, 0, 0.5103756726497451}, {2, -1, -y1(Real(2)).to<double>()},
              {0.0, -3, -inf}, {-0.0, 2, -inf}, {-1, 2, qnan}, {-inf, 2, qnan}, {inf, 3, 0.0}, {inf, -3, -0.0},
              {1e-200, 2, -inf}, {1e-200, -3, inf}, {0.29, -129, inf}, {2, qnan, -inf}, {qnan, 3, qnan});
  ORDER_CASES(sYn, {2, 3, y3}, {2, -3, -y3}, {1e-20, 3, -inf}, {1e-20, -3, inf}, {smallest_float, -1, inf},
              {0.3, -25, inf}, {inf, -3, -0.0});
}

TEST(ModifiedBessel, AreAccurate) {
  // The outer ranges end just before overflow: I0 grows as e^x / sqrt(2 pi x), which reaches the
  // largest float near 91.9 and the largest double near 714.
  ACCURACY(sI0, bessel_i(0, x), {-91.90076, 91.90076}, {-1, 1});
  ACCURACY(dI0, bessel_i(0, x), {-700, 700}, {713, 713.98}, {-20, 20});
  ACCURACY(sI1, x < 0 ? -bessel_i(1, -x) : bessel_i(1, x), {-91.90625, 91.90625}, {-1, 1}, {0, 1e-30});
  ACCURACY(dI1, x < 0 ? -bessel_i(1, -x) : bessel_i(1, x), {-700, 700}, {713, 713.98}, {-20, 20}, {0, 1e-300});
}

TEST(ModifiedBessel, SpecialValues) {
  // 91.9007645 and 91.9007721 are neighbouring floats, so the start of the overflow is fixed to
  // the bit. An infinite argument gives infinity without that status.
  SPECIAL(sI0, {0.0, 1}, {-0.0, 1}, {91.9007645, 0x1.fffffap127}, {91.9007721, inf, ZEM_OVERFLOW},
          {-1e30, inf, ZEM_OVERFLOW}, {-inf, inf});
  SPECIAL(dI0, {0.0, 1}, {-0.0, 1}, {714, inf, ZEM_OVERFLOW}, {-1e300, inf, ZEM_OVERFLOW}, {-inf, inf});
  SPECIAL(sI1, {0.0, 0.0}, {-0.0, 0.0}, {-smallest_float, -0.0}, {91.9062653, inf, ZEM_OVERFLOW},
          {-1e30, -inf, ZEM_OVERFLOW}, {-inf, -inf});
  SPECIAL(dI1, {0.0, 0.0}, {-0.0, -0.0}, {2 * smallest, smallest}, {714, inf, ZEM_OVERFLOW},
          {-1000, -inf, ZEM_OVERFLOW}, {inf, inf});
  // A NaN becomes quiet; I0 drops its sign.
  SAME_BITS(sI0, {0xFF800123, 0x7FC00123});
  SAME_BITS(dI1, {0xFFF0000000000123, 0xFFF8000000000123});
  const FlushToZero on;
  SPECIAL(dI1, {-3e-308, -0.0});
}

TEST(ExpInt1, IsAccurate) {
  ACCURACY(sExpInt1, expint1(x), {0.125, 10}, {1e-37, 0.125}, {10, 100});
  ACCURACY(dExpInt1, expint1(x), {0.125, 10}, {1e-307, 0.125}, {10, 740});
}

TEST(ExpInt1, SpecialValues) {
  // For small x the function is about -ln x - 0.5772, so smallest_float gives 149 ln 2 - 0.5772 =
  // 102.7017. The negative number next to 0 is already outside the domain, but -0.0 is a pole like
  // 0.0.
  SPECIAL(sExpInt1, {0.0, inf, ZEM_SINGULARITY}, {-0.0, inf, ZEM_SINGULARITY}, {-1, qnan, ZEM_DOMAIN},
          {-inf, qnan, ZEM_DOMAIN}, {inf, 0.0}, {smallest_float, 102.701714}, {-smallest_float, qnan, ZEM_DOMAIN});
  SPECIAL(dExpInt1, {0.0, inf, ZEM_SINGULARITY}, {-0.0, inf, ZEM_SINGULARITY}, {-1, qnan, ZEM_DOMAIN},
          {-inf, qnan, ZEM_DOMAIN}, {inf, 0.0}, {smallest, 743.8628562564797}, {-smallest, qnan, ZEM_DOMAIN});
  SAME_BITS(sExpInt1, {0xFF800123, 0xFFC00123}, {0xBF800000, 0x7FC00000});
  SAME_BITS(dExpInt1, {0xFFF0000000000123, 0xFFF8000000000123}, {0xBFF0000000000000, 0x7FF8000000000000});

  // Where the fast level needs no estimate of the processor, or any one gives the same.
  const float a[] = {0.5f, 3, 0x1p-126f}, quick[] = {0x1.1e9ap-1f, 0x1.ab91cp-7f, 0x1.5b0988p+6f};
  const double b[] = {1, 2, 0.5}, quick_double[] = {0x1.c14c5d3beddabp-3, 0x1.9097cdc7f626p-5, 0x1.1e9aa50557a2dp-1};
  float r[3];
  double q[3];
  // Slot 2 is the fast level. Its results are compared exactly below, so a new order of operations
  // can fail here though the accuracy hardly changes.
  qor_zem_kernel_sExpInt1_ttab[2](3, a, r);
  qor_zem_kernel_dExpInt1_ttab[2](3, b, q);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(r[i], quick[i]) << a[i];
    EXPECT_EQ(q[i], quick_double[i]) << b[i];
  }

  const FlushToZero on;
  SPECIAL(sExpInt1, {1e-40, inf, ZEM_SINGULARITY}, {-1e-40, inf, ZEM_SINGULARITY}, {90, 0.0});
  SPECIAL(dExpInt1, {1e-310, inf, ZEM_SINGULARITY}, {-1e-310, inf, ZEM_SINGULARITY});
}

TEST(Gamma, IsAccurate) {
  ACCURACY(sTGamma, tgamma(x), {0, 35.04}, {-38, -1}, {-1, -1e-30}, {1e-38, 1e-30});
  ACCURACY(dTGamma, tgamma(x), {0, 20}, {20, 171.62}, {-20, -1}, {-180, -20}, {1e-308, 1e-300});
}

TEST(Gamma, SpecialValues) {
  // Near 0 gamma is about 1 / x, so 2^-128 overflows and 2^-127 gives 2^127. Negative integers are
  // poles, and so is -1e30, as floats of that size are all integers. The zeros keep the sign that
  // gamma has between its poles; -42.5 gives one without a status, -43.5 with ZEM_UNDERFLOW.
  SPECIAL(sTGamma, {1, 1}, {5, 24}, {0.0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {-1, qnan, ZEM_DOMAIN},
          {-100, qnan, ZEM_DOMAIN}, {-1e30, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN}, {inf, inf}, {qnan, qnan},
          {0x1p-128, inf, ZEM_OVERFLOW}, {-0x1p-128, -inf, ZEM_OVERFLOW}, {0x1p-127, 0x1p127},
          {35.0401001, inf, ZEM_OVERFLOW}, {1e30, inf, ZEM_OVERFLOW}, {-42.5, -0.0}, {-43.5, 0.0, ZEM_UNDERFLOW},
          {-44.5, -0.0, ZEM_UNDERFLOW}, {-1000.5, -0.0, ZEM_UNDERFLOW});
  // Here the tiny results are signed zeros without ZEM_UNDERFLOW. Their sign has to be right even
  // at -1e15 - 0.5, which a double holds exactly, since doubles of that size are 0.125 apart.
  SPECIAL(dTGamma, {1, 1}, {5, 24}, {0.0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {-1, qnan, ZEM_DOMAIN},
          {-100, qnan, ZEM_DOMAIN}, {-1e300, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN}, {inf, inf}, {qnan, qnan},
          {0x1p-1024, inf, ZEM_OVERFLOW}, {-0x1p-1024, -inf, ZEM_OVERFLOW}, {0x1p-1023, 0x1p1023},
          {171.62437695630274, inf, ZEM_OVERFLOW}, {1e300, inf, ZEM_OVERFLOW}, {-184.5, -0.0}, {-185.5, 0.0},
          {-186.5, -0.0}, {-1e15 - 0.5, -0.0});
  const FlushToZero on;
  SPECIAL(sTGamma, {-1e-40, -inf, ZEM_SINGULARITY});
  SPECIAL(dTGamma, {1e-310, inf, ZEM_SINGULARITY});
}

TEST(LogGamma, IsAccurateNextToItsZerosToo) {
  // The result is 0 wherever |gamma| is 1: at 1 and 2, and at points such as -2.457 between the
  // poles. Relative accuracy is hardest beside them, hence the narrow ranges.
  ACCURACY(sLGamma, lgamma(x), {0, 5}, {5, 1000}, {-4, 0}, {-20, -4}, {-1000, -20}, {1e4, 1e36}, {1e-37, 0.0626},
           {1 - 1e-5, 1 + 1e-5}, {2.7e36, 4e36}, {-1e-30, -1e-37}, {-2.45703, -2.45702}, {-8e6, -1e6});
  ACCURACY(dLGamma, lgamma(x), {0, 5}, {5, 1000}, {1e-307, 0.0626}, {0.0624, 0.0626}, {1048575, 1048577},
           {1048575, 1e8}, {-4, 0}, {-20, -4}, {-1000, -20}, {1e4, 1e305}, {1 - 1e-9, 1 + 1e-9}, {2 - 1e-9, 2 + 1e-9},
           {-2.45702473823, -2.45702473821}, {-3.95529428486, -3.95529428485}, {1.8e305, 2.5e305}, {-1e-300, -1e-307},
           {-18.001, -17.999}, {-18 + 1e-12, -18 + 1e-14}, {-1048577, -1048575}, {-1e12, -1e7}, {-4e15, -1e15});
}

TEST(LogGamma, SpecialValues) {
  // The two rows at 4.085e36 are neighbouring floats on either side of the overflow. For the
  // smallest arguments the result is -ln x: 149 ln 2 = 103.279.
  SPECIAL(sLGamma, {1, 0.0}, {2, 0.0}, {0.0, inf, ZEM_SINGULARITY}, {-0.0, inf, ZEM_SINGULARITY},
          {-1, inf, ZEM_SINGULARITY}, {-1e30, inf, ZEM_SINGULARITY}, {inf, inf}, {-inf, inf}, {qnan, qnan},
          {4.08500311e36, 3.40282326e38}, {4.08500343e36, inf, ZEM_OVERFLOW}, {smallest_float, 103.27893});
  SPECIAL(dLGamma, {1, 0.0}, {2, 0.0}, {0.0, inf, ZEM_SINGULARITY}, {-0.0, inf, ZEM_SINGULARITY},
          {-15, inf, ZEM_SINGULARITY}, {-1e300, inf, ZEM_SINGULARITY}, {inf, inf}, {-inf, inf}, {qnan, qnan},
          {2.5599833278516387e+305, inf, ZEM_OVERFLOW}, {smallest, 744.44007192138122},
          {-smallest, 744.44007192138122});
  const FlushToZero on;
  SPECIAL(sLGamma, {1e-40, inf, ZEM_SINGULARITY}, {-1e-40, inf, ZEM_SINGULARITY});
  // In this mode the double kernel still computes a positive subnormal and takes the negative one
  // for a zero; the float kernel above takes both for zeros.
  SPECIAL(dLGamma, {smallest, 744.44007192138122}, {-smallest, inf, ZEM_SINGULARITY});
}

TEST(SpecialFunctions, AreReportedByName) {
  // Static, because a lambda that turns into a plain function pointer can't capture anything.
  static std::string seen;
  _zemSetErrorCallBack([](ZemErrorContext* context) -> int32_t {
    seen += std::string(context->name) + std::to_string(context->index) + ' ';
    return 0;
  });
  const float a[] = {1, 0, 1e30f};
  const double b[] = {1, 0, 1e306};
  float r[3];
  double q[3];
  qor_zem_kernel_sI0_ttab[1](3, a, r);
  // Entries with steps report under the plain name and count elements, not places in memory: with
  // a step of 0 all results go to r[0], and the index is still 2.
  qor_zem_kernel_sI1I_ttab[1](3, a, 1, r, 0);
  qor_zem_kernel_dI0_ttab[1](3, b, q);
  qor_zem_kernel_dI1_ttab[1](3, b, q);
  qor_zem_kernel_sLGamma_ttab[1](2, a, r);
  qor_zem_kernel_dLGamma_ttab[1](3, b, q);
  qor_zem_kernel_sTGamma_ttab[1](2, a, r);
  qor_zem_kernel_dTGamma_ttab[1](2, b, q);
  qor_zem_kernel_sExpInt1_ttab[1](3, a, r);
  qor_zem_kernel_dExpInt1I_ttab[2](2, b, 1, q, 2);
  _zemClearErrorCallBack();
  _zemClearErrStatus();
  // Name and index run together: vsI12 is element 2 of I1, vsExpInt11 is element 1 of ExpInt1.
  // dLGamma appears twice, for the pole at 0 and for the overflow at 1e306.
  EXPECT_EQ(seen, "vsI02 vsI12 vdI02 vdI12 vsLGamma1 vdLGamma1 vdLGamma2 vsTGamma1 vdTGamma1 vsExpInt11 vdExpInt11 ");
}
