// Circular functions of half turns and of degrees.
#include <array>
#include <bit>
#include <cstdint>
#include <random>

#include "support/vector_math.hpp"

using namespace test;

namespace {

constexpr double largest = std::numeric_limits<double>::max(), largest_float = std::numeric_limits<float>::max();
// The next double away from zero, found by adding 1 to the bits; x must be finite. Above 2^67 the
// doubles are 2^15 apart, so after(0x1p67) is 2^67 + 32768.
constexpr double after(double x) { return std::bit_cast<double>(std::bit_cast<std::uint64_t>(x) + 1); }

// Runs each case through all three slots, one element at a time. The cases are written as doubles
// for both precisions and rounded to T here, so 1 / 3.0 becomes the nearest float in single
// precision.
template <class T>
void expect_pairs(const char* name, void (*const (&table)[3])(int, const T*, T*, T*),
                  std::initializer_list<std::array<double, 3>> cases) {
  for (const auto& [x, sine, cosine] : cases) {
    for (int slot = 0; slot < 3; ++slot) {
      const T a = T(x);
      T s, c;
      table[slot](1, &a, &s, &c);
      EXPECT_TRUE(same(s, T(sine)) && same(c, T(cosine)))
          << name << std::hexfloat << " of " << x << ": " << s << ", " << c;
    }
  }
}
// PAIRS(function, {argument, sine, cosine}, ...)
#define PAIRS(function, ...) expect_pairs(#function, qor_zem_kernel_##function##_ttab, {__VA_ARGS__})

}  // namespace

// The outer ranges reach to where fractions run out. Floats are whole numbers from 2^23 = 8388608
// on, just below 9e6, and doubles near 1e15 are still 1/8 apart.
TEST(HalfTurns, AreAccurate) {
  ACCURACY(sSinpi, sinpi(x), {-3, 3}, {-2e4, 2e4}, {-9e6, 9e6});
  ACCURACY(dSinpi, sinpi(x), {-3, 3}, {-1e9, 1e9}, {0x1p42, 0x1p44}, {-1e15, 1e15});
  ACCURACY(sCospi, cospi(x), {-3, 3}, {-2e4, 2e4}, {-9e6, 9e6});
  ACCURACY(dCospi, cospi(x), {-3, 3}, {-1e9, 1e9}, {0x1p42, 0x1p44}, {-1e15, 1e15});
  ACCURACY(sTanpi, tanpi(x), {-3, 3}, {-2e4, 2e4}, {-9e6, 9e6});
  ACCURACY(dTanpi, tanpi(x), {-3, 3}, {-1e9, 1e9}, {0x1p42, 0x1p44}, {-1e15, 1e15});
}
// Unlike half turns, degrees stay interesting up to the largest number: a large power of two is no
// multiple of 360, so it still leaves a remainder that decides the result.
TEST(Degrees, AreAccurate) {
  ACCURACY(sSind, sind(x), {-400, 400}, {-2e7, 2e7}, {1e9, largest_float});
  ACCURACY(dSind, sind(x), {-400, 400}, {-0x1p26, 0x1p26}, {0x1p26, 1e12}, {1e18, largest});
  ACCURACY(sCosd, cosd(x), {-400, 400}, {-2e7, 2e7}, {1e9, largest_float});
  ACCURACY(dCosd, cosd(x), {-400, 400}, {-1e9, 1e9}, {0x1p51, 0x1p53}, {1e18, largest});
  ACCURACY(sTand, tand(x), {-400, 400}, {-1e6, 1e6}, {1e9, largest_float});
  ACCURACY(dTand, tand(x), {-400, 400}, {-1e9, 1e9}, {0x1p51, 0x1p53}, {1e18, largest});
}

