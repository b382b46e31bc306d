// The Basic computation beside loops that follow its formulas one observation at a time.
#include <gtest/gtest.h>
#include <qor/vector_math.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <functional>
#include <limits>
#include <random>
#include <tuple>

#include "support/missing_memory.hpp"
#include "vs/ss/fixture.hpp"
#include "vs/ss/task.hpp"

namespace {

using test::Task;

// The order matters. The two lists run parallel, so sums[i] belongs to moments[i]: first the raw
// powers 1 to 4, then the central powers 2 to 4. Tests therefore find raw power k at moments[k -
// 1] and central power k at sums[k + 2]; k = 2 gives sums[4], which is SSParCentralSum2.
const std::vector<SSParameter> moments = {SSParMeans,          SSParRawMoment2,     SSParRawMoment3,    SSParRawMoment4,
                                          SSParCentralMoment2, SSParCentralMoment3, SSParCentralMoment4};
const std::vector<SSParameter> sums = {SSParSums,        SSParRawSum2,     SSParRawSum3,    SSParRawSum4,
                                       SSParCentralSum2, SSParCentralSum3, SSParCentralSum4};
// Masks of seven bits each, as many as the lists above have entries. A test that passes them must
// provide both lists of arrays.
constexpr std::uint64_t all_moments = 0x7F, all_sums = 0xFE000000;

// The seed is fixed, so equal arguments give equal numbers in every call; tests that compare one
// data set in several units rely on it. The numbers are drawn in double and rounded to T at the
// end. Callers that need n observations of p variables ask for n * p numbers and read each p
// neighbours as one observation.
template <class T>
std::vector<T> normal(int count, T mean = 0, T deviation = 1, unsigned seed = 1) {
  std::mt19937 random(seed);
  std::normal_distribution<double> distribution(mean, deviation);
  std::vector<T> x(count);
  for (T& element : x) element = T(distribution(random));
  return x;
}

// Weights with zeros before and after the first other one.
template <class T>
std::vector<T> some_weights(int n) {
  // The first weight that counts is 1.2 at index 3, followed by 0.3, 0 and 0.9. With n up to 3 all
  // weights are 0, so tests that run with n = 1 also cover data that weigh nothing at all.
  std::vector<T> w(n);
  for (int i = 0; i < n; ++i) w[i] = i < 3 || i % 7 == 5 ? T(0) : T(0.3) * T(1 + i % 4);
  return w;
}

// The moments of some observations, by the formulas of the methods.
template <class T>
struct Reference {
  int p;
  // w is the sum of the weights and v the sum of their squares, the same pair that the tests
  // expect in SSParAccWeights. Without weights both equal the number of observations.
  T w = 0, v = 0;
  // raw holds averages of powers, whereas central holds sums of powers of deviations, not divided
  // by anything. products is a sum as well, and only its elements j + k * p with j <= k are
  // filled.
  std::vector<T> mean, raw[5], central[5], products;

  explicit Reference(int p) : p(p), mean(p), products(p * p) {
    // The arrays are indexed by the power itself, so entries 0 and 1 stay empty. Reading them
    // would be out of bounds.
    for (auto* arrays : {raw, central}) {
      for (int k = 2; k <= 4; ++k) arrays[k].assign(p, 0);
    }
  }

  // The one-pass method; only level 3 keeps all moments, and rounds otherwise.
  void add(const T* x, const T* weight, int level) {
    // a is the share of the earlier observations in the new total and b that of the new one. For
    // the third observation without weights, before = 2, r = 1/3, a = 2/3 and b = 1/3. A total of
    // 0 would make r infinite and a a NaN, so the first observation added must have a positive
    // weight.
    const T u = weight ? *weight : 1, before = w, total = before + u, r = 1 / total, a = r * before, b = r * u;
    // All three forms equal u * before / total and differ only in their rounding. The tests
    // compare to the bit, so the form has to depend on weights and level just like this. For the
    // values 1, 2 and then 4, d = 2.5 and c = 2/3 add 4.1667 to the 0.5 of the first two, which
    // makes 4.6667.
    const T c = !weight ? a : level == 3 ? b * before : a * u;
    // The factor of the cubed deviation. It is 0 for the second of two equally weighted
    // observations, since these lie symmetrically about their mean and have no third central sum.
    const T c3 = weight ? (a * (before - u)) * b : ((before - 1) * before) * (r * r);
    // The factor of the fourth power. For the second observation without weights it is 0.5 * 0.25
    // = 1/8: two values at a distance d each lie d / 2 from their mean, and 2 * (d / 2)^4 is d^4 /
    // 8.
    const T c4 = weight ? ((((before - u) * before + u * u) * before) * (r * r)) * b
                        : ((before * before + (1 - before)) * a) * (r * r);
    for (int k = 0; k < p; ++k) {
      // Both deviations are from the old means, so this loop has to run before the one below that
      // moves them.
      for (int j = 0; j <= k; ++j) products[j + k * p] += (c * (x[j] - mean[j])) * (x[k] - mean[k]);
    }
    for (int j = 0; j < p; ++j) {
      // The fourth sum needs the old second and third sums, and the third needs the old second.
      // The copies keep these values while the arrays are overwritten.
      const T d = x[j] - mean[j], d2 = d * d, old2 = central[2][j], old3 = central[3][j];
      central[4][j] = ((central[4][j] + (d2 * d2) * c4) + (d2 * old2) * ((b * b) * 6)) + (d * old3) * (b * -4);
      central[3][j] = (old3 + (d * d2) * c3) + (d * old2) * (b * -3);
      central[2][j] = old2 + d2 * c;
      // q starts as the weighted value and gains one factor x for each power. Every average, the
      // mean included, becomes its old value times a plus the new term times r.
      T q = weight ? u * x[j] : x[j];
      mean[j] = q * r + mean[j] * a;
      for (int k = 2; k <= 4; ++k) raw[k][j] = (q *= x[j]) * r + raw[k][j] * a;
    }
    // The weights are updated last, since everything above refers to the total before this
    // observation.
    w = total;
    v += u * u;
  }

  // Adds the observations from first up to, but not including, end. Leading ones without weight
  // are skipped, because the total would still be 0 and the step above would divide by it. Later
  // zeros go through the ordinary formulas, with b = 0.
  void add(const std::vector<T>& x, const std::vector<T>& weights, int first, int end, int level) {
    while (!weights.empty() && first < end && weights[first] == 0) ++first;
    // A null weight selects the formulas without weights. These round differently from the
    // weighted ones with u = 1, so the two can't replace each other where bits are compared.
    for (int i = first; i < end; ++i) add(&x[i * p], weights.empty() ? nullptr : &weights[i], level);
  }

  // Joins the results of b, whose observations come after these. The order of the operands is part
  // of the expected bits, so swapping the two sides may change the last place.
  void merge(const Reference& b) {
    // A share may consist of observations without weight only. It has nothing to add, and if both
    // sides were empty the total of 0 would be a divisor.
    if (b.w == 0) return;
    // f weighs the product of the differences between the means: shares of 2 and 3 observations
    // give 6/5. It is 0 if nothing has been added on this side yet.
    const T total = w + b.w, r = 1 / total, f = w == 0 ? 0 : w * b.w / total;
    const T g = ((w * w + b.w * b.w) - w * b.w) * (w * b.w) * r;
    for (int k = 0; k < p; ++k) {
      for (int j = 0; j <= k; ++j) {
        // The bracket is the product of the differences of the two means, (mean[j] - b.mean[j]) *
        // (mean[k] - b.mean[k]), multiplied out partly. It needs the means of both sides as they
        // were, so it comes before the loop that joins them.
        products[j + k * p] = f * (mean[j] * (mean[k] - b.mean[k]) + b.mean[j] * (b.mean[k] - mean[k])) +
                              (products[j + k * p] + b.products[j + k * p]);
      }
    }
    for (int j = 0; j < p; ++j) {
      // The second and third sums of both sides are copied first, as the higher powers are
      // computed from them while the arrays change.
      const T d = b.mean[j] - mean[j], d2 = d * d, a2 = central[2][j], b2 = b.central[2][j];
      const T a3 = central[3][j], b3 = b.central[3][j];
      central[4][j] = ((b.central[4][j] + central[4][j]) + (d * (r * 4)) * (w * b3 - b.w * a3)) +
                      (d2 * (r * r)) * (6 * (w * w * b2 + b.w * b.w * a2) + g * d2);
      central[3][j] = (b3 + a3) + d * ((w * b2 - b.w * a2) * (r * 3) + ((d * r) * (d * r)) * ((w * b.w) * (w - b.w)));
      central[2][j] = d2 * ((w * b.w) * r) + (b2 + a2);
      // Averages are turned back into sums, added and divided by the new total. An average of 2
      // with weight 2 and one of 5 with weight 1 give (4 + 5) / 3 = 3.
      for (int k = 2; k <= 4; ++k) raw[k][j] = (raw[k][j] * w + b.raw[k][j] * b.w) * r;
      mean[j] = (mean[j] * w + b.mean[j] * b.w) * r;
    }
    w = total;
    v += b.v;
  }
};

// The largest difference (or the first above the tolerance), relative to the larger of the wanted value and 1e-3 of the
// largest one.
template <class T>
double difference(const std::vector<T>& got, const std::vector<T>& wanted, double tolerance) {
  // For wanted values 600 and 0.1 the floor is 0.6, so an error of 0.006 in the second counts as
  // 0.01 and not as 0.06. The floor also keeps a single wanted 0 from being a divisor. If all
  // wanted values are 0 there is no floor, and even equal values give 0 / 0 and fail.
  double scale = 0, worst = 0;
  for (T value : wanted) scale = std::max(scale, std::abs(double(value)));
  // The length of wanted decides how many elements are compared, so got must have at least as
  // many.
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    const double d = std::abs(double(got[i]) - double(wanted[i])) / std::max(std::abs(double(wanted[i])), 1e-3 * scale);
    if (!(d <= tolerance)) return d;  // a NaN too
    worst = std::max(worst, d);
  }
  return worst;
}
// A macro, so that a failure names the line of the test and a message can be streamed after it.
// With a tolerance of 0 it asks for equal values.
#define EXPECT_CLOSE(got, wanted, tolerance) EXPECT_LE(difference(got, wanted, tolerance), tolerance)

// The fixture has no state. It is there so that each typed test runs once in double and once in
// float.
template <class T>
class Basic : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Basic, Precisions);

