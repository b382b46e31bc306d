// What the inverse hyperbolic functions share: all are logarithms of 1 + w, with w in two parts.
#pragma once
#include <tables/hyper.hpp>

#include "vm/kernels/shared/everywhere.hpp"
#include "vm/kernels/shared/log1p.hpp"
#include "vm/kernels/shared/precise_ln.hpp"

namespace qor::vm {

// x, but the largest number in place of an infinity, which would raise flags in a formula.
template <class T, int N>
QOR_INLINE Vec<T, N> finite(Vec<T, N> x) {
  return min(x, std::numeric_limits<T>::max());
}

// ln(1 + w) for w from 2^-12 to 2^31.
template <class T, int N>
QOR_INLINE Vec<T, N> ln_one_plus(Pair<Vec<T, N>> w) {
  const auto sum = short_one_plus<false>(w.high);
  return ln_of_sum(sum, exponent_field(sum.high), w.low);
}
// ln(1 + w), or ln(2 x) for an x from 2^30 on, where w may be anything.
template <class T, int N>
QOR_INLINE Vec<T, N> ln_one_plus(Pair<Vec<T, N>> w, Vec<T, N> x) {
  using V = Vec<T, N>;
  const auto large = x >= T(0x1p30);
  const auto [high, low] = short_one_plus(w.high);
  const Pair<V> sum = {select(large, finite(x) * T(0x1p-30), high), zero_where(large, low)};
  const V exponent = exponent_field(sum.high) + (as<T>(large) & V(T(31)));
  return ln_of_sum(sum, exponent, zero_where(large, w.low));
}

// (1 - e)^(-1/2) - 1, to as many terms as count.
template <int N>
QOR_INLINE Vec<float, N> inverse_root_series(Vec<float, N> e) {
  return polynomial(e, 0.5f, 0.375f, 0.3125f) * e;
}
template <int N>
QOR_INLINE Vec<double, N> inverse_root_series(Vec<double, N> e) {
  return polynomial(e, 0.5, 0.375, 0.3125, 0.2734375, 0.24609375) * e;
}

// The square root of y as a number and what it lacks. An estimate of 1/sqrt(y) with few digits makes the first product
// exact; `series` is that above, or better fitted.
template <class T, int N, class Series>
QOR_INLINE Pair<Vec<T, N>> root(Pair<Vec<T, N>> y, Series series) {
  constexpr int cut = sizeof(T) == 4 ? 16 : 24, cut_estimate = sizeof(T) == 4 ? 16 : 41;
  const auto high = without_last<cut>(y.high), low = (y.high - high) + y.low;
  const auto inverse = without_last<cut_estimate>(rsqrt_estimate(high));
  const auto s = high * inverse, t = low * inverse, e = (T(1) - s * inverse) - inverse * t;
  return {s, (s + t) * series(e) + t};
}

// ln(1 + w) for w >= 0, to 0.51 units in the last place.
template <int N>
QOR_INLINE Vec<double, N> precise_log1p(Vec<double, N> w) {
  const auto [high, low] = exact_one_plus(w);
  return precise_ln(high, low);
}

}  // namespace qor::vm
