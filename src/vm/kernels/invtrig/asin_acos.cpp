// Arc sine and arc cosine, in radians and in half turns.
//
// Near zero by the series asin s = s + s q(s^2). From |x| = 1/2 on by half the angle, with t = (1 - |x|) / 2:
// asin |x| = pi/2 - 2 asin sqrt(t) and acos |x| = 2 asin sqrt(t).
#include "vm/frame/kernel.hpp"
#include "vm/kernels/shared/double_double.hpp"
#include "vm/kernels/shared/everywhere.hpp"

namespace qor::vm {
namespace {

// The series and roots of a precision. A short head has so few bits that its products with estimates and heads of 1/pi
// are exact.
template <class T>
struct Pieces;

template <>
struct Pieces<float> {
  static constexpr float half_pi = 0x1.921fb6p0f, half_pi_low = -0x1.777a5cp-25f;
  // 1/pi as a head, and as a rest that the series in half turns begins with.
  static constexpr float inverse_pi = 0x1.46p-2f, inverse_pi_sine = -4.94902561e-05f,
                         inverse_pi_cosine = inverse_pi_sine;

  QOR_INLINE static auto short_head(auto x) { return without_last<13>(x); }
  // 1/sqrt(t) to 12 bits. The corrections below reach up to a relative error of 1.7 * 2^-12.
  QOR_INLINE static auto inverse_root(auto t) { return without_last<12>(rsqrt_estimate(t)); }
  QOR_INLINE static auto defect(auto minus_root, auto low, auto r) {
    const auto high = short_head(minus_root);
    return ((high * r + 2.0f) + low * r) + (minus_root - high) * r;
  }
  // e correction(e) ~ 1/sqrt(1 - e/2) - 1, |e| <= 0.0017, error 2^-32
  QOR_INLINE static auto correction(auto e) { return 0.25000003f + e * 0.0937500298f; }
  // s + s series(s^2) ~ asin(s), |s| <= 1/2, relative error 2^-26
  QOR_INLINE static auto series(auto y) {
    return series(y, 0.166667923f, 0.0749436766f, 0.0455576926f, 0.0238239374f, 0.0426903032f);
  }
  // s (inverse_pi + inverse_pi_sine + series_in_half_turns(s^2)) ~ asin(s)/pi, |s| <= 1/2, relative error 2^-26
  QOR_INLINE static auto series_in_half_turns(auto y) {
    return series(y, 0.0530520491f, 0.0238553118f, 0.0145014636f, 0.00758339465f, 0.0135887461f);
  }

 private:
  QOR_INLINE static auto series(auto y, float q1, float q2, float q3, float q4, float q5) {
    return (((y * y) * (y * q5 + q4) + (y * q3 + q2)) * y + q1) * y;
  }
};

template <>
struct Pieces<double> {
  static constexpr double half_pi = 0x1.921fb54442d18p0, half_pi_low = 0x1.1a62633145c07p-54;
  static constexpr double inverse_pi = 0x1.45f307p-2, inverse_pi_sine = -2.0598845603958264e-09,
                          inverse_pi_cosine = -2.0598845557518669e-09;

  QOR_INLINE static auto short_head(auto x) { return without_last<26>(x); }
  // 1/sqrt(t) to 13 bits
  QOR_INLINE static auto inverse_root(auto t) { return without_last<40>(rsqrt_estimate(t)); }
  QOR_INLINE static auto defect(auto minus_root, auto low, auto r) { return (minus_root * r + 2.0) + low * r; }
  // e correction(e) ~ 1/sqrt(1 - e/2) - 1, |e| <= 0.0017, error 2^-54
  QOR_INLINE static auto correction(auto e) {
    return polynomial(e, 0.24999999999999725, 0.09374999999999499, 0.039062512973409326, 0.017089852669219818);
  }
  // s + s series(s^2) ~ asin(s), |s| <= 1/2, relative error 2^-54
  QOR_INLINE static auto series(auto y) {
    return series(y, 0.1666666666666473, 0.07500000000425497, 0.04464285677580543, 0.030381960865917483,
                  0.022371723076271322, 0.01736016508782006, 0.013881175183171264, 0.012193412839768863,
                  0.006431771759956202, 0.01977260036715805, -0.016582846167623556, 0.03214361600781685);
  }
  // s (inverse_pi + inverse_pi_sine + series_in_half_turns(s^2)) ~ asin(s)/pi, |s| <= 1/2, relative error 2^-54
  QOR_INLINE static auto series_in_half_turns(auto y) {
    return series(y, 0.05305164769729228, 0.0238732414651387, 0.014210262659225894, 0.009670878505270576,
                  0.007121140626143208, 0.00552591217323582, 0.004418515292652504, 0.0038812838532187983,
                  0.0020472965368717776, 0.006293814172427656, -0.0052784838762195635, 0.010231630752983653);
  }