// Every level, with a matrix or not, for each way to fill registers of variables, to the bit; with four threads the
// shares are merged in order.
TYPED_TEST(Basic, OnePassFollowsItsFormulas) {
  using T = TypeParam;
  // The position in this list is the level that Reference::add takes, and it decides which results
  // are compared below. Level 3 requests everything and has its own order of operations.
  const std::uint64_t levels[] = {SSEstMean, SSEstMean | SSEstCentralSum2, SSEstCentralSum2 | SSEstRawMoment2,
                                  all_moments | all_sums};
  for (int p : {1, 2, 3, 4, 5, 7, 9, 17, 26}) {
    // One observation, counts just around 64, and enough of them to be divided among threads. A
    // single observation with weights has weight 0, so the reference stays empty.
    for (int n : {1, 63, 65, 2200}) {
      const std::vector<T> x = normal<T>(n * p, 2);
      for (const bool weighted : {false, true}) {
        const std::vector<T> weights = weighted ? some_weights<T>(n) : std::vector<T>();
        for (int variant = 0; variant < 16; ++variant) {
          // The two low bits of the variant choose the level, the next one the storage, and the
          // highest one whether a matrix is computed.
          const int level = variant & 3, storage = variant & 4 ? SSRows : SSColumns;
          const bool matrix = variant & 8;
          SCOPED_TRACE(testing::Message()
                       << "p " << p << " n " << n << " weighted " << weighted << " variant " << variant);
          Task<T> task(p, x, storage, weights);
          task.provide(moments), task.provide(sums);
          if (matrix) task.matrix(SSParCrossProduct, SSParCrossProductStorage);
          auto& accumulated = task.array(SSParAccWeights, 2);
          ASSERT_EQ(task.basic(levels[level] | (matrix ? SSEstCrossProduct : 0), SSMethodOnePass, test::threaded),
                    SSOk);

          // The expected bits depend on where the data are cut, so the reference must use the same
          // number of shares. There is one for each 8192 units of work and each 16 observations,
          // and at most 4. With p = 9 and n = 2200 without a matrix, 19800 >> 13 gives 2 shares;
          // with a matrix it is 178200 >> 13 = 21, which is cut to 4.
          const int threads = std::max(1, std::min({4, (matrix ? p : 1) * p * n >> 13, n >> 4}));
          Reference<T> all(p);
          for (int t = 0; t < threads; ++t) {
            Reference<T> share(p);
            // The last share takes what the division leaves over, so that no observation is lost
            // when n isn't a multiple of the threads.
            share.add(x, weights, t * (n / threads), t + 1 < threads ? (t + 1) * (n / threads) : n, level);
            // The first share is copied, since merging it into an empty reference would multiply
            // and divide by its weight and so round once more. The cast gives both branches the
            // type void.
            t ? all.merge(share) : void(all = share);
          }
          EXPECT_EQ(accumulated, (std::vector<T>{all.w, all.v}));
          EXPECT_EQ(task[SSParMeans], all.mean);
          // A level is compared only in what it requested. The arrays of the other estimates are
          // provided as well, but hold nothing that this test relies on.
          if (level >= 1) {
            EXPECT_EQ(task[SSParCentralSum2], all.central[2]);
          }
          if (level >= 2) {
            EXPECT_EQ(task[SSParRawMoment2], all.raw[2]);
          }
          if (level == 3) {
            EXPECT_EQ(task[SSParRawMoment3], all.raw[3]);
            EXPECT_EQ(task[SSParRawMoment4], all.raw[4]);
            EXPECT_EQ(task[SSParCentralSum3], all.central[3]);
            EXPECT_EQ(task[SSParCentralSum4], all.central[4]);
          }
          // Threads that have fewer observations than variables share a matrix, and sum in another order.
          const double tolerance = n / threads < p && threads > 1 ? 100 * n * std::numeric_limits<T>::epsilon() : 0;
          for (int k = 0; matrix && k < p; ++k) {
            for (int j = 0; j <= k; ++j) {
              ASSERT_NEAR(task[SSParCrossProduct][j + k * p], all.products[j + k * p], tolerance) << j << ' ' << k;
              // The reference fills one triangle only. The other one must mirror it exactly, even
              // where the order of summation allows a tolerance above.
              ASSERT_EQ(task[SSParCrossProduct][k + j * p], task[SSParCrossProduct][j + k * p]) << j << ' ' << k;
            }
          }
        }
      }
    }
  }
}

// Many variables are read twice, which gives the same with fewer roundings. Observations without weight are ignored,
// whatever they hold.
TYPED_TEST(Basic, OnePassOfManyVariables) {
  using T = TypeParam;
  constexpr int p = 37, n = 700;
  std::vector<T> x = normal<T>(n * p, 3);
  for (const bool weighted : {false, true}) {
    const std::vector<T> weights = weighted ? some_weights<T>(n) : std::vector<T>();
    // The first observation has weight 0, so its huge values must leave no trace. Any of them
    // entering a sum would outweigh all the others.
    if (weighted) std::fill_n(x.begin(), p, T(1e30));
    Reference<T> all(p);
    all.add(x, weights, 0, n, 3);
    for (int batches : {1, 2}) {
      Task<T> task(p, x, batches == 1 ? SSRows : SSColumns, weights);
      task.provide(moments), task.provide(sums);
      const std::vector<T>& accumulated = task.array(SSParAccWeights, 2);
      for (int first = 0; first < n; first += n / batches) {
        // With two batches each call receives 350 observations. The second one continues from the
        // accumulated weights and from the results that the first has left in the arrays.
        const int end = first + n / batches;
        task.set({x.begin() + first * p, x.begin() + end * p},
                 weighted ? std::vector<T>(weights.begin() + first, weights.begin() + end) : weights);
        ASSERT_EQ(task.basic(all_moments | all_sums, SSMethodOnePass), SSOk);
      }
      const double tolerance = 2000 * std::numeric_limits<T>::epsilon();
      EXPECT_CLOSE(accumulated, (std::vector<T>{all.w, all.v}), tolerance);
      EXPECT_CLOSE(task[SSParMeans], all.mean, tolerance);
      EXPECT_CLOSE(task[SSParRawMoment4], all.raw[4], tolerance);
      EXPECT_CLOSE(task[SSParCentralSum2], all.central[2], tolerance);
      // Cubes of deviations have both signs and cancel, so the third sum is small beside its terms
      // and gets ten times the tolerance.
      EXPECT_CLOSE(task[SSParCentralSum3], all.central[3], 10 * tolerance);
      EXPECT_CLOSE(task[SSParCentralSum4], all.central[4], tolerance);
    }
  }
}

// The same for the methods that sum powers. With a matrix they form averages block by block.
TYPED_TEST(Basic, PowerSumsFollowTheirFormulas) {
  using T = TypeParam;
  const struct {
    std::uint64_t method, estimates;
    // The raw powers from low to high are checked, so low = 1 with high = 0 means none. The last
    // row starts at 2, because the means are given there and not computed. A central of 0 means
    // that no central sums are checked.
    int low, high, central;  // the raw and central powers that the level sums
  } levels[] = {
      {SSMethodFast, SSEstMean, 1, 1, 0},
      {SSMethodFast, SSEstMean | SSEstRawMoment2, 1, 2, 0},
      {SSMethodFast, SSEstMean | SSEstRawMoment2 | SSEstRawMoment3, 1, 3, 0},
      {SSMethodFast, SSEstMean | SSEstRawMoment2 | SSEstRawMoment3 | SSEstRawMoment4, 1, 4, 0},
      {SSMethodUserMean, SSEstCentralSum2, 1, 0, 2},
      {SSMethodUserMean, SSEstCentralSum2 | SSEstCentralSum3, 1, 0, 3},
      {SSMethodUserMean, SSEstCentralSum2 | SSEstCentralSum3 | SSEstCentralSum4, 1, 0, 4},
      {SSMethodUserMean, all_moments | all_sums, 2, 4, 4},
  };
  for (int p : {1, 2, 5, 9, 26}) {
    // The largest counts make several blocks for the wider matrices. For p = 26 in double without
    // weights a block has 262144 / 208 = 1260 observations, so 9000 of them need 8 blocks.
    for (int n : {1, 65, sizeof(T) == 8 ? 9000 : 4096}) {
      const std::vector<T> x = normal<T>(n * p, 2);
      for (const auto& level : levels) {
        for (int variant = 0; variant < 8; ++variant) {
          const bool weighted = variant & 2, matrix = variant & 4;
          SCOPED_TRACE(testing::Message()
                       << "p " << p << " n " << n << " estimates " << level.estimates << " variant " << variant);
          const std::vector<T> weights = weighted ? some_weights<T>(n) : std::vector<T>();
          Task<T> task(p, x, variant & 1 ? SSRows : SSColumns, weights);
          task.provide(moments), task.provide(sums);
          if (matrix) task.matrix(SSParCrossProduct, SSParCrossProductStorage);
          auto& accumulated = task.array(SSParAccWeights, 2);
          // The data have a mean near 2, so deviations from 1.75 show whether the given means are
          // used and not replaced by the data's own.
          const std::vector<T> given(p, T(1.75));
          if (level.method == SSMethodUserMean) task[SSParMeans] = given;
          ASSERT_EQ(task.basic(level.estimates | (matrix ? SSEstCrossProduct : 0), level.method), SSOk);

          T w = 0, v = 0;
          std::vector<T> raw[5], central[5];
          for (int k = 0; k < 5; ++k) raw[k].assign(p, 0), central[k].assign(p, 0);
          // Multiplies the raw sums of the level by a factor. While no weight has been added the
          // sums are 0 and the factor may be 1 / 0, which would make them NaN, so nothing is done
          // then.
          const auto scale = [&](T factor) {
            for (int k = level.low; w > 0 && k <= level.high; ++k) {
              for (T& sum : raw[k]) sum *= factor;
            }
          };
          // Without a matrix, one block covers all the data and the sums are divided once at the
          // end. With one, each block restores the sums, adds to them and divides again, which
          // rounds differently, so the size of the blocks must be matched to compare bits.
          const int block = matrix ? std::max<int>(64, 262144 / (p * sizeof(T) * (weighted ? 2 : 1))) : n;
          for (int first = 0; first < n; first += block) {
            const int end = std::min(first + block, n);
            int i = first;
            // Averages become sums again before the block adds to them. In the first block w is 0
            // and nothing happens.
            scale(w);
            while (weighted && i < end && weights[i] == 0) ++i;
            for (; i < end; ++i) {
              const T u = weighted ? weights[i] : 1;
              for (int j = 0; j < p; ++j) {
                const T y = x[i * p + j], d = y - given[j];
                // q and c carry the weight once and then gain one factor for each power: u * y, u
                // * y^2 and so on for the raw sums, u * d^2 up to u * d^4 for the central ones.
                T q = u * y, c = u * d;
                for (int k = 1; k <= 4; ++k, q *= y) raw[k][j] += q;
                for (int k = 2; k <= 4; ++k) central[k][j] += c *= d;
              }
              w += u;
              v += u * u;
            }
            scale(1 / w);
          }
          EXPECT_EQ(accumulated, (std::vector<T>{w, v}));
          for (int k = level.low; k <= level.high; ++k) EXPECT_EQ(task[moments[k - 1]], raw[k]) << k;
          for (int k = 2; k <= level.central; ++k) EXPECT_EQ(task[sums[k + 2]], central[k]) << k;
          // The given means are an input that the computation has to leave alone.
          if (level.method == SSMethodUserMean) {
            EXPECT_EQ(task[SSParMeans], given);
          }
        }
      }
    }
  }
}

