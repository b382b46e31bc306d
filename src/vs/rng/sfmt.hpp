// SFMT19937: the Mersenne Twister whose recurrence runs over words of 128 bits.
#pragma once
#include <emmintrin.h>

#include "vs/rng/generator.hpp"
#include "vs/rng/word_block.hpp"

namespace qor::vs {

struct SFMT19937State : WordBlock<SFMT19937State, 624, 4> {
  // Words of the last 128 bits that have not been handed out. What is left of the block begins with whole 128 bits.
  std::uint32_t leftover[3];
  std::int32_t leftoverPos, leftoverEnd;

  static constexpr Bits uniform_bits = Bits::all;
  static constexpr bool KeepsLast = true;
  static constexpr int length = size / 4, middle = 122;  // in words of 128 bits

  // w[k + 156] from a = w[k], b = w[k + 122], c = w[k + 154], d = w[k + 155].
  static __m128i successor(__m128i a, __m128i b, __m128i c, __m128i d) {
    const __m128i mask = _mm_set_epi32(int(0xBFFFFFF6), int(0xBFFAFFFF), int(0xDDFECB7F), int(0xDFFFFFEF));
    const __m128i from_a = _mm_xor_si128(a, _mm_slli_si128(a, 1));
    const __m128i from_b = _mm_and_si128(_mm_srli_epi32(b, 11), mask);
    const __m128i from_c = _mm_srli_si128(c, 1);
    const __m128i from_d = _mm_slli_epi32(d, 18);
    // Only the last word is new, and the next one waits for two operations on it: the compiler must not regroup them.
    __m128i rest = _mm_xor_si128(_mm_xor_si128(from_a, from_b), from_c);
    asm("" : "+x"(rest));
    return _mm_xor_si128(rest, from_d);
  }

  void regenerate(int count) {
    __m128i* w = wide();
    __m128i c = w[length - 2], d = w[length - 1];
    const auto advance = [&](int k, int distant) {
      const __m128i next = successor(w[k], w[distant], c, d);
      c = d;
      d = w[k] = next;
    };
    const int end = count / 4;
    int k = 0;
    for (; k < std::min(end, length - middle); ++k) advance(k, k + middle);
    for (; k < end; ++k) advance(k, k + middle - length);
  }

  void hand_out(std::uint32_t* out, int first, int count) const { std::copy_n(words + first, count, out); }

  using Numbers = CentredFraction;
  std::int32_t seed(Seeds seeds);
  std::int32_t skip(std::uint64_t count);
  void generate(Word* out, std::int32_t n);
  int pending() const { return leftoverEnd - leftoverPos; }
  bool is_sound() const;

  static void step(StreamState* record) {
    SFMT19937State& ring = of(record);
    __m128i* w = ring.wide();
    const int i = ring.oldest() / 4;
    w[i] = successor(w[i], w[(i + middle) % length], w[(i + length - 2) % length], w[(i + length - 1) % length]);
    ring.index = 4 * (i + 1);
  }
  static std::int32_t prepare_jump(StreamState* stream, std::uint64_t* count, std::uint32_t* phase);
  static void finish_jump(StreamState* stream, const StreamState* result, std::uint32_t phase);

 private:
  void settle();
  __m128i* wide() { return reinterpret_cast<__m128i*>(words); }
};

}  // namespace qor::vs
