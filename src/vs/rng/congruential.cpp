// MCG31M1, MCG59 and the Wichmann-Hill generators: x is multiplied by g at every step, in one modulus or in four. A
// number is made from x as it stands, then x goes on.
#include <array>
#include <cmath>

#include "vs/rng/generator.hpp"
#include "vs/rng/modular.hpp"

namespace {

using namespace qor::vs;

// x takes the place of number k, and from then on every n-th number comes.
template <class Ring, class T>
void take_turns(Ring ring, T& x, T& g, std::uint32_t k, std::int32_t n) {
  x = ring.times(x, power(ring, g, k));
  g = power(ring, g, std::uint64_t(std::int64_t(n)));
}

// Writes x, gx, ggx, ... and leaves x behind them. The numbers double in count until there are `stride` of them; then
// each is made from the one so many places before it, so neighbours don't wait for each other.
template <class Ring, class T, class Word>
void sequence(Ring ring, T& x, T g, Word* out, std::int32_t n) {
  constexpr std::int32_t stride = 32;
  T leap = g;  // to the power `known`
  out[0] = x;
  for (std::int32_t known = 1; known < std::min(n, stride); known *= 2, leap = ring.times(leap, leap)) {
    for (std::int32_t i = known; i < std::min(2 * known, n); ++i) out[i] = ring.times(out[i - known], leap);
  }
  for (std::int32_t i = stride; i < n; ++i) out[i] = ring.times(out[i - stride], leap);
  x = ring.times(out[n - 1], g);
}

// One x in one modulus.
template <class Ring, class T>
struct Multiplicative : Generator {
  T x, multiplier;

  static constexpr Ring ring = {};

  std::int32_t leapfrog(std::uint32_t k, std::int32_t n) {
    take_turns(ring, x, multiplier, k, n);
    return RngOk;
  }
  std::int32_t skip(std::uint64_t count) {
    x = ring.times(x, power(ring, multiplier, count));
    return RngOk;
  }
};

struct Mcg31m1State : Multiplicative<Mersenne31, std::uint32_t> {
  using Word = std::uint32_t;
  using Numbers = FromDouble<0x1.00000002p-31>;  // 1 / (2^31 - 1)

  std::int32_t seed(Seeds seeds) {
    x = seeds.empty() ? 1 : seeds[0] % ring.m;
    if (x == 0) x = 1;
    multiplier = 1132489760;
    return RngOk;
  }
  void generate(Word* out, std::int32_t n) { sequence(ring, x, multiplier, out, n); }
  bool is_sound() const { return x > 0 && x < ring.m && multiplier > 0 && multiplier < ring.m; }
};

struct Mcg59State : Multiplicative<Binary59, std::uint64_t> {
  using Word = LooseWord;
  using Numbers = FromDouble<0x1p-59>;
  static constexpr Bits uniform_bits = Bits::top_of_59;

  std::int32_t seed(Seeds seeds) {
    x = seeds.empty() ? 1 : seeds[0];
    if (seeds.size() > 1) x |= std::uint64_t(seeds[1]) << 32;
    x &= ring.mask;
    if (x == 0) x = 1;
    multiplier = 302875106592253;  // 13^13
    return RngOk;
  }
  void generate(Word* out, std::int32_t n) { sequence(ring, x, multiplier, out, n); }
  bool is_sound() const { return x > 0 && x <= ring.mask && multiplier % 2 == 1 && multiplier <= ring.mask; }
};

struct WhMember {
  std::uint8_t multiplier[4];
  std::uint32_t modulus[4];
};
constexpr WhMember wh_members[] = {
#include "vs/rng/wichmann_hill_members.def"
};

// Products of two numbers below 2^24 are exact in double, and so are their remainders: a product is no multiple of the
// prime m, and so its rounded quotient by m has the right integral part.
struct ExactModulo {
  double m, reciprocal;
  double times(double a, double b) const { return a * b - std::int32_t(a * (b * reciprocal)) * m; }
};
constexpr auto wh_rings = [] {
  std::array<std::array<ExactModulo, 4>, std::size(wh_members)> rings = {};
  for (std::size_t i = 0; i < rings.size(); ++i) {
    for (int j = 0; j < 4; ++j) rings[i][j] = {double(wh_members[i].modulus[j]), 1.0 / wh_members[i].modulus[j]};
  }
  return rings;
}();

struct WhState : Generator {
  std::uint32_t x[4], multiplier[4];

