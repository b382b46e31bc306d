// The gamma function as a quotient, for Gamma itself and its logarithm.
#pragma once
#include <algorithm>
#include <iterator>

#include "vm/kernels/special/pieces.hpp"

namespace qor::vm {

// The sine of pi x without its sign, over pi.
template <class W>
QOR_INLINE W sine_over_pi(double x) {
  const double s = std::fabs(x - std::nearbyint(x));
  return row_value<6>(tables::sine_over_pi[0], s, W(s));
}

// (x + s)(x + 1 + s) ... of so many factors.
template <class W>
QOR_INLINE W rising(double x, double s, int count) {
  W even = 1, odd = 1;
  for (; count > 1; count -= 2, x += 2) even *= W(x) + s, odd *= W(x + 1) + s;
  return count > 0 ? even * odd * (W(x) + s) : even * odd;
}

// A value of the gamma function is above/below: its reciprocal has polynomials, and its logarithm needs no division.
template <class W>
struct GammaQuotient {
  W above, below;
};

// Gamma(h + s) for |s| <= 1/4, where h is half of `doubled`, which is at least 4.
template <class W>
QOR_INLINE GammaQuotient<W> gamma_upward(int doubled, double s) {
  // From the table's b = 2, 10, 18, ... or b = 2.5, 10.5, ... up to h.
  constexpr int last = std::size(tables::gamma_bases) / 2 - 1;
  const int steps = doubled / 2 - 2, j = std::min(steps / 8, last), count = steps - 8 * j;
  const auto& row = tables::gamma_bases[2 * j + doubled % 2];
  return {(W(row[0]) + row[1]) * rising<W>(doubled / 2. - count, s, count), row_value<6>(row, s, W(s))};
}

// Gamma(x), where it has the range of an extended number, and x is no pole.
template <class W>
QOR_INLINE GammaQuotient<W> gamma(double x) {
  const double nearest = std::nearbyint(2 * x), h = nearest / 2, s = x - h;
  const int doubled = int(nearest);
  if (doubled >= 4) return gamma_upward<W>(doubled, s);
  if (doubled >= -12) {
    const int count = (5 - doubled) / 2;
    const auto [above, below] = gamma_upward<W>(doubled + 2 * count, s);
    return {above, below * rising<W>(h, s, count)};
  }
  // Gamma(x) Gamma(1 - x) = pi/sin(pi x)
  const auto [above, below] = gamma_upward<W>(2 - doubled, -s);
  const bool negative = int(std::floor(x)) % 2 != 0;
  return {negative ? -below : below, above * sine_over_pi<W>(x)};
}

}  // namespace qor::vm
