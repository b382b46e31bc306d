// The characteristic polynomials modulo 2 of MT19937, whose step makes a word, and of SFMT19937, whose step makes 128
// bits: the exponents of their terms.
#include <bitset>
#include <vector>

#include "vm/tables/rule.hpp"
#include "vs/rng/sfmt.hpp"
#include "vs/rng/twister.hpp"

namespace {

constexpr std::size_t room = 20032;
using Polynomial = std::bitset<room>;

// The shortest linear recurrence of a sequence of bits, by Berlekamp and Massey: it is the characteristic one when
// every bit of the state has a say. The sequence is twice as long as the recurrence.
template <class NextBit>
void characteristic(const char* name, int degree, NextBit next_bit) {
  Polynomial recurrence = 1, before = 1, last_bits;  // sum of recurrence[i] bit(n - i) = 0
  std::size_t length = 0, since = 1;
  for (std::size_t n = 0; n < 2 * std::size_t(degree); ++n, ++since) {
    last_bits = last_bits << 1 | Polynomial(next_bit());
    if ((recurrence & last_bits).count() % 2 == 0) continue;
    const Polynomial old = recurrence;
    recurrence ^= before << since;
    if (2 * length <= n) {
      length = n + 1 - length;
      before = old;
      since = 0;
    }
  }
  std::vector<unsigned> exponents;
  for (std::size_t i = 0; i <= length; ++i) {
    if (recurrence[length - i]) exponents.push_back(unsigned(i));
  }
  table<unsigned>(name, int(exponents.size()), [&](int j) { return exponents[std::size_t(j)]; });
}

}  // namespace

int main() {
  alignas(16) static qor::vs::MT19937State twister;
  twister.seed_by_array({});
  characteristic("MT19937CharPoly", 19937, [] {
    std::uint32_t word;
    twister.take(&word, 1);
    return word & 1;
  });
  alignas(16) static qor::vs::SFMT19937State sfmt;
  twister.take(sfmt.words, sfmt.size);
  sfmt.index = sfmt.size;
  characteristic("SFMT19937CharPoly", 19968, [] {
    std::uint32_t words[4];
    sfmt.take(words, 4);
    return words[0] & 1;
  });
}
