// Sine and cosine of half turns. With n the whole number nearest to x, and rest = x - n, which is exact,
//   sin(pi x) = (-1)^n sin(pi rest),   cos(pi x) = (-1)^n sin(pi (1/2 - |rest|)).
// Every argument takes this way, infinities and NaNs too.
#pragma once
#include "vm/kernels/trig/units.hpp"

namespace qor::vm {

// The sign of (-1)^n.
template <int N>
QOR_INLINE Vec<float, N> sign_of_power(Vec<float, N> n) {
  return as<float>(to_int(n) << 31);
}
template <int N>
QOR_INLINE Vec<double, N> sign_of_power(Vec<double, N> n) {
  const auto half = n * 0.5;
  return sign_of(as<double>(round_to_integral<_MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC>(half) < half));
}

template <class V>
struct NearestWhole {
  V rest, sign;

  QOR_INLINE explicit NearestWhole(V x) {
    const V n = nearest_whole(x);
    rest = x - n;
    sign = sign_of_power(n);
  }
  // From sin(pi rest) the sine of x, whose sign a zero has.
  QOR_INLINE V sine(V value, V x) const { return value ^ select(rest == 0, sign_of(x), sign); }
  // From sin(pi (1/2 - |rest|)) the cosine; a zero is positive.
  QOR_INLINE V cosine(V value) const { return (value ^ sign) + 0; }
};

// In single precision with the highest accuracy: sin(pi v) in double precision.
struct SineInDouble {
  static constexpr int registers = 2;  // of floats: they become four of doubles
  // sine(v) ~ sin(pi v), |v| <= 1/2, relative error 2^-27
  template <int N>
  QOR_INLINE static Vec<double, N> sine(Vec<double, N> v) {
    return polynomial(v * v, 3.141592640183998, -5.167710090332258, 2.5500776597387538, -0.598292159532467,
                      0.07765940835440001) *
           v;
  }
  QOR_INLINE static auto of_rest(auto rest) { return narrow(sine(widen(rest))); }
  QOR_INLINE static auto of_complement(auto rest) { return narrow(sine(0.5 - abs(widen(rest)))); }
};

}  // namespace qor::vm
