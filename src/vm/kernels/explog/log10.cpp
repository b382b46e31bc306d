// The logarithm to base 10.
#include "vm/kernels/explog/log.hpp"
#include "vm/kernels/explog/near_one.hpp"

namespace qor::vm {
namespace {

// With c near 1/ln 10, u is already nearly the logarithm of 1 + u/c; a polynomial gives what is missing.
constexpr double c = 111.0 / 256;

// For any positive finite x, subnormal too: Split scales those by 2^60 and takes the 60 off k
// again. The result is k log10 2, the table's logarithm and a polynomial in u = m r - c, each kept
// in two parts until the last line.
double log10_positive(double x) {
  const Split<double> s(x, 60);
  const auto [r, log_high, log_low] = tables::log10_64[s.j];
  // The first constant has 38 significant bits and k at most 11, so the product is exact. It lies
  // above log10 2, hence the negative second constant.
  const double high = s.k * 0x1.34413509f8p-2 + log_high, low = s.k * -0x1.80433b83b532ap-44 + log_low;
  const double m_high = (s.m + 0x1p23) - 0x1p23, m_low = s.m - m_high;
  const double u_high = m_high * r - c, u_low = m_low * r;
  // u + u q ~ log10(1 + u/c) with c = 111/256, |u| <= 0.0034, error 2^-68
  const double q =
      polynomial(u_high + u_low, 0.0016161024074997103, -1.1550167667401798, 1.7758816353485936, -3.0717952611199135,
                 5.6676005590121257, -10.89268808217976, 21.537397485614264, -43.399453933319151);
  // Small terms are added first, so that their roundings stay far below the last digit of high +
  // u_high.
  return (q * u_high + ((q * u_low + low) + u_low)) + (high + u_high);
}

// The same in float, where u counts 256ths.
float log10_positive(float x) {
  const Split<float> s(x, 40);
  const auto [r, log_high, log_low] = tables::log10f_64[s.j];
  const float high = 0.30078125f * s.k + log_high, low = s.k * 0.000248745666f + log_low;
  const float m_high = (s.m + 8192) - 8192, m_low = s.m - m_high;
  // m_high is a multiple of 2^-10 and r_high keeps 11 digits, so their product needs at most 22 of
  // a float's 24 and is exact. What both cuts leave out goes into u_low.
  const float r_high = std::bit_cast<float>(std::bit_cast<std::uint32_t>(r) & ~0x1FFFu), r_low = r - r_high;
  // The first coefficient of q below is -255/256, so u + u q begins with u/256, which turns 256ths
  // back into units.
  const float u_high = r_high * m_high - 111.1796875f, u_low = r_low * m_high + m_low * r;
  // u + u q ~ log10(1 + u/111.1796875), |u| <= 0.87, error 2^-26
  const float q = polynomial(u_high + u_low, -0.99609375f, -1.75672358e-05f, 1.05338401e-07f, -7.10595638e-10f,
                             5.11313257e-12f, -3.83248493e-14f, 2.95526328e-16f, -2.32244151e-18f);
  return (q * u_high + ((q * u_low + low) + u_low)) + (high + u_high);
}

template <class T>
struct Log10 : Kernel<T> {
  // The parameter type of `logarithm` picks the overload of log10_positive that belongs to T.
  static int lane(T x, T& r) { return logarithm<T>(x, r, log10_positive); }
};

struct Log10DoubleHigh : Log10<double> {
  static constexpr float ulp = 0.52;
  static constexpr double worst = 0x1.ffef6e7631db5p-1;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // m lies in [2^-10, 2^-9), so R near c/m runs from 222 to 444 and row starts at 0. For x = 1,
    // R = 444 gives u = 444/1024 - 111/256 = 0.
    const auto [u, row, R] = multiply<222, 26>(x, 0x1p-10, c);
    const auto [table_high, table_low] = gather_pairs(tables::log10_multiplier, row);
    const auto exponent = exponent_field(x);
    // The exponent field still contains its bias of 1023, so the table entries have to cancel 1023
    // log10 2.
    const auto high = exponent * 0x1.34413509fp-2 + table_high, low = exponent * 0x1.e7fbcc47cp-40 + table_low;
    const auto u2 = u * u;
    // u + p ~ log10(1 + u/c) with c = 111/256, |u| <= 0.0011, error 2^-67
    const auto p =
        u *
        ((u * -1.1550167667401798 + 0.0016161024074997114) +
         u2 * ((u * -3.0717952610860499 + 1.7758816353349101) + u2 * (u * -10.892777143968315 + 5.6676345412504032)));
    // This recovers the rounding error of the sum exactly if high is 0 or no smaller than u in
    // magnitude.
    const auto sum = high + u, lost = (high - sum) + u;
    r = ((lost + low) + p) + sum;
    // Subnormal numbers must be flagged: significand() sets a leading 1 that they lack.
    return no_plain_positive(x);
  }
};

struct Log10DoubleLow : Log10<double> {
  static constexpr float ulp = 4.2;
  static constexpr double worst = 0x1.002399b9b0119p+0;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // With c = 1, R runs from 512 to 1024. For x = 1.5 it is near 683, below 724, so the exponent
    // counts as 1 and the table gives about -0.125: 0.301 - 0.125 = 0.176. Just below 1 the
    // exponent counts as 0, and nothing large cancels.
    const auto [u, row, R] = multiply<512, 26>(x, 0x1p-10, 1.0);
    const auto u2 = u * u;
    // u/log(10) + u^2 p ~ log10(1 + u), |u| <= 0.0014, error 2^-62
    const auto p =
        (u * 0.086859055590810946 - 0.10857375315018218) * u2 + (u * 0.14476482730097556 - 0.21714724095157728);
    r = ((p * u2 + u * 0.43429448190325182) + gather(tables::log10_folded, row)) +
        folded_exponent(x, R) * 0.3010299956639812;
    return no_plain_positive(x);
  }
};

