// The logarithm of the gamma function's size, ln|Gamma(x)|.
#include "vm/kernels/shared/precise_ln.hpp"
#include "vm/kernels/special/cells.hpp"
#include "vm/kernels/special/ext_log.hpp"

namespace qor::vm {
namespace {

constexpr int to_nearest = _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC;

// The cell of x in [1/16, 2^20): x rounded to four binary digits.
constexpr double cells_begin = 0x1p-4, cells_end = 0x1p20;
QOR_INLINE auto cell_of(auto x) {
  return (as<std::int64_t>(x) - (std::bit_cast<std::int64_t>(cells_begin) - (std::int64_t(1) << 48))) >> 49;
}

// Stirling's series for x >= 2^20, (x - 1/2)(ln x - 1) + (ln(2 pi) - 1)/2 + 1/(12 x). The first product needs all its
// digits.
template <int N>
QOR_INLINE Pair<Vec<double, N>> log_gamma_stirling(Vec<double, N> x, Pair<Vec<double, N>> log) {
  using V = Vec<double, N>;
  const V x_head = head(x), x_tail = x - x_head;
  const V factor = log.high - 1.0, factor_head = head(factor), factor_rest = (factor - factor_head) + log.low;
  const V more = 0.41893853320467274 + (1 / 12.) / x - 0.5 * (factor + log.low);
  return {x_head * factor_head, (x * factor_rest + x_tail * factor_head) + more};
}

// For normal x < 1/16 and for x in [2^20, 2^1014).
template <int N>
QOR_INLINE Vec<double, N> log_gamma_beside_cells(Vec<double, N> x) {
  using V = Vec<double, N>;
  const auto log = ln_in_parts(x);
  const auto small = x < cells_begin;
  V result = 0.0;
  if (any(small)) {
    // ln Gamma(x) = ln Gamma(1 + x) - ln x. Below 2^-60 the first doesn't count, and could raise an underflow's flag.
    const V z = min(max(x, 0x1p-60), cells_begin);
    // z p ~ lgamma(1 + z), 0 <= z <= 1/16, error 2^-58
    const V p = polynomial(z, -0.57721566490153253, 0.82246703342393324, -0.40068563434651383, 0.27058080406060653,
                           -0.20738528097412104, 0.16954706242954679, -0.14381529878340865, 0.12219571750102914,
                           -0.084761942048864905);
    result = (z * p - log.low) - log.high;
  }
  if (any(~small)) {
    const auto [high, low] = log_gamma_stirling(max(x, cells_end), log);
    result = select(small, result, high + low);
  }
  return result;
}

// ln|Gamma(-x)| for x > 0, which lies s from an integer: -(g + ln f) with
//   g = -ln|Gamma(-x) s|    f = |s|                    for x < 18, where the table has cells of 1/16 for it
//   g = ln Gamma(x)         f = x |sin(pi s)|/pi       from there on
constexpr double reflected = 18;
template <int N>
QOR_INLINE Vec<double, N> log_gamma_negative(Vec<double, N> x) {
  using V = Vec<double, N>;
  constexpr double sixteenths = integer_shifter<double> / 16;
  constexpr int first = std::size(tables::log_gamma) - 1 - std::size_t(16 * reflected);
  const V shifted = x + sixteenths;
  auto cell = as<std::int64_t>(shifted) - (std::bit_cast<std::int64_t>(sixteenths) - first);
  // All of a cell belongs to the integer next to its middle.
  const V s = abs(x - round_to_integral<to_nearest>(shifted - sixteenths));

  V f = s;
  const auto far = x >= reflected, beyond_cells = x >= cells_end;
  const bool some_far = any(far);
  if (some_far) {
    const V w = s * s;
    // s p ~ sin(pi s)/pi with w = s^2, |s| <= 17/32, relative error 2^-55
    const V p =
        polynomial(w, 1.0, -1.6449340668482262, 0.81174242528332152, -0.19075182412086356, 0.026147847795114889,
                   -0.0023460808041341989, 0.0001484274041751198, -6.9710179960677164e-06, 2.4394791855694203e-07);
    f = select(far, x * (s * p), f);
    cell = select(far, cell_of(min(max(x, reflected), cells_end)), cell);
  }
  const auto log = ln_in_parts(f);
  auto g = parts_by_cells<2>(tables::log_gamma, cell, min(max(x, 0x1p-60), cells_end));
  if (some_far && any(beyond_cells)) {
    const V large = max(x, cells_end);
    const auto [high, low] = log_gamma_stirling(large, ln_in_parts(large));
    g = {select(beyond_cells, high, g.high), select(beyond_cells, low, g.low)};
  }
  const auto sum = exact_sum(g.high, log.high);
  return -(sum.high + (sum.low + (g.low + log.low)));
}

// What vectors leave: numbers beside the overflow, subnormal ones, and those next to a zero or a pole.
template <class W>
W log_gamma(double x) {
  if (x > 1) return x * (ln_positive<W>(x) - 1);
  const W size = std::fabs(x);
  if constexpr (sizeof(W) == 8) {
    return -ln_positive(size);
  } else if (size < std::numeric_limits<double>::min()) {
    W log;
    return -*zem_ext_log(&log, &size);
  } else {
    int sign;
    return lgammal_r(x, &sign);
  }
}

template <class T>
struct LGamma : ExtendedPrecision, Kernel<T, sizeof(T) == 4 ? 2 : 4> {
  static constexpr int wide_registers = LGamma::registers;
  static constexpr float ulp = sizeof(T) == 4 ? 0.501 : 0.6;
  static constexpr double worst = 0x1.0d5ba987def71p+0;
  // Of still larger numbers, results may overflow.
  static constexpr T smallest = std::numeric_limits<T>::min(), end = sizeof(T) == 4 ? 0x1p121 : 0x1p1014;

