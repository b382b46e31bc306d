// Rounding, arithmetic, selection and pack functions.
#include <xmmintrin.h>

#include <bit>

#include "support/vector_math.hpp"

using namespace test;

namespace {

constexpr double tiny = 0x1p-1074, tiny_float = 0x1p-149;
constexpr double largest = std::numeric_limits<double>::max(), largest_float = std::numeric_limits<float>::max();

}  // namespace

TEST(Rounding, GoesWhereTheNameSays) {
  // Results between -1 and 0 must be the negative zero, so -0.3 gives -0.0. tiny_float is an
  // ordinary number as a double, so 1 is right for both formats.
  SPECIAL_SD(Ceil, {-0.3, -0.0}, {2.1, 3}, {-2.9, -2}, {inf, inf}, {qnan, qnan}, {0x1p60, 0x1p60}, {tiny_float, 1});
  SPECIAL_SD(Floor, {0.3, 0.0}, {-0.0, -0.0}, {2.9, 2}, {-2.1, -3}, {-inf, -inf}, {-tiny_float, -1});
  SPECIAL_SD(Trunc, {-0.9, -0.0}, {2.9, 2}, {-2.9, -2});
  SPECIAL_SD(Rint, {2.5, 2}, {3.5, 4}, {-2.5, -2}, {0.5, 0.0}, {-0.5, -0.0});
  SPECIAL_SD(NearbyInt, {2.5, 2}, {3.5, 4}, {-2.5, -2}, {0.5, 0.0}, {-0.5, -0.0});
  // Halves go away from zero here, to even in Rint. As a float, 0.499999970197678 is the neighbour
  // just below 0.5: adding 0.5 and truncating would round the sum up to 1, while the right answer
  // is 0.
  SPECIAL_SD(Round, {2.5, 3}, {-2.5, -3}, {0.5, 1}, {-0.5, -1}, {0.499999970197678, 0.0}, {-0.4, -0.0}, {inf, inf},
             {8388607.5, 8388608}, {-0x1p40, -0x1p40}, {-inf, -inf}, {qnan, qnan}, {tiny_float, 0.0});
  SPECIAL(dRound, {4503599627370494.5, 4503599627370495}, {4503599627370495.5, 4503599627370496});
  // While this guard lives, a subnormal argument counts as a zero of its sign: the ceiling of
  // tiny_float was 1 above and is 0 from here on.
  const FlushToZero on;
  SPECIAL(sCeil, {tiny_float, 0.0});
  SPECIAL(dFloor, {-tiny, -0.0});
  SPECIAL(dRound, {-tiny, -0.0});
}

TEST(Rounding, OnlyRintTellsThatItWasInexact) {
  const double a[3] = {1.5, 2.5, 3.5};
  double r[3];
  // 1.5 is not whole, so Rint has to leave 0x20, the inexact flag of MXCSR, and NearbyInt has to
  // leave nothing.
  for (auto [function, flag] : {std::pair{&_zemdRint, 0x20u}, {&_zemdNearbyInt, 0u}}) {
    _mm_setcsr(0x1F80 | 0x4000);  // upwards: must not matter
    function(3, a, r);
    EXPECT_EQ(_mm_getcsr(), 0x1F80u | 0x4000 | flag);
    _mm_setcsr(0x1F80);
    EXPECT_EQ(r[1], 2);
  }
}

TEST(Rounding, SplitsIntoWholeAndFraction) {
  SPECIAL_SD(Frac, {2.75, 0.75}, {-2.75, -0.75}, {3, 0.0}, {-3, -0.0}, {-0.0, -0.0}, {inf, 0.0}, {-inf, -0.0},
             {qnan, qnan}, {-0x1p60, -0.0}, {tiny_float, tiny_float});
  const double a[] = {-2.75, -0.25, 5, -5, inf, -inf, qnan}, whole[] = {-2, -0.0, 5, -5, inf, -inf, qnan},
               part[] = {-0.75, -0.25, 0.0, -0.0, 0.0, -0.0, qnan};
  double r1[7], r2[7];
  _zemdModf(7, a, r1, r2);
  for (int i = 0; i < 7; ++i) EXPECT_TRUE(same(r1[i], whole[i]) && same(r2[i], part[i])) << a[i];
}

