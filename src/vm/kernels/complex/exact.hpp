// Sums of two products of doubles, correct to the last bit or nearly so: what complex products and quotients are made
// of.
#pragma once
#include <cfloat>

#include "vm/kernels/complex/special.hpp"
#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm {

// The kernels of a product or quotient: the accurate one has two forms, since they report and round differently.
enum class Form { contiguous, strided, fast };

// A number with its halves, whose products with other halves are exact.
template <class V>
struct Halves {
  V whole, high, low;

  QOR_INLINE explicit Halves(V x) : whole(x) {
    high = as<double>((as<std::int64_t>(x) + (std::int64_t(1) << 26)) & -(std::int64_t(1) << 27));
    low = x - high;
  }
  QOR_INLINE Halves operator-() const { return Halves(-whole, -high, -low); }

 private:
  QOR_INLINE Halves(V whole, V high, V low) : whole(whole), high(high), low(low) {}
};

// a * b + c * d as a rounded sum and what is missing from it; `plain` is the sum as the processor forms it.
template <class V>
struct Dot {
  V high, low, plain;
};
template <class V>
QOR_INLINE Dot<V> dot(const Halves<V>& a, const Halves<V>& b, const Halves<V>& c, const Halves<V>& d) {
  const auto error = [](const Halves<V>& x, const Halves<V>& y, V product) {
    return ((x.high * y.high - product) + x.high * y.low + x.low * y.high) + x.low * y.low;
  };
  const V p = a.whole * b.whole, q = c.whole * d.whole;
  const Pair<V> heads = exact_sum(p, q), errors = exact_sum(error(a, b, p), error(c, d, q));
  const V sum = heads.high + errors.high;
  return {sum, (errors.low + heads.low) + ((heads.high - sum) + errors.high), heads.high};
}

// The same sum in the 80-bit format, as the processor's extended precision gives it when it is rounded to 64 bits
// first.
inline long double extended_dot(double a, double b, double c, double d) {
  struct Parts {
    long double high, low;
  };
  const auto halves = [](long double x) -> Parts {
    const long double scaled = x * 0x1.00000001p33L, high = scaled - (scaled - x);
    return {high, x - high};
  };
  const auto product = [&](long double x, long double y) -> Parts {
    const Parts p = halves(x), q = halves(y);
    const long double head = p.high * q.high, middle = p.high * q.low + q.high * p.low, sum = head + middle;
    return {sum, p.low * q.low + ((head - sum) + middle)};
  };
  const auto sum = [](long double x, long double y) -> Parts {
    const long double s = x + y, rest = x - s;
    return {s, (y + rest) + (x - (s + rest))};
  };
  const Parts p = product(a, b), q = product(c, d), heads = sum(p.high, q.high), lows = sum(p.low, q.low);
  return ((heads.high + lows.high) + heads.low) + lows.low;
}

// A result that was formed elsewhere, as the thread's treatment of subnormal numbers leaves it.
inline double treated(double x) {
  double one = 1;
  asm("" : "+x"(one));
  return x * one;
}

}  // namespace qor::vm
