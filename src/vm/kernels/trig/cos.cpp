// Cos. Beside the nearest odd multiple m pi/2 of |x|, cos x is the sine of the rest, up to its sign; or, for the
// highest accuracy in double precision, the sum from the nearest step of a table.
#include "vm/kernels/trig/large_floats.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Cos : Circular<T> {
  static constexpr int wide_registers = sizeof(T) == 4 ? 2 : 4;  // floats take twice as many on the way
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    decltype(x) cosine;
    if (!quick_sine(abs(x), 1, cosine)) cosine = Steps<T>::alone(sine_terms(reduce(x), 1));
    r = select(flagged, cosine, r);
    return not_finite(x);
  }
};

// As the sine of Sin, but with the products in another order.
template <class Level>
QOR_INLINE auto sine_for_cos(auto r) {
  const auto z = r * r;
  return z * r * Level::cubic(z) + linear<Level>(r);
}

// cos x = (-1)^n sin(|x| + pi/2 - n pi)
template <class Level>
struct FloatModuloPi : Level {
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), float_limit); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    constexpr float half_pi = 0x1.921fb6p0f;
    const auto size = abs(x), ahead = size + half_pi, number = ahead * inverse_pi<float> + integer_shifter<float>;
    const auto rest = subtract(size, number - integer_shifter<float> - 0.5f, Level::pi);
    r = select(ahead != half_pi, change_sign_if_odd(sine_for_cos<Level>(rest), number), 1);
    return unusual(x);
  }
};
struct FloatLow : Cos<float> {
  static constexpr float ulp = 2.6f;
  static constexpr double worst = 0x1.d1476ep+6;
  static constexpr auto& pi = pi_float_fine;
  QOR_INLINE static auto cubic(auto z) { return cubic_float(z); }
};
struct FloatFast : Cos<float> {
  static constexpr float ulp = 2540, first = 0.9998853206634521f;
  static constexpr double worst = 0x1.e24f64p+9;
  static constexpr auto& pi = pi_float;
  // first r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-12
  QOR_INLINE static auto cubic(auto z) { return polynomial(z, -0.1659211963415146f, 0.007576601579785347f); }
};

// cos x = (-1)^n sin(pi/2 - |x| - n pi)
template <class Level>
struct DoubleModuloPi : Level {
  static constexpr double half_pi = 0x1.921fb54442d18p0;
  QOR_INLINE static auto unusual(auto x) { return above(abs(half_pi - abs(x)), 0x1p23); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = abs(x), behind = half_pi - size, number = behind * inverse_pi<double> + integer_shifter<double>;
    const auto rest = -subtract(size, 0.5 - (number - integer_shifter<double>), Level::pi);
    r = select(behind != half_pi, change_sign_if_odd(sine_for_cos<Level>(rest), number), 1);
    return unusual(x);
  }
};
struct DoubleLow : Cos<double> {
  static constexpr float ulp = 3.7f;
  static constexpr double worst = 0x1.d8b4d421e88eap+16;
  static constexpr auto& pi = pi_double_fine;
  // r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-52
  QOR_INLINE static auto cubic(auto z) {
    return polynomial(z, -0.16666666666666183, 0.00833333333328519, -0.00019841269824944275, 2.755731658449074e-06,
                      -2.505187912674299e-08, 1.6048055576979365e-10, -7.37280909726507e-13);
  }
};
struct DoubleFast : Cos<double> {
  static constexpr float ulp = 6.2e7f;
  static constexpr double worst = 0x1.c121a9286f147p-5;
  static constexpr auto& pi = pi_double;
  QOR_INLINE static auto cubic(auto z) { return cubic_double_fast(z); }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    const auto cosine = long_sincos(x).cos;
    r = select(flagged, cosine.low + cosine.high, r);
    return not_finite(x);
  }
};

struct FloatHigh : Cos<float> {
  static constexpr float ulp = 0.61f;
  static constexpr double worst = 0x1.14438ap+13;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), float_limit); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = abs(x), number = (size + 0x1.921fb6p0f) * inverse_pi<float> + integer_shifter<float>;
    const auto rest = subtract_in_double(size, number - integer_shifter<float> - 0.5f);
    r = change_sign_if_odd(narrow(sine_in_double(rest)), number);
    return unusual(x);
  }
};
struct DoubleHigh : Cos<double> {
  static constexpr float ulp = 0.51f;
  static constexpr double worst = -0x1.77ccfc28e77a6p+15;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), near_turns); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = abs(x);
    r = Steps<double>::alone(sine_terms(reduce_near(size), 1));
    return unusual(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sCos, la, FloatModuloPi<FloatLow>)
QOR_UNARY(sCos, ha, FloatHigh)
QOR_UNARY(sCos, ep, FloatModuloPi<FloatFast>)
QOR_UNARY(dCos, la, DoubleModuloPi<DoubleLow>)
QOR_UNARY(dCos, ha, DoubleHigh)
QOR_UNARY(dCos, ep, DoubleModuloPi<DoubleFast>)
