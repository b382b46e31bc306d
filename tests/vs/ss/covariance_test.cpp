// Pooled and partial covariances, and the repair of correlation matrices.
#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include "fixture.hpp"
#include "vs/ss/scatter.hpp"
#include "vs/ss/symmetric.hpp"

namespace {

using qor::vs::ss::Symmetric;

// The fixture holds nothing. It only carries T, so that each TYPED_TEST below runs once for double
// and once for float.
template <class T>
class Covariance : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Covariance, Precisions);

template <class T>
constexpr auto pooled = test::entry<T>(_kaddSSPooledCovariance, _kadsSSPooledCovariance);
template <class T>
constexpr auto partial = test::entry<T>(_kaddSSPartialCovariance, _kadsSSPartialCovariance);
template <class T>
constexpr auto repair = test::entry<T>(_kaddSSCorParametrization, _kadsSSCorParametrization);

constexpr std::uint64_t all_pooled = SSEstPooledCov | SSEstGroupCov;

// Mean and sums of products of some observations of p variables, with digits to spare.
struct Sums {
  using Wide = long double;
  // weight is the sum of the weights and squares the sum of their squares; divisor() needs both.
  // The products fill a whole p by p matrix, row by row, whatever storage form the task under test
  // uses.
  Wide weight = 0, squares = 0;
  std::vector<Wide> mean, products;

  // Works in two passes over the chosen observations, means first and products of deviations
  // second. An empty weights vector stands for weights of 1. Should the chosen weights sum to 0,
  // the means become NaN, so callers must not use the sums of such a choice.
  template <class T, class Chosen>
  Sums(int p, const std::vector<T>& x, const std::vector<T>& weights, Chosen chosen) : mean(p), products(p * p) {
    const int n = int(x.size()) / p;
    const auto every = [&](auto f) {
      for (int i = 0; i < n; ++i) {
        if (chosen(i)) f(&x[i * p], weights.empty() ? Wide(1) : Wide(weights[i]));
      }
    };
    every([&](const T* row, Wide w) {
      weight += w;
      squares += w * w;
      for (int j = 0; j < p; ++j) mean[j] += w * row[j];
    });
    // The means have to be complete here, because the second pass subtracts them from each value.
    for (Wide& m : mean) m /= weight;
    every([&](const T* row, Wide w) {
      for (int j = 0; j < p; ++j) {
        for (int k = 0; k < p; ++k) products[j * p + k] += w * (row[j] - mean[j]) * (row[k] - mean[k]);
      }
    });
  }
  // With n weights of 1 this is n - n / n = n - 1. With weights 1, 2 and 3 it is 6 - 14 / 6 =
  // 3.67.
  Wide divisor() const { return weight - squares / weight; }
};

