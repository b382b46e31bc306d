// The inverse error function to 110 bits.
#pragma once
#include <cmath>

#include "real.hpp"

namespace quad {
using std::erf, std::erfc, std::exp;
inline Quad erf(Quad x) { return erff128(x); }
inline Quad erfc(Quad x) { return erfcf128(x); }
inline Quad exp(Quad x) { return expf128(x); }
}  // namespace quad

// erfinv(1 - y)/(1 - y) for 0 < y <= 1, by Halley's iteration; its last step makes 113 bits of 50.
inline Quad erf_inverse_ratio(Quad y) {
  const Quad rest = 1 - y, slope = 2 / sqrtf128(acosf128(-1));
  if (rest < 1e-20) return 1 / slope;
  const auto step = [&](auto x) {
    using T = decltype(x);
    const T newton = (y < 0.5 ? quad::erfc(x) - T(y) : T(rest) - quad::erf(x)) / (T(slope) * quad::exp(-x * x));
    return newton / (1 - x * newton);
  };
  const double far = -std::log(double(y));
  double x = y < 0.3 ? std::sqrt(far - std::log(std::sqrt(3.14 * far))) : double(rest / slope), change;
  do {
    x += change = step(x);
  } while (std::fabs(change) > 1e-10 * x);
  return (x + step(Quad(x))) / rest;
}
