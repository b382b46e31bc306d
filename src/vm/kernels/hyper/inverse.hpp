// What the inverse hyperbolic functions share: all are logarithms of 1 + w, with w in two parts.
#pragma once
#include <tables/hyper.hpp>

#include "vm/kernels/shared/everywhere.hpp"
#include "vm/kernels/shared/log1p.hpp"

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

// ln(2^exponent (high + low)) for 1 <= high < 2^1023 and a small low, to 0.51 units in the last place; the caller may
// round in any direction.
template <int N, class Low = Nothing>
QOR_INLINE Vec<double, N> precise_ln(Vec<double, N> high, Low low = {}, int exponent = 0) {
  // high = 2^(k - exponent) m, where the exponent's field comes as the last digits of 2^52 + field.
  const auto bits = as<std::uint64_t>(high);
  const auto k = as<double>(bits >> 52 | std::bit_cast<std::uint64_t>(0x1p52)) - (0x1p52 + (1023 - exponent));
  const auto inverse_power = as<double>(0x7FE0000000000000 - (bits & 0x7FF0000000000000));
  const auto m = high * inverse_power, m_high = (m + 0x1p21) - 0x1p21;
  auto m_low = m - m_high;
  if constexpr (!std::is_same_v<Low, Nothing>) m_low += low * inverse_power;
  // The nearest j/64 to m - 1 chooses the factor r, next to 1/m.
  const auto row = as<std::int64_t>(m + (0x1p46 + 1)) & 127;
  const auto r = gather(tables::ln_64, row, 0);
  const auto [log_high, log_low] = gather_pairs(tables::ln_64, row, 1);
  const auto u_high = in_step(m_high * r - 1.0), u_low = m_low * r, u = u_high + u_low;
  const auto sum = u_high + (k * 0x1.62e42fefa38p-1 + log_high);
  const auto rest = u_low + (k * 0x1.ef35793c7673p-45 + log_low);
  // u + u^2 series ~ log(1 + u), |u| <= 1/128, error 2^-70
  const auto series = polynomial(u, -0.5, 0.33333333333334386, -0.25000000000003386, 0.19999999911565072,
                                 -0.16666666518849779, 0.14287568838521461, -0.1250214602960357);
  return ((u * u) * series + rest) + sum;
}

// The same of 1 + w for w >= 0.
template <int N>
QOR_INLINE Vec<double, N> precise_log1p(Vec<double, N> w) {
  const auto [high, low] = exact_one_plus(w);
  return precise_ln(high, low);
}

}  // namespace qor::vm