TYPED_TEST(Covariance, PooledAndOfGroups) {
  using T = TypeParam;
  for (const int p : {1, 3, 12}) {
    for (const bool weighted : {false, true}) {
      const int n = 700;
      // The seed depends on p alone and x is drawn first, so the weighted and the unweighted round
      // see the same observations.
      std::mt19937 random(p);
      std::normal_distribution<double> normal(1000, 1);  // a mean that would swallow the digits of sums of squares
      std::vector<T> x(n * p), weights(weighted ? n : 0);
      for (T& value : x) value = T(normal(random));
      // Weights run from 0 to 3, so some observations are present without counting.
      for (T& weight : weights) weight = T(random() % 4);
      std::vector<std::int32_t> group(n);
      for (int& g : group) g = int(random() % 3) * 2 + 1;  // 1, 3, 5
      // A single observation has no scatter and its divisor is w - w * w / w = 0. Group 0
      // therefore adds nothing to the pooled covariance, though it still counts in the pooled
      // mean.
      group[5] = 0;                                        // alone
      for (const int form : {SSFull, SSUpper, SSLower}) {
        SCOPED_TRACE(testing::Message() << p << " variables, weighted " << weighted << ", form " << form);
        // Upper storage is paired with turned observations, which covers both layouts of x without
        // another loop.
        test::Task<T> task(p, x, form == SSUpper ? SSRows : SSColumns, weights);
        task.set_integers(SSParGroupIndices, group);
        // The position is the group number, so groups 1, 2 and 5 are selected. Their results
        // follow each other without holes, which makes room for three of them enough. Group 3 gets
        // no results of its own but still belongs to the pooled covariance.
        task.set_integers(SSParGroupSelection, {0, 1, 1, 0, 0, 1});
        const std::vector<T>&mean = task[SSParPooledMean], &means = task.array(SSParGroupMeans, 3 * p);
        const std::vector<T>& cov = task.matrix(SSParPooledCov, SSParPooledCovStorage, form);
        task.set_integers(SSParGroupCovStorage, {form});
        const int size = int(cov.size());
        const std::vector<T>& covs = task.array(SSParGroupCov, 3 * size);
        ASSERT_EQ(pooled<T>(task.get(), all_pooled, SSMethodOnePass, &test::threaded), SSOk);

        // This is about 8.9e-13 for double and 4.8e-4 for float. The covariances, which are near
        // 1, are held to the same absolute bound.
        const double near = 4 * 1000 * std::numeric_limits<T>::epsilon();  // 4 units in the last place of the means
        const Sums all(p, x, weights, [](int) { return true; });
        std::vector<Sums::Wide> products(p * p);
        Sums::Wide divisor = 0;
        // The pooled covariance is the sum of the groups' products over the sum of their divisors,
        // not an average of the group covariances. Group 0 is left out of both sums, since with
        // weight 0 its means would be NaN.
        for (const int g : {0, 1, 3, 5}) {
          const Sums sums(p, x, weights, [&](int i) { return group[i] == g; });
          if (g > 0) divisor += sums.divisor();
          for (int k = 0; g > 0 && k < p * p; ++k) products[k] += sums.products[k];
          // Group 1 fills the first place and group 5 the third. The second belongs to the empty
          // group 2, which is checked after the loop, and group 3 has none.
          const int slot = g == 1 ? 0 : g == 5 ? 2 : -1;
          for (int j = 0; slot >= 0 && j < p; ++j) {
            ASSERT_NEAR(means[slot * p + j], sums.mean[j], near);
            for (int i = 0; i <= j; ++i) {
              ASSERT_NEAR(covs[slot * size + Symmetric(form, p).at(i, j)], sums.products[i * p + j] / sums.divisor(),
                          near);
            }
          }
        }
        EXPECT_TRUE(std::isnan(means[p]) && std::isnan(covs[size]));  // group 2 has no observations
        for (int j = 0; j < p; ++j) {
          ASSERT_NEAR(mean[j], all.mean[j], near);
          for (int i = 0; i <= j; ++i) {
            ASSERT_NEAR(cov[Symmetric(form, p).at(i, j)], products[i * p + j] / divisor, near);
          }
        }
      }
    }
  }
}

