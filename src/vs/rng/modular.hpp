// Modular arithmetic of the congruential generators. A ring has `times`, the product of two of its numbers.
#pragma once
#include <array>
#include <cstdint>

namespace qor::vs {

// Modulo m.
struct Modulo {
  std::uint32_t m;
  constexpr std::uint32_t times(std::uint32_t a, std::uint32_t b) const {
    return std::uint32_t(std::uint64_t(a) * b % m);
  }
};

// Modulo 2^31 - 1, for numbers below it: the two halves of a product are added.
struct Mersenne31 {
  static constexpr std::uint32_t m = 0x7FFFFFFF;
  static constexpr std::uint32_t times(std::uint32_t a, std::uint32_t b) {
    const std::uint64_t product = std::uint64_t(a) * b;
    const std::uint32_t sum = std::uint32_t(product >> 31) + (std::uint32_t(product) & m);
    return sum >= m ? sum - m : sum;
  }
};

// Modulo 2^59.
struct Binary59 {
  static constexpr std::uint64_t mask = (std::uint64_t(1) << 59) - 1;
  static constexpr std::uint64_t times(std::uint64_t a, std::uint64_t b) { return a * b & mask; }
};

// a to the power e, by squaring.
template <class Ring, class T>
constexpr T power(Ring ring, T a, std::uint64_t e) {
  T result = 1;
  for (; e; e >>= 1, a = ring.times(a, a)) {
    if (e & 1) result = ring.times(result, a);
  }
  return result;
}

// Recurrences of third order as matrices on three successive terms, oldest first.
using Matrix3 = std::array<std::uint32_t, 9>;  // by rows

constexpr Matrix3 identity3 = {1, 0, 0, 0, 1, 0, 0, 0, 1};

// The matrix of one step x(k) = q0 x(k-1) + q1 x(k-2) + q2 x(k-3).
constexpr Matrix3 companion(const std::uint32_t* q) { return {0, 1, 0, 0, 0, 1, q[2], q[1], q[0]}; }

// Row times column modulo m, for any 32-bit numbers.
constexpr std::uint32_t dot3(const std::uint32_t* row, const std::uint32_t* x, int step, std::uint32_t m) {
  std::uint64_t sum = 0;
  for (int i = 0; i < 3; ++i) sum += std::uint64_t(row[i]) * x[i * step] % m;
  return std::uint32_t(sum % m);
}
constexpr Matrix3 times(const std::uint32_t* a, const std::uint32_t* b, std::uint32_t m) {
  Matrix3 product = {};
  for (int i = 0; i < 9; ++i) product[i] = dot3(a + i / 3 * 3, b + i % 3, 3, m);
  return product;
}

}  // namespace qor::vs
