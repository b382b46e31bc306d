// Outlier detection and the robust mean and covariance.
#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include "fixture.hpp"
#include "support/missing_memory.hpp"
#include "vs/ss/robust/biweight.hpp"

namespace {

// Stateless like the fixture of any typed test here: it only makes each test run for both
// precisions.
template <class T>
class Robust : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Robust, Precisions);

template <class T>
constexpr auto detect = test::entry<T>(_kaddSSOutliersDetection, _kadsSSOutliersDetection);
template <class T>
constexpr auto estimate = test::entry<T>(_kaddSSRobustCovariance, _kadsSSRobustCovariance);

// Normal observations of p variables, of which every `each`-th lies far off; 0 for none.
template <class T>
std::vector<T> cloud(int p, int n, int each, double off, double mean, double deviation, unsigned seed = 1) {
  std::mt19937 random(seed);
  std::normal_distribution<double> normal;
  std::vector<T> x(n * p);
  for (int i = 0; i < n; ++i) {
    // One draw is shared by all variables of an observation. With 0.6 of it and 0.8 of a draw of
    // its own, each variable has variance 0.36 + 0.64 = 1, and two of them have correlation 0.36,
    // which later tests rely on.
    const double common = normal(random);
    for (int j = 0; j < p; ++j) {
      // Testing each first avoids a remainder by zero. Observation 0 is the first outlier, and off
      // counts in deviations, as it is added before the scaling.
      const double value = 0.6 * common + 0.8 * normal(random) + (each && i % each == 0 ? off : 0);
      x[i * p + j] = T(mean + deviation * value);
    }
  }
  return x;
}

TYPED_TEST(Robust, FindsPlantedOutliersAtAnyScale) {
  using T = TypeParam;
  for (const int p : {1, 3, 10}) {
    for (const auto& [mean, deviation] : {std::pair{0., 1.}, {1000., 1.}, {0., 1000.}, {-5., 0.1}}) {
      for (const int storage : {SSColumns, SSRows}) {
        SCOPED_TRACE(testing::Message() << p << " variables, mean " << mean << ", deviation " << deviation);
        const int n = 2000;
        test::Task<T> task(p, cloud<T>(p, n, 10, 20, mean, deviation), storage);
        // The fill value is neither 0 nor 1, so a weight that was left unwritten shows up as a
        // failure.
        const std::vector<T>& weights = task.array(SSParOutlierWeights, n, T(-9));
        ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, &test::threaded), SSOk);
        int condemned = 0;
        for (int i = 0; i < n; ++i) {
          if (i % 10 == 0) {
            ASSERT_EQ(weights[i], 0) << i;
          } else {
            // Counts clean observations that lost their weight. Some loss is allowed, at most 480
            // of the 2000 for one variable and 280 for more.
            condemned += weights[i] != 1;
          }
        }
        // Every pass cuts off what the last one left, which settles at 18 % of one variable and 10 % of three.
        EXPECT_LT(condemned, (p == 1 ? 0.24 : 0.14) * n);
      }
    }
  }
}

// Variables in units of their own: five observations lie 100 deviations off, and the covariance is that of variables
// with deviation 1 in these units.
TYPED_TEST(Robust, UnitsDontMatter) {
  using T = TypeParam;
  // Float gets milder units than double, but they still strain it: at 1e12 a variance is near
  // 1e24, and the product of two, near 1e48, is beyond the largest float.
  constexpr bool wide = sizeof(T) == 8;
  const int n = 1000;
  for (const std::vector<double>& units : std::vector<std::vector<double>>{{1e-4, 1},
                                                                           {4e6, 4e6, 4e6},
                                                                           {1e7, 1e7},
                                                                           {1e-7, 1e-7, 1e-7, 1e-7},
                                                                           {wide ? 1e-8 : 1e-6, 1},
                                                                           {wide ? 1e60 : 1e12, wide ? 1e60 : 1e12},
                                                                           {wide ? 1e-60 : 1e-12, 1, 1}}) {
    SCOPED_TRACE(testing::PrintToString(units));
    const int p = int(units.size());
    // With every 200th observation off, the outliers are 0, 200, 400, 600 and 800.
    const std::vector<T> plain = cloud<T>(p, n, n / 5, 100, 0, 1);
    std::vector<T> x = plain;
    for (int k = 0; k < n * p; ++k) x[k] *= T(units[k % p]);
    test::Task<T> task(p, x), reference(p, plain);
    const std::vector<T>& weights = task.array(SSParOutlierWeights, n);
    ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSOk);
    for (int i = 0; i < n; i += n / 5) EXPECT_EQ(weights[i], 0) << i;
    EXPECT_GT(std::count(weights.begin(), weights.end(), T(1)), 0.8 * n);

    std::vector<T>* covariances[2];
    // Runs the scaled and the plain data through the same steps; the comparison of addresses
    // yields 0 for the scaled task and 1 for the reference.
    for (test::Task<T>* one : {&task, &reference}) {
      (*one)[SSParRobustMean];
      covariances[one == &reference] = &one->matrix(SSParRobustCov, SSParRobustCovStorage);
      ASSERT_EQ(estimate<T>(one->get(), 0, SSMethodRobust, nullptr), SSOk);
    }
    for (int k = 0; k < p * p; ++k) {
      // Element k belongs to variables k % p and k / p, so dividing by both units brings it back
      // to the scale of the reference.
      EXPECT_NEAR((*covariances[0])[k] / units[k % p] / units[k / p], (*covariances[1])[k], 1e-4);
    }
  }
}

