// Symmetric matrices as callers store them: full, or one triangle packed column by column.
#pragma once
#include <qor/summary_statistics.h>

#include <cstdint>

namespace qor::vs::ss {

// Calls f(j, k) for all elements with j <= k, column by column.
template <class F>
void upper_triangle(std::int64_t p, F f) {
  for (std::int64_t k = 0; k < p; ++k) {
    for (std::int64_t j = 0; j <= k; ++j) f(j, k);
  }
}

class Symmetric {
 public:
  // Of a storage code only the two low bits count; 3 is SSLower.
  Symmetric(std::int64_t code, std::int64_t p) : code_(code & 3), p_(p) {}

  bool full() const { return code_ == SSFull; }
  // Where element (i, j) stands, for i <= j.
  std::int64_t at(std::int64_t i, std::int64_t j) const {
    if (code_ == SSFull) return i + j * p_;
    if (code_ == SSUpper) return i + j * (j + 1) / 2;
    return i * p_ - i * (i - 1) / 2 + (j - i);
  }
  // Writes element (i, j), i <= j, and its mirror if there is one.
  template <class T>
  void set(T* matrix, std::int64_t i, std::int64_t j, T value) const {
    matrix[at(i, j)] = value;
    if (full()) matrix[j + i * p_] = value;
  }

  // Writes the whole matrix; element (i, j) is value(i, j), for i <= j.
  template <class T, class Value>
  void write(T* matrix, Value value) const {
    upper_triangle(p_, [&](std::int64_t i, std::int64_t j) { set(matrix, i, j, T(value(i, j))); });
  }

 private:
  std::int64_t code_, p_;
};

}  // namespace qor::vs::ss
