// The error function and the normal distribution at the nodes of even grids, with their slopes there.
#include <bit>
#include <cmath>
#include <cstdint>

#include "rule.hpp"

namespace {

Real erf_slope(const Real& x) { return 2 / sqrt(Real::pi()) * exp(-x * x); }

// The normal distribution's area beyond x, and its density.
Real normal_beyond(const Real& x) { return erfc(x / sqrt(Real(2))) / 2; }
Real normal_density(const Real& x) { return exp(-x * x / 2) / sqrt(Real::pi() * 2); }

using Function = Real(const Real&);

// Row j: value and slope at j/steps, 2^scale times as large so that all are normal numbers; zeros from row `end` on.
template <class T>
void plain_rows(const char* name, int size, int end, int steps, int scale, Function value, Function slope) {
  rows<T, 2>(name, size, [=](int j) -> std::array<T, 2> {
    if (j >= end) return {};
    const Real x = Real(j) / steps, unit = exp2(Real(scale));
    return {(value(x) * unit).to<T>(), (slope(x) * unit).to<T>()};
  });
}

// The same to more than T's precision. Row j: the value rounded toward zero; the slope's first digits, so few that
// their products with an offset are exact; its others; and what the value lacks, as a part of the slope.
template <class T>
void exact_rows(const char* name, int size, int steps, int scale, Function value, Function slope) {
  constexpr int head_bits = sizeof(T) == 4 ? 9 : 10;
  const Real unit = exp2(Real(scale)), last_digit = exp2(Real(sizeof(T) == 4 ? -29 : -61));
  rows<T, 4>(name, size, [=](int j) -> std::array<T, 4> {
    if (j == size - 1) return {};
    const Real x = Real(j) / steps, v = value(x) * unit, cut = v.rounded<T>(MPFR_RNDZ);
    const Real d = (slope(x) * unit).to<T>(), head = d.bits(head_bits, MPFR_RNDZ);
    const Real lacking = round_even((v - cut) / d / last_digit) * last_digit;
    return {cut.to<T>(), head.to<T>(), (d - head).to<T>(), lacking.to<T>()};
  });
}

// For the error function. Row j: its value at j/steps rounded toward zero, what that lacks times `scale`, and the slope
// times scale sqrt(pi)/2. The first four rows are those of node 0.
template <class T, class Digits>
void erf_rows(const char* name, int size, int steps, T scale, Digits digits) {
  rows<T, 4>(name, size, [=](int j) -> std::array<T, 4> {
    if (j < 4) return {0, 0, scale, 0};
    const Real x = Real(j) / steps, value = erf(x), slope = exp(-x * x) * scale;
    const T cut = value.rounded<T>(MPFR_RNDZ);
    // In T's own arithmetic, from the first digits of what is lacking.
    const T lacking = (1 + digits(cut, value / cut - 1)) * cut - cut;
    return {cut, lacking, slope.to<T>(), 0};
  });
}

}  // namespace

int main() {
  plain_rows<float>("erff_128", 504, 504, 128, 0, erf, erf_slope);
  plain_rows<double>("erf_128", 768, 768, 128, 0, erf, erf_slope);
  erf_rows<float>("erff_exact_256", 1008, 256, 64,
                  [](float, const Real& relative) { return std::ldexp(floor(relative * 0x1p29).to<float>(), -23); });
  erf_rows<double>("erf_exact_128", 768, 128, 0x1p32, [](double cut, const Real& relative) {
    // Nine digits, and behind them 23 of the value itself.
    const double digits = floor(relative * 0x1p61).to<double>();
    const auto own = (std::bit_cast<std::uint64_t>(cut) >> 32) - (std::uint64_t(1016) << 20);
    return (digits * 0x1p23 + double(own)) * 0x1p-52;
  });

  exact_rows<float>("erfcf_exact_64", 644, 64, 64, erfc, erf_slope);
  exact_rows<double>("erfc_exact_128", 3488, 128, 128, erfc, erf_slope);
  exact_rows<float>("normalf_exact_64", 908, 64, 64, normal_beyond, normal_density);
  exact_rows<double>("normal_exact_128", 4928, 128, 128, normal_beyond, normal_density);
  // The last row serves the grid of every other node.
  plain_rows<float>("normalf_64", 909, 907, 64, 48, normal_beyond, normal_density);
  plain_rows<double>("normal_128", 4929, 4927, 128, 128, normal_beyond, normal_density);
}
