// The angle of the point (x, y) for every pair of doubles, with the special values of C's atan2.
#pragma once

namespace qor::vm {

// In radians, from -pi to pi, to 0.51 units in the last place. Rounded to float it serves floats.
double scalar_atan2(double y, double x);

// In half turns, from -1 to 1, as accurately; a subnormal result is rounded twice.
double scalar_atan2pi(double y, double x);

}  // namespace qor::vm
