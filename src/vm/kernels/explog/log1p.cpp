// ln(1 + x), accurate near 0 too. What rounding 1 + x loses is carried along.
#include "vm/kernels/shared/log1p.hpp"
#include "vm/kernels/explog/log.hpp"
#include "vm/kernels/explog/near_one.hpp"

namespace qor::vm {
namespace {

// The upper half of a double's digits: 21 of them, cut or rounded.
template <class V>
QOR_INLINE V cut_half(V x) {
  return without_last<32>(x);
}
template <class V>
QOR_INLINE V round_half(V x) {
  return x * -0x1p32 + x * (0x1p32 + 1);
}

// ln x for x = 2^k m, where m r = 1 + u for the reciprocal r that belongs to the first digits of m.
template <class V>
struct ByReciprocal {
  Vec<std::uint64_t, V::registers> bits, row;
  V r;

  QOR_INLINE explicit ByReciprocal(V x) {
    bits = as<std::uint64_t>(x);
    row = (bits >> 44) & 0xFF;
    r = gather(tables::reciprocal_256, row);
  }
  // u = high + low
  QOR_INLINE V result(V high, V low) const {
    const V k = as<double>((bits >> 52) | std::bit_cast<std::uint64_t>(0x1p52)) - (0x1p52 + 1023);
    const V z = low + high, z2 = z * z;
    // z + p ~ log(1 + z), |z| <= 1/256, error 2^-59
    const V p = ((z2 * -0.1666678766814359 - 0.2499999999965227) * z2 - 0.5) * z2 +
                ((z2 * 0.20000103714740713 + 0.33333333333145093) * z) * z2;
    const auto [log_low, log_high] = gather_pairs(tables::ln_256, row);
    return ((k * 0x1.62e42feep-1 + log_high) + high) + ((k * 0x1.a39ef35793c76p-33 + log_low) + (p + low));
  }
};

// x + x^2 q(x) to degree 14, for |x| up to 0.071: x^2, q and their product in two parts.
template <class V>
QOR_INLINE V long_series(V x) {
  const V x_high = round_half(x), x_low = x - x_high, x2 = x * x;
  // x - x^2/2 + x^3 (third + odd) + x^4 even ~ log(1 + x), |x| <= 0.071, relative error 2^-68
  const V even = polynomial(x2, -0.24999999999999994, -0.16666666666678467, -0.12499999989956875, -0.10000004430123538,
                            -0.083322789459019928, -0.0727130358576491);
  const V odd = polynomial(x2, 7.9472859686551085e-08, 0.20000000000004395, 0.14285714280527598, 0.11111114024232197,
                           0.090900697308826869, 0.078120390995741362);
  constexpr double third = 0x1.55555p-2;
  const V rest = x_low * third + (even * x2 + odd * x), leading = x_high * third - 0.5;
  const V square_rest = x_low * x_high + x * x_low;
  const V square_high = round_half(x_high * x_high + square_rest), q_high = round_half(rest + leading);
  const V square_low = (x_high * x_high - square_high) + square_rest, q_low = ((leading - q_high) + rest) * x2;
  return (x_high + q_high * square_high) + ((square_low * q_high + q_low) + x_low);
}

// To degree 10, for |x| below 2^-6.
template <class V>
QOR_INLINE V series(V x) {
  const V x_high = cut_half(x), x_low = x - x_high, x2 = x * x;
  // x - x^2/2 + x^2 (odd + even) ~ log(1 + x), |x| <= 1/64, relative error 2^-68
  const V odd = polynomial(x2, 0.3333333333333333, 0.20000000000103405, 0.14285713099855774, 0.11116661653512257) * x;
  const V even =
      polynomial(x2, -0.24999999999999989, -0.16666666666863844, -0.12499998353772789, -0.10006105984234723) * x2;
  const V square = x_high * x_high, square_high = cut_half(square);
  const V square_low = (x_low * x_high + (x_low + x_high) * x_low) + (square - square_high);
  return (((odd + even) * x2 + x_low) - square_low * 0.5) + (x_high - square_high * 0.5);
}

// To degree 5, for |x| below 2^-13.
template <class V>
QOR_INLINE V short_series(V x) {
  const V x2 = x * x;
  // x + (even + odd) x ~ log(1 + x), |x| <= 2^-13, relative error 2^-69
  const V odd = (x2 * 0.20000000372548288 + 0.3333333333333333) * x2, even = (x2 * -0.25000000310440862 - 0.5) * x;
  return x + (even + odd) * x;
}

// In the caller's environment.
struct Log1pDouble : Kernel<double> {
  static constexpr float ulp = 0.52;
  static constexpr double worst = 0x1.d03914b5e8d96p+43;
  static constexpr Environment environment = callers_environment;

