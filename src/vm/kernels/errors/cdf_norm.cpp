// The normal distribution Phi x = erfc(-x/sqrt 2)/2.
#include "vm/kernels/errors/tail.hpp"

namespace qor::vm {
namespace {

// Takes Phi from tables of the area under the curve's tail at evenly spaced nodes. |x| is split
// into the node `at` and an offset d, and the area at the node is lessened by slope d (1 + bend),
// the piece between the two; `result` gets x as well, since the table goes by |x| alone. The first
// two structs hold the constants for ExactTail, and those derived from them bring shorter formulas
// of their own. Their `vector` returns unusual(x), the mask of elements that r doesn't settle.
struct CdfNormFloat : Tail<CdfNormFloat, float>, OfNormal {
  static constexpr float ulp = 0.84;
  static constexpr double worst = -0x1.9e7dd8p+3;
  // Phi(-14.1701851) is just above 2^-150, half the smallest subnormal float, so that it still
  // rounds to 2^-149.
  static constexpr float end = 14.1701851f;
  static constexpr double area_at_end = 0x1p-149;
  static constexpr auto& exact_table = tables::normalf_exact_64;
  static constexpr int steps = 64, exact_scale = 64;
};
struct CdfNormDouble : Tail<CdfNormDouble, double>, OfNormal {
  static constexpr float ulp = 0.76;
  static constexpr double worst = 0x1.cdaeabffd57f4p-4;
  static constexpr double end = 38.485408335567335, area_at_end = 0x1p-1074;
  static constexpr auto& exact_table = tables::normal_exact_128;
  static constexpr int steps = 128, exact_scale = 128;
};

// The other levels have one table in each precision; the fast one takes every other node.
struct CdfNormFloatFast : CdfNormFloat {
  // These hide the inherited constants only for users of this struct: Tail has CdfNormFloat as its
  // parameter and sees that one's.
  static constexpr float ulp = 180;
  static constexpr double worst = -0x1.897fecp+3;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [at, d, index] = from_node<32>(abs(x), 14.1875f);
    // Nodes are 1/32 apart here but 1/64 in the table: |x| = 1 is node 32 and entry 64.
    const auto [area, slope] = gather_pairs(tables::normalf_64, index << 1);
    // The density at `at` + t d is the node's times exp(-u t - t^2 d^2/2), and mean is the average
    // of that factor for t from 0 to 1. Leaving out d^2 costs about d^2/6, here up to 4e-5.
    const auto u = at * d;
    // bend ~ mean(u, 0) - 1, |u| <= 0.23, error 2^-16
    const auto bend = ((0.167293593f - u * 0.0418408178f) * u - 0.499996513f) * u;
    r = result<48>(x, area - (bend * slope + slope) * d);
    return unusual(x);
  }
};

struct CdfNormFloatLow : CdfNormFloat {
  static constexpr float ulp = 1.6;
  static constexpr double worst = -0x1.2c3c6p+3;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // The steps are the table's own, so the index serves unchanged, and |u| stays within
    // 14.1875/128 = 0.111.
    const auto [at, d, index] = from_node<64>(abs(x), 14.1875f);
    const auto [area, slope] = gather_pairs(tables::normalf_64, index);
    const auto u = at * d;
    // bend ~ mean(u, d^2/2) - 1 with d = 1/128, |u| <= 0.12, error 2^-24
    const auto in_u = (((u * 0.00834078528f - 0.0417014435f) * u + 0.166666597f) * u - 0.499999881f) * u;
    // The d^2 term, near -d^2/6, reaches 1e-5, too much to leave out at this level.
    const auto bend = in_u + (d * d) * (u * 0.125347942f - 0.167292997f);
    r = result<48>(x, area - (bend * slope + slope) * d);
    return unusual(x);
  }
};

struct CdfNormDoubleFast : CdfNormDouble {
  static constexpr float ulp = 3e6;
  static constexpr double worst = -0x1.292fffffffdf5p+5;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [at, d, index] = from_node<64>(abs(x), 38.5);
    const auto [area, slope] = gather_pairs(tables::normal_128, index << 1);
    // `first` is the step's area if the density stayed as at the node. The correction by bend is
    // small beside it, and so are bend's errors.
    const auto u = at * d, first = slope * d;
    // bend ~ mean(u, d^2/2) - 1 with d = 1/128, |u| <= 0.31, error 2^-30
    const auto in_d2 =
        polynomial(u, -0.16665437033398192, 0.12499139258046472, -0.05054190707199492, 0.014031116148495016);
    const auto in_u = polynomial(u, 0.166666668468198, -0.04166666731012225, 0.008333253861751773,
                                 -0.0013888741291414501, 0.00019928882331276897, -2.4914234950031343e-05);
    // in_u begins with the u^2 term and in_d2 holds what multiplies d^2; -u/2, the largest term,
    // stands apart.
    const auto bend = in_u * (u * u) + (in_d2 * (d * d) - u * 0.49999999999533284);
    r = result<128>(x, area - (bend * first + first));
    return unusual(x);
  }
};

struct CdfNormDoubleLow : CdfNormDouble {
  static constexpr float ulp = 1.85;
  static constexpr double worst = -0x1.27b7b48fd906bp+5;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [at, d, index] = from_node<128>(abs(x), 38.5);
    const auto [area, slope] = gather_pairs(tables::normal_128, index);
    const auto u = at * d, d2 = d * d, first = slope * d;
    // bend ~ mean(u, d^2/2) - 1 with d = 1/256, |u| <= 0.16, error 2^-53
    const auto in_u =
        polynomial(u, 0.16666666666666294, -0.041666666666665256, 0.008333333334427321, -0.0013888888891016096,
                   0.00019841261152255243, -2.4801575769844717e-05, 2.7582877546535433e-06, -2.7583350893914007e-07);
    const auto in_d4 =
        polynomial(u, 0.024999851187922896, -0.020833226189996747, 0.008954829711497357, -0.0026112560247965886);
    // d^4/40 is up to 6e-12 for d = 1/256, far above 2^-53, hence in_d4. The fast kernel can do
    // without it, as 9e-11 is below its 2^-30.
    const auto in_d2 = polynomial(u, 0.12500000010111867, -0.050000000041038495, 0.013888871042027833,
                                  -0.002976186709829456, 0.000521620710050534, -7.727553169448965e-05) *
                           u +
                       (in_d4 * d2 - 0.16666666666659227);
    const auto bend = in_u * (u * u) + (in_d2 * d2 - u * 0.5);
    r = result<128>(x, area - (bend * first + first));
    return unusual(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sCdfNorm, la, CdfNormFloatLow)
QOR_UNARY(sCdfNorm, ha, ExactTail<CdfNormFloat>)
QOR_UNARY(sCdfNorm, ep, CdfNormFloatFast)
QOR_UNARY(dCdfNorm, la, CdfNormDoubleLow)
QOR_UNARY(dCdfNorm, ha, ExactTail<CdfNormDouble>)
QOR_UNARY(dCdfNorm, ep, CdfNormDoubleFast)
