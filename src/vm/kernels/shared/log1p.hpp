// ln(1 + w) in vectors, with w in two parts where it has them: Log1p, and the last step of the inverse hyperbolic
// functions.
#pragma once
#include "vm/kernels/explog/log.hpp"
#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm {

template <class T>
struct LogOfSum;
template <>
struct LogOfSum<float> {
  static constexpr int first = 128;  // R is from 128 to 256
  static constexpr float unit = 0x1p-8f;
  static constexpr int low_bits = 8;
  static constexpr float exact_below = 0x1p-12f;
  static constexpr float ln2_high = 0x1.62e4p-1f, ln2_low = 0x1.7f7cp-20f;
  static constexpr auto& table = tables::lnf_multiplier;
  // series(u) ~ log(1 + u) - u, |u| <= 0.005, error 2^-33
  QOR_INLINE static auto series(auto u) { return (u * u) * (u * 0.333337575f - 0.500003219f); }
};
template <>
struct LogOfSum<double> {
  static constexpr int first = 512;
  static constexpr double unit = 0x1p-10;
  static constexpr int low_bits = 10;
  static constexpr double exact_below = 0x1p-31;
  static constexpr double ln2_high = 0x1.62e42fefap-1, ln2_low = 0x1.cf79abc9ep-40;
  static constexpr auto& table = tables::ln_multiplier;
  QOR_INLINE static auto series(auto u) { return ln_bend(u); }
};

// 1 + w and its rounding error.
template <class T, int N>
QOR_INLINE Pair<Vec<T, N>> exact_one_plus(Vec<T, N> w) {
  const Vec<T, N> one(T(1));
  return ordered_sum(max(one, w), min(one, w));
}

// The same, but without the last bits of the sum where that loses no digits of w: its product with R is then exact.
template <bool may_be_tiny = true, class T, int N>
QOR_INLINE Pair<Vec<T, N>> short_one_plus(Vec<T, N> w) {
  const Vec<T, N> one(T(1)), larger = max(one, w), smaller = min(one, w), sum = larger + smaller;
  Vec<T, N> high = without_last<LogOfSum<T>::low_bits>(sum);
  if constexpr (may_be_tiny) high = select(abs(w) < LogOfSum<T>::exact_below, sum, high);
  return {high, (larger - high) + smaller};
}

// R times the power of two that brings x to 1: x times it is m R/c.
template <class T, int N>
QOR_INLINE Vec<T, N> scaled_reciprocal(Vec<T, N> r, Vec<T, N> x) {
  using Bits = IntegerOf<T>;
  constexpr Bits exponent = std::bit_cast<Bits>(infinity<T>);
  constexpr Bits base = std::bit_cast<Bits>(LogOfSum<T>::unit) + std::bit_cast<Bits>(T(1));
  return r * as<T>(base - (as<Bits>(x) & exponent));
}

// ln(2^(exponent - field) (a.high + a.low + rest)), with the exponent field of a.high.
template <class T, int N, class Rest = Nothing>
QOR_INLINE Vec<T, N> ln_of_sum(Pair<Vec<T, N>> a, Vec<T, N> exponent, Rest rest = {}) {
  using L = LogOfSum<T>;
  using V = Vec<T, N>;
  const auto [u_high, row, r] = multiply<L::first, 0>(a.high, L::unit, T(1));
  const V reciprocal = scaled_reciprocal(r, a.high), d = a.low * reciprocal, u = u_high + d;
  V u_low = d - (u - u_high);
  if constexpr (!std::is_same_v<Rest, Nothing>) u_low = reciprocal * rest + u_low;

  const auto [table_high, table_low] = gather_pairs(L::table, row);
  const V high = exponent * L::ln2_high + table_high, low = exponent * L::ln2_low + table_low;
  const auto [sum, lost] = ordered_sum(high, u);
  return ((lost + low) + (L::series(u) + u_low)) + sum;
}

}  // namespace qor::vm
