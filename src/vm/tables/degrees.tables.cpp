// The sine at the even degrees up to 90, and its slope there for a degree.
#include "rule.hpp"

int main() {
  rows<double, 4>("sine_even_degrees", 46, [](int j) {
    const auto sine = high_low<double>(sind(2 * j)), slope = high_low<double>(Real::pi() / 180 * cosd(2 * j), 24);
    return std::array{sine[0], sine[1], slope[0], slope[1]};
  });
}
