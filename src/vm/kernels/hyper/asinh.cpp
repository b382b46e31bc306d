// The inverse hyperbolic sine: asinh x = ln(1 + w) with w = |x| + (sqrt(x^2 + 1) - 1), and the sign of x.
#include "vm/kernels/hyper/inverse.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Asinh : Kernel<T, sizeof(T) == 4 ? 4 : 6> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.75f : 0.9f;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.6ccf7ap-4 : 0x1.0000013e7c5a8p-9;

  QOR_INLINE static auto vector(auto x, auto& r) {
    if (all_zero(x)) {
      r = sign_of(x);
      return x != T(0);
    }
    const auto size = abs(x);
    // Of doubles, few are so small that they need the series.
    if (sizeof(T) == 8 && !any(outside(size, T(0x1.001p-9), T(0x1p30)))) [[likely]] {
      r = change_sign(ln_one_plus(plus_root(size, root_less_one(size))), x);
      return decltype(x == x)(0);
    }
    const auto bounded = min(size, T(0x1p30));
    // For small x, sqrt(1 + 2 t) - 1 = t - t^2/2 + t^3/2
    const auto [square, rest] = square_of(bounded);
    const auto t = min((rest + square) * T(0.5), 1), t2 = t * t;
    Pair less_one = ordered_sum(t, (t * t2 - t2) * T(0.5));
    const auto by_root = size > (sizeof(T) == 4 ? T(0x1p-4) : T(0x1p-9));
    if (any(by_root & (size < T(0x1p30)))) {
      const auto [high, low] = root_less_one(bounded);
      less_one = {select(by_root, high, less_one.high), select(by_root, low, less_one.low)};
    }
    r = change_sign(ln_one_plus(plus_root(bounded, less_one), size), x);
    return not_finite(x);
  }
  static void lane(T x, T& r) { r = x + x; }

 private:
  template <class V>
  QOR_INLINE static Pair<V> square_of(V size) {
    constexpr int cut = sizeof(T) == 4 ? 13 : 27;
    const V head = without_last<cut>(size);
    return {head * head, (size + head) * (size - head)};
  }
  // sqrt(x^2 + 1) - 1
  template <class V>
  QOR_INLINE static Pair<V> root_less_one(V size) {
    const auto [square, rest] = square_of(size);
    const V y = square + T(1);
    const auto [s, s_low] =
        root(Pair<V>{y, ((T(1) - y) + square) + rest}, [](auto e) { return inverse_root_series(e); });
    return ordered_sum(s - T(1), s_low);
  }
  // w = |x| + that
  template <class V>
  QOR_INLINE static Pair<V> plus_root(V size, Pair<V> less_one) {
    const V w = size + less_one.high;
    return {w, ((size - w) + less_one.high) + less_one.low};
  }
};

struct AsinhFloat : Asinh<float> {
  static constexpr float ulp = 0.501;
  static constexpr double worst = 0x1.c3523ep+0;
  static constexpr Environment environment = callers_environment;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = widen(finite(abs(x))), square = size * size;
    // 1 + w has no room for a tiny w when it is rounded upwards.
    const auto series = size - size * square * (1 / 6.);
    // Rounded with its sign, since the caller may round downwards.
    if (everywhere(x, [](auto some) { return abs(some) < 0x1p-12f; })) {
      r = narrow(copysign(series, widen(x)));
    } else {
      const auto log = precise_log1p(size + square / (sqrt(square + 1.0) + 1.0));
      r = narrow(copysign(select(size < 0x1p-12, series, log), widen(x)));
    }
    return not_finite(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dAsinh, la_ha_ep, Asinh<double>)
QOR_UNARY_UNIT(sAsinh, la_ha_ep, AsinhFloat)
QOR_UNARY_STRIDED(sAsinh, la_ha_ep, Asinh<float>)
