// Sine and cosine of one finite double as sums of two numbers, with errors below 2^-59.
#pragma once

namespace qor::vm {

struct LongSinCos {
  double sin, sin_rest, cos, cos_rest;
};
LongSinCos long_sincos(double x);

}  // namespace qor::vm