TEST(Arithmetic, IsAsAccurateAsItClaims) {
  ACCURACY2(sAdd, x + y, {-5, 5}, {-1e9, 1e9});
  ACCURACY2(dSub, x - y, {-5, 5}, {-1e9, 1e9});
  ACCURACY2(dMul, x * y, {-5, 5}, {-1e9, 1e9});
  ACCURACY(sSqr, x * x, {-5, 5});
  // The added ranges reach the edges: 1 / 3e38 is subnormal as a float, and subnormal arguments
  // such as 1e-45 have reciprocals beyond the largest float.
  ACCURACY(sInv, Real(1) / x, {-5, 5}, {1e30, 3e38}, {1e-45, 1e-37});
  ACCURACY(dInv, Real(1) / x, {-5, 5}, {1e300, 1.7e308}, {6e-309, 1e-300});
  ACCURACY2(sDiv, x / y, {-5, 5}, {-1e9, 1e9});
  ACCURACY2(sDiv, x / y, {1, 5}, {1e37, 3.4e38});
  ACCURACY2(dDiv, x / y, {-5, 5}, {-1e9, 1e9});
}

TEST(Arithmetic, TakesOneNumberInPlaceOfEitherArray) {
  const double a[] = {1, 2, 3}, number = 5;
  double r[3];
  // An increment of 0 keeps reading the same number: 1 - 5 = -4 and 2 - 5 = -3, then 5 - 1 = 4
  // with the roles swapped.
  _zemdSubI(3, a, 1, &number, 0, r, 1);
  EXPECT_TRUE(r[0] == -4 && r[1] == -3 && r[2] == -2);
  _zemdSubI(3, &number, 0, a, 1, r, 1);
  EXPECT_TRUE(r[0] == 4 && r[1] == 3 && r[2] == 2);
}

