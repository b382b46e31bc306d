// The logarithm of the statistics services: row j holds a reciprocal r of 1 + j/64, and -ln r in two parts, of which
// the first one is a multiple of 2^-43.
#include "vm/tables/rule.hpp"

int main() {
  rows<double, 3>("scalar_log", 65, [](int j) -> std::array<double, 3> {
    const Real r = round_even(Real(4096) / (1 + Real(j) / 64)) / 4096;
    if (j == 0) return {1, 0, 0};
    const Real value = -log(r), unit = exp2(Real(-43));
    const Real high = floor(value / unit) * unit;
    return {r.to<double>(), high.to<double>(), (value - high).to<double>()};
  });
}
