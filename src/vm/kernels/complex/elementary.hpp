// The kernel of the complex elementary functions. It serves all levels: each part of a result is rounded once, from
// more bits than the result has.
#pragma once
#include "vm/frame/kernel.hpp"
#include "vm/kernels/complex/exact.hpp"
#include "vm/kernels/complex/functions.hpp"

namespace qor::vm {

// The formulas compute with doubles for complex floats, and with more for complex doubles: in vectors and alone.
template <class T, class V>
using Wide = std::conditional_t<sizeof(T) == 4, V, Pair<V>>;
template <class T>
using WideNumber = std::conditional_t<sizeof(T) == 4, double, long double>;

// Parts that the formulas take for no function: in sums of two doubles, the low parts of squares would get lost.
template <class T, int N>
QOR_INLINE auto beyond(Vec<T, N> part) {
  if constexpr (sizeof(T) == 4)
    return widen(not_finite(part));
  else
    return outside(abs(part), 0x1p-240, 0x1p240) & (part != 0.0);
}
// Lanes that a formula doesn't take compute with 2, so that they raise no flags.
template <class M, class V>
QOR_INLINE V ordinary(M unusual, V part) {
  return select(unusual, V(2.0), part);
}

// Rounds a result into r. Returns the mask of lanes that are left to `lane`: the `unusual`, and results not finite.
template <class R, class M>
QOR_INLINE auto round_into(auto& r, const complex::Parts<R>& result, M unusual) {
  if constexpr (is_pair<R>) {
    r.re = rounded(result.re);
    r.im = rounded(result.im);
    return unusual | not_finite(r);
  } else {
    r.re = narrow(result.re);
    r.im = narrow(result.im);
    return narrow_mask(unusual) | not_finite(r);
  }
}

template <class T, class R>
std::complex<T> round_one(const complex::Parts<R>& result) {
  const std::complex<T> r(T(result.re), T(result.im));
  if constexpr (sizeof(T) == 8) return {treated(r.real()), treated(r.imag())};
  return r;
}

// An overflow counts if no part of the arguments was zero, infinite or no number.
template <class T, class... Arguments>
int status_of(std::complex<T> r, Arguments... arguments) {
  return is_infinite(r) && ((is_finite(arguments) && !has_zero(arguments)) && ...) ? ZEM_OVERFLOW : ZEM_OK;
}

// The sums of two doubles need rounding to nearest whatever the caller has. His treatment of subnormal numbers is kept
// for floats alone.
template <class T>
constexpr Sse exact_sums = sizeof(T) == 4 ? Sse::nearest : Sse::plain;

// What functions of complex doubles claim for either part of a result. The largest errors arise beside zeros of the
// cosine, by whose square tangents divide.
template <class F>
inline constexpr Claim claim_for_doubles{0.53f, {-0x1.fe9fc33ec643p-10, 0x1.34a274bdfbbbbp-17}};
inline constexpr double beside_zero = 46066.743875913933;
template <>
inline constexpr Claim claim_for_doubles<complex::Exp>{0.76f, {0x1.2ec2543e5ab56p0, beside_zero}};
template <>
inline constexpr Claim claim_for_doubles<complex::Cosh>{0.76f, {0x1.da0d66067f38cp0, beside_zero}};
template <>
inline constexpr Claim claim_for_doubles<complex::Sinh>{0.76f, {0x1.9d9f7f60440dp-3, beside_zero}};
template <>
inline constexpr Claim claim_for_doubles<complex::Tanh>{0.98f, {0x1.7f7925a72c79ap-85, beside_zero}};
template <>
inline constexpr Claim claim_for_doubles<complex::Cos>{0.76f, {beside_zero, 0x1.da0d66067f38cp0}};
template <>
inline constexpr Claim claim_for_doubles<complex::Sin>{0.76f, {beside_zero, 0x1.9d9f7f60440dp-3}};
template <>
inline constexpr Claim claim_for_doubles<complex::Tan>{0.98f, {beside_zero, 0x1.7f7925a72c79ap-85}};

// A function F of complex/functions.hpp; it is reported if it says so.
template <class T, class F, Sse sse = exact_sums<T>>
struct Elementary {
  using In = std::complex<T>;
  using Out = In;
  static constexpr float ulp = sizeof(T) == 4 ? 0.501f : claim_for_doubles<F>.ulp;
  static constexpr auto& worst = claim_for_doubles<F>.at;
  static constexpr Environment environment = {X87::extended_precision, sse};
  static constexpr bool has_far = sizeof(T) == 8 && complex::has_far<F>;
  static constexpr int wide_registers = 2;

  QOR_INLINE static auto vector(auto a, auto& r) {
    const auto x = as_doubles(a.re), y = as_doubles(a.im);
    using R = Wide<T, std::remove_const_t<decltype(x)>>;
    const auto left = F::outside(x, y) | beyond(a.re) | beyond(a.im);
    return round_into(r, F::template of<R>(ordinary(left, x), ordinary(left, y)), left);
  }
  static auto unusual(auto a) requires has_far { return F::outside(a.re, a.im); }

  // Large parts. A result that is too near to the middle between two numbers becomes NaN, since `lane` computes with
  // other errors.
  template <class V>
  static auto wide(auto flagged, V a, V& r) requires has_far {
    using Part = decltype(a.re);
    constexpr double error = 0x1p-6;  // of either formula, beside half a unit in the last place
    const auto tiny = [](Part part) { return (abs(part) < 0x1p-240) & (part != 0.0); };
    const auto unusual = not_finite(a.re) | not_finite(a.im) | tiny(a.re) | tiny(a.im);
    const auto result =
        F::template of<Pair<Part>, complex::Range::far>(ordinary(unusual, a.re), ordinary(unusual, a.im));
    const auto round = [&](const Pair<Part>& part, Part before) {
      const Part sum = rounded(part) * result.growth, more = (part.high + part.low * (1 + error)) * result.growth,
                 less = (part.high + part.low * (1 - error)) * result.growth;
      const auto unsure = ~(more == less) | unusual;
      const auto subnormal = (abs(ordinary(unsure, sum)) < std::numeric_limits<double>::min()) & (sum != 0.0);
      return select(flagged, select(unsure | subnormal, Part(std::numeric_limits<double>::quiet_NaN()), sum), before);
    };
    r.re = round(result.re, r.re);
    r.im = round(result.im, r.im);
    return flagged & not_finite(r);
  }

  static auto lane(In a, Out& r) {
    using R = WideNumber<T>;
    if (!has_far || has_nan(r)) r = round_one<T>(F::one(R(treated(a.real())), R(treated(a.imag()))));
    if constexpr (requires { F::reports; }) return status_of(r, a);
  }
};

}  // namespace qor::vm

// Defines the kernels of function F for both types. The strided ones stand for themselves.
#define ELEMENTARY(F)                            \
  struct c##F : Elementary<float, complex::F> {  \
    static constexpr bool always_strided = true; \
  };                                             \
  struct z##F : Elementary<double, complex::F> { \
    static constexpr bool always_strided = true; \
  };                                             \
  QOR_UNARY(c##F, la_ha_ep, c##F)                \
  QOR_UNARY(z##F, la_ha_ep, z##F)
