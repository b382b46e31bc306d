// Error functions and the normal distribution.
#include <bit>
#include <cstdint>

#include "support/vector_math.hpp"
#include "vm/tables/erf_inverse.hpp"

using namespace test;

namespace {

// The x with erfc x = area, and the one with Phi x = area.
Real erf_inverse(const Real& area) {
  // The subtractions below are done in Quad so that an area close to 1 or 2 keeps its digits.
  const Quad a = area.quad();
  // The ratio is looked up for the smaller tail, and 1 - a gives the sign and the zero at 1. An
  // area of 1.5 becomes -0.5 times the ratio at 0.5, the exact mirror of an area of 0.5: -0.4769
  // against 0.4769.
  return (1 - a) * erf_inverse_ratio(a < 1 ? a : 2 - a);
}
// Phi x = erfc(-x / sqrt 2) / 2, solved for x. An area of 0.25 gives -1.41421 * 0.476936 =
// -0.67449.
Real normal_inverse(const Real& area) { return -sqrt(Real(2)) * erf_inverse(area * 2); }

// Going through erfc rather than (1 + erf) / 2 keeps the lower tail: at -37.5 the result is about
// 4.6e-308, which 1 + erf would cancel away.
Real normal(const Real& x) { return erfc(-x / sqrt(Real(2))) / 2; }

// Takes the bits of a float, for expected values that must match to the last place. A pattern with
// no exponent bits is subnormal: 0x15CC is 5580 * 2^-149.
constexpr float single(std::uint32_t bits) { return std::bit_cast<float>(bits); }

}  // namespace

TEST(ErrorFunctions, AreAsAccurateAsTheyClaim) {
  ACCURACY(sErf, erf(x), {-4, 4}, {-0.02, 0.02}, {-1e-37, 1e-37});
  ACCURACY(dErf, erf(x), {-6, 6}, {-0.03, 0.03}, {-1e-307, 1e-307});
  ACCURACY(sErfc, erfc(x), {-4, 4}, {4, 10.03}, {-1e-3, 1e-3});
  ACCURACY(dErfc, erfc(x), {-6, 6}, {6, 27.2}, {-1e-3, 1e-3});
  // Phi(-12.9) is about 2.3e-38, just above the smallest normal float, so the second range covers
  // subnormal results. The double range below stops at -37.5, where results are still normal.
  ACCURACY(sCdfNorm, normal(x), {-12.9, 5}, {-14.1, -12.9}, {-1e-3, 1e-3});
  ACCURACY(dCdfNorm, normal(x), {-37.5, 8}, {-2, 2}, {-1e-3, 1e-3});
}

TEST(ErrorFunctions, ErfcxIsAsAccurateAsItClaims) {
  // For negative x the result nears 2 exp(x * x), which passes the largest float just beyond
  // -9.3824; the same limit for doubles is near -26.6287. The first ranges stop short of these.
  ACCURACY(sErfcx, erfcx(x), {-9.38, 0}, {0, 1}, {1, 10}, {10, 1e37}, {1e19, 1e20});
  ACCURACY(dErfcx, erfcx(x), {-26.6, 0}, {0, 1}, {1, 10}, {10, 1e3}, {1e152, 1e157});
  // Large arguments follow 1 / (x sqrt pi), so the largest float gives a subnormal 1.66e-39. The
  // rows around 2^64 and around -9.38241 stand on both sides of a change and must be kept as
  // pairs.
  SPECIAL(sErfcx, {0.0, 1}, {-0.0, 1}, {1e-30, 1}, {0.5, single(0x3F1D9DE2)}, {1, single(0x3EDAEC3C)},
          {2, single(0x3E82C339)}, {4, single(0x3E0C4996)}, {-1, single(0x40A04991)}, {0x1p64, single(0x1F106EBB)},
          {0x1.fffffep63, single(0x1F106EBB)}, {3.40282347e38, single(0x00120DD7)}, {-9.38241386, single(0x7F7FFFDE)},
          {-9.38241482, inf}, {-inf, inf}, {inf, 0.0}, {qnan, qnan});
  SPECIAL(dErfcx, {0.0, 1}, {-0.0, 1}, {0x1p-54, 1}, {0x1p-53, 0.9999999999999999}, {0.5, 0.6156903441929259},
          {1, 0.427583576155807}, {-1, 5.008980080762283}, {2, 0.25539567631050575}, {4, 0.13699945762506138},
          {-10, 5.376234283632271e+43}, {100, 0.005641613782989433}, {1e300, 5.641895835477562e-301},
          {1e308, 5.641895835477565e-309}, {-26.62873571375149, 1.7976931348622484e+308}, {-26.628735713751492, inf},
          {-inf, inf}, {inf, 0.0}, {qnan, qnan});
  // Flushing starts here, after the rows above that expect subnormal results. Both results below
  // would be subnormal, so they become zero.
  const FlushToZero on;
  SPECIAL(sErfcx, {3.40282347e38, 0.0});
  SPECIAL(dErfcx, {1e308, 0.0});
}

