// The inverses of erfc and of the normal distribution: erfcinv x = erfinv(1 - x), and -sqrt(2) erfcinv(2 x).
#include <cmath>

#include "vm/kernels/errors/inverse.hpp"

namespace qor::vm {
namespace {

// u is the area under the curve of erfc, of 2 in all; `middle` has the result's sign and is 0 with it.
struct ErfcInv {
  static constexpr int end = 2;
  static constexpr long double factor = 1;
  QOR_INLINE static auto area(auto x) { return x; }
  QOR_INLINE static auto middle(auto u) { return 1 - u; }
  QOR_INLINE static auto middle_low(auto u, auto high) { return (1 - high) - u; }

  static constexpr auto& double_table = tables::erf_inv_exact_4;
  static constexpr auto& float_table = tables::erf_invf_exact_8;
  static constexpr double worst_double = 0x1.0467e9e9a267dp-1, worst_float = 0x1.d2353cp-7,
                          worst_strided = 0x1.7fe25cp-1;
};
struct CdfNormInv {
  static constexpr int end = 1;
  static constexpr long double factor = -1.41421356237309504880L;
  QOR_INLINE static auto area(auto x) { return x + x; }
  QOR_INLINE static auto middle(auto u) { return u - 1; }
  QOR_INLINE static auto middle_low(auto u, auto high) { return u - (high + 1); }

  static constexpr auto& double_table = tables::cdf_norm_inv_exact_4;
  static constexpr auto& float_table = tables::cdf_norm_invf_exact_8;
  static constexpr double worst_double = 0x1.6085a466987c9p-1, worst_float = 0x1.8f2566p-6,
                          worst_strided = 0x1.422544p-2;
};

// Special values; `inside` computes the others.
template <class Function, class T, class Inside>
int inverse(T x, T& r, Inside inside) {
  const T zero = 0;
  if (std::isnan(x)) {
    r = x * x;
  } else if (x == 0 || x == Function::end) {
    r = Function::middle(Function::area(x)) / zero;
    return ZEM_SINGULARITY;
  } else if (!(x > 0 && x < Function::end)) {
    r = zero / zero;
    return ZEM_DOMAIN;
  } else {
    r = inside(x);
  }
  return ZEM_OK;
}

// A polynomial for each part of the way from u to its nearer end.
template <class Function, int parts, class T, int width, int N>
QOR_INLINE Vec<T, N> by_parts(const T (*table)[width], Vec<T, N> x) {
  const auto u = Function::area(x), middle = Function::middle(u), high = head(middle);
  const auto part = part_of<parts>(min(u, 2 - u));
  return exact_inverse(table, part, part.t, {middle, high, Function::middle_low(u, high)});
}

template <class Function>
struct Double : Kernel<double> {
  static constexpr float ulp = 0.51;
  static constexpr double worst = Function::worst_double;
  static constexpr Environment environment = {.x87 = X87::extended_precision};

  template <int N>
  QOR_INLINE static auto vector(Vec<double, N> x, Vec<double, N>& r) {
    r = by_parts<Function, 4>(Function::double_table, x);
    return outside(x, 0x1.00001p-53, Function::end);
  }
  static int lane(double x, double& r) { return inverse<Function>(x, r, near_zero); }

