// Exponentials and logarithms.
#include <cfenv>

#include "support/vector_math.hpp"

using namespace test;

TEST(Exponentials, AreAsAccurateAsTheyClaim) {
  // The last ranges give subnormal results.
  ACCURACY(dExp, exp(x), {-708, 709.7}, {-1, 1}, {-745, -708});
  ACCURACY(sExp, exp(x), {-87, 88.7}, {-1, 1}, {-103, -87});
  ACCURACY(dExp2, exp2(x), {-1021, 1023.9}, {-1, 1}, {-1074, -1021});
  ACCURACY(sExp2, exp2(x), {-126, 127.9}, {-1, 1}, {-149, -126});
  ACCURACY(dExp10, exp10(x), {-307, 308.2}, {-1, 1}, {-323, -307});
  ACCURACY(sExp10, exp10(x), {-37.9, 38.5}, {-1, 1}, {-45, -37.9});
  // Near zero, exp(x) - 1 would cancel. Between 35 and 45 the 1 drops below the last place of a
  // double, as exp(x) passes 2^53 at about 36.74.
  ACCURACY(dExpm1, expm1(x), {-90, 709.7}, {-1, 1}, {-0.01, 0.01}, {35, 45});
  ACCURACY(sExpm1, expm1(x), {-90, 88.7}, {-1, 1}, {-0.01, 0.01});
}

TEST(Exponentials, OverflowAndUnderflow) {
  // The last finite result and the first overflow are neighbouring doubles. At the other end
  // ZEM_UNDERFLOW comes with a nonzero 2^-1074 too, and zero begins where exp(x) falls below half
  // of that.
  SPECIAL(dExp, {0.0, 1}, {inf, inf}, {-inf, 0.0}, {qnan, qnan}, {709.782712893384, 1.7976931348622732e+308},
          {709.7827128933841, inf, ZEM_OVERFLOW}, {-708.3964185322641, 2.2250738585072626e-308},
          {-745.1332191019411, 0x1p-1074, ZEM_UNDERFLOW}, {-745.1332191019412, 0.0, ZEM_UNDERFLOW});
  SPECIAL(sExp, {-0.0, 1}, {inf, inf}, {-inf, 0.0}, {qnan, qnan}, {88.7228394, inf, ZEM_OVERFLOW},
          {-103.972076, 0x1p-149, ZEM_UNDERFLOW}, {-103.972084, 0.0, ZEM_UNDERFLOW});
  // The status follows the size of the result and not a loss of digits: 2^-1074 is exact and still
  // reports underflow, while 2^-1022, the smallest normal double, does not. At -1075 the value is
  // half of 2^-1074, and zero is expected.
  SPECIAL(dExp2, {0.5, 1.4142135623730951}, {10, 1024}, {1022, 0x1p1022}, {1023.9999999999999, 1.7976931348621742e+308},
          {1024, inf, ZEM_OVERFLOW}, {-1022, 0x1p-1022}, {-1022.5, 1.5733648139913585e-308, ZEM_UNDERFLOW},
          {-1074, 0x1p-1074, ZEM_UNDERFLOW}, {-1075, 0.0, ZEM_UNDERFLOW}, {-inf, 0.0});
  SPECIAL(sExp2, {126, 0x1p126}, {-126, 0x1p-126}, {128, inf, ZEM_OVERFLOW}, {-130, 0x1p-130, ZEM_UNDERFLOW},
          {-150, 0.0, ZEM_UNDERFLOW}, {-inf, 0.0}, {qnan, qnan});
  SPECIAL(dExp10, {1, 10}, {2, 100}, {-1, 0.1}, {308.2547155599168, inf, ZEM_OVERFLOW},
          {-323.60724533877976, 0x1p-1074, ZEM_UNDERFLOW}, {-324, 0.0, ZEM_UNDERFLOW}, {inf, inf});
  SPECIAL(sExp10, {1, 10}, {2, 100}, {38.6, inf, ZEM_OVERFLOW}, {-45.1544991, 0x1p-149, ZEM_UNDERFLOW},
          {-45.2, 0.0, ZEM_UNDERFLOW}, {-inf, 0.0});
  const FlushToZero on;
  // 2^-130 is exact as a subnormal float; with flushing on it becomes zero and keeps its status.
  SPECIAL(sExp2, {-130, 0.0, ZEM_UNDERFLOW});
  SPECIAL(sExp, {-100, 0.0, ZEM_UNDERFLOW});
}