TEST(ErrorFunctions, SpecialValues) {
  SPECIAL(sErf, {0.0, 0.0}, {-0.0, -0.0}, {inf, 1}, {-inf, -1}, {5, 1}, {-5, -1}, {qnan, qnan});
  SPECIAL(dErf, {0.0, 0.0}, {-0.0, -0.0}, {inf, 1}, {-inf, -1}, {6, 1}, {-6, -1}, {qnan, qnan});
  // Where the result becomes 1.
  LEVELS(sErf, {3.91796827, 0.99999994, 0.99999994, 0.99999994}, {3.91796875, 1, 0.99999994, 1}, {3.92773438, 1, 1, 1});

  SPECIAL(sErfc, {0.0, 1}, {-0.0, 1}, {1e-30, 1}, {-4, 2}, {-inf, 2}, {inf, 0.0}, {qnan, qnan});
  // The true value at -5.8635847487551676 is about 2 - 2^-53, halfway between 2 - 2^-52 and 2, and
  // the lower of the two is expected.
  SPECIAL(dErfc, {0.0, 1}, {-0.0, 1}, {1e-300, 1}, {-5.8635847487551676, 1.9999999999999998}, {-6, 2}, {-inf, 2},
          {inf, 0.0}, {qnan, qnan});
  SPECIAL(sCdfNorm, {0.0, 0.5}, {-0.0, 0.5}, {-1, single(0x3E227686)}, {2, single(0x3F7A2D0C)}, {20, 1}, {inf, 1},
          {-inf, 0.0}, {qnan, qnan});
  SPECIAL(dCdfNorm, {0.0, 0.5}, {-0.0, 0.5}, {1, 0.8413447460685429}, {-1, 0.15865525393145705},
          {8.292361075813595, 1 - 0x1p-53}, {40, 1}, {inf, 1}, {-inf, 0.0}, {qnan, qnan});
}

TEST(ErrorFunctions, Underflow) {
  // ZEM_UNDERFLOW begins where erfc x falls below half of 2^-149, about 7.0e-46, between the last
  // two arguments near 10.054. The zero at 10.04 comes earlier and carries no status.
  SPECIAL(sErfc, {10.0390625, 0x1p-149}, {10.04, 0.0}, {10.0541945, 0x1p-149}, {10.0541955, 0.0, ZEM_UNDERFLOW},
          {3e38, 0.0, ZEM_UNDERFLOW});
  SPECIAL(dErfc, {26.6, 1.088512588544227e-309}, {27.226017111108362, 0x1p-1074},
          {27.226017111108366, 0.0, ZEM_UNDERFLOW}, {1e308, 0.0, ZEM_UNDERFLOW});
  SPECIAL(sCdfNorm, {-13.5, single(0x15CC)}, {-14.1701851, 0x1p-149}, {-14.170186, 0.0, ZEM_UNDERFLOW});
  SPECIAL(dCdfNorm, {-38.485408335567335, 0x1p-1074}, {-38.48540833556734, 0.0, ZEM_UNDERFLOW});
  // LEVELS takes the argument and then one result for each accuracy level, the least accurate
  // last. Here the levels disagree on whether anything is left.
  LEVELS(sCdfNorm, {-14.165, 0, 0, 0x1p-149});
  LEVELS(dCdfNorm, {-38.48540833556733, 0x1p-1074, 0x1p-1074, 0});

  const FlushToZero on;
  SPECIAL(sErfc, {9.5, 0.0}, {10.0541945, 0.0}, {1e-40, 1});
  SPECIAL(dErfc, {27, 0.0});
  SPECIAL(sCdfNorm, {-13.5, 0.0}, {-14.1701851, 0.0});
  // Phi(-37.6) is about 1.1e-309 and is flushed, yet the argument next to the underflow limit
  // still gives the smallest subnormal with flushing on.
  SPECIAL(dCdfNorm, {-37.6, 0.0}, {-38.485408335567335, 0x1p-1074});
  SPECIAL(sErf, {1e-40, 0.0}, {-1e-40, -0.0});
}

