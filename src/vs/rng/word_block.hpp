// Generators that make their words block by block, each word from the ones before it by a recurrence that is linear
// modulo 2: handing out words, and skipping ahead by powers of the recurrence.
#pragma once
#include <algorithm>
#include <cstdint>

#include "vs/rng/generator.hpp"

namespace qor::vs {

// State makes `group` words at a time. It has
//   regenerate(n)          replaces the first n words of the block by those that come a block later
//   hand_out(out, i, n)    writes what the words i, i+1, ... give
//   KeepsLast              whether a call for more than a block leaves the last words that it took, oldest first
// and, to skip ahead, generate, step, prepare_jump and finish_jump.
template <class State, int size_, int group>
struct WordBlock : Generator {
  static constexpr int size = size_;

  std::uint32_t words[size];  // oldest first
  std::int32_t index;         // how many of them have been handed out

  using Word = std::uint32_t;

  void take(std::uint32_t* out, std::int32_t n) {
    const bool keep_last = State::KeepsLast && n > size;
    while (true) {
      const int count = std::min(n, size - index);
      state().hand_out(out, index, count);
      index += count;
      out += count;
      n -= count;
      if (n == 0) return;
      if (keep_last && n < size) break;
      state().regenerate(size);
      index = 0;
    }
    const int made = (n + group - 1) / group * group;
    state().regenerate(made);
    state().hand_out(out, 0, n);
    std::rotate(words, words + made, words + size);
    index = size - made + n;
  }

  // Skips so many words. The polynomial has the exponents of the characteristic one of State::step, up to its degree.
  template <std::size_t terms>
  std::int32_t skip_words(std::uint64_t count, const std::uint32_t (&polynomial)[terms]) {
    // Up to here it is faster to make the words and drop them.
    constexpr std::uint64_t worth_jumping = 1 << 21;
    if (count < worth_jumping) {
      Word dropped[block];
      in_blocks(count, [&](std::uint64_t, std::int32_t n) { state().generate(dropped, n); });
      return RngOk;
    }
    const State before = state();
    const std::int32_t status =
        __kad_SkipAheadSWin(this, nullptr, add, copy, State::step, State::finish_jump, State::prepare_jump, count, size,
                            std::int32_t(polynomial[terms - 1]), sizeof(State), terms, polynomial);
    if (status != RngOk) state() = before;
    return status;
  }

  // Skipping ahead sums states, seen as rings of words whose oldest one is words[index]. These are the operations that
  // __kad_SkipAheadSWin wants; State adds `step`.
  static State& of(StreamState* record) { return static_cast<State&>(*record); }
  static const State& of(const StreamState* record) { return static_cast<const State&>(*record); }
  int oldest() const { return index % size; }

  static void copy(StreamState* to, const StreamState* from, std::int32_t) {
    std::copy_n(of(from).words, size, of(to).words);
    of(to).index = of(from).index;
  }
  static void add(StreamState* to, const StreamState* from, std::int32_t) {
    int i = of(to).oldest(), j = of(from).oldest();
    for (int left = size; left > 0;) {
      const int count = std::min({left, size - i, size - j});  // as far as neither ring ends
      std::uint32_t* sum = of(to).words + i;
      const std::uint32_t* word = of(from).words + j;
      for (int k = 0; k < count; ++k) sum[k] ^= word[k];
      i = (i + count) % size;
      j = (j + count) % size;
      left -= count;
    }
  }
  // Puts a ring back in order, all its words handed out.
  void unroll(const State& ring) {
    std::rotate_copy(ring.words, ring.words + ring.oldest(), ring.words + size, words);
    index = size;
  }

 private:
  State& state() { return static_cast<State&>(*this); }
};

}  // namespace qor::vs
