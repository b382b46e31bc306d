// MRG32K3A: the difference of two recurrences of third order.
#include "vs/rng/mrg32k3a.hpp"

#include "vm/frame/lanes.hpp"
#include "vs/rng/generator.hpp"

namespace {

using namespace qor::vs;
using namespace qor::vs::mrg32k3a;
using qor::vm::as;
using qor::vm::multiply_halves;
using qor::vm::Vec;
using Lanes = Vec<std::uint64_t, 2>;
constexpr int lanes = Lanes::lanes;

// The matrices of 2^j steps.
constexpr int table_size = 193;
// Each matrix is the square of the one before, so entry j is M^(2^j), the layout that
// `advance_by_table` reads.
constexpr auto powers_of_two(const std::uint32_t* q, std::uint32_t m) {
  std::array<Matrix3, table_size> table = {companion(q)};
  for (int j = 1; j < table_size; ++j) table[j] = times(table[j - 1].data(), table[j - 1].data(), m);
  return table;
}
constexpr auto MRG32K3A_PowTable_M1 = powers_of_two(q1, m1), MRG32K3A_PowTable_M2 = powers_of_two(q2, m2);

// Each term again, from the terms 16, 15 and 14 places before it, so that neighbours don't wait for each other:
// x(k) = x16 x(k-16) - x15 x(k-15) + x14 x(k-14), y(k) = y16 y(k-16) - y15 y(k-15) - y14 y(k-14).
constexpr int lag = 16;
constexpr std::uint32_t x16 = 736416029, x15 = 1333150987, x14 = 342112271;
constexpr std::uint32_t y16 = 818368950, y15 = 504169876, y14 = 752600334;
// Entry 4 is the matrix of 16 steps. Its first row gives the term 16 places after the oldest one
// from three successive terms, which are the lags 16, 15 and 14; a negative coefficient c appears
// there as m - c.
static_assert(MRG32K3A_PowTable_M1[4][0] == x16 && MRG32K3A_PowTable_M1[4][1] == m1 - x15 &&
              MRG32K3A_PowTable_M1[4][2] == x14);
static_assert(MRG32K3A_PowTable_M2[4][0] == y16 && MRG32K3A_PowTable_M2[4][1] == m2 - y15 &&
              MRG32K3A_PowTable_M2[4][2] == m2 - y14);

QOR_INLINE Lanes plus_if_negative(Lanes a, std::uint32_t m) {
  // The comparison gives a mask of ones in negative lanes, so m is added in those alone.
  return a + (as<std::uint64_t>(as<std::int64_t>(a) < 0) & Lanes(m));
}
// t modulo m, where 2^32 is as good as 2^32 - m.
QOR_INLINE Lanes reduced(Lanes t, std::uint32_t m) {
  // As an unsigned number -m is 2^32 - m, 209 for m1. So t = 2^32 + 5 becomes 209 + 5 = 214. Two
  // rounds bring the sums of `next` below 2m, and one subtraction, undone where it goes negative,
  // does the rest.
  for (int i = 0; i < 2; ++i) t = multiply_halves(t >> 32, -m) + (t & Lanes(0xFFFFFFFF));
  return plus_if_negative(t - Lanes(m), m);
}

// The terms of both recurrences, a block and the `lag` terms before it.
struct Terms {
  // A multiple of `lanes`, so that the last vector stored by `next` still ends inside the arrays.
  static constexpr std::int32_t block = 256;
  std::uint64_t x[lag + block], y[lag + block];

  // Computes the terms from i on and returns the numbers that they give.
  QOR_INLINE __m128i next(std::int32_t i) {
    // The nearest term read is i - 14 + 3 = i - 11, so no lane needs a term computed in the same
    // call.
    const auto old = [i](const std::uint64_t* term, int back) {
      const auto* from = reinterpret_cast<const __m128i*>(term + i - back);
      return Lanes(Lanes::Register(_mm_loadu_si128(from)), Lanes::Register(_mm_loadu_si128(from + 1)));
    };
    const auto keep = [i](std::uint64_t* term, Lanes a) { std::memcpy(term + i, a.v, sizeof a.v); };
    // Multiples of the moduli keep the sums positive.
    constexpr std::uint64_t lift_x = std::uint64_t(x15) * m1, lift_y = (std::uint64_t(y15) + y14) * m2;
    // The coefficients with the lift add up to 2411679287, less than 2^32, so the sum stays below
    // 2^64.
    const Lanes new_x = reduced(multiply_halves(old(x, 16), x16) + multiply_halves(old(x, 14), x14) +
                                    (Lanes(lift_x) - multiply_halves(old(x, 15), x15)),
                                m1);
    const Lanes new_y = reduced(multiply_halves(old(y, 16), y16) + (Lanes(lift_y) - multiply_halves(old(y, 15), y15) -
                                                                    multiply_halves(old(y, 14), y14)),
                                m2);
    keep(x, new_x);
    keep(y, new_y);
    const Lanes z = plus_if_negative(new_x - new_y, m1);
    // Each z is below 2^32; the shuffle packs the low halves of the four lanes in order.
    return _mm_castps_si128(_mm_shuffle_ps(__m128(z.v[0]), __m128(z.v[1]), _MM_SHUFFLE(2, 0, 2, 0)));
  }
};

struct Mrg32k3aState : Generator {
  std::uint32_t x[3], y[3];  // oldest first

