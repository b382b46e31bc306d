// The angles that complex logarithms and inverse functions start from.
#include "rule.hpp"

int main() {
  // Of tangents up to 1. The entries beyond are for the random indices that come out of a NaN.
  rows<double, 2>("atan_64", 128, [](int j) { return high_low<double>(atan(Real(j) / 64)); });
}
