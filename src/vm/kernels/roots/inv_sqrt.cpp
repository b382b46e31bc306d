// The inverse square root: an estimate y, corrected by the series of (1 - e)^(-1/2) in the defect e = 1 - x y^2.
#include <limits>
#include <tables/roots.hpp>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/roots/estimate.hpp"

namespace qor::vm {
namespace {

// 1/sqrt(x) of a positive normal x = 4^k m, m in [1, 4), from a seed y of 13 bits and the defect 1 - m y^2.
double precise(double x) {
  const auto bits = std::bit_cast<std::uint64_t>(x);
  const int exponent = int(bits >> 52) - 1023, odd = exponent & 1;
  const double fraction = std::bit_cast<double>((bits & 0x000FFFFFFFFFFFFF) | 0x3FF0000000000000);
  const double m = odd ? fraction + fraction : fraction;
  // 32 (fraction - 1) to the nearest integer, in the last bits of the sum.
  const auto cell = std::bit_cast<std::uint64_t>(fraction + (0x1p47 + 1)) & 63;
  const double y = tables::inverse_root_seed[32 * odd + cell], y2 = y * y;

  const auto high_part = [](double v) { return v * 0x1p27 - (v * 0x1p27 - v); };
  const double m_high = high_part(m), m_low = m - m_high;
  const double defect_high = 1.0 - m_high * y2, e = defect_high - y2 * m_low;
  // e/2 + series e^2 ~ 1/sqrt(1 - e) - 1, |e| <= 1/60, error 2^-58
  const double series =
      polynomial(e, 0x1.8000000000001p-2, 0x1.400000000138bp-2, 0x1.17ffffffe2a26p-2, 0x1.f7fffec1426e4p-3,
                 0x1.ce000c07a3b3ep-3, 0x1.ad28a9e3226dfp-3, 0x1.91a80bfbf8b2ap-3);
  // y + y e/2 as two numbers, then the rest.
  const double u_high = high_part(defect_high), u_low = defect_high - u_high;
  const double half = (0.5 * y) * u_high, sum = y + half, sum_low = (y - sum) + half;
  const double rest = (-0.5 * (y2 * m_low - u_low) + (series * e) * e) * y;
  const double scale = std::bit_cast<double>(std::uint64_t(1023 - (exponent >> 1)) << 52);
  return ((rest + sum_low) + sum) * scale;
}

template <class T>
struct InvSqrt : Kernel<T> {
  static int lane(T x, T& r) {
    constexpr T infinity = std::numeric_limits<T>::infinity();
    if (x > 0 && x < infinity) {
      if constexpr (sizeof(T) == 4)
        r = float(1 / std::sqrt(double(x)));
      else
        r = x < std::numeric_limits<T>::min() ? precise(x * 0x1p60) * 0x1p30 : precise(x);
      return ZEM_OK;
    }
    if (x == 0) {
      r = 1 / x;
      return ZEM_SINGULARITY;
    }
    // 0 for infinity, a NaN's quiet form for itself and the processor's default NaN for -infinity.
    r = x == infinity ? T(0) : x / x;
    if (!(x < 0)) return ZEM_OK;
    if (x > -infinity) r = std::numeric_limits<T>::quiet_NaN();
    return ZEM_DOMAIN;
  }
};

struct InvSqrtDouble : InvSqrt<double> {
  static constexpr float ulp = 0.55f;
  static constexpr double worst = 0x1.07ca50e8d0595p-970;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto y = inverse_root_estimate(x), y2 = y * y;
    const auto high = head(x), low = x - high;
    const auto e = (1.0 - high * y2) - low * y2;
    // e polynomial ~ 1/sqrt(1 - e) - 1, |e| <= 0.0008, error 2^-55
    r = y * (polynomial(e, 0x1.ffffffffffe71p-2, 0x1.80000000000f6p-2, 0x1.40000b13001d9p-2, 0x1.1800032338cbbp-2) *
             e) +
        y;
    return outside(x, 0x1p-970, 0x1p1022);
  }
};

struct InvSqrtFloat : InvSqrt<float> {
  static constexpr float ulp = 0.98f;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // Nine bits of the estimate, so that its square is exact. It must not be flushed to zero: x ends at 2^125.
    const auto y = as<float>(as<std::uint32_t>(inverse_root_estimate(x)) & 0xFFFF8000);
    const auto e = (y * y) * x - 1.0f;
    r = (((0.375f - e * 0.3125f) * e - 0.5f) * e) * y + y;
    return outside(x, 0x1p-126f, 0x1p125f);
  }
};

struct InvSqrtFloatFast : InvSqrt<float> {
  static constexpr float ulp = 5;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // One step of Newton's method.
    const auto y = inverse_root_estimate(x);
    r = (y * -0.5f) * ((x * y) * y - 3.0f);
    return outside(x, 0x1p-126f, std::numeric_limits<float>::infinity());
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dInvSqrt, la_ha_ep, InvSqrtDouble)
QOR_UNARY(sInvSqrt, la_ha, InvSqrtFloat)
QOR_UNARY(sInvSqrt, ep, InvSqrtFloatFast)
