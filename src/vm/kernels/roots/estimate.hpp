// The start of every root that is computed without a square root or a division.
#pragma once
#include "vm/frame/lanes.hpp"

namespace qor::vm {

// The processor's estimate of 1/sqrt(x) for positive normal numbers: at most 1.5 * 2^-12 off. It has few significant
// bits, so that its square is exact.
template <int N>
QOR_INLINE Vec<float, N> inverse_root_estimate(Vec<float, N> x) {
  return rsqrt_estimate(x);
}
template <int N>
QOR_INLINE Vec<double, N> inverse_root_estimate(Vec<double, N> x) {
  // x = 4^k m with m in [1/2, 2), as a float in each low half: the exponent's last bit and the top of the fraction.
  const Vec<std::uint64_t, N> bits = as<std::uint64_t>(x);
  const Vec<std::uint64_t, N> reduced = (bits >> 29 & 0x00FFFFFF) | 0x3F000000;
  const Vec<std::uint64_t, N> estimate = as<std::uint64_t>(rsqrt_estimate(as<float>(reduced)));
  // 2^-k / sqrt(m). The estimate's exponent gets the bias of a double, and the high halves are shifted out.
  const Vec<std::uint64_t, N> exponent = bits >> 1 & 0x7FF0000000000000;
  return as<double>((estimate << 29) + ((std::uint64_t(511 + 1023 - 127) << 52) - exponent));
}

}  // namespace qor::vm
