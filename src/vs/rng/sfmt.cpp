// SFMT19937.
#include "vs/rng/sfmt.hpp"

#include <bit>
#include <tables/twister_polynomials.hpp>

namespace qor::vs {

// The published initialisation by an array of any length; an empty one stands for the word 1.
std::int32_t SFMT19937State::seed(Seeds key) {
  constexpr int lag = 11, mid = (size - lag) / 2;
  static constexpr std::uint32_t one[] = {1};
  if (key.empty()) key = one;
  const auto word = [this](std::size_t i) -> std::uint32_t& { return words[i % size]; };
  const auto scrambled = [](std::uint32_t x) { return x ^ (x >> 27); };

  std::fill_n(words, size, 0x8B8B8B8B);
  const auto length = std::uint32_t(key.size());
  std::uint32_t r = scrambled(words[0] ^ words[mid] ^ words[size - 1]) * 1664525;
  words[mid] += r;
  r += length;
  words[mid + lag] += r;
  words[0] = r;
  std::size_t i = 1;
  const std::size_t rounds = std::max<std::size_t>(length, size - 1);
  for (std::size_t j = 0; j < rounds; ++j, i = (i + 1) % size) {
    r = scrambled(word(i) ^ word(i + mid) ^ word(i + size - 1)) * 1664525;
    word(i + mid) += r;
    r += std::uint32_t(i) + (j < length ? key[j] : 0);
    word(i + mid + lag) += r;
    word(i) = r;
  }
  for (int j = 0; j < size; ++j, i = (i + 1) % size) {
    r = scrambled(word(i) + word(i + mid) + word(i + size - 1)) * 1566083941;
    word(i + mid) ^= r;
    r -= std::uint32_t(i);
    word(i + mid + lag) ^= r;
    word(i) = r;
  }
  index = size;
  // The period is certain only for states of odd parity under this mask.
  const std::uint32_t parity = (words[0] & 1) ^ (words[3] & 0x13C9E684);
  if (std::popcount(parity) % 2 == 0) words[0] ^= 1;
  leftoverPos = leftoverEnd = 0;
  return RngOk;
}

void SFMT19937State::generate(std::uint32_t* out, std::int32_t n) {
  for (; n > 0 && leftoverPos < leftoverEnd; --n) *out++ = leftover[leftoverPos++];
  if (n == 0) return;
  take(out, n);
  settle();
}

// Moves the rest of 128 bits that have been handed out in part out of the block.
void SFMT19937State::settle() {
  const int rest = -index & 3;
  if (rest == 0) return;
  std::copy_n(words + index, rest, leftover);
  leftoverPos = 0;
  leftoverEnd = rest;
  index += rest;
}

std::int32_t SFMT19937State::skip(std::uint64_t count) { return skip_words(count, tables::SFMT19937CharPoly); }

// What is left of the block is skipped; then a step makes 128 bits, the last of which may be needed in part.
std::int32_t SFMT19937State::prepare_jump(StreamState* stream, std::uint64_t* count, std::uint32_t* phase) {
  SFMT19937State& state = of(stream);
  const std::uint64_t beyond = *count - std::uint64_t(state.pending() + size - state.index);
  state.leftoverPos = state.leftoverEnd;
  state.index = size;
  *phase = beyond % 4;
  *count = beyond / 4 + (*phase != 0);
  return 1;
}

void SFMT19937State::finish_jump(StreamState* stream, const StreamState* result, std::uint32_t phase) {
  SFMT19937State& state = of(stream);
  state.unroll(of(result));
  if (phase > 0) state.index -= 4 - std::int32_t(phase);
  state.settle();
}

bool SFMT19937State::is_sound() const {
  return std::count(words, words + size, 0u) < size && index >= 0 && index <= size && index % 4 == 0 &&
         leftoverPos >= 0 && leftoverPos <= leftoverEnd && leftoverEnd <= std::int32_t(std::size(leftover));
}

}  // namespace qor::vs

QOR_DEFINE_GENERATOR(SFMT19937, qor::vs::SFMT19937State)
