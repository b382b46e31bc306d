// What Cosh and Sinh share. With |x| = y + z, y the nearest multiple of ln2 on some grid,
//   cosh |x| = cosh y cosh z + sinh y sinh z,  sinh |x| = sinh y cosh z + cosh y sinh z,
// and both are e^|x| / 2 for large arguments.
#pragma once
#include <tables/hyper.hpp>

#include "vm/kernels/explog/exp.hpp"
#include "vm/tables/hyperbolic_fit.hpp"

namespace qor::vm {

// e^x / 2 for x from 80 to where it leaves the range of a double.
inline double half_exp(double x) {
  const double shifted = x * BaseE::steps + integer_shifter<double>, n = shifted - integer_shifter<double>;
  const double p = BaseE::less_one((x - n * BaseE::step_high) - n * BaseE::step_low);
  const auto bits = std::uint32_t(std::bit_cast<std::uint64_t>(shifted));
  const auto [high, low] = tables::exp2_pairs_64[bits & 63];
  // The power of two itself may be too large.
  return ((p * high + low) + high) * power_of_two(int(bits >> 6) - 2) * 2;
}

template <class T, bool odd>
struct CoshSinh : Kernel<T> {
  static int lane(T x, T& r) {
    constexpr T overflow = sizeof(T) == 4 ? T(0x1.65a9fap6f) : T(0x1.633ce8fb9f87ep9);
    constexpr T largest = std::numeric_limits<T>::max(), infinity = std::numeric_limits<T>::infinity();
    if (!std::isfinite(x)) {
      r = odd ? x + x : x * x;
      return ZEM_OK;
    }
    if (std::abs(x) >= overflow) {
      r = odd ? x * largest : infinity;
      return ZEM_OVERFLOW;
    }
    r = T(half_exp(std::abs(x)));
    if (odd) r = std::copysign(r, x);
    return ZEM_OK;
  }
};

// Without a table: y = k ln2, and cosh y and sinh y are sum and difference of 2^k / 2 and 2^-k / 2. `combine` gets z,
// the function's own value at y and the other's.
template <bool odd, class V, class Combine>
QOR_INLINE auto by_powers(V x, V& r, Combine combine) {
  const V size = abs(x);
  const V shifted = size * 1.44269502f + integer_shifter<float>, k = shifted - integer_shifter<float>;
  const V z = (size - k * 0.693115234f) - k * 3.19461833e-05f;
  const auto exponent = as<std::uint32_t>(shifted) << 23;
  const V up = as<float>(0x3F000000 + exponent), down = as<float>(0x3F000000 - exponent);
  const V cosh = up + down, sinh = up - down;
  r = odd ? combine(z, sinh, cosh) | sign_of(x) : combine(z, cosh, sinh);
  return outside(abs(x), 0, 87.3365326f);
}

template <bool odd>
struct CoshSinhFloatLow : CoshSinh<float, odd> {
  static constexpr float ulp = odd ? 2.1f : 1.9f;
  static constexpr double worst = odd ? -0x1.824248p-2 : -0x1.ff53f8p+2;
  QOR_INLINE static auto vector(auto x, auto& r) {
    return by_powers<odd>(x, r, [](auto z, auto own, auto other) {
      const auto z2 = z * z;
      // sinh ~ sinh(z), |z| <= ln2/2, error 2^-27
      const auto sinh = ((z2 * 0.00836667512f + 0.16666542f) * z2) * z + z;
      // cosh ~ cosh(z) - 1, |z| <= ln2/2, error 2^-33
      const auto cosh = ((z2 * 0.00139357557f + 0.0416664556f) * z2 + 0.5f) * z2;
      return (sinh * other + cosh * own) + own;
    });
  }
};

template <bool odd>
struct CoshSinhFloatFast : CoshSinh<float, odd> {
  static constexpr float ulp = odd ? 1100 : 400;
  static constexpr double worst = odd ? 0x1.ffe598p-13 : -0x1.0e53ep+6;
  QOR_INLINE static auto vector(auto x, auto& r) {
    return by_powers<odd>(x, r, [](auto z, auto own, auto other) {
      const auto z2 = z * z;
      // z sinh ~ sinh(z) with other = 1, |z| <= ln2/2, error 2^-15
      // z^2 cosh ~ cosh(z) - 1 with own = 1, |z| <= ln2/2, error 2^-20
      const auto sinh = (z2 * 0.168751448f + 0.999935687f) * other, cosh = (z2 * 0.0421481915f + 0.499963254f) * own;
      return (cosh * z + sinh) * z + own;
    });
  }
};

// A cubic beside each multiple of ln2/16. From 15 ln2 on, the last 16 rows serve with a power of two.
template <bool odd>
struct CoshSinhFloatHigh : CoshSinh<float, odd> {
  static constexpr float ulp = odd ? 0.75f : 0.6f;
  static constexpr double worst = odd ? -0x1.59b548p+0 : 0x1.62be5p+5;
  template <int N>
  QOR_INLINE static auto vector(Vec<float, N> x, Vec<float, N>& r) {
    constexpr float shifter = 0x1.8p19f;
    const auto size = abs(x), shifted = size * 1.44269502f + shifter, k = shifted - shifter;
    const auto z = (size - k * 0.693115234f) - k * 3.19461833e-05f;
    const auto n = as<std::int32_t>(shifted) - std::bit_cast<std::int32_t>(shifter), row = min(n, (n & 15) | 240);
    const auto [w0, w1, w2, w3] = gather_rows(odd ? tables::sinh_cubics : tables::cosh_cubics, row);
    const auto small = ((w3 * z + w2) * z + w1) * z + w0;
    auto large = w2 + w2;
    if (odd) large = select(row > 31, large, size);
    const auto value = as<float>(as<std::uint32_t>(large + small) + (as<std::uint32_t>(n - row) << 19));
    r = odd ? value | sign_of(x) : value;
    return outside(abs(x), 0, 88.7011795f);
  }
};

// |x| = k ln2 + z for doubles: k is a multiple of 2^-bits, whose whole part stands in `exponent`, as the exponent of a
// double.
template <int bits, int N>
struct ReducedByLn2 {
  using V = Vec<double, N>;
  using Bits = Vec<std::uint64_t, N>;
  static constexpr double shifter = 0x1.8p52 / (1 << bits);
  V size, k;
  Bits row, exponent;

  QOR_INLINE explicit ReducedByLn2(V x) : ReducedByLn2(abs(x), abs(x) * 1.4426950408889634 + shifter) {}
  QOR_INLINE ReducedByLn2(V of, V shifted)
      : size(of),
        k(shifted - shifter),
        row(as<std::uint64_t>(shifted) & ((1 << bits) - 1)),
        exponent((as<std::uint64_t>(shifted) << (52 - bits)) & 0x7FF0000000000000) {}

  QOR_INLINE V rest() const { return (size - k * 0x1.62e42fefap-1) - k * 0x1.cf79abc9e3b3ap-40; }
  // a 2^k and a 2^-k
  QOR_INLINE V up(V a) const { return as<double>(as<std::uint64_t>(a) + exponent); }
  QOR_INLINE V down(V a) const { return as<double>(as<std::uint64_t>(a) - exponent); }
};

}  // namespace qor::vm