// Whichever thread comes first.
TYPED_TEST(Covariance, PooledAlikeInEveryRun) {
  using T = TypeParam;
  constexpr int p = 12, n = 2000;
  std::mt19937 random;
  std::vector<T> x(n * p);
  // Scales the 32 random bits to values between 0 and 1, whose sums get rounded, so that another
  // order of adding can show in the last digits.
  for (T& value : x) value = T(random()) * T(0x1p-32);
  std::vector<std::int32_t> group(n);
  for (int& g : group) g = int(random() % 40);
  // Both tables claim four threads, but neither needs real ones: they differ in the order in which
  // the work is done, which makes the comparison repeatable.
  ThreaderTable forward = test::serial;
  forward.threader_get_num_threads_limit = [] { return std::int64_t(4); };
  ThreaderTable backward = forward;
  // Hands out the items from the last to the first, all under thread number 0.
  backward.threader_for = backward.threader_for_with_critical = [](auto items, auto threads, auto context, auto work) {
    for (std::int64_t item = items; item-- > 0;) work(item, 0, threads, context);
  };
  // Calls the threads in the order 3, 2, 1, 0 when there are four.
  backward.threader_for_each_thread = [](auto threads, auto context, auto work) {
    for (std::int64_t thread = threads; thread-- > 0;) work(thread, thread, threads, context);
  };
  std::vector<T> first;
  for (const ThreaderTable* table : {&forward, &backward}) {
    test::Task<T> task(p, x);
    task.set_integers(SSParGroupIndices, group);
    const std::vector<T>& mean = task[SSParPooledMean];
    const std::vector<T>& cov = task.matrix(SSParPooledCov, SSParPooledCovStorage);
    ASSERT_EQ(pooled<T>(task.get(), SSEstPooledCov, SSMethodOnePass, table), SSOk);
    std::vector<T> results = cov;
    results.insert(results.end(), mean.begin(), mean.end());
    // The forward run supplies the reference, so the comparison below says something only in the
    // second round. It is exact: partial sums must be combined in an order that does not depend on
    // which of them was ready first.
    if (first.empty()) first = results;
    EXPECT_EQ(results, first);
  }
}

// Shares that scatter around different means, one of them empty, make up the whole.
TYPED_TEST(Covariance, ScatterOfShares) {
  using T = TypeParam;
  constexpr int p = 3, n = 90;
  std::mt19937 random;
  std::vector<T> x(n * p), weights(n);
  // The added i makes the values drift upwards, so later shares have larger means and merging must
  // account for the distance between them. Multiples of 1/8 of this size are exact in float too.
  for (int i = 0; i < n * p; ++i) x[i] = T(random() % 100 + i) / 8;
  for (T& weight : weights) weight = T(random() % 4 + 1);
  const qor::vs::ss::Observations<T> data(x.data(), p, n, false);
  // Each scatter works in memory that must outlive it. When the outer vector grows, the inner ones
  // are moved and keep their buffers, so pointers handed out earlier remain valid.
  std::vector<std::vector<double>> memory;
  const auto gather = [&](int first, int end) {
    memory.emplace_back(qor::vs::ss::Scatter<T>::size(data));
    qor::vs::ss::Scatter<T> scatter(data, memory.back().data());
    scatter.gather([&](auto f) {
      for (int i = first; i < end; ++i) f(i, weights[i]);
    });
    return scatter;
  };
  auto all = gather(0, 10);
  // The shares are 0 to 9, 10 to 49, an empty one, 50 to 69 and 70 to 89. The empty one has weight
  // 0 and must leave the total as it is.
  for (const auto& [first, end] : {std::pair(10, 50), {50, 50}, {50, 70}, {70, n}}) all.merge(gather(first, end));
  const Sums expected(p, x, weights, [](int) { return true; });
  // Exact equality is fair for the weights: they are whole numbers from 1 to 4, so no sum is
  // rounded.
  EXPECT_EQ(all.weight, expected.weight);
  EXPECT_EQ(all.squares, expected.squares);
  const double near = 20 * std::numeric_limits<T>::epsilon();
  for (int j = 0; j < p; ++j) {
    EXPECT_NEAR(all.mean()[j], expected.mean[j], near * expected.mean[j]);
    for (int i = 0; i <= j; ++i) EXPECT_NEAR(all.product(i, j) / expected.products[i * p + j], 1, near);
  }
}

