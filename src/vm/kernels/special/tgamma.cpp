// The gamma function.
#include <algorithm>
#include <iterator>

#include "vm/kernels/special/pieces.hpp"

namespace qor::vm {
namespace {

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

// A value of the gamma function is above/below, since its reciprocal has polynomials.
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

template <class T>
struct TGamma : ExtendedPrecision, Kernel<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.501 : 0.55;
  static constexpr double worst = 0x1.0d7d925262a2ap+7;
  // Below this, all values but those next to the poles are too small for T.
  static constexpr T lowest = sizeof(T) == 4 ? -43 : -185;

  static int lane(T x, T& r) {
    if (x == 0) {
      r = std::copysign(infinity<T>, x);
      return ZEM_SINGULARITY;
    }
    if (x >= 172) {
      r = infinity<T>;
      return x == infinity<T> ? ZEM_OK : ZEM_OVERFLOW;
    }
    if (x < 0 && x == std::floor(x)) {  // -infinity too
      r = std::numeric_limits<T>::quiet_NaN();
      return ZEM_DOMAIN;
    }
    if (std::isnan(x)) {
      r = x + x;
      return ZEM_OK;
    }
    if (x < lowest) {
      r = std::fmod(std::floor(x), T(2)) == 0 ? T(0) : -T(0);
      return sizeof(T) == 4 ? ZEM_UNDERFLOW : ZEM_OK;
    }
    const auto [above, below] = gamma<Working<T>>(x);
    r = T(above / below);
    return std::isinf(r) ? ZEM_OVERFLOW : ZEM_OK;
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sTGamma, la_ha_ep, TGamma<float>)
QOR_UNARY(dTGamma, la_ha_ep, TGamma<double>)
