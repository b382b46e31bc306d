// Bessel functions, the gamma function and the exponential integral.
#include <algorithm>
#include <cmath>

#include "support/vector_math.hpp"

using namespace test;

namespace {

constexpr double smallest = 0x1p-1074, smallest_float = 0x1p-149;

// The error in units of the last place of the height that a wave has around x: right next to its zeros, far from the
// origin, the relative error has no bound.
template <class T>
double wave_ulps(T result, const Real& exact, double height) {
  const int exponent = std::ilogb(std::max(std::fabs(double(result)), height));
  return (abs(Real(result) - exact) / exp2(Real(exponent + 1 - std::numeric_limits<T>::digits))).to<double>();
}

template <class T, class Kernel>
void expect_wave(const char* name, Kernel* kernel, Real exact(const Real&), Range range) {
  const std::vector<T> a = sample<T>(range, 300);
  std::vector<T> r(a.size());
  kernel(int(a.size()), a.data(), r.data());
  for (std::size_t i = 0; i < a.size(); ++i) {
    EXPECT_LE(wave_ulps(r[i], exact(Real(a[i])), std::sqrt(0.6 / a[i])), claims(name).ulp[0]) << name << " of " << a[i];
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
    const double square = double(a[i]) * a[i] - double(order) * order;
    const double error = square > 0 ? wave_ulps(r[i], wanted, std::sqrt(0.6 / std::sqrt(square))) : ulps(r[i], wanted);
    EXPECT_LE(error, claims(name).ulp[0]) << name << " of order " << order << " at " << a[i] << " gives " << r[i];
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
    EXPECT_EQ(_zemClearErrStatus(), ZEM_OK);
  }
}
#define ORDER_CASES(function, ...)                                                                                    \
  expect_cases<ElementOf<decltype(qor_zem_kernel_##function##_ttab)>>(#function, qor_zem_kernel_##function##_ttab[0], \
                                                                      {__VA_ARGS__})

}  // namespace

TEST(Bessel, OrdersZeroAndOneAreAccurateNextToTheirZerosToo) {
  const Range near = {0, 38}, second = {0.1, 38}, tiny = {1e-30, 1e-3};
  ACCURACY(sJ0, j0(x), near);
  ACCURACY(dJ0, j0(x), near, {2.404825557695, 2.404825557696}, {36.917098353664, 36.917098353665});
  ACCURACY(sJ1, j1(x), near, {-38, 0}, tiny);
  ACCURACY(dJ1, j1(x), near, {-38, 0}, tiny, {35.33230755008, 35.33230755009}, {1e-300, 1e-290});
  ACCURACY(sY0, y0(x), second, tiny);
  ACCURACY(dY0, y0(x), second, tiny, {0.89357696627, 0.89357696628}, {smallest, 1e-300});
  ACCURACY(sY1, y1(x), second, tiny);
  ACCURACY(dY1, y1(x), second, tiny, {2.197141326, 2.197141327}, {1e-307, 1e-300});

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
  // The recurrence starts with numbers that soon leave the range if it isn't watched.
  ORDER(s, Jn, jn, 2, {1e-21, 1e-20});
  ORDER(d, Jn, jn, 2, {1e-152, 1e-150});
  // Orders of many thousands stay waves of a height below 1.
  ORDER_CASES(dJn, {41000, 2000, jn(2000, Real(41000)).to<double>()});
}

TEST(Bessel, SpecialValues) {
  SPECIAL(sJ0, {0.0, 1}, {-0.0, 1}, {1e-5, 1}, {inf, 0.0}, {-inf, 0.0}, {2, 0.223890781}, {-2, 0.223890781});
  SPECIAL(dJ0, {0.0, 1}, {-0.0, 1}, {1e-9, 1}, {inf, 0.0}, {-inf, 0.0}, {-5, -0.17759677131433830});
  SPECIAL(sJ1, {0.0, 0.0}, {-0.0, -0.0}, {2 * smallest_float, smallest_float}, {inf, 0.0}, {-inf, -0.0});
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

  const FlushToZero on;
  SPECIAL(sY0, {1e-40, -inf}, {-1e-40, -inf});
  SPECIAL(dY1, {1e-310, -inf});
  SPECIAL(dJ1, {1e-310, 0.0}, {-3e-308, -0.0});
}

TEST(Bessel, OrdersAreCutToIntegersAndMayBeNegative) {
  const double j2 = 0.35283402861563773, j3 = 0.12894324947440206, y3 = -1.1277837768404277;  // at 2
  ORDER_CASES(dJn, {2, 2.9, j2}, {2, -2.9, j2}, {-2, 2, j2}, {2, 3, j3}, {2, -3, -j3}, {-2, 3, -j3}, {-2, -3, j3},
              {2, -0.7, 0.22389077914123567}, {2, 1, 0.5767248077568734}, {2, -1, -0.5767248077568734}, {0.0, 0, 1},
              {0.0, 3, 0.0}, {-0.0, 3, -0.0}, {0.0, -3, -0.0}, {-0.0, 2, 0.0}, {inf, 3, 0.0}, {-inf, 3, -0.0},
              {inf, -3, -0.0}, {2, qnan, 0.0}, {2, 1e300, 0.0}, {1e-200, 2, 0.0}, {-1e-200, 3, -0.0}, {qnan, 3, qnan});
  ORDER_CASES(sJn, {2, 3, j3}, {-2, 3, -j3}, {-2, -3, j3}, {0.0, -3, -0.0}, {inf, -3, 0.0}, {-inf, 1, 0.0});
  ORDER_CASES(dYn, {2, 3.5, y3}, {2, -3, -y3}, {2, 0, 0.5103756726497451}, {2, -1, -y1(Real(2)).to<double>()},
              {0.0, -3, -inf}, {-0.0, 2, -inf}, {-1, 2, qnan}, {-inf, 2, qnan}, {inf, 3, 0.0}, {inf, -3, -0.0},
              {1e-200, 2, -inf}, {1e-200, -3, inf}, {0.29, -129, inf}, {2, qnan, -inf}, {qnan, 3, qnan});
  // A float that overflows does so to the same side at every order but -1.
  ORDER_CASES(sYn, {2, 3, y3}, {2, -3, -y3}, {1e-20, -3, -inf}, {smallest_float, -1, inf}, {0.3, -25, -inf},
              {inf, -3, -0.0});
}
