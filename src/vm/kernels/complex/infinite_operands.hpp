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
// Lanes with a part that isn't finite, by one comparison for both.
template <class T, int N>
QOR_INLINE Vec<IntegerOf<T>, N> not_finite(const Vec<std::complex<T>, N>& a) {
  constexpr std::int32_t largest =
      std::int32_t(std::bit_cast<IntegerOf<T>>(std::numeric_limits<T>::max()) >> (8 * sizeof(T) - 32));
  return as<IntegerOf<T>>(max(as<std::int32_t>(abs(a.re)), as<std::int32_t>(abs(a.im))) > largest);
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

// a * b, or a * conj(b), for operands that are not all finite. Where none is infinite, a part is no number and makes
// the result none.
template <bool by_conj, class T>
std::complex<T> product_by_direction(std::complex<T> a, std::complex<T> b) {
  constexpr T infinity = std::numeric_limits<T>::infinity();
  if (is_infinite(a)) a = direction(a);
  if (is_infinite(b)) b = direction(b);
  // Neither formula negates a part, since a NaN keeps its sign.
  const T x = a.real(), y = a.imag(), u = b.real(), v = b.imag();
  if (by_conj) return {(x * u + y * v) * infinity, (y * u - x * v) * infinity};
  return {(x * u - y * v) * infinity, (x * v + y * u) * infinity};
}

// a / b for operands that are not all finite, or for b = 0.
template <class T>
std::complex<T> quotient_by_direction(std::complex<T> a, std::complex<T> b) {
  constexpr T infinity = std::numeric_limits<T>::infinity(), nan = std::numeric_limits<T>::quiet_NaN();
  if (b.real() == 0 && b.imag() == 0) {
    if (!is_infinite(a) && has_nan(a)) return {nan, nan};
    const T far = std::copysign(infinity, b.real());
    return {far * a.real(), far * a.imag()};
  }
  if (is_infinite(a) == is_infinite(b)) return {nan, nan};
  T end = infinity;
  if (is_infinite(a)) {
    a = direction(a);
  } else {
    b = direction(b);
    end = 0;
    // Halves, so that their sum stays finite. Half of the smallest number would vanish.
    if (std::abs(a.real()) > 1 && std::abs(a.imag()) > 1) a *= T(0.5);
  }
  const T x = a.real(), y = a.imag(), u = b.real(), v = b.imag();
  return {(y * v + x * u) * end, (y * u - x * v) * end};
}

}  // namespace qor::vm
