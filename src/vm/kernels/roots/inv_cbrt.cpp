// The inverse cube root.
#include <cmath>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/roots/cells.hpp"

namespace qor::vm {
namespace {

// 1/cbrt(x) of a normal x > 0 from a seed y, good to nine bits: with d = 1 - v y^3, it is y (1 - d)^(-1/3).
double from_seed(double x) {
  const auto bits = std::bit_cast<std::uint64_t>(x);
  const int exponent = int(bits >> 52), k = exponent / 3 - 341, rest = exponent % 3;
  const double m = std::bit_cast<double>((bits & 0x000FFFFFFFFFFFFF) | 0x3FF0000000000000), v = m * (1 << rest);
  // 32 (m - 1) to the nearest integer, in the last bits of the sum.
  const auto cell = std::bit_cast<std::uint64_t>(m + (0x1p47 + 1)) & 63;
  const double y = tables::inverse_cbrt_seed[32 * rest + cell], y3 = (y * y) * y;

  const auto high_part = [](double a) { return a * 0x1p37 - (a * 0x1p37 - a); };
  const double v_high = high_part(v), defect = 1.0 - v_high * y3, e = y3 * (v - v_high), d = defect - e;
  // d third + d third_low + series ~ 1/cbrt(1 - d) - 1, |d| <= 1/60, error 2^-60
  const double series =
      polynomial(d, 0x1.c71c71c71c7c6p-3, 0x1.61f9add3d926ep-3, 0x1.26fabb82a92c1p-3, 0x1.ff4c2cad96dcp-4,
                 0x1.c67d1021abd48p-4, 0x1.9b8dcfa1cbb4bp-4, 0x1.76e1b29541c7ap-4) *
      d * d;

  // y + y d/3 + ..., with 1/3 as the sum of two numbers and all but the last sum without loss.
  constexpr double third = 0x1.5556p-2, third_low = -0x1.555555556eeb1p-19;
  const double defect_high = high_part(defect), defect_low = defect - defect_high;
  const double rest_of_series = (defect_low * third + (e * -third + (d * third_low + series))) * y;
  const double linear = (defect_high * y) * third, sum = y + linear, sum_low = (y - sum) + linear;
  return std::ldexp((rest_of_series + sum_low) + sum, -k);
}

template <class T>
struct InvCbrt : Kernel<T> {
  static constexpr float ulp = 0.55f;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.00428ep-123 : 0x1.00000195f1b0bp+21;

  QOR_INLINE static auto vector(auto x, auto& r) {
    if constexpr (sizeof(T) == 4) {
      const auto cell = find_cell<-1, 3>(x, tables::float_cells_minus_1_3);
      r = cell.power(polynomial(cell.t, -1 / 3.0f, 2 / 9.0f, -14 / 81.0f, 35 / 243.0f)) | sign_of(x);
    } else {
      const auto cell = find_cell<-1, 3>(x, tables::double_cells_minus_1_3);
      // t series ~ 1/cbrt(1 + t) - 1, |t| <= 1/65, error 2^-57
      const auto series =
          polynomial(cell.t, -0x1.5555555555555p-2, 0x1.c71c71c71c71cp-3, -0x1.61f9add3c0ca3p-3, 0x1.26fabb85d0196p-3,
                     -0x1.ff4c33f90ef5fp-4, 0x1.c67c9dd3d11bbp-4, -0x1.9b33ca7a65562p-4, 0x1.791d4f50a7b47p-4);
      r = cell.power(series) | sign_of(x);
    }
    return not_normal(x);
  }
  static int lane(T x, T& r) {
    if (x == 0) {
      r = 1 / x;
      return ZEM_SINGULARITY;
    }
    if (!std::isfinite(x)) {
      r = std::isnan(x) ? x / x : 0 / x;
    } else if constexpr (sizeof(T) == 4) {
      // A subnormal float is a normal double.
      Vec<double> root;
      InvCbrt<double>::vector(Vec<double>(x), root);
      r = float(root.v[0][0]);
    } else {
      r = std::copysign(from_seed(std::fabs(x) * 0x1p90) * 0x1p30, x);
    }
    return ZEM_OK;
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dInvCbrt, la_ha_ep, InvCbrt<double>)
QOR_UNARY(sInvCbrt, la_ha_ep, InvCbrt<float>)
