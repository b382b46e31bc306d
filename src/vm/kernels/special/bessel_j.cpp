// Bessel functions of the first kind: J0, J1 and those of any integer order.
#include "vm/kernels/special/bessel.hpp"
#include "vm/kernels/special/bessel_order.hpp"

namespace qor::vm {
namespace {

template <class T>
constexpr bool is_float = sizeof(T) == 4;

template <class T>
struct J0 : ExtendedPrecision, Kernel<T> {
  static constexpr float ulp = is_float<T> ? 0.501 : 0.73;
  static constexpr double worst = 0x1.c07649d8a5e4bp+2;

  static void lane(T x, T& r) {
    const T size = std::fabs(x);
    if (size < infinity<T>)
      r = T(bessel_j<0, Working<T>>(size, far_angle(size)));
    else
      r = size == infinity<T> ? 0 : is_float<T> ? x : size;
  }
};

// For x >= 0.
template <class T>
T positive_j1(T x) {
  if (x < T(0x1p-30)) return x / 2;
  return x < infinity<T> ? T(bessel_j<1, Working<T>>(x, far_angle(x))) : 0;
}

template <class T>
struct J1 : ExtendedPrecision, Kernel<T> {
  static constexpr float ulp = is_float<T> ? 0.501 : 0.69;
  static constexpr double worst = -0x1.5bef67a87d96p+2;

  static void lane(T x, T& r) {
    r = std::isnan(x) ? x : std::copysign(1, x) * positive_j1(std::fabs(x));
    // Half of the smallest float is +0 for either sign.
    if (is_float<T> && x != 0 && std::fabs(x) < T(0x1p-148)) r = 0;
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
  // Of the wave's height where x is larger than the order. Between a large order n and n^2/8 errors add up: 13 units at
  // order 49,000.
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
        J0<T>::lane(size, r);
      else if (order.size == 1)
        r = positive_j1(size);
      else
        r = size == 0 ? 0 : T(higher_j<Working<T>>(order.size, size));
      if (opposite) r = -r;
    }
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sJ0, la_ha_ep, J0<float>)
QOR_UNARY(dJ0, la_ha_ep, J0<double>)
QOR_UNARY(sJ1, la_ha_ep, J1<float>)
QOR_UNARY(dJ1, la_ha_ep, J1<double>)
QOR_SCALAR(sJn, la_ha_ep, Jn<float>)
QOR_SCALAR(dJn, la_ha_ep, Jn<double>)
