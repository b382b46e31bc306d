// The vector formulas of a^b for positive a. Each computes a's logarithm, multiplies it by b and takes the power, and
// returns a mask of the lanes that it cannot finish.
#pragma once
#include <limits>
#include <tables/pow.hpp>

#include "vm/kernels/explog/exp.hpp"
#include "vm/kernels/explog/ln_by_division.hpp"
#include "vm/kernels/explog/near_one.hpp"
#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm {

// b log2 a in two parts.
template <int N>
QOR_INLINE Pair<Vec<double, N>> exponent_in_pairs(Vec<double, N> a, Vec<double, N> b) {
  using Integers = Vec<std::uint64_t, N>;
  constexpr double log2_e = 0x1.715474p0;
  // a = 2^k m', with m' near 1: significands from 1.5 on count as half of the next power
  const Integers bits = as<std::uint64_t>(a);
  const auto row = (((bits >> 41) & 0x7FF) + 1) >> 1;
  const auto field = ((bits + (std::uint64_t{0x80200} << 32)) >> 52) | std::bit_cast<std::uint64_t>(0x1p52);
  const auto k = as<double>(field) - (0x1p52 + 1023);
  const auto m = as<double>((bits & 0x000FFFFFFFFFFFFF) | 0x3FF0000000000000);
  // m r = product + rest, exactly
  const auto r = gather(tables::pow_reciprocal, row);
  const auto m_high = head(m), m_low = m - m_high;
  const auto product = r * m, rest = m_low * r + (m_high * r - product);
  // log2 a = logarithm + logarithm_low
  const auto [table_high, table_low] = gather_pairs(tables::pow_log2, row);
  const auto near = product - log2_e, sum0 = k + table_high, sum = near + sum0, sum_lost = (sum0 - sum) + near;
  const auto h = sum + rest, low0 = (((sum - h) + rest) + sum_lost) + table_low;
  const auto t = rest + near;
  // t + p ~ log2(1 + t/0x1.715474p0), |t| <= 0.0015, error 2^-71
  const auto p = polynomial(t, 9.597935033233511e-08, -0.3465736568077919, 0.16015105075297303, -0.08325619496072671,
                            0.04616704187202374, -0.026667131649815552) *
                 t;
  const auto low = p + low0, logarithm = h + low, logarithm_low = (h - logarithm) + low;
  const auto l_high = head(logarithm), l_low = logarithm - l_high, b_high = head(b), b_low = b - b_high;
  const auto cross = b_low * l_high + (l_low * b_high + b_low * l_low);
  return {b_high * l_high, logarithm_low * b + cross};
}

// 2^z = 2^(n/128) 2^x for a z in two parts.
template <int N>
struct ReducedExponent {
  Vec<std::uint64_t, N> row;  // n modulo 128
  Vec<double, N> scale, x;

  QOR_INLINE explicit ReducedExponent(Pair<Vec<double, N>> z) {
    constexpr double shifter = 0x1.8p45;
    const auto shifted = z.high + shifter;
    const auto n = as<std::uint64_t>(shifted);
    row = n & 127;
    scale = as<double>(((n << 45) & 0xFFF0000000000000) + 0x3FF0000000000000);
    x = z.low + (z.high - (shifted - shifter));
  }
};

// c1 x + c2 x^2 + c3 x^3 + c4 x^4 + c5 x^5 ~ exp2(x) - 1, |x| <= 1/256, error 2^-60
inline constexpr double c1 = 0.6931471805599453, c2 = 0.2402265069591007, c3 = 0.055504108664821576,
                        c4 = 0.009618129107628477, c5 = 0.0013333558146428443;

// 2^z = (high + rest) scale.
template <int N>
struct Unrounded {
  Vec<double, N> high, rest, scale;

  QOR_INLINE explicit Unrounded(Pair<Vec<double, N>> z) {
    const ReducedExponent<N> e(z);
    const auto [e_high, e_low] = gather_pairs(tables::pow_exp2, e.row);
    const auto x = e.x, x2 = x * x, middle = (x * c3 + c2) * x2, last = (x * c5 + c4) * (x2 * x2);
    high = e_high;
    rest = (x * c1) * e_high + (middle * e_high + (last * e_high + e_low));
    scale = e.scale;
  }
};

// Double, with the logarithm and the product in two parts. `limit` is where |b log2 a| becomes too large.
template <bool high_accuracy, double limit>
struct PowerInPairs : Kernel<double> {
  static constexpr float ulp = high_accuracy ? 1.25 : 1.9;
  static constexpr double worst[] = {high_accuracy ? 0x1.0020529b32bdfp+0 : 1.0004962191552611,
                                     high_accuracy ? -0x1.5315deca9595dp+20 : -1393138.869};

