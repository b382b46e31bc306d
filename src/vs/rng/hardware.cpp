// The processor's source of true random numbers, and tests of its instructions.
#include <immintrin.h>

#include "platform/core_library.hpp"
#include "vs/rng/generator.hpp"

namespace {

using namespace qor::vs;

// The source can run dry; then it is asked again, so many times.
[[gnu::target("rdrnd")]] bool draw(std::uint64_t& word, std::uint32_t attempts) {
  // A local of the type that the intrinsic takes a pointer to; `word` is written only after a
  // successful draw, so a failure leaves it as it was.
  unsigned long long drawn;
  // The count is tested before it falls, so `attempts` of 3 gives up to three draws, and 0 gives
  // false without a draw.
  while (attempts-- > 0) {
    if (_rdrand64_step(&drawn)) {
      word = drawn;
      return true;
    }
  }
  return false;
}
[[gnu::target("rdrnd")]] bool draw(std::uint32_t& word, std::uint32_t attempts) {
  while (attempts-- > 0) {
    if (_rdrand32_step(&word)) return true;
  }
  return false;
}

struct TrngState : Generator {
  std::uint32_t reserved, attempts;

  static constexpr Bits uniform_bits = Bits::all;
  // `draw` is compiled for RDRAND whatever the build's target is, so it may run only where this
  // gives RngOk; elsewhere the instruction is illegal.
  static std::int32_t support() { return __builtin_cpu_supports("rdrnd") ? RngOk : RngErrorNoHardware; }

  std::int32_t seed(Seeds seeds) {
    reserved = 0;
    // A second seed word of 0 counts as missing: {7} and {7, 0} both give 10 attempts, {7, 3}
    // gives 3.
    attempts = seeds.size() > 1 && seeds[1] != 0 ? seeds[1] : 10;
    return RngOk;
  }

  std::int32_t fill(std::int32_t n, std::uint32_t* r) const {
    return words(n, [=](std::int32_t i, std::uint32_t word) { r[i] = word; });
  }
  std::int32_t fill(std::int32_t n, float* r, float a, float b) const {
    const auto line = FloatFraction::line(a, b);
    return words(n, [=](std::int32_t i, std::uint32_t word) { r[i] = line(word); });
  }
  std::int32_t fill(std::int32_t n, double* r, double a, double b) const {
    const auto line = Fraction<0x1p-64>::line(a, b);
    for (std::int32_t i = 0; i < n; ++i) {
      std::uint64_t word;
      // A failure ends the call at once; the numbers before i have already been written.
      if (!draw(word, attempts)) return RngErrorHardwareFailed;
      r[i] = line(word);
    }
    return RngOk;
  }

  bool is_sound() const { return true; }

 private:
  // Words of 32 bits are drawn in pairs.
  template <class Use>
  std::int32_t words(std::int32_t n, Use use) const {
    std::int32_t i = 0;
    // The low half goes first. For n = 5 the pairs fill places 0 to 3, and place 4 takes a single
    // draw of 32 bits below.
    for (; i + 1 < n; i += 2) {
      std::uint64_t pair;
      if (!draw(pair, attempts)) return RngErrorHardwareFailed;
      use(i, std::uint32_t(pair));
      use(i + 1, std::uint32_t(pair >> 32));
    }
    std::uint32_t last;
    if (i < n) {
      if (!draw(last, attempts)) return RngErrorHardwareFailed;
      use(i, last);
    }
    return RngOk;
  }
};

}  // namespace

QOR_DEFINE_GENERATOR(TRNG, TrngState)

int32_t __kadCPUisAES() { return __builtin_cpu_supports("aes") != 0; }
int32_t __kadCPUisRDRAND() { return TrngState::support() == RngOk; }
int32_t __kadCPUisVAES() { return qor::core().qor_serv_cpuisjqo(); }
