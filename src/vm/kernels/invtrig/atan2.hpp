// The arc tangent of one and of two arguments, in radians and in half turns.
//
// The accurate levels turn the point (|x|, |y|) back by the angle of one of five centres and add what remains by its
// series. The faster levels take the smaller part over the larger one and a polynomial for all such quotients.
#pragma once
#include <limits>
#include <tables/atan2.hpp>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/invtrig/scalar_atan2.hpp"
#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm::angle {

// A point of the first quadrant turned back by its centre's angle, and the tangent t of the angle that remains.
template <class T, int N>
struct Turned;

template <int N>
struct Turned<double, N> {
  using V = Vec<double, N>;
  Vec<std::uint64_t, N> centre;  // 0 to 4: y/x is near centre / 2, or large
  V t, high, low;                // t = high + low

  // a + b as a head and the rest.
  QOR_INLINE static Pair<V> halves(V a, V b) {
    const Pair<V> sum = ordered_sum(a, b);
    const V high = head(sum.high);
    return {high, (sum.high - high) + sum.low};
  }

  QOR_INLINE Turned(V y, V x) {
    // How many bounds lie below y/x, by high words.
    const auto above = [&](double bound) { return as<std::int32_t>(y) > as<std::int32_t>(x * bound); };
    centre = as<std::uint64_t>(-(above(7 / 16.) + above(11 / 16.) + above(19 / 16.) + above(39 / 16.))) >> 32;
    const auto [cx, cy] = gather_pairs(tables::atan_centre, centre);

    // t = n / d
    const V y_high = head(y), y_low = y - y_high, x_high = head(x), x_low = x - x_high;
    const Pair<V> n = halves(y_high * cx - x_high * cy, y_low * cx - x_low * cy);
    const Pair<V> d = halves(x_high * cx + y_high * cy, x_low * cx + y_low * cy);

    // 1/d = r + correction, from the defect e = d r - 1 by -e + e^2 - ... + e^6.
    const V r = wide_reciprocal_estimate(d.high), e = d.low * r + (d.high * r - 1.0);
    const V e2 = e * e, first = e2 - e, correction = (first + first * (e2 * e2 + e2)) * r;
    high = n.high * r;
    low = n.low * r + (correction * n.high + n.low * correction);
    t = high + low;
  }
};

template <int N>
struct Turned<float, N> {
  using V = Vec<float, N>;
  typename V::Mask from_half, from_one, from_two, from_infinity;  // which centres y/x has reached
  Vec<double, 2 * N> t;

  QOR_INLINE V at_centre(float half, float one, float two, float infinity) const {
    const V low = select(from_one, V(one), as<float>(from_half) & V(half));
    return select(from_infinity, V(infinity), select(from_two, V(two), low));
  }

  QOR_INLINE Turned(V y, V x)
      : from_half(y >= x * 0.375f), from_one(y >= x * 0.72f), from_two(y >= x * 1.75f), from_infinity(y > x * 2.6875f) {
    const V cx = zero_where(from_infinity, V(1)), cy = at_centre(0.5f, 1, 2, 1);
    const V n = y * cx - x * cy, d = x * cx + y * cy;
    const auto r = widen(reciprocal_estimate(d)), e = 1.0 - widen(d) * r;
    t = ((e * e + 1.0) * (e * r + r)) * widen(n);
  }
};
template <class T, int N>
Turned(Vec<T, N>, Vec<T, N>) -> Turned<T, N>;

// t + t series(t) ~ atan(t), |t| <= 7/16, relative error 2^-57
template <int N>
QOR_INLINE Vec<double, N> series(Vec<double, N> t) {
  const auto s = t * t, s2 = s * s;
  const auto even = polynomial(s2, 0.19999999999992654, 0.11111111053617004, 0.07692257854969578, 0.05873828916435921,
                               0.044291178811409156, 0.013620346040990536);
  const auto odd = polynomial(s2, -0.33333333333333315, -0.1428571428479737, -0.09090906973094913, -0.06665880662004371,
                              -0.05199019199118939, -0.03183624515899973);
  return (even * s + odd) * s;
}
// t + t series(t) ~ atan(t), |t| <= 3/8, relative error 2^-26
template <int N>
QOR_INLINE Vec<float, N> series(Vec<float, N> t) {
  const auto s = t * t, s2 = s * s;
  return ((s2 * 0.0849974826f + 0.199868128f) * s + (-0.333331466f - s2 * 0.139947146f)) * s;
}

