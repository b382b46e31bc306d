// Bessel functions of the second kind: Y0, Y1 and those of any integer order.
#include "vm/kernels/special/bessel_order.hpp"

namespace qor::vm {
namespace {

// Answers for all that isn't positive and finite, at any order.
template <class T>
bool special_y(T x, T& r) {
  // A NaN fails both comparisons, so it goes on to the tests below instead of counting as an
  // ordinary number.
  if (x > 0 && x < infinity<T>) return false;
  if (std::isnan(x))
    r = x;
  else if (x == 0)
    r = -infinity<T>;
  else
    r = x < 0 ? std::numeric_limits<T>::quiet_NaN() : 0;
  return true;
}

// Lanes go through up to three stages: `vector` computes all of them and flags those outside its
// interval, `wide` redoes the flagged ones near the origin or far out, and `lane` settles what
// `wide` still returns.
template <class T, int n>
struct Y : ExtendedPrecision, Kernel<T, sizeof(T) == 4 ? 2 : 4> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.501 : 0.85;
  static constexpr double worst = n == 0 ? 0x1.6c832fd77ac08p+4 : 0x1.20b1c695f1e38p+4;  // next to zeros
  static constexpr int wide_registers = 2;

  QOR_INLINE static auto unusual(auto x) { return outside(x, T(bessel_y_begin), T(bessel_far)); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = in_double(x, [](auto x) QOR_INLINE_LAMBDA { return bessel_y_near<T, n>(x); });
    return unusual(x);
  }
  static auto wide(auto flagged, auto x, auto& r) {
    // The maximum keeps subnormal numbers of T out of the formula below, whatever the constant
    // becomes in T; they are left to `lane`.
    constexpr T smallest = std::max(std::numeric_limits<T>::min(), T(bessel_y_smallest));
    const auto left = outside(x, smallest, infinity<T>);
    // Zeros and negative numbers fall into `low` too. Their values don't matter, since `left`
    // hands them on to `lane`.
    const auto far = flagged & (x >= T(bessel_far)), low = flagged & ~far;
    if (any(far)) {
      const auto wave = [](auto x) QOR_INLINE_LAMBDA { return bessel_wave<T, n>(x, 2 * n + 3); };
      r = select(far, in_double(x, wave), r);
    }
    if (any(low & ~left)) {
      const auto origin = [](auto x) QOR_INLINE_LAMBDA { return bessel_y_origin<n>(x); };
      r = select(low, in_double(x, origin), r);
    }
    return left;
  }
  static void lane(T x, T& r) {
    if (!special_y(x, r)) r = T(bessel_y_origin<n, Working<T>>(x));
  }
};

// Y of order n >= 2 for x > 0.
template <class W>
W higher_y(unsigned n, double x) {
  // For floats and n = 2 this takes effect below about x = 2e-24, where Y is near -4/(pi x^2) =
  // -3.5e47, beyond any float.
  if (out_of_range<W>(n, x)) return -infinity<W>;
  if (waves_serve(n, x)) return bessel_waves<W>(n, x).y;
  const LongSinCos angle = far_angle(x);
  // Unlike J, Y may go up even where x < n: it grows in size with the order there, so earlier
  // errors stay relatively small.
  return recur_up(n, x, bessel_y<0, W>(x, angle), bessel_y<1, W>(x, angle));
}

template <class T>
struct Yn : ExtendedPrecision, Kernel<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.501 : 1;  // as for Jn
  BesselOrder order;

  explicit Yn(T n) : order(n) {}

  void lane(T x, T& r) const {
    // Y_-n = (-1)^n Y_n
    const bool opposite = order.odd() && order.negative;
    if (special_y(x, r)) {
      // Only the zero at infinity takes the sign; -inf at x = 0 and NaNs stay as they are.
      if (x == infinity<T> && opposite) r = -r;
      return;
    }
    if (order.size == 0)
      r = alone<Y<T, 0>>(x, bessel_y<0, double>);
    else if (order.size == 1)
      r = alone<Y<T, 1>>(x, bessel_y<1, double>);
    else
      r = T(higher_y<Working<T>>(order.size, x));
    // The order's size has lost its sign: order -3 gives -Y3, order -2 just Y2.
    if (opposite) r = -r;
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
using SingleY0 = Y<float, 0>;
using DoubleY0 = Y<double, 0>;
using SingleY1 = Y<float, 1>;
using DoubleY1 = Y<double, 1>;
QOR_UNARY(sY0, la_ha_ep, SingleY0)
QOR_UNARY(dY0, la_ha_ep, DoubleY0)
QOR_UNARY(sY1, la_ha_ep, SingleY1)
QOR_UNARY(dY1, la_ha_ep, DoubleY1)
QOR_SCALAR(sYn, la_ha_ep, Yn<float>)
QOR_SCALAR(dYn, la_ha_ep, Yn<double>)
