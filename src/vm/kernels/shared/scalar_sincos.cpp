/*
 * Computes one double's sine and cosine through the vector kernel.
 */
#include "vm/kernels/shared/scalar_sincos.hpp"

#include "vm/kernels/shared/long_sincos.hpp"

namespace qor::vm {

LongSinCos long_sincos(double x) {
  // A plain double here would call this function again.
  const auto [sin, cos] = long_sincos(Vec<double>(x));
  return {sin.high.v[0][0], sin.low.v[0][0], cos.high.v[0][0], cos.low.v[0][0]};
}

}  // namespace qor::vm
