// The inverses of the error functions and of the normal distribution. All have the form
//   (distance from the middle) p(t),
// where y in (0, 1] is the distance from the nearer end, y = 2^-(k+1) (middle + t), and each of some equal parts of a
// binade of y has its polynomial p.
#pragma once
#include <bit>
#include <limits>
#include <tables/error_inverses.hpp>

#include "vm/frame/kernel.hpp"

namespace qor::vm {

template <class T, int N>
struct Part {
  Vec<std::make_unsigned_t<IntegerOf<T>>, N> row;  // of the table of polynomials
  Vec<T, N> t;
};
// Any y has a row, also one that is no number.
template <int parts, class T, int N>
QOR_INLINE Part<T, N> part_of(Vec<T, N> y) {
  using Bits = std::make_unsigned_t<IntegerOf<T>>;
  constexpr auto one = std::bit_cast<Bits>(T(1));
  constexpr int shift = std::numeric_limits<T>::digits - std::bit_width(unsigned(parts));
  const auto bits = as<Bits>(max(y, std::numeric_limits<T>::epsilon() / 2));
  const auto part = as<T>((bits & ((Bits(1) << shift) - 1)) | one);
  return {Vec<Bits, N>(one >> shift) - (bits >> shift), part - T(1 + 0.5 / parts)};
}

// A number in two parts, the high one with half the digits.
template <class V>
struct Distance {
  V value, high, low;
};

// The coefficients from one column on.
template <int column, class T, int width, class I, int N>
QOR_INLINE Vec<T, N> higher_terms(const T (*table)[width], Vec<I, N> row, Vec<T, N> t) {
  const auto [first, second] = gather_pairs(table, row, column);
  if constexpr (column + 2 == width)
    return second * t + first;
  else
    return in_step((higher_terms<column + 2>(table, row, t) * t + second) * t + first);
}

// distance p(t) to little more than half a unit in the last place, for t = part.t and a correction. The products of
// high parts are exact.
template <class T, int width, int N>
QOR_INLINE Vec<T, N> exact_inverse(const T (*table)[width], const Part<T, N>& part, Vec<T, N> t,
                                   const Distance<Vec<T, N>>& distance) {
  const auto t_high = head(part.t), t_low = t - t_high;
  const auto [constant_high, constant_low] = gather_pairs(table, part.row, 0);
  const auto [linear_high, linear_low] = gather_pairs(table, part.row, 2);
  const auto small = (higher_terms<4>(table, part.row, t) * t + linear_low) * t + constant_low;
  const auto product = linear_high * t_high;
  Vec<T, N> high, low;
  if constexpr (sizeof(T) == 4) {
    const auto rest = small + linear_high * t_low;
    high = head((product + rest) + constant_high);
    low = ((constant_high - high) + product) + rest;
  } else {
    high = head(constant_high + product);
    low = small + (((constant_high - high) + product) + linear_high * t_low);
  }
  return (low * distance.value + high * distance.low) + high * distance.high;
}

}  // namespace qor::vm
