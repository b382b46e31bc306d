// Arrays of zeros, or of other numbers whose result is plain, are common. A kernel may look for them first.
#pragma once
#include "vm/frame/lanes.hpp"

namespace qor::vm {

// Whether a condition holds for all lanes. The first register is asked alone, so that other arrays pay for little more
// than one comparison.
template <class T, int N, class Condition>
QOR_INLINE bool everywhere(Vec<T, N> x, Condition condition) {
  return !any(~condition(Vec<T, 1>(x.v[0]))) && !any(~condition(x));
}
template <class T, int N>
QOR_INLINE bool all_zero(Vec<T, N> x) {
  return everywhere(x, [](auto some) { return some == T(0); });
}

}  // namespace qor::vm