  template <int N>
  QOR_INLINE static auto value(Vec<double, N> a, Vec<double, N> b, Vec<double, N>& r) {
    return value(a, b, exponent_in_pairs(a, b), r);
  }
  // The same for those who know z = b log2 a.
  template <int N>
  QOR_INLINE static auto value(Vec<double, N> a, Vec<double, N> b, Pair<Vec<double, N>> z, Vec<double, N>& r) {
    if constexpr (high_accuracy) {
      const Unrounded<N> power(z);
      r = (power.rest + power.high) * power.scale;
    } else {
      const ReducedExponent<N> e(z);
      const auto power = gather_pairs(tables::pow_exp2, e.row).first;
      r = (polynomial(e.x, c1, c2, c3, c4, c5) * (e.x * power) + power) * e.scale;
    }
    return outside(a, std::numeric_limits<double>::min(), infinity<double>) | outside(abs(b), 0, 0x1p1017) |
           outside(abs(z.high), 0, limit);
  }
};

// ln a for a > 0 with an absolute error of 2^-40.
template <int N>
QOR_INLINE Vec<double, 2 * N> ln_by_estimate(Vec<float, N> a) {
  const auto m = multiply<512, 0>(a, 0x1p-10f, 1.0f);
  const auto u = widen(significand(a, 0x1p-10f)) * widen(m.r) - 1.0;  // m.u would be rounded
  return short_ln(a, m, short_ln_bend(u) + u);
}

// e^z = 2^(n/2048 + part/2048), with part from 0 to 1.
template <int N>
struct Chord {
  static constexpr double slope = 0.00033850805268231294;
  Vec<double, N> z, part, power;
  Vec<std::uint64_t, N> n;

  QOR_INLINE explicit Chord(Vec<double, N> z) : z(z) {
    constexpr double shifter = integer_shifter<double>;
    const auto t = z * 2954.639443740597, shifted = (t - 0.5) + shifter;
    part = t - (shifted - shifter);
    n = as<std::uint64_t>(shifted);
    power = gather(tables::pow_chord, n & 0x7FF);
  }
  // On a straight line between two entries: 26 digits, enough for floats and for fast doubles.
  QOR_INLINE Vec<double, N> value() const { return scale((part * slope) * power + power); }
  // To 37 digits: all entries but the first are lowered by 7e-9.
  QOR_INLINE Vec<double, N> precise() const {
    constexpr double c1 = 0.00033845077175778578, c2 = c1 * c1 / 2;
    const auto lowered = zero_where(as<std::int64_t>(n & 0x7FF) == 0, Vec<double, N>(7.16051955e-09));
    return scale(((part * c2 + c1) * part + lowered) * power + power);
  }
  QOR_INLINE Vec<double, N> scale(Vec<double, N> a) const {
    return as<double>(as<std::uint64_t>(a) + ((n << 41) & 0xFFF0000000000000));
  }
};

struct PowerFastDouble : Kernel<double> {
  static constexpr float ulp = 1.45e-8f * 0x1p52f;
  static constexpr double worst[] = {0x1.ff715bd34be1p-1, 0x1.39515bc119b3dp+16};
  template <int N>
  QOR_INLINE static auto value(Vec<double, N> a, Vec<double, N> b, Vec<double, N>& r) {
    const auto logarithm = ln_by_division(a, [](auto u) QOR_INLINE_LAMBDA {
      // p ~ log(1 + u), |u| <= 0.0014, error 2^-49
      const auto p = (u * u) * ((0.33333333333308374 - u * 0.2500003054940248) * u - 0.49999999999988803) + u;
      return p;
    });
    const auto z = logarithm * b;
    r = Chord<N>(z).value();
    // A b that is infinite or no number shows in z.
    return outside(a, std::numeric_limits<double>::min(), infinity<double>) | outside(abs(z), 0, 0x1.6232bp9);
  }
};

// Floats that their logarithm can take: the largest is left to others.
template <int N>
QOR_INLINE auto no_float_base(Vec<float, N> a) {
  return outside(a, std::numeric_limits<float>::min(), std::numeric_limits<float>::max());
}

struct PowerHighFloat : Kernel<float> {
  static constexpr float ulp = 1.2;
  static constexpr double worst[] = {0x1.ff701cp-1, 0x1.2f371cp+16};
  template <int N>
  QOR_INLINE static auto value(Vec<float, N> a, Vec<float, N> b, Vec<float, N>& r) {
    return value(a, b, Chord<2 * N>(ln_by_estimate(a) * widen(b)), r);
  }
  // The same for those who know the chord.
  template <int N>
  QOR_INLINE static auto value(Vec<float, N> a, Vec<float, N>, const Chord<2 * N>& chord, Vec<float, N>& r) {
    r = narrow(chord.value());
    // Above `last_finite` the power is infinite, and below -103.97 not even a subnormal number is left. Both
    // comparisons flag a b that is infinite or no number, too.
    constexpr double last_finite = 0x1.62e42fee1e926p+6;
    constexpr std::uint32_t vanishing = 0x80000000 + Bound<double>(0x1.9fe37p6).top;  // the upper word of -103.97
    return no_float_base(a) | narrow_mask(above(chord.z, last_finite)) |
           word_outside<float>(as<std::uint32_t>(upper_words(chord.z)), 0, vanishing);
  }
};