// Where many values are equal, a variable may have no deviation, or none among the observations nearest to the centre.
// The unit of the weights doesn't matter either.
TYPED_TEST(Robust, UnitsOfEqualValuesAndWeightsDontMatter) {
  using T = TypeParam;
  const int p = 3, n = 200;
  for (unsigned seed = 0; seed < 10; ++seed) {
    std::vector<T> x = cloud<T>(p, n, 20, 10, 0, 1, seed), weights(n), scaled(n * p), scaled_weights(n);
    for (int i = 0; i < n; ++i) {
      for (int j = 0; j < p; ++j) {
        T& value = x[i * p + j];
        // The first variable becomes 0 or 1 and the others whole numbers, which produces the many
        // equal values.
        value = j == 0 ? T(value > 1) : std::round(value);
        // Scaling by powers of two changes only exponents. The two runs can therefore be compared
        // for equality, and a single step that depends on the unit would show.
        scaled[i * p + j] = std::ldexp(value, j == 0 ? -30 : 40);
      }
      weights[i] = T(1 + i % 2);
      scaled_weights[i] = std::ldexp(weights[i], 60);
    }
    test::Task<T> task(p, x, SSColumns, weights), other(p, scaled, SSColumns, scaled_weights);
    const std::vector<T>&found = task.array(SSParOutlierWeights, n), &same = other.array(SSParOutlierWeights, n);
    ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSOk);
    ASSERT_EQ(detect<T>(other.get(), 0, SSMethodOutliers, nullptr), SSOk);
    // A kept observation gets its own weight back, so the results differ by the same factor as the
    // weights, while a zero stays zero.
    for (int i = 0; i < n; ++i) ASSERT_EQ(same[i], std::ldexp(found[i], 60)) << i << " of seed " << seed;

    const std::vector<T>* covariances[2];
    for (test::Task<T>* one : {&task, &other}) {
      (*one)[SSParRobustMean];
      covariances[one == &other] = &one->matrix(SSParRobustCov, SSParRobustCovStorage);
      ASSERT_EQ(estimate<T>(one->get(), 0, SSMethodRobust, nullptr), SSOk);
    }
    for (int k = 0; k < p * p; ++k) {
      // A covariance scales with the units of both its variables: the exponent is -60 for the
      // first variable with itself, 10 for it with another, and 80 among the others.
      const int exponent = (k % p == 0 ? -30 : 40) + (k / p == 0 ? -30 : 40);
      ASSERT_EQ((*covariances[1])[k], std::ldexp((*covariances[0])[k], exponent)) << k << " of seed " << seed;
    }
  }
}

// A fifth of the observations, off in the variable whose numbers are least.
TYPED_TEST(Robust, FindsOutliersOfSmallNumbers) {
  using T = TypeParam;
  const int p = 5, n = 1000;
  for (unsigned seed = 0; seed < 20; ++seed) {
    std::vector<T> x = cloud<T>(p, n, 0, 0, 0, 1, seed);
    // The first variable has a deviation near 1e-4, and its outliers lie at about 0.01. Beside the
    // other variables, which vary by about 1, this would vanish in a distance that ignores each
    // variable's own scale.
    for (int i = 0; i < n; ++i) x[i * p] = (x[i * p] + (i % 5 == 0 ? 100 : 0)) * T(1e-4);
    // Odd seeds pass weights of one and even seeds an empty list. The same outliers must be found
    // either way.
    test::Task<T> task(p, x, SSColumns, std::vector<T>(seed % 2 ? n : 0, T(1)));
    const std::vector<T>& weights = task.array(SSParOutlierWeights, n);
    ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSOk);
    for (int i = 0; i < n; i += 5) ASSERT_EQ(weights[i], 0) << i << " of seed " << seed;
  }
}