TEST(Arithmetic, ReportsDivisionsByZero) {
  SPECIAL_SD(Inv, {0.0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {inf, 0.0}, {-inf, -0.0}, {qnan, qnan});
  SPECIAL2_SD(Div, {0.0, 0.0, qnan, ZEM_SINGULARITY}, {1, -0.0, -inf, ZEM_SINGULARITY}, {1, inf, 0.0}, {qnan, 2, qnan});
  SPECIAL(sInv, {tiny_float, inf});
  SPECIAL2(dDiv, {inf, 0.0, inf, ZEM_SINGULARITY});
  // High accuracy in float: an infinite dividend is no error there, and subnormal divisors never are.
  const float a[] = {float(inf), 1, 1}, b[] = {0, float(tiny_float), 3};
  float r[3];
  _zemClearErrStatus();
  _zemsDiv(3, a, b, r);
  EXPECT_EQ(_zemGetErrStatus(), ZEM_OK);
  const FlushToZero on;
  SPECIAL(dInv, {tiny, inf, ZEM_SINGULARITY});
  _zemClearErrStatus();
  _zemsInv(1, &b[1], r);
  EXPECT_EQ(_zemGetErrStatus(), ZEM_OK);
  // The subnormal dividend comes back whole although flushing is on. The _11 form below, in
  // contrast, takes the same number for zero and reports it.
  _zemsDiv(1, &b[1], &a[1], r);
  EXPECT_EQ(r[0], b[1]);
  _zemsInv_11(1, &b[1], r);
  EXPECT_EQ(_zemClearErrStatus(), ZEM_SINGULARITY);
}

TEST(Arithmetic, AbsTreatsNaNsAsEachFormDoes) {
  const auto bits = [](double x) { return std::bit_cast<std::uint64_t>(x); };
  // Sign set, quiet bit clear. _zemdAbs quiets it and leaves the sign (0xFFF4 becomes 0xFFFC),
  // whereas the strided form clears the sign and leaves it signalling (0x7FF4).
  const double signalling = std::bit_cast<double>(0xFFF4000000000001), a[3] = {signalling, -0.0, -inf};
  double r[3];
  _zemdAbs(3, a, r);
  EXPECT_EQ(bits(r[0]), 0xFFFC000000000001);
  EXPECT_EQ(bits(r[1]), 0u);
  EXPECT_EQ(r[2], inf);
  _zemdAbsI(1, a, 2, r, 2);
  EXPECT_EQ(bits(r[0]), 0x7FF4000000000001);
  // Contiguous doubles are multiplied, but not by the thread's mode.
  const FlushToZero on;
  _zemdAbs(1, &tiny, r);
  EXPECT_EQ(r[0], tiny);
}

template <class T>
void check_linear_fraction(void (*function)(int, const T*, const T*, T, T, T, T, T*)) {
  const auto fraction = [=](T a, T b, T scalea, T shifta, T scaleb, T shiftb) {
    T r;
    function(1, &a, &b, scalea, shifta, scaleb, shiftb, &r);
    return r;
  };
  // (2 * 5 + 1) / (3 * 3 - 2) = 11 / 7. With a scale of 0 below, a NaN in that array must not
  // reach the result: (2 * 3 + 1) / 2 = 3.5.
  EXPECT_EQ(fraction(5, 3, 2, 1, 3, -2), T(11) / 7);
  EXPECT_EQ(fraction(3, T(qnan), 2, 1, 0, 2), 3.5);  // b doesn't count
  EXPECT_EQ(fraction(T(qnan), 3, 0, 1, 2, 1), T(1) / 7);
  const T large = std::ldexp(T(1), std::numeric_limits<T>::max_exponent - 1),
          least = std::numeric_limits<T>::denorm_min();
  // large is the greatest power of two, so this divides it by 3/4 of itself. The subnormal case
  // below has to give 9 / (3 + 4) just as exactly.
  EXPECT_EQ(fraction(large, large / 4, 1, 0, 2, large / 4), T(4) / 3);
  EXPECT_EQ(fraction(1, T(inf), 1, 0, 1, 0), 0);
  EXPECT_EQ(fraction(1, large, 0, 8, 1, 0), 8 / large);
  EXPECT_EQ(fraction(9 * least, 3 * least, 1, 0, 1, 4 * least), T(9) / 7);
}
TEST(Arithmetic, LinearFractionHoldsForAllDenominators) {
  check_linear_fraction(_zemsLinearFrac);
  check_linear_fraction(_zemdLinearFrac);
  float a = 1, b = 0, r;
  _zemsLinearFrac(1, &a, &b, 1, 0, 1, 0, &r);
  EXPECT_TRUE(std::isnan(r));
  double c = 1, d = -0.0, s;
  // The divisor is -0.0 only because the shift is negative too; adding +0.0 would make it positive
  // and the result inf.
  _zemdLinearFrac(1, &c, &d, 1, 0, 1, -0.0, &s);
  EXPECT_EQ(s, -inf);
}

TEST(Selection, FollowsItsRulesForZerosAndNaNs) {
  SPECIAL2_SD(CopySign, {1.5, -0.0, -1.5}, {-1.5, 0.0, 1.5}, {-0.0, 2, 0.0}, {inf, -5, -inf});
  SPECIAL2_SD(Fdim, {3, 1, 2}, {1, 3, 0.0}, {0.0, -0.0, 0.0}, {inf, -inf, inf}, {inf, inf, 0.0}, {qnan, 1, qnan},
              {1, qnan, qnan});
  // Of two zeros the second argument wins, and a number beats a NaN. MaxMag and MinMag differ: for
  // zeros they give the first argument, and for other equal magnitudes the greater or the lesser
  // value.
  SPECIAL2_SD(Fmax, {0.0, -0.0, -0.0}, {-0.0, 0.0, 0.0}, {qnan, 3, 3}, {3, qnan, 3}, {-inf, inf, inf},
              {qnan, qnan, qnan});
  SPECIAL2_SD(Fmin, {0.0, -0.0, -0.0}, {-0.0, 0.0, 0.0}, {qnan, -inf, -inf}, {3, 2, 2});
  SPECIAL2_SD(MaxMag, {-5, 2, -5}, {2, -5, -5}, {-3, 3, 3}, {3, -3, 3}, {0.0, -0.0, 0.0}, {-0.0, 0.0, -0.0},
              {-inf, 1e30, -inf}, {-inf, inf, inf}, {qnan, -7, -7});
  SPECIAL2_SD(MinMag, {-5, 2, 2}, {-3, 3, -3}, {3, -3, -3}, {0.0, -0.0, 0.0}, {-inf, 1e30, 1e30}, {2, qnan, 2});
  const FlushToZero on;
  SPECIAL2(dFmax, {tiny, qnan, 0.0});
  SPECIAL2(sFmin, {qnan, -tiny_float, -0.0});
}

TEST(Selection, NextAfterStepsToTheNeighbour) {
  SPECIAL2_SD(NextAfter, {0.0, -0.0, -0.0}, {inf, inf, inf}, {qnan, 1, qnan}, {1, qnan, qnan});
  SPECIAL2(sNextAfter, {1, 2, 1 + 0x1p-23}, {1, -1, 1 - 0x1p-24}, {-1, -2, -1 - 0x1p-23}, {inf, 0, largest_float},
           {largest_float, inf, inf, ZEM_OVERFLOW}, {0.0, 1, tiny_float, ZEM_UNDERFLOW},
           {-0.0, -5, -tiny_float, ZEM_UNDERFLOW}, {0x1p-126, 0, 0x1p-126 - 0x1p-149, ZEM_UNDERFLOW},
           {0x1p-126 - 0x1p-149, 1, 0x1p-126}, {tiny_float, 0, 0.0, ZEM_UNDERFLOW},
           {-tiny_float, 1, -0.0, ZEM_UNDERFLOW});
  SPECIAL2(dNextAfter, {1, 2, 1 + 0x1p-52}, {0x1p1022, 1, 0x1.fffffffffffffp1021}, {largest, inf, inf, ZEM_OVERFLOW},
           {0.0, -1, -tiny, ZEM_UNDERFLOW}, {0x1p-1022, 0, 0x1p-1022 - tiny, ZEM_UNDERFLOW});
  const FlushToZero on;
  // The step itself is not flushed, but both arguments of the second case count as equal zeros, so
  // it returns the second one, 3 * tiny, rather than 4 * tiny.
  SPECIAL2(dNextAfter, {5 * tiny, 1, 6 * tiny, ZEM_UNDERFLOW}, {5 * tiny, 3 * tiny, 3 * tiny});
}

TEST(Pack, MovesElementsByIncrementMaskAndIndex) {
  const double a[] = {1, 2, 3, 4, 5};
  double y[5] = {};
  _zemdPackI(3, a, 2, y);
  EXPECT_TRUE(y[0] == 1 && y[1] == 3 && y[2] == 5 && y[3] == 0);
  const int index[] = {2, 0, 2}, mask[] = {0, 7, 0, -1};
  _zemdPackV(3, a, index, y);
  EXPECT_TRUE(y[0] == 3 && y[1] == 1 && y[2] == 3);
  // Index 2 occurs twice: a[0] goes to y[2] first and a[2] then replaces it.
  _zemdUnpackV(3, a, y, index);
  EXPECT_TRUE(y[0] == 2 && y[1] == 1 && y[2] == 3);
  const ZemComplexDouble z[] = {{1, 2}, {3, 4}, {5, 6}, {7, 8}};
  ZemComplexDouble w[4] = {};
  _zemzUnpackM(4, z, w, mask);
  EXPECT_TRUE(w[0] == 0. && w[1] == z[0] && w[2] == 0. && w[3] == z[1]);
  _zemzPackM(4, z, mask, w);
  EXPECT_TRUE(w[0] == z[1] && w[1] == z[3]);
  // With a negative increment the pointer names the first element written, not the lowest address.
  _zemdUnpackI(3, a, y + 4, -2);
  EXPECT_TRUE(y[4] == 1 && y[2] == 2 && y[0] == 3);
  // Called through the table, anything but 1 means 64 bits: a word with only its upper half set counts.
  const std::int64_t wide[] = {0, std::int64_t{1} << 40};
  qor_zem_kernel_dPackM_ttab[0](2, a, wide, y, 0);
  EXPECT_EQ(y[0], 2);
  // The final 1 selects 32 bits, so the upper halves drop out: two elements at increment 1, and
  // y[2] keeps its old 2.
  qor_zem_kernel_dPackI_ttab[0]((std::int64_t{9} << 32) + 2, a, (std::int64_t{9} << 32) + 1, y, 1);
  EXPECT_TRUE(y[0] == 1 && y[1] == 2 && y[2] == 2);
}
