// Tanpi and Tand: by the sum from the nearest step of a table; or, for the lower accuracies of Tanpi, by a quotient of
// polynomials beside the nearest multiple of a half.
#include "vm/kernels/trig/tangent.hpp"
#include "vm/kernels/trig/units.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Tanpi : Circular<T> {
  using Unit = InHalfTurns<T>;
  using Reciprocal = ByProduct;
  static float tiny(float x) { return x * half_turn<float>.full; }
  static double tiny(double x) { return tiny_half_turns(x); }
};
template <class T>
struct Tand : Circular<T> {
  using Unit = InDegrees<T>;
  using Reciprocal = std::conditional_t<sizeof(T) == 4, BySum, ByProduct>;
  static T tiny(T x) { return T(x * degree<double>.full); }
};

// Level::tangent gives 0 at a whole number of half turns, and no finite number at a pole.
template <class Level>
struct ByTable : Level {
  using T = typename Level::In;
  using Unit = typename Level::Unit;

  // The tangent at `near`, an argument equivalent to x.
  template <class V>
  QOR_INLINE static V at(V near, V x) {
    constexpr int half_turn_bit = std::countr_zero(unsigned(Steps<T>::per_turn)) - 1;
    constexpr T infinity = std::numeric_limits<T>::infinity(), largest = std::numeric_limits<T>::max();
    const auto place = Unit::place(near);
    const V value = Level::tangent(place);
    const V turned = as<T>(place.step << (8 * sizeof(T) - 1 - half_turn_bit));
    return select(above(abs(value), largest), turned | infinity, select(value == 0, turned ^ sign_of(x), value));
  }
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), Unit::near) | tiny_lanes<Unit>(abs(x)); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = at(x, x);
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    r = select(flagged, at(Unit::modulo_turn(x), x), r);
    return not_finite(x) | tiny_lanes<Unit>(abs(x));
  }
  static int lane(T x, T& r) {
    r = Level::tiny(x);
    return std::isfinite(x) ? ZEM_OK : Level::lane(x, r);
  }
};

template <class Function>
struct High : Function {
  // Arguments below Unit::small are one product with the unit: up to 0.66 units off in Tand, and in Tanpi 0.75 where
  // results are subnormal doubles, 0.97 for floats.
  static constexpr float ulp = 0.53f;
  static constexpr double worst = -0x1.d2f1c20f1161p+1;
  QOR_INLINE static auto tangent(const auto& place) {
    const auto angle = in_radians(place, Function::Unit::radians);
    return vm::tangent<typename Function::Reciprocal>(tangent_rows<typename Function::In>(angle.step), angle.r,
                                                      angle.low);
  }
};

// The lower accuracies of Tand take the part in radians as one number r. A row has the pole (0), its coefficient (2)
// and a polynomial, whose constant is (3) and whose slope (5) + (6).
struct TandFloatLow : Tand<float> {
  static constexpr float ulp = 1.6f;
  static constexpr double worst = 0x1.663556p+6;
  QOR_INLINE static auto tangent(const auto& place) {
    const auto r = place.part * degree<float>.full;
    return vm::tangent<BySum>(tangent_rows<float>(place.step), r, decltype(r)(0));
  }
};
struct TandFloatFast : Tand<float> {
  static constexpr float ulp = 7.1f;
  static constexpr double worst = 0x1.d85988p+9;
  QOR_INLINE static auto tangent(const auto& place) {
    const auto row = tangent_rows<float>(place.step);
    const auto r = place.part * degree<float>.full, d = row[0] - r, y = reciprocal_estimate(d), pole = row[2] * y;
    return (tangent_slope(row, r) * r + (row[5] * r + row[3])) + ((1 - d * y) * pole + pole);
  }
};
struct TandDoubleLow : Tand<double> {
  static constexpr float ulp = 3.5f;
  static constexpr double worst = 0x1.eab5f7fee31ap+5;
  QOR_INLINE static auto tangent(const auto& place) {
    const auto row = tangent_rows<double>(place.step);
    const auto r = place.part * degree<double>.full, pole = 1 / (row[0] - r) * row[2];
    return tangent_slope(row, r) * r + (pole + (row[5] * r + row[3]));
  }
};
struct TandDoubleFast : Tand<double> {
  static constexpr float ulp = 4.3e7f;
  static constexpr double worst = -0x1.c14c0f0c45fe3p+7;
  QOR_INLINE static auto tangent(const auto& place) {
    const auto row = tangent_rows<double>(place.step);
    const auto r = place.part * degree<double>.full, pole = 1 / (row[0] - r) * row[2];
    return (pole + ((row[6] + row[5]) * r + row[3])) + r * r * (row[8] * r + row[7]);
  }
};

