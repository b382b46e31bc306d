// sqrt(a^2 + b^2), without overflow on the way, for Hypot and the absolute values of complex numbers. The lower levels
// start from the processor's estimate of 1/sqrt(S) for the sum S of the squares, the high one keeps the squares as two
// numbers.
#pragma once
#include <cmath>
#include <limits>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm::hypot {

// sqrt(x^2 + y^2) for x >= y, where nothing over- or underflows; y comes in two parts too.
template <class V>
QOR_INLINE V precise(V x, V y, Pair<V> y_parts) {
  const Pair<V> x_parts = split(x);
  const V head = x_parts.high * x_parts.high + y_parts.high * y_parts.high;
  const V tail = y_parts.high * y_parts.low + (y * y_parts.low + x_parts.low * (x + x_parts.high));
  // The root g of the sum, corrected by (head + tail - g^2) / (2 g).
  const V g = sqrt(head + tail);
  const Pair<V> g_parts = split(g);
  const V defect =
      tail + (((-2.0 * g_parts.high) * g_parts.low + (head - g_parts.high * g_parts.high)) - g_parts.low * g_parts.low);
  return defect * (0.5 / g) + g;
}

// Finishes any element. An infinity wins over a NaN, and the first NaN over the second.
template <class T, bool always_split>
struct Lane : Kernel<T> {
  static constexpr int wide_registers = 4;
  static auto unusual(auto a, auto b) { return (a == T(0)) & (b == T(0)); }
  static void lane(T a, T b, T& r) {
    if (std::isinf(a) || std::isinf(b)) {
      r = std::numeric_limits<T>::infinity();
    } else if (std::isnan(a) || std::isnan(b)) {
      r = std::isnan(a) ? a + a : b + b;
    } else if (a == 0 && b == 0) {
      r = 0;
    } else if constexpr (sizeof(T) == 4) {
      r = float(std::sqrt(double(a) * a + double(b) * b));
    } else {
      r = of_finite(std::fabs(a), std::fabs(b));
    }
  }

 private:
  static double of_finite(double a, double b) {
    const double x = std::fmax(a, b), y = std::fmin(a, b);
    const auto exponent = [](double v) { return int(std::bit_cast<std::uint64_t>(v) >> 52); };
    const int shift = exponent(x) - (exponent(x) >= 25 ? 1025 : 1002);
    const double large = x * power_of_two(-shift), small = y * power_of_two(-shift);
    const bool split_small = always_split || exponent(large) - exponent(small) <= 6;
    const Vec<double> v(small);
    const auto parts = split_small ? split(v) : Pair<Vec<double>>{0.0, v};
    return precise(Vec<double>(large), v, parts).v[0][0] * power_of_two(shift);
  }
};

// Any finite numbers in vectors; returns the lanes whose larger number is tiny or none. Lane's results, to the bit.
template <bool always_split, int N>
QOR_INLINE auto scaled(Vec<double, N> a, Vec<double, N> b, Vec<double, N>& r) {
  // A NaN stands in one of the two.
  const auto x = max(abs(a), abs(b)), y = min(abs(b), abs(a));
  // Scales x into [4, 8).
  const auto exponent = as<std::uint64_t>(x) & 0x7FF0000000000000;
  const auto scale = as<double>((std::uint64_t(1025 + 1023) << 52) - exponent);
  const auto back = as<double>(exponent - (std::uint64_t(1025 - 1023) << 52));
  const auto small = y * scale;
  auto parts = split(small);
  if constexpr (!always_split) {
    // Far below x, y stands in its second part alone.
    const auto is_far = small < 0x1p-4;
    parts = {zero_where(is_far, parts.high), select(is_far, small, parts.low)};
  }
  r = precise(x * scale, small, parts) * back;
  return outside(x, 0x1p-998, infinity<double>) | (y != y);
}

struct HighDouble : Lane<double, true> {
  static constexpr Environment environment = callers_environment;
  static constexpr float ulp = 0.86f;
  static constexpr double worst[] = {0x1.55436f1472016p+0, 0x1.e7efb93919158p-2};
  QOR_INLINE static auto vector(auto a, auto b, auto& r) { return scaled<true>(a, b, r); }
  static auto wide(auto flagged, auto a, auto b, auto& r) {
    const auto zeros = unusual(a, b);
    r = zero_where(zeros, r);
    return flagged & ~zeros;
  }
};

template <int N>
QOR_INLINE auto by_doubles(Vec<float, N> a, Vec<float, N> b, Vec<float, N>& r) {
  const auto x = widen(a), y = widen(b);
  r = narrow(sqrt(x * x + y * y));
  return not_finite(r);
}

