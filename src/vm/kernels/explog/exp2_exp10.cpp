// 2^x and 10^x, one kernel for all levels.
#include "vm/kernels/explog/exp.hpp"

namespace qor::vm {
namespace {

// power_less_one(x) ~ exp2(x) - 1, |x| <= 1/128, error 2^-59
template <class V>
QOR_INLINE V power_less_one(V x) {
  // Without a constant term the result keeps its full relative precision near 0; callers add the 1
  // through the table value.
  return polynomial(x, 0.69314718055994529, 0.24022650695884967, 0.05550410866607508, 0.0096181422696537591,
                    0.0013333417185814622) *
         x;
}
// Doubles of this size lie 1/64 apart, so the sum's low six bits are j and those above them m. For
// x = 2.3 it holds 147 = 2 * 64 + 19, leaving 0.003125.
constexpr double shifter_64ths = 0x1.8p46;  // leaves x to the nearest 1/64

int exp2_lane(double x, double& r) {
  if (!std::isfinite(x)) {
    r = x == -std::numeric_limits<double>::infinity() ? 0 : x * x;
    return ZEM_OK;
  }
  if (x >= 1024) {
    r = std::numeric_limits<double>::infinity();
    return ZEM_OVERFLOW;
  }
  // 2^-1075 is halfway between 0 and the smallest subnormal number, and the tie goes to 0.
  if (x <= -1075) {
    r = 0;
    return ZEM_UNDERFLOW;
  }
  const double shifted = x + shifter_64ths, p = power_less_one(x - (shifted - shifter_64ths));
  const auto bits = std::bit_cast<std::uint64_t>(shifted);
  // The shift rounds down, so j is never negative: x = -0.1 gives -6, that is m = -1 and j = 58.
  const int m = std::int32_t(bits) >> 6;
  const auto [high, relative_low] = tables::exp2_relative_64[bits & 63];
  const double y = (p + relative_low) * high + high;
  if (x < -1022) {
    // Scaling by 2^100 keeps the first product normal, so the result is rounded to a subnormal
    // number only once.
    r = y * power_of_two(m + 100) * 0x1p-100;
    return ZEM_UNDERFLOW;
  }
  // Just below 1024, x rounds up to m = 1024 with y < 1. That power is no double, so it is applied
  // in two steps.
  r = m < 1024 ? y * power_of_two(m) : y * 0x1p1023 * 2;
  return ZEM_OK;
}

struct Exp2Double : Kernel<double> {
  static constexpr float ulp = 0.76;
  static constexpr double worst = -0x1.ff0b77cc9c216p+9;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto shifted = x + shifter_64ths;
    r = from_pairs<6>(tables::exp2_pairs_64, power_less_one(x - (shifted - shifter_64ths)), shifted);
    return outside(abs(x), 0, 1022);
  }
  static int lane(double x, double& r) { return exp2_lane(x, r); }
};

struct Exp2Float : Kernel<float, 2> {
  static constexpr float ulp = 0.67;
  static constexpr double worst = -0x1.1f0388p-5;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // The float counterpart of `shifter_64ths`: neighbours of this size are also 1/64 apart.
    constexpr float shifter = 0x1.8p17f;
    const auto shifted = x + shifter, rest = x - (shifted - shifter);
    // p ~ exp2(rest) - 1, |rest| <= 1/128, error 2^-27
    const auto p = (rest * 0.240226686f + 0.693149745f) * rest;
    r = from_pairs<6>(tables::exp2f_pairs_64, p, shifted);
    return outside(abs(x), 0, 0x1.f80002p6f);  // 126 too
  }
  // The status comes from the narrowed float, not from the double function: x = -130 is normal in
  // double but reports underflow here.
  static int lane(float x, float& r) { return exponential<exp2_lane>(x, r, -126); }
};

struct Exp10Double : Kernel<double> {
  static constexpr float ulp = 0.53;
  static constexpr double worst = 0x1.33f104388f238p+8;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // The extra 2^47 affects neither j, which is in the low seven bits, nor the power, since
    // `times_power` shifts that bit out. It has to be taken off again for n, as it is.
    constexpr double shifter = 0x1.8p52 + 0x1p47;
    const auto shifted = x * 425.20679614558236 + shifter, n = shifted - shifter;  // 128/log10 2
    // The first constant exceeds log10(2)/128, so the second is added. It has 32 significant bits
    // and n at most 17, which makes their product exact.
    const auto rest = (x - n * 0x1.3441350ap-9) + n * 0x1.0c0219dc1da99p-46;
    // p ~ exp10(rest) - 1, |rest| <= log10(2)/256, error 2^-63
    const auto p = polynomial(rest, 2.3025850929940459, 2.650949055239026, 2.0346785917911965, 1.1712555494866221,
                              0.53964245129450683) *
                   rest;
    r = from_pairs<7>(tables::exp2_pairs_128, p, shifted);
    return outside(abs(x), 0, 0x1.33a71p8);  // 307.65
  }
  static int lane(double x, double& r) { return exponential<BaseTen>(x, r); }
};

struct Exp10Float : Kernel<float> {
  static constexpr float ulp = 0.56;
  static constexpr double worst = -0x1.176d5ap+5;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto shifted = x * 425.206787f + integer_shifter<float>, n = shifted - integer_shifter<float>;
    // Here too the product with n is exact, 10 bits times 14 in a float's 24.
    const auto rest = (x - n * 0x1.348p-9f) + n * 0x1.f657bp-20f;
    // p ~ exp10(rest) - 1, |rest| <= log10(2)/256, error 2^-30
    const auto p = (rest * 2.65094972f + 2.30258727f) * rest;
    r = from_pairs<7>(tables::exp2f_pairs_128, p, shifted);
    return outside(abs(x), 0, 37.9297829f);
  }
  static int lane(float x, float& r) { return exponential<exponential<BaseTen>>(x, r, -37.9297791f); }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dExp2, la_ha_ep, Exp2Double)
QOR_UNARY(sExp2, la_ha_ep, Exp2Float)
QOR_UNARY(dExp10, la_ha_ep, Exp10Double)
QOR_UNARY(sExp10, la_ha_ep, Exp10Float)
