// Ceil, Floor, Trunc, Rint, NearbyInt, Round, Frac and Modf. All results are exact and nothing can fail.
#include <cmath>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/basic/no_number.hpp"

namespace qor::vm {
namespace {

// By the processor's rounding instruction. Rint and NearbyInt round as the environment does, always to nearest even.
template <class T, int control>
struct RoundTo : Kernel<T> {
  QOR_INLINE static void vector(auto x, auto& r) { r = round_to_integral<control>(x); }
};
template <class T>
using Ceil = RoundTo<T, _MM_FROUND_TO_POS_INF>;
template <class T>
using Floor = RoundTo<T, _MM_FROUND_TO_NEG_INF>;
template <class T>
using Trunc = RoundTo<T, _MM_FROUND_TO_ZERO>;
template <class T>
using Rint = RoundTo<T, _MM_FROUND_CUR_DIRECTION>;
template <class T>
using NearbyInt = RoundTo<T, _MM_FROUND_CUR_DIRECTION | _MM_FROUND_NO_EXC>;

// To the nearest integer, halves away from zero.
template <class T, int exceptions = 0>
struct Round : Kernel<T, 2> {
  QOR_INLINE static void vector(auto x, auto& r) {
    // From 2^23 or 2^52 on every number is an integer; x + 0 makes a NaN quiet.
    constexpr T integral_from = sizeof(T) == 4 ? T(0x1p23) : T(0x1p52);
    const auto large = outside(abs(x), 0, integral_from);
    const auto size = select(large, decltype(x)(T(0)), abs(x));
    const auto whole = round_to_integral<_MM_FROUND_TO_ZERO | exceptions>(size);
    const auto up = select(size - whole >= T(0.5), decltype(x)(T(1)), T(0));
    r = select(large, x + T(0), (whole + up) | sign_of(x));
  }
};
struct RoundFloat : Round<float, _MM_FROUND_NO_EXC> {
  static constexpr Environment environment = callers_environment;
};

// x - trunc(x) with the sign of x, also when it is zero.
template <int N, class T>
Vec<T, N> fraction(Vec<T, N> x, Vec<T, N> whole) {
  return (x - whole) | sign_of(x);
}
template <class T>
T fraction_of_special(T x) {
  return std::isnan(x) ? x + x : std::copysign(T(0), x);
}

template <class T>
struct Frac : Kernel<T> {
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = fraction(x, round_to_integral<_MM_FROUND_TO_ZERO>(x));
    return no_number(r);  // that of an infinity is none either
  }
  static void lane(T x, T& r) { r = fraction_of_special(x); }
};

template <class T>
struct Modf : Kernel<T> {
  QOR_INLINE static auto vector(auto x, auto& whole, auto& part) {
    whole = round_to_integral<_MM_FROUND_TO_ZERO>(x);
    part = fraction(x, whole);
    return no_number(part);
  }
  static void lane(T x, T& whole, T& part) {
    whole = x + x;
    part = fraction_of_special(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
#define BOTH_PRECISIONS(F)            \
  QOR_UNARY(s##F, la_ha_ep, F<float>) \
  QOR_UNARY(d##F, la_ha_ep, F<double>)
BOTH_PRECISIONS(Ceil)
BOTH_PRECISIONS(Floor)
BOTH_PRECISIONS(Trunc)
BOTH_PRECISIONS(Rint)
BOTH_PRECISIONS(NearbyInt)
BOTH_PRECISIONS(Frac)
QOR_UNARY_UNIT(sRound, la_ha_ep, RoundFloat)
QOR_UNARY_STRIDED(sRound, la_ha_ep, Round<float>)
QOR_UNARY(dRound, la_ha_ep, Round<double>)
QOR_TWO_RESULTS(sModf, la_ha_ep, Modf<float>)
QOR_TWO_RESULTS(dModf, la_ha_ep, Modf<double>)
