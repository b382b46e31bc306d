// Uniform numbers, integers and bits: straight from the stream's generator.
#include <cmath>

#include "vs/distributions/frame.hpp"
#include "vs/rng/registry.hpp"

namespace qor::vs {
namespace {

template <class T>
std::int32_t uniform(std::int32_t method, StreamState& stream, std::int32_t n, T* r, T a, T b) {
  if (n <= 0) return RngOk;
  const GeneratorPlace generator(stream.BrngId);
  std::int32_t status;
  if constexpr (sizeof(T) == 4)
    status = generator->sBRng(&stream, n, r, a, b);
  else
    status = generator->dBRng(&stream, n, r, a, b);
  if (status >= 0 && is_accurate(method)) {
    for (std::int32_t i = 0; i < n; ++i) {
      const T x = at_least(a, r[i]);
      r[i] = x > b ? b : x;
    }
  }
  return status;
}

// What a generator's words are good for.
enum class Bits { unfit, all, top_of_59 };
Bits bits_of(const BrngProperties& generator) {
  if (generator.iBRng == __kadiBRngMCG59) return Bits::top_of_59;
  for (const auto fill : {__kadiBRngMT19937, __kadiBRngMT2203, __kadiBRngSFMT19937, __kadiBRngTRNG, __kadiBRngARS5,
                          __kadiBRngPHILOX4X32X10}) {
    if (generator.iBRng == fill) return Bits::all;
  }
  return Bits::unfit;
}

// n random words of 32 bits.
std::int32_t uniform_bits(StreamState& stream, std::int64_t n, std::uint32_t* r) {
  const GeneratorPlace generator(stream.BrngId);
  const Bits bits = bits_of(*generator);
  if (bits == Bits::unfit) return RngErrorNoBits;
  constexpr std::int64_t most = 1 << 30, block = 2048;
  return run([&] {
    while (n > 0) {
      std::int64_t count;
      if (bits == Bits::all) {
        count = std::min(n, most);
        check(generator->iBRng(&stream, std::int32_t(count), r));
      } else {
        std::uint64_t words[block];
        count = std::min(n, block);
        check(generator->iBRng(&stream, std::int32_t(count), reinterpret_cast<std::uint32_t*>(words)));
        for (std::int64_t i = 0; i < count; ++i) r[i] = std::uint32_t(words[i] >> 27);
      }
      r += count;
      n -= count;
    }
  });
}

}  // namespace
}  // namespace qor::vs

using namespace qor::vs;
QOR_DISTRIBUTION(Uniform, uniform, 2)

extern "C" {

int32_t _kadiRngUniform(int32_t, StreamState* stream, int32_t n, int32_t* r, int32_t a, int32_t b) {
  return run([=] {
    double u[block];
    in_blocks(n, [&](std::int32_t first, std::int32_t count) {
      draw_uniform(*stream, count, u, double(a), double(b));
      for (std::int32_t i = 0; i < count; ++i) r[first + i] = std::int32_t(std::floor(u[i]));
    });
  });
}

int32_t _kadiRngUniformBits(int32_t, StreamState* stream, int32_t n, void* r) {
  if (n <= 0) return RngOk;
  return GeneratorPlace(stream->BrngId)->iBRng(stream, n, static_cast<std::uint32_t*>(r));
}
int32_t _kadiRngUniformBits32(int32_t, StreamState* stream, int32_t n, uint32_t* r) {
  return n <= 0 ? RngOk : uniform_bits(*stream, n, r);
}
int32_t _kadiRngUniformBits64(int32_t, StreamState* stream, int32_t n, uint64_t* r) {
  return n <= 0 ? RngOk : uniform_bits(*stream, 2 * std::int64_t(n), reinterpret_cast<std::uint32_t*>(r));
}

}  // extern "C"
