// The inverse hyperbolic cosine: acosh x = ln(x + sqrt(x^2 - 1)).
#include "vm/kernels/hyper/inverse.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Acosh : Kernel<T> {
  // What is no finite number above 1.
  static int lane(T x, T& r) {
    r = x == 1 ? T(0) : x + x;
    if (!(x < 1)) return ZEM_OK;
    r = std::numeric_limits<T>::quiet_NaN();
    return ZEM_DOMAIN;
  }
};

struct AcoshFloat : Acosh<float> {
  static constexpr float ulp = 0.501;
  static constexpr double worst = 0x1.6b6ca6p+4;
  static constexpr int wide_registers = registers;
  static constexpr Environment environment = callers_environment;

  // Ones too, so that an array of them takes less time than the formula.
  QOR_INLINE static auto unusual(auto x) { return outside(x, 1 + 0x1p-23f, infinity<float>); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = widen(finite(x)), t = size - 1.0;
    r = narrow(precise_log1p(t + sqrt(t * (size + 1.0))));
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    r = zero_where(x == 1.0f, r);
    return flagged & (x != 1.0f);
  }
};

// The square root of a.high + a.low in two parts, from a table of inverse roots.
template <int N>
QOR_INLINE Pair<Vec<double, N>> precise_root(Pair<Vec<double, N>> a) {
  using V = Vec<double, N>;
  // a.high = 4^k y with y in [1, 4), so the exponent's field is 1023 + 2 k or, from y = 2 on, 1024 + 2 k.
  const auto bits = as<std::uint64_t>(a.high);
  const V inverse_power = as<double>((0xBFEFFFFFFFFFFFFF - bits) >> 1 & 0x7FF0000000000000);  // 2^-k
  // The row is the nearest 256th of the significand, in the second half of the table from y = 2 on.
  const V significand = as<double>((bits & 0x000FFFFFFFFFFFFF) | 0x3FF0000000000000);
  const auto row = (as<std::uint64_t>(significand + 0x1p44) & 1023) - (bits >> 44 & 256);
  const V inverse = gather(tables::inverse_root_512, row) * inverse_power, inverse2 = inverse * inverse;
  const V scaled = a.high * (0x1p22 + 1), head = scaled - (scaled - a.high), rest = (a.high - head) + a.low;
  const V e = rest * inverse2 + (head * inverse2 - 1.0);
  const V series = polynomial(e, -0.5, 0.375, -0.3125, 0.2734375, -0.24609375, 0.2255859375, -0.20947265625) * e;
  return {head * inverse, rest * inverse + (a.low + a.high) * (series * inverse)};
}

struct AcoshDouble : Acosh<double> {
  static constexpr float ulp = 0.52;
  static constexpr double worst = 0x1.0f404cff09c12p+0;
  static constexpr int registers = 6;
  static constexpr Environment environment = callers_environment;

  // Near 1 the logarithm would lose digits: x + sqrt(x^2 - 1) has few over 1, and they are the result's. From 2^28 on,
  // sqrt(x^2 - 1) is x.
  template <int N>
  QOR_INLINE static auto vector(Vec<double, N> x, Vec<double, N>& r) {
    const auto unusual = outside(x, 1.0625, 0x1p28);
    if (!any(unusual)) [[likely]] {
      const auto [sum, sum_low] = plus(x, precise_root(square_less_one(x)));
      r = precise_ln(sum, sum_low);
      return unusual;
    }
    const auto near = x < 1.0625, large = x >= 0x1p28;
    const bool some_near = any(near & (x != 1.0));
    const auto from_one = max(x, 1.0);
    auto left = large;
    r = 0.0;
    if (any(~unusual)) {
      const auto bounded = min(max(x, 1.0625), 0x1p28);
      const auto [high, low] = square_less_one(bounded);
      const auto root = precise_root(Pair{select(near, twice_t(from_one), high), zero_where(near, low)});
      const auto [sum, sum_low] = plus(bounded, root);
      // The same logarithm serves large numbers, but for those whose double it can't take.
      left = x > 0x1p1021;
      const auto doubled = min(x, 0x1p1021) * 2.0;
      r = zero_where(near, precise_ln(select(large, doubled, sum), zero_where(large, sum_low)));
      if (some_near) r = select(near, near_one(from_one, root), r);
    } else if (some_near) {
      r = zero_where(~near, near_one(from_one, precise_root(Pair<Vec<double, N>>{twice_t(from_one), 0.0})));
    }
    if (any(left)) r = select(left, precise_ln(finite(x) * 0.5, Nothing(), 2), r);  // ln(2 x)
    return (x < 1.0) | not_finite(x);
  }

