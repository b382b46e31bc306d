// The hyperbolic sine.
#include "vm/kernels/hyper/cosh_sinh.hpp"

namespace qor::vm {
namespace {

struct SinhDoubleHigh : CoshSinh<double, true> {
  static constexpr float ulp = 0.9;
  static constexpr double worst = 0x1.c47c5713524b9p-4;
  template <int N>
  QOR_INLINE static auto vector(Vec<double, N> x, Vec<double, N>& r) {
    using Reduced = ReducedByLn2<4, N>;
    constexpr double shifter = Reduced::shifter;
    const auto size = abs(x), nearest = size * 1.4426950408889634 + shifter;
    // The first multiple of ln2/16 would cancel too much.
    const Reduced s(size, select(nearest == shifter + 0x1p-4, Vec<double, N>(shifter), nearest));
    const auto z = s.rest(), z2 = z * z;

    const auto [high, low, mirror_high, mirror_low] = gather_rows(tables::half_exp2_mirrored_16, s.row);
    const auto up = s.up(high), down = s.down(mirror_high);
    // The mirror's low part counts as zero where its exponent would fall below the least.
    const auto down_low = s.down(mirror_low) & as<double>(abs(mirror_low) >= as<double>(s.exponent));
    const auto sinh_y = up - down, cosh_y = up + down;
    const auto sinh_y_low = (s.up(low) - ((sinh_y - up) + down)) - down_low;

    const auto linear = cosh_y * z;
    // z + z sinh ~ sinh(z), |z| <= 3 ln2/32, error 2^-61
    const auto sinh = ((z2 * 0.00019843655445827261 + 0.0083333332691419189) * z2 + 0.16666666666671864) * z2;
    // cosh ~ cosh(z) - 1, |z| <= 3 ln2/32, error 2^-65
    const auto cosh =
        (((z2 * 2.4801762009559563e-05 + 0.0013888888970874393) * z2 + 0.041666666666648838) * z2 + 0.5) * z2;
    r = (((cosh * sinh_y + (sinh * linear + sinh_y_low)) + linear) + sinh_y) | sign_of(x);
    return outside(abs(x), 0, 0x1.4ee34p9);  // 669.8
  }
};

struct SinhDoubleLow : CoshSinh<double, true> {
  static constexpr float ulp = 2.2;
  static constexpr double worst = 0x1.dd8af183d583bp-9;
  template <int N>
  QOR_INLINE static auto vector(Vec<double, N> x, Vec<double, N>& r) {
    const ReducedByLn2<7, N> s(x);
    const auto z = s.rest(), z2 = z * z;
    // sinh(k ln2) is 2^k sinh(j ln2/128), and what 2^-j/128 / 2 adds.
    const auto [part, mirror] = gather_pairs(tables::sinh_mirrored_128, s.row);
    const auto row = s.up(part), up = s.up(mirror), down = s.down(mirror);
    const auto sinh_y = (up - down) + row, cosh_y = (up + down) + row;
    // sinh ~ sinh(z), |z| <= ln2/256, error 2^-76
    const auto sinh = ((z2 * 0.008333335370815995 + 0.16666666666666199) * z2) * z + z;
    // cosh ~ cosh(z) - 1, |z| <= ln2/256, error 2^-65
    const auto cosh = (z2 * 0.041666680840909361 + 0.49999999999996786) * z2;
    r = ((cosh_y * sinh + cosh * sinh_y) + sinh_y) | sign_of(x);
    return outside(abs(x), 0, 0x1.61d9ap9);  // 707.7
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dSinh, la_ep, SinhDoubleLow)
QOR_UNARY(dSinh, ha, SinhDoubleHigh)
QOR_UNARY(sSinh, la, CoshSinhFloatLow<true>)
QOR_UNARY(sSinh, ha, CoshSinhFloatHigh<true>)
QOR_UNARY(sSinh, ep, CoshSinhFloatFast<true>)