 private:
  QOR_INLINE static auto series(auto y, double q1, double q2, double q3, double q4, double q5, double q6, double q7,
                                double q8, double q9, double q10, double q11, double q12) {
    const auto y2 = y * y;
    const auto top = (y * q12 + q11) * y2 + (y * q10 + q9), middle = (y * q8 + q7) * y2 + (y * q6 + q5);
    return (((((y2 * y2) * top + middle) * y2 + (y * q4 + q3)) * y + q2) * y + q1) * y;
  }
};

// What a formula has to serve: most arrays hold only sizes from Arc::least to below 1, or to below 1/2.
enum class Reach { below_half, below_one, all };

// The angle of x in [-1, 1], or from |x| = 1/2 on half of it, by its sine.
template <class T, int N>
struct HalfAngle {
  using V = Vec<T, N>;
  V size, minus_2t;       // |x| and |x| - 1
  typename V::Mask near;  // |x| < 1/2
  V t, square;            // square of the sine: x^2 near zero, else t

  QOR_INLINE explicit HalfAngle(V x)
      : size(abs(x)), minus_2t(size - T(1)), near(size < T(0.5)), t(minus_2t * T(-0.5)), square(min(x * x, t)) {}

  // -2 sqrt(t) = high + low, where not near zero. Where |x| may be 1, so may t be 0.
  template <Reach reach>
  QOR_INLINE Pair<V> minus_root() const {
    using P = Pieces<T>;
    if constexpr (reach == Reach::below_half) return {V(T(0)), V(T(0))};
    const V r = P::inverse_root(reach == Reach::below_one ? t : max(t, T(0x1p-60))), head = P::short_head(minus_2t),
            rest = (minus_2t - head) * r;
    const V high = head * r, e = P::defect(high, rest, r);  // 2 (1 - t r^2)
    return {high, P::correction(e) * ((high + rest) * e) + rest};
  }
  // What the arc cosine starts from: a right angle near zero, else two for negative x and none for positive.
  QOR_INLINE V start(V x, T right_angle) const {
    return V(right_angle) - zero_where(near, change_sign(V(right_angle), x));
  }
};
template <class T, int N>
HalfAngle(Vec<T, N>) -> HalfAngle<T, N>;

template <class T>
struct Domain : Kernel<T> {
  // The vector's values serve the ends of [-1, 1] too. NaNs keep their bits, which in a sum of two depend on their
  // order.
  static int lane(T x, T& r) {
    const bool no_number = x != x;
    r = no_number ? x + x : (x - x) / (x - x);
    return no_number ? ZEM_OK : ZEM_DOMAIN;
  }
  QOR_INLINE static auto invalid(auto x) { return above(abs(x), T(1)); }
};

template <class Function>
struct Arc : Domain<typename Function::T>, Function {
  using T = typename Function::T;
  // Below, the first term of each series is the result. In floats the squares would be subnormal, which takes the
  // processor long.
  static constexpr T least = sizeof(T) == 4 ? T(0x1p-30) : T(0x1p-60);

  QOR_INLINE static auto vector(auto x, auto& r) {
    if (!any(outside(abs(x), least, 1))) [[likely]] {
      if (!everywhere(x, [](auto some) { return abs(some) < T(0.5); })) [[likely]]
        r = Function::template formula<Reach::below_one>(x);
      else
        r = Function::template formula<Reach::below_half>(x);
      return decltype(x == x)(0);
    }
    if (!any(abs(x) >= least))
      r = Function::tiny(x);
    else
      r = Function::template formula<Reach::all>(x);
    return Domain<T>::invalid(x);
  }
};

template <class Number>
struct Asin {
  using T = Number;
  using P = Pieces<T>;
  static constexpr float ulp = sizeof(T) == 4 ? 0.8f : 0.9f;
  static constexpr double worst = sizeof(T) == 4 ? -0x1.0c2478p-1 : 0x1.000dfc0f0405ap-1;