TYPED_TEST(Covariance, PooledOfSelectedVariables) {
  using T = TypeParam;
  // The rows are (1, 5, 2), (2, 5, 6) and (3, 5, 4). Variables 0 and 2 deviate by -1, 0, 1 and -2,
  // 2, 0, which gives variances 2 / 2 = 1 and 8 / 2 = 4 and a covariance of 2 / 2 = 1.
  test::Task<T> task(3, {1, 5, 2, 2, 5, 6, 3, 5, 4});
  task.set_integers(SSParGroupIndices, {0, 0, 0});
  task.set_integers(SSParVarSelection, {1, 0, 1});
  // The -9 marks elements that the call must leave alone.
  std::vector<T>&mean = task.array(SSParPooledMean, 3, -9), &cov = task.array(SSParPooledCov, 9, -9);
  task.set_integers(SSParPooledCovStorage, {SSUpper});
  ASSERT_EQ(pooled<T>(task.get(), SSEstPooledCov, SSMethodOnePass, nullptr), SSOk);
  // Means keep the places of their variables, so the unselected one in the middle stays untouched.
  EXPECT_EQ(mean, (std::vector<T>{2, -9, 4}));
  EXPECT_EQ(cov, (std::vector<T>{1, 1, 4, -9, -9, -9, -9, -9, -9}));  // packed matrices close up
  task.set_integers(SSParPooledCovStorage, {SSFull});
  std::fill(cov.begin(), cov.end(), T(-9));
  ASSERT_EQ(pooled<T>(task.get(), SSEstPooledCov, SSMethodOnePass, nullptr), SSOk);
  // A full matrix keeps its places too: the four results are at 0, 2, 6 and 8 of the 3 by 3 array.
  EXPECT_EQ(cov, (std::vector<T>{1, -9, 1, -9, -9, -9, 1, -9, 4}));
}

TYPED_TEST(Covariance, PooledRefuses) {
  using T = TypeParam;
  test::Task<T> task(1, {1, 2});
  // Each step below mends just what the previous call complained about, so the sequence also fixes
  // the order in which the checks are made.
  const auto status = [&](std::uint64_t estimates = all_pooled) {
    return pooled<T>(task.get(), estimates, SSMethodOnePass, &test::serial);
  };
  EXPECT_EQ(status(0), SSErrorNoGroups);
  task.set_integers(SSParGroupIndices, {0, 1});
  EXPECT_EQ(status(), SSErrorPooledMean);
  task[SSParPooledMean];
  EXPECT_EQ(status(), SSErrorPooledCovStorage);
  task.set_integers(SSParPooledCovStorage, {0});
  EXPECT_EQ(status(), SSErrorPooledCov);
  task[SSParPooledCov];
  // The pooled part is satisfied now. The same status comes back because group covariances are
  // wanted and no groups have been selected.
  EXPECT_EQ(status(), SSErrorNoGroups);
  // The 2 is no valid choice, but the missing arrays for the group results are reported before it.
  task.set_integers(SSParGroupSelection, {1, 2});
  EXPECT_EQ(status(), SSErrorGroupMeans);
  task.array(SSParGroupMeans, 2);
  EXPECT_EQ(status(), SSErrorGroupCovStorage);
  task.set_integers(SSParGroupCovStorage, {0});
  EXPECT_EQ(status(), SSErrorGroupCov);
  task.array(SSParGroupCov, 2);
  // The selection is checked even when no estimates are asked for.
  EXPECT_EQ(status(0), SSErrorGroupSelection);
  task.set_integers(SSParGroupSelection, {1, 1});
  EXPECT_EQ(status(), SSOk);
  task.set_integers(SSParGroupIndices, {0, -1});
  EXPECT_EQ(status(), SSErrorGroupIndices);
}