TEST(Exponentials, LessOneKeepWhatIsSmall) {
  // These rows serve both precisions, so their numbers must mean the same in each; hence float
  // literals such as 1e-30f in the shared rows further down.
  SPECIAL_SD(Expm1, {0.0, 0.0}, {-0.0, -0.0}, {-100, -1}, {-inf, -1}, {inf, inf}, {qnan, qnan},
             {1000, inf, ZEM_OVERFLOW});
  SPECIAL(sExpm1, {1e-30f, 1e-30f}, {88, 1.65163627e38}, {1, 1.71828187}, {88.7228394, inf, ZEM_OVERFLOW});
  SPECIAL(dExpm1, {1e-300, 1e-300}, {709.782712893384, 1.7976931348622732e+308}, {-45, -1});
  // One call mixes small arguments with two near the limit where the 1 stops mattering. exp(36.5)
  // is about 7.1e15, below 2^53, so taking 1 away still shows; -36.5 stays one step short of -1.
  const double a[] = {0.003, -0.004, 36.5, -36.5},
               wanted[] = {0.003004504503377026, -0.003992010656008528, 7.108019154642243e15, -0.9999999999999999};
  double r[4];
  _zemdExpm1(4, a, r);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(r[i], wanted[i]);
  // Contiguous arrays are rounded as the caller does, but these floats are exact.
  for (const int direction : {FE_UPWARD, FE_TOWARDZERO}) {
    // An argument of 1000 must give infinity even under FE_TOWARDZERO, where ordinary rounding of
    // an overflow stops at the largest finite float.
    const float b[] = {-100, 1e-30f, 1000}, exact[] = {-1, 1e-30f, float(inf)};
    float s[3];
    std::fesetround(direction);
    _zemsExpm1(3, b, s);
    // The rounding mode belongs to the thread, so it is put back before the comparisons and any
    // later test.
    std::fesetround(FE_TONEAREST);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(s[i], exact[i]) << b[i];
  }
}

TEST(Logarithms, AreAsAccurateAsTheyClaim) {
  // The logarithm is zero at 1, so the ranges close in on it: there a small absolute error is a
  // large relative one. For log1p that point is 0.
  ACCURACY(dLn, log(x), {1e-300, 1e300}, {0.5, 2}, {0.999, 1.001});
  ACCURACY(sLn, log(x), {1e-37, 3e38}, {0.5, 2}, {0.999, 1.001});
  ACCURACY(dLog10, log10(x), {1e-300, 1e300}, {0.5, 2}, {0.999, 1.001});
  ACCURACY(sLog10, log10(x), {1e-37, 3e38}, {0.5, 2}, {0.999, 1.001});
  ACCURACY(dLog2, log2(x), {1e-300, 1e300}, {0.5, 2}, {0.999, 1.001});
  ACCURACY(sLog2, log2(x), {1e-37, 3e38}, {0.5, 2}, {0.999, 1.001});
  ACCURACY(dLog1p, log1p(x), {-0.9999, 10}, {-0.08, 0.08}, {-1e-3, 1e-3}, {1, 1e300});
  ACCURACY(sLog1p, log1p(x), {-0.9999, 10}, {-0.08, 0.08}, {-1e-3, 1e-3}, {1, 3e38});
}

// Random numbers are made by these levels, and must be the same on every processor. 1024/x lies so near to the middle
// between two integers that the processor's estimate of 1/x would lead to other last digits.
TEST(Logarithms, OfRandomNumbersTakeNoEstimate) {
  // The expected values are in hexadecimal so that they name exact doubles, and they are compared
  // without tolerance.
  const struct {
    double x, ln, power;
  } rows[] = {
      {1.4154284727021422, 0x1.63c54a7cf90d9p-2, 0x1.4b38c72225b41p+150},
      {1.2953036053130931, 0x1.08f47a86f9451p-2, 0x1.fb700e90b1ef5p+111},
      {1.1885519442832269, 0x1.61c342e42d13fp-3, 0x1.b1fb09c687f28p+74},
      {1.1886970400464307, 0x1.620342e42e69bp-3, 0x1.c22b058a425acp+74},
      {1.071624803767661, 0x1.1b584c6b6d27p-4, 0x1.eb21821a1b48ap+29},
      {1.0717556253270539, 0x1.1bd84c6b6fd18p-4, 0x1.fd73354f39b6ap+29},
      {1.0132978723404256, 0x1.b0df74a41f3a7p-7, 0x1.a4f2e0a7ebc2ap+5},
  };
  for (const auto& [x, ln, power] : rows) {
    double r;
    _zemdLn_26(1, &x, &r);
    EXPECT_EQ(r, ln) << x;
    // The power makes errors of the logarithm visible, since an absolute error in ln x grows 300
    // times in the exponent. In the first row ln x is about 0.3474, so the power is exp(104.2), or
    // about 2^150.4.
    _zemdPowx_26(1, &x, 300, &r);
    EXPECT_EQ(r, power) << x;
  }
}

