// The arc tangents that the scalar atan2 starts from: two breakpoints in each binade from 1/8 to 2^54.
#include "rule.hpp"

int main() {
  rows<double, 2>("atan_breakpoint", 114, [](int j) {
    const Real breakpoint = (Real(5 + 2 * (j % 2)) / 4) * exp2(Real(j / 2 - 3));
    return high_low<double>(atan(breakpoint), 26);
  });
}
