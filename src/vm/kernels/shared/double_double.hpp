// Sums and parts of numbers without a rounding error, as a high and a low part. T is a number or a vector.
#pragma once
#include "vm/frame/lanes.hpp"

namespace qor::vm {

template <class T>
struct Pair {
  T high, low;
};
// In place of a low part that is zero.
struct Nothing {};

// A one behind half of the digits.
template <class T>
inline constexpr T splitter = sizeof(T) == 4 ? T(0x1.001p12) : T(0x1.0000002p27);
template <class T, int N>
inline constexpr T splitter<Vec<T, N>> = splitter<T>;

// x as two halves of at most 26 bits each (12 of a float), so that products of halves are exact. For |x| < 2^996
// (2^115).
template <class T>
QOR_INLINE Pair<T> split(T x) {
  const T scaled = x * splitter<T>, high = scaled - (scaled - x);
  return {high, x - high};
}

// a + b and its rounding error, for operands in any order.
template <class T>
QOR_INLINE Pair<T> exact_sum(T a, T b) {
  const T sum = a + b, b_part = sum - a;
  return {sum, (a - (sum - b_part)) + (b - b_part)};
}

// The same when |a| >= |b|, or a = 0.
template <class T>
QOR_INLINE Pair<T> ordered_sum(T a, T b) {
  const T sum = a + b;
  return {sum, (a - sum) + b};
}

}  // namespace qor::vm
