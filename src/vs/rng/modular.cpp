// Powers of multipliers and of recurrences of third order: how generators leapfrog and skip ahead.
#include "vs/rng/modular.hpp"

#include <bit>

#include "vs/rng/generator.hpp"
#include "vs/rng/mrg32k3a.hpp"

namespace {

using namespace qor::vs;

void apply(const Matrix3& matrix, std::uint32_t* x, std::uint32_t m) {
  // The rows all need the old terms, while x is overwritten row by row. The results are below m
  // even if the terms were not.
  const std::uint32_t old[3] = {x[0], x[1], x[2]};
  for (int i = 0; i < 3; ++i) x[i] = dot3(&matrix[3 * i], old, 1, m);
}

// x = M^e x, e of n 64-bit words, lowest first.
template <class Word>
void advance(std::uint32_t* x, const std::uint32_t* q, std::uint32_t m, std::int32_t n, const Word* e) {
  // Both are powers of the same matrix and so commute; the bits can be taken from the lowest up,
  // with factors multiplied in any order.
  Matrix3 result = identity3, square = companion(q);
  while (n > 0 && e[n - 1] == 0) --n;
  for (std::int32_t i = 0; i < n; ++i) {
    // Lower words need all 64 squarings even if they are 0, the highest just those up to its top
    // bit: for e = {0, 1}, 64 and then 1.
    const int bits = i == n - 1 ? int(std::bit_width(std::uint64_t(e[i]))) : 64;
    for (int j = 0; j < bits; ++j) {
      if (e[i] >> j & 1) result = times(result.data(), square.data(), m);
      square = times(square.data(), square.data(), m);
    }
  }
  apply(result, x, m);
}

// The same with the powers M^(2^j) from a table.
void advance_by_table(std::uint32_t* x, std::uint32_t m, std::int32_t n, const std::uint32_t* e,
                      const std::uint32_t* table) {
  Matrix3 result = identity3;
  for (std::int64_t i = 0; i < 2 * std::int64_t(n); ++i) {
    for (std::uint32_t bits = e[i]; bits; bits &= bits - 1) {
      // A matrix takes nine numbers, and e is read as 32-bit halves, lower half first. Bit 3 of
      // e[1] stands for 2^35 steps, so its matrix starts at table + 315.
      result = times(result.data(), table + 9 * (32 * i + std::countr_zero(bits)), m);
    }
  }
  apply(result, x, m);
}

}  // namespace

uint32_t __kadiPowMod(uint32_t a, uint64_t e, uint32_t m) { return power(Modulo{m}, a, e); }
uint32_t __kadiPowMod2P31M1(uint32_t a, uint64_t e) { return power(Mersenne31(), a, e); }
// Products wrap modulo 2^64, a multiple of 2^59, so the masked result is exact for any a.
uint64_t __kadiPowMod2P59(uint64_t a, uint64_t e) { return power(Binary59(), a, e); }

int32_t __kadiVect3PowMod(uint32_t x[3], const uint32_t q[3], uint32_t m, uint64_t e) {
  advance(x, q, m, 1, &e);
  return RngOk;
}
int32_t __kadiVect3PowArrayMod(uint32_t x[3], const uint32_t q[3], uint32_t m, int32_t n, const uint64_t* e) {
  advance(x, q, m, n, reinterpret_cast<const LooseWord*>(e));
  return RngOk;
}
void __kadiVect3PowArrayMod_M1(uint32_t x[3], int32_t n, const uint32_t* e, const uint32_t* table) {
  // The table must hold 64 n matrices, and nothing here checks that.
  advance_by_table(x, mrg32k3a::m1, n, e, table);
}
void __kadiVect3PowArrayMod_M2(uint32_t x[3], int32_t n, const uint32_t* e, const uint32_t* table) {
  advance_by_table(x, mrg32k3a::m2, n, e, table);
}
