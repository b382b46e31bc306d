// The logarithm in extended precision: 256 reciprocals of the leading significand bits, and their logarithms.
#include "rule.hpp"

namespace {
Real reciprocal(int j) { return (Real(1) / (Real(1) + (Real(j) + 0.5) / 256)).bits(11); }
}  // namespace

int main() {
  table<float>("ext_log_reciprocal", 256, reciprocal);
  // -ln of the reciprocal. The high part is a multiple of 2^-48, so that it adds exactly to a multiple of ln 2.
  rows<double, 2>("ext_log_value", 256, [](int j) {
    const Real value = -log(reciprocal(j)), scale = exp2(Real(48));
    const Real high = round_even(value * scale) / scale;
    return std::array{high.to<double>(), (value - high).to<double>()};
  });
}