struct HighFloat : Lane<float, true> {
  static constexpr Environment environment = callers_environment;
  static constexpr float ulp = 0.501f;
  static constexpr double worst[] = {0x1.cb235ep+0, 0x1.a3e448p-11};
  QOR_INLINE static auto vector(auto a, auto b, auto& r) { return by_doubles(a, b, r); }
};

// What the kernels that start from an estimate have in common: very large and small numbers.
template <class T>
struct Estimated : Lane<T, false> {
  static auto wide(auto flagged, auto a, auto b, auto& r) {
    const auto zeros = Lane<T, false>::unusual(a, b);
    r = zero_where(zeros, r);
    flagged = flagged & ~zeros;
    if (!any(flagged)) return flagged;
    auto better = r;
    const auto left = [&] {
      if constexpr (sizeof(T) == 4)
        return by_doubles(a, b, better);
      else
        return scaled<false>(a, b, better);
    }();
    r = select(flagged, better, r);
    return flagged & left;
  }
};

// The sums of squares that the estimate serves.
QOR_INLINE auto beyond(auto sum) {
  if constexpr (sizeof(sum.v[0][0]) == 4)
    return outside(sum, 0x1.6p-67f, 0x1.400002p66f);
  else
    return outside(sum, 0x1p-67, 0x1.00001p66);
}

template <bool refined>
struct Double : Estimated<double> {
  static constexpr float ulp = refined ? 2.2f : 1.1e6f;
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    // With e = y^2 S - 1, the root is S y (1 + e)^(-1/2).
    const auto sum = a * a + b * b, y = rsqrt_estimate(sum), e = (y * y) * sum - 1.0;
    const auto series = refined ? polynomial(e, -0.5, 0.375, -0.3125, 0.2734375) : polynomial(e, -0.5, 0.375);
    r = sum * y + (series * e * y) * sum;
    return beyond(sum);
  }
};

struct FastFloat : Estimated<float> {
  static constexpr float ulp = 6144;
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    const auto sum = a * a + b * b;
    r = rsqrt_estimate(sum) * sum;
    // Below, one of the squares may have been flushed to zero.
    return outside(sum, 0x1p-100f, std::numeric_limits<float>::infinity());
  }
};

// The root g of S and h = 1 / (2 g), after a step of Newton's method.
template <class V>
QOR_INLINE Pair<V> root_and_half_inverse(V sum) {
  const V y = rsqrt_estimate(sum), g = sum * y, h = 0.5f * y, e = 0.5f - g * h;
  return {e * g + g, h * e + h};
}

struct LowFloat : Estimated<float> {
  static constexpr float ulp = 4;
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    const auto sum = a * a + b * b;
    const auto [g, h] = root_and_half_inverse(sum);
    r = g - (g * g - sum) * h;
    return beyond(sum);
  }
};

// The high level with other increments than 1: the sum of squares as head + tail, then the estimate.
template <class T>
struct HighStrided : Estimated<T> {
  static constexpr float ulp = 0.99;
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    using V = decltype(a);
    const V x = max(abs(a), abs(b)), y = min(abs(b), abs(a));
    // The small one's square is rounded anyway when it lies far below.
    constexpr std::int32_t far = sizeof(T) == 4 ? 0x02000000 : 0x00600000;
    const auto is_far = as<IntegerOf<T>>(as<std::int32_t>(as<std::uint32_t>(x) - as<std::uint32_t>(y)) > far);
    const V x_high = leading(x), x_low = x - x_high;
    const V y_high = select(is_far, V(0), leading(y)), y_low = y - y_high;
    const V head = y_high * y_high + x_high * x_high;
    const V tail = y_low * y_high + (y * y_low + (x + x_high) * x_low);
    const V sum = head + tail;
    if constexpr (sizeof(T) == 4) {
      const auto [g, h] = root_and_half_inverse(sum);
      const V g_high = as<float>(as<std::uint32_t>(g) & 0xFFFFE000), g_low = g - g_high;
      r = g - ((((g_high * g_high - head) + g_high * g_low) + g * g_low) - tail) * h;
    } else {
      const V y0 = rsqrt_estimate(sum), y2 = y0 * y0, e = (y2 * head - 1.0) + y2 * tail;
      const V series = polynomial(e, -0.5, 0.375, -0.3125, 0.2734375, -0.24609375) * e;
      r = head * y0 + (tail * y0 + (series * y0) * sum);
    }
    return beyond(sum);
  }

 private:
  // So few bits that a product of two with the squared estimate is exact.
  QOR_INLINE static auto leading(auto x) {
    if constexpr (sizeof(T) == 4)
      return as<float>(as<std::uint32_t>(x) & 0xFFF80000);
    else
      return as<double>(as<std::uint64_t>(x) & 0xFFFFC00000000000);
  }
};

}  // namespace qor::vm::hypot