TEST(ErrorInverses, AreAsAccurateAsTheyClaim) {
  // erf y = x means erfc y = 1 - x, so one reference serves both inverses. The subtraction must
  // keep the digits of x: in a double, 1 - 1e-16 is already 1 - 2^-53.
  ACCURACY(sErfInv, erf_inverse(1 - x), {-0.9999999, 0.9999999}, {-0.1, 0.1}, {-1e-7, 1e-7});
  ACCURACY(dErfInv, erf_inverse(1 - x), {-0.999999999, 0.999999999}, {0.1, 0.2}, {1e-16, 1e-15});
  ACCURACY(sErfcInv, erf_inverse(x), {1e-37, 1}, {0.01, 1.9999999}, {0.9, 1.1});
  ACCURACY(dErfcInv, erf_inverse(x), {1e-300, 1e-17}, {1e-17, 1}, {1, 1.999999999}, {0.9, 1.1});
  // The last range surrounds 0.5, where the result passes through zero and a small absolute error
  // is a large relative one. For the erfc inverses above that point is 1.
  ACCURACY(sCdfNormInv, normal_inverse(x), {1e-37, 0.5}, {0.01, 0.9999999}, {0.45, 0.55});
  ACCURACY(dCdfNormInv, normal_inverse(x), {1e-300, 1e-17}, {1e-17, 0.5}, {0.5, 0.999999999}, {0.45, 0.55});
}

TEST(ErrorInverses, StridedFloatsAreAlmostAsAccurate) {
  for (float x : sample<float>({1e-30, 0.9999}, 3000)) {
    float r;
    // The increments of 2 choose the strided path; with a length of 1, a single element is read
    // and written, so plain variables are enough.
    _zemsErfcInvI(1, &x, 2, &r, 2);
    ASSERT_LE(ulps(r, erf_inverse(x)), 0.502) << x;
    _zemsCdfNormInvI(1, &x, 2, &r, 2);
    ASSERT_LE(ulps(r, normal_inverse(x)), 0.502) << x;
  }
}

