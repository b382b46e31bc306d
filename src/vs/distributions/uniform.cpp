// Uniform numbers, integers and bits: straight from the stream's generator.
#include "vs/distributions/frame.hpp"

namespace qor::vs {
namespace {

// An n of 0 or less succeeds before the generator is looked up. Otherwise the generator's own
// status is returned as it is, since there is no run around the call.
template <class T>
std::int32_t draw(StreamState& stream, std::int32_t n, T* r, T a, T b) {
  if (n <= 0) return RngOk;
  const GeneratorPlace generator(stream.BrngId);
  if constexpr (sizeof(T) == 4)
    return generator->sBRng(&stream, n, r, a, b);
  else
    return generator->dBRng(&stream, n, r, a, b);
}

// A function of its own, so that other calls are a jump to the generator: for a single number that counts.
template <class T>
[[gnu::noinline]] std::int32_t draw_within_bounds(StreamState& stream, std::int32_t n, T* r, T a, T b) {
  const std::int32_t status = draw(stream, n, r, a, b);
  // After a failure r is left as it is. Other statuses, even if not 0, are kept and returned once
  // the numbers have been limited to a and b, both of which can occur.
  if (status < 0) return status;
  for (std::int32_t i = 0; i < n; ++i) {
    const T x = at_least(a, r[i]);
    r[i] = x > b ? b : x;
  }
  return status;
}

template <class T>
std::int32_t uniform(std::int32_t method, StreamState& stream, std::int32_t n, T* r, T a, T b) {
  return is_accurate(method) ? draw_within_bounds(stream, n, r, a, b) : draw(stream, n, r, a, b);
}

void uniform_integers(StreamState& stream, std::int32_t n, std::int32_t* r, std::int32_t a, std::int32_t b) {
  using Lanes = vm::Vec<double, 2>;
  // The 1.0 makes this a subtraction of doubles, which can't overflow for b = INT32_MIN. With a =
  // 0 and b = 6 last is 5, so a 6.0 from rounding becomes 5; if b is not above a, last is a.
  const double last = std::max<double>(a, b - 1.0);  // a number just below b can have been rounded to it
  const auto whole = [=](Lanes x) {
    // Rounding goes down, not towards 0: otherwise, in a range across 0, both -0.5 and 0.5 would
    // become 0 and give it a double share.
    return min(vm::round_to_integral<_MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC>(x), last);
  };
  double u[block];
  in_blocks(n, [&](std::int32_t first, std::int32_t count) {
    draw_uniform(stream, count, u, double(a), double(b));
    std::int32_t i = 0;
    for (; i + Lanes::lanes <= count; i += Lanes::lanes) store(u + i, whole(load<Lanes>(u + i)));
    for (; i < count; ++i) u[i] = whole(u[i]).v[0][0];
    for (i = 0; i < count; ++i) r[first + i] = std::int32_t(u[i]);
  });
}

// n random words of 32 bits.
std::int32_t uniform_bits(StreamState& stream, std::int64_t n, std::uint32_t* r) {
  // n has 64 bits because _kadiRngUniformBits64 asks for two words per number.
  const GeneratorPlace generator(stream.BrngId);
  const Bits bits = generator.facts().uniform_bits;
  if (bits == Bits::none) return RngErrorNoBits;
  return run([&] {
    if (bits == Bits::all) {
      // Blocks of 2^30 keep each count within 32 bits, and the words go straight into r.
      in_blocks<1 << 30>(
          n, [&](std::int64_t first, std::int32_t count) { check(generator->iBRng(&stream, count, r + first)); });
    } else {
      // Here iBRng fills 64 bits per number, so r can't take its output directly. Bits 27 to 58
      // are kept: 3 * 2^27 becomes 3.
      std::uint64_t words[block];
      in_blocks(n, [&](std::int64_t first, std::int32_t count) {
        check(generator->iBRng(&stream, count, reinterpret_cast<std::uint32_t*>(words)));
        for (std::int32_t i = 0; i < count; ++i) r[first + i] = std::uint32_t(words[i] >> 27);
      });
    }
  });
}

}  // namespace
}  // namespace qor::vs

using namespace qor::vs;
QOR_DISTRIBUTION(Uniform, uniform, 2)

extern "C" {

int32_t _kadiRngUniform(int32_t, StreamState* stream, int32_t n, int32_t* r, int32_t a, int32_t b) {
  return run([=] { uniform_integers(*stream, n, r, a, b); });
}

// The output is the generator's own, so the size of an element depends on it: r needs room for n
// words of 64 bits where iBRng writes those.
int32_t _kadiRngUniformBits(int32_t, StreamState* stream, int32_t n, void* r) {
  if (n <= 0) return RngOk;
  return GeneratorPlace(stream->BrngId)->iBRng(stream, n, static_cast<std::uint32_t*>(r));
}
// With n <= 0 even a generator without uniform bits gives RngOk.
int32_t _kadiRngUniformBits32(int32_t, StreamState* stream, int32_t n, uint32_t* r) {
  return n <= 0 ? RngOk : uniform_bits(*stream, n, r);
}
int32_t _kadiRngUniformBits64(int32_t, StreamState* stream, int32_t n, uint64_t* r) {
  // n is widened before it is doubled, as 2^30 numbers already need 2^31 words.
  return n <= 0 ? RngOk : uniform_bits(*stream, 2 * std::int64_t(n), reinterpret_cast<std::uint32_t*>(r));
}

}  // extern "C"
