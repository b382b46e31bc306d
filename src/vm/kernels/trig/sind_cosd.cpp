// Sind and Cosd. With |x| = 180 n + rest the sine is (-1)^n sin(rest), and with |x| = 180 (n - 1/2) + rest so is the
// cosine. For the highest accuracy in double precision, and for large arguments, the sum from the nearest step of a
// table.
#include <tables/degrees.hpp>

#include "vm/kernels/trig/units.hpp"

namespace qor::vm {
namespace {

// Its sign changed for odd n; a zero is positive.
template <class V>
QOR_INLINE V alternate(V value, V number) {
  return change_sign_if_odd(value, number) + 0;
}

// Beyond the reach of the polynomials: in double precision the sine beside the nearest even degree, and the cosine by
// the sum from the nearest step.
template <int N>
Vec<double, N> large_sind(Vec<double, N> x) {
  using V = Vec<double, N>;
  // Up to 360, and then up to 180 with the other sign.
  V angle = InDegrees<double>::modulo_turn(abs(x));
  angle -= round_to_integral<_MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC>(angle * (1 / 360.)) * 360.0;
  angle = select(angle < 0.0, angle + 360.0, select(angle >= 360.0, angle - 360.0, angle));
  const V sign = select(angle > 180.0, -x, x);
  angle = select(angle >= 180.0, angle - 180.0, angle);
  const V height = max(90.0 - abs(angle - 90.0), 0.0);  // 0 in the stead of a NaN
  const V row = truncated((truncated(height) + 1.0) * 0.5);

  // sin z - z, in degrees, and cos z - 1
  const V z = height - (row + row), w = z * z;
  // odd ~ sin(pi z/180) 180/pi - z with w = z^2, |z| <= 1, error 2^-68
  const V odd = ((w * 2.3727714484388734e-20 - 5.6083314082044215e-15) * (w * w) +
                 (w * 7.732647703125987e-10 - 5.076956996445143e-05)) *
                (z * w);
  // even ~ cos(pi z/180) - 1 with w = z^2, |z| <= 1, error 2^-66
  const V even = ((w * 2.135494303594986e-19 - 3.925831985743095e-14) * (w * w) +
                  (w * 3.866323851562994e-09 - 0.0001523087098933543)) *
                 w;

  const auto index = as<std::int64_t>(row + integer_shifter<double>) & 63;
  const auto [sine, sine_low, slope, slope_low] = gather_rows(tables::sine_even_degrees, index);
  const V z_high = without_last<24>(z);
  const V linear = z_high * slope, sum = sine + linear, error = linear - (sum - sine);
  const V small = z * slope_low + ((z - z_high) * slope + (even * sine + ((slope + slope_low) * odd + sine_low)));
  return copysign((small + error) + sum, sign);
}
template <int N>
Vec<double, N> large_cosd(Vec<double, N> x) {
  return sine_by_table<InDegrees<double>>(InDegrees<double>::modulo_turn(abs(x)), 1);
}
// In single precision the high accuracy of an equivalent argument.
template <int N>
Vec<float, N> large_sind(Vec<float, N> x);
template <int N>
Vec<float, N> large_cosd(Vec<float, N> x);

template <class Level>
struct Sind : Level {
  using T = typename Level::In;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), Level::limit); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = abs(x), number = size * Level::per_degree + integer_shifter<T>, n = number - integer_shifter<T>;
    r = alternate(Level::sine(size, n), number) ^ sign_of(x);
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    r = select(flagged, large_sind(x), r);
    return not_finite(x);
  }
};
template <class Level>
struct Cosd : Level {
  using T = typename Level::In;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), Level::limit); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = abs(x), number = (size + 90) * Level::per_degree + integer_shifter<T>,
               n = number - integer_shifter<T>;
    r = alternate(Level::sine(size, n - T(0.5)), number);
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    r = select(flagged, large_cosd(x), r);
    return not_finite(x);
  }
};