// Exact moments of a small set, and every derived estimate, by every method.
TYPED_TEST(Basic, GivesEveryEstimate) {
  using T = TypeParam;
  const std::vector<T> x = {1, 10, 2, 10, 4, 40, 9, 20};  // means 4 and 20
  // The first variable is 1, 2, 4, 9 with the deviations -3, -2, 0, 5: the squares add up to 38,
  // the cubes to -27 - 8 + 125 = 90, and the fourth powers to 81 + 16 + 625 = 722. The second has
  // the deviations -10, -10, 20, 0.
  const double c2[] = {38, 600}, c3[] = {90, 6000}, c4[] = {34 + 688, 180000};
  for (std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodUserMean}) {
    SCOPED_TRACE(method);
    Task<T> task(2, x);
    task.provide(moments), task.provide(sums);
    task.provide({SSParKurtosis, SSParSkewness, SSParVariation});
    task.matrix(SSParCov, SSParCovStorage);
    task.matrix(SSParCor, SSParCorStorage);
    task.matrix(SSParCrossProduct, SSParCrossProductStorage);
    // The method with given means is handed the true ones, so that all three methods must agree on
    // every result.
    task[SSParMeans] = {4, 20};
    ASSERT_EQ(task.basic(~std::uint64_t(0), method), SSOk);
    const double tolerance = 30 * std::numeric_limits<T>::epsilon();
    const auto expect = [&](SSParameter result, double first, double second) {
      SCOPED_TRACE(result);
      EXPECT_CLOSE(task[result], (std::vector<T>{T(first), T(second)}), tolerance);
    };
    expect(SSParMeans, 4, 20);
    expect(SSParSums, 16, 80);
    expect(SSParRawMoment2, 102 / 4., 2200 / 4.);
    expect(SSParRawSum2, 102, 2200);
    expect(SSParRawMoment3, 802 / 4., 74000 / 4.);
    expect(SSParRawSum3, 802, 74000);
    expect(SSParRawMoment4, 6834 / 4., 2740000 / 4.);
    expect(SSParRawSum4, 6834, 2740000);
    expect(SSParCentralSum2, c2[0], c2[1]);
    expect(SSParCentralSum3, c3[0], c3[1]);
    expect(SSParCentralSum4, c4[0], c4[1]);
    // The second central moment is divided by n - 1 = 3, the third and fourth by n = 4. The shapes
    // below combine them as they are, so the kurtosis of the first variable is 180.5 / 12.667^2 -
    // 3 = -1.875.
    expect(SSParCentralMoment2, c2[0] / 3, c2[1] / 3);
    expect(SSParCentralMoment3, c3[0] / 4, c3[1] / 4);
    expect(SSParCentralMoment4, c4[0] / 4, c4[1] / 4);
    expect(SSParKurtosis, c4[0] / 4 / std::pow(c2[0] / 3, 2) - 3, c4[1] / 4 / std::pow(c2[1] / 3, 2) - 3);
    expect(SSParSkewness, c3[0] / 4 / std::pow(c2[0] / 3, 1.5), c3[1] / 4 / std::pow(c2[1] / 3, 1.5));
    expect(SSParVariation, std::sqrt(c2[0] / 3) / 4, std::sqrt(c2[1] / 3) / 20);
    // The deviations multiply to 30 + 20 + 0 + 0 = 50. The correlation is 50 / sqrt(22800), about
    // 0.331, and the diagonal of that matrix holds the variances instead of ones.
    const T product = 50, correlation = T(50 / std::sqrt(38. * 600));
    EXPECT_CLOSE(task[SSParCrossProduct], (std::vector<T>{38, product, product, 600}), tolerance);
    EXPECT_CLOSE(task[SSParCov], (std::vector<T>{T(38 / 3.), product / 3, product / 3, 200}), tolerance);
    EXPECT_CLOSE(task[SSParCor], (std::vector<T>{T(38 / 3.), correlation, correlation, 200}), tolerance);
  }
}

// Takes the reciprocal root from the kernel table, as 1 / std::sqrt(x) may differ in the last
// place and the test below compares bits. The two overloads let it call one name for either
// precision. The result overwrites the parameter, which is a copy.
float inverse_root(float x) {
  qor_zem_kernel_sInvSqrt_ttab[0](1, &x, &x);
  return x;
}
double inverse_root(double x) {
  qor_zem_kernel_dInvSqrt_ttab[0](1, &x, &x);
  return x;
}

// How moments and matrices come from the sums, to the bit: the precisions scale a correlation in another order.
TYPED_TEST(Basic, DerivesResultsToTheBit) {
  using T = TypeParam;
  constexpr int p = 5, n = 101;
  Task<T> task(p, normal<T>(n * p, 1), SSColumns, some_weights<T>(n));
  task.provide(moments), task.provide(sums);
  task.provide({SSParKurtosis, SSParSkewness, SSParVariation});
  const std::vector<T>& products = task.matrix(SSParCrossProduct, SSParCrossProductStorage);
  const std::vector<T>& cov = task.matrix(SSParCov, SSParCovStorage);
  const std::vector<T>& cor = task.matrix(SSParCor, SSParCorStorage);
  const std::vector<T>& accumulated = task.array(SSParAccWeights, 2);
  ASSERT_EQ(task.basic(~std::uint64_t(0), SSMethodOnePass), SSOk);
  // f is the reciprocal of the degrees of freedom. Weights of 1 would give w = v = 101 and w - v /
  // w = 100, the usual n - 1.
  const T w = accumulated[0], v = accumulated[1], f = 1 / (w - v / w);
  for (int j = 0; j < p; ++j) {
    for (int k = 0; k < 4; ++k) EXPECT_EQ(task[sums[k]][j], task[moments[k]][j] * w);
    // This is the sum times f in other words, w / (w * w - v), but it rounds differently. The
    // variance of a moment array may thus differ in the last place from the diagonal of the
    // covariance matrix, which uses f.
    const T c2 = (task[SSParCentralSum2][j] * w) * (1 / (w * w - v)), c3 = task[SSParCentralSum3][j] * (1 / w);
    const T c4 = task[SSParCentralSum4][j] * (1 / w);
    EXPECT_EQ(task[SSParCentralMoment2][j], c2);
    EXPECT_EQ(task[SSParCentralMoment3][j], c3);
    EXPECT_EQ(task[SSParCentralMoment4][j], c4);
    EXPECT_EQ(task[SSParKurtosis][j], c4 / (c2 * c2) - 3);
    // The root is taken in double for both precisions and rounded to T after the division. A root
    // in float would round once more.
    EXPECT_EQ(task[SSParSkewness][j], T(c3 / std::sqrt(double((c2 * c2) * c2))));
    EXPECT_EQ(task[SSParVariation][j], T(std::sqrt(double(c2)) / task[SSParMeans][j]));
    for (int i = 0; i <= j; ++i) {
      // Only the elements with i <= j are checked.
      const T c = products[i + j * p], a = inverse_root(products[i + i * p]), b = inverse_root(products[j + j * p]);
      EXPECT_EQ(cov[i + j * p], c * f);
      // The diagonal is the variance. Off it, the double form multiplies by the root of the later
      // variable first and the float form by that of the earlier one, which can change the last
      // bit.
      EXPECT_EQ(cor[i + j * p], i == j ? c * f : sizeof(T) == 8 ? (b * c) * a : (c * a) * b);
    }
  }
}

// Certified results of data sets that are hard on digits.
TEST(BasicHardData, KeepsTheDigitsOfCertifiedSets) {
  // One value followed by 500 pairs on either side of it. The mean is then the first value, and
  // 1000 deviations of 0.1 divided by n - 1 = 1000 give a standard deviation of 0.1.
  const auto alternating = [](double first, double low, double high) {
    std::vector<double> x(1001, first);
    for (int i = 1; i <= 1000; ++i) x[i] = i % 2 ? low : high;
    return x;
  };
  const int speeds[] = {850,  740, 900, 1070, 930, 850, 950, 980, 980, 880, 1000, 980, 930, 650, 760, 810, 1000,
                        1000, 960, 960, 960,  940, 960, 940, 880, 800, 850, 880,  900, 840, 830, 790, 810, 880,
                        880,  830, 800, 790,  760, 800, 880, 880, 880, 860, 720,  720, 620, 860, 970, 950, 880,
                        910,  850, 870, 840,  840, 850, 840, 840, 840, 890, 810,  810, 820, 800, 770, 760, 740,
                        750,  760, 910, 920,  890, 860, 880, 720, 840, 850, 850,  780, 890, 840, 780, 810, 760,
                        810,  790, 810, 820,  850, 870, 870, 810, 740, 810, 940,  950, 800, 810, 870};
  std::vector<double> light;
  // The table holds thousandths above 299000, so 850 stands for 299.85.
  for (int speed : speeds) light.push_back((299000 + speed) / 1000.);
  const struct {
    std::vector<double> x;
    double mean, deviation, digits;  // as many as the rounded data allow
  } sets[] = {{{10000001, 10000003, 10000002}, 10000002, 1, 15},
              {alternating(1.2, 1.1, 1.3), 1.2, 0.1, 14},
              {alternating(1000000.2, 1000000.1, 1000000.3), 1000000.2, 0.1, 9},
              {alternating(10000000.2, 10000000.1, 10000000.3), 10000000.2, 0.1, 8},
              {light, 299.8524, 0.0790105478190518, 13}};
  for (const auto& set : sets) {
    Task<double> task(1, set.x);
    ASSERT_EQ(task.basic_with_arrays(SSEstCentralMoment2, SSMethodOnePass), SSOk);
    EXPECT_NEAR(task[SSParMeans][0], set.mean, 1e-14 * set.mean);
    // The tolerance is absolute, 10^-digits. Large values with a small spread are given fewer
    // digits, because the data themselves are already rounded at that place.
    EXPECT_NEAR(std::sqrt(task[SSParCentralMoment2][0]), set.deviation, std::pow(10, -set.digits));
  }
}