// Small clean samples, also rounded ones, where a few observations may agree by chance.
TYPED_TEST(Robust, DoesNotCondemnCleanData) {
  using T = TypeParam;
  // The third number is the rounding: 0 leaves the values as they are, 10 rounds them to tenths.
  for (const auto& [p, n, digits] : {std::tuple{1, 50, 0}, {1, 400, 0}, {2, 50, 0}, {1, 200, 10}}) {
    int condemned = 0, failed = 0;
    for (unsigned seed = 0; seed < 1000; ++seed) {
      std::vector<T> x = cloud<T>(p, n, 0, 0, 0, 1, seed);
      for (T& value : x) value = digits ? std::round(value * T(digits)) / T(digits) : value;
      test::Task<T> task(p, x);
      const std::vector<T>& weights = task.array(SSParOutlierWeights, n);
      failed += detect<T>(task.get(), 0, SSMethodOutliers, nullptr) != SSOk;
      int outliers = 0;
      for (const T weight : weights) outliers += weight == 0;
      // Counts a sample, not an observation, when more than half of its observations get weight 0.
      // At most 20 of the 1000 samples, or 2 %, may end so.
      condemned += 2 * outliers > n;
    }
    EXPECT_EQ(failed, 0) << p << ' ' << n << ' ' << digits;
    EXPECT_LE(condemned, 20) << p << ' ' << n << ' ' << digits;
  }
}

// Neither of two values is far off, though the observations nearest to the centre may all have the same.
TYPED_TEST(Robust, TakesVariablesOfTwoValues) {
  using T = TypeParam;
  constexpr int n = 1000;
  for (int ones : {30, 45}) {
    std::vector<T> x = cloud<T>(3, n, 0, 0, 0, 1);
    std::mt19937 random(2);
    // The third variable is 1 in about 30 or 45 % of the observations and 0 in the rest, so the
    // half nearest to the centre may well contain a single value of it.
    for (int i = 0; i < n; ++i) x[3 * i + 2] = T(int(random() % 100) < ones);
    test::Task<T> task(3, x);
    const std::vector<T>& weights = task.array(SSParOutlierWeights, n);
    ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSOk);
    // Fewer than 125 of the 1000 may be condemned, far less than either of the two values accounts
    // for.
    EXPECT_LT(std::count(weights.begin(), weights.end(), T(0)), n / 8) << ones;
  }
}

// The search must not begin anew for the sake of a rare value: of so many outliers, the nearer half holds some.
TYPED_TEST(Robust, FindsManyOutliersBesideARareValue) {
  using T = TypeParam;
  constexpr int n = 1000, p = 5;
  std::mt19937 random(1);
  std::normal_distribution<double> normal;
  std::vector<T> x(p * n);
  for (int i = 0; i < n; ++i) {
    // Two of five observations are moved by 1.5 in each of four variables, down in the even ones
    // and up in the odd ones. In a single variable that hardly exceeds the deviation of about 1.
    // Across the common line, though, it adds up to a distance of 3, against a scatter of 0.2.
    const double common = normal(random), off = i % 5 < 2 ? 1.5 : 0;  // across the line on which the others lie
    for (int j = 0; j < 4; ++j) x[p * i + j] = T(common + 0.2 * normal(random) + (j % 2 ? off : -off));
    // The rare value is 1 in observation 3 alone, which isn't one of the outliers, and 0
    // elsewhere.
    x[p * i + 4] = i == 3;
  }
  test::Task<T> task(p, x);
  const std::vector<T>& weights = task.array(SSParOutlierWeights, n);
  ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSOk);
  int found = 0;
  for (int i = 0; i < n; ++i) found += i % 5 < 2 && weights[i] == 0;
  EXPECT_EQ(found, 2 * n / 5);
}

