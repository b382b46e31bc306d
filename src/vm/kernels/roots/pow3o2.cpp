// x^(3/2): x times its square root, which float makes from the processor's estimate of 1/sqrt(x) at its best and
// fastest levels; for the high accuracy of double, by cells.
#include <cmath>
#include <limits>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/roots/cells.hpp"
#include "vm/kernels/roots/estimate.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Pow3o2 : ZeroAtZero<T> {
  // From here on the power is infinite, below here it is zero, and below here x is made larger first.
  static constexpr T infinite = sizeof(T) == 4 ? T(0x1.428a3p85) : T(0x1.965fea53d6e3dp682);
  static constexpr T vanishing = sizeof(T) == 4 ? T(0x1p-101) : T(0x1.ffp-717);
  static constexpr T small = sizeof(T) == 4 ? T(0x1p-83) : T(0x1p-680);

  static int lane(T x, T& r) {
    // A negative number is one even where it counts as zero.
    const auto bits = std::bit_cast<IntegerOf<T>>(x);
    if (std::isnan(x)) {
      r = x + x;
    } else if (bits < 0 && bits != std::numeric_limits<IntegerOf<T>>::min()) {
      r = std::numeric_limits<T>::quiet_NaN();
      return ZEM_DOMAIN;
    } else if (x < vanishing || x >= infinite) {
      r = x * x;
    } else if (x < small) {
      r = by_cells(x * T(0x1p60)) * T(0x1p-90);
    } else {
      r = by_cells(x);
    }
    return ZEM_OK;
  }

 private:
  static T by_cells(T x) {
    const auto power = [&](const auto& cell, auto series) {
      const auto [high, low] = gather_pairs(cell.table, cell.reduced.row, power_high);
      return cell.reduced.template scale<3>(((series * cell.t) * high + low) + high).v[0][0];
    };
    if constexpr (sizeof(T) == 4) {
      const auto cell = find_cell<3, 2>(Vec<float>(x), tables::float_cells_3_2);
      // t polynomial ~ sqrt(1 + t)^3 - 1, |t| <= 1/65, error 2^-29
      // The series would end with -0x1.8p-7f. That would gain 1/30 unit, and change last bits.
      return power(cell, polynomial(cell.t, 1.5f, 0.375f, -0.0625f, 0x1.8006ccp-6f, -0x1.8008cap0f));
    } else {
      const auto cell = find_cell<3, 2>(Vec<double>(x), tables::double_cells_3_2);
      // t polynomial ~ sqrt(1 + t)^3 - 1, |t| <= 1/65, error 2^-70
      return power(cell,
                   polynomial(cell.t, 1.5, 0.375, -0x1.000000000024ep-4, 0x1.80000000016f2p-6, -0x1.7fffffa12d892p-7,
                              0x1.bffffed69dbfdp-8, -0x1.20126fdb2336dp-8, 0x1.8c275dde58ddep-9));
    }
  }
};

struct FloatRange : Pow3o2<float> {
  QOR_INLINE static auto beyond(auto x) { return outside(x, 0x1p-68f, 0x1.000002p84f); }
};
struct DoubleRange : Pow3o2<double> {
  QOR_INLINE static auto beyond(auto x) { return outside(x, 0x1p-646, 0x1p682); }
};

struct HighDouble : DoubleRange {
  static constexpr float ulp = 0.58;
  static constexpr double worst = 0x1.37c7b7b91f0d8p+21;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto cell = find_cell<3, 2>(x, tables::double_cells_3_2);
    // t polynomial ~ sqrt(1 + t)^3 - 1, |t| <= 1/65, error 2^-62
    r = cell.power(polynomial(cell.t, 1.5, 0x1.80000000000c6p-2, -0x1.00000000004d4p-4, 0x1.7fffffc21e7d7p-6,
                              -0x1.7fffff677ffeap-7, 0x1.c018c0c6839e2p-8, -0x1.20173e4f13a7fp-8));
    return beyond(x);
  }
};

// Random numbers are made by these, so they go without the estimate, which differs between processors.
template <class Range>
struct ByRoot : Range {
  static constexpr float ulp = 1.3f;
  static constexpr double worst = 0x1.964f7d9e4a6d9p+0;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = sqrt(x) * x;
    return Range::beyond(x);
  }
};

struct FastFloat : FloatRange {
  static constexpr float ulp = 6144;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = (inverse_root_estimate(x) * x) * x;
    return beyond(x);
  }
};
struct HighFloat : FloatRange {
  static constexpr float ulp = 0.56f;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // The root s and h = 1 / (2 s), after a step of Newton's method.
    const auto y = inverse_root_estimate(x), s0 = x * y, h0 = y * 0.5f, e = 0.5f - s0 * h0;
    const auto s = s0 * e + s0, h = h0 * e + h0;
    // x (s + h (x - s^2)), with x and s as two numbers of twelve bits each.
    const auto high_part = [](auto v) { return as<float>(as<std::uint32_t>(v) & 0xFFFFF000); };
    const auto x_high = high_part(x), x_low = x - x_high, s_high = high_part(s), s_low = s - s_high;
    const auto defect = ((x - s_high * s_high) - s_low * s_high) - s * s_low;
    r = x_high * s_high + (s_low * x_high + (x_low * s + (h * x) * defect));
    return beyond(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dPow3o2, la, ByRoot<DoubleRange>)
QOR_UNARY(dPow3o2, ha, HighDouble)
QOR_UNARY(dPow3o2, ep, ByRoot<DoubleRange>)
QOR_UNARY(sPow3o2, la, ByRoot<FloatRange>)
QOR_UNARY(sPow3o2, ha, HighFloat)
QOR_UNARY(sPow3o2, ep, FastFloat)
