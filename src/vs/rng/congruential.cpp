// MCG31M1, MCG59 and the Wichmann-Hill generators: x is multiplied by g at every step, in one modulus or in four. A
// number is made from x as it stands, then x goes on.
#include <cmath>

#include "vm/frame/lanes.hpp"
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
  using Numbers = Fraction<0x1.00000002p-31>;  // 1 / (2^31 - 1)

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
  using Numbers = Fraction<0x1p-59>;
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
  // The state may have been copied from another member, whose moduli differ.
  bool is_sound() const {
    for (int j = 0; j < 4; ++j) {
      for (std::uint32_t word : {x[j], multiplier[j]}) {
        if (word >= 1 << 24 || word % ring(j).m == 0) return false;
      }
    }
    return true;
  }

  // Calls use(i, x, 1/m) with the next numbers of the four generators, and one over their moduli, in vectors.
  template <class Use>
  void numbers(std::int32_t n, Use use) {
    const Four m = four(member().modulus), reciprocal = Four(1) / m;
    // Products of two numbers below 2^24 are exact in double, and so are their remainders: a product is no multiple of
    // the prime m, and so its rounded quotient by m has the right integral part.
    const auto times = [=](Four a, Four b) { return a * b - truncated(a * (b * reciprocal)) * m; };
    // Two at a time, each made from the one two places before it.
    Four now = four(x), next = times(now, four(multiplier));
    const Four leap = times(four(multiplier), four(multiplier));
    std::int32_t i = 0;
    for (; i + 1 < n; i += 2) {
      use(i, now, reciprocal);
      use(i + 1, next, reciprocal);
      now = times(now, leap);
      next = times(next, leap);
    }
    if (i < n) {
      use(i, now, reciprocal);
      now = next;
    }
    write(now, x);
  }

  std::int32_t fill(std::int32_t n, std::uint32_t* r) {
    numbers(n, [=](std::int32_t i, Four part, Four) { write(part, r + 4 * std::int64_t(i)); });
    return RngOk;
  }

  // The fractional part of the sum of x[j] / m[j]. The order of the sum depends on the length of the call.
  template <class T>
  std::int32_t fill(std::int32_t n, T* r, T a, T b) {
    const double width = b - a, start = a;
    const auto fill = [&](auto sum_of) {
      numbers(n, [=](std::int32_t i, Four part, Four reciprocal) {
        const Four t = part * reciprocal;
        const double sum = sum_of(t.v[0][0], t.v[0][1], t.v[1][0], t.v[1][1]);
        r[i] = T((sum - std::trunc(sum)) * width + start);
      });
    };
    if (n < 8)
      fill([](double t0, double t1, double t2, double t3) { return t0 + t1 + t2 + t3; });
    else
      fill([](double t0, double t1, double t2, double t3) { return (t0 + t1) + (t2 + t3); });
    return RngOk;
  }

 private:
  // A lane for each of the four.
  using Four = qor::vm::Vec<double, 2>;
  static Four four(const std::uint32_t* a) {
    return Four(Four::Register{double(a[0]), double(a[1])}, Four::Register{double(a[2]), double(a[3])});
  }
  static Four truncated(Four a) { return qor::vm::round_to_integral<_MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC>(a); }
  static void write(Four a, std::uint32_t* r) {
    const __m128i low = _mm_cvttpd_epi32(a.v[0]), high = _mm_cvttpd_epi32(a.v[1]);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(r), _mm_unpacklo_epi64(low, high));
  }
};

}  // namespace

QOR_DEFINE_GENERATOR(MCG31M1, Mcg31m1State)
QOR_DEFINE_GENERATOR(MCG59, Mcg59State)
QOR_DEFINE_GENERATOR(WH, WhState)
