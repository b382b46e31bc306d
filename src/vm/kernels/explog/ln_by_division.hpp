// Where the logarithm of doubles must be the same on every processor, since random numbers are made by it: the integer
// R near 1024/m comes from a division, and not from the processor's estimate as in log.hpp.
#pragma once
#include "vm/kernels/explog/log.hpp"

namespace qor::vm {

// For x = 2^e m > 0. The upper words of two registers, which have 20 digits of m, share one division.
template <int N>
class Divided {
 public:
  Vec<double, N> r;               // R, from 512 to 1024
  Vec<std::uint32_t, N / 2> row;  // R - 512

  QOR_INLINE explicit Divided(Vec<double, N> x) : top_(upper_words(x)) {
    constexpr float shifter = integer_shifter<float>;
    const auto m = as<float>((top_ << 3 & 0x007FFFFF) | 0x3F800000), shifted = 1024.0f / m + shifter;
    r = widen(shifted - shifter);
    row = as<std::uint32_t>(shifted) - (std::bit_cast<std::uint32_t>(shifter) + 512);
  }

  // e + 1023
  QOR_INLINE Vec<double, N> exponent_field() const { return to_double(top_ >> 20); }
  // e, or e + 1 where R is up to 724, as tables::ln_folded has it.
  QOR_INLINE Vec<double, N> folded_exponent() const {
    constexpr std::int32_t digits = 0x69D3E;  // of the least m with such an R
    constexpr auto exact = [](int m) { return 1024 / (1 + m * 0x1p-20); };
    static_assert(exact(digits - 1) > 724.5 && exact(digits) < 724.5);
    return to_double((top_ - (0x3FE00000 + digits)) >> 20);
  }

 private:
  Vec<std::int32_t, N / 2> top_;
};

// f(x) for a formula that takes an even number of registers.
template <int N, class F>
QOR_INLINE Vec<double, N> in_pairs(Vec<double, N> x, F f) {
  if constexpr (N % 2 == 0) {
    return f(x);
  } else {
    Vec<double, N + 1> more;
    repeat<N + 1>([&](auto i) { more.v[i] = x.v[i < N ? i : N - 1]; });
    const auto all = f(more);
    Vec<double, N> r;
    repeat<N>([&](auto i) { r.v[i] = all.v[i]; });
    return r;
  }
}

// ln x without low parts, for a formula that gives ln(1 + u).
template <int N, class F>
QOR_INLINE Vec<double, N> ln_by_division(Vec<double, N> x, F ln_one_plus) {
  return in_pairs(x, [=](auto x) QOR_INLINE_LAMBDA {
    const Divided d(x);
    const auto u = significand(x, 0x1p-10) * d.r - 1.0;
    return (ln_one_plus(u) + gather(tables::ln_folded, d.row)) + d.folded_exponent() * 0.6931471805599453;
  });
}

}  // namespace qor::vm