// Float with the logarithm in two parts. With one exponent for all (`one_exponent`) the sums are rougher.
template <bool one_exponent>
struct PowerLowFloat : Kernel<float> {
  static constexpr float ulp = one_exponent ? 8 : 3.9;
  static constexpr double worst[] = {one_exponent ? 0x1.fbf7e4p-1 : 0x1.020212p+0,
                                     one_exponent ? 0x1.ae4d78p+12 : 0x1.e5989cp+12};

  template <int N>
  QOR_INLINE static auto value(Vec<float, N> a, Vec<float, N> b, Vec<float, N>& r) {
    const auto bits = as<std::int32_t>(a);
    const auto k = to_float(as<std::int32_t>(as<std::uint32_t>(a) >> 23) - 127);
    const auto m = as<float>((bits & 0x007FFFFF) | 0x3F800000);
    const auto [table_high, table_low, reciprocal, unused] =
        gather_rows(tables::powf_ln, ((bits & 0x007F0000) + 0x00010000) >> 17);
    const auto m_high = as<float>(as<std::int32_t>(m) & (one_exponent ? 0x3FFFC000 : 0x3FFFFF00));
    const auto u_high = m_high * reciprocal - 1.0f, u_low = (m - m_high) * reciprocal, u = u_low + u_high;
    // u + p ~ log(1 + u), |u| <= 1/128, error 2^-37
    const auto p = (u * u) * ((0.3333333432674408f - u * 0.25f) * u - 0.5f);
    constexpr float ln2_high = 0.693115234375f, ln2_low = 3.194618329871446e-05f;

    // ln a = high + low
    Vec<float, N> high, low;
    if constexpr (one_exponent) {
      // Next to 1 the rest of the significand belongs to the high part.
      const auto far = bits + 0x407E0000 < 0x7FFC0001;
      const auto zero = Vec<float, N>(0.0f);
      high = (k * ln2_high + (table_high + u_high)) + select(far, zero, u_low);
      low = ((k * ln2_low + table_low) + p) + select(far, u_low, zero);
    } else {
      const auto first = k * ln2_high + table_high, sum = first + u_high, lost = (first - sum) + u_high;
      high = u_low + sum;
      low = (u_low - (high - sum)) + (((k * ln2_low + table_low) + p) + lost);
    }
    const auto logarithm = high + low, spread = logarithm * 4097.0f;
    const auto l_high = (logarithm + spread) - spread, l_low = (high - l_high) + low;
    const auto b_spread = b * 4097.0f, b_high = b_spread - (b_spread - b), b_low = b - b_high;
    auto z = b_high * l_high, z_low = b_high * l_low + (b_low * l_high + b_low * l_low);
    if constexpr (!one_exponent) {
      const auto total = z + z_low;
      z_low = (z - total) + z_low;
      z = total;
    }
    constexpr float shifter = 0x1.8p23f;
    const auto shifted = z * 1.4426950216293335f + shifter, n = shifted - shifter;
    r = plain_exponential(((z - n * 0.693145751953125f) - n * 1.428606765330187e-06f) + z_low, shifted);
    return no_float_base(a) | not_finite(b) | outside(abs(z), 0, 64.8105545f);
  }
};

// Float in single numbers and without a table: 12 digits.
template <bool one_exponent>
struct PowerFastFloat : Kernel<float> {
  static constexpr float ulp = one_exponent ? 4600 : 2300;
  static constexpr double worst[] = {one_exponent ? 0x1.555582p+0 : 0x1.625a98p+0,
                                     one_exponent ? -0x1.298f86p+8 : 0x1.e8398p+7};

  template <int N>
  QOR_INLINE static auto value(Vec<float, N> a, Vec<float, N> b, Vec<float, N>& r) {
    const auto [k, m] = near_one(a);
    const auto f = m - 1.0f;
    Vec<float, N> q;
    if constexpr (one_exponent) {
      // f + f^2 polynomial ~ log(1 + f), |f| <= 1/3, relative error 2^-19
      q = polynomial(f, -0.5f, 0.3333512246608734f, -0.24908088147640228f, 0.19861888885498047f, -0.18974027037620544f,
                     0.16719454526901245f);
    } else {
      // f + f^2 polynomial ~ log(1 + f), |f| <= 1/3, relative error 2^-22
      q = polynomial(f, -0.5f, 0.33336564898490906f, -0.25004664063453674f, 0.19822503626346588f, -0.16462457180023193f,
                     0.16964881122112274f, -0.15177205204963684f);
    }
    const auto t = (k * 0.693145751953125f + (k * 1.428606765330187e-06f + (q * f * f + f))) * b;
    constexpr float shifter = 0x1.8p23f;
    const auto shifted = t * 1.4426950216293335f + shifter, x = t - (shifted - shifter) * 0.6931471824645996f;
    // e ~ exp(x), |x| <= ln2/2, error 2^-12
    const auto e = polynomial(x, 1.0f, 1.0001180171966553f, 0.5037053823471069f, 0.16541928052902222f);
    r = times_power<0>(e, shifted);
    return no_float_base(a) | not_finite(b) | outside(abs(t), 0, 87.3007889f);
  }
};

}  // namespace qor::vm
