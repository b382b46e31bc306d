// Sine and cosine by steps of a full turn, 256 in single precision and 512 in double: the exact reduction of an
// argument of any size to the nearest step, and the sum that leads from there to sin x. The cosine is the sine a
// quarter turn further on.
#pragma once
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <limits>

#include <tables/circular.hpp>

#include "vm/frame/lanes.hpp"

namespace qor::vm {

// The terms of sin(a + r + low), a being the angle of a step:
//   sum + error_head + error_rest = sin a + r cos a
//   cosine * odd = cos a (sin r - r); in single precision slope, the cosine of a + r, stands in for cosine
//   even = sin a (cos r - 1)
//   linear = what low adds, and what the table's sine lacks
// The order in which they are added decides the last bit of some results, and each family has its own.
template <class V>
struct SineTerms {
  V sum, error_head, error_rest, cosine, slope, odd, even, linear;
};

// row: cos a as rest and head (a power of two, so that its products are exact), sin a as high and low part.
// odd and even: sin r - r and cos r - 1.
template <class V>
QOR_INLINE SineTerms<V> sine_terms(const std::array<V, 4>& row, V r, V low, V odd, V even) {
  const auto& [cos_rest, cos_head, sin_high, sin_low] = row;
  const V cosine = cos_head + cos_rest, slope = cosine - sin_high * r;
  const V first = sin_high + cos_head * r, sum = first + cos_rest * r;
  return {sum,
          (sin_high - first) + cos_head * r,
          (first - sum) + cos_rest * r,
          cosine,
          slope,
          odd,
          even * sin_high,
          slope * low + sin_low};
}

template <class T>
struct Steps;

template <>
struct Steps<float> {
  static constexpr int per_turn = 256;
  static constexpr auto& table = tables::sincos_table_s;

  // odd(r, r^2) ~ sin(r) - r, |r| <= pi/256, error 2^-46
  QOR_INLINE static auto odd(auto r, auto z) { return (z * 0.008333291858434677f - 0.1666666716337204f) * z * r; }
  // even(r^2) ~ cos(r) - 1, |r| <= pi/256, error 2^-50
  QOR_INLINE static auto even(auto z) { return (z * 0.04166649281978607f - 0.5f) * z; }

  // The sum of Sin and Cos, and that of the functions which give both at once.
  QOR_INLINE static auto alone(const auto& t) {
    return ((t.slope * t.odd + (t.error_rest + t.error_head)) + (t.even + t.linear)) + t.sum;
  }
  QOR_INLINE static auto joint(const auto& t) {
    return ((t.slope * t.odd + (t.linear + t.even)) + (t.error_rest + t.error_head)) + t.sum;
  }
};

template <>
struct Steps<double> {
  static constexpr int per_turn = 512;
  static constexpr auto& table = tables::sincos_table_d;

  // odd(r, r^2) ~ sin(r) - r, |r| <= pi/512, error 2^-68
  QOR_INLINE static auto odd(auto r, auto z) { return (z * 0.008333322932609515 - 0.1666666666665455) * z * r; }
  // even(r^2) ~ cos(r) - 1, |r| <= pi/512, error 2^-78
  QOR_INLINE static auto even(auto z) { return ((0.041666666666651524 - z * 0.0013888875887985619) * z - 0.5) * z; }