  using Word = std::uint32_t;
  using Numbers = Fraction<0x1.000000d10000bp-32>;  // 1 / m1

  std::int32_t seed(Seeds seeds) {
    // Missing words count as 1: {5} gives x = 5, 1, 1 and y = 1, 1, 1.
    for (std::size_t i = 0; i < 3; ++i) {
      x[i] = i < seeds.size() ? seeds[i] % m1 : 1;
      y[i] = i + 3 < seeds.size() ? seeds[i + 3] % m2 : 1;
    }
    // Three zero terms would give zeros for ever.
    if ((x[0] | x[1] | x[2]) == 0) x[0] = 1;
    if ((y[0] | y[1] | y[2]) == 0) y[0] = 1;
    return RngOk;
  }

  std::int32_t skip(std::uint64_t count) { return skip(LongCount{reinterpret_cast<const LooseWord*>(&count), 1}); }
  std::int32_t skip(LongCount count) {
    std::int32_t n = count.length;
    while (n > 0 && count.word[n - 1] == 0) --n;
    // Three words have 192 bits, which the table covers with the matrices of 2^0 to 2^191 steps.
    // Longer counts square the matrices as they go.
    if (n <= table_size / 64) {
      const auto* e = reinterpret_cast<const std::uint32_t*>(count.word);
      __kadiVect3PowArrayMod_M1(x, n, e, MRG32K3A_PowTable_M1[0].data());
      __kadiVect3PowArrayMod_M2(y, n, e, MRG32K3A_PowTable_M2[0].data());
    } else {
      const auto* e = reinterpret_cast<const std::uint64_t*>(count.word);
      __kadiVect3PowArrayMod(x, q1, m1, n, e);
      __kadiVect3PowArrayMod(y, q2, m2, n, e);
    }
    return RngOk;
  }

  // One step of both recurrences.
  std::uint32_t next() {
    // The middle coefficient q1[0] is 0, as is q2[1] below, so these products are left out. Each
    // remainder is taken before adding, since two full products could overflow 64 bits.
    const std::uint32_t new_x = (std::uint64_t(q1[1]) * x[1] % m1 + std::uint64_t(q1[2]) * x[0] % m1) % m1;
    const std::uint32_t new_y = (std::uint64_t(q2[0]) * y[2] % m2 + std::uint64_t(q2[2]) * y[0] % m2) % m2;
    x[0] = x[1], x[1] = x[2], x[2] = new_x;
    y[0] = y[1], y[1] = y[2], y[2] = new_y;
    // The difference wraps modulo 2^32 and adding m1 wraps it back: 3 - 5 gives m1 - 2.
    return new_x - new_y + (new_x < new_y ? m1 : 0);
  }

  void generate(Word* out, std::int32_t n) {
    if (n < 2 * lag) {
      for (std::int32_t i = 0; i < n; ++i) out[i] = next();
      return;
    }
    Terms terms;
    for (std::int32_t i = 0; i < lag; ++i) {
      out[i] = next();
      // After a step the newest term is in place 2. These 16 terms are the history that the first
      // vector step reads.
      terms.x[i] = x[2], terms.y[i] = y[2];
    }
    for (std::int32_t done = lag; done < n;) {
      const std::int32_t count = std::min(n - done, Terms::block), end = lag + count;
      for (std::int32_t i = lag; i < end; i += lanes) {
        const __m128i numbers = terms.next(i);
        // The last step may compute more terms than are wanted. For n = 35, 19 numbers remain
        // after the first 16, and the fifth step writes three of its four.
        std::memcpy(out + done, &numbers, sizeof(Word) * std::size_t(std::min(end - i, lanes)));
        done += std::min(end - i, lanes);
      }
      // The last 16 wanted terms, without any surplus ones, become the history of the next block.
      // When count is below 16 the ranges overlap, but the copy runs forward to lower places.
      std::copy_n(terms.x + count, lag, terms.x);
      std::copy_n(terms.y + count, lag, terms.y);
    }
    // The newest three terms, oldest first, leave the state as n calls of `next()` would.
    std::copy_n(terms.x + lag - 3, 3, x);
    std::copy_n(terms.y + lag - 3, 3, y);
  }

  bool is_sound() const {
    for (int i = 0; i < 3; ++i) {
      if (x[i] >= m1 || y[i] >= m2) return false;
    }
    return (x[0] | x[1] | x[2]) != 0 && (y[0] | y[1] | y[2]) != 0;
  }
};

}  // namespace

QOR_DEFINE_GENERATOR(MRG32K3A, Mrg32k3aState)
