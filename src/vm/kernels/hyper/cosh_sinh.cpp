// The hyperbolic cosine and sine. With |x| = y + z, y the nearest multiple of ln2 on some grid,
//   cosh |x| = cosh y cosh z + sinh y sinh z,  sinh |x| = sinh y cosh z + cosh y sinh z,
// and both are e^|x| / 2 for large arguments.
#include <tables/hyper.hpp>

#include "vm/kernels/explog/exp.hpp"
#include "vm/tables/hyperbolic_fit.hpp"

namespace qor::vm {
namespace {

// e^x / 2 for x from 80 to where it leaves the range of a double.
double half_exp(double x) {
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
  return outside(abs(x), 0, 87.3365326f);  // 126 ln2: beyond, 2^-k / 2 has no exponent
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
    return outside(abs(x), 0, 88.7011795f);  // the last row before 128 ln2, where e^|x| overflows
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

// From 1021 ln2 = 707.7 on, 2^-k / 2 has no exponent.
QOR_INLINE auto large(auto x) { return outside(abs(x), 0, 0x1.61d9ap9); }

struct CoshDoubleHigh : CoshSinh<double, false> {
  static constexpr float ulp = 0.8;
  static constexpr double worst = -0x1.4da4484afe3dcp-11;
  template <int N>
  QOR_INLINE static auto vector(Vec<double, N> x, Vec<double, N>& r) {
    const ReducedByLn2<7, N> s(x);
    const auto z = s.rest(), z2 = z * z;
    const auto [high, low, mirror, unused] = gather_rows(tables::half_exp2_mirrored_128, s.row);
    const auto up = s.up(high), up_low = s.up(low), down = s.down(mirror);
    // sinh ~ sinh(z), |z| <= ln2/256, error 2^-73
    const auto sinh = ((z2 * 0.0083333338154500513 + 0.16666666666667068) * z2) * z + z;
    // cosh ~ cosh(z) - 1, |z| <= ln2/256, error 2^-63
    const auto cosh = (z2 * 0.041666676847894581 + 0.49999999999999067) * z2;
    r = ((sinh * (up - down) + (cosh * (up + down) + up_low)) + down) + up;
    return large(x);
  }
};

struct CoshDoubleLow : CoshSinh<double, false> {
  static constexpr float ulp = 1.6;
  static constexpr double worst = 0x1.7f93a58ad488bp+2;
  template <int N>
  QOR_INLINE static auto vector(Vec<double, N> x, Vec<double, N>& r) {
    const ReducedByLn2<8, N> s(x);
    const auto z = (s.size - s.k * 0x1.62e42fefcp-1) + s.k * 0x1.c610ca86c3899p-37, z2 = z * z;
    const auto up = s.up(gather(tables::half_exp2_256, s.row));
    const auto down = s.down(gather(tables::half_exp2_256, 256 - s.row)) * 0.5;
    const auto sinh = up - down, cosh = down + up;
    // sinh_z ~ sinh(z), |z| <= ln2/512, error 2^-57
    const auto sinh_z = (z2 * 0.16666667931939172) * z + z;
    // cosh_z_less_one ~ cosh(z) - 1, |z| <= ln2/512, error 2^-65
    const auto cosh_z_less_one = (z2 * 0.041666680840909361 + 0.49999999999996786) * z2;
    r = (cosh_z_less_one * cosh + sinh_z * sinh) + cosh;
    return large(x);
  }
};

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
    return outside(abs(x), 0, 0x1.4ee34p9);  // 966.3 ln2, where the low part of 2^-k / 2 is still a normal number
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
    return large(x);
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
QOR_UNARY(dSinh, la_ep, SinhDoubleLow)
QOR_UNARY(dSinh, ha, SinhDoubleHigh)
QOR_UNARY(sSinh, la, CoshSinhFloatLow<true>)
QOR_UNARY(sSinh, ha, CoshSinhFloatHigh<true>)
QOR_UNARY(sSinh, ep, CoshSinhFloatFast<true>)
