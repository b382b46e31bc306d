// The cube root.
#include <cmath>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/roots/cbrt.hpp"

namespace qor::vm {
namespace {

// Takes cube roots by a vector formula for normal numbers, which works on |x| and then puts the
// sign back. Flagged lanes go to `lane`, which answers zeros, infinities and NaN directly. It
// scales subnormal numbers by a power of 2 whose exponent is divisible by 3, so that the root's
// scale comes off exactly.
struct CbrtDouble : Kernel<double> {
  static constexpr float ulp = 0.52f;
  static constexpr double worst = 0x1.402884474695p+1001;

  QOR_INLINE static auto vector(auto x, auto& r) {
    r = cube_root(x) | sign_of(x);
    return not_normal(x);
  }
  static void lane(double x, double& r) {
    if (x == 0) {
      r = std::copysign(0.0, x);
    } else if (!std::isfinite(x)) {
      r = x + x;
    } else {
      // 2^-1074 becomes 2^-774 with the root 2^-258, and the last factor makes that 2^-358.
      const PreciseCbrt<1> root(x * 0x1p300);
      r = std::copysign(root.reduced.scale<1>(root.high + root.low).v[0][0] * 0x1p-100, x);
    }
  }
};

struct CbrtFloat : Kernel<float> {
  static constexpr float ulp = 0.52f;
  static constexpr double worst = 0x1.80dbc2p+2;

  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto cell = find_cell<1, 3>(x, tables::float_cells_1_3);
    r = cell.power(polynomial(cell.t, 1 / 3.0f, -1 / 9.0f, 5 / 81.0f, -10 / 243.0f)) | sign_of(x);
    return not_normal(x);
  }
  static void lane(float x, float& r) {
    if (x == 0) {
      r = x;
    } else if (!std::isfinite(x)) {
      r = x + x;
    } else {
      Vec<float> root;
      // The mask can be ignored: even 2^-149 is scaled to the normal number 2^-23.
      vector(Vec<float>(x * 0x1p126f), root);
      r = root.v[0][0] * 0x1p-42f;
    }
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dCbrt, la_ha_ep, CbrtDouble)
QOR_UNARY(sCbrt, la_ha_ep, CbrtFloat)
