// Bessel functions of the first kind: J0, J1 and those of any integer order.
#include "vm/kernels/special/bessel_order.hpp"

namespace qor::vm {
namespace {

template <class T>
constexpr bool is_float = sizeof(T) == 4;

template <class T, int n>
struct J : Kernel<T, is_float<T> ? 2 : 4> {
  static constexpr float ulp = is_float<T> ? 0.501 : 0.75;
  static constexpr double worst = n == 0 ? 0x1.77fe8203d00e4p+2 : 0x1.07bb27f23904ep+2;
  static constexpr int wide_registers = 2;

  QOR_INLINE static auto vector(auto x, auto& r) {
    r = of_size(x, [](auto size) QOR_INLINE_LAMBDA {
      const auto within = min(size, bessel_far);
      if constexpr (n == 0 || is_float<T>) return bessel_j_near<T, n>(within);
      // Of a tiny x the lower half would vanish where subnormal numbers count as zero. J1 never exceeds x/2.
      return min(bessel_j_near<T, n>(max(within, 0x1p-900)), size * 0.5);
    });
    return unusual(x);
  }
  QOR_INLINE static auto unusual(auto x) {
    const auto far = above(abs(x), bessel_far);
    if constexpr (is_float<T> && n == 1) return far | is_smallest(x);
    return far;
  }
  static auto wide(auto flagged, auto x, auto& r) {
    const auto far = of_size(x, [](auto size) QOR_INLINE_LAMBDA { return bessel_wave<T, n>(size, 2 * n + 1); });
    r = select(flagged, far, r);
    if constexpr (is_float<T> && n == 1) return not_finite(x) | is_smallest(x);
    return not_finite(x);
  }
  static void lane(T x, T& r) {
    if (std::isnan(x))
      r = n == 0 && !is_float<T> ? std::fabs(x) : x;
    else  // Half of the smallest float is +0 for either sign.
      r = n == 1 && std::isinf(x) ? std::copysign(T(0), x) : 0;
  }

 private:
  QOR_INLINE static auto is_smallest(auto x) { return as<IntegerOf<T>>(abs(x)) == 1; }

  // J0 is even, J1 odd.
  QOR_INLINE static auto of_size(auto x, auto j) {
    const auto r = in_double(abs(x), j);
    return n == 1 ? r ^ sign_of(x) : r;
  }
};

// J of order n >= 2 for x > 0.
template <class W>
W higher_j(unsigned n, double x) {
  if (out_of_range<W>(n, x)) return 0;
  if (waves_serve(n, x)) return bessel_waves<W>(n, x).j;
  const LongSinCos angle = far_angle(x);
  const W j0 = bessel_j<0, W>(x, angle), j1 = bessel_j<1, W>(x, angle);
  if (x >= n) return recur_up(n, x, j0, j1);

  // Below the order only the way down is stable. It starts at any two values where J is so small beside J_n that the
  // error has died away on arrival, and J0 or J1 gives the scale.
  const W two_over_x = 2 / W(x);
  double start = n;
  for (double before = 0, now = 1; now < 0x1p36; ++start) {
    const double next = start * double(two_over_x) * now - before;
    before = now, now = next;
  }
  W after = 0, now = 1, at_n = 0;
  for (double k = start; k > 0; --k) {
    if (k == n) at_n = now;
    const W next = k * two_over_x * now - after;
    after = now, now = next;
  }
  return std::fabs(after) > std::fabs(now) ? at_n / after * j1 : at_n / now * j0;
}

template <class T>
struct Jn : ExtendedPrecision, Kernel<T> {
  // Of the wave's height where x is larger than the order. Between an order n beyond 1,000 and n^2/1024 errors add up:
  // 13 units at order 49,000.
  static constexpr float ulp = is_float<T> ? 0.501 : 1;
  BesselOrder order;

  explicit Jn(T n) : order(n) {}

  void lane(T x, T& r) const {
    const T size = std::fabs(x);
    // J_n(-x) = J_-n(x) = (-1)^n J_n(x)
    const bool opposite = order.odd() && std::signbit(x) != order.negative;
    if (std::isnan(x)) {
      r = x;
    } else if (size == infinity<T>) {
      r = opposite && !is_float<T> ? -T(0) : T(0);
    } else {
      if (order.size == 0)
        r = alone<J<T, 0>>(size, bessel_j<0, double>);
      else if (order.size == 1)
        r = alone<J<T, 1>>(size, bessel_j<1, double>);
      else
        r = size == 0 ? 0 : T(higher_j<Working<T>>(order.size, size));
      if (opposite) r = -r;
    }
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
using SingleJ0 = J<float, 0>;
using DoubleJ0 = J<double, 0>;
using SingleJ1 = J<float, 1>;
using DoubleJ1 = J<double, 1>;
QOR_UNARY(sJ0, la_ha_ep, SingleJ0)
QOR_UNARY(dJ0, la_ha_ep, DoubleJ0)
QOR_UNARY(sJ1, la_ha_ep, SingleJ1)
QOR_UNARY(dJ1, la_ha_ep, DoubleJ1)
QOR_SCALAR(sJn, la_ha_ep, Jn<float>)
QOR_SCALAR(dJn, la_ha_ep, Jn<double>)
