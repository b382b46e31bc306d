// Skipping ahead in generators whose step is linear modulo 2, by a polynomial of the step.
#include <immintrin.h>

#include <bit>

#include "platform/buffer.hpp"
#include "vs/rng/generator.hpp"

namespace {

using qor::Buffer;

// A polynomial modulo 2 is an array of 64-bit words; bit i of all bits is the coefficient of t^i.

// r += w p, for a w below t^64 and an even number of words in p; r has one word more.
using AddMultiple = void (*)(std::uint64_t* r, std::uint64_t w, const std::uint64_t* p, std::int64_t words);

[[gnu::target("pclmul")]] void add_multiple_by_instruction(std::uint64_t* r, std::uint64_t w, const std::uint64_t* p,
                                                           std::int64_t words) {
  const __m128i factor = _mm_set_epi64x(0, std::int64_t(w));
  __m128i carry = _mm_setzero_si128();
  for (std::int64_t i = 0; i < words; i += 2) {
    auto* at = reinterpret_cast<__m128i*>(r + i);
    const __m128i two = _mm_load_si128(reinterpret_cast<const __m128i*>(p + i));
    const __m128i low = _mm_clmulepi64_si128(two, factor, 0x00), high = _mm_clmulepi64_si128(two, factor, 0x01);
    const __m128i sum = _mm_xor_si128(_mm_xor_si128(low, carry), _mm_slli_si128(high, 8));
    _mm_storeu_si128(at, _mm_xor_si128(_mm_loadu_si128(at), sum));
    carry = _mm_srli_si128(high, 8);
  }
  r[words] ^= std::uint64_t(_mm_cvtsi128_si64(carry));
}

void add_multiple_by_shifts(std::uint64_t* r, std::uint64_t w, const std::uint64_t* p, std::int64_t words) {
  for (; w; w &= w - 1) {
    const int shift = std::countr_zero(w);
    std::uint64_t carry = 0;
    for (std::int64_t i = 0; i < words; ++i) {
      r[i] ^= p[i] << shift | carry;
      carry = shift ? p[i] >> (64 - shift) : 0;
    }
    r[words] ^= carry;
  }
}

// The square has the coefficient of t^i at t^2i.
std::uint64_t square(std::uint32_t half) {
  std::uint64_t x = half;
  x = (x | x << 16) & 0x0000FFFF0000FFFF;
  x = (x | x << 8) & 0x00FF00FF00FF00FF;
  x = (x | x << 4) & 0x0F0F0F0F0F0F0F0F;
  x = (x | x << 2) & 0x3333333333333333;
  return (x | x << 1) & 0x5555555555555555;
}

// Computes r(F) x by Horner's rule, `window` bits of r at a time, with x the state of the stream and r = t^count modulo
// the characteristic polynomial.
template <int window>
std::int32_t skip_ahead(StreamState* stream, JumpAddFn add, JumpCopyFn copy, JumpStepFn step, JumpFinishFn finish,
                        JumpPrepareFn prepare, std::uint64_t count, std::int32_t nwords, std::int32_t degree,
                        std::int32_t record_size, std::int32_t nterms, const std::uint32_t* exponents) {
  std::uint32_t phase = 0;
  if (count == 0 || prepare(stream, &count, &phase) == 0) return RngOk;

  constexpr int terms = 1 << (window - 1);
  const std::int64_t pitch = (std::int64_t(record_size) + 127) / 128 * 128;
  const Buffer<std::uint32_t> remainder({nwords});
  const Buffer<char> records({terms + 2, pitch});
  if (!remainder || !records) return RngErrorMemory;
  if (__kadPolyRem(count, degree, nterms, exponents, nwords, remainder.get()) != RngOk) return RngErrorMemory;
  const auto bit = [&](int i) { return remainder[i >> 5] >> (i & 31) & 1; };
  const auto record = [&](int i) { return reinterpret_cast<StreamState*>(records.get() + i * pitch); };
  StreamState *power = record(terms), *sum = record(terms + 1);

  // term v = F^(window-1) x + sum of F^i x over the bits i of v: what a window gives whose highest bit is set.
  copy(record(0), stream, 0);
  for (int i = 1; i < window; ++i) step(record(0));
  copy(power, stream, 0);
  for (int first = 1; first < terms; first *= 2, step(power)) {
    for (int v = 0; v < first; ++v) {
      copy(record(first + v), record(v), 0);
      add(record(first + v), power, 0);
    }
  }

  bool begun = false;
  const auto advance = [&] {
    if (begun) step(sum);
  };
  for (int i = degree - 1; i >= 0; --i) {
    advance();
    if (!bit(i)) continue;
    const StreamState* term = stream;
    if (i >= window - 1) {
      int v = 0;
      for (int j = 1; j < window; ++j) {
        advance();
        v = 2 * v + int(bit(--i));
      }
      term = record(v);
    }
    (begun ? add : copy)(sum, term, 0);
    begun = true;
  }
  finish(stream, sum, phase);
  return RngOk;
}

}  // namespace

