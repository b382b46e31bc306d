// The error function and the normal distribution are known at the nodes of an even grid. Both are areas under a curve
// exp(-h t^2), so with its height at the nearest node a as slope,
//   f(a + d) = f(a) + slope d mean(2 h a d, h d^2),
// where mean(u, v) is that of exp(-u s - v s^2) for s from 0 to 1,
//   1 - u/2 + u^2/6 - u^3/24 + ... - v (1/3 - u/4 + u^2/10 - ...) + v^2 (1/10 - u/12 + ...) - ...
// What it has beyond 1, the bend, is small. Fitted coefficients stand in place of these.
#pragma once
#include <bit>
#include <limits>
#include <tables/error_functions.hpp>

#include "vm/frame/kernel.hpp"

namespace qor::vm {

// A number as at + d, from the node with this index.
template <class T, int N>
struct FromNode {
  Vec<T, N> at, d;
  Vec<IntegerOf<T>, N> index;
};

// x >= 0, or `last` where it is larger or no number, on a grid of so many steps to a unit.
template <int steps, class T, int N>
QOR_INLINE FromNode<T, N> from_node(Vec<T, N> x, T last) {
  // Neighbours of this size lie a step apart.
  constexpr T shifter = T(IntegerOf<T>(1) << (std::numeric_limits<T>::digits - 1)) / steps;
  const auto inside = min(x, last), shifted = inside + shifter, at = shifted - shifter;
  return {at, inside - at, as<IntegerOf<T>>(shifted) - std::bit_cast<IntegerOf<T>>(shifter)};
}

}  // namespace qor::vm