// The largest argument of the polynomials.
struct Float : Circular<float> {
  static constexpr float limit = 16777306;
};
struct DoubleSine : Circular<double> {
  static constexpr double limit = 0x1p26;
};
struct DoubleCosine : Circular<double> {
  static constexpr double limit = 0x1p52;
};

// sin(size - 180 n) by a polynomial in radians.
template <class Level, class Function>
struct ByPolynomial : Function {
  using T = typename Function::In;
  static constexpr T per_degree = T(1) / 180;
  QOR_INLINE static auto sine(auto size, auto n) { return vm::sine<Level>((size - n * 180) * degree<T>.full); }
};

template <class V>
QOR_INLINE V at_most_one(V sine) {
  return max(V(-1), min(V(1), sine));
}

struct FloatLow : ByPolynomial<FloatLow, Float> {
  static constexpr float ulp = 2.3f;
  static constexpr double worst = 0x1.c5c4bp+2;
  // r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-26
  QOR_INLINE static auto cubic(auto z) {
    return polynomial(z, -0.1666666f, 0.008333066f, -0.00019809573f, 2.6057583e-06f);
  }
};
struct FloatFastSine : ByPolynomial<FloatFastSine, Float> {
  static constexpr float ulp = 2700;
  static constexpr double worst = 0x1.92b45cp+5;
  // r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, error 2^-12
  QOR_INLINE static auto cubic(auto z) { return polynomial(z, -0.16596222f, 0.0075742775f); }
};
struct FloatFastCosine : ByPolynomial<FloatFastCosine, Float> {
  static constexpr float ulp = 2700, per_degree = 0x1.6c16cp-8f;
  static constexpr double worst = 0x1.3cde46p+5;
  // r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, error 2^-12
  QOR_INLINE static auto cubic(auto z) { return polynomial(z, -0.165961236f, 0.0075742775f); }
  // Close to 1 the polynomial passes it.
  QOR_INLINE static auto sine(auto size, auto n) { return at_most_one(ByPolynomial::sine(size, n)); }
};
struct FloatHigh : ByPolynomial<FloatHigh, Float> {
  static constexpr float ulp = 0.51f;
  static constexpr double worst = 0x1.6edcb8p+1;
  // r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-35
  QOR_INLINE static auto cubic(auto z) {
    return polynomial(z, -0.16666666626149496, 0.008333331108596777, -0.0001984086820906706, 2.752538438200725e-06,
                      -2.3888908529596174e-08);
  }
  QOR_INLINE static auto sine(auto size, auto n) {
    return narrow(vm::sine<FloatHigh>((widen(size) - widen(n) * 180) * degree<double>.full));
  }
};

template <int N>
Vec<float, N> large_sind(Vec<float, N> x) {
  Vec<float, N> sine;
  Sind<FloatHigh>::vector(InDegrees<float>::modulo_turn(abs(x)), sine);
  return (sine + 0) ^ sign_of(x);
}
template <int N>
Vec<float, N> large_cosd(Vec<float, N> x) {
  Vec<float, N> cosine;
  Cosd<FloatHigh>::vector(InDegrees<float>::modulo_turn(abs(x)), cosine);
  return cosine;
}

template <class Function>
struct DoubleFast : ByPolynomial<DoubleFast<Function>, Function> {
  static constexpr float ulp = 6.2e7f;
  static constexpr double worst = 0x1.e52dd243b6a4p+20;
  // r + r^3 cubic(r^2) ~ sin(r), |r| <= pi/2, relative error 2^-27
  QOR_INLINE static auto cubic(auto z) {
    return polynomial(z, -0.16666658839437162, 0.008333046645248707, -0.0001980808536178708, 2.6022725384503947e-06);
  }
};

// From some 4e8 on, n is rounded so far that the rest may pass 90 degrees, and the polynomial 1.
struct CosdFast : Cosd<DoubleFast<DoubleCosine>> {
  static constexpr int wide_registers = registers;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), 0x1p28); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    Cosd::vector(x, r);
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto, auto x, auto& r) {
    const auto large = Cosd::vector(x, r);
    r = at_most_one(r);
    return any(large) ? Cosd::wide(large, x, r) : large;
  }
};

