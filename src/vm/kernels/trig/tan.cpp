// Tan. Beside the nearest multiple n pi/2 of |x|, tan |x| is P/Q for even n and -Q/P for odd n, with polynomials in the
// rest. For the highest accuracy in double precision, and for large arguments, the sum from the nearest step of a
// table.
#include "vm/kernels/trig/radians.hpp"
#include "vm/kernels/trig/tangent.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Tan : Circular<T> {};

template <class Level>
struct ModuloHalfPi : Level {
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), Level::limit); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    using T = typename Level::In;
    constexpr T two_over_pi = 2 * inverse_pi<T>;
    const auto size = abs(x), number = size * two_over_pi + integer_shifter<T>;
    const auto value = Level::quotient(subtract(size, number - integer_shifter<T>, Level::half_pi));
    const auto odd = as<IntegerOf<T>>(number) << (8 * sizeof(T) - 1);
    r = divide(value, odd) ^ as<T>(odd) ^ sign_of(x);
    return unusual(x);
  }
};

// Products of n with all parts of pi/2 but the last are exact for n up to 8192, and in double precision 2^18. The
// limits lie below that.
struct FloatLow : Tan<float> {
  static constexpr float ulp = 4, limit = 8256;
  static constexpr double worst = 0x1.d8ec76p+12;
  static constexpr float half_pi[] = {1.5703125f, 0x1.fb4p-12f, 0x1.444p-24f, 0x1.68c234p-39f};
  // quotient(r) ~ tan(r), |r| <= pi/4, relative error 2^-25
  QOR_INLINE static auto quotient(auto r) {
    const auto z = r * r;
    return TangentQuotient{(0.9999997615814209f - 0.09580174088478088f * z) * r,
                           polynomial(z, 0.9999997615814209f, -0.42913565039634705f, 0.009716848842799664f)};
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    const auto angle = reduce(x);
    const auto value = tangent<ByProduct>(tangent_rows<float>(angle.step), angle.r + angle.low, decltype(x)(0));
    r = select(flagged, value ^ sign_of(x), r);
    return not_finite(x);
  }
};

struct FloatHigh : Tan<float> {
  static constexpr float ulp = 0.95f;
  static constexpr double worst = 0x1.f044b6p+1;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), float_limit); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    constexpr float two_over_pi = 2 * inverse_pi<float>;
    const auto size = abs(x), number = size * two_over_pi + integer_shifter<float>, n = number - integer_shifter<float>;
    const auto rest = subtract_in_double(size, n * 0.5f), z = rest * rest;
    const auto odd = as<std::int32_t>(number) << 31;
    // value ~ tan(rest) with z = rest^2, |rest| <= pi/4, relative error 2^-25
    const TangentQuotient value{rest - rest * 0.0958017723 * z, polynomial(z, 1.0, -0.429135777, 0.00971685835)};
    r = narrow(divide(value, widen(odd))) ^ as<float>(odd) ^ sign_of(x);
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    const auto angle = reduce(x);
    r = select(flagged, tangent<BySum>(tangent_rows<float>(angle.step), angle.r, angle.low) ^ sign_of(x), r);
    return not_finite(x);
  }
};

struct DoubleHigh : Tan<double> {
  static constexpr float ulp = 0.55f;
  static constexpr double worst = 0x1.333dfdbed6402p+16;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), near_turns); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = abs(x);
    const auto angle = reduce_near(size);
    const auto sum = angle.r + angle.low, low = (angle.r - sum) + angle.low;
    r = tangent<ByProduct>(tangent_rows<double>(angle.step), sum, low) ^ sign_of(x);
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    const auto angle = reduce(x);
    r = select(flagged, tangent<ByProduct>(tangent_rows<double>(angle.step), angle.r, angle.low) ^ sign_of(x), r);
    return not_finite(x);
  }
};

// The other levels in double precision take the same sum without its low parts, and the argument with its sign.
struct DoubleLarge : Tan<double> {
  static constexpr double limit = 128000;
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    const auto angle = reduce(x);
    const auto rest = (angle.r + angle.low) ^ sign_of(x);
    const auto row = tangent_rows<double>(select(as<std::int64_t>(x), -angle.step, angle.step));

    // 1/d = y (1 + e + e^2 + e^3 + e^4)
    const auto d = row[0] - rest, y = reciprocal_estimate(d), d_high = head(d);
    const auto e = (1 - d_high * y) - (d - d_high) * y, z = e * e, reciprocal = (z * y + y) * (e + z) + y;

    const auto value = tangent_slope(row, rest) * rest + (reciprocal * row[2] + (row[5] * rest + row[3]));
    r = select(flagged, value, r);
    return not_finite(x);
  }
};
struct DoubleLow : DoubleLarge {
  static constexpr float ulp = 4;
  static constexpr double worst = -0x1.dda8ab3b2d9p+3;
  static constexpr double half_pi[] = {0x1.921fb5444p0, 0x1.68c234c4cp-39, 0x1.98a2e03707345p-77};
  // quotient(r) ~ tan(r), |r| <= pi/4, relative error 2^-54
  QOR_INLINE static auto quotient(auto r) {
    const auto z = r * r;
    return TangentQuotient{
        polynomial(z, -0.12828347003747023, 0.002805918199721425, -7.483634564165939e-06) * z * r + r,
        polynomial(z, 1.0, -0.46161680337080113, 0.02334485265658722, -0.00020844803827304198)};
  }
};
struct DoubleFast : DoubleLarge {
  static constexpr float ulp = 2.3e5f;
  static constexpr double worst = 0x1.757b3b16fa1f2p+16;
  static constexpr double half_pi[] = {0x1.921fb4p0, 0x1.4442dp-24, 0x1.8469898cc517p-48};
  // quotient(r) ~ tan(r), |r| <= pi/4, relative error 2^-35
  QOR_INLINE static auto quotient(auto r) {
    const auto z = r * r;
    return TangentQuotient{polynomial(z, 1.155903417888681, -0.12872306814578047, 0.0012427749419586368) * r,
                           polynomial(z, 1.1559034178631502, -0.5140242055125616, 0.018463698006558116)};
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sTan, la_ep, ModuloHalfPi<FloatLow>)
QOR_UNARY(sTan, ha, FloatHigh)
QOR_UNARY(dTan, la, ModuloHalfPi<DoubleLow>)
QOR_UNARY(dTan, ha, DoubleHigh)
QOR_UNARY(dTan, ep, ModuloHalfPi<DoubleFast>)
