// What the entries of the distributions promise beyond their laws: bounds, statuses, what a call leaves behind, and
// streams that give the rarest numbers.
#include <immintrin.h>
#include <qor/vector_math.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <limits>
#include <tuple>

#include "platform/core_library.hpp"
#include "vs/rng/stream.hpp"

using test::Stream;

namespace {

// A stream that gives one number for ever.
class Constant {
 public:
  // When a buffer is used up the stream calls back for new numbers. The lambdas write nothing and
  // return *most, as if all had been renewed, so u stays in place. float(u) rounds: the last
  // double below 1 becomes 1 in the float stream.
  explicit Constant(double u) {
    std::fill_n(doubles_, room, u);
    std::fill_n(floats_, room, float(u));
    __kaddNewAbstractStream(&doubles_stream_, room, doubles_, 0, 1,
                            [](auto*, auto*, auto*, auto*, int32_t* most, auto*) { return *most; });
    __kadsNewAbstractStream(&floats_stream_, room, floats_, 0, 1,
                            [](auto*, auto*, auto*, auto*, int32_t* most, auto*) { return *most; });
  }
  // The object owns both streams. A copy would hold the same pointers and delete them a second
  // time, so a Constant has to stay where it was made.
  ~Constant() {
    __kadDeleteStream(&doubles_stream_);
    __kadDeleteStream(&floats_stream_);
  }
  StreamState* doubles() { return doubles_stream_; }
  StreamState* floats() { return floats_stream_; }

