// The Mersenne Twister: a linear recurrence of words, each tempered as it is handed out. MT19937 and MT2203 are its two
// sizes.
#pragma once
#include <array>

#include "vs/rng/generator.hpp"
#include "vs/rng/word_block.hpp"

namespace qor::vs {

// State has LowerBits, FirstShift, TwistMatrix, TemperingMaskB and TemperingMaskC.
template <class State, int size_, int middle>
struct Twister : WordBlock<State, size_, 1> {
  static constexpr Bits uniform_bits = Bits::all;
  using WordBlock<State, size_, 1>::size;
  using WordBlock<State, size_, 1>::words;
  using WordBlock<State, size_, 1>::index;

  // x[k + size] from x[k], x[k + 1] and x[k + middle].
  static std::uint32_t successor(std::uint32_t x, std::uint32_t next, std::uint32_t distant, std::uint32_t matrix) {
    const std::uint32_t y = (x & ~State::LowerBits) | (next & State::LowerBits);
    return distant ^ (y >> 1) ^ (-(y & 1) & matrix);
  }

  void regenerate(int count) {
    const std::uint32_t matrix = state().TwistMatrix;
    int k = 0;
    // Unrolled loops are as fast wherever they come to lie; single steps aren't.
#pragma GCC unroll 2
    for (const int end = std::min(count, size - middle); k < end; ++k) {
      words[k] = successor(words[k], words[k + 1], words[k + middle], matrix);
    }
#pragma GCC unroll 2
    for (const int end = std::min(count, size - 1); k < end; ++k) {
      words[k] = successor(words[k], words[k + 1], words[k + middle - size], matrix);
    }
    if (k < count) words[k] = successor(words[k], words[0], words[middle - 1], matrix);
  }

  void hand_out(std::uint32_t* out, int first, int count) const {
    const std::uint32_t b = state().TemperingMaskB, c = state().TemperingMaskC;
#pragma GCC unroll 2
    for (int k = 0; k < count; ++k) {
      std::uint32_t y = words[first + k];
      y ^= y >> State::FirstShift;
      y ^= (y << 7) & b;
      y ^= (y << 15) & c;
      out[k] = y ^ (y >> 18);
    }
  }

  static void step(StreamState* record) {
    State& ring = Twister::of(record);
    const int i = ring.oldest();
    ring.words[i] =
        successor(ring.words[i], ring.words[(i + 1) % size], ring.words[(i + middle) % size], ring.TwistMatrix);
    ring.index = (i + 1) % size;
  }

  // From zeros only zeros come. Of the oldest word the lower bits don't count.
  bool is_sound() const {
    return index >= 0 && index <= size &&
           ((words[0] & ~State::LowerBits) != 0 || std::count(words + 1, words + size, 0u) < size - 1);
  }

  // The published initialisation by an array of any length; an empty one stands for the word 1.
  void seed_by_array(Seeds key) {
    static constexpr std::uint32_t one[] = {1};
    if (key.empty()) key = one;
    static constexpr auto initial = [] {
      std::array<std::uint32_t, size> x = {19650218};
      for (int i = 1; i < size; ++i) x[i] = 1812433253 * (x[i - 1] ^ (x[i - 1] >> 30)) + std::uint32_t(i);
      return x;
    }();
    std::copy_n(initial.begin(), size, words);
    const auto scrambled = [this](int i) { return words[i] ^ (words[i] >> 30); };
    int i = 1;
    const auto advance = [&] {
      if (++i < size) return;
      words[0] = words[size - 1];
      i = 1;
    };
    std::size_t j = 0;
    for (std::size_t count = std::max<std::size_t>(size, key.size()); count > 0; --count, advance()) {
      words[i] = (words[i] ^ scrambled(i - 1) * 1664525) + key[j] + std::uint32_t(j);
      if (++j == key.size()) j = 0;
    }
    for (int count = size - 1; count > 0; --count, advance()) {
      words[i] = (words[i] ^ scrambled(i - 1) * 1566083941) - std::uint32_t(i);
    }
    words[0] = 0x80000000;
    index = size;
  }

 private:
  const State& state() const { return static_cast<const State&>(*this); }
};

struct MT19937State : Twister<MT19937State, 624, 397> {
  std::uint32_t reserved;

  static constexpr bool KeepsLast = true;
  static constexpr std::uint32_t LowerBits = 0x7FFFFFFF, TwistMatrix = 0x9908B0DF;
  static constexpr std::uint32_t TemperingMaskB = 0x9D2C5680, TemperingMaskC = 0xEFC60000;
  static constexpr int FirstShift = 11;

  using Numbers = FloatFraction;
  std::int32_t seed(Seeds seeds);
  std::int32_t skip(std::uint64_t count);
  static std::int32_t prepare_jump(StreamState* stream, std::uint64_t* count, std::uint32_t* phase);
  static void finish_jump(StreamState* stream, const StreamState* result, std::uint32_t phase);
  void generate(Word* out, std::int32_t n) { take(out, n); }
};

struct MT2203State : Twister<MT2203State, 69, 34> {
  std::uint32_t TwistMatrix, TemperingMaskB, TemperingMaskC;  // the member's own
  std::uint32_t reserved;

  static constexpr bool KeepsLast = false;
  static constexpr std::uint32_t LowerBits = 0x1F;
  static constexpr int FirstShift = 12;

  using Numbers = FloatWidthFraction;
  std::int32_t seed(Seeds seeds);
  void generate(Word* out, std::int32_t n) { take(out, n); }
  bool is_sound() const;
};

}  // namespace qor::vs
