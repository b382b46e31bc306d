// What the exponential functions share. Each writes its result as 2^m 2^(j/N) (1 + p): the nearest integer n to the
// argument in steps of 1/N is m N + j, and p is a polynomial in the rest.
#pragma once
#include <bit>
#include <cmath>
#include <limits>
#include <tables/explog.hpp>

#include "vm/frame/kernel.hpp"

namespace qor::vm {

// j and the power 2^m for N = 2^bits, from the sum that holds n in its low bits.
template <int bits, class T, int N>
QOR_INLINE auto table_index(Vec<T, N> shifted) {
  return as<IntegerOf<T>>(shifted) & ((1 << bits) - 1);
}
template <int bits, class T, int N>
QOR_INLINE Vec<T, N> times_power(Vec<T, N> y, Vec<T, N> shifted) {
  using Bits = std::make_unsigned_t<IntegerOf<T>>;  // lanes out of range may wrap around
  constexpr int fraction = std::numeric_limits<T>::digits - 1;
  const auto power = as<Bits>(shifted) << (fraction - bits);
  return as<T>(as<Bits>(y) + (bits == 0 ? power : power & (Bits(-1) << fraction)));
}

// 2^m (high + low) (1 + p) with high + low = 2^(j/N) from a table of pairs.
template <int bits, class T, int N>
QOR_INLINE Vec<T, N> from_pairs(const T (*table)[2], Vec<T, N> p, Vec<T, N> shifted) {
  const auto [high, low] = gather_pairs(table, table_index<bits>(shifted));
  return times_power<bits>((p * high + low) + high, shifted);
}

// 2^m e^r for floats without a table, where |r| <= ln2/2.
template <int N>
QOR_INLINE Vec<float, N> plain_exponential(Vec<float, N> r, Vec<float, N> shifted) {
  // p ~ exp(r), |r| <= ln2/2, error 2^-22
  const auto p = polynomial(r, 1.0f, 0.999999881f, 0.49999392f, 0.166674316f, 0.0418735221f, 0.00829171948f);
  return times_power<0>(p, shifted);
}

// e^x or 10^x for any double, to 0.51 units in the last place. The base says how many 64ths of a doubling make one unit
// of x, what one is worth in two parts, and where results stop to be finite, normal and nonzero.
template <class Base>
int exponential(double x, double& r) {
  if (!std::isfinite(x)) {
    r = x == -std::numeric_limits<double>::infinity() ? 0 : x * x;
    return ZEM_OK;
  }
  if (std::abs(x) < 0x1p-52) {
    r = 1 + x;
    return ZEM_OK;
  }
  if (x > Base::largest) {
    r = std::numeric_limits<double>::infinity();
    return ZEM_OVERFLOW;
  }
  if (x < Base::least) {
    r = 0;
    return ZEM_UNDERFLOW;
  }
  const double shifted = x * Base::steps + integer_shifter<double>, n = shifted - integer_shifter<double>;
  const double p = Base::less_one((x - n * Base::step_high) - n * Base::step_low);
  const auto bits = std::bit_cast<std::uint64_t>(shifted);
  const int m = std::int32_t(bits) >> 6;
  const auto [high, relative_low] = tables::exp2_relative_64[bits & 63];
  const double rest = (p + relative_low) * high;
  if (x >= Base::least_normal) {
    r = m < 1024 ? (high + rest) * power_of_two(m) : (high + rest) * 0x1p1023 * 2;
    return ZEM_OK;
  }
  // The sum is formed 2^60 times too large and split, so that it is rounded only once, when it becomes subnormal.
  const double a = high * power_of_two(m + 60), b = rest * power_of_two(m + 60), sum = a + b;
  if (m > -1033) {
    const double shift = sum * 0x1.8p32, head = (sum + shift) - shift, tail = (b + (a - sum)) + (sum - head);
    r = head * 0x1p-60 + tail * 0x1p-60;
  } else {
    r = sum * 0x1p-60;
  }
  return ZEM_UNDERFLOW;
}

struct BaseE {
  static constexpr double steps = 92.332482616893657;  // 64/ln 2
  static constexpr double step_high = 0x1.62e42fefap-7, step_low = 0x1.cf79abc9e3b3ap-46;
  static constexpr double largest = 709.78271289338397, least_normal = -708.39641853226408, least = -745.13321910194111;
  static double less_one(double r) {
    // r + r^2 q ~ exp(r) - 1, |r| <= ln2/128, error 2^-70
    const double q =
        polynomial(r, 0.5, 0.16666666666657881, 0.041666666666770519, 0.0083333419951404971, 0.0013888870459233254);
    return q * r * r + r;
  }
};
struct BaseTen {
  static constexpr double steps = 212.60339807279118;  // 64/log10 2
  static constexpr double step_high = 0x1.34413509fp-8, step_low = 0x1.e7fbcc47c4acdp-46;
  static constexpr double largest = 308.25471555991669, least_normal = -307.65265556858873, least = -323.60724533877976;
  static double less_one(double r) {
    // r polynomial ~ exp10(r) - 1, |r| <= log10(2)/128, error 2^-59
    return polynomial(r, 2.3025850929940455, 2.6509490552364285, 2.0346785924261965, 1.1712567517670747,
                      0.53936602133792688) *
           r;
  }
};

// The same for a float, by way of double. Results are subnormal, or zero, for x below `least_normal`.
template <int (*function)(double, double&)>
int exponential(float x, float& r, float least_normal) {
  double wide;
  function(x, wide);
  r = float(wide);
  if (!std::isfinite(x)) return ZEM_OK;
  if (std::isinf(r)) return ZEM_OVERFLOW;
  return x < least_normal ? ZEM_UNDERFLOW : ZEM_OK;
}
inline int exp_lane(double x, double& r) { return exponential<BaseE>(x, r); }
inline int exp_lane(float x, float& r) { return exponential<exponential<BaseE>>(x, r, -87.3365402f); }

}  // namespace qor::vm
