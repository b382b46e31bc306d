// The logarithm of the gamma function's size, ln|Gamma(x)|.
#include "vm/kernels/shared/ext_log.hpp"
#include "vm/kernels/special/gamma.hpp"

namespace qor::vm {
namespace {

// ln x for x > 0 of any size, a double or a W.
template <class W, class X>
W natural_log(X x) {
  const double near = double(x);
  if constexpr (sizeof(W) > 8) {
    if (near < std::numeric_limits<double>::min()) {
      const W exact = x;
      W result;
      return *zem_ext_log(&result, &exact);
    }
  }
  if constexpr (sizeof(X) == 8) return ln_positive<W>(near);
  return ln_positive<W>(near) + double(x - near) / near;
}

// For x >= 0.8, a double or a W. Stirling's series from 512 on.
template <class W, class X>
W log_gamma_upper(X x) {
  if (x < 512) return by_pieces<W>(tables::log_gamma_begins, tables::log_gamma, x);
  const double s = 1 / double(x);
  constexpr W half_log_two_pi = 0.918938533204672741780329736405617639861L;
  return ((x - W(0.5)) * natural_log<W>(x) - x) + (half_log_two_pi + s * (1 / 12. - s * s / 360));
}

// For x that is no pole.
template <class W>
W log_gamma(double x) {
  if (x >= 0.8) return log_gamma_upper<W>(x);
  // Not x > 0, which a subnormal number may fail.
  if (!std::signbit(x)) return log_gamma_upper<W>(1 + W(x)) - natural_log<W>(x);
  if (x < -17) return -natural_log<W>(sine_over_pi<W>(x)) - log_gamma_upper<W>(1 - W(x));

  const auto [above, below] = gamma<W>(x);
  const W result = -natural_log<W>(std::fabs(below / above));
  // Next to a zero of the logarithm the quotient has too few digits.
  if (std::fabs(result) > (sizeof(W) == 8 ? 0x1p-20 : 0x1p-6)) return result;
  int sign;
  return lgammal_r(x, &sign);
}

template <class T>
struct LGamma : ExtendedPrecision, Kernel<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.501 : 0.6;

  static int lane(T x, T& r) {
    if (!(std::fabs(x) < infinity<T>)) {
      r = x * x;
      return ZEM_OK;
    }
    // Positive subnormal doubles count as they are at any treatment of such numbers.
    const bool zero = x == 0 && (sizeof(T) == 4 || std::bit_cast<IntegerOf<T>>(x) <= 0);
    if (zero || (x < 0 && x == std::floor(x))) {
      r = infinity<T>;
      return ZEM_SINGULARITY;
    }
    r = T(log_gamma<Working<T>>(x));
    return std::isinf(r) ? ZEM_OVERFLOW : ZEM_OK;
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sLGamma, la_ha_ep, LGamma<float>)
QOR_UNARY(dLGamma, la_ha_ep, LGamma<double>)