TEST(Logarithms, KnowTheirDomain) {
// Both zeros are singularities, but anything below them is a domain error, even -1e-40f, which is
// subnormal as a float.
#define DOMAIN(F)                                                                                                \
  SPECIAL_SD(F, {1, 0.0}, {inf, inf}, {qnan, qnan}, {0.0, -inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, \
             {-1, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN}, {-1e-40f, qnan, ZEM_DOMAIN})
  DOMAIN(Ln);
  DOMAIN(Log10);
  DOMAIN(Log2);
  SPECIAL(dLn, {0x1p-1074, -744.4400719213812});
  SPECIAL(sLn, {0x1p-149, -103.2789299});
  SPECIAL(dLog10, {10, 1}, {1000, 3}, {0.5, -0.3010299956639812}, {0x1p-1074, -323.3062153431158});
  SPECIAL(sLog10, {0x1p-149, -44.8534698});
  // Powers of two must give whole numbers, also for subnormal arguments, whose exponent has to be
  // found from the leading bit.
  SPECIAL(dLog2, {0x1p-1022, -1022}, {0x1p-1074, -1074}, {0x1p1000, 1000});
  SPECIAL(sLog2, {0x1p-126, -126}, {0x1p-149, -149}, {3, 1.58496249}, {10, 3.32192802});
  SPECIAL_SD(Log1p, {0.0, 0.0}, {-0.0, -0.0}, {-1, -inf, ZEM_SINGULARITY}, {-2, qnan, ZEM_DOMAIN},
             {-inf, qnan, ZEM_DOMAIN}, {inf, inf}, {qnan, qnan}, {1e-30f, 1e-30f});
  SPECIAL(sLog1p, {-0.5, -0.693147182}, {1, 0.693147182}, {3, 1.38629436}, {0x1p127, 88.0296936});
  SPECIAL(dLog1p, {1e305, 702.288453363184});
  const FlushToZero on;
  // With flushing on, -1e-310 counts as a zero and gives a singularity, where a negative argument
  // would otherwise be a domain error.
  SPECIAL(dLn, {1e-310, -inf, ZEM_SINGULARITY}, {-1e-310, -inf, ZEM_SINGULARITY});
  SPECIAL(sLog2, {1e-40f, -inf, ZEM_SINGULARITY});
}

// The thread's mode has no say in these, except where the increments aren't 1.
TEST(Logarithms, AndExpm1TakeSubnormalNumbersAsTheCallerDoes) {
  const FlushToZero on;
  const float small = 1e-40f;
  const double tiny = 1e-310;
  float s;
  double d;
  _zemsExpm1(1, &small, &s);
  EXPECT_EQ(s, small);
  _zemdLog1p(1, &tiny, &d);
  EXPECT_EQ(d, tiny);
  // The output step of 2 is what changes the path here. One element is processed, so d alone is
  // written, and the subnormal argument now counts as zero.
  _zemdLog1pI(1, &tiny, 1, &d, 2);
  EXPECT_EQ(d, 0);
}

TEST(Logarithms, LogbGivesTheExponent) {
  // The result is the exponent of the leading bit, whatever the sign: 0.75 is 1.5 * 2^-1 and gives
  // -1, and -8 gives 3. Zero gives -inf with ZEM_DOMAIN, unlike the logarithms, which report
  // ZEM_SINGULARITY.
  SPECIAL_SD(Logb, {1, 0.0}, {2, 1}, {0.75, -1}, {-8, 3}, {inf, inf}, {-inf, inf}, {qnan, qnan},
             {0.0, -inf, ZEM_DOMAIN}, {-0x1p-126, -126});
  SPECIAL(dLogb, {0x1p-1074, -1074}, {0x1.fp1023, 1023});
  SPECIAL(sLogb, {0x1p-149, -149});
  const FlushToZero on;
  // The same argument gave -149 above; flushed, it is handled as zero, with the status of zero.
  SPECIAL(sLogb, {0x1p-149, -inf, ZEM_DOMAIN});
}
