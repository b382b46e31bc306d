// The logarithm to base 2, one kernel for all levels, and Logb, its whole part: the exponent of |x|.
#include <tables/ext_log.hpp>

#include "vm/kernels/explog/log.hpp"

namespace qor::vm {
namespace {

// log2 x = k + log2(1/r) + log2(1 + u), where r is the table's value near 1/m and u = m r - 1.
// Large and small parts stay apart until the last line adds them.
double log2_positive(double x) {
  const Split<double> s(x, 55);
  const auto bits = std::bit_cast<std::uint64_t>(s.m);
  const int t = int(bits >> 44 & 0xFF);  // the top 8 digits of the fraction
  const double r = tables::ext_log_reciprocal[t];
  // Without its last 32 digits the significand keeps 20 after the point, which leaves room in the
  // product with r. What is cut off comes back through u_low.
  const double m_high = std::bit_cast<double>(bits & ~0xFFFFFFFFull);
  const double u_high = m_high * r - 1, u_low = (s.m - m_high) * r, u = u_high + u_low, u2 = u * u;
  // factor_high u + w ~ log2(1 + u), |u| <= 1/256, error 2^-59
  constexpr double factor_high = 0x1.71547p0, factor_low = 3.7688749856434016e-07;  // 1/ln 2
  const double w = ((-0.24045091916380087 * u2 - 0.36067376021722414) * u2 - 0.72134752044448169) * u2 +
                   ((0.28854050446521362 * u2 + 0.48089834696027206) * u2 + factor_low) * u;
  // Doubles just above 2^32 are 2^-20 apart, so this rounds v to a short number; the remainder v -
  // v_high goes into rest.
  const double v = u_high * factor_high, v_high = (v + 0x1p32) - 0x1p32;
  const double rest = (v - v_high) + (u_low * factor_high + w);
  const auto [log_low, log_high] = tables::log2_256[t];
  return ((s.k + log_high) + v_high) + (rest + log_low);
}

// Here u is m r - 369.330078125. As 369.330078125 ln 2 is about 256, the logarithm starts as
// u/256, hence the first coefficient of q: 1/256 - 1 = -0.99609375.
float log2_positive(float x) {
  const Split<float> s(x, 27);
  const auto [r, log_high, log_low] = tables::log2f_64[s.j];
  const float m_high = (s.m + 8192) - 8192, m_low = s.m - m_high;
  const float r_high = std::bit_cast<float>(std::bit_cast<std::uint32_t>(r) & ~0x1FFFu);
  const float u_high = r_high * m_high - 369.330078125f, u_low = (r - r_high) * m_high + m_low * r;
  // u + u q ~ log2(1 + u/369.330078125), |u| <= 2.9, error 2^-27
  const float q = polynomial(u_high + u_low, -0.99609375f, -5.28828923e-06f, 9.5457322e-09f, -1.93845547e-11f,
                             4.19885752e-14f, -9.47403969e-17f, 2.19895135e-19f, -5.2120608e-22f);
  return (q * u_high + ((q * u_low + log_low) + u_low)) + ((s.k + log_high) + u_high);
}

template <class T>
struct Log2 : Kernel<T> {
  static int lane(T x, T& r) { return logarithm<T>(x, r, log2_positive); }
};

// c is near 1/ln 2, so that u is nearly the logarithm of 1 + u/c.
struct Log2Double : Log2<double> {
  static constexpr float ulp = 0.52;
  static constexpr double worst = 0x1.ffb99072c8b17p-1;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // 1.44140625 is 369/256, and 1/(1.44140625 ln 2) = 1.000894. So q starts with only 0.000894 u,
    // while u itself enters the sum directly.
    const auto [u, row, R] = multiply<369, 26>(x, 0x1p-9, 1.44140625);
    const auto [table_high, table_low] = gather_pairs(tables::log2_multiplier, row);
    // The exponent's field still has its bias, which Logb subtracts but nothing here does, so the
    // table's high parts must include it. `lost` recovers the rounding error of sum, provided that
    // high is 0 or no smaller than u.
    const auto high = table_high + exponent_field(x), sum = u + high, lost = (high - sum) + u;
    const auto u2 = u * u;
    // u + q ~ log2(1 + u/1.44140625), |u| <= 0.002, error 2^-71
    const auto q =
        (((0.046373904173250588 - u * 0.026810595806536702) * u2 + (0.16058097174555816 - u * 0.083554326761742681)) *
             u2 +
         (0.00089412050833233693 - u * 0.34719362445817492)) *
        u;
    r = ((lost + table_low) + q) + sum;
    return no_plain_positive(x);
  }
};

struct Log2Float : Log2<float> {
  static constexpr float ulp = 0.7;
  static constexpr double worst = 0x1.fea76ep-1;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [u, row, R] = multiply<92, 8>(x, 0x1p-7f, 1.4375f);
    const auto [table_high, table_low] = gather_pairs(tables::log2f_multiplier, row);
    const auto high = table_high + exponent_field(x), sum = high + u, lost = (high - sum) + u;
    // u + p ~ log2(1 + u/1.4375), |u| <= 0.009, error 2^-32
    const auto p = ((u * 0.161897331f - 0.349087119f) * u + 0.00361394137f) * u;
    r = ((lost + table_low) + p) + sum;
    return no_plain_positive(x);
  }
};

template <class T>
struct Logb : Kernel<T> {
  static constexpr int bias = std::numeric_limits<T>::max_exponent - 1;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // The sign stands right above the exponent's field, so abs has to clear it first. For the
    // double -10 the field is 1026, and 1026 - 1023 = 3.
    r = exponent_field(abs(x)) - T(bias);
    return not_normal(x);
  }
  // A zero counts as a domain error here.
  static int lane(T x, T& r) {
    if (x == 0) {
      // Volatile keeps the division for run time, so that it raises the divide-by-zero flag.
      const volatile T zero = 0;
      r = -1 / zero;
      return ZEM_DOMAIN;
    }
    // Subnormal numbers get their true exponent from ilogb, such as -1074 for the least double,
    // where the field would read 0. Infinities of either sign give +infinity, and a NaN stays one.
    r = std::isfinite(x) ? T(std::ilogb(x)) : std::abs(x + x);
    return ZEM_OK;
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dLog2, la_ha_ep, Log2Double)
QOR_UNARY(sLog2, la_ha_ep, Log2Float)
QOR_UNARY(dLogb, la_ha_ep, Logb<double>)
QOR_UNARY(sLogb, la_ha_ep, Logb<float>)
