// atan t = atan c + atan((t - c) / (1 + c t)) for the breakpoint c near t = |y / x|, in pairs of doubles.
#include "vm/kernels/invtrig/scalar_atan2.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <tables/atan2.hpp>

#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm {
namespace {

using Two = Pair<double>;

constexpr Two pi{0x1.921fb54442d18p1, 0x1.1a62633145c07p-53};
constexpr Two inverse_pi{0x1.45f307p-2, -0x1.1b1bbead603d9p-29};

std::uint64_t bits(double x) { return std::bit_cast<std::uint64_t>(x); }

// |x| = mantissa 2^exponent with a mantissa in [1, 2).
struct Scaled {
  double mantissa;
  int exponent;

  explicit Scaled(double x) {
    const bool subnormal = std::fabs(x) < 0x1p-1022;
    const std::uint64_t b = bits(subnormal ? x * 0x1p64 : x);
    mantissa = std::bit_cast<double>((b & 0x000FFFFFFFFFFFFF) | 0x3FF0000000000000);
    exponent = int(b >> 52 & 0x7FF) - 1023 - (subnormal ? 64 : 0);
  }
};

// n / d, for high parts of at most 26 bits.
Two ratio(Two n, Two d) {
  const double r = split(1 / d.high).high;
  const double e = (1 - d.high * r) - d.low * r, correction = ((1 + e) * e) * r;
  return ordered_sum(n.high * r, n.low * r + (correction * n.high + n.low * correction));
}

// a + c x for a breakpoint c, with a high part of at most 26 bits.
Two plus_product(double a, double c, double x) {
  const Two parts = split(x), product = ordered_sum(parts.high * c, parts.low * c);
  const Two sum = exact_sum(a, product.high), halves = split(sum.high);
  return {halves.high, (product.low + sum.low) + halves.low};
}

// t + t P(z) z, where P continues the series of atan t and z = t^2.
Two small_atan(Two t, double z) {
  // t + t^3 polynomial ~ atan(t) with z = t^2, |t| <= 1/8, relative error 2^-61
  const Two series =
      split(polynomial(z, -0x1.5555555555555p-2, 0x1.99999999991bbp-3, -0x1.2492492382a27p-3, 0x1.c71c6f9b157d3p-4,
                       -0x1.745be69cca475p-4, 0x1.3ab7c1048afd1p-4, -0x1.029bd34239994p-4) *
            z);
  const Two parts = split(t.high);
  const double rest = t.low + parts.low;
  const Two sum = exact_sum(parts.high, parts.high * series.high);
  return {sum.high, (rest + sum.low) + (series.low * parts.high + (series.high * rest + rest * series.low))};
}

// The angle of (|x|, |y|) with both parts finite and not zero, times 2^scale: the scale leaves tiny angles their bits.
struct Angle : Two {
  int scale = 0;
};

Angle first_quadrant(double y, double x) {
  const Scaled ym(y), xm(x);
  const int distance = ym.exponent - xm.exponent;
  if (distance < -53) return {ratio(split(ym.mantissa), split(xm.mantissa)), distance};
  if (distance > 53) return {{pi.high / 2, pi.low / 2 - (distance > 73 ? 0 : std::fabs(x / y))}};

  const double numerator = ym.mantissa, denominator = xm.mantissa * power_of_two(-distance),
               t = numerator / denominator;
  if (t < 0.125) return {small_atan(ratio(split(numerator), split(denominator)), t * t)};

  // The middle of t's half binade.
  const double c = std::bit_cast<double>((bits(t) & 0xFFF8000000000000) | 0x0004000000000000);
  const double* atan_c = tables::atan_breakpoint[std::min(int(bits(t) >> 51) - 2040, 113)];
  const Two reduced = ratio(plus_product(numerator, -c, denominator), plus_product(denominator, c, numerator));
  const Two rest = small_atan(reduced, reduced.high * reduced.high), sum = exact_sum(rest.high, atan_c[0]);
  return {{sum.high, (rest.low + sum.low) + atan_c[1]}};
}

// The same for a point of the upper half plane.
Angle upper_half(double y, double x) {
  const Angle angle = first_quadrant(y, x);
  if (x > 0) return angle;
  if (angle.scale != 0) return {pi};
  const Two sum = exact_sum(-angle.high, pi.high);
  return {{sum.high, pi.low + (sum.low - angle.low)}};
}

double radians(double y, double x) {
  const Angle angle = upper_half(y, x);
  return angle.scale == 0 ? angle.low + angle.high : std::fabs(y / x);  // a subnormal quotient is rounded once
}

double half_turns(double y, double x) {
  const Angle angle = upper_half(y, x);
  const Two parts = split(angle.high);
  const double rest = angle.low + parts.low;
  const double value =
      parts.high * inverse_pi.high + (rest * inverse_pi.high + (parts.high * inverse_pi.low + rest * inverse_pi.low));
  // In two steps, of which only the last can round.
  const int scale = std::max(angle.scale, -1200), first = scale / 2;
  return value * power_of_two(first) * power_of_two(scale - first);
}

// Finds the angles that need no arithmetic, as multiples of an eighth of a turn.
double signed_angle(double y, double x, double eighth, double (*general)(double, double)) {
  if (std::isnan(y)) return y + y;
  if (std::isnan(x)) return x + x;
  const auto angle = [&] {
    const bool left = std::signbit(x);
    if (std::isinf(y)) return (!std::isinf(x) ? 2 : left ? 3 : 1) * eighth;
    if (std::isinf(x) || y == 0) return (left ? 4 : 0) * eighth;
    if (x == 0) return 2 * eighth;
    return general(y, x);
  };
  return std::copysign(angle(), y);
}

}  // namespace

double scalar_atan2(double y, double x) { return signed_angle(y, x, pi.high / 4, radians); }
double scalar_atan2pi(double y, double x) { return signed_angle(y, x, 0.25, half_turns); }

}  // namespace qor::vm
