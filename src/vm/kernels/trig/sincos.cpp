// SinCos: both of one argument; CIS: both as a complex number.
#include "vm/kernels/trig/large_floats.hpp"

namespace qor::vm {
namespace {

// Sine and cosine from one reduction of |x|. A level's vector fills both results and returns the
// lanes beyond its bound; the wide below replaces the flagged lanes in both and returns the
// infinite and NaN ones. Only the sine gets the sign of x, since the cosine is even.
template <class T>
struct Both : Circular<T> {
  static constexpr int wide_registers = 2;
  QOR_INLINE static auto wide(auto flagged, auto x, auto& sine, auto& cosine) {
    decltype(x) of_size, other;
    // A doubtful lane in either result sends both to Steps, with one angle for the two; the 1 asks
    // for the sine a quarter turn further on, which is the cosine.
    if (!quick_sine_cosine(abs(x), of_size, other)) {
      const auto angle = reduce(x);
      of_size = Steps<T>::joint(sine_terms(angle)), other = Steps<T>::joint(sine_terms(angle, 1));
    }
    sine = select(flagged, of_size ^ sign_of(x), sine);
    cosine = select(flagged, other, cosine);
    return not_finite(x);
  }
};

// The sine beside n pi, and the cosine as the sine beside (n + 1/2) pi or (n - 1/2) pi, which is nearer.
template <class Level>
struct ModuloPi : Level {
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), Level::limit); }
  QOR_INLINE static auto vector(auto x, auto& r_sine, auto& r_cosine) {
    using T = typename Level::In;
    constexpr auto& pi = Level::pi;
    const auto size = abs(x), number = size * inverse_pi<T> + integer_shifter<T>, n = number - integer_shifter<T>;
    // Two parts of pi must go before the side is read. In floats, pi[0] alone is short by 0.00097
    // n, about 3 at n = 3183; after pi[1] less than 0.0005 is missing.
    const auto rough = size - n * pi[0] - n * pi[1], side = sign_of(rough);
    // `side` is a bare sign bit, so the "or" makes 0.5 or -0.5. `other` starts from size again,
    // not from the rounded rest, to stay accurate where the cosine is near zero.
    const auto rest = subtract<2>(rough, n, pi), other = subtract(size, n + (side | T(0.5)), pi);
    r_sine = change_sign_if_odd(sine<Level>(rest), number) ^ sign_of(x);
    // With rest > 0 the cosine of rest is -sin(other), with rest < 0 it is sin(other), hence the
    // xor. For x = 4: n = 1, other = 4 - 1.5 pi = -0.7124, -sin(other) = 0.6536, and odd n makes
    // it -0.6536. The select makes cos 0 exactly 1, which the polynomial at pi/2 need not give.
    r_cosine = select(x != 0, change_sign_if_odd(-sine<Level>(other) ^ side, number), 1);
    return unusual(x);
  }
};

struct FloatLow : Both<float> {
  static constexpr float ulp = 2.9f, limit = float_limit;
  static constexpr double worst = 0x1.194614p+13;
  static constexpr auto& pi = pi_float_fine;
  // r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-23
  QOR_INLINE static auto cubic(auto z) {
    // The first two coefficients differ from those of cubic_float, so sharing that one would
    // change last bits.
    return polynomial(z, -0.16666661202907562f, 0.00833306647837162f, -0.00019809602235909551f, 2.605780537123792e-06f);
  }
};
struct DoubleLow : Both<double> {
  static constexpr double limit = 0x1p23;
  static constexpr float ulp = 3.7f;
  static constexpr double worst = 0x1.ced9606f4c699p-4;
  static constexpr auto& pi = pi_double_fine;
  // r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-52
  QOR_INLINE static auto cubic(auto z) {
    return polynomial(z, -0.16666666666666183, 0.008333333333285186, -0.00019841269824944237, 2.755731658449074e-06,
                      -2.505187912674299e-08, 1.6048055576979365e-10, -7.37280909726507e-13);
  }
};
struct DoubleFast : Both<double> {
  static constexpr double limit = 0x1p23;
  static constexpr float ulp = 6.2e7f;
  static constexpr double worst = 0x1.c121a9286f147p-5;
  static constexpr auto& pi = pi_double;
  QOR_INLINE static auto cubic(auto z) { return cubic_double_fast(z); }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& sine, auto& cosine) {
    const auto both = long_sincos(x);
    sine = select(flagged, both.sin.low + both.sin.high, sine);
    cosine = select(flagged, both.cos.low + both.cos.high, cosine);
    return not_finite(x);
  }
};

struct FloatHigh : Both<float> {
  static constexpr float ulp = 0.61f;
  static constexpr double worst = 0x1.d044bep+12;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), float_limit); }
  QOR_INLINE static auto vector(auto x, auto& sine, auto& cosine) {
    const auto size = abs(x), number = size * inverse_pi<float> + integer_shifter<float>;
    const auto rest = subtract_in_double(size, number - integer_shifter<float>), side = sign_of(rest);
    // Here rest is in double precision, so half of pi can be taken from it directly, towards zero
    // and past it.
    const auto other = rest - (side | 0x1.921fb54442d18p0);
    sine = change_sign_if_odd(narrow(sine_in_double(rest)), number) ^ sign_of(x);
    // No select for x = 0 is needed: an error of 2^-27 is less than half the spacing of floats
    // beside 1, so narrowing gives 1.
    cosine = change_sign_if_odd(narrow(-sine_in_double(other) ^ side), number);
    return unusual(x);
  }
};
struct DoubleHigh : Both<double> {
  static constexpr float ulp = 0.51f;
  static constexpr double worst = 0x1.53e18ffba4b9ep+15;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), near_turns); }
  QOR_INLINE static auto vector(auto x, auto& sine, auto& cosine) {
    const auto size = abs(x);
    const auto angle = reduce_near(size);
    sine = Steps<double>::joint(sine_terms(angle)) ^ sign_of(x);
    cosine = Steps<double>::joint(sine_terms(angle, 1));
    return unusual(x);
  }
};

// cos x + i sin x, as the best level computes them; it reports nothing.
template <class Level>
struct Cis : Level {
  using Out = std::complex<typename Level::In>;
  // The sine comes first in Level's order of results, so the imaginary part is passed before the
  // real one.
  QOR_INLINE static auto vector(auto x, auto& r) { return Level::vector(x, r.im, r.re); }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) { return Level::wide(flagged, x, r.im, r.re); }
  // The status of Level::lane is dropped: an infinite x gives NaN in both parts and no error.
  static void lane(typename Level::In x, Out& r) {
    typename Level::In sine, cosine;
    Level::lane(x, sine, cosine);
    r = {cosine, sine};
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
// FastFloatSine takes Both<float> as its base here, which gives it the wide and the lane with two
// results.
QOR_TWO_RESULTS(sSinCos, la, ModuloPi<FloatLow>)
QOR_TWO_RESULTS(sSinCos, ha, FloatHigh)
QOR_TWO_RESULTS(sSinCos, ep, ModuloPi<FastFloatSine<Both<float>>>)
QOR_TWO_RESULTS(dSinCos, la, ModuloPi<DoubleLow>)
QOR_TWO_RESULTS(dSinCos, ha, DoubleHigh)
QOR_TWO_RESULTS(dSinCos, ep, ModuloPi<DoubleFast>)
QOR_UNARY(cCIS, la_ha_ep, Cis<FloatHigh>)
QOR_UNARY(zCIS, la_ha_ep, Cis<DoubleHigh>)
