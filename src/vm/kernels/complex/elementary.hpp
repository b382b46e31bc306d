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

template <int N>
QOR_INLINE Vec<double, 2 * N> as_doubles(Vec<float, N> part) {
  return widen(part);
}
template <int N>
QOR_INLINE Vec<double, N> as_doubles(Vec<double, N> part) {
  return part;
}

// Parts that the formulas take for no function: in sums of two doubles, the low parts of squares would get lost.
template <class T, int N>
QOR_INLINE auto beyond(Vec<T, N> part) {
  if constexpr (sizeof(T) == 4)
    return not_finite(part);
  else
    return outside(abs(part), 0x1p-240, 0x1p240) & (part != 0.0);
}

// Rounds a result into r. Returns the mask of lanes that are left to `lane`: those `outside`, and results not finite.
template <class R, class M>
QOR_INLINE auto round_into(auto& r, const complex::Parts<R>& result, M outside) {
  if constexpr (is_pair<R>) {
    r.re = rounded(result.re);
    r.im = rounded(result.im);
    return outside | not_finite(r.re) | not_finite(r.im);
  } else {
    r.re = narrow(result.re);
    r.im = narrow(result.im);
    return narrow_mask(outside) | not_finite(r.re) | not_finite(r.im);
  }
}

// Rounds one result into r, and returns its status: an overflow counts if no part of the arguments was zero, infinite
// or no number.
template <class T, class R, class... Arguments>
int round_one(std::complex<T>& r, const complex::Parts<R>& result, Arguments... arguments) {
  r = {T(result.re), T(result.im)};
  if constexpr (sizeof(T) == 8) r = {treated(r.real()), treated(r.imag())};
  const bool ordinary = ((is_finite(arguments) && !has_zero(arguments)) && ...);
  return ordinary && is_infinite(r) ? ZEM_OVERFLOW : ZEM_OK;
}

// The sums of two doubles need rounding to nearest whatever the caller has. His treatment of subnormal numbers is kept
// for floats alone.
template <class T>
constexpr Sse exact_sums = sizeof(T) == 4 ? Sse::nearest : Sse::plain;

// A function F of complex/functions.hpp; it is reported if it says so.
template <class T, class F, Sse sse = exact_sums<T>>
struct Elementary {
  using In = std::complex<T>;
  using Out = In;
  static constexpr Environment environment = {X87::extended_precision, sse};
  static constexpr float ulp = 0.51f;  // of either part

  QOR_INLINE static auto vector(auto a, auto& r) {
    const auto x = as_doubles(a.re), y = as_doubles(a.im);
    using R = Wide<T, std::remove_const_t<decltype(x)>>;
    return round_into(r, F::template of<R>(x, y), F::outside(x, y)) | beyond(a.re) | beyond(a.im);
  }
  static auto lane(In a, Out& r) {
    using R = WideNumber<T>;
    const int status = round_one(r, F::one(R(treated(a.real())), R(treated(a.imag()))), a);
    if constexpr (requires { F::reports; }) return status;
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
