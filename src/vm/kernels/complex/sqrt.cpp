// The complex square root. That of floats has two kernels with one formula for the reason that exp.cpp gives.
#include "vm/kernels/complex/elementary.hpp"

namespace qor::vm {
namespace {

// The root of complex floats in fewer steps. Too small numbers and all that isn't finite are left to `lane`.
template <Sse sse>
struct FloatSqrt : Elementary<float, complex::Sqrt, sse> {
  QOR_INLINE static auto vector(auto a, auto& r) {
    const auto width = widen(abs(a.re)), height = widen(abs(a.im));
    // An eighth of the sum, whose half may be too large for the estimate, which is made in float.
    const auto square = (sqrt(width * width + height * height) + width) * 0.125;
    const auto tiny = square < 0x1p-126;
    const auto estimate = rsqrt_estimate(max(square, 0x1p-126)), e = square * estimate * estimate - 1.0;
    const auto inverse = estimate + estimate * e * (0.375 * e - 0.5);  // to 35 bits
    const auto large = narrow(square * inverse * 2.0), small = narrow(height * 0.25 * inverse);
    const auto left = a.re < 0.0f;
    r.re = select(left, small, large);
    r.im = select(left, large, small) ^ sign_of(a.im);
    return not_finite(large) | narrow_mask(tiny);
  }
};

template <Sse sse>
struct DoubleSqrt : Elementary<double, complex::Sqrt, sse> {
  static constexpr int registers = 4;  // its roots and quotients wait for one another
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY_UNIT(cSqrt, la_ep, FloatSqrt<Sse::nearest>)
QOR_UNARY_UNIT(cSqrt, ha, FloatSqrt<Sse::nearest>)
QOR_UNARY_STRIDED(cSqrt, la_ep, FloatSqrt<Sse::by_mode>)
QOR_UNARY_STRIDED(cSqrt, ha, FloatSqrt<Sse::by_mode>)
using zSqrt = DoubleSqrt<Sse::plain>;
using zSqrtI = DoubleSqrt<Sse::by_mode>;
QOR_UNARY_UNIT(zSqrt, la_ha_ep, zSqrt)
QOR_UNARY_STRIDED(zSqrt, la_ha_ep, zSqrtI)
