// ARS5 and PHILOX4X32X10: each block of four words is the 128-bit number of the block, encrypted. So any place of the
// sequence can be had at once.
#include <immintrin.h>

#include "vm/frame/lanes.hpp"
#include "vs/rng/generator.hpp"

namespace {

using namespace qor::vs;
using Counter = unsigned __int128;

// Cipher::encrypt(key, counter, out, blocks) writes successive blocks.
template <class Cipher>
struct CounterState : Generator {
  static constexpr std::size_t key_words = Cipher::key_words;

  std::uint32_t key[key_words];
  std::uint32_t counter[4];     // the number of the next block
  std::uint32_t bufferedCount;  // how many of the last words of the buffer are still to be handed out
  std::uint32_t buffer[4];

  using Word = std::uint32_t;
  using Numbers = CentredFraction;
  static constexpr Bits uniform_bits = Bits::all;
  static std::int32_t support() { return Cipher::support(); }

  std::int32_t seed(Seeds seeds) {
    const auto word = [&](std::size_t i) { return i < seeds.size() ? seeds[i] : 0; };
    for (std::size_t i = 0; i < key_words; ++i) key[i] = word(i);
    for (std::size_t i = 0; i < 4; ++i) counter[i] = word(key_words + i);
    bufferedCount = 0;
    std::fill_n(buffer, 4, 0);
    return RngOk;
  }

  void generate(Word* out, std::int32_t n) {
    const auto pending = std::int32_t(std::min(bufferedCount, std::uint32_t(n)));
    std::copy_n(buffer + 4 - bufferedCount, pending, out);
    bufferedCount -= std::uint32_t(pending);
    out += pending;
    n -= pending;
    if (n == 0) return;
    const std::int32_t whole = n / 4, rest = n % 4;
    Cipher::encrypt(key, number(), out, whole);
    advance(Counter(whole));
    if (rest > 0 || Cipher::stays_ahead) {
      refill(4 - std::uint32_t(rest));
      std::copy_n(buffer, rest, out + 4 * std::int64_t(whole));
    } else {
      std::copy_n(out + 4 * std::int64_t(whole) - 4, 4, buffer);
    }
  }

  std::int32_t skip(std::uint64_t count) {
    const std::int32_t status = skip(LongCount{reinterpret_cast<const LooseWord*>(&count), 1});
    // With nothing pending the buffer holds the block before.
    if (status == RngOk && count > 0 && bufferedCount == 0) Cipher::encrypt(key, number() - 1, buffer, 1);
    return status;
  }

  // Of the count, 192 bits are read.
  std::int32_t skip(LongCount count) {
    if (const std::int32_t status = support(); status != RngOk) return status;
    const auto word = [&](int i) { return i < count.length ? std::uint64_t(count.word[i]) : 0; };
    Counter low = Counter(word(1)) << 64 | word(0);
    std::uint64_t high = word(2);
    if (high == 0 && low <= bufferedCount) {
      bufferedCount -= std::uint32_t(low);
      return RngOk;
    }
    high -= low < bufferedCount;
    low -= bufferedCount;
    const auto rest = std::uint32_t(low & 3);
    advance(Counter(high) << 126 | low >> 2);
    if (rest > 0 || Cipher::stays_ahead) {
      refill(4 - rest);
    } else {
      bufferedCount = 0;
    }
    return RngOk;
  }

  bool is_sound() const { return bufferedCount <= 4; }

 private:
  Counter number() const {
    Counter result;
    std::memcpy(&result, counter, sizeof result);
    return result;
  }
  void advance(Counter blocks) {
    const Counter result = number() + blocks;
    std::memcpy(counter, &result, sizeof result);
  }
  // Puts the next block into the buffer, its last words to be handed out.
  void refill(std::uint32_t pending) {
    Cipher::encrypt(key, number(), buffer, 1);
    advance(1);
    bufferedCount = pending;
  }
};

// Five rounds of AES, whose keys are the first one plus multiples of a constant.
struct Ars5 {
  static constexpr std::size_t key_words = 4;
  static constexpr bool stays_ahead = true;  // the buffer holds the next block, not the last one
  static std::int32_t support() { return __builtin_cpu_supports("aes") ? RngOk : RngErrorNoAes; }