 private:
  static constexpr int room = 16;
  double doubles_[room];
  float floats_[room];
  StreamState *doubles_stream_, *floats_stream_;
};

// A uniform number that was rounded to 0 or 1 stands for a cell of its generator. What is made of it lies where the law
// has numbers about as often as the generator has that cell: once in 2^33, of floats once in 2^26 or so.
TEST(DistributionEntries, RoundedUniformNumbersGiveNumbersOfTheLaw) {
  Constant zero(0), one(1);
  double d;
  float f;
  _zemClearErrStatus();
#define EXPECT_DRAWN(stream, r, Name, expected, ...) \
  EXPECT_EQ(Name(0, stream, 1, &r, __VA_ARGS__), 0); \
  EXPECT_NEAR(r, expected, 2e-6 * std::abs(expected)) << #Name
  // A 0 of the double stream counts as 2^-33, and 33 ln 2 = 22.873857; a float 0 counts as 2^-27,
  // and 27 ln 2 = 18.714974. With displacement 1 and scale 2 this row expects 46.747714.
  EXPECT_DRAWN(zero.doubles(), d, _kaddRngExponential, 1 + 2 * 22.873857, 1, 2);
  EXPECT_DRAWN(zero.floats(), f, _kadsRngExponential, 18.714974, 0, 1);
  EXPECT_DRAWN(zero.doubles(), d, _kaddRngGumbel, 3.1299951, 0, 1);
  // A float 1 counts as 1 - 2^-24, so -ln u is 2^-24 and the Gumbel number -24 ln 2 = -16.635532.
  // The Weibull row takes the tenth root of the same: 2^-2.4 = 0.18946457.
  EXPECT_DRAWN(one.floats(), f, _kadsRngGumbel, -16.635532, 0, 1);
  EXPECT_DRAWN(zero.floats(), f, _kadsRngLaplace, 18.714974, 0, 1);
  EXPECT_DRAWN(zero.doubles(), d, _kaddRngRayleigh, 4.7826622, 0, 1);
  EXPECT_DRAWN(one.floats(), f, _kadsRngWeibull, 0.18946457, 10, 0, 1);
  EXPECT_DRAWN(zero.doubles(), d, _kaddRngCauchy, -0x1p33 / M_PI, 0, 1);
  EXPECT_DRAWN(zero.doubles(), d, _kaddRngChiSquare, 4 * 22.873857, 4);
  EXPECT_DRAWN(one.floats(), f, _kadsRngBeta, 1.0, 0.1f, 1, 0, 1);
  EXPECT_DRAWN(zero.floats(), f, _kadsRngLognormal, 1.0, 0, 2, 0, 1);
  // sqrt(2 * 18.714974) = 6.118, times the deviation 2, gives e^12.236. The call above took the
  // number that is e^0 = 1, so the order of these two lines matters.
  EXPECT_DRAWN(zero.floats(), f, _kadsRngLognormal, 206076.5, 0, 2, 0, 1);  // the pair's other number
#undef EXPECT_DRAWN
  EXPECT_EQ(_zemGetErrStatus(), 0);
  _kaddRngGaussian(2, zero.doubles(), 1, &d, 0, 1);  // -1 for the inverse
  EXPECT_NEAR(d, -5.8635847487551676 * M_SQRT2, 1e-12);
  _zemClearErrStatus();
}

// Constant numbers are none that rejection could choose from.
TEST(DistributionEntries, StuckStreamsEndWithAStatus) {
  Constant stuck(0.9999);
  double d;
  float f;
  int r;
  // Each candidate from such a stream looks like the one just refused, so a loop that waits for a
  // good one would not end. The entries have to give up after a finite number of tries and return
  // RngErrorStuck.
  EXPECT_EQ(_kaddRngGamma(0, stuck.doubles(), 1, &d, 0.3, 0, 1), RngErrorStuck);
  EXPECT_EQ(_kadsRngGamma(0, stuck.floats(), 1, &f, 0.8f, 0, 1), RngErrorStuck);
  EXPECT_EQ(_kaddRngBeta(0, stuck.doubles(), 1, &d, 2, 3, 0, 1), RngErrorStuck);
  EXPECT_EQ(_kadiRngPoisson(0, stuck.floats(), 1, &r, 50), RngErrorStuck);
  EXPECT_EQ(_kadiRngPoisson(0, stuck.floats(), 1, &r, 500), RngErrorStuck);
  EXPECT_EQ(_kadiRngBinomial(0, stuck.floats(), 1, &r, 200, 0.4), RngErrorStuck);
  EXPECT_EQ(_kadiRngHypergeometric(0, stuck.floats(), 1, &r, 1000, 600, 700), RngErrorStuck);
  EXPECT_EQ(_kadiRngNegbinomial(0, stuck.floats(), 1, &r, 200, 0.5), RngErrorStuck);
}

TEST(DistributionEntries, ExtremeNumbersComeToAnEnd) {
  const double top = std::nextafter(1, 0);
  for (const double u : {0., top, 1.}) {
    Constant constant(u);
    int r;
    // The mean is 2e9 * 5e-10 = 1, so even the most extreme uniform number must not lead past 20,
    // let alone to all 2e9 trials.
    EXPECT_EQ(_kadiRngBinomial(0, constant.doubles(), 1, &r, 2000000000, 5e-10), 0);
    EXPECT_TRUE(r >= 0 && r <= 20) << r;
    EXPECT_EQ(_kadiRngBinomial(0, constant.doubles(), 1, &r, 5, 0.3), 0);
    EXPECT_TRUE(r >= 0 && r <= 5) << r;
    EXPECT_EQ(_kadiRngPoisson(0, constant.doubles(), 1, &r, 0), 0);
    EXPECT_EQ(r, 0);
    EXPECT_EQ(_kadiRngPoisson(0, constant.doubles(), 1, &r, 5), 0);
    EXPECT_TRUE(r >= 0 && r < 100) << r;
    EXPECT_EQ(_kadiRngHypergeometric(0, constant.doubles(), 1, &r, 100, 10, 20), 0);
    EXPECT_TRUE(r >= 0 && r <= 10) << r;
    EXPECT_EQ(_kadiRngNegbinomial(0, constant.doubles(), 1, &r, 2, 0.1), 0);
    EXPECT_TRUE(r >= 0 && r < 1000) << r;
    EXPECT_EQ(_kadiRngNegbinomial(0, constant.doubles(), 1, &r, 2, 1), 0);
    EXPECT_EQ(r, 0);
    // Wherever they lie, integers end before b.
    for (const auto& [a, b] : {std::pair(1000000000, 1000000002), {INT32_MIN, INT32_MIN + 2}, {INT32_MIN, INT32_MAX}}) {
      EXPECT_EQ(_kadiRngUniform(0, constant.doubles(), 1, &r, a, b), 0);
      // u = 0 gives a, and both other numbers give b - 1, as b itself is excluded: 1000000001 for
      // b = 1000000002. The last pair spans 2^32 - 1, more than an int holds.
      EXPECT_EQ(r, u == 0 ? a : b - 1);
    }
    // The sum 0.999 is near enough to 1 to be accepted; the test of the statuses has 0.99 refused.
    const double p[] = {0, 0.5, 0.499, 0};
    int row[4];
    EXPECT_EQ(_kadiRngMultinomial(0, constant.floats(), 1, row, 0, 4, p), 0);
    EXPECT_EQ(_kadiRngBernoulli(0, constant.floats(), 1, &r, 1), 0);
    EXPECT_EQ(r, 1);
  }
  double d;
  float f;
  // With shapes this large the spread is about 2e-101, so only the mean is left: 1e200 / 4e200 =
  // 0.25. A formula that squares the shapes would overflow on the way.
  EXPECT_EQ(_kaddRngBeta(0, Stream(BrngMT19937), 1, &d, 1e200, 3e200, 0, 1), 0);
  EXPECT_EQ(d, 0.25);
  EXPECT_EQ(_kadsRngBeta(0, Stream(BrngMT19937), 1, &f, 1e30f, 1e30f, 0, 1), 0);
  EXPECT_EQ(f, 0.5f);
  EXPECT_EQ(_kaddRngGamma(0, Stream(BrngMT19937), 1, &d, -1, 0, 1), 0);
  EXPECT_TRUE(std::isnan(d));
  EXPECT_EQ(_kaddRngBeta(0, Stream(BrngMT19937), 1, &d, 2, 1e308, 0, 1), 0);
  EXPECT_LT(d, 1e-305);
  int r;
  // The mean is about 10 / 1e-17 = 1e18, too large for an int, and the result is held at 2^31 -
  // 128, the largest float below 2^31. The Poisson and geometric calls below give INT32_MIN
  // instead, which is what x86 makes of a number that doesn't fit.
  EXPECT_EQ(_kadiRngNegbinomial(0, Stream(BrngMT19937), 1, &r, 10, 1e-17), 0);
  EXPECT_EQ(r, 2147483520);
  EXPECT_EQ(_kadiRngPoisson(0, Stream(BrngMT19937), 1, &r, 1e39), 0);
  EXPECT_EQ(r, INT32_MIN);
  EXPECT_EQ(_kadiRngGeometric(0, Stream(BrngMT19937), 1, &r, 1e-12), 0);
  EXPECT_EQ(r, INT32_MIN);
}

// A sample of one from 2 billion, of which one is marked.
TEST(DistributionEntries, RareEventsStayRare) {
  // The marked one is drawn with a chance of 1 / 2e9 = 5e-10. For high 1 - u is 1e-9, more than
  // that, and for higher 1e-10, less than that. It takes doubles to tell them apart: as floats
  // both are 1.
  Constant high(1 - 1e-9), higher(1 - 1e-10);
  int r;
  EXPECT_EQ(_kadiRngHypergeometric(0, high.doubles(), 1, &r, 2000000000, 1, 1), 0);
  EXPECT_EQ(r, 0);
  EXPECT_EQ(_kadiRngHypergeometric(0, higher.doubles(), 1, &r, 2000000000, 1, 1), 0);
  EXPECT_EQ(r, 1);
}

// Nearly all numbers of the smallest shapes are 0 or 1, as often as the mean says.
template <class T, class Draw>
void expect_ends(double p, double q, Draw draw) {
  constexpr int n = 100000;
  std::vector<T> x(n);
  EXPECT_EQ(draw(0, Stream(BrngMT19937), n, x.data(), T(p), T(q), T(0), T(1)), 0);
  const auto ones = double(std::count(x.begin(), x.end(), T(1)));
  // With shapes p and 3p a quarter of the numbers should be 1. Chance moves that share by about
  // 0.0014 among 100000 numbers, so the tolerance is some seven times as wide.
  EXPECT_NEAR(ones / n, p / (p + q), 0.01) << p << ' ' << q;
  EXPECT_NEAR(double(std::count_if(x.begin(), x.end(), [](T x) { return x < T(1e-30); })) / n, q / (p + q), 0.01);
}
TEST(DistributionEntries, BetaNumbersOfSmallShapes) {
  for (const double p : {1e-4, 1e-13, 1e-36}) {
    expect_ends<double>(p, 3 * p, _kaddRngBeta);
    expect_ends<float>(p, 3 * p, _kadsRngBeta);
    expect_ends<double>(p, 0.97, _kaddRngBeta);
    expect_ends<float>(p, 0.97, _kadsRngBeta);
  }
}

TEST(DistributionEntries, MultinomialCountsOfManyTrials) {
  const Stream stream(BrngMT19937);
  int r[2];
  _zemClearErrStatus();
  const double one[] = {1, 0}, more_than_one[] = {0.5, 0.5009};
  for (int i = 0; i < 20; ++i) {
    ASSERT_EQ(_kadiRngMultinomial(0, stream, 1, r, INT32_MAX, 2, one), 0);
    ASSERT_EQ(r[0], INT32_MAX);
  }
  EXPECT_EQ(_kadiRngMultinomial(0, stream, 1, r, 1000000000, 2, more_than_one), 0);
  EXPECT_EQ(r[0] + r[1], 1000000000);
  EXPECT_EQ(_zemGetErrStatus(), 0);  // no errors of its own reach the caller
}

TEST(DistributionEntries, IntegersAndBits) {
  // The copies are made before anything is drawn, so all start from the same state; one made later
  // would start further on.
  const Stream stream(BrngMT19937), copy(stream), other(stream), third(stream);
  std::uint32_t words[6];
  std::uint64_t pairs[3];
  const std::vector<std::uint32_t> raw = third.words(6);
  EXPECT_EQ(_kadiRngUniformBits32(0, stream, 6, words), 0);
  EXPECT_EQ(_kadiRngUniformBits64(0, copy, 3, pairs), 0);
  for (int i = 0; i < 6; ++i) {
    EXPECT_EQ(words[i], raw[i]);
    // The first word is the low half: pairs[0] holds raw[0] in its lower 32 bits and raw[1] in its
    // upper ones.
    EXPECT_EQ(std::uint32_t(pairs[i / 2] >> 32 * (i % 2)), raw[i]);
  }
  const Stream mcg(BrngMCG59), mcg_copy(mcg);
  std::vector<std::uint32_t> top(3000);
  EXPECT_EQ(_kadiRngUniformBits32(0, mcg, 3000, top.data()), 0);
  const std::vector<std::uint32_t> whole = mcg_copy.words(3000);
  for (int i = 0; i < 3000; ++i) {
    // Each number has 59 bits spread over two words, the low word first. Dropping 27 of them
    // leaves the upper 32.
    EXPECT_EQ(top[i], std::uint32_t((whole[2 * i] | std::uint64_t(whole[2 * i + 1]) << 32) >> 27));
  }
  // Words that hold less than 32 random bits; member 3 of WH stands where another table has a twister.
  for (const std::uint32_t id : {std::uint32_t(BrngMCG31M1), std::uint32_t(BrngWH), 7u, std::uint32_t(BrngSobol)}) {
    EXPECT_EQ(_kadiRngUniformBits32(0, Stream(id), 1, words), RngErrorNoBits) << id;
    EXPECT_EQ(_kadiRngUniformBits64(0, Stream(id), 1, pairs), RngErrorNoBits) << id;
  }
}

TEST(DistributionEntries, Statuses) {
  const Stream stream(BrngMT19937);
  double d[4];
  // The 9 in r[0] is checked after the refused calls, which must not write a result.
  int r[4] = {9, 9, 9, 9};
  EXPECT_EQ(_kaddRngGaussian(3, stream, 1, d, 0, 1), -2);
  EXPECT_EQ(_kaddRngGaussian(RngAccurate, stream, 1, d, 0, 1), -2);
  EXPECT_EQ(_kadiRngPoisson(2, stream, 1, r, 5), -2);
  const double negative[] = {1.5, -0.5}, short_of_one[] = {0.5, 0.49};
  EXPECT_EQ(_kadiRngMultinomial(0, stream, 1, r, 10, 2, negative), RngErrorProbabilities);
  EXPECT_EQ(_kadiRngMultinomial(0, stream, 1, r, 10, 2, short_of_one), RngErrorProbabilities);
  EXPECT_EQ(_kadiRngMultinomial(0, stream, 1, r, 10, 0, negative), RngErrorProbabilities);
  EXPECT_EQ(_kadiRngHypergeometric(0, stream, 1, r, 10, 11, 3), RngErrorArgument);
  EXPECT_EQ(_kadiRngBinomial(0, stream, 1, r, -100, -1), RngErrorArgument);
  EXPECT_EQ(_kadiRngNegbinomial(0, stream, 1, r, -1000, 1e9), RngErrorArgument);
  EXPECT_EQ(r[0], 9);
  // With 0 trials the probabilities that were refused above are accepted, and the counts are 0.
  EXPECT_EQ(_kadiRngMultinomial(0, stream, 1, r, 0, 2, negative), 0);
  EXPECT_EQ(r[1], 0);
  EXPECT_EQ(_kadiRngBinomial(0, stream, -1, r, 100, 0.5), 0);
  EXPECT_EQ(_kaddRngGamma(0, stream, 0, d, 2, 0, 1), 0);
  EXPECT_EQ(__kadGetNumChunks(stream), 2);
}

// The stream keeps the set-up of the last parameters. Whichever of them changes, the numbers are those of a stream that
// has none.
TEST(DistributionEntries, SetUpsFollowEveryParameter) {
  const Stream stream(BrngMT19937);
  const auto expect_fresh = [&](const char* name, auto entry, auto... parameters) {
    // A copy brings the saved set-ups along, so they are deleted to force new ones. Both streams
    // then draw from the same state, and a stale set-up shows as different numbers. The order of
    // the calls below matters, since each meets the set-up of the one before.
    const Stream fresh(stream);
    __kadDeleteChunks(fresh);
    std::vector<int> r(20), wanted(20);
    EXPECT_EQ(entry(0, stream, 20, r.data(), parameters...), 0);
    EXPECT_EQ(entry(0, fresh, 20, wanted.data(), parameters...), 0);
    EXPECT_EQ(r, wanted) << name << " " << testing::PrintToString(std::tuple(parameters...));
  };
  for (const double mean : {3, 9, 40, 90}) expect_fresh("Poisson", _kadiRngPoisson, mean);
  for (const auto& [n, p] : {std::pair(50, 0.1), {50, 0.3}, {90, 0.3}, {400, 0.3}, {400, 0.2}, {300, 0.2}})
    expect_fresh("Binomial", _kadiRngBinomial, n, p);
  for (const auto& [a, p] : {std::pair(2, 0.2), {9, 0.2}, {9, 0.4}, {200, 0.4}, {200, 0.2}, {300, 0.2}})
    expect_fresh("Negbinomial", _kadiRngNegbinomial, a, p);
  // From (120, 30, 20) to (120, 20, 30) the sum of s and m stays 50, so comparing sums would not
  // be enough to notice the change.
  for (const auto& [l, s, m] : {std::tuple(100, 40, 20),
                                {120, 40, 20},
                                {120, 30, 20},
                                {120, 20, 30},
                                {120, 20, 50},
                                {1000, 400, 300},
                                {1100, 400, 300},
                                {1100, 500, 300},
                                {1100, 500, 400}})
    expect_fresh("Hypergeometric", _kadiRngHypergeometric, l, s, m);
}

// A set-up that came with another size, as from a damaged file, is made anew.
TEST(DistributionEntries, DontTrustSavedSetups) {
  int r, wanted;
  const auto draw = [](StreamState* stream, int* r) {
    int x[4];
    EXPECT_EQ(_kadiRngPoisson(0, stream, 1, x, 50), 0);
    EXPECT_EQ(_kadiRngNegbinomial(0, stream, 1, x + 1, 30, 0.1), 0);
    EXPECT_EQ(_kadiRngBinomial(0, stream, 1, x + 2, 100, 0.5), 0);
    EXPECT_EQ(_kadiRngHypergeometric(0, stream, 1, x + 3, 1000, 500, 400), 0);
    *r = x[0] + x[1] + x[2] + x[3];
  };
  const Stream stream(BrngMT19937), copy(stream);
  draw(copy, &wanted);
  for (const std::uint32_t id : {3u, 4u, 5u, 6u}) {
    void* data = qor::allocate(8);
    std::memset(data, 0, 8);
    ASSERT_EQ(__kadAddChunk(stream, id, nullptr, data, 8), 0);
  }
  draw(stream, &r);
  EXPECT_EQ(r, wanted);
}

TEST(DistributionEntries, LeaveTheThreadAsItWas) {
  const auto callback = [](ZemErrorContext*) -> std::int32_t { return 0; };
  const ZemErrorCallBack mine = callback;
  _zemSetErrorCallBack(mine);
  const std::uint32_t mode = _zemGetMode(), csr = _mm_getcsr() & ~0x80u;  // invalid operations trap
  _mm_setcsr(csr);
  std::uint16_t x87, after;
  asm volatile("fnstcw %0" : "=m"(x87));
  double d[100];
  int r[100];
  const Stream stream(BrngMT19937);
  _kaddRngGamma(0, stream, 100, d, 0.3, 0, 1);
  _kaddRngGumbel(0, stream, 100, d, 0, 1);
  _kadiRngHypergeometric(0, stream, 100, r, 1000, 500, 400);
  // MXCSR holds the sticky exception flags besides the masks and the rounding, so the entries may
  // not leave a new flag behind, not even that of an inexact result. The next line masks invalid
  // operations again before other code runs.
  EXPECT_EQ(_mm_getcsr(), csr);
  _mm_setcsr(csr | 0x80);
  asm volatile("fnstcw %0" : "=m"(after));
  EXPECT_EQ(after, x87);
  EXPECT_EQ(_zemGetMode(), mode);
  EXPECT_EQ(_zemGetErrorCallBack(), mine);
  _zemClearErrorCallBack();
}

// Programs that trap such operations die of them.
TEST(DistributionEntries, BinomialNumbersOfFewExpectedSuccessesDivideBySomething) {
  int r[10];
  const Stream stream(BrngMT19937);
  std::feclearexcept(FE_ALL_EXCEPT);
  // The expected successes are 28.5, 30, 31.5 and 33, on both sides of 30. The flags are sticky,
  // so a division by 0 in one of the calls still shows at the end.
  for (const int trials : {95, 100, 105, 110}) EXPECT_EQ(_kadiRngBinomial(0, stream, 10, r, trials, 0.3), 0);
  EXPECT_EQ(std::fetestexcept(FE_DIVBYZERO | FE_INVALID), 0);
}

TEST(DistributionEntries, PoissonNumbersOfMeansBelow0) {
  const Stream stream(BrngMT19937);
  for (const double mean : {-1e-3, -5., -1e9, -double(INFINITY)}) {
    int r[1000];
    for (const int method : {0, 1}) {
      for (const int n : {3, 1000}) {
        // The 9s make sure that the zeros counted below come from this call and not from the one
        // before.
        std::fill_n(r, n, 9);
        EXPECT_EQ(_kadiRngPoisson(method, stream, n, r, mean), 0);
        EXPECT_EQ(std::count(r, r + n, 0), n) << mean;
      }
    }
    EXPECT_EQ(_kadiRngPoissonV(0, stream, 1000, r, std::vector(1000, mean).data()), 0);
    EXPECT_EQ(std::count(r, r + 1000, 0), 1000) << mean;
  }
}

TEST(DistributionEntries, AccurateResultsKeepTheirBounds) {
  constexpr int n = 100000;
  std::vector<float> f(n);
  const Stream stream(BrngMT19937);
  // Floats just above 0.1 are 7.45e-9 apart, so only some 13 steps fit between the bounds, and
  // rounding could easily reach past them.
  _kadsRngUniform(RngAccurate, stream, n, f.data(), 0.1f, 0.1000001f);
  for (float x : f) ASSERT_TRUE(x >= 0.1f && x <= 0.1000001f);
  // Shapes below 1 crowd the numbers at 0 and 1, so after scaling many lie right at the two
  // bounds.
  _kadsRngBeta(RngAccurate, stream, n, f.data(), 0.1f, 0.2f, 0.3f, 0.6f);
  for (float x : f) ASSERT_TRUE(x >= 0.3f && x <= 0.3f + 0.6f);
}

}  // namespace
