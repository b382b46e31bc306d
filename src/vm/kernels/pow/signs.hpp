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
QOR_INLINE Chord<2 * N> exponent(Vec<float, N> a, Vec<float, N> b) {
  return Chord<2 * N>(ln_by_estimate(abs(a)) * widen(b));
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
QOR_INLINE PowerOfSize<float, N> power_of_size(Vec<float, N> b, const Chord<2 * N>& chord) {
  const auto power = chord.precise();
  // Pow computes with floats and errs by seven roundings, Powx with doubles.
  constexpr double difference = rules == Rules::pow ? 0x1.Cp-31 : 0x1p-32;
  const auto most = narrow(power * (1 + difference)), least = narrow(power * (1 - difference));
  return {most, most == least, ~(outside(abs(b), 0, 128) | narrow_mask(outside(abs(chord.z), 0, 86)))};
}

// Any a, with the formula's results for positive ones. Returns the lanes that are left.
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
  Mask left = not_normal(a) | ~(size.ordinary & integer);
  r |= size.value;
  for (unsigned other = lane_bits(~(size.same | left | positive)); other; other &= other - 1) {
    const int l = __builtin_ctz(other);
    const T exact = scalar_power<rules>(std::abs(detail::get(a, l)), detail::get(b, l));
    detail::set(r, l, std::copysign(exact, detail::get(r, l)));
  }
  if (any(zero)) {
    r = select(zero, sign, r);
    left = select(zero, ~(b > T(0)), left);
  }
  if (any(positive)) {
    Vec<T, N> of_positive;
    if constexpr (requires { Formula::value(a, b, z, r); })
      left = select(positive, Formula::value(a, b, z, of_positive), left);
    else
      left = select(positive, Formula::value(a, b, of_positive), left);
    r = select(positive, of_positive, r);
  }
  return left;
}

// A formula for positive bases, and what Pow and Powx do with others.
template <Rules rules, class Formula>
struct AnySign : Formula {
  using T = typename Formula::In;
  static constexpr int wide_registers = Formula::registers;

  // One base that isn't positive sends all lanes to `wide`, which computes both kinds.
  QOR_INLINE static auto unusual(const auto& a, const auto&) {
    return Vec<IntegerOf<T>, a.registers>(any(a <= T(0)) ? -1 : 0);
  }
  QOR_INLINE static auto wide(const auto& flagged, const auto& a, const auto& b, auto& r) {
    return any(a <= T(0)) ? with_signs<rules, Formula>(a, b, r) : flagged;
  }
};

}  // namespace qor::vm