// The angle as ((series(t) * factor + low) + high) + centre.
template <class V>
struct Terms {
  V t, factor, low, high, centre;
};

// Each adds the terms for a point whose x is negative where `left` holds, so that half a turn less them is its angle.
struct Radians {
  // The floats here have 21 bits, which leaves room for those of a sum; what they lack stands in the low parts.
  template <class T>
  static constexpr T half_turn = sizeof(T) == 4 ? T(0x1.921fcp1) : T(0x1.921fb54442d18p1);

  template <int N>
  QOR_INLINE static Terms<Vec<double, N>> terms(const Turned<double, N>& p, Vec<double, N> left) {
    const auto [angle, angle_low] = gather_pairs(tables::atan_centre_angle, p.centre);
    return {p.t, p.t, (p.low + angle_low) + (left & Vec<double, N>(-0x1.1a64p-53)), p.high, angle};
  }
  template <int N>
  QOR_INLINE static Terms<Vec<float, N>> terms(const Turned<float, N>& p, Vec<float, N> left) {
    const auto high = narrow(p.t), low = narrow(p.t - widen(high));
    const auto angle = p.at_centre(0x1.dac67p-2f, 0x1.921fbp-1f, 0x1.1b6e2p0f, 0x1.921fbp0f);
    const auto angle_low = p.at_centre(0x1.586edp-28f, 0x1.5110bp-23f, -0x1.b451p-22f, 0x1.5110bp-22f);
    return {high, high, (low + angle_low) + (left & Vec<float, N>(0x1.5777a6p-20f)), high, angle};
  }
  static double scalar(double y, double x) { return scalar_atan2(y, x); }
};

struct HalfTurns {
  template <class T>
  static constexpr T half_turn = 1;

  template <int N>
  QOR_INLINE static Terms<Vec<double, N>> terms(const Turned<double, N>& p, Vec<double, N>) {
    const auto [angle, angle_low] = gather_pairs(tables::atanpi_centre_angle, p.centre);
    // t / pi, with 1/pi in two parts too.
    const auto t_high = head(p.t), t_low = (p.t - t_high) + (p.low - (p.t - p.high));
    const auto [high, low] =
        ordered_sum(t_high * 0x1.45f307p-2, t_low * 0x1.45f306dc9c883p-2 - t_high * 0x1.1b1bbead603d9p-29);
    return {p.t, high, low + angle_low, high, angle};
  }
  template <int N>
  QOR_INLINE static Terms<Vec<float, N>> terms(const Turned<float, N>& p, Vec<float, N>) {
    const auto scaled = p.t * 0x1.45f306dc9c883p-2;
    const auto high = narrow(scaled), low = narrow(scaled - widen(high));
    const auto angle = p.at_centre(0x1.2e4052p-3f, 0.25f, 0x1.68dfd8p-2f, 0.5f);
    const auto angle_low = p.at_centre(-0x1.31067cp-30f, 0, -0x1.d9df3p-27f, 0);
    const auto sum = ordered_sum(angle, high);
    return {narrow(p.t), high, low + angle_low, sum.low, sum.high};
  }
  static double scalar(double y, double x) { return scalar_atan2pi(y, x); }
};

// The angle of (x, y) from that of (|x|, |y|).
template <class V>
QOR_INLINE V in_quadrant(V angle, V y, V x, typename V::Element half_turn) {
  const V left = as<typename V::Element>(x < V(0));
  return ((angle ^ sign_of(left)) + (left & V(half_turn))) | sign_of(y);
}

// The sizes of a point's parts. If one is no number, it is among them.
template <class V>
struct Sizes {
  using T = typename V::Element;
  V y, x, larger = max(x, y), smaller = min(y, x);

  // Whether a formula doesn't serve the point: the larger part lies outside [from, below), or the smaller one is less
  // than `least` without being zero.
  QOR_INLINE auto beyond(Bound<T> from, Bound<T> below, V least) const {
    return outside(larger, from, below) | (above(least, smaller) & (smaller != V(0)));
  }
};