// Sums about a rounded mean would lose digits of the third and fourth moment.
TEST(BasicHardData, KeepsTheDigitsOfManyVariablesFarFromZero) {
  constexpr int p = 40, n = 200;
  constexpr double far = 1e6;
  std::vector<double> x = normal<double>(n * p);
  // Squares of normal numbers are skewed, so the third central moment is well away from 0 and can
  // be compared by a ratio.
  for (double& value : x) value = far + value * value;
  Task<double> task(p, x);
  ASSERT_EQ(task.basic_with_arrays(SSEstCentralMoment3 | SSEstCentralMoment4, SSMethodOnePass), SSOk);
  for (int j = 0; j < p; ++j) {
    long double off = 0, raw4 = 0, third = 0, fourth = 0;
    // The mean is computed as an offset from far. All values lie close above 1e6, so the
    // subtraction is exact, and the reference loses no digits to the large common part.
    for (int i = 0; i < n; ++i) off += (x[i * p + j] - far) / n;
    for (int i = 0; i < n; ++i) {
      const long double d = x[i * p + j] - far - off;
      raw4 += std::pow<long double>(x[i * p + j], 4) / n;
      third += d * d * d / n;
      fourth += d * d * d * d / n;
    }
    // About two units of the last place, far less than 200 additions in plain double arithmetic
    // might lose.
    EXPECT_NEAR(task[SSParRawMoment4][j] / raw4, 1, 5e-16);
    EXPECT_NEAR(task[SSParCentralMoment3][j] / third, 1, 1e-14);
    EXPECT_NEAR(task[SSParCentralMoment4][j] / fourth, 1, 1e-14);
  }
}

// Averages beyond the range of numbers are infinite.
TEST(BasicHardData, AveragesOfHugeNumbers) {
  constexpr int p = 40;
  // The mean is still a number, but 1e200 squared already exceeds the range, so each raw average
  // from the second on has to be infinite and not a NaN.
  Task<double> task(p, normal<double>(100 * p, 1e200, 1e190));
  ASSERT_EQ(task.basic_with_arrays(SSEstCentralMoment4, SSMethodOnePass), SSOk);
  for (SSParameter raw : {SSParRawMoment2, SSParRawMoment3, SSParRawMoment4}) {
    EXPECT_EQ(task[raw], std::vector<double>(p, std::numeric_limits<double>::infinity())) << raw;
  }
}

// And so are those of an infinity, wherever it stands.
TYPED_TEST(Basic, AveragesOfInfinities) {
  using T = TypeParam;
  constexpr T infinity = std::numeric_limits<T>::infinity();
  for (const int p : {1, 40}) {
    // The infinity comes first, early or in the middle, so that it meets both an empty and a
    // partly filled average.
    for (const int at : {0, 5, 50}) {
      std::vector<T> x = normal<T>(100 * p);
      x[at * p] = -infinity;
      Task<T> task(p, x);
      ASSERT_EQ(task.basic_with_arrays(SSEstCentralMoment2, SSMethodOnePass), SSOk);
      EXPECT_EQ(task[SSParMeans][0], -infinity) << p << " variables, at " << at;
      EXPECT_EQ(task[SSParRawMoment2][0], infinity) << p << " variables, at " << at;
      // The next observation of the same variable gets the opposite infinity. Their sum has no
      // value, so the mean is a NaN, while the squares are both positive and their average stays
      // infinite.
      x[at * p + p] = infinity;
      task.set(x);
      ASSERT_EQ(task.basic_with_arrays(SSEstCentralMoment2, SSMethodOnePass), SSOk);
      EXPECT_TRUE(std::isnan(task[SSParMeans][0]));
      EXPECT_EQ(task[SSParRawMoment2][0], infinity) << p << " variables, at " << at;
    }
  }
}

struct Estimate {
  std::uint64_t bit;
  // For estimates that are no matrix, storage keeps the value SSParCount, which the test below
  // takes as a sign to set up no matrix.
  SSParameter result, storage = SSParCount;
};
const Estimate estimates[] = {{SSEstMean, SSParMeans},
                              {SSEstRawMoment2, SSParRawMoment2},
                              {SSEstRawMoment3, SSParRawMoment3},
                              {SSEstRawMoment4, SSParRawMoment4},
                              {SSEstCentralMoment2, SSParCentralMoment2},
                              {SSEstCentralMoment3, SSParCentralMoment3},
                              {SSEstCentralMoment4, SSParCentralMoment4},
                              {SSEstKurtosis, SSParKurtosis},
                              {SSEstSkewness, SSParSkewness},
                              {SSEstVariation, SSParVariation},
                              {SSEstSum, SSParSums},
                              {SSEstRawSum4, SSParRawSum4},
                              {SSEstCentralSum2, SSParCentralSum2},
                              {SSEstCov, SSParCov, SSParCovStorage},
                              {SSEstCor, SSParCor, SSParCorStorage},
                              {SSEstCrossProduct, SSParCrossProduct, SSParCrossProductStorage}};

// Batches give what one call gives: for every estimate alone, whatever arrays the task holds besides those it needs,
// and also when the first batch is a single observation, or none of positive weight.
TYPED_TEST(Basic, GoesOnFromBatchToBatch) {
  using T = TypeParam;
  constexpr int p = 3, n = 900;
  std::vector<T> x = normal<T>(n * p, 1), weights = some_weights<T>(n);
  // The second variable is 0 for the first 450 observations. The first batches of 1, 2 or 400
  // observations therefore see no spread in it, and the later ones have to bring it in correctly.
  for (int i = 0; i < n / 2; ++i) x[i * p + 1] = 0;  // no spread at first
  for (int variant = 0; variant < 8; ++variant) {
    const bool has_moments = variant & 1, has_sums = variant & 2, weighted = variant & 4;
    // Filled by the first computation of each variant, the means of all data in one call. The
    // method with given means needs them, so it has to stay last in the list of methods.
    std::vector<T> means;
    for (std::uint64_t method : {SSMethodOnePass, SSMethodFast, SSMethodUserMean}) {
      for (const Estimate& estimate : estimates) {
        // With weights, the first one or two observations weigh nothing, so the first batch leaves
        // an accumulated weight of 0 and the next must start afresh.
        for (int first : {1, 2, 400}) {
          SCOPED_TRACE(testing::Message() << "variant " << variant << " method " << method << " estimate "
                                          << estimate.bit << " first " << first);
          const auto compute = [&](std::initializer_list<int> ends) {
            Task<T> task(p, x);
            if (has_moments) task.provide(moments);
            if (has_sums) task.provide(sums);
            if (estimate.storage != SSParCount) task.matrix(estimate.result, estimate.storage, SSLower);
            if (method == SSMethodUserMean) task[SSParMeans] = means;
            // The accumulated weights tell a call how much the results in the arrays already stand
            // for. Each batch here relies on them to continue from the one before.
            task.array(SSParAccWeights, 2);
            int from = 0;
            for (int to : ends) {
              task.set({x.begin() + from * p, x.begin() + to * p},
                       weighted ? std::vector<T>(weights.begin() + from, weights.begin() + to) : std::vector<T>());
              EXPECT_EQ(task.basic_with_arrays(estimate.bit, method), SSOk);
              from = to;
            }
            if (means.empty()) means = task[SSParMeans];
            return task[estimate.result];
          };
          // One call over all the data gives the reference. The other computation is cut at first
          // and at 500, so the last cut lies just behind the point where the second variable
          // begins to vary.
          const std::vector<T> whole = compute({n});
          EXPECT_CLOSE(compute({first, 500, n}), whole, sizeof(T) == 8 ? 1e-11 : 2e-3);
        }
      }
    }
  }
}

// A matrix of the one-pass or fast method goes on correctly under given means, which need not be the earlier ones.
TYPED_TEST(Basic, ChangesMethodsBetweenBatches) {
  using T = TypeParam;
  constexpr int p = 2, n = 1000;
  // The vector has n * p = 2000 elements, so each half has 1000 elements, or 500 observations of
  // two variables.
  const std::vector<T> x = normal<T>(n * p, 1), first(x.begin(), x.begin() + n), second(x.begin() + n, x.end());
  // With one method all data go through a single call, with two the halves go through one call
  // each. cov is a reference, but std::pair copies the vector, so the result outlives the task.
  const auto matrix_of = [&](std::initializer_list<std::uint64_t> methods) {
    Task<T> task(p, x);
    auto& cov = task.matrix(SSParCov, SSParCovStorage);
    task.array(SSParAccWeights, 2);
    if (methods.size() == 1) {
      EXPECT_EQ(task.basic_with_arrays(SSEstCov, *methods.begin()), SSOk);
      return std::pair(cov, task[SSParMeans]);
    }
    task.set(first);
    EXPECT_EQ(task.basic_with_arrays(SSEstCov, *methods.begin()), SSOk);
    task.set(second);
    // The given means are those of all the data and so differ from the ones that the first half
    // left behind. The matrix summed so far must be moved to the new means, or the result would
    // miss the reference.
    if (methods.begin()[1] == SSMethodUserMean) {
      Task<T> whole(p, x);
      EXPECT_EQ(whole.basic_with_arrays(SSEstMean, SSMethodOnePass), SSOk);
      task[SSParMeans] = whole[SSParMeans];
    }
    EXPECT_EQ(task.basic_with_arrays(SSEstCov, methods.begin()[1]), SSOk);
    return std::pair(cov, task[SSParMeans]);
  };
  const auto [cov, means] = matrix_of({SSMethodOnePass});
  for (std::uint64_t before : {SSMethodOnePass, SSMethodFast}) {
    for (std::uint64_t after : {SSMethodOnePass, SSMethodFast, SSMethodUserMean}) {
      const auto mixed = matrix_of({before, after});
      EXPECT_CLOSE(mixed.first, cov, sizeof(T) == 8 ? 1e-12 : 1e-3) << before << ' ' << after;
      EXPECT_CLOSE(mixed.second, means, sizeof(T) == 8 ? 1e-12 : 1e-3) << before << ' ' << after;
    }
  }
}