// Tiny arguments give x times the unit in radians, down to the last subnormal number.
template <class T>
void expect_product(const char* name, void (*const (&table)[3])(int, const T*, T*), const Real& unit) {
  // The smaller bounds lead to subnormal results: 1e-306 degrees are about 1.7e-308 in radians,
  // below the smallest normal double of 2.2e-308.
  for (double top : {sizeof(T) == 4 ? 1e-26 : 1e-286, sizeof(T) == 4 ? 1e-36 : 1e-306}) {
    for (T x : sample<T>({-top, top}, 2000)) {
      // Slot 2 is left out; the bounds below are for slots 0 and 1 only.
      for (int slot = 0; slot < 2; ++slot) {
        T r;
        table[slot](1, &x, &r);
        // The plain product can serve as the exact value, because the next term of the series is
        // smaller by a factor of about x squared, here at most 1e-51 or so.
        ASSERT_LE(ulps(r, unit * x), slot == 0 ? 1.6 : 1) << name << " " << level_name(slot) << std::hexfloat << x;
      }
    }
  }
}
#define PRODUCT(function, unit) expect_product(#function, qor_zem_kernel_##function##_ttab, unit)
TEST(HalfTurns, TinyArguments) {
  PRODUCT(sSinpi, Real::pi());
  PRODUCT(dSinpi, Real::pi());
  PRODUCT(sTanpi, Real::pi());
  PRODUCT(dTanpi, Real::pi());
  PRODUCT(sSind, Real::pi() / 180);
  PRODUCT(dSind, Real::pi() / 180);
  PRODUCT(sTand, Real::pi() / 180);
  PRODUCT(dTand, Real::pi() / 180);
}

// In single precision the functions that give one result have the same bits.
void expect_same_alone(Range range) {
  for (float x : sample<float>(range, 3000)) {
    float sine, cosine, alone, other;
    qor_zem_kernel_sSinCospi_ttab[0](1, &x, &sine, &cosine);
    qor_zem_kernel_sSinpi_ttab[1](1, &x, &alone);
    qor_zem_kernel_sCospi_ttab[1](1, &x, &other);
    ASSERT_TRUE(same(sine, alone) && same(cosine, other)) << std::hexfloat << x;
  }
}
TEST(HalfTurns, SineAndCosineTogether) {
  ACCURACY_OF_TWO(sSinCospi, sinpi(x), cospi(x), {-3, 3}, {-9e6, 9e6});
  ACCURACY_OF_TWO(dSinCospi, sinpi(x), cospi(x), {-3, 3}, {-9e6, 9e6}, {-1e-307, 1e-307});
  expect_same_alone({-3, 3});
  expect_same_alone({-9e6, 9e6});

  // At whole numbers the sine is a zero with the sign of the argument, and at halves the cosine is
  // a positive zero. The smallest subnormal number, times pi, rounds to three times itself.
  PAIRS(sSinCospi, {-0.0, -0.0, 1}, {3, 0, -1}, {-3, -0.0, -1}, {8388609, 0, -1}, {-3e9, -0.0, 1}, {0.5, 1, 0},
        {-0.5, -1, 0}, {1.5, -1, 0}, {-1.5, 1, 0}, {2.5, 1, 0}, {0.25, 0.70710677f, 0.70710677f},
        {1 / 3.0, 0.8660254f, 0.49999997f}, {-0x1p-149, -0x3p-149, 1}, {qnan, qnan, qnan}, {inf, qnan, qnan});
  constexpr double m = 0.7071067811865475, pi = 3.141592653589793;
  // Close to a half the sine rounds to 1, but the cosine must not collapse to 0: at 0.5 - 2^-54 it
  // is pi * 2^-54. The large arguments are the last ones with such fractions, as doubles are 1/4
  // apart above 2^50 and 1/2 apart above 2^51.
  PAIRS(dSinCospi, {0, 0, 1}, {-0.0, -0.0, 1}, {7, 0, -1}, {-7, -0.0, -1}, {0.5, 1, 0}, {1.5, -1, 0}, {-2.5, -1, 0},
        {0x1p51 + 0.5, 1, 0}, {0x1p51 + 1.5, -1, 0}, {0.25, m, m}, {0.75, m, -m}, {-0.75, -m, -m},
        {0x1p50 + 0.25, m, m}, {1 / 3.0, 0.8660254037844386, 0.5}, {1 / 6.0, 0.49999999999999994, 0.8660254037844386},
        {0.5 - 0x1p-54, 1, pi * 0x1p-54}, {0.5 + 0x1p-53, 1, -pi * 0x1p-53}, {0x1p52 + 1, 0, -1}, {0x1p52 - 0.5, -1, 0},
        {-0x1p52 - 1, -0.0, -1}, {0x1p53 + 2, 0, 1}, {-1e300, -0.0, 1}, {0x1p-1022, pi * 0x1p-1022, 1},
        {1e-300, 3.1415926535897936e-300, 1}, {0x1p-1074, 0x3p-1074, 1}, {-inf, qnan, qnan});
}

