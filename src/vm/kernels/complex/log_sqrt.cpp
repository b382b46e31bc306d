// Complex logarithms and square roots.
#include "vm/kernels/complex/elementary.hpp"

namespace qor::vm {
namespace {

// The root of complex floats in fewer steps; zeros, infinities and the like leave no finite number.
struct FloatSqrt : Elementary<float, complex::Sqrt> {
  QOR_INLINE static auto vector(auto a, auto& r) {
    const auto width = widen(abs(a.re)), height = widen(abs(a.im));
    const auto square = (sqrt(width * width + height * height) + width) * 0.5;
    const auto estimate = rsqrt_estimate(square), e = square * estimate * estimate - 1.0;
    const auto inverse = estimate + estimate * e * (0.375 * e - 0.5);  // to 35 bits
    const auto large = narrow(square * inverse), small = narrow(height * 0.5 * inverse);
    const auto left = a.re < 0.0f;
    r.re = select(left, small, large);
    r.im = select(left, large, small) ^ sign_of(a.im);
    return not_finite(large);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
ELEMENTARY(Log10)

using cLn = Elementary<float, complex::Ln, Sse::by_mode>;
QOR_UNARY(cLn, la, cLn)
QOR_UNARY(cLn, ha, cLn)
QOR_UNARY(cLn, ep, cLn)
using zLn = Elementary<double, complex::Ln, Sse::by_mode>;
QOR_UNARY(zLn, la_ha_ep, zLn)

using cSqrt = FloatSqrt;
QOR_UNARY(cSqrt, la_ep, cSqrt)
QOR_UNARY(cSqrt, ha, cSqrt)
using zSqrt = Elementary<double, complex::Sqrt>;
QOR_UNARY(zSqrt, la_ha_ep, zSqrt)
