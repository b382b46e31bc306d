// Sums and parts of numbers without a rounding error, as a high and a low part. T is double, or a vector of doubles.
#pragma once
#include "vm/frame/lanes.hpp"

namespace qor::vm {

template <class T>
struct Pair {
  T high, low;
};

// x as two halves of at most 26 bits each, so that products of halves are exact. For |x| < 2^996.
template <class T>
QOR_INLINE Pair<T> split(T x) {
  const T scaled = x * 0x1.0000002p27, high = scaled - (scaled - x);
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
