// What the logarithms share: x = 2^e m, and an integer R near c/m makes u = m R - c small. A table has the logarithm of
// R; a polynomial in u gives the rest.
#pragma once
#include <bit>
#include <cmath>
#include <limits>
#include <tables/explog.hpp>

#include "vm/frame/kernel.hpp"

namespace qor::vm {

// The vector formulas take positive, normal, finite numbers.
template <class T, int N>
QOR_INLINE auto no_plain_positive(Vec<T, N> x) {
  return outside(x, std::numeric_limits<T>::min(), infinity<T>);
}

// The exponent field as a number, for positive x.
template <int N>
QOR_INLINE Vec<float, N> exponent_field(Vec<float, N> x) {
  return to_float(as<std::int32_t>(x) >> 23);
}
template <int N>
QOR_INLINE Vec<double, N> exponent_field(Vec<double, N> x) {
  // As the last digits of 2^52 + field.
  return as<double>((as<std::uint64_t>(x) >> 52) | std::bit_cast<std::uint64_t>(0x1p52)) - 0x1p52;
}

// m in the binade that `unit` begins.
template <class T, int N>
QOR_INLINE Vec<T, N> significand(Vec<T, N> x, T unit) {
  using Bits = IntegerOf<T>;
  constexpr Bits fraction = (Bits(1) << (std::numeric_limits<T>::digits - 1)) - 1;
  return as<T>((as<Bits>(x) & fraction) | std::bit_cast<Bits>(unit));
}
// u = m R - c. The last `cut` bits of m are multiplied apart, so that u has one rounding.
template <int cut, class T, int N>
QOR_INLINE Vec<T, N> product_less(Vec<T, N> m, Vec<T, N> r, T c) {
  if constexpr (cut == 0) return m * r - c;
  const auto high = without_last<cut>(m);
  return (high * r - c) + (m - high) * r;
}

template <class T, int N>
struct Multiplied {
  Vec<T, N> u;
  Vec<IntegerOf<T>, N> row;  // of the table, which begins with R = `first`
  Vec<T, N> r;               // R itself
};

// By the R that the processor's estimate of 1/m gives. Random numbers are made by ln_by_division.hpp instead.
template <int first, int cut, class T, int N>
QOR_INLINE Multiplied<T, N> multiply(Vec<T, N> x, T unit, T c) {
  using Bits = IntegerOf<T>;
  constexpr T shifter = integer_shifter<T>;
  const auto m = significand(x, unit);
  const auto estimate = reciprocal_estimate(m);
  const auto shifted = (c == 1 ? estimate : estimate * c) + shifter, r = shifted - shifter;
  const auto row = as<Bits>(shifted) - (std::bit_cast<Bits>(shifter) + first);
  return {product_less<cut>(m, r, c), row, r};
}

// The polynomials in such a u of a double.
// ln_bend(u) ~ log(1 + u) - u, |u| <= 0.0014, error 2^-61
QOR_INLINE auto ln_bend(auto u) {
  const auto u2 = u * u;
  return ((u * 0.2000003665949424 - 0.2500003054940248) * u2 + (u * 0.33333333333308374 - 0.49999999999988803)) * u2;
}
// short_ln_bend(u) ~ log(1 + u) - u, |u| <= 0.0014, error 2^-39
QOR_INLINE auto short_ln_bend(auto u) { return (u * u) * (u * 0.33333333333308374 - 0.49999999999988803); }

// k for ln x = k ln2 + (entry of tables::ln_folded): R up to 724 belongs to significands from sqrt 2 on, which
// count as half as large.
template <class T, int N>
QOR_INLINE Vec<T, N> folded_exponent(Vec<T, N> x, Vec<T, N> R) {
  constexpr T bias = std::numeric_limits<T>::max_exponent - 1;
  return exponent_field(x) - select(R > T(724), Vec<T, N>(bias), bias - 1);
}
// ln x in doubles without low parts, from what `multiply<512, ...>` gives for x, and ln(1 + u). Exact steps are taken
// in the type of x: floats fill half as many registers.
template <class T, int N>
QOR_INLINE auto short_ln(Vec<T, N> x, const Multiplied<T, N>& m, auto ln_one_plus_u) {
  const auto table = gather(tables::ln_folded, as<std::make_unsigned_t<IntegerOf<T>>>(m.row));
  return (ln_one_plus_u + table) + as_doubles(folded_exponent(x, m.r)) * 0.6931471805599453;
}

// Special values and errors are the same for all logarithms; `positive` computes the rest, subnormal numbers too.
template <class T>
int logarithm(T x, T& r, T positive(T)) {
  if (std::isnan(x) || x == infinity<T>) {
    r = x + x;
  } else if (x == 0) {
    r = -infinity<T>;
    return ZEM_SINGULARITY;
  } else if (x < 0) {
    r = std::numeric_limits<T>::quiet_NaN();
    return ZEM_DOMAIN;
  } else {
    r = positive(x);
  }
  return ZEM_OK;
}

// x = 2^k m with m in [1, 2), and j/64 next to m - 1.
template <class T>
struct Split {
  T m, k;
  int j;
  // Subnormal numbers are scaled first.
  Split(T x, int scale_exponent) {
    using Bits = IntegerOf<T>;
    constexpr int digits = std::numeric_limits<T>::digits - 1, bias = std::numeric_limits<T>::max_exponent - 1;
    const bool subnormal = x < std::numeric_limits<T>::min();
    if (subnormal) x *= std::ldexp(T(1), scale_exponent);
    const Bits bits = std::bit_cast<Bits>(x);
    k = T(int(bits >> digits) - bias - (subnormal ? scale_exponent : 0));
    m = std::bit_cast<T>((bits & ((Bits(1) << digits) - 1)) | std::bit_cast<Bits>(T(1)));
    // 2^(digits - 6) leaves m to the nearest 64th; the added 1 makes the last digits 64 (m - 1) modulo 128.
    constexpr T shifter = sizeof(T) == 4 ? T(131073) : T(70368744177665);
    j = int(std::bit_cast<Bits>(m + shifter) & 127);
  }
};

// u + u^2 ln_series(u) ~ log(1 + u), |u| <= 1/128, error 2^-70
template <class V>
QOR_INLINE V ln_series(V u) {
  return polynomial(u, -0.5, 0.33333333333334386, -0.25000000000003386, 0.19999999911565072, -0.16666666518849779,
                    0.14287568838521461, -0.1250214602960357);
}

// ln x for any double, to 0.51 units in the last place. When W is an extended format, its error is below 2^-60 for
// results that are not near zero.
template <class W = double>
W ln_positive(double x) {
  const Split<double> s(x, 60);
  const auto [r, log_high, log_low] = tables::ln_64[s.j];
  constexpr double ln2_high = 0x1.62e42fefa38p-1, ln2_low = 0x1.ef35793c7673p-45;
  const double m_high = (s.m + 0x1p21) - 0x1p21, m_low = s.m - m_high;
  const double u_high = m_high * r - 1, u_low = m_low * r, u = u_high + u_low;
  return ((u_low + (s.k * ln2_low + log_low)) + ln_series(u) * u * u) + (W(u_high) + (s.k * ln2_high + log_high));
}
inline int ln_lane(double x, double& r) { return logarithm(x, r, ln_positive<double>); }
inline int ln_lane(float x, float& r) {
  double wide;
  const int status = ln_lane(double(x), wide);
  r = float(wide);
  return status;
}

}  // namespace qor::vm
