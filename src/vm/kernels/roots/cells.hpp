// x^(p/q) by cells. With |x| = 2^(q k + rest) m, and c the middle of that 32nd part of [1, 2) in which m lies,
//
//   |x|^(p/q) = 2^(p k) (2^rest c)^(p/q) (1 + t)^(p/q),   t = (m - c) / c,  |t| <= 1/65.
//
// A table has the second factor as the sum of two numbers; the third one is 1 + t P(t).
#pragma once
#include <limits>
#include <tables/roots.hpp>

#include "vm/frame/kernel.hpp"

namespace qor::vm {

// k, rest and the cell i of normal numbers. Their signs play no part.
template <int q, class T, int N>
class Reduced {
 public:
  using Bits = Vec<std::make_unsigned_t<IntegerOf<T>>, N>;
  Bits row;           // 32 rest + i
  Vec<T, N> m, past;  // past: 1 more than how far m lies from the beginning of its cell

  QOR_INLINE explicit Reduced(Vec<T, N> x) {
    const Bits bits = as<typename Bits::Element>(abs(x));
    // Cells between a power of 2^q below all normal numbers and x: less than 2^16.
    const Bits cells = (bits >> (fraction_bits - 5)) + Bits(32 * gap);
    if constexpr (q == 3) {
      k_ = third(cells) >> 5;
      row = cells - times_96(k_);
    } else {
      k_ = cells >> 6;
      row = cells & 63;
    }
    m = as<T>(bits & fraction) | Vec<T, N>(1);
    past = as<T>(bits & (fraction >> 5)) | Vec<T, N>(1);
  }

  // 2^(p k) a, for results that are normal numbers.
  template <int p>
  QOR_INLINE Vec<T, N> scale(Vec<T, N> a) const {
    const Bits k = k_ - Bits(lowest);
    Bits exponent = p < 0 ? -k : k;
    for (int i = 1; i < p; ++i) exponent += k;
    return as<T>(as<typename Bits::Element>(a) + (exponent << fraction_bits));
  }

 private:
  static constexpr int fraction_bits = std::numeric_limits<T>::digits - 1;
  static constexpr auto fraction = (typename Bits::Element(1) << fraction_bits) - 1;
  static constexpr int bias = std::numeric_limits<T>::max_exponent - 1;
  // The power of 2^q from which the cells are counted is 2^(-q lowest).
  static constexpr int lowest = (bias + q - 1) / q, gap = q * lowest - bias;

  // For lanes below 2^16.
  QOR_INLINE static Bits third(Bits a) {
    return Bits::map([](auto x) { return Register(_mm_mulhi_epu16(__m128i(x), _mm_set1_epi16(short(0xAAAB)))); }, a) >>
           1;
  }
  QOR_INLINE static Bits times_96(Bits a) {
    // The compiler makes three operations of a factor that it knows.
    __m128i factor = _mm_set1_epi16(96);
    asm("" : "+x"(factor));
    return Bits::map([=](auto x) { return Register(_mm_mullo_epi16(__m128i(x), factor)); }, a);
  }
  using Register = typename Bits::Register;

  Bits k_;  // k + lowest
};

// Columns of the tables.
enum { power_high, power_low, reciprocal, cut_reciprocal };

template <int p, int q, class T, int N>
struct Cell {
  Reduced<q, T, N> reduced;
  const T (*table)[4];
  Vec<T, N> t;

  // With series = P(t): the last sum brings the only rounding that counts.
  QOR_INLINE Vec<T, N> power(Vec<T, N> series) const {
    const auto [high, low] = gather_pairs(table, reduced.row, power_high);
    return reduced.template scale<p>(((t * high) * series + low) + high);
  }
};

template <int p, int q, class T, int N>
QOR_INLINE Cell<p, q, T, N> find_cell(Vec<T, N> x, const T (*table)[4], int inverse = reciprocal) {
  const Reduced<q, T, N> reduced(x);
  return {reduced, table, (reduced.past - T(65 / 64.0)) * gather(table, reduced.row, inverse)};
}

// What the powers have in common whose value at both zeros is zero.
template <class T>
struct ZeroAtZero : Kernel<T> {
  static constexpr int wide_registers = 4;
  static auto unusual(auto x) { return x == T(0); }
  static auto wide(auto flagged, auto x, auto& r) {
    const auto zeros = as<IntegerOf<T>>(abs(x)) == IntegerOf<T>(0);
    r = zero_where(zeros, r);
    return flagged & ~zeros;
  }
};

}  // namespace qor::vm