  template <Reach reach>
  QOR_INLINE static auto formula(auto x) {
    const HalfAngle s(x);
    const auto [root, rest] = s.template minus_root<reach>();
    const auto high = P::half_pi + root;
    const auto low = ((P::half_pi - high) + root) + (rest + P::half_pi_low);
    const auto v = select(s.near, s.size, rest + root);
    return change_sign((v * P::series(s.square) + zero_where(s.near, low)) + select(s.near, s.size, high), x);
  }
  // Zero for a subnormal number that counts as zero.
  QOR_INLINE static auto tiny(auto x) { return (x + x) * T(0.5); }
};

template <class Number>
struct Acos {
  using T = Number;
  using P = Pieces<T>;
  static constexpr float ulp = sizeof(T) == 4 ? 0.8f : 0.85f;
  static constexpr double worst = sizeof(T) == 4 ? -0x1.0fdbdep-1 : 0x1.362ee3ae0da18p-1;

  template <Reach reach>
  QOR_INLINE static auto formula(auto x) {
    const HalfAngle s(x);
    const auto [root, far_rest] = s.template minus_root<reach>();
    const auto v = select(s.near, s.size, root), rest = zero_where(s.near, far_rest);
    const auto low = rest - change_sign(s.start(x, P::half_pi_low), x);
    return s.start(x, P::half_pi) - change_sign(((v + rest) * P::series(s.square) + low) + v, x);
  }
  QOR_INLINE static auto tiny(auto x) { return decltype(x)(P::half_pi); }
};

// The leading products with 1/pi are exact. Small arguments are scaled up, so that a subnormal result is rounded once.
template <class Number>
struct Asinpi {
  using T = Number;
  using P = Pieces<T>;
  static constexpr float ulp = sizeof(T) == 4 ? 0.8f : 1.0f;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.7f0a26p-125 : 0x1.000a99254737dp-1;

  template <Reach reach>
  QOR_INLINE static auto formula(auto x) {
    const HalfAngle s(x);
    const auto [root, far_rest] = s.template minus_root<reach>();
    const auto v = select(s.near, reach != Reach::all ? s.size : s.size * T(0x1p64), root),
               rest = zero_where(s.near, far_rest);
    const auto v_high = P::short_head(v), product = v_high * P::inverse_pi;
    const auto start = zero_where(s.near, decltype(x)(T(0.5))), high = start + product;
    const auto low = rest * P::inverse_pi + (((start - high) + product) + (v - v_high) * P::inverse_pi);
    const auto series = P::series_in_half_turns(s.square) + P::inverse_pi_sine;
    const auto value = ((rest + v) * series + low) + high;
    return change_sign(reach != Reach::all ? value : value * select(s.near, decltype(x)(T(0x1p-64)), T(1)), x);
  }
  QOR_INLINE static auto tiny(auto x) {
    const auto v = abs(x) * T(0x1p64), v_high = P::short_head(v);
    const auto value = (v * P::inverse_pi_sine + (v - v_high) * P::inverse_pi) + v_high * P::inverse_pi;
    return change_sign(value * T(0x1p-64), x);
  }
};

template <class Number>
struct Acospi {
  using T = Number;
  using P = Pieces<T>;
  static constexpr float ulp = sizeof(T) == 4 ? 0.8f : 0.85f;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.f66794p-2 : 0x1.fffe4dd980a53p-2;

