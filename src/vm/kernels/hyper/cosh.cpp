// The hyperbolic cosine.
#include "vm/kernels/hyper/cosh_sinh.hpp"

namespace qor::vm {
namespace {

struct CoshDouble : CoshSinh<double, false> {
  // This is 1021 ln2. Further out, subtracting k from the exponent's field of 2^-k / 2 would leave
  // no normal number.
  QOR_INLINE static auto unusual(auto x) { return outside(abs(x), 0, 0x1.61d9ap9); }  // 707.7
};

struct CoshDoubleHigh : CoshDouble {
  static constexpr float ulp = 0.8;
  static constexpr double worst = -0x1.4da4484afe3dcp-11;
  template <int N>
  QOR_INLINE static auto vector(Vec<double, N> x, Vec<double, N>& r) {
    // For x = 1 the nearest multiple is 185/128, so the row is 57, the whole part 1 and z about
    // -0.0018.
    const ReducedByLn2<7, N> s(x);
    const auto z = s.rest(), z2 = z * z;
    const auto [high, low, mirror, unused] = gather_rows(tables::half_exp2_mirrored_128, s.row);
    const auto up = s.up(high), up_low = s.up(low), down = s.down(mirror);
    // sinh ~ sinh(z), |z| <= ln2/256, error 2^-73
    const auto sinh = ((z2 * 0.0083333338154500513 + 0.16666666666667068) * z2) * z + z;
    // cosh ~ cosh(z) - 1, |z| <= ln2/256, error 2^-63
    const auto cosh = (z2 * 0.041666676847894581 + 0.49999999999999067) * z2;
    // Added from small to large: up is never less than down, as the reduction takes |x|. Only up
    // has a low part here.
    r = ((sinh * (up - down) + (cosh * (up + down) + up_low)) + down) + up;
    return unusual(x);
  }
};

struct CoshDoubleLow : CoshDouble {
  static constexpr float ulp = 1.6;
  static constexpr double worst = 0x1.7f93a58ad488bp+2;
  template <int N>
  QOR_INLINE static auto vector(Vec<double, N> x, Vec<double, N>& r) {
    const ReducedByLn2<8, N> s(x);
    // Not rest(): its leading constant has 36 significant digits, and k can have 18 on this finer
    // grid. This one has 35, so the product fits a double's 53. It lies above ln2, so the
    // correction is added.
    const auto z = (s.size - s.k * 0x1.62e42fefcp-1) + s.k * 0x1.c610ca86c3899p-37, z2 = z * z;
    const auto up = s.up(gather(tables::half_exp2_256, s.row));
    // 2^(-j/256) is half of 2^((256 - j)/256), so one table serves both. Row 0 reads entry 256,
    // which the table must therefore have.
    const auto down = s.down(gather(tables::half_exp2_256, 256 - s.row)) * 0.5;
    const auto sinh = up - down, cosh = down + up;
    // sinh_z ~ sinh(z), |z| <= ln2/512, error 2^-57
    const auto sinh_z = (z2 * 0.16666667931939172) * z + z;
    // cosh_z_less_one ~ cosh(z) - 1, |z| <= ln2/512, error 2^-65
    const auto cosh_z_less_one = (z2 * 0.041666680840909361 + 0.49999999999996786) * z2;
    r = (cosh_z_less_one * cosh + sinh_z * sinh) + cosh;
    return unusual(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dCosh, la, CoshDoubleLow)
QOR_UNARY(dCosh, ha, CoshDoubleHigh)
QOR_UNARY(dCosh, ep, CoshDoubleLow)
QOR_UNARY(sCosh, la, CoshSinhFloatLow<false>)
QOR_UNARY(sCosh, ha, CoshSinhFloatHigh<false>)
QOR_UNARY(sCosh, ep, CoshSinhFloatFast<false>)