// Full and packed matrices, and selections that leave the other elements alone.
TYPED_TEST(Basic, WritesMatricesInEachForm) {
  using T = TypeParam;
  constexpr int p = 3;
  const std::vector<T> x = normal<T>(100 * p);
  Task<T> plain(p, x);
  const std::vector<T>& full = plain.matrix(SSParCov, SSParCovStorage);
  ASSERT_EQ(plain.basic_with_arrays(SSEstCov, SSMethodOnePass), SSOk);
  // The places of the six packed elements as pairs of indices a and b: in the upper form a <= b,
  // in the lower one a >= b. They are used to look up each packed element in the full matrix.
  const std::pair<int, int> upper[] = {{0, 0}, {0, 1}, {1, 1}, {0, 2}, {1, 2}, {2, 2}},
                            lower[] = {{0, 0}, {1, 0}, {2, 0}, {1, 1}, {2, 1}, {2, 2}};
  for (int form = 0; form < 8; ++form) {  // only the two low bits count
    for (const bool selecting : {false, true}) {
      for (std::uint64_t method : {SSMethodOnePass, SSMethodFast}) {
        Task<T> task(p, x);
        task.set_integers(SSParCovStorage, {form});
        // 77 is a filler that no result comes near, so an element that still holds it was not
        // written. A packed matrix has 6 elements, a full one 9.
        std::vector<T>& cov = task.array(SSParCov, form % 4 ? 6 : 9, 77);
        std::vector<T>& means = task.array(SSParMeans, p, 77);
        // A 0 leaves a variable out, and any other number, the -1 too, keeps it in. Here only the
        // middle variable is left out.
        if (selecting) task.set_integers(SSParVarSelection, {1, 0, -1});
        ASSERT_EQ(task.basic(SSEstCov, method), SSOk);
        EXPECT_EQ(means[1] == 77, selecting);
        EXPECT_NE(means[2], 77);
        for (int i = 0; i < int(cov.size()); ++i) {
          // A full matrix is read by columns: element 5 is row 2 of column 1. Of the forms modulo
          // 4, 1 is the upper packed one, and 2 and 3 are both read as the lower.
          const auto [a, b] = form % 4 == 0 ? std::pair(i % 3, i / 3) : form % 4 == 1 ? upper[i] : lower[i];
          // Leaving out variable 1 takes away its whole row and column, not only its variance.
          if (selecting && (a == 1 || b == 1)) {
            EXPECT_EQ(cov[i], 77);
          } else {
            EXPECT_NEAR(cov[i], full[a + b * p], 1e-5) << form << ' ' << i;
          }
        }
      }
    }
  }
}

// Threads that have fewer observations than there are variables share one matrix.
TYPED_TEST(Basic, SharesWideMatrices) {
  using T = TypeParam;
  // Four threads get 700 / 4 = 175 observations each, fewer than the variables in either
  // precision.
  const int p = sizeof(T) == 8 ? 190 : 270, n = 700;
  const std::vector<T> x = normal<T>(n * p, 1);
  for (const bool weighted : {false, true}) {
    const std::vector<T> weights = weighted ? some_weights<T>(n) : std::vector<T>();
    for (std::uint64_t method : {SSMethodOnePass, SSMethodFast, SSMethodUserMean}) {
      std::vector<T> expected;
      for (int threads : {1, 4}) {
        for (int batches : {1, 2}) {
          SCOPED_TRACE(testing::Message() << "weighted " << weighted << " method " << method << " threads " << threads);
          test::set_thread_limit(threads);
          Task<T> task(p, x, batches == 1 ? SSRows : SSColumns, weights);
          auto& cov = task.matrix(SSParCov, SSParCovStorage);
          task.array(SSParAccWeights, 2);
          // Only the method with given means uses these as input. The data are drawn about 1, so
          // they are near the true means without being equal to them.
          task[SSParMeans].assign(p, 1);
          for (int batch = 0; batch < batches; ++batch) {
            const int first = batch * n / batches, end = first + n / batches;
            task.set({x.begin() + first * p, x.begin() + end * p},
                     weighted ? std::vector<T>(weights.begin() + first, weights.begin() + end) : weights);
            ASSERT_EQ(task.basic_with_arrays(SSEstCov, method, test::threaded), SSOk);
          }
          // The first run, with one thread and one batch, is the reference for the other
          // combinations of the same method and weights. A tolerance is needed because the order
          // of summation changes.
          if (expected.empty()) expected = cov;
          EXPECT_CLOSE(cov, expected, sizeof(T) == 8 ? 1e-11 : 1e-2);
        }
      }
    }
  }
  // The limit stays in force after the test, and others here count on 4 threads, such as the one
  // that computes its shares to match bits.
  test::set_thread_limit(4);
}

// Such a matrix keeps its digits beside large means, also over batches.
TYPED_TEST(Basic, SharesWideMatricesFarFromZero) {
  using T = TypeParam;
  constexpr int p = 200, n = 300;
  const std::vector<T> x = normal<T>(n * p, 1000);
  std::vector<double> mean(p);
  // The means are summed in double, also for float data, since they are part of the reference.
  for (int i = 0; i < n * p; ++i) mean[i % p] += x[i] / double(n);
  test::set_thread_limit(8);
  for (int batches : {1, 2}) {
    Task<T> task(p, x);
    const std::vector<T>& cov = task.matrix(SSParCov, SSParCovStorage);
    task.array(SSParAccWeights, 2);
    for (int batch = 0; batch < batches; ++batch) {
      task.set({x.begin() + batch * (n / batches) * p, x.begin() + (batch + 1) * (n / batches) * p});
      ASSERT_EQ(task.basic_with_arrays(SSEstCov, SSMethodOnePass, test::threaded), SSOk);
    }
    for (int j = 0; j < p; ++j) {
      double expected = 0;
      // Only the covariances with the first variable are computed, which takes n * p steps instead
      // of n * p * p.
      for (int i = 0; i < n; ++i) expected += (x[i * p] - mean[0]) * (x[i * p + j] - mean[j]) / (n - 1);
      // The tolerance is absolute: about 3.6e-5 in float. Products of the raw values are near 1000
      // * 1000, where neighbouring floats are 0.0625 apart, so only sums of deviations can pass.
      EXPECT_NEAR(cov[j], expected, 300 * std::numeric_limits<T>::epsilon()) << j;
    }
  }
  test::set_thread_limit(4);
}

// Sums and cross-products made by hand, turned into moments without a look at observations.
TYPED_TEST(Basic, ConvertsSums) {
  using T = TypeParam;
  const std::vector<T> x(8);  // 4 observations that nobody reads
  for (std::uint64_t method : {0x200, 0x400}) {
    for (const bool accumulated : {false, true}) {
      Task<T> task(2, x);
      // Without accumulated weights the 4 observations count, with them the given pair does. The
      // degrees of freedom are then 4 - 4 / 4 = 3 or 8 - 16 / 8 = 6, so the two cases can't be
      // mistaken for each other.
      const T n = accumulated ? 8 : 4, v = accumulated ? 16 : 4;
      if (accumulated) task.array(SSParAccWeights, 2) = {n, v};
      task[SSParSums] = {16, 80};
      task[SSParRawSum3] = {802, 74000};
      task[SSParCentralSum2] = {38, 600};
      task[SSParCentralSum4] = {722, 180000};
      // The -1 stands below the diagonal and contradicts the 50 above it. This shows which
      // triangle is read.
      task.matrix(SSParCrossProduct, SSParCrossProductStorage) = {38, -1, 50, 600};
      task.matrix(SSParCov, SSParCovStorage, SSUpper);
      task.matrix(SSParCor, SSParCorStorage, SSLower);
      task.provide(
          {SSParMeans, SSParRawMoment3, SSParCentralMoment2, SSParCentralMoment4, SSParKurtosis, SSParVariation});
      ASSERT_EQ(task.basic(SSEstMean | SSEstRawMoment3 | SSEstKurtosis | SSEstVariation | SSEstCov | SSEstCor, method),
                SSOk);
      const T tolerance = 10 * std::numeric_limits<T>::epsilon(), degrees = n - v / n;
      const auto expect = [&](SSParameter result, std::vector<T> wanted) {
        SCOPED_TRACE(result);
        EXPECT_CLOSE(task[result], wanted, tolerance);
      };
      const T c2[] = {38 / degrees, 600 / degrees}, c4[] = {722 / n, 180000 / n};
      expect(SSParMeans, {16 / n, 80 / n});
      expect(SSParRawMoment3, {802 / n, 74000 / n});
      expect(SSParCentralMoment2, {c2[0], c2[1]});
      expect(SSParCentralMoment4, {c4[0], c4[1]});
      expect(SSParKurtosis, {c4[0] / (c2[0] * c2[0]) - 3, c4[1] / (c2[1] * c2[1]) - 3});
      expect(SSParVariation, {std::sqrt(c2[0]) / 16 * n, std::sqrt(c2[1]) / 80 * n});
      expect(SSParCov, {c2[0], 50 / degrees, c2[1]});
      // The degrees of freedom cancel in a correlation, so this is the cross-product over the root
      // of both central sums, while the diagonal keeps the variances.
      expect(SSParCor, {c2[0], 50 / std::sqrt(T(38 * 600)), c2[1]});
      expect(SSParCrossProduct, {38, 50, 50, 600});  // the lower triangle follows the upper one
    }
  }
  // Without the central sums, derived estimates take the moments that stand there.
  Task<T> task(1, x);
  // A mean of 2 and a variance of 9 give a variation of 3 / 2. The variance has to stand there
  // unchanged afterwards, since no sum is present to recompute it from.
  task[SSParMeans] = {2}, task[SSParCentralMoment2] = {9}, task[SSParVariation];
  ASSERT_EQ(task.basic(SSEstVariation, SSMethodConversion), SSOk);
  EXPECT_EQ(task[SSParVariation][0], T(1.5));
  EXPECT_EQ(task[SSParCentralMoment2][0], 9);
}