template <class T, class Unit>
struct Angle : Kernel<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.9f : 0.85f;

  QOR_INLINE static auto vector(auto y, auto x, auto& r) {
    using V = decltype(x);
    const Sizes<V> size{abs(y), abs(x)};
    const Terms<V> a = Unit::terms(Turned(size.y, size.x), as<T>(x < V(0)));
    const V angle = ((series(a.t) * a.factor + a.low) + a.high) + a.centre;
    r = in_quadrant(angle, y, x, Unit::template half_turn<T>);
    return size.beyond(lowest, highest, least_beside(size.larger));
  }
  static void lane(T y, T x, T& r) { r = T(Unit::scalar(y, x)); }

 protected:
  static constexpr T lowest = sizeof(T) == 4 ? T(0x1p-103) : T(0x1p-906),
                     highest = sizeof(T) == 4 ? T(0x1p123) : T(0x1p961);

 private:
  // Parts of a quotient below 2^-959 could underflow; floats are divided as doubles.
  template <int N>
  QOR_INLINE static auto least_beside(Vec<double, N> larger) {
    return max(larger * 0x1p-959, lowest);
  }
  template <int N>
  QOR_INLINE static auto least_beside(Vec<float, N>) {
    return Vec<float, N>(lowest);
  }
};

template <class T, class Unit>
struct OneArgument : Angle<T, Unit> {
  QOR_INLINE static auto vector(auto x, auto& r) {
    Angle<T, Unit>::vector(x, decltype(x)(1), r);
    return outside(abs(x), Angle<T, Unit>::lowest, Angle<T, Unit>::highest) & (x != T(0));
  }
  static void lane(T x, T& r) { Angle<T, Unit>::lane(x, 1, r); }
};

template <class T>
struct Atan : OneArgument<T, Radians> {
  static constexpr double worst = sizeof(T) == 4 ? 0x1.8021e8p-2 : 0x1.bfaa823ca62cep-2;
};

template <class T>
struct Atanpi : OneArgument<T, HalfTurns> {
  static constexpr double worst = sizeof(T) == 4 ? 0x1.72c80cp-2 : 0x1.a0c0f59a9e5e9p-2;
};

template <class T>
struct Atan2 : Angle<T, Radians> {
  static constexpr double worst[] = {sizeof(T) == 4 ? 0x1.382c8ep-1 : 0x1.5322cc01257cap+0,
                                     sizeof(T) == 4 ? 0x1.92b9dp-2 : 0x1.8712350e1541dp+1};
};

template <class T>
struct Atan2pi : Angle<T, HalfTurns> {
  static constexpr double worst[] = {sizeof(T) == 4 ? 0x1.594566p-2 : 0x1.d899dc1d3117bp-3,
                                     sizeof(T) == 4 ? 0x1.de0ca4p-1 : 0x1.2294a115afebcp-1};
  // The origin is an error here, though its angle has a value.
  static int lane(T y, T x, T& r) {
    Angle<T, HalfTurns>::lane(y, x, r);
    return y == 0 && x == 0 ? ZEM_DOMAIN : ZEM_OK;
  }
};

