// Products and quotients of complex numbers with infinite parts, parts that are no numbers, or a divisor of zero. An
// infinity counts by its direction alone, so that each operand's infinite parts become ones and the others zeros.
#pragma once
#include <cmath>
#include <complex>
#include <limits>

#include "vm/frame/lanes.hpp"

namespace qor::vm {

template <class T>
bool is_finite(std::complex<T> a) {
  return std::isfinite(a.real()) && std::isfinite(a.imag());
}
template <class T>
bool is_infinite(std::complex<T> a) {
  return std::isinf(a.real()) || std::isinf(a.imag());
}
template <class T>
bool has_nan(std::complex<T> a) {
  return std::isnan(a.real()) || std::isnan(a.imag());
}
template <class T>
bool has_zero(std::complex<T> a) {
  return a.real() == 0 || a.imag() == 0;
}
template <class T>
std::complex<T> direction(std::complex<T> a) {
  const auto part = [](T x) { return std::copysign(T(std::isinf(x) ? 1 : 0), x); };
  return {part(a.real()), part(a.imag())};
}

// The first number that is none, made quiet.
template <class T, class... More>
T first_nan(T x, More... more) {
  if constexpr (sizeof...(more) == 0)
    return x + x;
  else
    return std::isnan(x) ? x + x : first_nan(more...);
}

// a * b, or a * conj(b), for operands that are not all finite.
template <bool by_conj, class T>
std::complex<T> special_product(std::complex<T> a, std::complex<T> b) {
  constexpr T infinity = std::numeric_limits<T>::infinity();
  const T x = a.real(), y = a.imag(), u = b.real(), v = b.imag();
  if (!is_infinite(a) && !is_infinite(b)) {
    if constexpr (by_conj) return {first_nan(x, u, y, v), first_nan(y, u, v, x)};
    return {first_nan(x, u, v, y), first_nan(y, u, x, v)};
  }
  if (is_infinite(a)) a = direction(a);
  if (is_infinite(b)) b = direction(b);
  if (by_conj) b = std::conj(b);
  return {(a.real() * b.real() - a.imag() * b.imag()) * infinity,
          (a.real() * b.imag() + a.imag() * b.real()) * infinity};
}

// a / b for operands that are not all finite, or for b = 0.
template <class T>
std::complex<T> special_quotient(std::complex<T> a, std::complex<T> b) {
  constexpr T infinity = std::numeric_limits<T>::infinity(), nan = std::numeric_limits<T>::quiet_NaN();
  if (b.real() == 0 && b.imag() == 0) {
    if (!is_infinite(a) && has_nan(a)) return {nan, nan};
    const T far = std::copysign(infinity, b.real());
    return {far * a.real(), far * a.imag()};
  }
  if (is_infinite(a) == is_infinite(b) || (is_infinite(b) && has_nan(a))) return {nan, nan};
  T end = infinity;
  if (is_infinite(a)) {
    a = direction(a);
  } else {
    b = direction(b);
    end = 0;
    // Large parts are made smaller, so that their sum stays finite; others might vanish.
    constexpr T large = sizeof(T) == 4 ? T(0x1p81) : T(0x1p919), smaller = sizeof(T) == 4 ? T(0x1p-48) : T(0x1p-106);
    if (std::abs(a.real()) >= large && std::abs(a.imag()) >= large) a *= smaller;
  }
  const T x = a.real(), y = a.imag(), u = b.real(), v = b.imag();
  return {(y * v + x * u) * end, (y * u - x * v) * end};
}

}  // namespace qor::vm
