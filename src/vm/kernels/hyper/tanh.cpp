// The hyperbolic tangent: a polynomial of its own on each piece of a binade, up to where the result is 1.
#include <cmath>
#include <limits>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/shared/double_double.hpp"
#include "vm/kernels/shared/everywhere.hpp"
#include "vm/tables/hyperbolic_fit.hpp"

namespace qor::vm {
namespace {

// The row for x >= 0: 2^bits rows a binade from 1/8 on, row 0 below, and the last row for all that follow.
template <int bits, int last, int N>
QOR_INLINE auto piece(Vec<double, N> x) {
  constexpr int shift = 52 - bits;
  constexpr auto below_first = (std::bit_cast<std::int64_t>(0.125) >> shift) - 1;
  // Either half of the 64 bits is kept in its range.
  return as<std::int64_t>(min(max(as<std::int32_t>((as<std::int64_t>(x) >> shift) - below_first), 0), last));
}

template <class T>
struct Tanh : Kernel<T> {
  static void lane(T x, T& r) {
    if (std::isfinite(x)) {
      r = (1 + x) * x;  // tiny
    } else {
      r = x != x ? x + x : std::copysign(T(1), x);
    }
  }
};

struct TanhFloat : Tanh<float> {
  static constexpr float ulp = 0.52;
  static constexpr double worst = 0x1.33aae4p+2;
  template <int N>
  QOR_INLINE static auto vector(Vec<float, N> x, Vec<float, N>& r) {
    // Zeros, and the last piece, which begins at 10: its result is 1.
    if (everywhere(abs(x), [](auto some) { return outside(some, 0x1p-149f, 10); })) {
      r = (as<float>(abs(x) >= 1.0f) & Vec<float, N>(1.0f)) | sign_of(x);
      return not_finite(x);
    }
    const auto size = widen(abs(x));
    const auto c = gather_rows(tables::tanh_sextics, piece<2, 26>(size));
    r = narrow(((((((c[6] * size + c[5]) * size + c[4]) * size + c[3]) * size + c[2]) * size + c[1]) * size) + c[0]) |
        sign_of(x);
    return not_finite(x);
  }
};

struct TanhDouble : Tanh<double> {
  static constexpr float ulp = 0.8;
  static constexpr double worst = 0x1.fbe17352a1074p-5;
  template <int N>
  QOR_INLINE static auto vector(Vec<double, N> x, Vec<double, N>& r) {
    const auto size = abs(x);
    // Below, the products lose digits; the last piece begins at 20, and its result is 1.
    if (everywhere(size, [](auto some) { return outside(some, 0x1p-512, 20); })) {
      const auto tiny = min(size, 0x1p-512);
      r = select(size < 1.0, (tiny + 1.0) * tiny, 1.0) | sign_of(x);
      return not_finite(x);
    }
    const auto [low, high, slope, c2, c3, c4, c5, c6, c7, c8, c9, c10, minus_middle, unused] =
        gather_rows(tables::tanh_decics, piece<3, 59>(size));
    const auto t = size + minus_middle;
    const auto rest = (polynomial(t, c2, c3, c4, c5, c6, c7, c8, c9, c10) * t) * t + low;
    // slope t with twice the digits, then the constant's high part
    const auto slope_high = without_last<32>(slope), slope_low = slope - slope_high;
    const auto t_high = without_last<32>(t), t_low = t - t_high;
    const auto product = slope_high * t_high;
    const auto product_low = (t_high * slope_low + (t_low * slope_high + slope_low * t_low)) + rest;
    const auto [sum, lost] = exact_sum(high, product);
    r = ((lost + product_low) + sum) | sign_of(x);
    return outside(size, 0x1p-512, infinity<double>) & (x != 0.0);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dTanh, la_ha_ep, TanhDouble)
QOR_UNARY(sTanh, la_ha_ep, TanhFloat)