// The faster levels: how they divide, and their atan t for |t| <= 1.
struct FastDouble {
  using T = double;
  static constexpr float ulp = 4.3f;  // for nearly equal parts, else 3.5
  static constexpr double worst[] = {0x1.bcab29da0e947p-54, 0x1.bc41f4d2294b8p-54};
  QOR_INLINE static auto quotient(auto n, auto d) { return n / d; }
  // atan(t) ~ atan(t), 0 <= t <= 1, relative error 2^-53
  QOR_INLINE static auto atan(auto t) {
    const auto s = t * t, s2 = s * s, s4 = s2 * s2;
    const auto p1 = polynomial(s4, -0.3333333333333111, -0.09090900647684413, -0.052386340991051356,
                               -0.025751168869183702, -0.0011535851065971401);
    const auto p2 = polynomial(s4, 0.19999999999696316, 0.076922076093376, 0.04672288106685626, 0.016904062013301985,
                               0.00022068738617221664);
    const auto p3 = polynomial(s4, -0.14285714269196445, -0.06665825857290697, -0.040890779973668384,
                               -0.009130331732910191, -2.001862183482302e-05);
    const auto p4 =
        polynomial(s4, 0.11111110634359174, 0.05877142369044074, 0.03400874285883992, 0.0038271503181785626);
    return ((p3 * s + p2) * s2 + (p1 * s + p4 * s4)) * t + t;
  }
};
struct FastestDouble {
  using T = double;
  static constexpr float ulp = 2.3e7f;
  QOR_INLINE static auto quotient(auto n, auto d) {
    const auto r = wide_reciprocal_estimate(d), e = d * r - 1.0;
    return ((e * e - e) * r + r) * n;
  }
  // atan(t) ~ atan(t), 0 <= t <= 1, relative error 2^-28
  QOR_INLINE static auto atan(auto t) {
    const auto s = t * t, s2 = s * s;
    const auto odd = polynomial(s2, -0.3333328302138168, -0.14261727144416822, -0.08373722167114864,
                                -0.03073538896825735, -0.001744677935340833);
    const auto even = polynomial(s2, 0.9999999975964405, 0.1999824773672677, 0.1094087900142272, 0.05748661919552888,
                                 0.010687668252723471);
    return (odd * s + even) * t;
  }
};
struct FastFloat {
  using T = float;
  static constexpr float ulp = 3.9f;
  static constexpr double worst[] = {0x1.2304f6p-1, 0x1.2be39ap-1};
  QOR_INLINE static auto quotient(auto n, auto d) { return n / d; }
  // atan(t) ~ atan(t), 0 <= t <= 1, relative error 2^-24
  QOR_INLINE static auto atan(auto t) {
    const auto s = t * t, s2 = s * s;
    const auto odd = polynomial(s2, -0.333330423f, -0.141975284f, -0.0744441226f, -0.0155730704f);
    const auto even = polynomial(s2, 1.0f, 0.199919209f, 0.10614863f, 0.0419345051f, 0.00271873176f);
    return (odd * s + even) * t;
  }
};
struct FastestFloat {
  using T = float;
  static constexpr float ulp = 4000;
  QOR_INLINE static auto quotient(auto n, auto d) {
    const auto r = reciprocal_estimate(d);
    return ((2.0f - d * r) * r) * n;
  }
  // atan(t) ~ atan(t), 0 <= t <= 1, relative error 2^-12
  QOR_INLINE static auto atan(auto t) {
    const auto s = t * t, s2 = s * s;
    return ((-0.325505346f - s2 * 0.043525815f) * s + (s2 * 0.154571936f + 0.999775231f)) * t;
  }
};

template <class Level>
struct FastAtan2 : Level {
  using T = typename Level::T;
  using In = T;
  using Out = T;

  QOR_INLINE static auto vector(auto y, auto x, auto& r) {
    using V = decltype(x);
    const Sizes<V> size{abs(y), abs(x)};
    // pi/2 - atan(x/y) from the diagonal on.
    const auto flat = size.y < size.x;
    const V t = Level::quotient(select(flat, size.y, -size.x), size.larger);
    r = in_quadrant(Level::atan(t) + zero_where(flat, V(half_turn / 2)), y, x, half_turn);
    return size.beyond(lowest, highest, V(lowest));
  }
  static void lane(T y, T x, T& r) { r = T(scalar_atan2(y, x)); }

 private:
  static constexpr T half_turn = T(0x1.921fb54442d18p1);
  static constexpr T lowest = sizeof(T) == 4 ? T(0x1p-125) : T(0x1p-1020),
                     highest = sizeof(T) == 4 ? T(0x1p123) : T(0x1p993);
};

// Unlike the angle of (1, x), it takes x = 1 as it is.
struct FastAtan : Kernel<float> {
  static constexpr float ulp = FastestFloat::ulp;

  QOR_INLINE static auto vector(auto x, auto& r) {
    using V = decltype(x);
    const V size = abs(x);
    const auto flat = size <= 1.0f;
    const V t = select(flat, size, FastestFloat::quotient(V(-1), size));
    r = (FastestFloat::atan(t) + zero_where(flat, V(0x1.921fb6p0f))) | sign_of(x);
    return size == std::numeric_limits<float>::infinity();
  }
  static void lane(float x, float& r) { r = float(scalar_atan2(x, 1)); }
};

}  // namespace qor::vm::angle