TYPED_TEST(Robust, OutliersWithWeightsNaNsAndParameters) {
  using T = TypeParam;
  const int n = 300;
  std::vector<T> x = cloud<T>(2, n, 30, 20, 0, 1), own(n, T(0.5));
  // A single NaN, in the first variable of observation 7, condemns that observation without
  // spoiling the others.
  x[2 * 7] = std::numeric_limits<T>::quiet_NaN();
  test::Task<T> task(2, x, SSColumns, own);
  EXPECT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSErrorOutlierWeights);
  const std::vector<T>& weights = task.array(SSParOutlierWeights, n);
  ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSOk);
  EXPECT_EQ(weights[7], 0);
  EXPECT_EQ(weights[30], 0);
  int kept = 0;
  for (const T weight : weights) {
    // An observation is either dropped or keeps the weight it came with, here 0.5 rather than 1.
    EXPECT_TRUE(weight == 0 || weight == T(0.5));
    kept += weight != 0;
  }
  EXPECT_GT(kept, 0.8 * n);
  // A tiny alpha keeps all but the planted ones and the NaN.
  task.set_integers(SSParOutlierParamCount, {3});
  // The first parameter says where the search begins and the second is alpha.
  task.array(SSParOutlierParams, 3) = {2, T(1e-6), T(0.005)};
  ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSOk);
  // An exact match in both directions: the ten planted outliers and the NaN have weight 0, and no
  // other observation does.
  for (int i = 0; i < n; ++i) EXPECT_EQ(weights[i] == 0, i == 7 || i % 30 == 0) << i;

  // Eighteen numbers make nine observations of two variables, which is too few. The weights array
  // is there, so only the count can be refused.
  test::Task<T> few(2, std::vector<T>(18));
  few.array(SSParOutlierWeights, 9);
  EXPECT_EQ(detect<T>(few.get(), 0, SSMethodOutliers, nullptr), SSErrorObsCount);
}

// Three tenths of the observations lie off by 20 and one by 100, so that the mean is among the former. Only from the
// median all are found.
TYPED_TEST(Robust, OutlierSearchBeginsWhereAskedFor) {
  using T = TypeParam;
  const int n = 600;
  std::vector<T> x = cloud<T>(1, n, 0, 0, 0, 1);
  // In each ten observations one lies at 100, three at 20 and six near 0. The mean is (100 + 3 *
  // 20) / 10 = 16, much nearer to the 20s than to the majority, while the median stays with the
  // majority.
  for (int i = 0; i < n; ++i) x[i] += T(i % 10 == 0 ? 100 : i % 10 < 4 ? 20 : 0);
  test::Task<T> task(1, x);
  task.set_integers(SSParOutlierParamCount, {3});
  const std::vector<T>& weights = task.array(SSParOutlierWeights, n);
  // Of 600 observations 240 are off, and a search from the mean finds only the 60 at 100. The
  // value 1.9 acts like 1, so a fraction doesn't count towards the next choice.
  for (const auto& [begin, found] : {std::pair{0., 240}, {1., 60}, {1.9, 60}, {2., 240}}) {
    task.array(SSParOutlierParams, 3) = {T(begin), T(0.05), T(0.005)};
    ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSOk);
    int outliers = 0;
    for (int i = 0; i < n; ++i) outliers += i % 10 < 4 && weights[i] == 0;
    EXPECT_EQ(outliers, found) << begin;
  }
}

TEST(Biweight, Constants) {
  const auto find = [](double p, double n, double alpha = 0.001) {
    // The second argument is half the share of observations left after taking off p: for p = 5 and
    // n = 1000 it is 0.4975, just under one half.
    return qor::vs::ss::find_biweight(p, 0.5 * (n - p) / n, alpha);
  };
  // The last case calls find_biweight directly with 0.25, so a share well below one half is
  // covered too. Where c is expected to be 0, it must come out as such within 1e-4.
  const struct {
    qor::vs::ss::Biweight found;
    double m, c;
  } cases[] = {{find(5, 1000), 0.5841, 3.9453},  {find(10, 100), 3.8173, 1.6222},
               {find(20, 1000), 5.9870, 0.7446}, {find(2, 100), 3.7169, 0},
               {find(5, 1000, 0.5), 2.0860, 0},  {qor::vs::ss::find_biweight(3, 0.25, 0.05), 2.7955, 0}};
  for (const auto& c : cases) {
    EXPECT_NEAR(c.found.m, c.m, 1e-4) << &c - cases;
    EXPECT_NEAR(c.found.c, c.c, 1e-4) << &c - cases;
  }
  EXPECT_NEAR((qor::vs::ss::Biweight{1.5, 1}.expected_rho(2)), 0.7789826, 1e-7);
  EXPECT_NEAR((qor::vs::ss::Biweight{2.5, 3}.expected_rho(10)), 4.8543747, 1e-7);
}

