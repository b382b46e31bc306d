// The complex square root.
#include "vm/kernels/complex/elementary.hpp"

namespace qor::vm {
namespace {

// The root of complex floats in fewer steps; zeros, infinities and the like leave no finite number.
template <Sse sse>
struct FloatSqrt : Elementary<float, complex::Sqrt, sse> {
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
QOR_UNARY_UNIT(cSqrt, la_ep, FloatSqrt<Sse::nearest>)
QOR_UNARY_UNIT(cSqrt, ha, FloatSqrt<Sse::nearest>)
QOR_UNARY_STRIDED(cSqrt, la_ep, FloatSqrt<Sse::by_mode>)
QOR_UNARY_STRIDED(cSqrt, ha, FloatSqrt<Sse::by_mode>)
using zSqrt = Elementary<double, complex::Sqrt>;
using zSqrtI = Elementary<double, complex::Sqrt, Sse::by_mode>;
QOR_UNARY_UNIT(zSqrt, la_ha_ep, zSqrt)
QOR_UNARY_STRIDED(zSqrt, la_ha_ep, zSqrtI)
