// The logarithm in vectors with some 65 digits, for the inverse hyperbolic functions and that of the gamma function.
#pragma once
#include "vm/kernels/explog/log.hpp"
#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm {

// ln(2^exponent (high + low)) in two parts, for a normal high < 2^1023 and a small low. The high part is a multiple of
// 2^-43, so small integers can be added to it exactly.
template <int N, class Low = Nothing>
QOR_INLINE Pair<Vec<double, N>> ln_in_parts(Vec<double, N> high, Low low = {}, int exponent = 0) {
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
  return {sum, (u * u) * ln_series(u) + rest};
}

// The same in one number, to 0.51 units in the last place; the caller may round in any direction.
template <int N, class Low = Nothing>
QOR_INLINE Vec<double, N> precise_ln(Vec<double, N> high, Low low = {}, int exponent = 0) {
  const auto [sum, rest] = ln_in_parts(high, low, exponent);
  return rest + sum;
}

}  // namespace qor::vm