 private:
  template <class V>
  QOR_INLINE static Pair<V> square_less_one(V x) {
    const auto [head, rest] = split(x);
    const V leading = head * head - 1.0, more = (head + x) * rest, y = leading + more;
    return {y, more - (y - leading)};
  }
  // x + sqrt(x^2 - 1) from the root.
  template <class V>
  QOR_INLINE static Pair<V> plus(V x, Pair<V> parts) {
    const V root = parts.high + parts.low, root_low = parts.low - (root - parts.high);
    const auto [sum, lost] = ordered_sum(x, root);
    return {sum, lost + root_low};
  }
  // 2 (x - 1), but for 1.
  template <class V>
  QOR_INLINE static V twice_t(V x) {
    return max((x - 1.0) * 2.0, 0x1p-52);
  }
  // With t = x - 1, sqrt(2 t) (1 + q(t)) from the root.
  template <class V>
  QOR_INLINE static V near_one(V x, Pair<V> root) {
    const V t = x - 1.0;
    // q ~ acosh(1 + t)/sqrt(2 t) - 1, 0 <= t <= 1/16, error 2^-63
    const V q =
        polynomial(t, -0.08333333333333333, 0.018749999999998292, -0.0055803571425533235, 0.0018988715016353228,
                   -0.0006991287255860877, 0.00027110225892521564, -0.00010853766920052042, 4.015927769351041e-05) *
        t;
    return zero_where(x == 1.0, ((root.high + root.low) * q + root.low) + root.high);
  }
};

template <int N>
QOR_INLINE Vec<float, N> fitted_series(Vec<float, N> e) {
  return inverse_root_series(e);
}
// fitted_series(e) ~ 1/sqrt(1 - e) - 1, |e| <= 0.0017, error 2^-57
template <int N>
QOR_INLINE Vec<double, N> fitted_series(Vec<double, N> e) {
  return polynomial(e, 0.5, 0.37499999999999967, 0.31249999999999967, 0.27343751848758524, 0.24609376763339827) * e;
}

template <class T>
struct AcoshStrided : Acosh<T> {
  static constexpr float ulp = 0.91;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.4d9b92p+1 : 0x1.b21b13148b649p+0;

  QOR_INLINE static auto vector(auto of, auto& r) {
    // Of others, the root would raise flags; from 2^30 on, nothing depends on it.
    const auto x = min(max(of, 1 + std::numeric_limits<T>::epsilon()), T(0x1p30));
    // x^2 - 1 = (x - 1) (x + 1)
    constexpr int cut = sizeof(T) == 4 ? 12 : 27;
    const auto minus = x - T(1), plus = x + T(1), plus_lost = (x - plus) + T(1);
    const auto minus_head = without_last<cut>(minus), plus_head = without_last<cut>(plus);
    const auto rest = plus_head * (minus - minus_head) + ((plus - plus_head) + plus_lost) * minus;
    const auto [s, s_low] = root(ordered_sum(minus_head * plus_head, rest), [](auto e) { return fitted_series(e); });
    r = ln_one_plus(ordered_sum(minus + s, s_low), of);
    return (of <= T(1)) | not_finite(of);
  }
  static int lane(T x, T& r) {
    const int status = Acosh<T>::lane(x, r);
    // The processor's own NaN has a sign.
    if (sizeof(T) == 4 && status != ZEM_OK) r = (x - x) / (x - x);
    return status;
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY_UNIT(dAcosh, la_ha_ep, AcoshDouble)
QOR_UNARY_STRIDED(dAcosh, la_ha_ep, AcoshStrided<double>)
QOR_UNARY_UNIT(sAcosh, la_ha_ep, AcoshFloat)
QOR_UNARY_STRIDED(sAcosh, la_ha_ep, AcoshStrided<float>)