TEST(BasicStatus, ChecksInOrder) {
  const std::vector<double> x(4);
  double results[8];
  const std::int32_t two = 2, zero = 0, rows = SSRows, odd = 0x40000;
  // One call: what is requested, how, which parameters of a fresh task are replaced, and the
  // status expected.
  struct Case {
    std::uint64_t estimates, method;
    std::vector<std::pair<SSParameter, const void*>> parameters;
    int status;
  };
  const std::pair<SSParameter, const void*> mean(SSParMeans, results), cov(SSParCov, results),
      kurtosis(SSParKurtosis, results);
  // Several cases have more than one thing wrong, and the status tells which check comes first.
  // With both the observations and their storage null, for example, the observations are reported.
  // A derived estimate also needs the arrays it is built from, so kurtosis with only the means
  // reports the second raw moment.
  const Case cases[] = {
      {SSEstMean, 0, {}, SSErrorMethod},
      {SSEstMean, 0x800, {mean}, SSErrorMethod},
      {SSEstMean, SSMethodFast | SSMethodOnePass, {}, SSErrorMethod},
      {SSEstMean, SSMethodOnePass | SSMethodUserMean, {mean}, SSErrorMethod},
      {SSEstMean | SSEstCov, SSMethodOnePass, {}, SSErrorMeans},
      {SSEstKurtosis, SSMethodOnePass, {mean, kurtosis}, SSErrorRawMoment2},
      {SSEstCentralSum3, SSMethodOnePass, {mean, {SSParCentralSum3, results}}, SSOk},
      {SSEstCentralSum3, SSMethodFast, {mean, {SSParCentralSum3, results}}, SSErrorRawMoment2},
      {SSEstMean, SSMethodOnePass, {mean, {SSParObsCount, &zero}}, SSErrorObsCount},
      {SSEstMean,
       SSMethodOnePass,
       {mean, {SSParObservations, nullptr}, {SSParObsStorage, nullptr}},
       SSErrorObservations},
      {SSEstMean, SSMethodOnePass, {mean, {SSParObsStorage, nullptr}}, SSErrorObsStorage},
      {SSEstMean, SSMethodOnePass, {mean, {SSParObsStorage, &odd}}, SSErrorStorageCode},
      {SSEstRawSum2, SSMethodUserMean, {{SSParRawSum2, results}}, SSErrorMeans},
      {SSEstMean, SSMethodOnePass, {mean, {SSParDimension, &zero}}, SSErrorDimension},
      {SSEstCov, SSMethodFast, {mean, cov}, SSErrorCovStorage},
      {0x400, SSMethodFast, {}, SSOk},  // not a bit of this computation
      {SSEstMean, SSMethodConversion, {mean}, SSErrorSums},
      {SSEstSum, SSMethodConversion, {{SSParSums, results}}, SSErrorMethod},
      {SSEstCov, SSMethodConversion, {cov}, SSErrorCrossProduct},
      {0, SSMethodConversion, {{SSParObsCount, nullptr}}, SSErrorAccWeights},
      {0, SSMethodConversion, {{SSParWeights, results}}, SSErrorAccWeights},
      {0, SSMethodConversion, {{SSParObsCount, &zero}}, SSErrorObsCount},
      {SSEstCentralMoment2,
       SSMethodConversion | SSMethodOnePass,
       {mean, {SSParRawMoment2, results}, {SSParCentralMoment2, results}},
       SSErrorCentralSum2},
      {SSEstCov, SSMethodConversion | SSMethodFast, {mean, cov, {SSParCovStorage, &zero}}, SSErrorCrossProduct},
  };
  for (const Case& c : cases) {
    SSTask* task;
    ASSERT_EQ(__kaddSSNewTask(&task, &two, &two, &rows, x.data(), nullptr, nullptr, 0), SSOk);
    // The address is written straight into the task, so nulls and odd values reach the computation
    // as they are. The cast is needed since the table holds pointers to const.
    for (auto [parameter, address] : c.parameters) task->parameter[parameter] = const_cast<void*>(address);
    // On failure the message gives the position of the case in the table.
    EXPECT_EQ(_kaddSSBasic(task, c.estimates, c.method, &test::serial), c.status) << &c - cases;
    __kadSSDeleteTask(&task);
  }
  EXPECT_EQ(_kadsSSBasic(nullptr, SSEstMean, 0, &test::serial), SSErrorTask);
}

TEST(BasicMemory, LeavesTheStateWhenThereIsNone) {
  const int p = 1 << 22;  // its matrix has 128 TiB
  const std::vector<double> x(p, 5);
  Task<double> task(p, x);
  task[SSParMeans].assign(p, 3);
  // A single double in place of a whole matrix. That is enough only because the call has to fail
  // before it writes any result.
  double cov;
  __kaddSSEditTask(task.get(), SSParCov, &cov);
  task.set_integers(SSParCovStorage, {SSFull});
  // Means of 3 with a weight of 10 act as the state left by earlier batches. A failed call must
  // not have begun to change it.
  task.array(SSParAccWeights, 2) = {10, 10};
  for (std::uint64_t method : {SSMethodOnePass, SSMethodFast}) EXPECT_EQ(task.basic(SSEstCov, method), SSErrorMemory);
  EXPECT_EQ(task[SSParMeans], std::vector<double>(p, 3));
  EXPECT_EQ(task[SSParAccWeights], (std::vector<double>{10, 10}));
}

TEST(BasicMemory, DoesWithOneThreadWhereThereIsTooLittleForMore) {
  Task<double> task(2, normal<double>(40000));
  // The first call, before any allocation is refused, fixes the bits that the later ones must
  // repeat.
  ASSERT_EQ(task.basic_with_arrays(SSEstCentralMoment2, SSMethodOnePass), SSOk);
  const std::vector<double> expected = task[SSParCentralMoment2];
  test::CountedMemory memory;
  // First one and then the other of the early allocations is refused. The status must still be
  // SSOk and the result the same to the bit, so the fallback has to cut and merge the data like
  // the usual way.
  for (int number : {1, 2}) {
    task[SSParCentralMoment2] = {0, 0};
    memory.allocations = 0;
    memory.refused = number;
    EXPECT_EQ(task.basic(SSEstCentralMoment2, SSMethodOnePass, test::threaded), SSOk);
    EXPECT_EQ(task[SSParCentralMoment2], expected);
  }
  memory.refused = 0;
}

TEST(BasicMemory, EndsWithItsStatusWhereverItRunsOut) {
  // In the small unit the correlation is computed a second time; batches don't do that.
  for (const double unit : {1., 0x1p-600}) {
    test::expect_status_without_memory(SSErrorMemory, [=] {
      const std::int32_t p = 2, n = 3, storage = SSColumns, full = SSFull;
      // In the unit 2^-600 the squares are near 2^-1200, below the smallest double, so a plain sum
      // of squares would be 0.
      const double x[] = {unit, 2 * unit, 3 * unit, 5 * unit, 8 * unit, 13 * unit};
      double means[p], cor[p * p], accumulated[2] = {};
      // Creating the task may fail as well. It starts as null, and the deletion below runs on
      // every path, so nothing that was allocated stays behind.
      SSTask* task = nullptr;
      int status = __kaddSSNewTask(&task, &p, &n, &storage, x, nullptr, nullptr, 0);
      if (status == SSOk) {
        __kaddSSEditCovCor(task, means, nullptr, nullptr, cor, &full);
        // Accumulated weights make the call a batch. Only the unit 1 gets them, so the small unit
        // keeps its second computation.
        if (unit == 1) __kaddSSEditTask(task, SSParAccWeights, accumulated);
        status = _kaddSSBasic(task, SSEstCor, SSMethodOnePass, nullptr);
      }
      __kadSSDeleteTask(&task);
      return status;
    });
  }
}

// Central moments have the digits of the data's deviations, though powers of the data leave the range of T: of a few
// variables, and of many, which are read twice.
TYPED_TEST(Basic, BeginsFarFromZero) {
  using T = TypeParam;
  // With values near 2^260 the fourth powers reach 2^1040 and overflow, but the deviations are a
  // thousand times smaller and their fourth powers, near 2^1000, fit. In float 2^33 does the same:
  // 2^132 is out of range, 2^92 is not.
  const int exponent = sizeof(T) == 8 ? 260 : 33;
  for (const int p : {2, 40}) {
    const auto results = [&](T unit) {
      std::vector<T> x = normal<T>(100 * p, 1, T(0.001));
      // A power of two changes only the exponents, so the scaled data have the same digits and the
      // results can be compared to the bit.
      for (T& value : x) value *= unit;
      Task<T> task(p, x);
      EXPECT_EQ(task.basic_with_arrays(SSEstCentralMoment3 | SSEstCentralMoment4, SSMethodOnePass), SSOk);
      return std::tuple(task[SSParCentralMoment3], task[SSParCentralMoment4], task[SSParRawMoment4]);
    };
    const auto [third, fourth, raw] = results(std::ldexp(T(1), exponent));
    const auto [small_third, small_fourth, small_raw] = results(1);
    for (int j = 0; j < p; ++j) {
      EXPECT_EQ(third[j], std::ldexp(small_third[j], 3 * exponent));
      EXPECT_EQ(fourth[j], std::ldexp(small_fourth[j], 4 * exponent));
      EXPECT_EQ(raw[j], std::ldexp(small_raw[j], 4 * exponent));  // infinite
    }
  }
}

// Variables that don't vary have no shape and no correlation, whatever rounding makes of 0.1. One that varies by a unit
// in the last place has them, and observations without weight don't count. The means to give are those of another call.
TYPED_TEST(Basic, ConstantsHaveNoShape) {
  using T = TypeParam;
  constexpr int p = 4, n = 6000;
  std::vector<T> x = normal<T>(n * p, 1), weights = some_weights<T>(n);
  for (int i = 0; i < n; ++i) {
    // The values 7 and -7 belong to observations without weight. If one of them counted, the first
    // two variables would seem to vary.
    x[i * p] = weights[i] == 0 ? T(7) : T(0.1);
    x[i * p + 1] = weights[i] == 0 ? T(-7) : T(2.7);
    x[i * p + 2] = i % 3 ? T(1) : std::nextafter(T(1), T(2));
  }
  for (std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodUserMean}) {
    for (int batches : {1, 3}) {
      for (int threads : {1, 4}) {
        SCOPED_TRACE(testing::Message() << method << ' ' << batches << " batches, " << threads << " threads");
        test::set_thread_limit(threads);
        // The means come from a task that reads the same data with the same batches and threads.
        // They are then given to the method that needs them, as a user would do it.
        Task<T> only_means(p, x, SSColumns, weights), task(p, x, SSColumns, weights);
        const auto compute = [&](Task<T>& one, std::uint64_t estimates, std::uint64_t by) {
          if (batches > 1) one.array(SSParAccWeights, 2);
          for (int first = 0; first < n; first += n / batches) {
            const int end = first + n / batches;
            one.set({x.begin() + first * p, x.begin() + end * p}, {weights.begin() + first, weights.begin() + end});
            ASSERT_EQ(one.basic_with_arrays(estimates, by, test::threaded), SSOk);
          }
        };
        compute(only_means, SSEstMean, SSMethodFast);
        // The weighted average of equal values must be that value to the bit, or the deviations
        // from it would be rounding errors that look like a spread.
        EXPECT_EQ(only_means[SSParMeans][0], T(0.1));
        task[SSParMeans] = only_means[SSParMeans];
        const std::vector<T>& cor = task.matrix(SSParCor, SSParCorStorage);
        compute(task, SSEstCor | SSEstSkewness | SSEstKurtosis, method);
        for (int j : {0, 1}) {
          EXPECT_TRUE(std::isnan(task[SSParSkewness][j])) << task[SSParSkewness][j];
          EXPECT_TRUE(std::isnan(task[SSParKurtosis][j])) << task[SSParKurtosis][j];
          // The element with k == j is a variance, which exists and is 0, so only the others have
          // to be NaN.
          for (int k = 0; k < p; ++k) EXPECT_TRUE(k == j || std::isnan(cor[j * p + k])) << cor[j * p + k];
        }
        if (batches == 1) {
          EXPECT_EQ(task[SSParRawMoment2][0], T(0.1) * T(0.1));
        }
        // The fast method is left out: its sums of powers of numbers near 1 can't resolve a spread
        // of one unit in the last place.
        if (method != SSMethodFast) {
          EXPECT_TRUE(std::isfinite(task[SSParKurtosis][2]) && std::isfinite(cor[2 * p + 3]));
        }
      }
    }
  }
  test::set_thread_limit(4);
}