// The high part has 16 significant bits, so its product with an 8-bit exponent is exact in float.
constexpr float log2_high = 0x1.3442p-2f, log2_low = 0x1.95ecp-19f;  // log10 2 = high - low

struct Log10FloatHigh : Log10<float> {
  static constexpr float ulp = 0.78;
  static constexpr double worst = 0x1.00902p+0;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // Here R runs from 111 to 222. Without its last 8 bits m has 16 digits, and times an 8-bit R
    // that just fits a float.
    const auto [u, row, R] = multiply<111, 8>(x, 0x1p-9f, float(c));
    const auto [table_high, table_low] = gather_pairs(tables::log10f_multiplier, row);
    const auto exponent = exponent_field(x);
    const auto high = exponent * log2_high + table_high, low = table_low - exponent * log2_low;
    const auto sum = high + u, lost = (high - sum) + u;
    // u + p ~ log10(1 + u/c) with c = 111/256, |u| <= 0.0022, error 2^-35
    const auto p = ((u * 1.77590978f - 1.15502596f) * u + 0.00161610241f) * u;
    r = ((p + low) + lost) + sum;
    return no_plain_positive(x);
  }
};

struct Log10FloatLow : Log10<float> {
  static constexpr float ulp = 2.7;
  static constexpr double worst = 0x1.555cb4p+0;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [k, m] = near_one(x);
    const auto t = m - 1.0f, t2 = t * t;
    // v ~ log10(1 + t), |t| <= 1/3, relative error 2^-24
    const auto v6 = (t * 0.0626901686f - 0.0668953881f) * t2 + (t * 0.060381975f - 0.0712798163f);
    // Each v is named after the power of t at which its terms begin; pairs of terms shorten the
    // chain of dependent steps.
    const auto v4 = v6 * t2 + (t * 0.0869361609f - 0.108608484f);
    const auto v2 = v4 * t2 + (t * 0.144763544f - 0.217146948f);
    const auto v = (v2 * t + 0.434294492f) * t;
    // Where k is 0 this is v alone, so results near zero keep their relative accuracy.
    r = k * log2_high + (v - k * log2_low);
    return no_plain_positive(x);
  }
};

// A relative error of 2^-14 is 512 to 1024 units in the last place, so log10 2 needs no second
// part here.
struct Log10FloatFast : Log10<float> {
  static constexpr float ulp = 1000;
  static constexpr double worst = 0x1.5555dcp+0;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [k, m] = near_one(x);
    const auto t = m - 1.0f;
    // t polynomial ~ log10(1 + t), |t| <= 1/3, relative error 2^-14
    r = polynomial(t, 0.43430084f, -0.216831714f, 0.144034356f, -0.119593509f, 0.100466065f) * t + k * 0.30103001f;
    return no_plain_positive(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
// One kernel serves both la and ep in double, so a change to it reaches both; float has one for
// each.
QOR_UNARY(dLog10, la_ep, Log10DoubleLow)
QOR_UNARY(dLog10, ha, Log10DoubleHigh)
QOR_UNARY(sLog10, la, Log10FloatLow)
QOR_UNARY(sLog10, ha, Log10FloatHigh)
QOR_UNARY(sLog10, ep, Log10FloatFast)