// With x = k/2 + rest, tan(pi x) is P/Q for even k and -Q/P for odd k.
template <class Level>
struct ModuloHalf : Level {
  using T = typename Level::In;
  static constexpr int registers = sizeof(T) == 4 ? 2 : 4;
  static constexpr T halves = integer_shifter<T> / 2;  // sums with it are multiples of a half

  QOR_INLINE static auto at(auto size) {
    constexpr int top = 8 * sizeof(T) - 1;
    const auto number = size + halves, rest = size - (number - halves);
    const auto k = as<IntegerOf<T>>(number), odd = k << top;
    // Zeros and poles change their sign with each half turn.
    return divide(Level::quotient(rest), odd) ^ sign_of(as<T>(select(rest == 0, k << (top - 1), odd)));
  }
  // Up to there sums with `halves` have its exponent.
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), sizeof(T) == 4 ? T(0x1p21) : T(0x1p50)); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = at(abs(x)) ^ sign_of(x);
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    r = select(flagged, at(InHalfTurns<T>::modulo_turn(abs(x))) ^ sign_of(x), r);
    return not_finite(x);
  }
};
struct TanpiFloatLow : Tanpi<float> {
  static constexpr float ulp = 3.6f;
  static constexpr double worst = 0x1.fa6b02p-3;
  // quotient(r) ~ tan(pi r), |r| <= 1/4, relative error 2^-24
  QOR_INLINE static auto quotient(auto r) {
    const auto z = r * r;
    return TangentQuotient{polynomial(z, 3.1415918f, -2.9704552f) * r,
                           polynomial(z, 0.99999976f, -4.2353992f, 0.9465094f)};
  }
};
struct TanpiFloatFast : Tanpi<float> {
  static constexpr float ulp = 650;
  static constexpr double worst = 0x1.68df9cp-2;
  // quotient(r) ~ tan(pi r), |r| <= 1/4, relative error 2^-14
  QOR_INLINE static auto quotient(auto r) {
    const auto z = r * r;
    return TangentQuotient{polynomial(z, 3.1415915f, -2.1509767f) * r, polynomial(z, 1.0f, -3.9713206f)};
  }
};
struct TanpiDoubleLow : Tanpi<double> {
  static constexpr float ulp = 4.1f;
  static constexpr double worst = 0x1.ff488a224e251p-3;
  // quotient(r) ~ tan(pi r), |r| <= 1/4, relative error 2^-53
  QOR_INLINE static auto quotient(auto r) {
    const auto z = r * r;
    return TangentQuotient{
        polynomial(z, 3.141592653589793, -4.13641768244687, 1.0489121066453733, -0.05408489221685898) * r,
        polynomial(z, 1.0, -4.606530775404735, 2.500879093645549, -0.3002109331991897, 0.004747861737469035)};
  }
};
struct TanpiDoubleFast : Tanpi<double> {
  static constexpr float ulp = 1.5e6f;
  static constexpr double worst = 0x1.45f2d214e09f4p-18;
  // quotient(r) ~ tan(pi r), |r| <= 1/4, relative error 2^-32
  QOR_INLINE static auto quotient(auto r) {
    const auto z = r * r;
    return TangentQuotient{polynomial(z, 3.1415926540626216, -3.456367686944523, 0.33138764124750075) * r,
                           polynomial(z, 1.0, -4.390064063733811, 1.5603310701145856)};
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sTanpi, la, ModuloHalf<TanpiFloatLow>)
QOR_UNARY(sTanpi, ha, ByTable<High<Tanpi<float>>>)
QOR_UNARY(sTanpi, ep, ModuloHalf<TanpiFloatFast>)
QOR_UNARY(dTanpi, la, ModuloHalf<TanpiDoubleLow>)
QOR_UNARY(dTanpi, ha, ByTable<High<Tanpi<double>>>)
QOR_UNARY(dTanpi, ep, ModuloHalf<TanpiDoubleFast>)

QOR_UNARY(sTand, la, ByTable<TandFloatLow>)
QOR_UNARY(sTand, ha, ByTable<High<Tand<float>>>)
QOR_UNARY(sTand, ep, ByTable<TandFloatFast>)
QOR_UNARY(dTand, la, ByTable<TandDoubleLow>)
QOR_UNARY(dTand, ha, ByTable<High<Tand<double>>>)
QOR_UNARY(dTand, ep, ByTable<TandDoubleFast>)
