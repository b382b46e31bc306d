// |x|^(2/3): the square of the cube root. The high-accuracy level and, for double, all levels square a root of more
// than the result's precision; calls with increments other than 1 go by cells.
#include <cmath>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/roots/cbrt.hpp"

namespace qor::vm {
namespace {

struct SquaredPrecise : ZeroAtZero<double> {
  static constexpr Environment environment = callers_environment;
  static constexpr float ulp = 0.506f;
  static constexpr double worst = 0x1.41c1aec5bbcf7p+31;

  QOR_INLINE static auto vector(auto x, auto& r) {
    r = normal(x);
    return not_normal(x);
  }
  static void lane(double x, double& r) {
    r = x == 0 || !std::isfinite(x) ? x * x : normal(Vec<double>(x * 0x1p300)).v[0][0] * 0x1p-200;
  }

 private:
  template <int N>
  QOR_INLINE static Vec<double, N> normal(Vec<double, N> x) {
    const PreciseCbrt root(x);
    Pair<Vec<double, N>> c = split(root.high);
    c.low += root.low;
    const auto middle = c.high * c.low;
    return root.reduced.template scale<2>(c.high * c.high + (c.low * c.low + (middle + middle)));
  }
};

struct SquaredDouble : ZeroAtZero<float> {
  static constexpr Environment environment = callers_environment;
  static constexpr float ulp = 0.501f;
  static constexpr int registers = 2;

  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto root = cube_root(widen(x));
    r = narrow(root * root);
    return not_normal(x);
  }
  static void lane(float x, float& r) {
    if (x == 0 || !std::isfinite(x)) {
      r = x * x;
    } else {
      const double root = cube_root(Vec<double>(x)).v[0][0];
      r = float(root * root);
    }
  }
};

// Subnormal numbers and what is no number, for the kernels below.
template <class T>
struct Lanes : ZeroAtZero<T> {
  static void lane(T x, T& r) {
    if (x == 0 || !std::isfinite(x)) {
      r = x * x;
    } else if constexpr (sizeof(T) == 4) {
      const auto cell = find_cell<2, 3>(Vec<float>(x * 0x1p99f), tables::float_cells_2_3, cut_reciprocal);
      r = scaled(cell, polynomial(cell.t, 2 / 3.0f, -1 / 9.0f, 4 / 81.0f, -7 / 243.0f));
    } else {
      const auto cell = find_cell<2, 3>(Vec<double>(x * 0x1p99), tables::double_cells_2_3);
      r = scaled(cell, polynomial(cell.t, 2 / 3.0, -1 / 9.0, 4 / 81.0, -7 / 243.0, 14 / 729.0, -91 / 6561.0,
                                  208 / 19683.0, -494 / 59049.0));
    }
  }

 private:
  // The power of x / 2^99. Here the series is multiplied by t first.
  static T scaled(const auto& cell, auto series) {
    const auto [high, low] = gather_pairs(cell.table, cell.reduced.row, power_high);
    return cell.reduced.template scale<2>(((series * cell.t) * high + low) + high).v[0][0] * T(0x1p-66);
  }
};

template <class T>
struct ByCells : Lanes<T> {
  static constexpr float ulp = 0.54;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.101f42p+31 : 0x1.403acaa2721dfp+22;
  QOR_INLINE static auto vector(auto x, auto& r) {
    if constexpr (sizeof(T) == 4) {
      const auto cell = find_cell<2, 3>(x, tables::float_cells_2_3);
      // t polynomial ~ cbrt(1 + t)^2 - 1, |t| <= 1/65, error 2^-30
      r = cell.power(polynomial(cell.t, 0x1.555556p-1f, -0x1.c72292p-4f, 0x1.949ec6p-5f));
    } else {
      const auto cell = find_cell<2, 3>(x, tables::double_cells_2_3);
      // t polynomial ~ cbrt(1 + t)^2 - 1, |t| <= 1/65, error 2^-60
      r = cell.power(polynomial(cell.t, 0x1.5555555555555p-1, -0x1.c71c71c71cd7p-4, 0x1.948b0fcd71f02p-5,
                                -0x1.d7f791d664b46p-6, 0x1.3aa50b1954e55p-6, -0x1.c69d9bf1d426fp-7,
                                0x1.5a6eaa3effaf7p-7));
    }
    return not_normal(x);
  }
};

// |x| = 2^(3 k + rest) m: the power of m by one polynomial in m - 1.
struct ByPolynomial : Lanes<float> {
  static constexpr float ulp = 2.2f;
  static constexpr double worst = 0x1.49b248p+31;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const Reduced<3, float, x.registers> reduced(x);
    const auto u = reduced.m - 1.0f;
    // power ~ cbrt(1 + u)^2, 0 <= u <= 1, relative error 2^-24
    const auto power = polynomial(u, 0x1.555514p-1f, -0x1.c6ec12p-4f, 0x1.9114dap-5f, -0x1.b80f0ap-6f, 0x1.cc6c82p-7f,
                                  -0x1.5f1cdap-8f, 0x1.07e984p-10f) *
                           u +
                       1.0f;
    const auto row = as<std::int32_t>(reduced.row);  // 32 rest and a cell
    const auto factor = select(row < 32, decltype(x)(1), select(row < 64, decltype(x)(0x1.965feap0f), 0x1.428a3p1f));
    r = reduced.template scale<2>(power * factor);
    return not_normal(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY_UNIT(dPow2o3, la_ha_ep, SquaredPrecise)
QOR_UNARY_STRIDED(dPow2o3, la_ha_ep, ByCells<double>)
QOR_UNARY(sPow2o3, la_ep, ByPolynomial)
QOR_UNARY_UNIT(sPow2o3, ha, SquaredDouble)
QOR_UNARY_STRIDED(sPow2o3, ha, ByCells<float>)
