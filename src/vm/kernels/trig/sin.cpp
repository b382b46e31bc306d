// Sin. Beside the nearest multiple n pi of |x|, sin |x| = (-1)^n sin r with a polynomial in r; or, for the highest
// accuracy in double precision, the sum from the nearest step of a table.
#include "vm/kernels/trig/large_floats.hpp"

namespace qor::vm {
namespace {

// Sine in two stages. A level's vector reduces |x|, sums a polynomial or table terms, puts the
// sign of x back and returns the lanes whose argument is too large for that reduction. The wide
// below replaces only the flagged lanes, by a longer reduction, and returns the infinite and NaN
// ones, which lane in Circular can answer.
template <class T>
struct Sin : Circular<T> {
  static constexpr int wide_registers = sizeof(T) == 4 ? 2 : 4;  // floats take twice as many on the way
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    decltype(x) sine;
    // One lane above 2^30, or one whose rounding is in doubt, makes quick_sine false, and Steps
    // then computes the whole vector. For doubles it is false at once.
    if (!quick_sine(abs(x), 0, sine)) sine = Steps<T>::alone(sine_terms(reduce(x)));
    r = select(flagged, sine ^ sign_of(x), r);
    return not_finite(x);
  }
};

template <class Level>
struct ModuloPi : Level {
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), Level::limit); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    using T = typename Level::In;
    // The shifter rounds the quotient to a whole n and leaves its parity in the lowest bit of
    // `number`. For x = 4, 1.27 becomes n = 1 and rest = 4 - pi = 0.8584; its sine 0.7568 is
    // negated, as n is odd.
    const auto size = abs(x), number = size * inverse_pi<T> + integer_shifter<T>;
    const auto rest = subtract(size, number - integer_shifter<T>, Level::pi);
    r = change_sign_if_odd(sine<Level>(rest), number) ^ sign_of(x);
    return unusual(x);
  }
};

struct FloatLow : Sin<float> {
  // 10000/pi is about 3183, below the 4096 up to which products with the parts of pi are exact.
  static constexpr float ulp = 2.6f, limit = float_limit;
  static constexpr double worst = 0x1.22851p+8;
  static constexpr auto& pi = pi_float_fine;
  QOR_INLINE static auto cubic(auto z) { return cubic_float(z); }
};
struct DoubleLow : Sin<double> {
  static constexpr double limit = 0x1p24;
  static constexpr float ulp = 3.7f;
  static constexpr double worst = -0x1.27f77b482c527p+23;
  static constexpr auto& pi = pi_double_fine;
  // r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-52
  QOR_INLINE static auto cubic(auto z) {
    return polynomial(z, -0.16666666666666186, 0.008333333333285542, -0.00019841269825056256, 2.7557316600552628e-06,
                      -2.505188027386288e-08, 1.6048095404959637e-10, -7.373344533110665e-13);
  }
};
struct DoubleFast : Sin<double> {
  static constexpr double limit = 0x1p24;
  static constexpr float ulp = 6.2e7f;
  static constexpr double worst = 0x1.3ec6e3558718bp+12;
  static constexpr auto& pi = pi_double;
  QOR_INLINE static auto cubic(auto z) { return cubic_double_fast(z); }
  // Hides the one in Sin. No sign is put back, since x itself goes in, not |x|.
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    const auto sine = long_sincos(x).sin;
    r = select(flagged, sine.low + sine.high, r);
    return not_finite(x);
  }
};

struct FloatHigh : Sin<float> {
  static constexpr float ulp = 0.61f;
  static constexpr double worst = 0x1.d044bep+12;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), float_limit); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = abs(x), number = size * inverse_pi<float> + integer_shifter<float>;
    const auto sine = narrow(sine_in_double(subtract_in_double(size, number - integer_shifter<float>)));
    // Narrowing has to come first: the parity is in a vector of floats, which must match the sine
    // in type and width.
    r = change_sign_if_odd(sine, number) ^ sign_of(x);
    return unusual(x);
  }
};
struct DoubleHigh : Sin<double> {
  static constexpr float ulp = 0.51f;
  static constexpr double worst = 0x1.53e18ffba4b9ep+15;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), near_turns); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = abs(x);
    r = Steps<double>::alone(sine_terms(reduce_near(size))) ^ sign_of(x);
    return unusual(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sSin, la, ModuloPi<FloatLow>)
QOR_UNARY(sSin, ha, FloatHigh)
QOR_UNARY(sSin, ep, ModuloPi<FastFloatSine<Sin<float>>>)
QOR_UNARY(dSin, la, ModuloPi<DoubleLow>)
QOR_UNARY(dSin, ha, DoubleHigh)
QOR_UNARY(dSin, ep, ModuloPi<DoubleFast>)