 private:
  // erfcinv u = s P(s)/Q(s) with s = sqrt(-ln u), for 0 < u < 2^-51.
  static double near_zero(double x) {
    const long double s = std::sqrt(-std::log((long double)Function::area(x)));
    // s p/q ~ erfcinv(exp(-s^2)), 5.9 <= s <= 26.6, relative error 2^-66
    const long double p = polynomial(s, 0xb.7f606f5d433e06bp-8L, 0xa.77e5c0a307e3e9bp-4L, 0x8.4226621568f4c54p-2L,
                                     0xe.1d9847fc04716afp-3L, 0x8.e2e2ec0e39ab2e6p-2L, 0x9.756f859c0e09bcfp-3L,
                                     0xf.fbd8cf32c913847p-6L, 0xc.0ae34f98f40e1efp-9L, 0x8.723399f5f86faf6p-13L,
                                     0xa.c0a8b4ded09911cp-19L, 0xb.1ad218d6493cda0p-26L, 0xd.88643d052973a04p-35L);
    const long double q = polynomial(s, 1.0L, 0xd.be70d5e2f51ae0ap-3L, 0xd.25e553201a89316p-2L, 0xb.5d085c9f16c6acap-2L,
                                     0xa.2db5261ab5c189fp-2L, 0x9.c5b137df58e21cdp-3L, 0x8.0f30525e5f374b6p-5L,
                                     0xc.117dcbc925fdd67p-9L, 0x8.733a7456b224ed8p-13L, 0xa.c0db4c401b644b8p-19L,
                                     0xb.1ad334d3371df88p-26L, 0xd.8863f0502afdf45p-35L);
    return double(Function::factor * s * p / q);
  }
};

// ln z for z > 0, to 2^-42; below, sqrt(v) to 2^-40 of itself.
template <int N>
QOR_INLINE Vec<double, N> quick_log(Vec<double, N> z) {
  const auto bits = as<std::uint64_t>(z);
  const auto [reciprocal, log] = gather_pairs(tables::log_steps_16, (bits >> 48) & 15);
  const auto m = as<double>((bits & 0x000FFFFFFFFFFFFF) | 0x3FF0000000000000);
  // The exponent as the last digits of 2^52 + 1023 + e.
  const auto e = as<double>((bits >> 52) | 0x4330000000000000) - (0x1p52 + 1023);
  const auto u = m * reciprocal - 1;
  // u + u^2 bend ~ log(1 + u), |u| <= 1/32, error 2^-41
  const auto bend =
      polynomial(u, -0.5, 0.3333332815664372, -0.2499999410336998, 0.2001825695263497, -0.16684320900397767);
  return (e * 0.6931471805599453 + log) + ((bend * u) * u + u);
}
template <int N>
QOR_INLINE Vec<double, N> quick_root(Vec<double, N> v) {
  // v = scale^2 m with m in [1, 4), for v >= 1.
  constexpr auto one = std::bit_cast<std::uint64_t>(1.0);
  const auto bits = as<std::uint64_t>(v);
  const auto scale = (((bits - one) >> 1) + one) & 0x7FF0000000000000;
  const auto m = as<double>(bits - ((scale - one) << 1));
  const auto [reciprocal, root] = gather_pairs(tables::root_steps_32, (bits >> 48) & 31);
  const auto u = m * reciprocal - 1;
  // polynomial ~ sqrt(1 + u), |u| <= 1/32, error 2^-39
  return (as<double>(scale) * root) * polynomial(u, 1.0, 0.5, -0.12499999263337706, 0.062499987435133186,
                                                 -0.03908862702607046, 0.027372607860466944);
}

// erfinv e as a quotient, for |e| < 7/8 and beyond.
template <class V>
struct Fraction {
  V above, below;
};
template <class V>
QOR_INLINE Fraction<V> inner(V e) {
  const V size = abs(e), w = (size + 0.875) * (size - 0.875);
  // e p ~ erfinv(e) with size = e, 0 <= e <= 1/8, relative error 2^-43
  const V p = polynomial(size * size, 0.8862269254528556, 0.23201366622277247, 0.12755633460153998, 0.08652369094055386,
                         0.06702456814866439);
  // e p1/q1 ~ erfinv(e) with w = e^2 - 49/64, 1/8 <= e <= 7/8, relative error 2^-44
  const V p1 = polynomial(w, 1.2397566172219774, -11.891018087093427, 40.30868893509604, -58.26529300766244,
                          34.39795285063038, -6.541173409811038, 0.17961450959744676);
  const V q1 = polynomial(w, 1.0, -10.452694338280539, 39.66120929452019, -66.93599804137493, 49.63692733458368,
                          -13.78918983644795, 0.9112468451579203);
  const auto away = size >= 0.125;
  return {e * select(away, p1, p), select(away, q1, 1.0)};
}
template <class V>
QOR_INLINE Fraction<V> outer(V e, V distance) {
  // s P(s)/Q(s) with s = sqrt(-ln distance) and the sign of e, at this distance from the end.
  const V s = quick_root(-quick_log(min(distance, 0.125)));
  // s p/q ~ erfcinv(exp(-s^2)), 1.44 <= s <= 10.2, relative error 2^-38
  const V p = polynomial(s, -0.6450464672369585, 44.691295572380426, 92.93161977843073, 164.33735062464936,
                         127.03817107734285, 24.893836758717732, 1.0000462738424927);
  const V q = polynomial(s, 45.919189451305975, 116.47524058138094, 194.821520191325, 200.8678561199943,
                         129.43615693639939, s + 24.902128134969256);
  return {p * copysign(s, e), q};
}

// In doubles, rounded once.
template <class Function, int N>
QOR_INLINE Vec<float, N> by_doubles(Vec<float, N> x) {
  const auto u = Function::area(widen(x)), e = Function::middle(u);
  auto [above, below] = inner(e);
  const auto far = abs(e) >= 0.875;
  if (any(far)) {
    const auto there = outer(e, min(u, 2 - u));
    above = select(far, there.above, above), below = select(far, there.below, below);
  }
  if constexpr (Function::factor != 1) above *= 1.4142135623730951;
  return narrow(above / below);
}

template <class Function>
struct FloatInverse : Kernel<float> {
  static int lane(float x, float& r) {
    return inverse<Function>(x, r, [](float a) { return by_doubles<Function>(Vec<float>(a)).v[0][0]; });
  }
};

// Contiguous arrays are computed in doubles, with the caller's rounding and treatment of subnormal numbers.
template <class Function>
struct Float : FloatInverse<Function> {
  static constexpr float ulp = 0.501;
  static constexpr double worst = Function::worst_float;
  static constexpr int registers = 2;  // twice as many in double
  static constexpr Environment environment = callers_environment;
  template <int N>
  QOR_INLINE static auto vector(Vec<float, N> x, Vec<float, N>& r) {
    r = by_doubles<Function>(x);
    return ~((x > 0) & (x < Function::end));
  }
};

template <class Function>
struct StridedFloat : FloatInverse<Function> {
  static constexpr float ulp = 0.502;
  static constexpr double worst = Function::worst_strided;
  template <int N>
  QOR_INLINE static auto vector(Vec<float, N> x, Vec<float, N>& r) {
    r = by_parts<Function, 8>(Function::float_table, x);
    return outside(x, 0x1.000002p-24f, Function::end);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dErfcInv, la_ha_ep, Double<ErfcInv>)
QOR_UNARY(dCdfNormInv, la_ha_ep, Double<CdfNormInv>)
QOR_UNARY_UNIT(sErfcInv, la_ha_ep, Float<ErfcInv>)
QOR_UNARY_UNIT(sCdfNormInv, la_ha_ep, Float<CdfNormInv>)
QOR_UNARY_STRIDED(sErfcInv, la_ha_ep, StridedFloat<ErfcInv>)
QOR_UNARY_STRIDED(sCdfNormInv, la_ha_ep, StridedFloat<CdfNormInv>)