TYPED_TEST(Robust, MeanAndCovarianceWithstandOutliers) {
  using T = TypeParam;
  for (const int p : {2, 5, 10}) {
    for (const auto& [mean, deviation] : {std::pair{0., 1.}, {1000., 1.}, {0., 1000.}}) {
      for (const int form : {SSFull, SSUpper, SSLower}) {
        SCOPED_TRACE(testing::Message() << p << " variables, mean " << mean << ", deviation " << deviation);
        // The upper form is paired with the other layout of the observations, so both layouts are
        // covered without another loop.
        test::Task<T> task(p, cloud<T>(p, 4000, 5, 50, mean, deviation), form == SSUpper ? SSRows : SSColumns);
        const std::vector<T>&centre = task[SSParRobustMean],
              &cov = task.matrix(SSParRobustCov, SSParRobustCovStorage, form);
        ASSERT_EQ(estimate<T>(task.get(), 0, SSMethodRobust, &test::threaded), SSOk);
        // A fifth of the observations lie 50 deviations off, which would shift a plain mean by 10
        // deviations; 0.12 is allowed here.
        for (int j = 0; j < p; ++j) EXPECT_NEAR((centre[j] - mean) / deviation, 0, 0.12);
        // Variances come out somewhat high; correlations are 0.36.
        const double variance = cov[0] / deviation / deviation;
        // A plain variance would be about 1 + 2500 * 0.2 * 0.8 = 401, so these bounds show that
        // the outliers have no say.
        EXPECT_GT(variance, 0.85);
        EXPECT_LT(variance, 1.6);
        // Element 1 must pair the first two variables in all three forms, full, upper and lower.
        EXPECT_NEAR(cov[1] / cov[0], 0.36, 0.1);
      }
    }
  }
}

// Some variables are sums of others, and two may nearly agree.
TYPED_TEST(Robust, EstimatesDependentVariables) {
  using T = TypeParam;
  for (const int p : {5, 60}) {
    for (const T apart : {T(1), sizeof(T) == 8 ? T(1e-6) : T(0.02)}) {
      const int n = 10 * p;
      std::vector<T> x = cloud<T>(p, n, 10, 50, 0, 1);
      for (int i = 0; i < n; ++i) {
        // The second variable is replaced by the first plus a small part of itself. An apart of 1
        // stands for leaving it as it is.
        if (apart != 1) x[i * p + 1] = x[i * p] + apart * x[i * p + 1];
        // Each of the last fifth becomes the sum of the first variable and the one p / 5 places
        // before it: for p = 5, variable 4 is variable 3 plus variable 0. The true covariance
        // matrix is then singular, and the estimate must still succeed.
        for (int j = p - p / 5; j < p; ++j) x[i * p + j] = x[i * p + j - p / 5] + x[i * p];
      }
      test::Task<T> task(p, x);
      task[SSParRobustMean];
      const std::vector<T>& cov = task.matrix(SSParRobustCov, SSParRobustCovStorage);
      ASSERT_EQ(estimate<T>(task.get(), 0, SSMethodRobust, nullptr), SSOk) << p << " variables, " << apart;
      EXPECT_NEAR(cov[0], 1, 0.5);
      // The last variable contains the first, so their covariance is the variance 1 plus the 0.36
      // shared with the other summand.
      EXPECT_NEAR(cov[p - 1], 1.36 * cov[0], 0.5);
    }
  }
}

