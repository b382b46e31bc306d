// Abs and Arg: the kernels of Hypot and Atan2 over the two parts of a complex number.
#include "vm/kernels/complex/infinite_operands.hpp"
#include "vm/kernels/invtrig/atan2.hpp"
#include "vm/kernels/roots/hypot.hpp"

namespace qor::vm {
namespace {

// A NaN in the real part wins over one in the imaginary part.
template <class Hypot>
struct Abs : Hypot {
  using T = typename Hypot::In;
  using In = std::complex<T>;
  QOR_INLINE static auto vector(auto a, auto& r) { return Hypot::vector(a.re, a.im, r); }
  static void lane(In a, T& r) { Hypot::lane(a.real(), a.imag(), r); }
};
template <class Atan2>
struct Arg : Atan2 {
  using T = typename Atan2::In;
  using In = std::complex<T>;
  // Atan2 takes the ordinate first, so the imaginary part goes before the real one.
  QOR_INLINE static auto vector(auto a, auto& r) { return Atan2::vector(a.im, a.re, r); }
  static void lane(In a, T& r) {
    // NaNs are settled here, so that the choice between two of them doesn't depend on the swapped
    // order of arguments below.
    if (has_nan(a)) {
      const T nan = std::isnan(a.real()) ? a.real() : a.imag();
      r = nan + nan;  // quiet
    } else {
      Atan2::lane(a.imag(), a.real(), r);
    }
  }
};

// The contiguous kernel of complex doubles, which rounds by way of the 80-bit format.
struct AbsDouble {
  using In = std::complex<double>;
  using Out = double;
  // The steps in lane need the full 64-bit significand; at a lower x87 precision the root would be
  // too coarse before its last rounding.
  static constexpr Environment environment = {X87::extended_precision, Sse::plain};

  QOR_INLINE static auto vector(auto a, auto& r) {
    using V = decltype(a.re);
    // The square as head + low, where low is the rounding error of x * x, summed from the products
    // of the halves of x.
    const auto square = [](V x) {
      const Pair<V> x_parts = split(x);
      const V head = x * x;
      return Pair<V>{head, ((x_parts.high * x_parts.high - head) + 2.0 * (x_parts.high * x_parts.low)) +
                               x_parts.low * x_parts.low};
    };
    const Pair<V> x = square(a.re), y = square(a.im), sum = exact_sum(x.high, y.high);
    const V g = sqrt(sum.high);
    const Pair<V> g_square = square(g);
    // One Newton step, (x^2 + y^2 - g^2) / 2g, with the leading parts subtracted first because
    // they nearly cancel.
    const V correction = (((sum.high - g_square.high) - g_square.low) + (sum.low + (x.low + y.low))) * (0.5 / g);
    r = g + correction;
    const V rest = (g - r) + correction;
    // Within these bounds the squares stay below 2^1018, so their sum can't overflow, and their
    // low parts stay clear of subnormal numbers. A zero part lies outside too.
    const auto beyond = [](V part) { return outside(abs(part), 0x1p-459, 0x1p509); };
    // The last test stretches what r lost by 2^-8 of itself. If that changes the rounded sum, the
    // root is too close to the middle between two doubles to be decided here.
    return beyond(a.re) | beyond(a.im) | (r + rest * (1 + 0x1p-8) != r);
  }

  static void lane(In a, double& r) {
    // Zero has to leave here, as its seed below would come from a division by zero.
    if (!is_finite(a) || (a.real() == 0 && a.imag() == 0)) {
      hypot::HighDouble::lane(a.real(), a.imag(), r);
      return;
    }
    // The root of m in [1, 4), from 11 bits on, and its remainder.
    const long double x = a.real(), y = a.imag(), sum = y * y + x * x;
    int exponent;
    // Now sum = m * 2^exponent with m in [1, 2). A sum of 25 gives m = 1.5625 and exponent 4,
    // hence 1.25 * 2^2 = 5.
    long double m = std::frexp(sum, &exponent) * 2;
    --exponent;
    const long double seed_cell = std::floor(m * 256) / 256;
    const int odd = exponent & 1;
    // An odd exponent lends a factor of 2 to m, so that the rest halves exactly: 8 = 2 * 2^2.
    if (odd) m *= 2;
    const double seed = std::nearbyint(2048 / std::sqrt(double(odd ? 2 * seed_cell : seed_cell))) / 2048;
    long double h = seed * 0.5L, g = m * seed;
    // g tends to the root of m and h to half its inverse; each step roughly squares the relative
    // error.
    for (int step = 0; step < 3; ++step) {
      const long double t = 0.5L - g * h;
      h = h + t * h;
      g = g + t * g;
    }
    const long double scaled = g * 134217729, high = scaled - (scaled - g), low = g - high;
    const long double rest = ((m - high * high) + (high * -2) * low) - low * low;
    // As h is nearly 1 / 2g, h * rest is the last Newton correction.
    r = double(std::ldexp(g + h * rest, (exponent - odd) / 2));
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY_UNIT(cAbs, la_ha_ep, Abs<hypot::HighFloat>)
QOR_UNARY_STRIDED(cAbs, la_ha_ep, Abs<hypot::HighStrided<float>>)
QOR_UNARY_UNIT(zAbs, la_ha, AbsDouble)
QOR_UNARY_STRIDED(zAbs, la_ha, Abs<hypot::HighStrided<double>>)
QOR_UNARY(zAbs, ep, Abs<hypot::Double<false>>)
QOR_UNARY(cArg, la, Arg<angle::FastAtan2<angle::FastFloat>>)
QOR_UNARY(cArg, ha, Arg<angle::Atan2<float>>)
QOR_UNARY(cArg, ep, Arg<angle::FastAtan2<angle::FastestFloat>>)
QOR_UNARY(zArg, la_ha_ep, Arg<angle::Atan2<double>>)