// A variable that stays the same for a batch, however near its given mean, varies all the same. And a NaN before isn't
// forgotten.
TYPED_TEST(Basic, ConstantsOfABatchMayVary) {
  using T = TypeParam;
  // The given mean lies exactly between the two values, one epsilon from each. The four squared
  // deviations add up to 4 epsilon^2 = step^2, and divided by 3 they give the third of step^2 that
  // is expected below.
  const T step = 2 * std::numeric_limits<T>::epsilon(), nan = std::numeric_limits<T>::quiet_NaN();
  Task<T> task(2, {1, 1});
  task[SSParMeans] = {1 + step / 2, 1};
  task.array(SSParAccWeights, 2);
  for (const T value : {T(1), 1 + step}) {
    // Only the first batch has a NaN in the second variable. The next one is constant and equal to
    // its mean, and must not reset the result to 0.
    task.set({value, value == 1 ? nan : 1, value, 1});
    ASSERT_EQ(task.basic_with_arrays(SSEstKurtosis, SSMethodUserMean), SSOk);
  }
  EXPECT_NEAR(task[SSParCentralMoment2][0] / (step * step), 1. / 3, 1e-5);
  EXPECT_TRUE(std::isnan(task[SSParCentralMoment2][1]));
}

// What doesn't vary has no covariance, but for a NaN beside it.
TYPED_TEST(Basic, CovariancesOfConstants) {
  using T = TypeParam;
  const T nan = std::numeric_limits<T>::quiet_NaN();
  // The first variable is always 0.1, the second is 1, 2, 4, and the third begins with a NaN. A
  // covariance with the constant is exactly 0 for the second variable, but a NaN for the third.
  Task<T> task(3, {T(0.1), 1, nan, T(0.1), 2, 0, T(0.1), 4, 0});
  const std::vector<T>& cov = task.matrix(SSParCov, SSParCovStorage);
  for (const std::uint64_t method : {SSMethodFast, SSMethodOnePass}) {
    ASSERT_EQ(task.basic_with_arrays(SSEstCov, method), SSOk);
    EXPECT_EQ(cov[0], 0);
    EXPECT_EQ(cov[1], 0);
    EXPECT_TRUE(std::isnan(cov[2]));
  }
}

// Equal weights add up to a sum that rounding has moved one way. Sums of the observations don't follow it.
TYPED_TEST(Basic, SumsWithEqualWeights) {
  using T = TypeParam;
  constexpr int n = 2000;
  constexpr T weight = T(0.1);
  for (const int p : {1, 2, 40}) {
    std::vector<T> x = normal<T>(n * p, 1);
    // The first variable is always 1, so its sum is the sum of the weights itself, where their
    // rounding shows most plainly.
    for (int i = 0; i < n; ++i) x[i * p] = 1;
    Task<T> task(p, x, SSColumns, std::vector<T>(n, weight));
    ASSERT_EQ(task.basic_with_arrays(SSEstSum | SSEstRawSum3, SSMethodOnePass), SSOk);
    for (int j = 0; j < p; ++j) {
      long double sum = 0, sum3 = 0;
      for (int i = 0; i < n; ++i) {
        const long double value = x[i * p + j];
        // The weight is the rounded T(0.1), not 0.1, as in the data. The products and sums in long
        // double leave only the error of the tested result.
        sum += weight * value;
        sum3 += weight * value * value * value;
      }
      const double tolerance = 30 * std::numeric_limits<T>::epsilon();
      EXPECT_NEAR(task[SSParSums][j] / sum, 1, tolerance) << j << " of " << p;
      EXPECT_NEAR(task[SSParRawSum3][j] / sum3, 1, tolerance) << j << " of " << p;
    }
  }
}

// Only the ratios of weights count, though powers of their sum leave the range of T.
TYPED_TEST(Basic, WeightsHaveNoUnit) {
  using T = TypeParam;
  constexpr int p = 2, n = 9000;
  const std::vector<T> x = normal<T>(n * p, 1);
  for (std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodUserMean}) {
    for (int batches : {1, 2}) {
      const auto results = [&](int exponent) {
        std::vector<T> weights = some_weights<T>(n);
        // The scaling is exact. The weights add up to less than 2^13, so even in the unit 2^1000
        // their sum is finite, while its square isn't; the same holds for 2^110 in float.
        for (T& weight : weights) weight = std::ldexp(weight, exponent);
        Task<T> task(p, x, SSColumns, weights);
        task[SSParMeans] = {1, 1};
        const std::vector<T>& cov = task.matrix(SSParCov, SSParCovStorage);
        if (batches > 1) task.array(SSParAccWeights, 2);
        for (int first = 0; first < n; first += n / batches) {
          const int end = first + n / batches;
          task.set({x.begin() + first * p, x.begin() + end * p}, {weights.begin() + first, weights.begin() + end});
          EXPECT_EQ(task.basic_with_arrays(SSEstCov | SSEstKurtosis | SSEstCentralSum2, method, test::threaded), SSOk);
        }
        // Of the results only the central sum grows with the weights, so it is scaled back. The
        // others are ratios and are taken as they are.
        std::vector<T> found = {cov[0], cov[1], std::ldexp(task[SSParCentralSum2][1], -exponent)};
        for (SSParameter result : {SSParMeans, SSParRawMoment4, SSParCentralMoment2, SSParKurtosis}) {
          found.insert(found.end(), task[result].begin(), task[result].end());
        }
        return found;
      };
      const std::vector<T> expected = results(0);
      for (int exponent : sizeof(T) == 8 ? std::array{-1000, -300, 500, 1000} : std::array{-110, -60, 23, 110}) {
        SCOPED_TRACE(testing::Message() << method << ' ' << batches << " batches, unit 2^" << exponent);
        // In one batch the results must be equal to the bit. Over two batches a few units of the
        // last place are allowed.
        EXPECT_CLOSE(results(exponent), expected, batches == 1 ? 0 : 10 * std::numeric_limits<T>::epsilon());
      }
    }
  }
}

// Observations that weigh next to nothing may lie far away.
TYPED_TEST(Basic, BeginsWithTinyWeights) {
  using T = TypeParam;
  for (const int p : {1, 40}) {
    std::vector<T> x = normal<T>(100 * p, 1), weights(100, 1);
    std::fill_n(x.begin(), 2 * p, T(1e6));
    Task<T> without(p, {x.begin() + 2 * p, x.end()}, SSColumns, {weights.begin() + 2, weights.end()});
    // The reciprocal of the smallest subnormal number overflows, so an average that starts with
    // this weight can't simply divide by it.
    weights[0] = std::numeric_limits<T>::denorm_min();
    // Even the fourth power of 1e6 times this weight is far below the rounding of the other 98
    // terms, so the results must match those of a task without the first two observations.
    weights[1] = sizeof(T) == 8 ? T(1e-200) : T(1e-35);
    Task<T> task(p, x, SSColumns, weights);
    for (Task<T>* each : {&task, &without}) ASSERT_EQ(each->basic_with_arrays(SSEstKurtosis, SSMethodOnePass), SSOk);
    const double tolerance = 100 * std::numeric_limits<T>::epsilon();
    EXPECT_CLOSE(task[SSParMeans], without[SSParMeans], tolerance);
    EXPECT_CLOSE(task[SSParCentralMoment4], without[SSParCentralMoment4], tolerance);
  }
}

// What has no unit doesn't depend on that of the data, though their powers leave the range of T.
TYPED_TEST(Basic, ShapesHaveNoUnit) {
  using T = TypeParam;
  constexpr int p = 2, n = 400;
  constexpr std::uint64_t shapes = SSEstKurtosis | SSEstSkewness | SSEstVariation | SSEstCor;
  for (std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodUserMean}) {
    const auto results = [=](T unit) {
      std::vector<T> x = normal<T>(n * p, 1);
      for (T& value : x) value *= unit;
      Task<T> task(p, x, SSRows);
      // This call supplies means in the unit of the data, which the method with given means takes
      // as its input.
      EXPECT_EQ(task.basic_with_arrays(SSEstMean, SSMethodFast), SSOk);
      const std::vector<T>& cor = task.matrix(SSParCor, SSParCorStorage);
      EXPECT_EQ(task.basic_with_arrays(shapes, method), SSOk);
      // Only the two elements off the diagonal are compared. Those on it are variances and change
      // with the square of the unit.
      std::vector<T> found = {cor[1], cor[2]};
      for (SSParameter shape : {SSParKurtosis, SSParSkewness, SSParVariation}) {
        found.insert(found.end(), task[shape].begin(), task[shape].end());
      }
      return found;
    };
    const std::vector<T> expected = results(1);
    // At 2^900 the squares already overflow and at 2^-900 they vanish. The unit is a power of two,
    // so the shapes have to be the same to the bit.
    for (int exponent : sizeof(T) == 8 ? std::array{-900, -300, 300, 900} : std::array{-90, -35, 35, 90}) {
      EXPECT_EQ(results(T(std::ldexp(1, exponent))), expected) << method << ' ' << exponent;
    }
  }
}

