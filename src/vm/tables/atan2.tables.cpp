// The arc tangents that the scalar atan2 starts from: two breakpoints in each binade from 1/8 to 2^54.
#include "rule.hpp"

int main() {
  rows<double, 2>("atan_breakpoint", 114, [](int j) {
    const Real breakpoint = (Real(5 + 2 * (j % 2)) / 4) * exp2(Real(j / 2 - 3));
    return high_low<double>(atan(breakpoint), 26);
  });
  // The centres that the vectors turn back by: a point in their direction, and their angle.
  rows<double, 2>("atan_centre", 5, [](int j) { return j < 4 ? std::array{1.0, j / 2.0} : std::array{0.0, 1.0}; });
  rows<double, 2>("atan_centre_angle", 5, [](int j) {
    return high_low<double>(j < 4 ? atan(Real(j) / 2) : Real::pi() / 2);
  });
  rows<double, 2>("atanpi_centre_angle", 5, [](int j) {
    return high_low<double>(j < 4 ? atan(Real(j) / 2) / Real::pi() : Real(1) / 2);
  });
}
