// What the Bessel functions Jn and Yn share: their order, where they leave the range of numbers, and the way up from
// orders 0 and 1.
#pragma once
#include <immintrin.h>

#include <cmath>
#include <limits>

#include "vm/kernels/special/bessel.hpp"

namespace qor::vm {

// Cut off toward zero. What no 32-bit integer holds, and a NaN, becomes -2^31.
struct BesselOrder {
  unsigned size;
  bool negative;

  explicit BesselOrder(double order) {
    const int n = _mm_cvttsd_si32(_mm_set_sd(order));
    negative = n < 0;
    size = negative ? -unsigned(n) : unsigned(n);
  }
  bool odd() const { return size % 2 != 0; }
};

// One element that is a number by the kernel of order 0 or 1. A float gets the same in less time by the scalar formula.
template <class K, class T>
T alone(T x, double scalar(double, const LongSinCos&)) {
  if constexpr (sizeof(T) == 4) return T(scalar(x, far_angle(x)));
  Vec<T> r;
  auto left = K::vector(Vec<T>(x), r);
  if (any(left)) left = K::wide(left, Vec<T>(x), r);
  T result = r.v[0][0];
  if (any(left)) K::lane(x, result);
  return result;
}

// Whether x is so far below n that J_n(x) is too small for the result and -Y_n(x) too large: with x = n/cosh a they go
// like exp(-n (a - tanh a)) and exp(n (a - tanh a)).
template <class W>
bool out_of_range(unsigned order, double x) {
  constexpr double limit = sizeof(W) == 8 ? 110 : 760;  // W is the working format of a float or a double
  const double n = order, ratio = x / n;
  return x < n && n * (std::acosh(n / x) - std::sqrt(1 - ratio * ratio)) > limit;
}

// From the functions of orders 0 and 1 to that of order n >= 1, by B_(k+1) = 2k/x B_k - B_(k-1).
template <class W>
W recur_up(unsigned n, double x, W before, W now) {
  const W two_over_x = 2 / W(x);
  for (double k = 1; k < n; ++k) {
    // Y falls ever faster once it is so low.
    if (!(now >= -std::numeric_limits<double>::max())) return -std::numeric_limits<W>::infinity();
    const W next = k * two_over_x * now - before;
    before = now, now = next;
  }
  return now;
}

}  // namespace qor::vm
