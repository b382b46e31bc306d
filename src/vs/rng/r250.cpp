// R250: each word is the exclusive or of the words 250 and 147 places before it.
#include "vs/rng/generator.hpp"

namespace {

using namespace qor::vs;

struct R250State : Generator {
  static constexpr std::uint32_t size = 250, partner = 103;

  std::uint32_t buffer[size];  // a ring, whose oldest word is the next to be replaced
  std::uint32_t i, j;          // its place and that of its partner

  using Word = std::uint32_t;
  using Numbers = Fraction<0x1p-32>;

  std::int32_t seed(Seeds seeds) {
    if (seeds.size() >= size) {
      std::copy_n(seeds.begin(), size, buffer);
    } else {
      std::uint32_t x = seeds.empty() || seeds[0] == 0 ? 1 : seeds[0];
      for (std::uint32_t& word : buffer) word = x *= 69069;
      // 32 words whose highest bits all differ are linearly independent.
      for (int k = 0; k < 32; ++k) {
        const std::uint32_t bit = 0x80000000u >> k;
        std::uint32_t& word = buffer[3 + 7 * k];
        word = (word & (bit - 1)) | bit;
      }
    }
    i = 0;
    j = partner;
    return RngOk;
  }

  void generate(Word* out, std::int32_t n) {
    while (n > 0) {
      // As far as neither place passes the ring's end.
      const auto count = std::int32_t(std::min<std::uint32_t>(std::uint32_t(n), size - std::max(i, j)));
      std::uint32_t* oldest = buffer + i;
      const std::uint32_t* other = buffer + j;
#pragma GCC ivdep
      for (std::int32_t k = 0; k < count; ++k) out[k] = oldest[k] ^= other[k];
      i = (i + std::uint32_t(count)) % size;
      j = (j + std::uint32_t(count)) % size;
      out += count;
      n -= count;
    }
  }

  bool is_sound() const { return i < size && j == (i + partner) % size; }
};

}  // namespace

QOR_DEFINE_GENERATOR(R250, R250State)