  [[gnu::target("aes")]] static void encrypt(const std::uint32_t* key, Counter counter, std::uint32_t* out,
                                             std::int32_t blocks) {
    const __m128i step = _mm_set_epi64x(std::int64_t(0xBB67AE8584CAA73B), std::int64_t(0x9E3779B97F4A7C15));
    const __m128i k0 = _mm_loadu_si128(reinterpret_cast<const __m128i*>(key));
    const __m128i k1 = _mm_add_epi64(k0, step), k2 = _mm_add_epi64(k1, step), k3 = _mm_add_epi64(k2, step);
    const __m128i k4 = _mm_add_epi64(k3, step), k5 = _mm_add_epi64(k4, step);
    for (; blocks > 0; --blocks, ++counter, out += 4) {
      __m128i x = _mm_xor_si128(_mm_set_epi64x(std::int64_t(counter >> 64), std::int64_t(counter)), k0);
      x = _mm_aesenc_si128(x, k1);
      x = _mm_aesenc_si128(x, k2);
      x = _mm_aesenc_si128(x, k3);
      x = _mm_aesenc_si128(x, k4);
      _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_aesenclast_si128(x, k5));
    }
  }
};

// Ten rounds of products of 32 bits, whose halves change places.
struct Philox4x32x10 {
  static constexpr std::size_t key_words = 2;
  static constexpr bool stays_ahead = false;
  static std::int32_t support() { return RngOk; }

  // Four blocks side by side, a 64-bit lane for each: of its words only the lower halves count.
  using Lanes = qor::vm::Vec<std::uint64_t, 2>;
  static constexpr int group = Lanes::lanes, rounds = 10;
  struct RoundKeys {
    Lanes k0[rounds], k1[rounds];
  };

  static void encrypt(const std::uint32_t* key, Counter counter, std::uint32_t* out, std::int32_t blocks) {
    RoundKeys keys;
    for (std::uint32_t i = 0; i < rounds; ++i) {
      keys.k0[i] = key[0] + i * 0x9E3779B9;
      keys.k1[i] = key[1] + i * 0xBB67AE85;
    }
    for (; blocks >= group; blocks -= group, counter += group, out += 4 * group) encrypt_group(keys, counter, out);
    if (blocks > 0) {
      std::uint32_t last[4 * group];
      encrypt_group(keys, counter, last);
      std::copy_n(last, 4 * blocks, out);
    }
  }

  QOR_INLINE static void encrypt_group(const RoundKeys& keys, Counter counter, std::uint32_t* out) {
    using qor::vm::multiply_halves;
    const auto lanes = [](auto of_block) {
      return Lanes(Lanes::Register{of_block(0), of_block(1)}, Lanes::Register{of_block(2), of_block(3)});
    };
    Lanes x0 = lanes([=](int i) { return std::uint64_t(counter + Counter(i)); });
    Lanes x2 = lanes([=](int i) { return std::uint64_t((counter + Counter(i)) >> 64); });
    Lanes x1 = x0 >> 32, x3 = x2 >> 32;
    for (int round = 0; round < rounds; ++round) {
      const Lanes p0 = multiply_halves(x0, 0xD2511F53), p1 = multiply_halves(x2, 0xCD9E8D57);
      x0 = (p1 >> 32) ^ x1 ^ keys.k0[round];
      x1 = p1;
      x2 = (p0 >> 32) ^ x3 ^ keys.k1[round];
      x3 = p0;
    }
    const Lanes low = (x0 & Lanes(0xFFFFFFFF)) | x1 << 32, high = (x2 & Lanes(0xFFFFFFFF)) | x3 << 32;
    for (int i = 0; i < 2; ++i) {
      auto* to = reinterpret_cast<__m128i*>(out) + 2 * i;
      _mm_storeu_si128(to, _mm_unpacklo_epi64(__m128i(low.v[i]), __m128i(high.v[i])));
      _mm_storeu_si128(to + 1, _mm_unpackhi_epi64(__m128i(low.v[i]), __m128i(high.v[i])));
    }
  }
};

}  // namespace

QOR_DEFINE_GENERATOR(ARS5, CounterState<Ars5>)
QOR_DEFINE_GENERATOR(PHILOX4X32X10, CounterState<Philox4x32x10>)
