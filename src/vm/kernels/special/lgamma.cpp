// The logarithm of the gamma function's size, ln|Gamma(x)|.
#include "vm/kernels/shared/precise_ln.hpp"
#include "vm/kernels/special/cells.hpp"
#include "vm/kernels/special/ext_log.hpp"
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

// The cell of x in [1/16, 2^20): x rounded to four binary digits.
constexpr double cells_begin = 0x1p-4, cells_end = 0x1p20;
QOR_INLINE auto cell_of(auto bits) {
  return (bits - (std::bit_cast<std::int64_t>(cells_begin) - (std::int64_t(1) << 48))) >> 49;
}

// For x >= 1/16, a double or a W. Stirling's series behind the cells.
template <class W, class X>
W log_gamma_upper(X x) {
  const double near = double(x);
  if (near < cells_end) {
    const auto& row = tables::log_gamma[cell_of(std::bit_cast<std::int64_t>(near))];
    return row_value<2>(row, double(x - row[0]), W(x) - row[0]);
  }
  const double s = 1 / near;
  constexpr W half_log_two_pi = 0.918938533204672741780329736405617639861L;
  return ((x - W(0.5)) * natural_log<W>(x) - x) + (half_log_two_pi + s * (1 / 12. - s * s / 360));
}

// For x that is no pole, and that vectors leave: negative, subnormal or beside the overflow.
template <class W>
W log_gamma(double x) {
  if (x >= cells_begin) return log_gamma_upper<W>(x);
  // Subnormal. Not x > 0, which such a number may fail.
  if (!std::signbit(x)) return -natural_log<W>(x);
  if (x < -17) return -natural_log<W>(sine_over_pi<W>(x)) - log_gamma_upper<W>(1 - W(x));

  const auto [above, below] = gamma<W>(x);
  const W result = -natural_log<W>(std::fabs(below / above));
  // Next to a zero of the logarithm the quotient has too few digits.
  if (std::fabs(result) > (sizeof(W) == 8 ? 0x1p-20 : 0x1p-6)) return result;
  int sign;
  return lgammal_r(x, &sign);
}

// For normal x < 1/16 and for x in [2^20, 2^1014).
template <int N>
QOR_INLINE Vec<double, N> log_gamma_beside_cells(Vec<double, N> x) {
  using V = Vec<double, N>;
  const auto [log, log_rest] = ln_in_parts(x);
  const auto small = x < cells_begin;
  V result = 0.0;
  if (any(small)) {
    // ln Gamma(x) = ln Gamma(1 + x) - ln x. Below 2^-60 the first doesn't count, and could raise an underflow's flag.
    const V z = min(max(x, 0x1p-60), cells_begin);
    // z p ~ lgamma(1 + z), 0 <= z <= 1/16, error 2^-58
    const V p = polynomial(z, -0.57721566490153253, 0.82246703342393324, -0.40068563434651383, 0.27058080406060653,
                           -0.20738528097412104, 0.16954706242954679, -0.14381529878340865, 0.12219571750102914,
                           -0.084761942048864905);
    result = (z * p - log_rest) - log;
  }
  if (any(~small)) {
    // Stirling's series is (x - 1/2)(ln x - 1) + (ln(2 pi) - 1)/2 + 1/(12 x), whose first product needs all its digits.
    const V z = max(x, cells_end), z_head = head(z), z_tail = z - z_head;
    const V factor = log - 1.0, factor_head = head(factor), factor_rest = (factor - factor_head) + log_rest;
    const V more = 0.41893853320467274 + (1 / 12.) / z - 0.5 * (factor + log_rest);
    const V large = z_head * factor_head + ((z * factor_rest + z_tail * factor_head) + more);
    result = select(small, result, large);
  }
  return result;
}

template <class T>
struct LGamma : ExtendedPrecision, Kernel<T, sizeof(T) == 4 ? 2 : 4> {
  static constexpr int wide_registers = LGamma::registers;
  static constexpr float ulp = sizeof(T) == 4 ? 0.501 : 0.6;
  static constexpr double worst = 0x1.0d5ba987def71p+0;

  QOR_INLINE static auto unusual(auto x) { return outside(x, T(cells_begin), T(cells_end)); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto in_cells = [](auto x) QOR_INLINE_LAMBDA {
      const auto within = min(max(x, cells_begin), cells_end);
      return by_cells<T, 2>(tables::log_gamma, cell_of(as<std::int64_t>(within)), within);
    };
    if constexpr (sizeof(T) == 4)
      r = narrow(in_cells(widen(x)));
    else
      r = in_cells(x);
    return unusual(x);
  }
  static auto wide(auto flagged, auto x, auto& r) {
    // Larger numbers may overflow.
    constexpr T smallest = std::numeric_limits<T>::min(), end = sizeof(T) == 4 ? 0x1p121 : 0x1p1014;
    const auto left = outside(x, smallest, end);
    if (!any(flagged & ~left)) return left;
    const auto within = min(max(x, smallest), end);
    if constexpr (sizeof(T) == 4)
      r = select(flagged, narrow(log_gamma_beside_cells(widen(within))), r);
    else
      r = select(flagged, log_gamma_beside_cells(within), r);
    return left;
  }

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
