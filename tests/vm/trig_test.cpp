// Sine, cosine and tangent, and the reductions that they share with others.
#include <bit>
#include <cstdint>

#include "support/vector_math.hpp"
#include "vm/kernels/shared/scalar_sincos.hpp"
#include "vm/kernels/shared/turns.hpp"
#include "vm/kernels/trig/large_floats.hpp"

using namespace test;

namespace {

constexpr double largest = std::numeric_limits<double>::max(), largest_float = std::numeric_limits<float>::max();
// The next double away from 0, for finite x: adding 1 to the bits moves by one unit, across powers
// of two as well. after(0x1p24) is 2^24 + 2^-28.
constexpr double after(double x) { return std::bit_cast<double>(std::bit_cast<std::uint64_t>(x) + 1); }
float f(std::uint32_t bits) { return std::bit_cast<float>(bits); }

// Results to the bit: KNOWN(dSin, HA, {x, sin x}, ...), KNOWN(dSinCos, HA, {x, sin x, cos x}, ...).
enum Level { LA, HA, EP };
// r2 stays 0 for functions of one result. expect_known starts its own second result at 0 too, so
// one comparison serves both kinds.
struct Known {
  double x, r1, r2 = 0;
};
// The pack R is empty for kernels of one result and holds another T* for those of two. The if
// constexpr keeps the call with the wrong number of arguments from being compiled.
template <class T, class... R>
void expect_known(const char* name, void (*call)(int, const T*, T*, R...), std::initializer_list<Known> rows) {
  for (const Known& row : rows) {
    const T a = T(row.x);
    T r1 = 0, r2 = 0;
    if constexpr (sizeof...(R) == 0)
      call(1, &a, &r1);
    else
      call(1, &a, &r1, &r2);
    EXPECT_TRUE(same(r1, T(row.r1)) && same(r2, T(row.r2)))
        << name << std::hexfloat << " of " << row.x << ": " << r1 << ", " << r2;
  }
}
#define KNOWN(function, level, ...) \
  expect_known(#function " " #level, qor_zem_kernel_##function##_ttab[level], {__VA_ARGS__})

template <class T>
void expect_reduction(Range range, double error) {
  for (T x : sample<T>(range, 2000)) {
    const auto reduced = qor::vm::reduce(qor::vm::Vec<T>(x));
    const T r = reduced.r.v[0][0], low = reduced.low.v[0][0];
    // The step counts parts of a turn and the mask drops whole turns, which works only while
    // per_turn is a power of two. If that were 64, step 70 would count as 6.
    const int step = int(reduced.step.v[0][0] & (qor::vm::Steps<T>::per_turn - 1));
    // The angle is put together again from the step and both parts of the remainder, and compared
    // with |x|, not x. Sine and cosine are both needed: the sine alone would let pi - angle pass
    // for angle.
    const Real angle = Real::pi() * 2 * step / qor::vm::Steps<T>::per_turn + r + low, size = std::fabs(x);
    ASSERT_LE(abs(sin(angle) - sin(size)).to<double>(), error) << std::hexfloat << x;
    ASSERT_LE(abs(cos(angle) - cos(size)).to<double>(), error) << std::hexfloat << x;
    // The remainder reaches at most half a step to either side, which is pi / per_turn; the last
    // factor leaves room for rounding at the edges.
    ASSERT_LE(std::fabs(r), 3.1416 / qor::vm::Steps<T>::per_turn * 1.0001) << std::hexfloat << x;
  }
}

}  // namespace

TEST(Turns, ReduceArgumentsOfAnySize) {
  // The bounds are absolute and far finer than a unit of results just below 1, which is 2^-24 for
  // float and 2^-53 for double.
  expect_reduction<float>({1e20, largest_float}, 0x1p-41);
  expect_reduction<float>({1, 1e5}, 0x1p-41);
  expect_reduction<double>({-largest, -1e30}, 0x1p-85);
  expect_reduction<double>({1, 1e30}, 0x1p-85);
}

TEST(LargeFloats, HaveTheBitsOfTheSumInSinglePrecision) {
  using V = qor::vm::Vec<float>;
  for (float x : sample<float>({1e4, 0x1p30}, 1000000)) {
    const auto angle = qor::vm::reduce(V(x));
    for (int quarters : {0, 1}) {
      V quick;
      // quick_sine may decline an argument, which is then skipped. What it does answer must equal
      // the slow sum to the bit, or a result would depend on the path taken. One quarter turn
      // makes the sine a cosine.
      if (!qor::vm::quick_sine(V(x), quarters, quick)) continue;
      const V slow = qor::vm::Steps<float>::alone(sine_terms(angle, quarters));
      ASSERT_EQ(quick.v[0][0], slow.v[0][0]) << std::hexfloat << x << " and " << quarters << " quarter turns";
    }
  }
}

TEST(LongSinCos, IsAccurateEverywhere) {
  for (Range range : {Range{-10, 10}, {-1.5e5, 1.5e5}, {-1e7, 1e7}, {-2e9, 2e9}, {1e300, largest}}) {
    for (double x : sample<double>(range, 3000)) {
      const auto [sine, sine_rest, cosine, cosine_rest] = qor::vm::long_sincos(x);
      // The two parts are added as Reals, since a sum of doubles would round the rest away. The
      // bound is 64 times finer than 2^-53, the unit of a double just below 1.
      ASSERT_LE(abs(Real(sine) + sine_rest - sin(Real(x))).to<double>(), 0x1p-59) << std::hexfloat << x;
      ASSERT_LE(abs(Real(cosine) + cosine_rest - cos(Real(x))).to<double>(), 0x1p-59) << std::hexfloat << x;
    }
  }
}

TEST(Sin, IsAccurate) {
  ACCURACY(sSin, sin(x), {-10, 10}, {-1e4, 1e4}, {1e4, 1e6}, {-largest_float, largest_float});
  ACCURACY(dSin, sin(x), {-10, 10}, {-65536, 65536}, {-0x1p24, 0x1p24}, {0x1p24, 1e12}, {-largest, largest});
}
TEST(Cos, IsAccurate) {
  ACCURACY(sCos, cos(x), {-10, 10}, {-1e4, 1e4}, {1e4, 1e6}, {-largest_float, largest_float});
  ACCURACY(dCos, cos(x), {-10, 10}, {-65536, 65536}, {-0x1p23, 0x1p23}, {0x1p23, 1e12}, {-largest, largest});
}
TEST(SinCos, IsAccurate) {
  ACCURACY_OF_TWO(sSinCos, sin(x), cos(x), {-10, 10}, {-1e4, 1e4}, {1e4, largest_float});
  ACCURACY_OF_TWO(dSinCos, sin(x), cos(x), {-10, 10}, {-65536, 65536}, {-0x1p23, 0x1p23}, {0x1p23, largest});
}
TEST(Tan, IsAccurate) {
  ACCURACY(sTan, tan(x), {-10, 10}, {-8256, 8256}, {8256, 1e6}, {-largest_float, largest_float});
  ACCURACY(dTan, tan(x), {-10, 10}, {-65536, 65536}, {65536, 128000}, {128000, 1e12}, {-largest, largest});
}

// Each row stands for one true difference between kernels: a bound, a coefficient, an order of operations.
TEST(Sin, GivesKnownBits) {
  // 0x461C4001 is the float after 10000, so these rows stand on either side of that size.
  // 0x3FC90FDB is pi / 2 as a float, where LA gives 0x3F7FFFFF, one unit below 1.
  KNOWN(sSin, LA, {f(0x3FC90FDB), f(0x3F7FFFFF)}, {10000, f(0xBE9C797D)}, {f(0x461C4001), f(0xBE9CF359)});
  KNOWN(sSin, HA, {f(0x3FA36F49), f(0x3F7504B8)}, {10000, f(0xBE9C797D)}, {-10001, f(0x3F7761C0)});
  KNOWN(sSin, EP, {f(0x0DA24260), f(0x0DA23D9D)}, {1, f(0x3F576F3A)}, {10000, f(0xBE9C7778)}, {1e10, f(0xBEF99A64)});
  KNOWN(dSin, LA, {1.5707963267948966, 0.9999999999999999}, {0x1p24, -0.7795636732177779}, {1e22, -0.8522008497671888});
  // The arguments are one unit apart, 2^-36 = 1.46e-11. The cosine there is -0.724, so the sines
  // differ by 1.05e-11, as the rows do: a slip of one unit in the argument would show.
  KNOWN(dSin, HA, {65536.00349206588, 0.6895405447410413}, {after(65536.00349206588), 0.6895405447305021});
  KNOWN(dSin, EP, {100, -0.5063656441848426}, {0x1p24, -0.7795636681736432}, {after(0x1p24), -0.7795636708845428});
}
TEST(Cos, GivesKnownBits) {
  KNOWN(sCos, LA, {0x1p-24, f(0x3F7FFFFF)}, {f(0x4096CBE4), f(0x324CDE2E)}, {10000, f(0xBF73C074)});
  KNOWN(sCos, HA, {1, f(0x3F0A5141)}, {10000, f(0xBF73C074)}, {f(0x461C4001), f(0xBF73ACDD)}, {1e9, f(0x3F567FC6)});
  KNOWN(sCos, EP, {0x1p-24, f(0x3F7FFFD3)}, {0.5, f(0x3F60AC08)}, {10000, f(0xBF73BB58)});
  // This is 2^23 + pi / 2. EP is checked here and one unit further on.
  constexpr double bound = 8388609.570796328;
  KNOWN(dCos, LA, {0x1p-27, 0.9999999999999999}, {1, 0.5403023058681397}, {bound, -0.43224820147177384});
  KNOWN(dCos, HA, {65536.00349206588, -0.724247082947683}, {after(65536.00349206588), -0.7242470829577171});
  KNOWN(dCos, EP, {0x1p-52, 0.9999999999999982}, {bound, -0.432248204423849}, {after(bound), -0.43224819979212487});
}
// Only where no estimate of the processor takes part.
TEST(Tan, GivesKnownBits) {
  KNOWN(sTan, LA, {1, 1.5574078559875488}, {f(0x3FC90FDB), -22877334}, {8256, -0.10588673502206802});
  // The second argument lies just above pi / 2, so its tangent is large and negative. Floats of
  // that size are 2 apart, so LA and HA differ by one unit there.
  KNOWN(sTan, HA, {1, 1.5574077367782593}, {f(0x3FC90FDB), -22877332}, {10000, 0.32097113132476807});
  KNOWN(dTan, LA, {0.7853981633974483, 1}, {1e-300, 1e-300}, {128000, -0x1.bf67c51e2982ep0});
  KNOWN(dTan, EP, {1, 1.5574077246578348}, {1e-300, 1.0000000000220872e-300}, {128000, -1.7476771543830079});
}
TEST(SinCos, GivesKnownBits) {
  KNOWN(sSinCos, LA, {1e-10, f(0x2EDBE6FF), f(0x3F7FFFFF)}, {10000, f(0xBE9C797D), f(0xBF73C074)}, {-0.0, -0.0, 1});
  KNOWN(sSinCos, HA, {-2, -0.90929741f, -0.41614684f}, {f(0xC61C4001), f(0x3E9CF359), f(0xBF73ACDD)});
  KNOWN(sSinCos, EP, {1e-10, f(0x2EDBE08A), f(0x3F7FFFE2)}, {10000, f(0xBE9C7778), f(0xBF73BB60)});
  KNOWN(dSinCos, LA, {0.5, 0.47942553860420295, 0.8775825618903725},
        {0x1p23, 0x1.ba9f45d1ca7c5p-2, -0x1.cdb2c9e19e37ep-1},
        {after(0x1p23), 0x1.ba9f45b4ef4fbp-2, -0x1.cdb2c9e888b51p-1});
  KNOWN(dSinCos, HA, {65536.00349206588, 0x1.610b7551db8b5p-1, -0x1.72d0837ef7a74p-1},
        {after(65536.00349206588), 0x1.610b7551c45e4p-1, -0x1.72d0837f0db7fp-1});
  KNOWN(dSinCos, EP, {0.75, 0.6816387588397899, 0.7316888655338941},
        {0x1p23, 0x1.ba9f460481d97p-2, -0x1.cdb2c9dca5aa2p-1},
        {-after(0x1p23), -0x1.ba9f45b4ef4fbp-2, -0x1.cdb2c9e888b51p-1});
}

TEST(Circular, SpecialValues) {
  SPECIAL(sSin, {0, 0}, {-0.0, -0.0}, {qnan, qnan}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(dSin, {0, 0}, {-0.0, -0.0}, {qnan, qnan}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sTan, {0, 0}, {-0.0, -0.0}, {qnan, qnan}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(dTan, {0, 0}, {-0.0, -0.0}, {qnan, qnan}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sCos, {0, 1}, {-0.0, 1}, {0x1p-149, 1}, {qnan, qnan}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(dCos, {0, 1}, {-0.0, 1}, {0x1p-1074, 1}, {qnan, qnan}, {-inf, qnan, ZEM_DOMAIN});
}

// NaNs keep sign and payload, infinities give the processor's own; numbers beside them keep their results.
template <class T, class Bits>
void expect_nans(std::initializer_list<void (*)(int, const T*, T*)> kernels, Bits signalling, Bits quiet, Bits own) {
  constexpr T infinite = std::numeric_limits<T>::infinity();
  const T a[5] = {1, std::bit_cast<T>(signalling), infinite, -infinite, 1};
  for (const auto call : kernels) {
    T r[5];
    call(5, a, r);
    EXPECT_EQ(std::bit_cast<Bits>(r[1]), quiet);
    EXPECT_EQ(std::bit_cast<Bits>(r[2]), own);
    EXPECT_EQ(std::bit_cast<Bits>(r[3]), own);
    EXPECT_EQ(r[0], r[4]);
  }
}
TEST(Circular, NansKeepTheirBits) {
  for (int slot = 0; slot < 3; ++slot) {
    expect_nans<float, std::uint32_t>(
        {qor_zem_kernel_sSin_ttab[slot], qor_zem_kernel_sCos_ttab[slot], qor_zem_kernel_sTan_ttab[slot]}, 0xFF800001,
        0xFFC00001, 0xFFC00000);
    // The NaN is positive here and negative for float above, so a kernel that set or cleared the
    // sign of every NaN would fail one of the two calls.
    expect_nans<double, std::uint64_t>(
        {qor_zem_kernel_dSin_ttab[slot], qor_zem_kernel_dCos_ttab[slot], qor_zem_kernel_dTan_ttab[slot]},
        0x7FF0000000000001, 0x7FF8000000000001, 0xFFF8000000000000);
  }
  // The infinities in expect_nans leave a status that nothing there takes back, so it is cleared
  // for the tests that follow.
  _zemClearErrStatus();
}

// Subnormal arguments count as zero when the mode says so.
TEST(Circular, FlushesOnDemand) {
  _zemSetMode(ZEM_FTZDAZ_ON);
  SPECIAL(sSin, {-0x1p-149, -0.0});
  SPECIAL(dTan, {-0x1p-1074, -0.0});
  KNOWN(dSinCos, LA, {-0x1p-1074, -0.0, 1});
  // The mode would outlast the test, so it has to go off again. Without it the sine of -2^-1074 is
  // the argument itself, and LA gives a cosine one unit below 1.
  _zemSetMode(ZEM_FTZDAZ_OFF);
  KNOWN(dSinCos, LA, {-0x1p-1074, -0x1p-1074, 0x1.fffffffffffffp-1});
}