TYPED_TEST(Covariance, Partial) {
  using T = TypeParam;
  // Kept: variables 3 and 0; conditioning: 1; variable 2 takes no part.
  const std::vector<T> cov = {4, 2, 9, 1, 2, 4, 9, 3, 9, 9, 9, 9, 1, 3, 9, 9};
  // Each element is c(a, b) - c(a, 1) * c(b, 1) / c(1, 1), with a and b from variables 0 and 3.
  // The values are 3, -0.5 and 6.75.
  const std::vector<double> expected = {4 - 2. * 2 / 4, 1 - 2. * 3 / 4, 9 - 3. * 3 / 4};  // (0, 0), (0, 1), (1, 1)
  for (const int form : {SSFull, SSUpper, SSLower}) {
    for (const bool correlations : {false, true}) {
      SCOPED_TRACE(testing::Message() << form << ' ' << correlations);
      test::Task<T> task(4, std::vector<T>(4));
      const Symmetric from(form, 4), to(form, 2);
      std::vector<T>& matrix =
          correlations ? task.matrix(SSParCor, SSParCorStorage, form) : task.matrix(SSParCov, SSParCovStorage, form);
      for (int j = 0; j < 4; ++j) {
        for (int i = 0; i <= j; ++i) {
          // 5 * i is the diagonal of a 4 by 4 matrix. In the form with correlations the diagonal
          // keeps the variances and only the other elements are scaled: (0, 1) becomes 2 / sqrt(4
          // * 4) = 0.5. The expected results are therefore the same for both inputs.
          const double scale = correlations && i != j ? std::sqrt(double(cov[5 * i]) * cov[5 * j]) : 1;
          from.set(matrix.data(), i, j, T(cov[4 * i + j] / scale));
        }
      }
      // 1 keeps a variable, -1 makes it a conditioning one and 0 leaves it out. Results come in
      // the order of the variables, so 0 precedes 3.
      task.set_integers(SSParPartialIndices, {1, -1, 0, 1});
      task.set_integers(SSParPartialCovStorage, {form});
      task.set_integers(SSParPartialCorStorage, {SSLower});
      std::vector<T>&result = task.array(SSParPartialCov, 4), &cor = task.array(SSParPartialCor, 3);
      ASSERT_EQ(partial<T>(task.get(), SSEstPartialCov | SSEstPartialCor, SSMethodFast, nullptr), SSOk);
      const double near = 20 * std::numeric_limits<T>::epsilon();
      // k = 0, 1, 2 gives the elements (0, 0), (0, 1) and (1, 1).
      for (int k = 0; k < 3; ++k) EXPECT_NEAR(result[to.at(k / 2, (k + 1) / 2)], expected[k], near);
      // The diagonal of the partial correlations holds the partial variance, here 3, and not 1.
      EXPECT_NEAR(cor[0], expected[0], near);
      EXPECT_NEAR(cor[1], expected[1] / std::sqrt(expected[0] * expected[2]), near);
      // In units so small that T has no product of two variances.
      for (T& element : matrix) element *= correlations ? T(1) : sizeof(T) == 8 ? T(0x1p-600) : T(0x1p-80);
      // The product of two such variances is near 2^-1200 or 2^-160, which becomes 0 in double or
      // float. The correlation of -0.5 / sqrt(3 * 6.75) = -0.11 must come out all the same.
      ASSERT_EQ(partial<T>(task.get(), SSEstPartialCor, SSMethodFast, nullptr), SSOk);
      EXPECT_NEAR(cor[1], expected[1] / std::sqrt(expected[0] * expected[2]), near);
      // Without a conditioning variable there is nothing to take out, and the call is refused.
      task.set_integers(SSParPartialIndices, {1, 0, 0, 1});
      EXPECT_EQ(partial<T>(task.get(), SSEstPartialCov, SSMethodFast, nullptr), SSErrorPartialSets);
      // A conditioning variable without variance.
      task.set_integers(SSParPartialIndices, {1, -1, 0, 1});
      matrix[from.at(1, 1)] = 0;
      result = {-9, -9, -9, -9};
      EXPECT_EQ(partial<T>(task.get(), SSEstPartialCov, SSMethodFast, nullptr), SSErrorNotPositive);
      EXPECT_EQ(result[0], -9);
    }
  }
}

