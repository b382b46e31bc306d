// The modified Bessel functions I0 and I1 of the first kind, as exp|x| times a slowly falling function.
#include "vm/kernels/special/pieces.hpp"

namespace qor::vm {
namespace {

template <class T, int n>
struct I : ExtendedPrecision, Kernel<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.501 : 0.6;
  static constexpr double worst = n == 0 ? 0x1.81ced0db06e84p+8 : 0x1.ef208cd9e107ap-2;

  // exp(-x) I(x)
  static Working<T> scaled(double x) {
    if constexpr (n == 0)
      return by_pieces<Working<T>>(tables::bessel_i0_scaled_begins, tables::bessel_i0_scaled, x);
    else
      return by_pieces<Working<T>>(tables::bessel_i1_scaled_begins, tables::bessel_i1_scaled, x);
  }

  static int lane(T x, T& r) {
    const T size = std::fabs(x);
    if (size < 720)
      r = n == 1 && size < T(0x1p-30) ? size / 2 : T(scaled(size) * exponential<Working<T>>(size));
    else
      r = size + infinity<T>;
    // I1 of a float -0 is +0.
    if (n == 1 && (sizeof(T) == 8 || x != 0)) r = std::copysign(r, x);
    return std::isinf(r) && std::isfinite(x) ? ZEM_OVERFLOW : ZEM_OK;
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
using SingleI0 = I<float, 0>;
using DoubleI0 = I<double, 0>;
using SingleI1 = I<float, 1>;
using DoubleI1 = I<double, 1>;
QOR_UNARY(sI0, la_ha_ep, SingleI0)
QOR_UNARY(dI0, la_ha_ep, DoubleI0)
QOR_UNARY(sI1, la_ha_ep, SingleI1)
QOR_UNARY(dI1, la_ha_ep, DoubleI1)