  QOR_INLINE static auto unusual(auto x) { return outside(x, T(cells_begin), T(cells_end)); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto in_cells = [](auto x) QOR_INLINE_LAMBDA {
      const auto within = min(max(x, cells_begin), cells_end);
      return by_cells<T, 2>(tables::log_gamma, cell_of(within), within);
    };
    r = in_double(x, in_cells);
    return unusual(x);
  }
  static auto wide(auto flagged, auto x, auto& r) {
    const auto left = outside(x, smallest, end);
    if (any(flagged & ~left)) {
      const auto beside = [](auto x) QOR_INLINE_LAMBDA { return log_gamma_beside_cells(x); };
      r = select(flagged, in_double(min(max(x, smallest), end), beside), r);
    }
    const auto negative = x < T(0);
    return any(negative) ? left & ~below_zero(negative, x, r) : left;
  }

  static int lane(T x, T& r) {
    if (!(std::fabs(x) < infinity<T>)) {
      r = x * x;
      return ZEM_OK;
    }
    // Positive subnormal doubles count as they are at any treatment of such numbers. Nothing may compare them with 0
    // before: where they are flushed they are equal to it, and the compiler would take their bits for those of 0.
    const bool zero = sizeof(T) == 4 || std::signbit(x) ? x == 0 : std::bit_cast<IntegerOf<T>>(x) == 0;
    if (zero || (x < 0 && x == std::floor(x))) {
      r = infinity<T>;
      return ZEM_SINGULARITY;
    }
    r = T(log_gamma<Working<T>>(x));
    return std::isinf(r) ? ZEM_OVERFLOW : ZEM_OK;
  }

 private:
  // Computes negative lanes and returns those that are done: no poles. On its own, since in `wide` it would take
  // registers from the shorter formulas.
  template <class M, class V>
  [[gnu::noinline]] static M below_zero(M negative, V x, V& r) {
    const V size = min(max(abs(x), smallest), end);
    const M done = negative & ~outside(abs(x), smallest, end) & (size != round_to_integral<to_nearest>(size));
    if (!any(done)) return done;
    r = select(negative, in_double(size, [](auto x) QOR_INLINE_LAMBDA { return log_gamma_negative(x); }), r);
    if constexpr (sizeof(T) == 4) return done;
    // Next to a zero of the logarithm, a double needs more digits.
    return done & ((abs(r) >= 16.0) | ((abs(r) >= 0x1p-5) & (size < reflected)));
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sLGamma, la_ha_ep, LGamma<float>)
QOR_UNARY(dLGamma, la_ha_ep, LGamma<double>)