TYPED_TEST(Basic, ShapesInBatchesHaveNoUnitEither) {
  using T = TypeParam;
  constexpr int p = 2, n = 400;
  const auto results = [](T unit) {
    std::vector<T> x = normal<T>(n * p, 1);
    for (T& value : x) value *= unit;
    // The task starts with the first n of the n * p elements, which are 200 observations, and
    // receives the others in a second batch.
    Task<T> task(p, {x.begin(), x.begin() + n});
    const std::vector<T>& cor = task.matrix(SSParCor, SSParCorStorage);
    task.array(SSParAccWeights, 2);
    EXPECT_EQ(task.basic_with_arrays(SSEstCor | SSEstSkewness, SSMethodOnePass), SSOk);
    task.set({x.begin() + n, x.end()});
    EXPECT_EQ(task.basic_with_arrays(SSEstCor | SSEstSkewness, SSMethodOnePass), SSOk);
    return std::vector<T>{cor[1], task[SSParSkewness][0], task[SSParSkewness][1]};
  };
  const std::vector<T> expected = results(1);
  // The unit is smaller than in the test for one call. The variance, near 2^600, is still in range
  // here, but its cube, which the skewness divides by the root of, is not.
  for (int exponent : sizeof(T) == 8 ? std::array{-300, 300} : std::array{-35, 35}) {
    EXPECT_CLOSE(results(T(std::ldexp(1, exponent))), expected, 1e-5) << exponent;
  }
}

// Sums of a million floats would lose most digits, if they weren't merged from shorter ones; in batches, too.
TEST(BasicLongSums, KeepTheirDigitsInSinglePrecision) {
  constexpr int n = 1000000;
  for (int p : {1, 3}) {
    const std::vector<float> x = normal<float>(n * p, 1000);
    double mean = 0, variance = 0;
    // The reference is summed in double. It divides the variance by n and not n - 1, a difference
    // of about 1e-6 that the tolerance of 1e-3 hides.
    for (int i = 0; i < n; ++i) mean += x[i * p] / double(n);
    for (int i = 0; i < n; ++i) variance += (x[i * p] - mean) * (x[i * p] - mean) / n;
    for (std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodUserMean}) {
      for (const bool matrix : {false, true}) {
        SCOPED_TRACE(testing::Message() << "p " << p << " method " << method << " matrix " << matrix);
        Task<float> task(p, x);
        if (matrix) task.matrix(SSParCov, SSParCovStorage);
        task[SSParMeans].assign(p, float(mean));
        task.array(SSParAccWeights, 2);
        // The same data are read three times, so the weight grows to 3 * n, which float still
        // holds exactly, while mean and variance must stay. A plain float sum would reach 10^9,
        // where neighbours are 64 apart and each added 1000 is rounded by up to 32.
        for (int batch = 1; batch <= 3; ++batch) {
          ASSERT_EQ(task.basic_with_arrays(SSEstCentralMoment2 | (matrix ? SSEstCov : 0), method), SSOk);
          EXPECT_EQ(task[SSParAccWeights][0], batch * n);
          EXPECT_NEAR(task[SSParMeans][0], mean, 1e-6 * mean);
          // The fast method takes the variance from raw squares near 10^6, where floats are 0.0625
          // apart, so only its mean is checked.
          if (method == SSMethodFast) continue;
          EXPECT_NEAR(task[SSParCentralMoment2][0], variance, 1e-3);
          if (!matrix) continue;
          EXPECT_NEAR(task[SSParCov][0], variance, 1e-3);
        }
      }
    }
  }
}

// So do many batches that are short themselves.
TEST(BasicLongSums, KeepTheirDigitsOverShortBatches) {
  constexpr int n = 500;
  const std::vector<float> x = normal<float>(n, 1000);
  Task<float> task(1, x);
  task.array(SSParAccWeights, 2);
  ASSERT_EQ(task.basic_with_arrays(SSEstCentralMoment2, SSMethodOnePass), SSOk);
  // The first batch divides by n - 1 = 499. The factor turns this into a division by n, which the
  // result over two million observations comes close to.
  const float mean = task[SSParMeans][0], variance = task[SSParCentralMoment2][0] * (n - 1) / n;
  // The loop starts at 1, as one batch has been read above. The 4000 batches read the same data,
  // so the mean and variance must not drift.
  for (int batch = 1; batch < 4000; ++batch) ASSERT_EQ(task.basic(SSEstCentralMoment2, SSMethodOnePass), SSOk);
  EXPECT_NEAR(task[SSParMeans][0], mean, 2e-6 * mean);
  EXPECT_NEAR(task[SSParCentralMoment2][0], variance, 1e-3);
}

// Nor do sums of few values lose them, which are rounded in the same direction again and again, nor those of equal
// weights.
TEST(BasicLongSums, KeepTheirDigitsWhenValuesRepeat) {
  constexpr int n = 1000000;
  for (int p : {1, 3}) {
    std::vector<float> x(n * p);
    double mean = 0;
    // Every third observation is 0.3 and the others are 0.1, the same for all variables. The mean
    // is near 1/6, and a long sum would meet the same rounding error again and again, instead of
    // errors that cancel.
    for (int i = 0; i < n * p; ++i) x[i] = i / p % 3 ? 0.1f : 0.3f;
    for (int i = 0; i < n; ++i) mean += x[i * p] / double(n);
    for (const bool weighted : {false, true}) {
      for (std::uint64_t method : {SSMethodFast, SSMethodOnePass}) {
        Task<float> task(p, x, SSColumns, weighted ? std::vector<float>(n, 0.1f) : std::vector<float>());
        ASSERT_EQ(task.basic_with_arrays(SSEstMean, method), SSOk);
        EXPECT_NEAR(task[SSParMeans][0], mean, 1e-6 * mean) << p << ' ' << weighted << ' ' << method;
      }
    }
  }
}

// One long variable gives the bits that eight threads give.
TEST(BasicLongSums, ReadsOneVariableInEightStretches) {
  // 80005 is no multiple of 8, so eight stretches can't all have the same length.
  const std::vector<double> x = normal<double>(80005, 2);
  for (std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodUserMean}) {
    std::vector<double> results[2];
    for (int threads : {1, 8}) {
      test::set_thread_limit(threads);
      Task<double> task(1, x);
      task.provide(moments), task.provide(sums);
      task[SSParMeans] = {1.75};
      ASSERT_EQ(task.basic(all_moments | all_sums, method, test::threaded), SSOk);
      // The comparison of the threads indexes the array: 0 for one thread, 1 for eight. The two
      // lists must be equal to the bit, which holds only if one thread cuts and joins the data as
      // eight do.
      for (SSParameter moment : moments) results[threads == 8].push_back(task[moment][0]);
    }
    EXPECT_EQ(results[0], results[1]) << method;
  }
  test::set_thread_limit(4);
}

// Covariances about given means keep their digits beside a large mean, and are the spread about means that are not the
// data's own, as the variances are.
TYPED_TEST(Basic, SpreadsAboutGivenMeans) {
  using T = TypeParam;
  constexpr int p = 3, n = 2000;
  for (const T mean : {T(0), sizeof(T) == 8 ? T(1e8) : T(1000)}) {
    const std::vector<T> x = normal<T>(n * p, mean);
    for (const T off : {T(0), T(2)}) {
      for (int batches : {1, 2}) {
        for (const bool weighted : {false, true}) {
          SCOPED_TRACE(testing::Message() << "mean " << mean << " off " << off << " batches " << batches << weighted);
          // The weights are made for one batch and used again for each, so both batches start with
          // observations that don't count.
          const std::vector<T> weights = weighted ? some_weights<T>(n / batches) : std::vector<T>();
          Task<T> task(p, {x.begin(), x.begin() + n / batches * p}, SSColumns, weights);
          const std::vector<T>& cov = task.matrix(SSParCov, SSParCovStorage);
          const std::vector<T>& cor = task.matrix(SSParCor, SSParCorStorage);
          task[SSParMeans].assign(p, mean + off);
          task.array(SSParAccWeights, 2);
          for (int batch = 0; batch < batches; ++batch) {
            task.set({x.begin() + batch * (n / batches) * p, x.begin() + (batch + 1) * (n / batches) * p}, weights);
            ASSERT_EQ(task.basic_with_arrays(SSEstCov | SSEstCor | SSEstCentralMoment2, SSMethodUserMean), SSOk);
          }
          for (int j = 0; j < p; ++j) {
            EXPECT_NEAR(cov[j * p + j], task[SSParCentralMoment2][j], 1e-4);
            // The variables are independent and have variance 1, so about means that are off by 2
            // the spread is 1 + 4 = 5. The wide tolerance is for the random sample.
            EXPECT_NEAR(cov[j * p + j], 1 + off * off, 0.3);
            // About shifted means even independent variables seem related: the covariance is 2 * 2
            // = 4 and the correlation 4 / 5 = 0.8. The index pairs each variable with the next one
            // and the last with the first.
            EXPECT_NEAR(cor[(j + 1) % p * p + j], off * off / (1 + off * off), 0.1);
          }
        }
      }
    }
  }
}

// A weight that is no number spoils the results, and nothing else.
TYPED_TEST(Basic, GoesOnAfterSpoiltWeights) {
  using T = TypeParam;
  const T nan = std::numeric_limits<T>::quiet_NaN();
  Task<T> task(1, {1, 2, 3}, SSColumns, {1, nan, 1});
  task.array(SSParAccWeights, 2);
  // The second round starts from an accumulated weight that is already a NaN. It has to return
  // SSOk like the first, with a mean that is no number.
  for (int batch = 0; batch < 2; ++batch) {
    EXPECT_EQ(task.basic_with_arrays(SSEstCentralMoment2, SSMethodOnePass), SSOk);
    EXPECT_TRUE(std::isnan(task[SSParMeans][0]));
  }
}

TEST(BasicReports, TellAVariableWithoutSpread) {
  Task<double> task(2, {0, 1, 0, 3, 0, 8});
  task.matrix(SSParCor, SSParCorStorage);
  const std::uint32_t mode = _zemGetMode();
  // Library calls set errno but don't clear it on success, so an older value could pass for this
  // report.
  errno = 0;
  ASSERT_EQ(task.basic_with_arrays(SSEstCor, SSMethodOnePass), SSOk);
  // The call returns SSOk although a correlation doesn't exist. The only signs are errno and the
  // NaN in the matrix, and the mode must be the same afterwards as before.
  EXPECT_EQ(errno, ERANGE);
  EXPECT_EQ(_zemGetMode(), mode);
  EXPECT_EQ(task[SSParCor][0], 0);
  EXPECT_TRUE(std::isnan(task[SSParCor][1]));
}

}  // namespace
