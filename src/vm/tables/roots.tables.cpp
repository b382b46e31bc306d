// Seeds of the roots that are computed element by element.
#include "rule.hpp"

int main() {
  // 1/sqrt(m) to 13 bits, for m from 1 to 2 in steps of 1/32, then from 2 to 4 in steps of 1/16.
  table<double>("inverse_root_seed", 65, [](int i) {
    const double m = i < 32 ? 1 + i / 32.0 : i / 16.0;
    return (round_even(Real(8192) / sqrt(Real(m))) / Real(8192)).to<double>();
  });
}