int32_t __kadPolyRem(uint64_t n, int64_t degree, int32_t nterms, const uint32_t* exponents, int32_t nwords,
                     uint32_t* out) {
  std::fill_n(out, nwords, 0);
  if (n < std::uint64_t(degree)) {
    out[n / 32] = 1u << n % 32;
    return RngOk;
  }
  const std::int64_t words = (degree / 64 + 2) / 2 * 2;
  Buffer<std::uint64_t> polynomial({words}), r({2, words + 1});
  if (!polynomial || !r) return RngErrorMemory;
  polynomial.clear();
  for (std::int32_t i = 0; i < nterms; ++i) polynomial[exponents[i] / 64] ^= std::uint64_t(1) << exponents[i] % 64;
  const AddMultiple add_multiple =
      __builtin_cpu_supports("pclmul") ? add_multiple_by_instruction : add_multiple_by_shifts;

  // The first bits of n give a power below the degree, each further one a square.
  int bits = 0;
  while (n >> bits >= std::uint64_t(degree)) ++bits;
  r.clear();
  r[std::int64_t((n >> bits) / 64)] = std::uint64_t(1) << (n >> bits) % 64;
  while (bits-- > 0) {
    for (std::int64_t i = words; i-- > 0;) {
      const std::uint64_t word = r[i];
      r[2 * i + 1] = square(std::uint32_t(word >> 32));
      r[2 * i] = square(std::uint32_t(word));
    }
    if (n >> bits & 1) {
      for (std::int64_t i = 2 * words; i-- > 1;) r[i] = r[i] << 1 | r[i - 1] >> 63;
      r[0] <<= 1;
    }
    // Coefficients from t^degree on, 64 at a time from the top, vanish when their multiple of the polynomial is added.
    const int shift = int(degree % 64);
    for (std::int64_t i = degree / 64; i >= 0; --i) {
      const std::uint64_t* top = &r[i + degree / 64];
      while (const std::uint64_t w = shift ? top[0] >> shift | top[1] << (64 - shift) : top[0]) {
        add_multiple(&r[i], w, polynomial.get(), words);
      }
    }
  }
  std::memcpy(out, r.get(), sizeof(std::uint32_t) * std::size_t(std::min<std::int64_t>(nwords, 2 * words)));
  return RngOk;
}

// Sums begin with a copy, so a state of zeros is never needed.
int32_t __kad_SkipAheadHorner(StreamState* stream, JumpZeroFn, JumpAddFn add, JumpCopyFn copy, JumpStepFn step,
                              JumpFinishFn finish, JumpPrepareFn prepare, uint64_t count, int32_t nwords,
                              int32_t degree, int32_t recordSize, int32_t nterms, const uint32_t* exponents) {
  return skip_ahead<1>(stream, add, copy, step, finish, prepare, count, nwords, degree, recordSize, nterms, exponents);
}
int32_t __kad_SkipAheadSWin(StreamState* stream, JumpZeroFn, JumpAddFn add, JumpCopyFn copy, JumpStepFn step,
                            JumpFinishFn finish, JumpPrepareFn prepare, uint64_t count, int32_t nwords, int32_t degree,
                            int32_t recordSize, int32_t nterms, const uint32_t* exponents) {
  return skip_ahead<8>(stream, add, copy, step, finish, prepare, count, nwords, degree, recordSize, nterms, exponents);
}
