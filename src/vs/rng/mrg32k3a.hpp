// The two recurrences that MRG32K3A combines.
#pragma once
#include <cstdint>

#include "vs/rng/modular.hpp"

namespace qor::vs::mrg32k3a {

inline constexpr std::uint32_t m1 = 4294967087;  // 2^32 - 209
inline constexpr std::uint32_t m2 = 4294944443;  // 2^32 - 22853

// x(k) = (1403580 x(k-2) - 810728 x(k-3)) mod m1, y(k) = (527612 y(k-1) - 1370589 y(k-3)) mod m2
inline constexpr std::uint32_t q1[3] = {0, 1403580, m1 - 810728};
inline constexpr std::uint32_t q2[3] = {527612, 0, m2 - 1370589};

}  // namespace qor::vs::mrg32k3a