  const WhMember& member() const { return wh_members[GeneratorPlace(BrngId).member]; }
  Modulo ring(int j) const { return {member().modulus[j]}; }

  std::int32_t seed(Seeds seeds) {
    for (std::size_t j = 0; j < 4; ++j) {
      x[j] = j < seeds.size() ? seeds[j] % member().modulus[j] : 1;
      if (x[j] == 0) x[j] = 1;
      multiplier[j] = member().multiplier[j];
    }
    return RngOk;
  }
  std::int32_t leapfrog(std::uint32_t k, std::int32_t n) {
    for (int j = 0; j < 4; ++j) take_turns(ring(j), x[j], multiplier[j], k, n);
    return RngOk;
  }
  std::int32_t skip(std::uint64_t count) {
    for (int j = 0; j < 4; ++j) x[j] = ring(j).times(x[j], power(ring(j), multiplier[j], count));
    return RngOk;
  }
  bool is_sound() const {
    for (int j = 0; j < 4; ++j) {
      if (x[j] == 0 || x[j] >= ring(j).m || multiplier[j] == 0 || multiplier[j] >= ring(j).m) return false;
    }
    return true;
  }

  // Calls use(part, first, count) with the next numbers of the four generators, part[j][i], a block at a time.
  template <class Use>
  void blocks(std::int32_t n, Use use) {
    constexpr std::int32_t most = 512, few = 16;
    const auto& rings = wh_rings[GeneratorPlace(BrngId).member];
    double part[4][most];
    in_blocks<most>(n, [&](std::int32_t first, std::int32_t count) {
      double next[4];
      std::copy_n(x, 4, next);
      if (count < few) {
        for (std::int32_t i = 0; i < count; ++i) {
          for (int j = 0; j < 4; ++j) {
            part[j][i] = next[j];
            next[j] = rings[j].times(next[j], multiplier[j]);
          }
        }
      } else {
        for (int j = 0; j < 4; ++j) sequence(rings[j], next[j], double(multiplier[j]), part[j], count);
      }
      for (int j = 0; j < 4; ++j) x[j] = std::uint32_t(next[j]);
      use(part, first, count);
    });
  }

  std::int32_t fill(std::int32_t n, std::uint32_t* r) {
    blocks(n, [=](const auto& part, std::int32_t first, std::int32_t count) {
      for (std::int32_t i = 0; i < count; ++i) {
        for (int j = 0; j < 4; ++j) r[4 * std::int64_t(first + i) + j] = std::uint32_t(part[j][i]);
      }
    });
    return RngOk;
  }

  // The fractional part of the sum of x[j] / m[j]. The order of the sum depends on the length of the call.
  template <class T>
  std::int32_t fill(std::int32_t n, T* r, T a, T b) {
    const double width = b - a, start = a;
    const auto& rings = wh_rings[GeneratorPlace(BrngId).member];
    blocks(n, [&](const auto& part, std::int32_t first, std::int32_t count) {
      for (std::int32_t i = 0; i < count; ++i) {
        const double t0 = part[0][i] * rings[0].reciprocal, t1 = part[1][i] * rings[1].reciprocal;
        const double t2 = part[2][i] * rings[2].reciprocal, t3 = part[3][i] * rings[3].reciprocal;
        const double sum = n < 8 ? t0 + t1 + t2 + t3 : (t0 + t1) + (t2 + t3);
        r[first + i] = T((sum - std::int32_t(sum)) * width + start);
      }
    });
    return RngOk;
  }
};

}  // namespace

QOR_DEFINE_GENERATOR(MCG31M1, Mcg31m1State)
QOR_DEFINE_GENERATOR(MCG59, Mcg59State)
QOR_DEFINE_GENERATOR(WH, WhState)