TYPED_TEST(Covariance, RepairedCorrelation) {
  using T = TypeParam;
  for (const int form : {SSFull, SSUpper, SSLower}) {
    test::Task<T> task(3, std::vector<T>(3));
    std::vector<T>& cor = task.matrix(SSParCor, SSParCorStorage, form);
    const std::vector<T>& repaired = task.matrix(SSParParamCor, SSParParamCorStorage, form);
    const Symmetric at(form, 3);
    // a, b and c are the elements (0, 1), (0, 2) and (1, 2). The diagonal is written again each
    // time.
    const auto set = [&](T a, T b, T c) {
      for (int i = 0; i < 3; ++i) at.set(cor.data(), i, i, T(1));
      at.set(cor.data(), 0, 1, a);
      at.set(cor.data(), 0, 2, b);
      at.set(cor.data(), 1, 2, c);
    };
    set(T(0.9), T(0.9), T(-0.9));
    // These correlations contradict each other: the eigenvalues are 1.9, 1.9 and -0.8. Without the
    // negative one the diagonal is 1.9 * 2 / 3 and the rest 1.9 / 3 in size, so scaling the
    // diagonal back to 1 leaves 0.5, 0.5 and -0.5.
    ASSERT_EQ(repair<T>(task.get(), 0, SSMethodRepair), SSOk);
    const double near = sizeof(T) == 8 ? 1e-13 : 1e-5;
    for (const auto& [i, j, value] : {std::tuple{0, 1, 0.5}, {0, 2, 0.5}, {1, 2, -0.5}, {0, 0, 1.}, {2, 2, 1.}}) {
      EXPECT_NEAR(repaired[at.at(i, j)], value, near);
    }
    set(T(0.5), T(0.25), 0);
    // This matrix is positive definite, with determinant 0.6875. The call says so with a warning,
    // yet still writes the result, as an exact copy of the input.
    EXPECT_EQ(repair<T>(task.get(), 0, SSMethodRepair), SSWarningNothingToRepair);
    EXPECT_EQ(repaired, cor);
    cor[at.at(0, 1)] = std::numeric_limits<T>::quiet_NaN();
    EXPECT_EQ(repair<T>(task.get(), 0, SSMethodRepair), SSErrorEigenvalues);
    // The NaN is still in the matrix, so this status shows that storage codes are checked before
    // the eigenvalues are sought.
    task.set_integers(SSParParamCorStorage, {3});
    EXPECT_EQ(repair<T>(task.get(), 0, SSMethodRepair), SSErrorStorageCode);
  }
}

// What is repaired needs no second repair, for large matrices too.
TYPED_TEST(Covariance, RepairLasts) {
  using T = TypeParam;
  const int p = 200;
  test::Task<T> task(p, std::vector<T>(p));
  std::mt19937 random;
  std::vector<T>& cor = task.matrix(SSParCor, SSParCorStorage);
  for (int j = 0; j < p; ++j) {
    for (int i = 0; i <= j; ++i)
      cor[i * p + j] = cor[j * p + i] = i == j ? T(1) : T(int(random() % 2001) - 1000) / 1000;
  }
  const std::vector<T>& repaired = task.matrix(SSParParamCor, SSParParamCorStorage);
  // SSOk rather than the warning confirms that the random matrix did need repair.
  ASSERT_EQ(repair<T>(task.get(), 0, SSMethodRepair), SSOk);
  std::copy(repaired.begin(), repaired.end(), cor.begin());
  EXPECT_EQ(repair<T>(task.get(), 0, SSMethodRepair), SSWarningNothingToRepair);
  // A Cholesky factor exists.
  for (int j = 0; j < p; ++j) {
    // Factors the lower triangle in place, column by column. That destroys the matrix, so it has
    // to come after the second repair. A pivot that is not positive would mean that the repaired
    // matrix is not positive definite.
    double sum = cor[j * p + j];
    for (int k = 0; k < j; ++k) sum -= double(cor[j * p + k]) * cor[j * p + k];
    ASSERT_GT(sum, 0) << j;
    cor[j * p + j] = T(std::sqrt(sum));
    for (int i = j + 1; i < p; ++i) {
      double dot = cor[i * p + j];
      for (int k = 0; k < j; ++k) dot -= double(cor[i * p + k]) * cor[j * p + k];
      cor[i * p + j] = T(dot / cor[j * p + j]);
    }
  }
}

}  // namespace
