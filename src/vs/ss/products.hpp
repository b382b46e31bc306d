// Sums of products of every two variables, gathered in blocks of the matrix that stay in registers.
#pragma once
#include <algorithm>
#include <cstdint>

#include "vs/ss/observations.hpp"

namespace qor::vs::ss {

// sum[j + k * leading] += a[i][j] * b[i][k] over the observations i, for `height` registers of variables j from
// register r on and `width` variables from k on.
template <Order order, int height, int width, class T>
void add_block(T* sum, std::int64_t leading, const Registers<T> a, const Registers<T> b, int count, int r, int k) {
  using V = vm::Vec<T, height>;
  V s[width];
  sum += r * lanes<T> + k * leading;
  const T* column[width];
  for (int c = 0; c < width; ++c) column[c] = b.at(0, (k + c) / lanes<T>) + (k + c) % lanes<T>;
  const auto each = [&](auto f) {
    vm::repeat<width>(
        [&](auto c) { vm::repeat<height>([&](auto v) { f(s[c].v[v], sum + v * lanes<T> + c * leading); }); });
  };
  each([](auto& total, const T* from) {
    total = order == Order::sequential ? vm::load(from) : decltype(vm::load(from)){};
  });
  for (std::int64_t i = 0; i < count; ++i) {
    V x;
    vm::repeat<height>([&](auto v) { x.v[v] = vm::load(a.at(i, r + v)); });
    vm::repeat<width>([&](auto c) { s[c] += x * V(column[c][i * b.by_observation]); });
  }
  each([](auto total, T* to) { vm::store(to, order == Order::sequential ? total : vm::load(to) + total); });
}

// The same for all j <= k in columns [from, to) of the matrix. What stands below its diagonal is not kept.
template <Order order, class T>
void add_products(T* sum, std::int64_t leading, Registers<T> a, Registers<T> b, int count, std::int64_t from,
                  std::int64_t to) {
  constexpr int tall = 2, wide = 4;
  const int registers = int((to + lanes<T> - 1) / lanes<T>);
  for (int r = 0; r < registers; r += tall) {
    const bool both = r + 1 < registers;
    for (std::int64_t k = std::max<std::int64_t>(from, r * lanes<T>); k < to; k += wide) {
      const std::int64_t width = std::min<std::int64_t>(to - k, wide);
      vm::repeat<wide>([&](auto w) {
        if (width != w + 1) return;
        if (both)
          add_block<order, 2, w + 1>(sum, leading, a, b, count, r, int(k));
        else
          add_block<order, 1, w + 1>(sum, leading, a, b, count, r, int(k));
      });
    }
  }
}

// sum += factor x x' for the upper triangle, with x[j] given by x(j).
template <class T, class X>
void add_square(T* sum, std::int64_t leading, std::int64_t p, T factor, X x) {
  for (std::int64_t k = 0; k < p; ++k) {
    const T scaled = factor * x(k);
    for (std::int64_t j = 0; j <= k; ++j) sum[j + k * leading] += x(j) * scaled;
  }
}

}  // namespace qor::vs::ss
