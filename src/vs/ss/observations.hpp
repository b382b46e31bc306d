// The caller's observations, and parts of them as vectors of variables.
#pragma once
#include <algorithm>
#include <cstdint>

#include "vm/frame/lanes.hpp"

namespace qor::vs::ss {

template <class T>
inline constexpr int lanes = vm::Vec<T>::lanes;

// Variable j of observation i is (i, j).
template <class T>
struct Observations {
  const T* x;
  std::int64_t p, n, by_observation, by_variable;

  Observations(const T* x, std::int64_t p, std::int64_t n, bool rows)
      : x(x), p(p), n(n), by_observation(rows ? 1 : p), by_variable(rows ? n : 1) {}
  const T& operator()(std::int64_t i, std::int64_t j) const { return x[i * by_observation + j * by_variable]; }
  // How many registers hold one observation.
  int registers() const { return int((p + lanes<T> - 1) / lanes<T>); }
};

// How those of a tile add to a sum.
enum class Order {
  sequential,  // term after term
  by_tile      // their own sum at the end, which loses fewer digits
};

// Some observations, each a row of registers: register r of observation i begins at
// first[i * by_observation + r * by_register]. Lanes beyond the last variable hold numbers that nobody looks at.
template <class T>
struct Registers {
  const T* first;
  std::int64_t by_observation, by_register;

  QOR_INLINE const T* at(std::int64_t i, int r) const { return first + i * by_observation + r * by_register; }
};

// Registers in memory of their own, those of one variable one after the other.
template <class T>
Registers<T> packed(const T* room, std::int64_t count) {
  return {room, lanes<T>, lanes<T> * count};
}

// Copies observations [first, first + count) into room for count * registers() registers.
template <class T>
Registers<T> copy(const Observations<T>& data, std::int64_t first, std::int64_t count, T* room) {
  T* to = room;
  for (std::int64_t j = 0; j < data.p; j += lanes<T>, to += lanes<T> * count) {
    const T* variable[lanes<T>];
    for (int l = 0; l < lanes<T>; ++l) {
      variable[l] = &data(first, std::min(j + l, data.p - 1));
    }
    const auto interleave = [&](std::int64_t step) {
      for (std::int64_t i = 0; i < count; ++i) {
        for (int l = 0; l < lanes<T>; ++l) to[i * lanes<T> + l] = variable[l][i * step];
      }
    };
    data.by_observation == 1 ? interleave(1) : interleave(data.by_observation);
  }
  return packed(room, count);
}

}  // namespace qor::vs::ss
