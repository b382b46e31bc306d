// Powers of arrays that hold negative numbers or zeros.
//
// The power of a negative number is the scalar power's. Where a vector formula is so far from the middle between two
// numbers that both must round to the same one, the scalar power isn't called.
#pragma once
#include "vm/kernels/pow/formulas.hpp"
#include "vm/kernels/pow/scalar.hpp"

namespace qor::vm {

// The logarithm of |a|^b: to base 2 for doubles, to base e for floats.
template <int N>
QOR_INLINE Pair<Vec<double, N>> exponent(Vec<double, N> a, Vec<double, N> b) {
  return exponent_in_pairs(abs(a), b);
}
template <int N>
QOR_INLINE Vec<double, 2 * N> exponent(Vec<float, N> a, Vec<float, N> b) {
  return ln_by_estimate<true>(widen(abs(a))) * widen(b);
}

// |a|^b, which is the scalar power's where `same` holds, as long as the exponents are ordinary ones.
template <class T, int N>
struct PowerOfSize {
  Vec<T, N> value;
  Vec<IntegerOf<T>, N> same, ordinary;
};

template <Rules, int N>
QOR_INLINE PowerOfSize<double, N> power_of_size(Vec<double, N> b, Pair<Vec<double, N>> z) {
  const Unrounded<N> p(z);
  // What is added to `high` last differs by ten roundings at most, and by the errors of the logarithms.
  const auto difference = max(abs(p.rest) * 0x1.4p-50, 0x1p-62);
  const auto most = (p.rest + difference) + p.high, least = (p.rest - difference) + p.high;
  return {most * p.scale, most == least, ~(outside(abs(b), 0, 512) | outside(abs(z.high), 0, 1000))};
}

template <Rules rules, int N>
QOR_INLINE PowerOfSize<float, N> power_of_size(Vec<float, N> b, Vec<double, 2 * N> z) {
  // To 2^-37, as root (1 + x + x^2/2 + x^3/6) with the root 2^(n/128).
  constexpr double steps = 184.6649652337873, shifter = integer_shifter<double>;
  const auto shifted = z * steps + shifter, x = z - (shifted - shifter) * (1 / steps);
  const auto n = as<std::uint64_t>(shifted);
  const auto scale = as<double>(((n << 45) & 0xFFF0000000000000) + 0x3FF0000000000000);
  const auto root = gather(tables::pow_exp2, n & 127, 0) * scale;
  const auto power = (((x * (1 / 6.) + 0.5) * x + 1.0) * x) * root + root;
  // Pow computes with floats, Powx with doubles.
  constexpr double difference = rules == Rules::pow ? 0x1p-30 : 0x1p-37;
  const auto most = narrow(power * (1 + difference)), least = narrow(power * (1 - difference));
  return {most, most == least, ~(outside(abs(b), 0, 128) | outside(abs(narrow(z)), 0, 86))};
}

// Any a: the formula's results for positive ones. Returns the lanes that are left.
template <Rules rules, class Formula, class T, int N>
[[gnu::noinline, QOR_FLATTEN]] Vec<IntegerOf<T>, N> with_signs(const Vec<T, N>& a, const Vec<T, N>& b, Vec<T, N>& r) {
  using Mask = Vec<IntegerOf<T>, N>;
  const auto whole = [](auto x) { return round_to_integral<_MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC>(x) == x; };
  const Mask zero = a == T(0), positive = a > T(0), integer = whole(b), odd = integer & ~whole(b * T(0.5));
  const auto sign = sign_of(a) & as<T>(odd);
  r = sign;
  if (!any(~zero)) return ~(b > T(0));

  const auto z = exponent(a, b);
  const auto size = power_of_size<rules>(b, z);
  const Mask left = positive | not_normal(a) | ~(size.ordinary & integer);
  auto power = size.value;
  if (unsigned other = lane_bits(~(size.same | left))) {
    const auto sizes = abs(a), exponents = b;  // copies whose lanes can be picked
    auto powers = power;
    for (; other; other &= other - 1) {
      const int l = __builtin_ctz(other);
      detail::set(powers, l, scalar_power<rules>(detail::get(sizes, l), detail::get(exponents, l)));
    }
    power = powers;
  }
  r |= zero_where(zero, power);
  Mask unusual = select(zero, ~(b > T(0)), left);
  if (any(positive)) {
    Vec<T, N> of_positive;
    if constexpr (requires { Formula::value(a, b, z, r); })
      unusual = select(positive, Formula::value(a, b, z, of_positive), unusual);
    else
      unusual = select(positive, Formula::value(a, b, of_positive), unusual);
    r = select(positive, of_positive, r);
  }
  return unusual;
}

}  // namespace qor::vm
