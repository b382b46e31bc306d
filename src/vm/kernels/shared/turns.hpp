// Sine and cosine by steps of a full turn, 256 in single precision and 512 in double: the exact reduction of an
// argument of any size to the nearest step, and the sum that leads from there to sin x. The cosine is the sine a
// quarter turn further on. Everything takes numbers and vectors of them alike.
#pragma once
#include <array>
#include <bit>
#include <cstdint>
#include <type_traits>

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
  static constexpr auto& table = tables::sincos_256;

  // sin r - r and cos r - 1 for |r| up to half a step.
  QOR_INLINE static auto odd(auto r, auto z) { return (z * 0.008333291858434677f - 0.1666666716337204f) * z * r; }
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
  static constexpr auto& table = tables::sincos_512;

  QOR_INLINE static auto odd(auto r, auto z) { return (z * 0.008333322932609515 - 0.1666666666665455) * z * r; }
  QOR_INLINE static auto even(auto z) { return ((0.041666666666651524 - z * 0.0013888875887985619) * z - 0.5) * z; }

  QOR_INLINE static auto alone(const auto& t) {
    return (t.linear + (t.even + (t.cosine * t.odd + (t.error_rest + t.error_head)))) + t.sum;
  }
  QOR_INLINE static auto joint(const auto& t) {
    return ((t.even + (t.error_rest + (t.cosine * t.odd + t.linear))) + t.error_head) + t.sum;
  }
};

// |x| = step turns/per_turn + r + low, modulo whole turns; |r| is at most half a step. T is a number or a vector.
template <class T, class Step = int>
struct Reduced {
  Step step;
  T r, low;
};

// The terms of the sine of a reduced argument, and with `quarters` of the angle so many quarter turns further on.
template <class T>
QOR_INLINE SineTerms<T> sine_terms(Reduced<T> a, int quarters = 0) {
  const T* row = Steps<T>::table[(a.step + quarters * Steps<T>::per_turn / 4) & (Steps<T>::per_turn - 1)];
  const T z = a.r * a.r;
  return sine_terms<T>({row[0], row[1], row[2], row[3]}, a.r, a.low, Steps<T>::odd(a.r, z), Steps<T>::even(z));
}
template <class T, int N, class Step>
QOR_INLINE SineTerms<Vec<T, N>> sine_terms(Reduced<Vec<T, N>, Step> a, int quarters = 0) {
  const Step step = (a.step + quarters * Steps<T>::per_turn / 4) & (Steps<T>::per_turn - 1);
  const Vec<T, N> z = a.r * a.r;
  return sine_terms(gather_rows(Steps<T>::table, step), a.r, a.low, Steps<T>::odd(a.r, z), Steps<T>::even(z));
}

// Reduces |x| up to this bound, just below 5340354 steps, by a step in three parts whose products are exact.
inline constexpr double near_turns = 65536.00349206588;
template <int N>
QOR_INLINE auto reduce_near(Vec<double, N> size) {
  const auto shifted = size * 81.48733086305042 + 0x1.8p52, n = shifted - 0x1.8p52;
  const auto first = size - n * 0x1.921fb544p-7, second = n * 0x1.0b4611a6p-41, r = first - second;
  const auto low = ((first - r) - second) - n * 0x1.3198a2e037073p-76;
  return Reduced<Vec<double, N>, Vec<std::int64_t, N>>{as<std::int64_t>(shifted), r, low};
}

namespace detail {

template <class T>
struct Turn;
template <>
struct Turn<float> {
  using Word = std::uint32_t;
  using Wide = std::uint64_t;
  static constexpr float shifter = 0x1.8p15f;                         // sums with it are whole steps
  static constexpr float full = 0x1.921fb6p2f;                        // 2 pi
  static constexpr float head = 0x1.922p2f, rest = -0x1.2aeef4p-16f;  // 2 pi = head + rest
  static constexpr Word head_mask = 0xFFFFF000;                       // such heads give exact products
};
template <>
struct Turn<double> {
  using Word = std::uint64_t;
  __extension__ using Wide = unsigned __int128;
  static constexpr double shifter = 0x1.8p43;
  static constexpr double full = 0x1.921fb54442d18p2;
  static constexpr double head = 0x1.921fb54p2, rest = 0x1.10b4611a62633p-28;
  static constexpr Word head_mask = 0xFFFFFFFFF8000000;
};

// The 64 binary digits of 1/(2 pi) that end with digit `last` after the point.
inline std::uint64_t turn_digits(int last) {
  const int word = last / 64 + 1, more = last % 64;
  const std::uint64_t before = tables::turn_digits[word - 1];
  return more == 0 ? before : before << more | tables::turn_digits[word] >> (64 - more);
}

// The fraction of |x|/(2 pi) behind the point, in twice as many bits as T has.
template <class T>
typename Turn<T>::Wide turn_fraction(T x) {
  using Word = typename Turn<T>::Word;
  using Wide = typename Turn<T>::Wide;
  constexpr int bits = 8 * sizeof(T), half = bits / 2, point = std::numeric_limits<T>::digits - 1;
  constexpr Word one = Word(1) << point, low_half = (Word(1) << half) - 1;

  const Word pattern = std::bit_cast<Word>(x) & ~(Word(1) << (bits - 1));
  const Word m = (pattern & (one - 1)) | one, m_high = m >> half, m_low = m & low_half;
  // |x| = m 2^exponent
  const int exponent = int(pattern >> point) - (std::numeric_limits<T>::max_exponent - 1) - point;

  // Digits before these give whole turns, digits behind them nothing; of the last word's products the upper halves do.
  const int last = exponent + 3 * bits;
  const Word d0 = turn_digits(last - 2 * bits), d1 = turn_digits(last - bits), d2 = turn_digits(last);
  const Word d2_high = d2 >> half, d2_low = d2 & low_half;
  return (Wide(Word(m * d0)) << bits) + Wide(m) * d1 + Wide(m_high) * d2_high + (m_low * d2_high >> half) +
         (m_high * d2_low >> half);
}

}  // namespace detail

// Reduces a finite x of 2^-9 (float) or 2^-12 (double) and more, with an error of at most 2^-41 or 2^-85.
template <class T>
Reduced<T> reduce(T x) {
  using Turn = detail::Turn<T>;
  using Word = typename Turn::Word;
  constexpr int point = std::numeric_limits<T>::digits - 1, size = 2 * 8 * sizeof(T);
  const auto fraction = detail::turn_fraction(x);

  // The fraction in three numbers, the first with 1 added.
  const auto number = [](int exponent, auto digits) {
    const Word biased = exponent + std::numeric_limits<T>::max_exponent - 1;
    return std::bit_cast<T>(biased << point | (Word(digits) & ((Word(1) << point) - 1)));
  };
  const T top = number(0, fraction >> (size - point));
  const T middle = number(-point, fraction >> (size - 2 * point)) - number(-point, 0);
  const T bottom = number(-2 * point, fraction << (3 * point - size)) - number(-2 * point, 0);

  const T index = top + Turn::shifter, beside = top - (index - Turn::shifter);
  const T turns = middle + beside, turns_low = ((beside - turns) + middle) + bottom;

  // (turns + turns_low) 2 pi
  const T head = std::bit_cast<T>(std::bit_cast<Word>(turns) & Turn::head_mask), rest = turns - head;
  const T product = head * Turn::head;
  const T more = (rest * Turn::rest + turns_low * Turn::full) + (head * Turn::rest + rest * Turn::head);
  const T r = product + more;
  return {int(std::bit_cast<Word>(index) & (Steps<T>::per_turn - 1)), r, (product - r) + more};
}

}  // namespace qor::vm
