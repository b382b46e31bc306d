// erfc and the normal distribution are areas under a bell curve beyond y:
//
//              whole   curve              y
//   erfc x     2       exp(-t^2)          x
//   Phi x      1       exp(-t^2 / 2)      -x
//
// From the nearest node a of |y|, area(a + d) = area(a) - slope(a) (d + bend d). All of it is 2^scale times as large
// until the end, so that a subnormal result is rounded only once.
#pragma once
#include <cmath>

#include "vm/kernels/errors/node.hpp"

namespace qor::vm {

// The whole area, y, and v times the factor h of the curve exp(-h t^2).
struct OfErfc {
  static constexpr int whole = 2;
  QOR_INLINE static auto argument(auto x) { return x; }
  QOR_INLINE static auto times_h(auto v) { return v; }
};
struct OfNormal {
  static constexpr int whole = 1;
  QOR_INLINE static auto argument(auto x) { return -x; }
  QOR_INLINE static auto times_h(auto v) { return v * 0.5f; }
};

// What the kernels of one function share. From `end` on results are 0, but for `area_at_end`.
template <class Function, class T>
struct Tail : Kernel<T> {
  QOR_INLINE static auto unusual(auto x) { return ~(Function::argument(x) < Function::end); }
  // Where all results vanish, `vector` needn't run.
  QOR_INLINE static auto wide(auto flagged, auto, auto&) { return flagged; }

  // The area beyond y from the one beyond |y|: for a negative y, the rest of the whole.
  template <int scale, int N>
  QOR_INLINE static Vec<T, N> result(Vec<T, N> x, Vec<T, N> area) {
    constexpr T half = power_of_two<T>(scale) * Function::whole / 2;
    const auto sign = sign_of(Function::argument(x));
    return (area + ((sign | half) - half)) * (sign | power_of_two<T>(-scale));
  }

  static int lane(T x, T& r) {
    const T y = Function::argument(x);
    r = std::isnan(x) ? x * x : 0;
    if (y == Function::end && Function::area_at_end > 0) {
      volatile double area = Function::area_at_end;
      r = T(area);  // which may flush it to zero
      return ZEM_OK;
    }
    return std::isfinite(x) ? ZEM_UNDERFLOW : ZEM_OK;
  }
};

// The bend times d, less what the area lacks: in hd = h d and p = h a d.
// bend(p, d, d, 0) ~ d mean(2 p, d^2) - d with d = 1/128, |p| <= 0.08, error 2^-35
template <int N>
QOR_INLINE Vec<float, N> bend(Vec<float, N> p, Vec<float, N> hd, Vec<float, N> d, Vec<float, N> lacking) {
  const auto in_p = (((0.133432686f - p * 0.0444792174f) * p - 0.333333224f) * p + 0.666666508f) * (p * p) - p;
  const auto in_d2 = (0.501043618f - p * 0.400745422f) * p - 0.33333239f;
  return in_p * d + (((in_d2 * hd) * d) * d - lacking);
}
// bend(p, d, d, 0) ~ d mean(2 p, d^2) - d with d = 1/256, |p| <= 0.11, error 2^-64
template <int N>
QOR_INLINE Vec<double, N> bend(Vec<double, N> p, Vec<double, N> hd, Vec<double, N> d, Vec<double, N> lacking) {
  const auto d2 = hd * d;
  const auto in_p = polynomial(p, 0.6666666666666666, -0.33333333333332643, 0.13333333333332972, -0.044444444449306376,
                               0.01269841269996854, -0.003174601973211448, 0.000705467092246341, -0.0001412146358348142,
                               2.5675727386570868e-05);
  const auto in_d2 = polynomial(p, 0.49999999999987876, -0.40000000021009396, 0.22222222233991368, -0.09523800253623586,
                                0.033333301231169614, -0.009889631094958537, 0.002543015084349679);
  const auto in_d4 = polynomial(p, 0.10000000036784655, -0.16666613107665604, 0.14285672088530488, -0.08352235381293759,
                                0.03711722516152693);
  const auto in_d6 = p * 0.04191893381011647 - 0.024019784703071118;
  const auto cubic = in_d2 * p + ((in_d6 * d2 + in_d4) * d2 - 0.33333333333325893);
  return (in_p * (p * p) - p) * d + (cubic * (d2 * d) - lacking);
}

// The area to half a unit in the last place and a little more; the function says how much.
template <class Function>
struct ExactTail : Function {
  using T = typename Function::In;
  QOR_INLINE static auto vector(auto x, auto& r) {
    constexpr T last = T(std::size(Function::exact_table) - 1) / Function::steps;
    const auto [at, d, index] = from_node<Function::steps>(abs(x), last);
    const auto [area, slope_high, slope_low, lacking] = gather_rows(Function::exact_table, index);
    // The product of d and the slope's high part has no error, the difference one that is known.
    const auto first = d * slope_high, rest = area - first, error = first - (area - rest);
    const auto others =
        bend(Function::times_h(at) * d, Function::times_h(d), d, lacking) * (slope_high + slope_low) + slope_low * d;
    r = Function::template result<Function::exact_scale>(x, rest - (others + error));
    return Function::unusual(x);
  }
};

}  // namespace qor::vm