  QOR_INLINE static auto unusual(auto x) { return outside(abs(x), 0x1.24p-4, 0x1p55) | (x <= -1.0); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    // The rounded sum 1 + x = 2^k m only chooses the reciprocal of m.
    const ByReciprocal sum(x + 1.0);
    const auto scaled = sum.r * as<double>(0x7FE0000000000000 - (sum.bits & 0x7FF0000000000000));
    const auto x_high = cut_half(x), x_low = x - x_high;
    const auto v = (scaled - 1.0) + x_high * scaled, w = x_low * scaled;
    const auto u_high = ((w + v) + 0x1p32) - 0x1p32;
    r = sum.result(u_high, (v - u_high) + w);
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    using V = decltype(x);
    r = select(flagged, x, r);
    // Three series for small numbers, each only where a lane needs it. Other lanes compute with 0, which raises no
    // flags.
    const V small = select(abs(x) < 0x1.24p-4, x, V(0.0)), size = abs(small);
    const auto third = size >= 0x1p-6, second = size >= 0x1p-13, first = size >= 0x1p-57;
    if (any(first & ~second)) r = select(first, short_series(small), r);
    if (any(second & ~third)) r = select(second, series(small), r);
    if (any(third)) r = select(third, long_series(small), r);
    // From 2^55 on 1 + x is x.
    const auto large = (x >= 0x1p55) & (x < infinity<double>);
    if (any(large)) {
      const ByReciprocal power(x);
      const V m = as<double>((power.bits & 0x000FFFFFFFFFFFFF) | 0x3FF0000000000000), m_high = cut_half(m);
      r = select(large, power.result(m_high * power.r - 1.0, (m - m_high) * power.r), r);
    }
    return flagged & ~((x > -1.0) & (x < infinity<double>));
  }
  static int lane(double x, double& r) {
    r = x;  // a NaN comes back as it is
    if (!(x <= -1)) return ZEM_OK;
    r = x == -1 ? -infinity<double> : std::numeric_limits<double>::quiet_NaN();
    return x == -1 ? ZEM_SINGULARITY : ZEM_DOMAIN;
  }
};

QOR_INLINE auto ln_one_plus(auto x) {
  const auto sum = short_one_plus(x);
  return ln_of_sum(sum, exponent_field(sum.high)) | sign_of(x);
}

struct Log1pDoubleStrided : Kernel<double> {
  static constexpr float ulp = 0.75;
  static constexpr double worst = -0x1.fcbb2c0ef12ccp-11;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = ln_one_plus(x);
    return (x < -0.99999999999999989) | above(x, 8.7777985100659102e304);
  }
  static int lane(double x, double& r) { return ln_lane(x + 1, r); }
};

float ln_large(float y) {
  const Split<float> s(y, 0);
  const auto [r, log_high, log_low] = tables::lnf_64[s.j];
  const float exponent = s.k * 0x1.62e4p-1f, high = exponent + log_high;
  const float low = (s.k * 0x1.7f7d1cp-20f + log_low) + (log_high - (high - exponent));
  const float m_high = (s.m + 8192) - 8192, m_low = s.m - m_high;
  const float u_high = m_high * r - 1, u_low = m_low * r, u = u_high + u_low;
  // u + p ~ log(1 + u), |u| <= 1/128, error 2^-47
  float p =
      polynomial(u, -0.5f, 0.333333343f, -0.25f, 0.200000003f, -0.166666672f, 0.142875686f, -0.125021458f) * u * u;
  const float low_sum = low + u_low;
  p += u_low - (low_sum - low);
  const float high_sum = u_high + high, sum = high_sum + low_sum;
  return sum + (p + (low_sum - (sum - high_sum)));
}

struct Log1pFloat : Kernel<float> {
  static int lane(float x, float& r) { return logarithm<float>(x + 1, r, ln_large); }
};

struct Log1pFloatHigh : Log1pFloat {
  static constexpr float ulp = 0.8;
  static constexpr double worst = -0x1.fc5acp-10;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = ln_one_plus(x);
    return (x < -0.99999994f) | above(x, 0x1p118f);
  }
};

// f = 2^-k (1 + x) - 1 from the rounded sum and what it lost.
template <class V, class Polynomial>
QOR_INLINE auto without_table(V x, V& r, Polynomial polynomial) {
  const auto [s, c] = exact_one_plus(x);
  const auto [k, m] = near_one(s);
  const auto power = as<float>(0x3F800000 - ((as<std::int32_t>(s) - 0x3F2AAAAB) & std::int32_t(0xFF800000)));
  const auto f = (m - 1.0f) + c * power;
  r = (k * 0.693147182f + (polynomial(f) * f * f + f)) | sign_of(x);
  return outside(s, std::numeric_limits<float>::min(), 0x1p127f);
}

struct Log1pFloatLow : Log1pFloat {
  static constexpr float ulp = 2.2;
  static constexpr double worst = 0x1.55a5f6p-2;
  QOR_INLINE static auto vector(auto x, auto& r) {
    return without_table(x, r, [](auto f) {
      // f + f^2 polynomial ~ log(1 + f), |f| <= 1/3, relative error 2^-24
      return polynomial(f, -0.5f, 0.333332658f, -0.250042379f, 0.200079203f, -0.164723262f, 0.140423089f, -0.151221797f,
                        0.138202384f);
    });
  }
};
struct Log1pFloatFast : Log1pFloat {
  static constexpr float ulp = 1600;
  static constexpr double worst = -0x1.c501e8p-3;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // f + f^2 polynomial ~ log(1 + f), |f| <= 1/3, relative error 2^-13
    return without_table(x, r, [](auto f) { return polynomial(f, -0.5f, 0.332896233f, -0.267402589f, 0.219883725f); });
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY_UNIT(dLog1p, la_ha_ep, Log1pDouble)
QOR_UNARY_STRIDED(dLog1p, la_ha_ep, Log1pDoubleStrided)
QOR_UNARY(sLog1p, la, Log1pFloatLow)
QOR_UNARY(sLog1p, ha, Log1pFloatHigh)
QOR_UNARY(sLog1p, ep, Log1pFloatFast)
