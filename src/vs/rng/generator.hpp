// What the basic generators share. A generator is the record of its streams with functions on it:
//
//   struct Lcg : Generator {                         the head of the record, and behind it the state
//     std::uint32_t x;
//     std::int32_t seed(Seeds seeds);                from the caller's words
//     using Word = std::uint32_t;
//     void generate(Word* out, std::int32_t n);      the next n raw numbers
//     using Numbers = Fraction<0x1p-32>;             how raw numbers become numbers between a and b
//     bool is_sound() const;                         whether a loaded state is one that a stream can have
//   };
//   QOR_DEFINE_GENERATOR(LCG, Lcg)
//
// and, where it can: leapfrog(k, streams), skip(count), skip(long count). In place of generate and Numbers it may have
// fills of its own: fill(n, r, a, b) and fill(n, r). Where its facts differ from those of Generator, it states its own.
// Its row in random_generators.def makes it known.
#pragma once
#include <qor/random.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

#include "vs/rng/chunks.hpp"
#include "vs/rng/registry.hpp"

namespace qor::vs {

struct Generator : StreamState {
  static constexpr Bits uniform_bits = Bits::none;
  // Of the caller's: such a stream can't be made from seeds, copied or loaded.
  static constexpr bool holds_addresses = false;
  // RngOk, or why this processor can't run it.
  static std::int32_t support() { return RngOk; }
};

using Seeds = std::span<const std::uint32_t>;

// 64-bit words at addresses of 32-bit ones.
typedef std::uint64_t LooseWord __attribute__((aligned(4), may_alias));

// A count of any length, lowest word first.
struct LongCount {
  const LooseWord* word;
  std::int32_t length;
};

// The same number. Of 32-bit words the processor converts signed ones only.
inline double to_double(std::uint32_t word) { return double(std::int32_t(word ^ 0x80000000)) + 0x1p31; }
inline double to_double(auto word) { return double(word); }

// Numbers between a and b: word * scale + start, in the precision Work.
template <class T, class Work>
struct Line {
  Work scale, start;
  template <class Word>
  T operator()(Word word) const {
    if constexpr (sizeof(Work) == 8) return T(to_double(word) * scale + start);
    return T(Work(word) * scale + start);
  }
};

// How a word is read as a fraction of the way from a to b: as word * unit. Floats are computed as doubles and rounded
// once.
template <double unit>
struct Fraction {
  static auto read(auto word) { return word; }
  static Line<double, double> line(double a, double b) { return {(b - a) * unit, a}; }
  static Line<float, double> line(float a, float b) { return {(double(b) - double(a)) * unit, a}; }
};
// 32-bit words. Floats are computed as floats.
struct FloatFraction : Fraction<0x1p-32> {
  using Fraction::line;
  static Line<float, float> line(float a, float b) { return {(b - a) * 0x1p-32f, a}; }
};
// Of floats only the width b - a is computed as a float.
struct FloatWidthFraction : Fraction<0x1p-32> {
  using Fraction::line;
  static Line<float, double> line(float a, float b) { return {double(b - a) * 0x1p-32, a}; }
};
// Signed words, counted from the middle of a and b. Floats are computed as floats, but for the scale and the middle.
struct CentredFraction {
  static std::int32_t read(std::uint32_t word) { return std::int32_t(word); }
  static Line<double, double> line(double a, double b) { return {(b - a) * 0x1p-32, (a + b) * 0.5}; }
  static Line<float, float> line(float a, float b) {
    return {float((double(b) - double(a)) * 0x1p-32), float((double(a) + double(b)) * 0.5)};
  }
};

// Calls step(first, count) for n numbers in pieces of at most `most`, so that what is computed for them has room on the
// stack.
inline constexpr std::int32_t block = 1024;
template <std::int32_t most = block, class Count, class Step>
void in_blocks(Count n, Step step) {
  for (Count first = 0; first < n;) {
    const auto count = std::int32_t(std::min<Count>(n - first, most));
    step(first, count);
    first += count;
  }
}

// Turns the words of a source into numbers, block by block, so that words stay in the processor's nearest memory. The
// state ends as if one call had taken all words. A twister's shows whether its last call took more than it holds, so
// the last block is the longest, and only the first begins with words pending.
template <class Numbers, class Source, class T>
void convert(Source& source, std::int32_t n, T* r, T a, T b) {
  using Word = typename Source::Word;
  alignas(16) Word words[2 * block];
  const auto line = Numbers::line(a, b);
  while (n > 0) {
    std::int32_t count = n;
    if (n > 2 * block) {
      count = block;
      if constexpr (requires { source.pending(); }) count += source.pending();
    }
    source.generate(words, count);
    for (std::int32_t i = 0; i < count; ++i) r[i] = line(Numbers::read(words[i]));
    r += count;
    n -= count;
  }
}

template <class G, class T>
std::int32_t fill(StreamState* stream, std::int32_t n, T* r, T a, T b) {
  if (const std::int32_t status = G::support(); status != RngOk) return status;
  G& generator = static_cast<G&>(*stream);
  if constexpr (requires { generator.fill(n, r, a, b); }) {
    return generator.fill(n, r, a, b);
  } else {
    convert<typename G::Numbers>(generator, n, r, a, b);
    return RngOk;
  }
}

template <class G>
std::int32_t fill(StreamState* stream, std::int32_t n, std::uint32_t* r) {
  if (const std::int32_t status = G::support(); status != RngOk) return status;
  G& generator = static_cast<G&>(*stream);
  if constexpr (requires { generator.fill(n, r); }) {
    return generator.fill(n, r);
  } else {
    if (n > 0) generator.generate(reinterpret_cast<typename G::Word*>(r), n);
    return RngOk;
  }
}

template <class G>
std::int32_t init_stream(std::int32_t method, StreamState* stream, std::int32_t n, const std::uint32_t* params) {
  G& generator = static_cast<G&>(*stream);
  const auto* words = reinterpret_cast<const LooseWord*>(params);
  switch (method) {
    case BrngSeed:
      drop_numbers(*stream);
      return generator.seed({params, std::size_t(std::max(n, 0))});
    case BrngLeapfrog:
      if constexpr (requires { generator.leapfrog(*params, n); }) return generator.leapfrog(*params, n);
      return RngErrorLeapfrog;
    case BrngSkipAhead:
      if constexpr (requires { generator.skip(std::uint64_t(*words)); }) return generator.skip(std::uint64_t(*words));
      if constexpr (requires { generator.skip(std::uint64_t(*words), n); }) return generator.skip(*words, n);
      return RngErrorSkipAhead;
    case BrngLongSkipAhead:
      if constexpr (requires { generator.skip(LongCount{words, n}); }) return generator.skip(LongCount{words, n});
      return RngErrorLongSkipAhead;
    default:
      return RngErrorAction;
  }
}

#define QOR_GENERATOR(name, id, state, seeds, zero, word, bits, members) \
  inline constexpr std::size_t name##_state_size = state;                \
  extern const GeneratorFacts name##_facts;
#include <qor/random_generators.def>

}  // namespace qor::vs

#define QOR_DEFINE_GENERATOR(name, G)                                                                           \
  static_assert(sizeof(G) == qor::vs::name##_state_size && std::is_trivially_copyable_v<G>);                    \
  constinit const qor::vs::GeneratorFacts qor::vs::name##_facts = {                                             \
      G::uniform_bits, G::holds_addresses, G::support,                                                          \
      [](StreamState& stream) { return static_cast<G&>(stream).is_sound(); }};                                  \
  int32_t __kadBRng##name##InitStream(int32_t method, StreamState* stream, int32_t n, const uint32_t* params) { \
    return qor::vs::init_stream<G>(method, stream, n, params);                                                  \
  }                                                                                                             \
  int32_t __kadsBRng##name(StreamState* stream, int32_t n, float* r, float a, float b) {                        \
    return qor::vs::fill<G>(stream, n, r, a, b);                                                                \
  }                                                                                                             \
  int32_t __kaddBRng##name(StreamState* stream, int32_t n, double* r, double a, double b) {                     \
    return qor::vs::fill<G>(stream, n, r, a, b);                                                                \
  }                                                                                                             \
  int32_t __kadiBRng##name(StreamState* stream, int32_t n, uint32_t* r) { return qor::vs::fill<G>(stream, n, r); }
