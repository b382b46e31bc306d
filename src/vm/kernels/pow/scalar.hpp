// One power at a time, with all special values: what the vector formulas leave over.
#pragma once
#include <bit>
#include <cmath>
#include <limits>
#include <tables/pow.hpp>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm {

// Pow and Powx follow the rules of C's pow; Powr has x^y = e^(y ln x), so that negative x are outside its domain.
enum class Rules { pow, powx, powr };

namespace power {

// Tables, polynomials and limits of the scalar power's steps in each precision. Three small reciprocals, one after the
// other, bring the significand so near to 1/ln 2 that a polynomial finishes its logarithm.
template <class T>
struct ScalarSteps;
template <>
struct ScalarSteps<double> {
  static constexpr int word_shift = 32;  // the upper word holds sign, exponent and 20 digits
  static constexpr std::uint32_t middle = 0x3FE7C000, exponent_mask = 0x7FFFC000;
  static constexpr int exponent_shift = 20;
  static int stage1(std::uint32_t w) { return int((w & 0xFC000) + 0x4000) >> 15; }
  static int stage2(std::uint32_t w) { return int((w & 0xFC00) + 0x400) >> 11; }
  static int stage3(std::uint32_t w) { return int((w & 0xFF0) + 0x10) >> 5; }
  static constexpr auto &r1 = tables::pow_stage1, &r2 = tables::pow_stage2, &r3 = tables::pow_stage3;
  static constexpr auto &log1 = tables::pow_log_stage1, &log2 = tables::pow_log_stage2, &log3 = tables::pow_log_stage3;
  static constexpr auto& exp2 = tables::pow_exp2;
  static constexpr double log2_e = 0x1.715474p0, shifter = 0x1.8p45, scale = 0x1p200;
  static constexpr int scale_exponent = 200, too_large = 2056, too_small = 1985;
  static constexpr int nearly_normal = -1032, least = -1084;
  // v + beyond_linear(v) ~ log2(1 + v/0x1.715474p0), |v| <= 0.00003, error 2^-79
  static double beyond_linear(double v) {
    return polynomial(v, 9.597935033233503e-08, -0.3465736568077919, 0.16015105075870564, -0.08325619496470027) * v;
  }
  // exp2_less_one(r) ~ exp2(r) - 1, |r| <= 1/256, error 2^-60
  static double exp2_less_one(double r) {
    return polynomial(r, 0.6931471805599453, 0.24022650695910072, 0.05550410866482158, 0.009618129107628477,
                      0.0013333558146428443) *
           r;
  }
};
template <>
struct ScalarSteps<float> {
  static constexpr int word_shift = 0;
  static constexpr std::uint32_t middle = 0x3F380000, exponent_mask = 0x7FFFFFFF;
  static constexpr int exponent_shift = 23;
  static int stage1(std::uint32_t w) { return int((w & 0x780000) + 0x80000) >> 20; }
  static int stage2(std::uint32_t w) { return int((w & 0x1E0000) + 0x20000) >> 18; }
  static int stage3(std::uint32_t w) { return int((w & 0x7C000) + 0x4000) >> 15; }
  static constexpr auto &r1 = tables::powf_stage1, &r2 = tables::powf_stage2, &r3 = tables::powf_stage3;
  static constexpr auto &log1 = tables::powf_log_stage1, &log2 = tables::powf_log_stage2,
                        &log3 = tables::powf_log_stage3;
  static constexpr auto& exp2 = tables::powf_exp2;
  static constexpr float log2_e = 0x1.71p0f, shifter = 98304, scale = 0x1p64f;
  static constexpr int scale_exponent = 64, too_large = 264, too_small = 193;
  static constexpr int nearly_normal = -136, least = -159;
  // v + beyond_linear(v) ~ log2(1 + v/0x1.71p0), |v| <= 0.002, error 2^-43
  static float beyond_linear(float v) {
    return polynomial(v, 0.0008941204869188368f, -0.3471936285495758f, 0.16058124601840973f, -0.08355451375246048f) * v;
  }
  // exp2_less_one(r) ~ exp2(r) - 1, |r| <= 1/256, error 2^-36
  static float exp2_less_one(float r) {
    return polynomial(r, 0.6931471824645996f, 0.24022650718688965f, 0.05550410971045494f) * r;
  }
};

template <class T>
struct Result {
  T value;
  int status;  // as Powr has it
};

// x^y for positive finite x, subnormal ones too, and finite y.
template <class T, Rules rules>
Result<T> positive(T x, T y) {
  using C = ScalarSteps<T>;
  using Bits = IntegerOf<T>;
  constexpr int digits = std::numeric_limits<T>::digits - 1, bias = std::numeric_limits<T>::max_exponent - 1;
  constexpr int field = 2 * bias + 1;
  const auto word = [](T v) { return std::uint32_t(std::uint64_t(std::bit_cast<Bits>(v)) >> C::word_shift); };
  const auto exponent = [](T v) { return int(std::bit_cast<Bits>(v) >> digits) & field; };
  const volatile T tiny = std::numeric_limits<T>::min(), huge = power_of_two<T>(bias);

  // x = 2^k m, and m r is near log2 e with r = r1 r2 r3
  const bool subnormal = x < std::numeric_limits<T>::min();
  if (subnormal) x *= C::scale;
  const std::uint32_t w = word(x);
  const T k =
      T((std::int32_t((w & C::exponent_mask) - C::middle) >> C::exponent_shift) - (subnormal ? C::scale_exponent : 0));
  const T m = std::bit_cast<T>((std::bit_cast<Bits>(x) & ((Bits(1) << digits) - 1)) | std::bit_cast<Bits>(T(1)));
  const int j1 = C::stage1(w);
  const T w1 = C::r1[j1] * m;
  const int j2 = C::stage2(word(w1));
  const T w2 = w1 * C::r2[j2];
  const int j3 = C::stage3(word(w2));
  const T w3 = w2 * C::r3[j3], r = (C::r1[j1] * C::r2[j2]) * C::r3[j3];

  // log2 x = high + low. In double the high parts add up exactly.
  const auto &log1 = C::log1[j1], &log2 = C::log2[j2], &log3 = C::log3[j3];
  T sum, low;
  if constexpr (sizeof(T) == 8) {
    sum = ((k + log1[0]) + log2[0]) + log3[0];
    low = (log2[1] + log3[1]) + log1[1];
  } else {
    const T s1 = log1[0] + k, s2 = log2[0] + s1;
    sum = log3[0] + s2;
    const T lost = (((k - s1) + log1[0]) + ((s1 - s2) + log2[0])) + ((s2 - sum) + log3[0]);
    low = ((lost + log1[1]) + log2[1]) + log3[1];
  }
  const T u = w3 - C::log2_e, t = sum + u, t_lost = (sum - t) + u;

  const int size = exponent(t) + exponent(y);
  if (size > C::too_large) {
    const bool zero = std::signbit(t) != std::signbit(y);
    return {zero ? T(tiny * tiny) : T(huge * huge), zero ? ZEM_UNDERFLOW : ZEM_OVERFLOW};
  }
  if (size < C::too_small) return {1 + tiny, ZEM_OK};

  const Pair<T> mh = split(m), rh = split(r);
  const T e = mh.low * rh.low + (mh.high * rh.low + (rh.high * mh.low + (mh.high * rh.high - w3)));
  const T p = C::beyond_linear(u + e), t2 = t + p, t2_lost = (t - t2) + p;
  low += e + t_lost;
  const T high = low + t2;
  low = t2_lost + ((t2 - high) + low);

  // y log2 x = n/128 + rest
  const Pair<T> h = split(high), yh = split(y);
  T product = h.high * yh.high, tail;
  if constexpr (sizeof(T) == 4 && rules != Rules::powr) {
    const T cross = yh.high * h.low + h.high * yh.low, total = product + cross;
    tail = low * y + (yh.low * h.low + ((product - total) + cross));
    product = total;
  } else {
    tail = (yh.low * h.high + (h.low * yh.low + yh.high * h.low)) + low * y;
  }
  const T shifted = C::shifter + product, n = shifted - C::shifter;
  const T q = C::exp2_less_one(tail + (product - n));
  const auto n_bits = std::int32_t(std::uint32_t(std::bit_cast<Bits>(shifted)));
  // A float holds n in its last 22 digits.
  const int whole = sizeof(T) == 8 ? n_bits >> 7 : std::int32_t(std::uint32_t(n_bits) << 10) >> 17;
  const auto [table_high, table_low] = C::exp2[n_bits & 127];
  const T head = q * table_high + table_low, value = table_high + head;

  const int result_exponent = exponent(value) + whole - bias;
  if (result_exponent > bias) return {huge * huge, ZEM_OVERFLOW};
  if (result_exponent >= 1 - bias) {
    return {std::bit_cast<T>(std::bit_cast<Bits>(value) + (Bits(whole) << digits)), ZEM_OK};
  }
  // Below the normal numbers the result is rounded once, from a scaled one.
  if (result_exponent < C::least) return {tiny * tiny, ZEM_UNDERFLOW};
  const T scale = power_of_two<T>(whole + C::scale_exponent), back = 1 / C::scale;
  if (result_exponent < C::nearly_normal) return {value * scale * back, ZEM_UNDERFLOW};
  const T value_low = sizeof(T) == 8 ? head + (table_high - value) : (table_high - value) + head;
  const Pair<T> v = split(value);
  if constexpr (rules == Rules::pow) return {((value_low + v.low) * scale + v.high * scale) * back, ZEM_OK};
  return {v.high * scale * back + (value_low + v.low) * scale * back, ZEM_OK};
}

template <class T>
T quiet_division_by_zero(T x) {
  const volatile T zero = 0;
  return x / zero;
}

// The rules of C's pow. Only Pow reports an overflow.
template <class T, Rules rules>
int any(T x, T y, T& r) {
  if (x == 1 || y == 0) {
    r = 1;
    return ZEM_OK;
  }
  if (std::isnan(x) || std::isnan(y)) {
    r = x + y;
    return ZEM_OK;
  }
  const bool integer = std::isfinite(y) && std::trunc(y) == y;
  const bool odd = integer && std::trunc(y / 2) != y / 2;
  const T sign = std::signbit(x) && odd ? -1 : 1;
  if (x == 0) {
    r = y > 0 ? sign * 0 : quiet_division_by_zero(sign);
    return y > 0 ? ZEM_OK : ZEM_DOMAIN;
  }
  if (x == -1 && (integer || std::isinf(y))) {
    r = sign;
    return ZEM_OK;
  }
  if (std::isinf(x) || std::isinf(y)) {
    const bool grows = (std::abs(x) > 1) == (y > 0);
    r = grows ? sign * infinity<T> : sign * 0;
    return ZEM_OK;
  }
  if (x < 0 && !integer) {
    r = quiet_division_by_zero(T(0));
    return ZEM_DOMAIN;
  }
  r = sign * positive<T, rules>(std::abs(x), y).value;
  return rules == Rules::pow && std::isinf(r) ? ZEM_OVERFLOW : ZEM_OK;
}

template <class T>
int powr(T x, T y, T& r) {
  const bool zero = x == 0, no_y = std::isnan(y);
  const auto undefined = [&](int status) {
    r = quiet_division_by_zero(T(0));
    return status;
  };
  if (std::isnan(x) || (y == 0 && (zero || x == infinity<T>))) return undefined(ZEM_OK);
  if (zero && !no_y) {
    r = y > 0 ? 0 : quiet_division_by_zero(T(1));
    return ZEM_OK;
  }
  if (x == 1) {
    if (!std::isfinite(y)) return undefined(ZEM_OK);
    r = 1;
    return ZEM_OK;
  }
  if (std::signbit(x)) return undefined(ZEM_DOMAIN);
  if (y == 0) {
    r = 1;
  } else if (no_y) {
    r = x + y;
  } else if (std::isinf(x) || std::isinf(y)) {
    r = (x > 1) == (y > 0) ? infinity<T> : 0;
  } else {
    const Result<T> result = positive<T, Rules::powr>(x, y);
    r = result.value;
    return result.status;
  }
  return ZEM_OK;
}

}  // namespace power

template <Rules rules, class T>
int power_lane(T x, T y, T& r) {
  if constexpr (rules == Rules::powr) {
    return power::powr(x, y, r);
  } else if constexpr (rules == Rules::powx && sizeof(T) == 4) {
    // Computed in double and rounded once.
    double wide;
    const int status = power::any<double, rules>(x, y, wide);
    r = std::isnan(x) || std::isnan(y) ? (std::isnan(wide) ? x + y : T(wide)) : T(wide);
    return status;
  } else {
    return power::any<T, rules>(x, y, r);
  }
}

// Out of line, since loops call it now and then.
template <Rules rules, class T>
[[gnu::noinline, gnu::cold]] T scalar_power(T x, T y) {
  T r;
  power_lane<rules>(x, y, r);
  return r;
}

}  // namespace qor::vm