  QOR_INLINE static auto alone(const auto& t) {
    return (t.linear + (t.even + (t.cosine * t.odd + (t.error_rest + t.error_head)))) + t.sum;
  }
  QOR_INLINE static auto joint(const auto& t) {
    return ((t.even + (t.error_rest + (t.cosine * t.odd + t.linear))) + t.error_head) + t.sum;
  }
};

// An angle of so many steps and r + low, |r| being at most half a step.
template <class T, int N>
struct StepAngle {
  Vec<IntegerOf<T>, N> step;  // modulo a turn
  Vec<T, N> r, low;
};

// The terms of its sine, and of that so many quarter turns further on.
template <class T, int N>
QOR_INLINE SineTerms<Vec<T, N>> sine_terms(const StepAngle<T, N>& angle, int quarters = 0) {
  const auto step = (angle.step + quarters * Steps<T>::per_turn / 4) & (Steps<T>::per_turn - 1);
  const auto z = angle.r * angle.r;
  return sine_terms(gather_rows(Steps<T>::table, step), angle.r, angle.low, Steps<T>::odd(angle.r, z),
                    Steps<T>::even(z));
}

// Reduces |x| up to this bound, just below 5340354 steps, by a step in three parts whose products are exact.
inline constexpr double near_turns = 65536.00349206588;
template <int N>
QOR_INLINE StepAngle<double, N> reduce_near(Vec<double, N> size) {
  const auto shifted = size * 81.48733086305042 + integer_shifter<double>, n = shifted - integer_shifter<double>;
  const auto first = size - n * 0x1.921fb544p-7, second = n * 0x1.0b4611a6p-41, r = first - second;
  const auto low = ((first - r) - second) - n * 0x1.3198a2e037073p-76;
  return {as<std::int64_t>(shifted), r, low};
}

namespace detail {

template <class T>
struct Turn;
template <>
struct Turn<float> {
  using Word = std::uint32_t;
  static constexpr float shifter = 0x1.8p15f;                         // sums with it are whole steps
  static constexpr float full = 0x1.921fb6p2f;                        // 2 pi
  static constexpr float head = 0x1.922p2f, rest = -0x1.2aeef4p-16f;  // 2 pi = head + rest
  static constexpr Word head_mask = 0xFFFFF000;                       // such heads give exact products
};
template <>
struct Turn<double> {
  using Word = std::uint64_t;
  static constexpr double shifter = 0x1.8p43;
  static constexpr double full = 0x1.921fb54442d18p2;
  static constexpr double head = 0x1.921fb54p2, rest = 0x1.10b4611a62633p-28;
  static constexpr Word head_mask = 0xFFFFFFFFF8000000;
};

// Of 1/(2 pi) three words matter for a number m 2^e: earlier digits give whole turns, later ones less than the last
// bit. The words end `last` bits before the end of the table; they are made to end with a whole byte, and m is shifted
// by the rest. `last` is the exponent field less first_last.
template <class T>
constexpr int first_last = std::numeric_limits<T>::max_exponent - 1 + std::numeric_limits<T>::digits - 1 -
                           3 * 8 * int(sizeof(T));
QOR_INLINE const char* turn_digits(unsigned last) {
  return reinterpret_cast<const char*>(std::end(tables::two_over_pi_bits) - 1) - last / 8;
}

// The fraction of size/(2 pi) behind the point, in two words; for sizes of 1 and more.
template <class T, int N>
struct TurnFraction {
  Vec<typename Turn<T>::Word, N> high, low;
};
template <int N>
QOR_INLINE TurnFraction<double, N> turn_fraction(Vec<double, N> size) {
  __extension__ using Wide = unsigned __int128;
  const auto of_lane = [](double x) QOR_INLINE_LAMBDA {
    const auto pattern = std::bit_cast<std::uint64_t>(x);
    const unsigned last = unsigned(pattern >> 52) - first_last<double>;
    const std::uint64_t m = ((pattern & 0x000FFFFFFFFFFFFF) | 0x0010000000000000) << last % 8;
    const auto digits = [from = turn_digits(last)](int i) QOR_INLINE_LAMBDA {
      std::uint64_t word;
      std::memcpy(&word, from + 8 * i, sizeof word);
      return word;
    };
    const Wide lower = Wide(m) * digits(1) + std::uint64_t(Wide(m) * digits(0) >> 64);
    return std::pair(std::uint64_t(lower >> 64) + m * digits(2), std::uint64_t(lower));
  };
  TurnFraction<double, N> result;
  repeat<N>([&](auto i) {
    const auto [high0, low0] = of_lane(size.v[i][0]);
    const auto [high1, low1] = of_lane(size.v[i][1]);
    using Register = Vec<std::uint64_t>::Register;
    result.high.v[i] = Register{high0, high1}, result.low.v[i] = Register{low0, low1};
  });
  return result;
}
template <int N>
QOR_INLINE TurnFraction<float, N> turn_fraction(Vec<float, N> size) {
  using Word = Vec<std::uint32_t>;
  using Fraction = Vec<std::uint64_t>;
  TurnFraction<float, N> result;
  repeat<N>([&](auto i) {
    const Word pattern(Word::Register(size.v[i])), last = (pattern >> 23) - first_last<float>;
    // 2^(last % 8) comes from a table in a register; other bytes than the lowest are 0.
    const __m128i powers = _mm_set1_epi64x(std::int64_t(0x8040201008040201));
    const __m128i power = _mm_shuffle_epi8(powers, __m128i(((last & 7) | 0x80808000).v[0]));
    const __m128i m = __m128i((((pattern & 0x007FFFFF) | 0x00800000) * Word(Word::Register(power))).v[0]);

    const auto digits = [&](int lane) QOR_INLINE_LAMBDA {
      return _mm_loadu_si128(reinterpret_cast<const __m128i*>(turn_digits(last.v[0][lane])));
    };
    const auto of_two_lanes = [&](int lane, __m128i m_of_two) QOR_INLINE_LAMBDA {
      const auto words = [](__m128i x) { return Fraction(Fraction::Register(x)); };
      const __m128i a = digits(lane), b = digits(lane + 1);
      const Fraction m = words(m_of_two), lower = words(_mm_unpacklo_epi64(a, b)),
                     upper = words(_mm_unpackhi_epi64(a, b));
      const Fraction fraction =
          (multiply_halves(m, lower) >> 32) + multiply_halves(m, lower >> 32) + (multiply_halves(m, upper) << 32);
      return __m128(fraction.v[0]);
    };
    const __m128 first = of_two_lanes(0, _mm_unpacklo_epi32(m, m)), second = of_two_lanes(2, _mm_unpackhi_epi32(m, m));
    result.low.v[i] = Word::Register(_mm_shuffle_ps(first, second, _MM_SHUFFLE(2, 0, 2, 0)));
    result.high.v[i] = Word::Register(_mm_shuffle_ps(first, second, _MM_SHUFFLE(3, 1, 3, 1)));
  });
  return result;
}

}  // namespace detail

// Reduces |x|, where that is at least 1, modulo whole turns; r + low has an error of at most 2^-41 (float) or 2^-85.
// Other lanes may hold anything.
template <class T, int N>
QOR_INLINE StepAngle<T, N> reduce(Vec<T, N> x) {
  using Turn = detail::Turn<T>;
  using Word = typename Turn::Word;
  using Words = Vec<Word, N>;
  constexpr int bits = 8 * sizeof(T), point = std::numeric_limits<T>::digits - 1;

  const auto [high, low] = detail::turn_fraction(max(abs(x), 1));

  // The fraction in three numbers, the first with 1 added.
  const auto number = [](T scale, Words digits) { return Vec<T, N>(scale) | as<T>(digits & ((Word(1) << point) - 1)); };
  constexpr T middle_scale = std::numeric_limits<T>::epsilon(), bottom_scale = middle_scale * middle_scale;
  const auto top = number(1, high >> (bits - point));
  const auto middle = number(middle_scale, high << (2 * point - bits) | low >> (2 * bits - 2 * point)) - middle_scale;
  const auto bottom = number(bottom_scale, low << (3 * point - 2 * bits)) - bottom_scale;

  const auto index = top + Turn::shifter, beside = top - (index - Turn::shifter);
  const auto turns = middle + beside, turns_low = ((beside - turns) + middle) + bottom;

  // (turns + turns_low) 2 pi
  const auto head = turns & as<T>(Words(Turn::head_mask)), rest = turns - head, product = head * Turn::head;
  const auto more = (rest * Turn::rest + turns_low * Turn::full) + (head * Turn::rest + rest * Turn::head);
  const auto r = product + more;
  return {as<IntegerOf<T>>(index), r, (product - r) + more};
}

}  // namespace qor::vm
