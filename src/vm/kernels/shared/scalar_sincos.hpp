// Sine and cosine of one double, for every double, to 0.51 units in the last place.
#pragma once

namespace qor::vm {

struct SinCos {
  double sin, cos;
};
// NaN and infinite arguments give NaN, these with the invalid flag.
SinCos scalar_sincos(double x);

// The same for finite x as sums of two numbers, with errors below 2^-59.
struct LongSinCos {
  double sin, sin_rest, cos, cos_rest;
};
LongSinCos long_sincos(double x);

// x = quadrant pi/2 + high + low, modulo 2 pi; |high| is at most about pi/4. For finite x with |x| >= 2^17.
struct QuadrantRest {
  int quadrant;  // -3 to 3
  double high, low;
};
QuadrantRest reduce_to_quadrant(double x);

}  // namespace qor::vm