TEST(HalfTurns, GiveKnownBits) {
  // A row holds the argument and then the result of each slot in order. These are the bits that
  // the kernels give, so a value may differ from slot to slot.
  LEVELS(sSinpi, {0.25, 0.7071068f, 0.70710677f, 0.7071068f}, {0.75, 0.7071068f, 0.70710677f, 0.7071068f},
         {1 / 6.0f, 0.5, 0.5, 0.5});
  // The float nearest to 1/3 is a little larger than 1/3, so its cosine is correctly just below a
  // half.
  LEVELS(sCospi, {0.25, 0.7071068f, 0.70710677f, 0.7071068f}, {1 / 3.0f, 0.49999997f, 0.49999997f, 0.49999997f});
  LEVELS(dSinpi, {0.25, 0.7071067811865475, 0.7071067811865476, 0.7071067811865477});
  LEVELS(dCospi, {0.25, 0.7071067811865475, 0.7071067811865476, 0.7071067811865477},
         {0.3333333333333333, 0.5, 0.5, 0.5000000000141337});
  LEVELS(dTanpi, {0.25, 1, 1, 0x1.fffffffeb9448p-1}, {0.75, -1, -1, -0x1.fffffffeb9448p-1});
}
TEST(Degrees, GiveKnownBits) {
  // 2^24 leaves 136 when divided by 360, and 16777306 is 90 more, hence the sines of 136 and 226
  // degrees. The third slot has its own result there, but at the next float, 16777308, all slots
  // agree.
  LEVELS(sSind, {30, 0.5, 0.5, 0.500073373f}, {45, 0.707106769f, 0.707106769f, 0.707257509f},
         {60, 0.866025448f, 0.866025388f, 0.866148353f}, {90, 1, 1, 0.999996185f}, {-90, -1, -1, -0.999996185f},
         {0x1p24, 0.694658399f, 0.694658399f, 0.694805682f}, {16777306, -0.719339788f, -0.719339788f, -0.719493449f},
         {16777308, -0.743144810f, -0.743144810f, -0.743144810f}, {1e10, -0.984807730f, -0.984807730f, -0.984807730f},
         {1e-40, 1.74601789e-42f, 1.74601789e-42f, 1.74601789e-42f});
  // 2^60 gives the cosine of 136 degrees, as 2^24 does. Since 2^12 = 4096 is 1 more than 91 * 45,
  // exponents that differ by a multiple of 12 leave the same remainder, from 2^3 on.
  LEVELS(sCosd, {60, 0.5, 0.5, 0.500073552f}, {45, 0.707106769f, 0.707106769f, 0.707257986f},
         {30, 0.866025448f, 0.866025388f, 0.866149485f}, {1, 0.999847651f, 0.99984771f, 0.999814689f},
         {16777306, -0.694658399f, -0.694658399f, -0.694806099f},
         {16777308, -0.669130623f, -0.669130623f, -0.669130623f},
         {0x1p60, -0.719339788f, -0.719339788f, -0.719339788f});
  // The pair 2^26 and after(2^26) straddles a change of method: the third slot has bits of its own
  // at the first, and the slots agree at the second. The remainder of 2^26 is 184.
  LEVELS(dSind, {30, 0.49999999999999994, 0.5, 0.5000000031000726},
         {45, 0.7071067811865475, 0.7071067811865476, 0.7071067789050529},
         {60, 0.8660254037844385, 0.8660254037844386, 0.8660253998250276}, {90, 1, 1, 1},
         {89.9999992, 1, 0.9999999999999999, 0x1.fffffffffffdbp-1},
         {0x1p26, -0.0697564737441253, -0.0697564737441253, -0.06975647377028554},
         {after(0x1p26), -0.0697564740035661, -0.0697564740035661, -0.0697564740035661},
         {1e20, -0.984807753012208, -0.984807753012208, -0.984807753012208},
         {1e-300, 1.7453292519943295e-302, 1.7453292519943295e-302, 1.7453292519943295e-302});
  // 2^47 leaves 248 and 4432 leaves 112, together a full circle, so the remainder is 1/32 degree.
  // Doubles of this size are 1/32 apart, which makes it the smallest remainder they can have other
  // than 0.
  constexpr double residue_1_32 = 0x1p47 + 4432.03125;
  // The remainders are 8 for 2^27 and 128 for 2^67. The double after 2^67 is 32768 larger, which
  // adds 8 and gives 136. The largest double leaves 128 again.
  LEVELS(dSind, {0x1p27, 0.13917310096006544, 0.13917310096006544, 0.13917310096006544},
         {residue_1_32, 0.0005454153642067197, 0.0005454153642067197, 0.0005454153642067197},
         {0x1p67, 0.7880107536067219, 0.7880107536067219, 0.7880107536067219},
         {after(0x1p67), 0.6946583704589973, 0.6946583704589973, 0.6946583704589973},
         {-largest, -0.7880107536067219, -0.7880107536067219, -0.7880107536067219});
  // 2^52 leaves 16, so the first two large rows are the cosines of 16 and 17 degrees. The third
  // slot changes its method between them.
  LEVELS(dCosd, {1, 0.9998476951563912, 0.9998476951563913, 0.9998476911654921},
         {30, 0.8660254037844385, 0.8660254037844386, 0.8660253998250276},
         {45, 0.7071067811865475, 0.7071067811865476, 0.7071067789050529},
         {60, 0.49999999999999994, 0.5, 0.5000000031000726},
         {0x1p52, 0.9612616959383189, 0.9612616959383189, 0.961261702491824},
         {0x1p52 + 1, 0.9563047559630354, 0.9563047559630354, 0.9563047559630354},
         {0x1p67, -0.6156614753256583, -0.6156614753256583, -0.6156614753256583},
         {after(0x1p67), -0.7193398003386512, -0.7193398003386512, -0.7193398003386512},
         {largest, -0.6156614753256583, -0.6156614753256583, -0.6156614753256583});
}