TEST(ErrorInverses, SpecialValues) {
  SPECIAL(sErfInv, {0.0, 0.0}, {-0.0, -0.0}, {1e-20, 8.86226925e-21}, {1, inf, ZEM_SINGULARITY},
          {-1, -inf, ZEM_SINGULARITY}, {1.5, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN}, {qnan, qnan});
  SPECIAL(dErfInv, {0.0, 0.0}, {-0.0, -0.0}, {1, inf, ZEM_SINGULARITY}, {-1, -inf, ZEM_SINGULARITY},
          {1.5, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {qnan, qnan});
  SPECIAL(sErfcInv, {1, 0.0}, {0.5, 0.47693628}, {1.5, -0.47693628}, {0.125, 1.08478701}, {1.875, -1.08478701},
          {0x1p-149, 10.0198345}, {0.0, inf, ZEM_SINGULARITY}, {-0.0, inf, ZEM_SINGULARITY}, {2, -inf, ZEM_SINGULARITY},
          {-0x1p-149, qnan, ZEM_DOMAIN}, {2.0000002, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {qnan, qnan});
  // Areas a and 2 - a must give opposite results, as 0.5 and 1.5 do. The limits 0 and 2 are
  // singularities, while the next double above 2 is a domain error.
  SPECIAL(dErfcInv, {1, 0.0}, {0.5, 0.4769362762044699}, {1.5, -0.4769362762044699}, {0.9375, 0x1.c636951597e17p-5},
          {0x1p-53, 5.8635847487551676}, {0x1.00001p-53, 0x1.7744f8a134dd9p+2}, {0x1p-1074, 0x1.b369a6244e684p+4},
          {0x1.fffffffffffffp0, -5.805018683193453}, {0.0, inf, ZEM_SINGULARITY}, {-0.0, inf, ZEM_SINGULARITY},
          {2, -inf, ZEM_SINGULARITY}, {-1, qnan, ZEM_DOMAIN}, {2.0000000000000004, qnan, ZEM_DOMAIN},
          {-inf, qnan, ZEM_DOMAIN}, {qnan, qnan});
  SPECIAL(sCdfNormInv, {0.5, 0.0}, {0.0625, -1.53412056}, {0x1p-149, -14.1214266}, {0.0, -inf, ZEM_SINGULARITY},
          {-0.0, -inf, ZEM_SINGULARITY}, {1, inf, ZEM_SINGULARITY}, {-0.5, qnan, ZEM_DOMAIN}, {2, qnan, ZEM_DOMAIN},
          {inf, qnan, ZEM_DOMAIN}, {qnan, qnan});
  // Near 0.5 the result is about sqrt(2 pi) times the distance: 0x1.0000000002p-1 lies 2^-40 above
  // it, which gives 1.2533 * 2^-39.
  SPECIAL(dCdfNormInv, {0.5, 0.0}, {0.25, -0.6744897501960817}, {0.975, 1.9599639845400538},
          {0.025, -1.9599639845400543}, {0x1.0000000002p-1, 0x1.40d931ff62706p-39},
          {0x1.fffffffffffffp-1, 8.209536151601387}, {0x1p-54, -8.292361075813595}, {0x1p-1074, -38.467405617144344},
          {0.0, -inf, ZEM_SINGULARITY}, {1, inf, ZEM_SINGULARITY}, {-0.5, qnan, ZEM_DOMAIN},
          {1.0000000000000002, qnan, ZEM_DOMAIN}, {qnan, qnan});

  const FlushToZero on;
  SPECIAL(sErfInv, {-1e-40, -0.0});
  SPECIAL(dErfInv, {-1e-310, -0.0});
  SPECIAL(dErfcInv, {1e-310, inf, ZEM_SINGULARITY});
  // The subnormal argument counts as -0.0, so this is a singularity and not the domain error that
  // a negative area otherwise gives.
  SPECIAL(dCdfNormInv, {-1e-310, -inf, ZEM_SINGULARITY});
  // The argument is normal but the result is not, and the last level alone flushes it.
  LEVELS(dErfInv, {2.3e-308, 2.0383219285413434e-308, 2.0383219285413434e-308, 0});
}

TEST(ErrorInverses, KnownBits) {
  // The last level may be far off in the low bits: at 0.51 it differs from the others by 0xF8, or
  // 248 units.
  LEVELS(sErfInv, {0.01, single(0x3C113406), single(0x3C113406), single(0x3C1134E7)},
         {0.51, single(0x3EF9EB22), single(0x3EF9EB22), single(0x3EF9EC1A)},
         {0.99999994, single(0x407547CA), single(0x407547CB), single(0x40754755)});
  LEVELS(dErfInv, {0.5, 0.4769362762044699, 0.4769362762044699, 0.4769362727282383},
         {1 - 0x1p-53, 5.8635847487551676, 5.8635847487551676, 5.8635847465908135},
         {1e-300, 8.86226925452758e-301, 8.86226925452758e-301, 8.862269254527581e-301},
         {2.5107269871883543e-308, 0x1p-1022, 0x1p-1022, 0x1p-1022});
}

// Contiguous floats are computed in doubles, with the caller's settings; others aren't, and say so.
TEST(ErrorInverses, StridedFloatsGoTheirOwnWay) {
  const float a[] = {0x1p-140, -1, 0.1, -1};
  float r[4];
  // The callback's res1 replaces the result, so the length of the reported name shows up in r and
  // tells which function raised the error: 9 without the I, 10 with it.
  _zemSetErrorCallBack([](ZemErrorContext* context) -> int32_t {
    context->res1 = context->name_length;
    return 0;
  });
  _zemSetMode(ZEM_FTZDAZ_ON);
  _zemsErfcInv(2, a, r);
  // 2^-140 is subnormal, and the contiguous call computes it although the mode asks for zero.
  EXPECT_NEAR(r[0], 9.705, 0.001);
  EXPECT_EQ(r[1], 9);
  // With a step of 2 this reads a[0] and a[2] and writes r[0] and r[2]. The mode now counts, so
  // 2^-140 is taken as zero.
  _zemsErfcInvI(2, a, 2, r, 2);
  EXPECT_EQ(r[0], 10);  // a singularity
  _zemSetMode(ZEM_FTZDAZ_OFF);
  // An input step other than 1 is enough to leave the contiguous path. The result for a[2] = 0.1
  // lands in r[1], over the earlier 9.
  _zemsErfcInvI(2, a, 2, r, 1);
  EXPECT_EQ(r[1], 1.1630871f);
  // Left in place, the callback would go on changing results in later tests.
  _zemClearErrorCallBack();
}

TEST(ErrorFunctions, NaNsToTheBit) {
  const auto expect = [](const char* name, const auto& kernels, auto argument, auto wanted) {
    using Float = ElementOf<std::remove_cvref_t<decltype(kernels)>>;
    for (int slot = 0; slot < 3; ++slot) {
      // bit_cast needs equal sizes, so float kernels take unsigned patterns and double kernels
      // unsigned long ones.
      const Float a = std::bit_cast<Float>(argument);
      Float r;
      kernels[slot](1, &a, &r);
      // Bits are compared because a NaN is unequal to itself, and a comparison of values would
      // miss sign and payload.
      EXPECT_EQ(std::bit_cast<decltype(wanted)>(r), wanted) << name << " " << level_name(slot) << std::hex << argument;
    }
  };
#define BITS(function, argument, wanted) expect(#function, qor_zem_kernel_##function##_ttab, argument, wanted)
  // Signalling ones come back quiet, with sign and payload; erfcx alone takes the sign.
#define HANDS_ON(F, sign)                                      \
  BITS(s##F, 0xFF812345u, 0x7FC12345u | unsigned(sign) << 31); \
  BITS(d##F, 0xFFF0000000012345ul, 0x7FF8000000012345ul | (unsigned long)(sign) << 63)
  // 0xFF812345 has its quiet bit clear; setting it and keeping the sign gives 0xFFC12345. With a
  // sign of 0, as for Erfcx, 0x7FC12345 is expected.
  HANDS_ON(Erf, 1);
  HANDS_ON(Erfc, 1);
  HANDS_ON(Erfcx, 0);
  HANDS_ON(CdfNorm, 1);
  HANDS_ON(ErfInv, 1);
  HANDS_ON(ErfcInv, 1);
  HANDS_ON(CdfNormInv, 1);
  // Outside the domain the processor makes them, but for one.
  for (unsigned x : {0xC0000000u, 0x7F800000u}) {
    BITS(sErfInv, x, 0xFFC00000u);
    BITS(sErfcInv, x, 0xFFC00000u);
    BITS(sCdfNormInv, x, 0xFFC00000u);
  }
  for (unsigned long x : {0xC000000000000000ul, 0x7FF0000000000000ul}) {
    BITS(dErfInv, x, 0x7FF8000000000000ul);
    BITS(dErfcInv, x, 0xFFF8000000000000ul);
    BITS(dCdfNormInv, x, 0xFFF8000000000000ul);
  }
}