// A polynomial in degrees. It is a little off at 90, where `one` holds.
template <class V>
QOR_INLINE V sine_of_degrees(V angle, auto one) {
  const V z = angle * angle;
  // angle pi/180 + angle^3 cubic ~ sin(pi angle/180) with z = angle^2, |angle| <= 90, relative error 2^-55
  const V cubic =
      polynomial(z, -8.86096155701298e-07, 1.3496016231632278e-11, -9.78838486158418e-17, 4.1412674151785006e-22,
                 -1.146820104881528e-27, 2.2393530017516324e-33, -3.246532112681558e-39, 3.520145721942178e-45);
  return select(one, copysign(V(1), angle), cubic * z * angle + angle * degree<double>.full);
}
template <class Function>
struct DoubleLow : Function {
  static constexpr float ulp = 3.05f;
  static constexpr double worst = 0x1.289fb2ccd72d8p+2;
  static constexpr double per_degree = 1 / 180.0;
  QOR_INLINE static auto sine(auto size, auto n) {
    const auto rest = size - n * 180;
    return sine_of_degrees(rest, abs(rest) > 89.99999914622634);
  }
};
// cos|x| = (-1)^n sin(90 - |rest|)
struct CosdLow : Cosd<DoubleLow<DoubleCosine>> {
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = abs(x), number = size * per_degree + integer_shifter<double>,
               n = number - integer_shifter<double>;
    const auto rest = abs(size - n * 180);
    r = alternate(sine_of_degrees(90 - rest, rest <= 8.537736462515938e-07), number);
    return unusual(x);
  }
};

struct SindHigh : SineByTable<InDegrees<double>> {
  static constexpr double worst = 0x1.c689e08e2868bp-4;
  static int lane(double x, double& r) {
    r = std::copysign(tiny(x), x);
    return std::isfinite(x) ? ZEM_OK : Circular::lane(x, r);
  }
  // x pi/180, with parts kept clear of the subnormal numbers.
  static double tiny(double x) {
    constexpr double scale = 0x1p120;
    constexpr auto& unit = degree<double>;
    const auto high = [](double y) { return std::bit_cast<double>(std::bit_cast<std::uint64_t>(y) >> 32 << 32); };
    if (std::fabs(x) < std::numeric_limits<double>::min()) {
      const double x_high = high(x), rest = x * scale * unit.rest + (x - x_high) * scale * unit.head;
      return x_high * unit.head + rest / scale;
    }
    const double scaled = x * scale, first = high(scaled) * unit.head;
    const double rest = scaled * unit.rest + (scaled - high(scaled)) * unit.head, result = (rest + first) / scale;
    return std::fabs(result) >= std::numeric_limits<double>::min() ? result : first / scale + rest / scale;
  }
};
struct CosdHigh : CosineByTable<InDegrees<double>> {
  static constexpr double worst = 0x1.6a75d23d626e7p+16;
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sSind, la, Sind<FloatLow>)
QOR_UNARY(sSind, ha, Sind<FloatHigh>)
QOR_UNARY(sSind, ep, Sind<FloatFastSine>)
QOR_UNARY(dSind, la, Sind<DoubleLow<DoubleSine>>)
QOR_UNARY(dSind, ha, SindHigh)
QOR_UNARY(dSind, ep, Sind<DoubleFast<DoubleSine>>)

QOR_UNARY(sCosd, la, Cosd<FloatLow>)
QOR_UNARY(sCosd, ha, Cosd<FloatHigh>)
QOR_UNARY(sCosd, ep, Cosd<FloatFastCosine>)
QOR_UNARY(dCosd, la, CosdLow)
QOR_UNARY(dCosd, ha, CosdHigh)
QOR_UNARY(dCosd, ep, CosdFast)