// Zeros and poles, which all levels have in common.
TEST(HalfTurns, SpecialValues) {
  // 8388607.5 is the largest float with a fraction. It lies half a turn after an odd number, so
  // the sine is -1.
  SPECIAL(sSinpi, {0.5, 1}, {-0.5, -1}, {1.5, -1}, {2.5, 1}, {8388607.5, -1}, {3, 0}, {-2, -0.0}, {-0.0, -0.0},
          {-8388609, -0.0}, {3e9, 0}, {0x1p-149, 0x3p-149}, {qnan, qnan}, {inf, qnan});
  // The zeros at halves are positive on both sides of 0, and -0.0 gives 1 like 0.
  SPECIAL(sCospi, {0, 1}, {-1, -1}, {2, 1}, {-3, -1}, {0.5, 0}, {1.5, 0}, {-2.5, 0}, {4194304.5, 0}, {8388607, -1},
          {-8388609, -1}, {16777218, 1}, {3e9, 1}, {-0x1p-149, 1}, {qnan, qnan}, {-inf, qnan});
  SPECIAL(dSinpi, {0, 0}, {-0.0, -0.0}, {3, 0}, {-3, -0.0}, {0x1p52 + 1, 0}, {-0x1p53 - 2, -0.0}, {0.5, 1}, {1.5, -1},
          {-0.5, -1}, {0x1p43 + 0.5, 1}, {0x1p51 + 1.5, -1}, {0x1p-1074, 0x3p-1074}, {qnan, qnan});
  SPECIAL(dCospi, {-0.0, 1}, {3, -1}, {-3, -1}, {0x1p43 + 1, -1}, {0x1p52 + 1, -1}, {0x1p53 + 2, 1}, {1e300, 1},
          {-0.5, 0}, {1.5, 0}, {-123456789.5, 0}, {0x1p51 + 0.5, 0}, {0x1p-1074, 1}, {qnan, qnan});
  // Signs follow from sine over cosine. At 1 that is 0 / -1, a minus zero, and at 2 it is 0 / 1.
  // At the poles the cosine is a positive zero, so 0.5 gives inf and 1.5 gives -inf. Rows with
  // ZEM_DOMAIN name a status as well, which poles don't.
  SPECIAL(sTanpi, {0, 0}, {-0.0, -0.0}, {1, -0.0}, {-1, 0}, {2, 0}, {-2, -0.0}, {0.5, inf}, {-0.5, -inf}, {1.5, -inf},
          {-1.5, inf}, {256.5, inf}, {1048577.5, -inf}, {1048576.5, inf}, {-0x1p24, -0.0}, {8388609, -0.0},
          {qnan, qnan}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(dTanpi, {0, 0}, {-0.0, -0.0}, {1, -0.0}, {-1, 0}, {2, 0}, {-2, -0.0}, {0.5, inf}, {-0.5, -inf}, {1.5, -inf},
          {-1.5, inf}, {0x1p50 + 200.5, inf}, {0x1p52 + 1, -0.0}, {-0x1p52 - 1, 0}, {-0x1p60, -0.0}, {qnan, qnan},
          {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
}
TEST(Degrees, SpecialValues) {
  // With the remainder 136 of 2^24, adding 134 gives 270 degrees and adding 224 a full circle. The
  // largest float is a multiple of 360 too, so its sine is a zero with the sign of the argument.
  SPECIAL(sSind, {-0.0, -0.0}, {180, 0}, {-180, -0.0}, {360, 0}, {0x1p24 + 134, -1}, {-0x1p24 - 224, -0.0},
          {-largest_float, -0.0}, {qnan, qnan}, {-inf, qnan, ZEM_DOMAIN});
  // The smallest subnormal number times pi / 180 is far below half of itself and rounds to a zero
  // that keeps the sign.
  SPECIAL(dSind, {-0.0, -0.0}, {180, 0}, {-180, -0.0}, {-360, -0.0}, {450, 1}, {270, -1}, {1e300, 0},
          {-180 * 0x1p40, -0.0}, {-0x1p-1074, -0.0}, {1e-310, 1.745329251995e-312}, {qnan, qnan},
          {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sCosd, {-0.0, 1}, {0x1p-149, 1}, {90, 0}, {-90, 0}, {270, 0}, {7290, 0}, {16777170, 0}, {180, -1}, {-540, -1},
          {720, 1}, {0x1p24 + 134, 0}, {0x1p24 + 224, 1}, {qnan, qnan}, {inf, qnan, ZEM_DOMAIN});
  // 2^52 leaves 16, so adding 74, 254 and 164 gives 90, 270 and 180 degrees exactly.
  SPECIAL(dCosd, {-0.0, 1}, {0x1p-1074, 1}, {90, 0}, {270, 0}, {-90, 0}, {450, 0}, {180, -1}, {360, 1},
          {0x1p52 + 74, 0}, {0x1p52 + 254, 0}, {0x1p52 + 164, -1}, {1e300, 1}, {qnan, qnan}, {inf, qnan, ZEM_DOMAIN});
  // The same rule of signs as for half turns: 180 gives a minus zero, 360 a positive one, and -270
  // has the pole of 90.
  SPECIAL(sTand, {-0.0, -0.0}, {180, -0.0}, {-180, 0}, {360, 0}, {540, -0.0}, {-540, 0}, {180 * 0x1p23, 0}, {90, inf},
          {450, inf}, {-270, inf}, {270, -inf}, {-90, -inf}, {135, -1}, {-45, -1}, {0x1p-149, 0}, {qnan, qnan},
          {inf, qnan, ZEM_DOMAIN});
  SPECIAL(dTand, {-0.0, -0.0}, {180, -0.0}, {-180, 0}, {360, 0}, {-360, -0.0}, {1e300, 0}, {-1e300, -0.0}, {90, inf},
          {270, -inf}, {-90, -inf}, {-270, inf}, {45, 1}, {135, -1}, {225, 1}, {-45, -1}, {qnan, qnan},
          {inf, qnan, ZEM_DOMAIN});
}

// Infinities are reported by the functions that look at them anyway.
TEST(HalfTurns, ReportInfinitiesAtTheHighestAccuracyOnly) {
  const double a = inf;
  double r;
  for (auto* table : {qor_zem_kernel_dSinpi_ttab, qor_zem_kernel_dCospi_ttab}) {
    for (int slot = 0; slot < 3; ++slot) {
      _zemClearErrStatus();
      table[slot](1, &a, &r);
      EXPECT_TRUE(std::isnan(r));
      // Reads the status and resets it in one step. Slot 1 alone reports the infinity, though all
      // three slots return a NaN.
      EXPECT_EQ(_zemClearErrStatus(), slot == 1 ? ZEM_DOMAIN : ZEM_OK);
    }
  }
}

TEST(HalfTurns, NansKeepTheirBits) {
  // A pair holds the bits of the argument and of the result. A signaling NaN gets its quiet bit,
  // 0x00400000, and keeps the payload 1. The sine keeps the sign of a NaN and gives a negative one
  // for either infinity.
  SAME_BITS(sSinpi, {0xFF800001, 0xFFC00001}, {0x7F800000, 0xFFC00000}, {0xFF800000, 0xFFC00000});
  // The cosine clears the sign of a NaN, so it differs from the sine in the top bit.
  SAME_BITS(sCospi, {0xFF800001, 0x7FC00001}, {0x7F800000, 0x7FC00000}, {0xFF800000, 0x7FC00000});
  SAME_BITS(dSinpi, {0xFFF0000000000001, 0xFFF8000000000001}, {0xFFF0000000000000, 0xFFF8000000000000});
  SAME_BITS(sTanpi, {0xFF800001, 0xFFC00001});
  SAME_BITS(sTand, {0xFF800001, 0xFFC00001});
  SAME_BITS(dCosd, {0xFFF0000000000001, 0xFFF8000000000001});

  const double a[2] = {std::bit_cast<double>(0xFFF0000000000001), inf};
  double sine[2], cosine[2];
  // The joint kernel must treat the signs as the single ones do: kept for the sine, cleared for
  // the cosine.
  qor_zem_kernel_dSinCospi_ttab[0](2, a, sine, cosine);
  EXPECT_EQ(std::bit_cast<std::uint64_t>(sine[0]), 0xFFF8000000000001);
  EXPECT_EQ(std::bit_cast<std::uint64_t>(cosine[0]), 0x7FF8000000000001);
  EXPECT_EQ(std::bit_cast<std::uint64_t>(sine[1]), 0xFFF8000000000000);
  EXPECT_EQ(std::bit_cast<std::uint64_t>(cosine[1]), 0x7FF8000000000000);
}

TEST(HalfTurns, SubnormalNumbersCountAsZeroOnDemand) {
  // Must stay alive to the end of the test, as the setting is tied to this object.
  const FlushToZero flush;
  SPECIAL(sSinpi, {-0x1p-149, -0.0});
  SPECIAL(dSinpi, {-0x1p-1074, -0.0});
  // The second argument is a normal number, but times pi / 180 it falls below 2^-1022, so here the
  // result is what gets flushed.
  SPECIAL(dSind, {-0x1p-1030, -0.0}, {-0x1p-1020, -0.0});
  SPECIAL(sTand, {-0x1p-149, -0.0});
  SPECIAL(dTanpi, {-0x1p-1074, -0.0});
  PAIRS(dSinCospi, {-0x1p-1074, -0.0, 1});
}

// Near their ends, short polynomials pass 1, where the arc sine has no value.
template <class T>
void expect_at_most_one(void (*const (&table)[3])(int, const T*, T*), T peak, T period = 0) {
  // A fixed seed, so that a failing argument turns up again in the next run.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> exponent(-16, -1), turns(0, 45);
  std::vector<T> a(20000), r(a.size());
  for (int slot = 0; slot < 3; ++slot) {
    for (T& x : a) {
      // Picks one of the points where the function is 1 or -1, up to about 2^45 periods away. With
      // a period of 0 it is the peak itself.
      const T top = peak + period * std::trunc(T(std::exp2(turns(random))));
      // Steps back from the peak by a fraction between 1e-16 and 1e-1, spread evenly over the
      // powers of ten. The smallest steps round to none, so the peak itself is tested too.
      x = top * T(1 - std::pow(10, exponent(random)));
      if (random() % 2) x = -x;
    }
    table[slot](int(a.size()), a.data(), r.data());
    // Checks nothing but the bound. A NaN would fail as well, since it compares false.
    for (std::size_t i = 0; i < a.size(); ++i) ASSERT_LE(std::fabs(r[i]), 1) << slot << std::hexfloat << " " << a[i];
  }
}
TEST(HalfTurns, ResultsAreAtMostOne) {
  expect_at_most_one<float>(qor_zem_kernel_sSinpi_ttab, 0.5);
  expect_at_most_one<double>(qor_zem_kernel_dSinpi_ttab, 0.5);
  expect_at_most_one<float>(qor_zem_kernel_sCospi_ttab, 1);
  expect_at_most_one<double>(qor_zem_kernel_dCospi_ttab, 1);
  // The sine of degrees peaks at 90 and then every 180, the cosine at multiples of 180. The calls
  // for half turns pass no period and stay near the first peak.
  expect_at_most_one<float>(qor_zem_kernel_sSind_ttab, 90, 180);
  expect_at_most_one<double>(qor_zem_kernel_dSind_ttab, 90, 180);
  expect_at_most_one<float>(qor_zem_kernel_sCosd_ttab, 180, 180);
  expect_at_most_one<double>(qor_zem_kernel_dCosd_ttab, 180, 180);
}