  template <Reach reach>
  QOR_INLINE static auto formula(auto x) {
    const HalfAngle s(x);
    const auto [root, far_rest] = s.template minus_root<reach>();
    const auto v = select(s.near, s.size, root), v_high = P::short_head(v), rest = zero_where(s.near, far_rest);
    const auto series = P::series_in_half_turns(s.square) + P::inverse_pi_cosine;
    const auto value =
        ((v + rest) * series + (rest * P::inverse_pi + (v - v_high) * P::inverse_pi)) + v_high * P::inverse_pi;
    return s.start(x, T(0.5)) - change_sign(value, x);
  }
  QOR_INLINE static auto tiny(auto x) { return decltype(x)(T(0.5)); }
};

// The faster levels: one sum without low parts.
struct FastDouble {
  using T = double;
  QOR_INLINE static auto root(auto t) {
    const auto r = rsqrt_estimate(max(t, 0x1p-100)), h = (t + t) * r, e = r * h - 2.0;
    // The first terms of Pieces<double>::correction, whose e has the other sign.
    return h - (0.24999999999999725 - 0.09374999999999499 * e) * (h * e);
  }
  // s + s series(s^2) ~ asin(s), |s| <= 1/2, relative error 2^-30
  QOR_INLINE static auto series(auto y) {
    const auto y2 = y * y;
    return (((y * 0.03793606048822283 + 0.014101564261929104) * y2 + (y * 0.031911494806822795 + 0.04450169698102671)) *
                y2 +
            (y * 0.07500612269391885 + 0.16666656768980395)) *
           y;
  }
};
struct FastFloat {
  using T = float;
  QOR_INLINE static auto root(auto t) {
    const auto half = sqrt(t);
    return half + half;
  }
  QOR_INLINE static auto series(auto y) { return Pieces<float>::series(y); }
};
struct FastestFloat : FastFloat {
  // s + s series(s^2) ~ asin(s), |s| <= 1/2, relative error 2^-14
  QOR_INLINE static auto series(auto y) { return (y * 0.0960820764f + 0.164515287f) * y + 3.18006023e-05f; }
};

template <class Level>
struct FastAsin : Domain<typename Level::T> {
  using T = typename Level::T;

  QOR_INLINE static auto vector(auto x, auto& r) {
    const HalfAngle s(x);
    const auto v = select(s.near, s.size, Level::root(s.t)), asin = Level::series(s.square) * v + v;
    r = change_sign(select(s.near, asin, Pieces<T>::half_pi - asin), x);
    return Domain<T>::invalid(x);
  }
};

template <class Level>
struct FastAcos : Domain<typename Level::T> {
  using T = typename Level::T;

  QOR_INLINE static auto vector(auto x, auto& r) {
    const HalfAngle s(x);
    const auto v = select(s.near, -s.size, Level::root(s.t));
    r = change_sign(Level::series(s.square) * v + v, x) + s.start(x, Pieces<T>::half_pi);
    return Domain<T>::invalid(x);
  }
};

struct AsinDoubleFast : FastAsin<FastDouble> {
  static constexpr float ulp = 5e6f;
};
struct AcosDoubleFast : FastAcos<FastDouble> {
  static constexpr float ulp = 5e6f;
};
struct AsinFloatFast : FastAsin<FastFloat> {
  static constexpr float ulp = 2.3f;
  static constexpr double worst = 0x1.00c7d4p-1;
};
struct AcosFloatLow : FastAcos<FastFloat> {
  static constexpr float ulp = 1.25f;
  static constexpr double worst = -0x1.007372p-1;
};
struct AcosFloatFast : FastAcos<FastestFloat> {
  static constexpr float ulp = 540;
  static constexpr double worst = 0x1.fffc02p-1;
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dAsin, la_ha, Arc<Asin<double>>)
QOR_UNARY(dAsin, ep, AsinDoubleFast)
QOR_UNARY(sAsin, ha, Arc<Asin<float>>)
QOR_UNARY(sAsin, la_ep, AsinFloatFast)
QOR_UNARY(dAcos, la_ha, Arc<Acos<double>>)
QOR_UNARY(dAcos, ep, AcosDoubleFast)
QOR_UNARY(sAcos, ha, Arc<Acos<float>>)
QOR_UNARY(sAcos, la, AcosFloatLow)
QOR_UNARY(sAcos, ep, AcosFloatFast)
QOR_UNARY(dAsinpi, la_ha_ep, Arc<Asinpi<double>>)
QOR_UNARY(sAsinpi, la_ha_ep, Arc<Asinpi<float>>)
QOR_UNARY(dAcospi, la_ha_ep, Arc<Acospi<double>>)
QOR_UNARY(sAcospi, la_ha_ep, Arc<Acospi<float>>)
