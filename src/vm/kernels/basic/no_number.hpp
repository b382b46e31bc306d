// For functions whose results are numbers but for the elements that `lane` looks at.
#pragma once
#include "vm/frame/lanes.hpp"

namespace qor::vm {

// Lanes without a number. One comparison looks at two registers, so a NaN in one flags its lane in the other too; the
// frame asks for one register alone before it finishes lanes.
template <class T, int N>
QOR_INLINE Vec<IntegerOf<T>, N> no_number(Vec<T, N> x) {
  Vec<IntegerOf<T>, N> mask;
  repeat<N>([&](auto i) {
    constexpr int first = i & ~1, second = first + 1 < N ? first + 1 : first;
    mask.v[i] = typename Vec<IntegerOf<T>>::Register(Processor<T>::unordered(x.v[first], x.v[second]));
  });
  return mask;
}

}  // namespace qor::vm
