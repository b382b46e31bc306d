// What sine and cosine share, alone and joint: arguments beside multiples of pi, and those that no short way takes.
#pragma once
#include <cmath>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/shared/long_sincos.hpp"
#include "vm/kernels/shared/turns.hpp"

namespace qor::vm {

// Pi in parts. Products of all but the last with n or n + 1/2 are exact for n up to 4096, and in double precision 2^29.
// The bounds of the kernels lie below that. Behind each begins a longer formula with other last bits, so whoever moves
// a bound changes results.
inline constexpr float pi_float[] = {3.140625f, 0x1.fb4p-11f, 0x1.4442d2p-23f};
inline constexpr float pi_float_fine[] = {3.140625f, 0x1.fb4p-11f, 0x1.444p-23f, 0x1.68c234p-38f};
inline constexpr double pi_double[] = {0x1.921fb4p1, 0x1.4442dp-23, 0x1.8469898cc517p-47};
inline constexpr double pi_double_fine[] = {0x1.921fb4p1, 0x1.4442dp-23, 0x1.846988p-47, 0x1.8cc51701b839ap-71};
inline constexpr float float_limit = 10000;

// x - n pi; `done` parts have been taken off before.
template <int done = 0, class V, class T, std::size_t parts>
QOR_INLINE V subtract(V x, V n, const T (&pi)[parts]) {
  repeat<int(parts) - done>([&](auto i) { x -= n * pi[done + i]; });
  return x;
}

template <class T>
inline constexpr T inverse_pi = sizeof(T) == 4 ? T(0x1.45f306p-2f) : T(0x1.45f306dc9c883p-2);

// x with its sign changed where the lowest bit of `number` is set.
template <class T, int N>
QOR_INLINE Vec<T, N> change_sign_if_odd(Vec<T, N> x, Vec<T, N> number) {
  return x ^ as<T>(as<IntegerOf<T>>(number) << (8 * sizeof(T) - 1));
}

// sin r for |r| up to pi/2. Level::cubic(r^2) is about (sin r - r) / r^3, and Level::first the coefficient of r, if
// that isn't 1.
template <class Level>
QOR_INLINE auto linear(auto r) {
  if constexpr (requires { Level::first; })
    return r * Level::first;
  else
    return r;
}
template <class Level>
QOR_INLINE auto sine(auto r) {
  const auto z = r * r;
  return Level::cubic(z) * z * r + linear<Level>(r);
}
// What several of them take as their cubic.
// r + r^3 cubic_float(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-24
QOR_INLINE auto cubic_float(auto z) {
  return polynomial(z, -0.16666659712791443f, 0.008333062753081322f, -0.00019809602235909551f, 2.605780537123792e-06f);
}
// r + r^3 cubic_double_fast(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-27
QOR_INLINE auto cubic_double_fast(auto z) {
  return polynomial(z, -0.16666658839437162, 0.008333046645248707, -0.0001980808536178708, 2.602272538419318e-06);
}

// The fast level of Sin and SinCos in single precision.
template <class Function>
struct FastFloatSine : Function {
  static constexpr float ulp = 2540, limit = float_limit, first = 0.9998853206634521f;
  static constexpr double worst = 0x1.fbd944p+12;
  static constexpr auto& pi = pi_float;
  // first r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-12
  QOR_INLINE static auto cubic(auto z) { return polynomial(z, -0.16592095792293549f, 0.007576601579785347f); }
};

// For the highest accuracy in single precision: |x| - n pi in double precision, and its sine.
template <int N>
QOR_INLINE Vec<double, 2 * N> subtract_in_double(Vec<float, N> size, Vec<float, N> n) {
  const auto multiple = widen(n);
  return widen(size) - multiple * 0x1.921fb5444p1 - multiple * 0x1.68c234c4c6629p-38;
}
// sine_in_double(r) ~ sin(r), |r| <= pi/2, relative error 2^-27
template <int N>
QOR_INLINE Vec<double, N> sine_in_double(Vec<double, N> r) {
  const auto z = r * r;
  const auto cubic =
      polynomial(z, -0.1666665955042783, 0.00833306624608569, -0.00019809602902257352, 2.605780638722852e-06);
  return cubic * z * r + r;
}

// What all kernels share: infinite arguments fail, and NaNs come back quiet.
template <class T>
struct Circular : Kernel<T> {
  static constexpr int wide_registers = 4;
  static int lane(T x, T& r) {
    const bool infinite = std::isinf(x);
    r = infinite ? x * 0 : x * x;
    return infinite ? ZEM_DOMAIN : ZEM_OK;
  }
  static int lane(T x, T& r1, T& r2) {
    const int status = lane(x, r1);
    r2 = r1;
    return status;
  }
};

}  // namespace qor::vm