// Where two variables nearly agree, observations in which they don't are outliers.
TYPED_TEST(Robust, FindsWhatBreaksAnAgreement) {
  using T = TypeParam;
  constexpr int p = 10, n = 300;
  constexpr T apart = sizeof(T) == 8 ? T(1e-7) : T(0.003);
  std::vector<T> x = cloud<T>(p, n, 0, 0, 0, 1);
  // The difference of the two variables normally has a deviation of apart, but in each 50th
  // observation it is 30 times that. In double this moves the value by only 3e-6, which can't be
  // seen in either variable alone.
  for (int i = 0; i < n; ++i) x[i * p + 1] = x[i * p] + apart * (i % 50 ? x[i * p + 1] : T(30));
  test::Task<T> task(p, x);
  const std::vector<T>& weights = task.array(SSParOutlierWeights, n);
  task.set_integers(SSParOutlierParamCount, {3});
  task.array(SSParOutlierParams, 3) = {0, T(0.001), 0};
  ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSOk);
  for (int i = 0; i < n; i += 50) EXPECT_EQ(weights[i], 0) << i;
}

// Three may agree within one part in a hundred of floats. Their determinant has no right digit.
TYPED_TEST(Robust, ThreeVariablesMayAgree) {
  using T = TypeParam;
  constexpr int p = 3, n = 300;
  constexpr T apart = sizeof(T) == 8 ? T(1e-6) : T(0.01);
  std::vector<T> x = cloud<T>(p + 1, n, 0, 0, 0, 1), close(n * p);
  for (int i = 0; i < n; ++i) {
    // The extra last variable of the cloud is the common part of all three, to which each adds a
    // small part of its own. In each 50th observation only the first variable is off, by 30 times
    // apart.
    for (int j = 0; j < p; ++j) close[i * p + j] = x[i * (p + 1) + p] + apart * (i % 50 || j ? x[i * (p + 1) + j] : 30);
  }
  test::Task<T> task(p, close);
  const std::vector<T>& weights = task.array(SSParOutlierWeights, n);
  ASSERT_EQ(detect<T>(task.get(), 0, SSMethodOutliers, nullptr), SSOk);
  for (int i = 0; i < n; i += 50) EXPECT_EQ(weights[i], 0) << i;
  task[SSParRobustMean];
  const std::vector<T>& cov = task.matrix(SSParRobustCov, SSParRobustCovStorage);
  ASSERT_EQ(estimate<T>(task.get(), 0, SSMethodRobust, nullptr), SSOk);
  // The common part dominates, so the variance is close to its own, which is 1.
  EXPECT_NEAR(cov[0], 1, 0.5);
}

TYPED_TEST(Robust, EstimateRefuses) {
  using T = TypeParam;
  // Eight numbers are four observations of two variables, and their count is refused before the
  // missing results are.
  test::Task<T> few(2, std::vector<T>(8));
  EXPECT_EQ(estimate<T>(few.get(), 0, SSMethodRobust, nullptr), SSErrorObsCount);
  // Fifty equal observations pass the check of the count. The missing arrays and the storage code
  // are reported one by one, and only the complete task reaches the computation, which has no
  // spread to work with.
  test::Task<T> task(1, std::vector<T>(50, T(3)));
  EXPECT_EQ(estimate<T>(task.get(), 0, SSMethodRobust, nullptr), SSErrorRobustMean);
  task[SSParRobustMean];
  EXPECT_EQ(estimate<T>(task.get(), 0, SSMethodRobust, nullptr), SSErrorRobustCov);
  task[SSParRobustCov];
  EXPECT_EQ(estimate<T>(task.get(), 0, SSMethodRobust, nullptr), SSErrorRobustCovStorage);
  task.set_integers(SSParRobustCovStorage, {3});
  EXPECT_EQ(estimate<T>(task.get(), 0, SSMethodRobust, nullptr), SSErrorStorageCode);
  task.set_integers(SSParRobustCovStorage, {0});
  EXPECT_EQ(estimate<T>(task.get(), 0, SSMethodRobust, nullptr), SSErrorNoResult);  // all observations are alike
}

TYPED_TEST(Robust, WithoutMemory) {
  using T = TypeParam;
  test::Task<T> task(4, cloud<T>(4, 200, 10, 20, 0, 1));
  // All results are provided beforehand, so neither routine can stop at a missing array and report
  // that instead of the lack of memory.
  task.provide({SSParRobustMean});
  task.matrix(SSParRobustCov, SSParRobustCovStorage);
  task.array(SSParOutlierWeights, 200);
  test::expect_status_without_memory(SSErrorMemory,
                                     [&] { return detect<T>(task.get(), 0, SSMethodOutliers, nullptr); });
  test::expect_status_without_memory(SSErrorMemory,
                                     [&] { return estimate<T>(task.get(), 0, SSMethodRobust, nullptr); });
}

}  // namespace
