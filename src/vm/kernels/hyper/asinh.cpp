// The inverse hyperbolic sine: asinh x = ln(1 + w) with w = |x| + (sqrt(x^2 + 1) - 1), and the sign of x.
#include "vm/kernels/hyper/inverse.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Asinh : Kernel<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.75f : 0.8f;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.6ccf7ap-4 : 0x1.0000059776526p-9;

  QOR_INLINE static auto vector(auto x, auto& r) {
    if (all_zero(x)) {
      r = sign_of(x);
      return x != T(0);
    }
    constexpr int cut = sizeof(T) == 4 ? 13 : 27;
    constexpr T series_below = sizeof(T) == 4 ? T(0x1p-4) : T(0x1p-9);
    // x^2 = square + rest
    const auto size = abs(x), head = without_last<cut>(size);
    const auto square = head * head, rest = (size + head) * (size - head);
    const auto y = square + T(1);
    const auto [s, s_low] = root(Pair{y, ((T(1) - y) + square) + rest}, [](auto e) { return inverse_root_series(e); });
    const auto above_one = ordered_sum(s - T(1), s_low);
    // For small x, sqrt(1 + 2 t) - 1 = t - t^2/2 + t^3/2
    const auto t = (rest + square) * T(0.5), t2 = t * t;
    const auto series = ordered_sum(t, (t * t2 - t2) * T(0.5));
    const auto small = size <= series_below;
    const auto root_high = select(small, series.high, above_one.high),
               root_low = select(small, series.low, above_one.low);
    const auto w = size + root_high, w_low = ((size - w) + root_high) + root_low;
    r = ln_one_plus(Pair{w, w_low}, size) ^ sign_of(x);
    return not_finite(x);
  }
  static void lane(T x, T& r) { r = x + x; }
};

struct AsinhFloat : Asinh<float> {
  static constexpr float ulp = 0.501;
  static constexpr double worst = 0x1.c3523ep+0;
  static constexpr Environment environment = callers_environment;
  QOR_INLINE static auto vector(auto x, auto& r) {
    if (all_zero(x)) {
      r = sign_of(x);
      return x != 0.0f;
    }
    const auto size = widen(abs(x)), square = size * size;
    // 1 + w has no room for a tiny w when it is rounded upwards.
    const auto series = size - size * square * (1 / 6.);
    const auto log = precise_log1p(size + square / (sqrt(square + 1.0) + 1.0));
    // Rounded with its sign, since the caller may round downwards.
    r = narrow(copysign(select(size < 0x1p-12, series, log), widen(x)));
    return not_finite(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dAsinh, la_ha_ep, Asinh<double>)
QOR_UNARY_UNIT(sAsinh, la_ha_ep, AsinhFloat)
QOR_UNARY_STRIDED(sAsinh, la_ha_ep, Asinh<float>)
