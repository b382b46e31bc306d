// Floats as 2^k m with m from 2/3 to 4/3, for the logarithms that are a polynomial in m - 1.
#pragma once
#include "vm/frame/lanes.hpp"

namespace qor::vm {

template <int N>
struct NearOne {
  Vec<float, N> k, m;
};
template <int N>
QOR_INLINE NearOne<N> near_one(Vec<float, N> x) {
  constexpr std::int32_t two_thirds = 0x3F2AAAAB;
  const auto from_two_thirds = as<std::int32_t>(x) - two_thirds;
  return {to_float(from_two_thirds >> 23), as<float>((from_two_thirds & 0x007FFFFF) + two_thirds)};
}

}  // namespace qor::vm
