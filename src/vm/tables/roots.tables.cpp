// Tables of the roots and their powers.
#include <string>

#include "rule.hpp"

// Rows for x^(p/q) on the 32 cells of [1, 2), times 2^rest for rest < q. With the cell's middle c: the power of 2^rest
// c as two numbers, the first of them rounded as said; then 1/c, to the nearest number and towards zero.
template <class T, class Power>
void cells(const char* name, int q, mpfr_rnd_t rounding, Power power) {
  rows<T, 4>(name, 32 * q, [&](int row) {
    const Real c = Real(65 + 2 * (row % 32)) / Real(64), value = power(Real(1 << row / 32) * c);
    const T high = value.template rounded<T>(rounding);
    const Real reciprocal = Real(1) / c;
    return std::array{high, (value - Real(high)).to<T>(), reciprocal.to<T>(),
                      reciprocal.template rounded<T>(MPFR_RNDZ)};
  });
}

template <class T>
void all_cells(const std::string& type) {
  const auto name = [&](const char* power) { return type + "_cells_" + power; };
  cells<T>(name("1_3").c_str(), 3, MPFR_RNDZ, [](const Real& x) { return cbrt(x); });
  cells<T>(name("minus_1_3").c_str(), 3, MPFR_RNDZ, [](const Real& x) { return Real(1) / cbrt(x); });
  cells<T>(name("2_3").c_str(), 3, MPFR_RNDN, [](const Real& x) { return cbrt(x * x); });
  cells<T>(name("3_2").c_str(), 2, MPFR_RNDN, [](const Real& x) { return x * sqrt(x); });
}

int main() {
  all_cells<float>("float");
  all_cells<double>("double");
  // For the cube root of 2^rest m to twice the precision: the inverse root of where the cell of m begins, cut to eight
  // bits, and the root of 2^rest as two numbers, the first cut to 26 bits.
  rows<double, 4>("precise_cbrt", 96, [](int row) {
    const Real seed = floor(Real(256) / cbrt(Real(1 + row % 32 / 32.0))) / Real(256);
    const Real root = cbrt(Real(1 << row / 32)), high = root.bits(26, MPFR_RNDZ);
    return std::array{high.to<double>(), (root - high).to<double>(), seed.to<double>(), 0.0};
  });
  // 1/cbrt(m) to 1/256, for m from 2^rest in steps of 2^rest / 32, rest < 3.
  table<double>("inverse_cbrt_seed", 97, [](int i) {
    const Real m = Real(1 << i / 32) * Real(1 + i % 32 / 32.0);
    return (round_even(Real(256) / cbrt(m)) / Real(256)).to<double>();
  });
  // 1/sqrt(m) to 13 bits, for m from 1 to 2 in steps of 1/32, then from 2 to 4 in steps of 1/16.
  table<double>("inverse_root_seed", 65, [](int i) {
    const double m = i < 32 ? 1 + i / 32.0 : i / 16.0;
    return (round_even(Real(8192) / sqrt(Real(m))) / Real(8192)).to<double>();
  });
}
