// Halves of powers of two for Cosh and Sinh, and inverse roots for Acosh. What is fitted stands in hyperbolic_fit.hpp.
#include "rule.hpp"

namespace {
// 2^(j/steps) / 2
Real half_power(int j, int steps) { return exp2(Real(j) / steps) / 2; }
}  // namespace

int main() {
  table<double>("half_exp2_256", 257, [](int j) { return half_power(j, 256); });
  // The power in two parts, and its mirror: 2^(-j/128) / 2.
  rows<double, 4>("half_exp2_mirrored_128", 128, [](int j) {
    const auto [high, low] = high_low<double>(half_power(j, 128));
    return std::array{high, low, half_power(-j, 128).to<double>(), 0.0};
  });
  rows<double, 4>("half_exp2_mirrored_16", 16, [](int j) {
    const auto [high, low] = high_low<double>(half_power(j, 16));
    const auto [mirror_high, mirror_low] = high_low<double>(half_power(-j, 16));
    return std::array{high, low, mirror_high, mirror_low};
  });
  // sinh(j ln2/128) and 2^(-j/128) / 2
  rows<double, 2>("sinh_mirrored_128", 128, [](int j) {
    return std::array{(half_power(j, 128) - half_power(-j, 128)).to<double>(), half_power(-j, 128).to<double>()};
  });
  // 1/sqrt(m) to 11 bits, for m from 1 to 2 in steps of 1/256, then from 2 to 4 in steps of 1/128.
  table<double>("inverse_root_512", 513, [](int k) {
    const double m = k < 256 ? 1 + k / 256.0 : k / 128.0;
    return (1 / sqrt(Real(m))).bits(11);
  });
}
