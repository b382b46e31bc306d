// Missing values: the normal model of observations with gaps, and imputations through a task.
#include "vs/ss/missing/normal_model.hpp"

#include <gtest/gtest.h>
#include <qor/random.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <random>
#include <vector>

#include "fixture.hpp"
#include "support/missing_memory.hpp"

namespace {

using qor::vs::ss::NormalModel;
using qor::vs::ss::Parameters;
using qor::vs::ss::Patterns;
using qor::vs::ss::Prior;

TEST(Missing, SweepingGivesRegressions) {
  // Row and column 0 belong to the constant, the others to the variables: here the mean is 2 and
  // the variance 4. Sweeping row 1 gives -1 / 4 in the pivot's place, 2 / 4 = 0.5 beside it and -1
  // - 2 * 2 / 4 = -2 in the corner.
  std::vector<double> a = {-1, 2, 2, 4};
  const Parameters one(a.data(), 1);
  one.sweep(1, false);
  EXPECT_EQ(a, (std::vector<double>{-2, 0.5, 0.5, -0.25}));
  // The second argument asks for the inverse step, which brings the matrix back.
  one.sweep(1, true);
  EXPECT_EQ(a, (std::vector<double>{-1, 2, 2, 4}));
  // Means 1 and 5, variances 4 and 9, covariance 2: slope 1/2, intercept 4.5, remaining variance 8.
  std::vector<double> b = {-1, 1, 5, 1, 4, 2, 5, 2, 9};
  const Parameters two(b.data(), 2);
  // The condition counts variables from 0, while the matrix has them from row 1 on. With the first
  // variable swept, the column of the second holds the regression: 5 - 1 * 2 / 4 = 4.5, 2 / 4 =
  // 0.5 and 9 - 2 * 2 / 4 = 8.
  two.sweep_to([](std::int64_t j) { return j == 0; });
  EXPECT_EQ(two(0, 2), 4.5);
  EXPECT_EQ(two(1, 2), 0.5);
  EXPECT_EQ(two(2, 2), 8);
  two.sweep_to([](std::int64_t) { return false; });
  EXPECT_EQ(b, (std::vector<double>{-1, 1, 5, 1, 4, 2, 5, 2, 9}));
}

TEST(Missing, PatternsInTheOrderOfAppearance) {
  // There are more variables than a 64-bit word has bits, and one of the gaps is in the very last
  // variable.
  const int p = 70, n = 500;
  // The two rules combine to four patterns, which first appear at observations 0, 1, 3 and 4.
  const auto gap = [&](std::int64_t i, std::int64_t j) { return j == 69 ? i % 3 == 1 : j == 2 && i % 2 == 1; };
  Patterns patterns;
  ASSERT_TRUE(patterns.find(p, n, gap));
  EXPECT_EQ(patterns.count, 4);
  for (std::int64_t k = 0, next = 0; k < patterns.count; ++k) {
    std::int64_t before = -1, size = 0;
    patterns.for_observations(k, [&](std::int64_t i) {
      if (before < 0) {
        // next keeps the first observation of the previous pattern, and that of this one may not
        // lie before it.
        EXPECT_GE(i, std::exchange(next, i));
      }
      EXPECT_GT(i, before);
      before = i;
      ++size;
      for (int j = 0; j < p; ++j) EXPECT_EQ(patterns.missing(k, j), gap(i, j));
    });
    EXPECT_EQ(size, patterns.size(k));
  }
}

TEST(Missing, MaximisationOfOneVariable) {
  // The 0 only fills the place of the missing value and must not influence the result.
  const double x[] = {1, 3, 0};
  Patterns patterns;
  ASSERT_TRUE(patterns.find(1, 3, [](std::int64_t i, std::int64_t) { return i == 2; }));
  NormalModel model(1, 3, patterns);
  ASSERT_TRUE(model);
  model.read([&](std::int64_t i, std::int64_t) { return x[i]; });
  model.set_parameters([](std::int64_t) { return 0.; }, [](std::int64_t, std::int64_t) { return 1.; });
  // Each round replaces the missing value by the current mean, so the mean m becomes (4 + m) / 3
  // and its distance from 2 shrinks to a third. The variance settles later: it still changes by
  // about 0.0012 in round 8 and by 0.0004 in round 9, the first change below 0.001.
  EXPECT_EQ(model.maximise(50, 0.001), 9);
  EXPECT_NEAR(model.mean(0), 2, 0.001);
  // The likeliest variance divides by the number of values: ((1 - 2)^2 + (3 - 2)^2) / 2 = 1.
  EXPECT_NEAR(model.covariance(0, 0), 1, 0.001);
}

// When only the second variable has gaps, its likeliest parameters follow from its regression on the first.
TEST(Missing, MaximisationAtAnyScale) {
  // The units run from a thousandth to a million, and the last pair has a mean 1e8 times the
  // spread. The search starts from means 0 and variances 1 in all four cases.
  for (const auto& [scale, shift] : {std::pair{1., 0.}, {1e-3, 5.}, {1e6, -3.}, {1., 1e8}}) {
    const int n = 400, complete = 250;
    std::mt19937 random(1);
    std::normal_distribution<double> normal;
    std::vector<double> x(2 * n);
    for (int i = 0; i < n; ++i) {
      x[2 * i] = shift + scale * normal(random);
      // The second variable follows the first with slope 2 and does not get the shift, which is
      // why moments() subtracts it from the first one only.
      x[2 * i + 1] = 2 * (x[2 * i] - shift) + scale * normal(random);
    }
    Patterns patterns;
    ASSERT_TRUE(patterns.find(2, n, [&](std::int64_t i, std::int64_t j) { return j == 1 && i >= complete; }));
    NormalModel model(2, n, patterns);
    model.read([&](std::int64_t i, std::int64_t j) { return x[2 * i + j]; });
    model.set_parameters([](std::int64_t) { return 0.; },
                         [](std::int64_t a, std::int64_t b) { return double(a == b); });
    model.maximise(2000, 1e-12);
    // Computes means, variances and covariance of the first count observations. It divides by
    // count and not by count - 1, as the likeliest parameters do.
    const auto moments = [&](int count, double* m, double& v0, double& c, double& v1) {
      m[0] = m[1] = v0 = c = v1 = 0;
      for (int i = 0; i < count; ++i) m[0] += (x[2 * i] - shift) / count, m[1] += x[2 * i + 1] / count;
      for (int i = 0; i < count; ++i) {
        const double a = x[2 * i] - shift - m[0], b = x[2 * i + 1] - m[1];
        v0 += a * a / count, c += a * b / count, v1 += b * b / count;
      }
    };
    double m[2], all[2], v0, c, v1, all_v0, unused[2];
    moments(complete, m, v0, c, v1);
    // Of the moments over all n observations only those of the first variable are used below,
    // because the second one is hidden from the model beyond the complete pairs.
    moments(n, all, all_v0, unused[0], unused[1]);
    const double slope = c / v0, near = 1e-6;
    EXPECT_NEAR((model.mean(0) - shift - all[0]) / scale, 0, near) << scale;
    // The mean of the complete pairs moves along the regression line by as much as the first
    // variable's mean over all observations differs from its mean over the pairs.
    EXPECT_NEAR((model.mean(1) - (m[1] + slope * (all[0] - m[0]))) / scale, 0, near) << scale;
    EXPECT_NEAR(model.covariance(0, 0) / all_v0, 1, near) << scale;
    EXPECT_NEAR(model.covariance(0, 1) / (slope * all_v0), 1, near) << scale;
    // v1 - slope * c is what the regression leaves over. The rest is the part explained by the
    // first variable, taken with its variance over all observations.
    EXPECT_NEAR(model.covariance(1, 1) / (v1 - slope * c + slope * slope * all_v0), 1, near) << scale;
  }
}

// The drawn means spread as much as the mean of so few observations is uncertain.
TEST(Missing, DrawsCarryTheUncertainty) {
  const int n = 200, draws = 4000;
  std::mt19937 random(2);
  std::normal_distribution<double> normal;
  std::vector<double> x(2 * n);
  for (int i = 0; i < n; ++i) {
    x[2 * i] = 50 + 3 * normal(random);
    x[2 * i + 1] = x[2 * i] / 3 + normal(random);
  }
  // The second variable is missing at multiples of 4 and the first at 1, 11, 21 and so on. The
  // latter are odd, so no observation lacks both.
  const auto gap = [&](std::int64_t i, std::int64_t j) { return j == 1 ? i % 4 == 0 : i % 10 == 1; };
  Patterns patterns;
  ASSERT_TRUE(patterns.find(2, n, gap));
  NormalModel model(2, n, patterns);
  model.read([&](std::int64_t i, std::int64_t j) { return x[2 * i + j]; });
  model.set_parameters([](std::int64_t) { return 0.; }, [](std::int64_t a, std::int64_t b) { return double(a == b); });
  // The draws start at the likeliest parameters, which are also the centre that the drawn means
  // are compared with.
  model.maximise(200, 1e-9);
  const double likeliest = model.mean(0), variance = model.covariance(0, 0);
  double none[2] = {}, nothing[4] = {};
  const Prior prior{none, nothing, 0, 2};
  // The model gets its random numbers through this function. Returning false reports a failure,
  // which the end of the test makes use of.
  const auto normals = [&](double* r, std::int64_t count) {
    for (std::int64_t k = 0; k < count; ++k) r[k] = normal(random);
    return true;
  };
  double sum = 0, squares = 0;
  for (int k = 0; k < draws; ++k) {
    // The two steps depend on each other: values are drawn for the current parameters, then
    // parameters for the completed data. Repeating them in turn lets the uncertainty of both enter
    // the drawn means.
    ASSERT_EQ(model.draw_values(normals), SSOk);
    ASSERT_EQ(model.draw_parameters(prior, normals), SSOk);
    const double off = model.mean(0) - likeliest;
    sum += off;
    squares += off * off;
  }
  for (int i = 0; i < n; ++i) {
    if (!gap(i, 0)) {
      // Drawing may change the gaps only. Observed values must still read the same after 4000
      // rounds, up to rounding.
      EXPECT_NEAR(model.value(i, 0), x[2 * i], 1e-12 * x[2 * i]);
    }
  }
  // A tenth of the values is missing, of which the other variable tells a part.
  const double spread = std::sqrt(squares / draws), expected = std::sqrt(variance / n);
  EXPECT_NEAR(sum / draws, 0, 0.1 * expected);
  EXPECT_GT(spread, expected);
  EXPECT_LT(spread, 1.15 * expected);
  const auto failing = [](double*, std::int64_t) { return false; };
  // Each of the two steps has its own status for a generator that fails.
  EXPECT_EQ(model.draw_values(failing), SSErrorMvNoise);
  EXPECT_EQ(model.draw_parameters(prior, failing), SSErrorMvNormals);
}

template <class T>
class Imputation : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Imputation, Precisions);

template <class T>
constexpr auto impute = test::entry<T>(_kaddSSMissingValues, _kadsSSMissingValues);

template <class T>
T gap() {
  // The sign is what marks a gap. A NaN without it counts as a value, as Refuses shows with one of
  // each kind.
  return -std::numeric_limits<T>::quiet_NaN();
}

// Two variables around 1000, of which the second has gaps in a quarter of the observations.
template <class T>
std::vector<T> gappy(int n) {
  std::mt19937 random(4);
  std::normal_distribution<double> normal;
  std::vector<T> x(2 * n);
  for (int i = 0; i < n; ++i) {
    const double first = normal(random);
    x[2 * i] = T(1000 + first);
    // The variance of the second variable is 0.64 + 0.36 = 1 and its correlation with the first
    // 0.8, so 0.36 is left when the first is known. Gaps are at observations 1, 5, 9 and so on.
    x[2 * i + 1] = i % 4 == 1 ? gap<T>() : T(1000 + 0.8 * first + 0.6 * normal(random));
  }
  return x;
}

TYPED_TEST(Imputation, FillsGapsWithTheRightUncertainty) {
  using T = TypeParam;
  // A record holds one draw of the parameters: two means, then the variance of the first variable,
  // the covariance and the variance of the second.
  const int n = 400, gaps = n / 4, imputations = 40, draws = 5, record = 5;
  std::vector<std::vector<T>> values_of;
  for (const int storage : {SSColumns, SSRows}) {
    std::vector<T> x = gappy<T>(n);
    if (storage == SSRows) {
      std::vector<T> turned(2 * n);
      // Element i belongs to observation i / 2 and variable i % 2. With n = 400, element 3 goes to
      // place 401.
      for (int i = 0; i < 2 * n; ++i) turned[i % 2 * n + i / 2] = x[i];
      x = turned;
    }
    const std::vector<T> before = x;
    // The task is given the addresses of these integers, so they have to live as long as it does.
    int p = 2, count = n, code = storage, five = 5, values_size = gaps * imputations;
    int estimates_size = imputations * draws * record;
    // The places mean rounds of the search, draws per imputation, accuracy, imputations and number
    // of gaps. A 0 for rounds or accuracy chooses the default.
    std::vector<T> parameters = {0, draws, 0, imputations, gaps}, values(values_size), estimates(estimates_size);
    SSTask* task;
    // The task is made by hand here because the call writes the imputed values into x, and
    // test::Task keeps its copy to itself.
    test::new_task<T>(&task, &p, &count, &code, x.data(), nullptr, nullptr, 0);
    for (const auto& [which, integer] :
         {std::pair{SSParMvParamCount, &five}, {SSParMvCountC, &values_size}, {SSParMvCountD, &estimates_size}}) {
      __kadiSSEditTask(task, which, integer);
    }
    test::edit_task<T>(task, SSParMvParams, parameters.data());
    test::edit_task<T>(task, SSParMvArrayC, values.data());
    test::edit_task<T>(task, SSParMvArrayD, estimates.data());
    ASSERT_EQ(impute<T>(task, 0, SSMethodMissing), SSOk);

    for (int i = 0; i < 2 * n; ++i) {
      // A NaN differs from itself, so this is true for the observed values only, and those must
      // come back unchanged.
      if (before[i] == before[i]) {
        ASSERT_EQ(x[i], before[i]);
      } else {
        ASSERT_NEAR(x[i], 1000, 6);
      }
    }
    // x holds the last imputation.
    const T* const last = &values[gaps * (imputations - 1)];
    // Gap k is in observation 4 * k + 1 and in the second variable, whose place depends on the
    // storage.
    for (int k = 0; k < gaps; ++k) ASSERT_EQ(last[k], x[storage == SSRows ? n + 4 * k + 1 : 2 * (4 * k + 1) + 1]);
    // A draw leaves the regression's spread between imputations.
    double spread = 0;
    for (int k = 0; k < gaps; ++k) {
      double sum = 0, squares = 0;
      for (int m = 0; m < imputations; ++m) sum += values[m * gaps + k] - 1000.;
      for (int m = 0; m < imputations; ++m) squares += std::pow(values[m * gaps + k] - 1000. - sum / imputations, 2);
      // Adds up each gap's variance over the 40 imputations, divided by the number of gaps, which
      // makes spread the average variance.
      spread += squares / (imputations - 1) / gaps;
    }
    // Sums of the complete pairs give what is left of the second variable beside the first.
    double pairs = 0, a = 0, b = 0, aa = 0, ab = 0, bb = 0;
    for (int i = 0; i < n; ++i) {
      if (i % 4 == 1) continue;
      const double u = before[storage == SSRows ? i : 2 * i] - 1000.;
      const double v = before[storage == SSRows ? n + i : 2 * i + 1] - 1000.;
      pairs += 1, a += u, b += v, aa += u * u, ab += u * v, bb += v * v;
    }
    // Subtracting the products of the sums turns raw sums into sums about the means. Working with
    // values less 1000 keeps digits that this step would otherwise cost.
    aa -= a * a / pairs, ab -= a * b / pairs, bb -= b * b / pairs;
    // bb - ab * ab / aa is what the regression leaves of the second variable. The division by
    // pairs - 2 allows for the slope and the intercept, both estimated from the same pairs.
    EXPECT_NEAR(std::sqrt(spread / ((bb - ab * ab / aa) / (pairs - 2))), 1, 0.04);
    double sum = 0, squares = 0;
    const int all = imputations * draws;
    for (int k = 0; k < all; ++k) sum += estimates[k * record] - 1000.;
    for (int k = 0; k < all; ++k) squares += std::pow(estimates[k * record] - 1000. - sum / all, 2);
    // For 400 observations with variance 1 the expected spread is 1 / 20 = 0.05.
    EXPECT_NEAR(std::sqrt(squares / all), 1 / std::sqrt(n), 0.012);         // the uncertainty of the first mean
    EXPECT_NEAR(estimates[2], 1, 0.3);                                      // its variance
    // The first call has filled x, so the 100 gaps that the parameters announce are no longer
    // there.
    EXPECT_EQ(impute<T>(task, 0, SSMethodMissing), SSErrorMvMissingCount);  // nothing is missing any more
    values_of.push_back(values);
    __kadSSDeleteTask(&task);
  }
  EXPECT_EQ(values_of[0], values_of[1]);  // the same draws every time
}

// The values drawn for all gaps, one imputation after the other.
template <class T>
std::vector<T> impute_all(int p, const std::vector<T>& x, int rounds = 0, T accuracy = 0) {
  const int imputations = 3, gaps = int(std::count_if(x.begin(), x.end(), [](T value) { return std::isnan(value); }));
  test::Task<T> task(p, x);
  task.set_integers(SSParMvParamCount, {5});
  task.set_integers(SSParMvCountC, {imputations * gaps});
  // The list has just as many values as the array. A longer one could move the buffer and leave
  // the task with the old address.
  task.array(SSParMvParams, 5) = {T(rounds), 1, accuracy, T(imputations), T(gaps)};
  const std::vector<T>& values = task.array(SSParMvArrayC, imputations * gaps);
  EXPECT_EQ(impute<T>(task.get(), 0, SSMethodMissing), SSOk);
  return values;
}

// Four of five values are missing. The last two variables are a constant and a single value, which their gaps get.
TYPED_TEST(Imputation, UnitsDontMatter) {
  using T = TypeParam;
  constexpr bool wide = sizeof(T) == 8;
  constexpr int p = 5, n = 300;
  std::mt19937 random(5);
  std::normal_distribution<double> normal;
  std::vector<T> plain(p * n);
  for (int i = 0; i < n; ++i) {
    const double common = normal(random);
    for (int j = 0; j < p; ++j) {
      // The last variable is present in observation 7 alone, the others in about one observation
      // of five.
      const bool there = j == 4 ? i == 7 : random() % 5 == 0;
      // The first three variables share a part as large as their own noise, so any two have a
      // correlation of 1/2.
      plain[i * p + j] = !there ? gap<T>() : T(j < 3 ? common + normal(random) : 1);
    }
  }
  const std::vector<T> expected = impute_all(p, plain);
  // float cannot hold 1e-200, so its smallest unit is 1e-30.
  for (const auto& [least, largest] : {std::pair{1e-6, 1e-6}, {1e-12, 1e9}, {wide ? 1e-200 : 1e-30, 1e30}}) {
    const double unit[p] = {least, 1, largest, largest, least}, offset[p] = {0, 5, -3, 0, 0};
    std::vector<T> x(p * n);
    for (int k = 0; k < p * n; ++k) {
      // Gaps are copied and not computed with, so that the mark of a gap is kept as it is.
      x[k] = std::isnan(plain[k]) ? plain[k] : T((plain[k] + offset[k % p]) * unit[k % p]);
    }
    const std::vector<T> values = impute_all(p, x);
    // g counts the returned values, while k walks over the observations, once for each imputation,
    // and stops at the gaps. Hence k % p is the variable that a value belongs to.
    for (std::size_t g = 0, k = 0; g < values.size(); ++g, ++k) {
      while (!std::isnan(plain[k % plain.size()])) ++k;
      const int j = int(k % p);
      if (j < 3) {
        // Taking unit and offset back out must give the value drawn in plain units, which requires
        // the same random numbers and the same course of the search.
        ASSERT_NEAR(values[g] / unit[j] - offset[j], expected[g], wide ? 1e-9 : 1e-4) << least << ' ' << k;
      } else {
        ASSERT_EQ(values[g], T(unit[j])) << k;
      }
    }
  }
}

// Of 20 independent variables, none becomes a function of the others, though hardly an observation is complete.
TYPED_TEST(Imputation, KeepsVariablesApart) {
  using T = TypeParam;
  // A record has 20 means and 210 elements of the symmetric covariance, 230 numbers together.
  constexpr int p = 20, n = 200, imputations = 5, record = p * (p + 3) / 2;
  std::mt19937 random(6);
  std::normal_distribution<double> normal;
  std::vector<T> x(p * n);
  int gaps = 0;
  for (T& value : x) {
    value = T(normal(random));
    // An observation is complete with a chance of 0.7^20, less than one in a thousand.
    if (random() % 10 < 3) value = gap<T>(), ++gaps;
  }
  test::Task<T> task(p, x);
  task.set_integers(SSParMvParamCount, {5});
  // The parameters below ask for 0 draws, which here stands for the default of 30 for each
  // imputation. Values are not requested at all: the estimates alone are enough of a result.
  task.set_integers(SSParMvCountD, {imputations * 30 * record});
  task.array(SSParMvParams, 5) = {0, 0, 0, imputations, T(gaps)};
  const std::vector<T>& estimates = task.array(SSParMvArrayD, imputations * 30 * record);
  ASSERT_EQ(impute<T>(task.get(), 0, SSMethodMissing), SSOk);
  std::vector<double> covariance(p * p);
  // Starts at the last record and skips its means. The covariance follows as an upper triangle,
  // row by row.
  const T* next = &*estimates.end() - record + p;
  for (int a = 0; a < p; ++a) {
    for (int b = a; b < p; ++b) covariance[a + b * p] = covariance[b + a * p] = double(*next++);
  }
  // The variance has to be saved now, since the inversion overwrites the matrix.
  const double variance = covariance[0];
  ASSERT_EQ(__kaddInvCov(p, covariance.data()), SSOk);
  // The reciprocal of a diagonal element of the inverse is the variance left when all other
  // variables are known. Divided by the whole variance it would be near 0 if variable 0 had become
  // a function of the others.
  EXPECT_GT(1 / (covariance[0] * variance), 0.5);  // the part that the others don't explain
}

// What fills the gaps of a series scatters around the other one as its own values do, and a copy is filled up exactly.
TYPED_TEST(Imputation, FollowsSeriesThatNearlyAgree) {
  using T = TypeParam;
  constexpr int n = 200, gaps = n / 5;
  // This is the standard deviation of the difference between the two series; at 0 the second one
  // is an exact copy.
  for (const double apart : {1e-2, 1e-3, 0.}) {
    std::mt19937 random(7);
    std::normal_distribution<double> normal;
    std::vector<T> x(2 * n);
    for (int i = 0; i < n; ++i) {
      x[2 * i] = T(normal(random));
      x[2 * i + 1] = i % 5 == 0 ? gap<T>() : T(x[2 * i] + apart * normal(random));
    }
    test::Task<T> task(2, x);
    task.set_integers(SSParMvParamCount, {5});
    task.set_integers(SSParMvCountC, {gaps});
    task.array(SSParMvParams, 5) = {0, 0, 0, 1, gaps};
    const std::vector<T>& drawn = task.array(SSParMvArrayC, gaps);
    ASSERT_EQ(impute<T>(task.get(), 0, SSMethodMissing), SSOk);
    double squares = 0;
    // Gap k is in observation 5 * k, whose first variable is at 10 * k.
    for (int k = 0; k < gaps; ++k) squares += std::pow(double(drawn[k]) - double(x[10 * k]), 2);
    // A spread taken from 40 values is uncertain by about a ninth, so a third is some three
    // standard deviations. The 1e-5 is all that the exact copy is allowed.
    EXPECT_NEAR(std::sqrt(squares / gaps), apart, apart / 3 + 1e-5);
  }
}

// So few observations seem to determine each variable, but the draws know better: most hidden values lie among them.
TYPED_TEST(Imputation, DoubtsWhatFewObservationsSay) {
  using T = TypeParam;
  // If the hidden value and its 19 draws came from the same distribution, it would be the smallest
  // or largest of the 20 with a chance of 2 / 20. That is where the 90 % below comes from.
  constexpr int p = 10, n = 50, imputations = 19;
  std::mt19937 random(8);
  std::normal_distribution<double> normal;
  std::vector<T> x(p * n), hidden;
  for (int i = 0; i < n; ++i) {
    const double common = normal(random);
    for (int j = 0; j < p; ++j) {
      T& value = x[i * p + j] = T(common + 0.3 * normal(random));
      // Keeps the true value for the comparison and puts a gap in its place.
      if (random() % 10 < 3) hidden.push_back(std::exchange(value, gap<T>()));
    }
  }
  const int gaps = int(hidden.size());
  test::Task<T> task(p, x);
  task.set_integers(SSParMvParamCount, {5});
  task.set_integers(SSParMvCountC, {imputations * gaps});
  task.array(SSParMvParams, 5) = {0, 0, 0, imputations, T(gaps)};
  const std::vector<T>& drawn = task.array(SSParMvArrayC, imputations * gaps);
  ASSERT_EQ(impute<T>(task.get(), 0, SSMethodMissing), SSOk);
  int among = 0;
  for (int k = 0; k < gaps; ++k) {
    int below = 0;
    for (int m = 0; m < imputations; ++m) below += drawn[m * gaps + k] < hidden[k];
    // A value lies among its draws if at least one of them is below it and at least one is not.
    among += below > 0 && below < imputations;
  }
  EXPECT_GT(among, 0.8 * gaps);  // 90 % if the parameters were known
}

// The search ends after so many rounds, or when nothing changes by the accuracy any more.
TYPED_TEST(Imputation, SearchesAsLongAsAskedFor) {
  using T = TypeParam;
  const std::vector<T> x = gappy<T>(40), one_round = impute_all<T>(2, x, 1), by_default = impute_all<T>(2, x);
  // No change reaches 1000, so the search stops after its first round although 50 are allowed.
  EXPECT_EQ(impute_all<T>(2, x, 50, 1000), one_round);
  // Naming 50 rounds and an accuracy of 0.001 gives the same values as leaving both at 0.
  EXPECT_EQ(impute_all<T>(2, x, 50, T(0.001)), by_default);
  EXPECT_NE(impute_all<T>(2, x, 50, T(0.1)), by_default);
  // Two rounds do not reach the default's result, so the limit on the rounds really takes effect.
  EXPECT_NE(impute_all<T>(2, x, 2), by_default);
}

// A prior worth far more observations than there are decides, also where all values are alike; so does the start when
// there is one round only.
TYPED_TEST(Imputation, PriorAndStart) {
  using T = TypeParam;
  const int n = 40;
  for (const bool alike : {false, true}) {
    std::vector<T> x = gappy<T>(n);
    for (int i = 0; i < n; ++i) {
      if (alike && i % 4 != 1) x[2 * i + 1] = 1000;
    }
    test::Task<T> task(2, x);
    // Copies into the array that the task already knows instead of replacing it, so the address
    // stays the same.
    const auto set = [&](SSParameter which, const std::vector<T>& values) {
      std::copy(values.begin(), values.end(), task.array(which, int(values.size())).begin());
    };
    set(SSParMvParams, {1, 1, T(0.001), 1, n / 4});
    task.set_integers(SSParMvParamCount, {5});
    set(SSParMvArrayA, {1000, 1000, 1, T(0.8), 1});  // from the default one, values would scatter by hundreds
    set(SSParMvArrayB, {990, 1010, T(1e6), T(1e6), T(4e6), T(1e6), T(9e6)});
    task.set_integers(SSParMvCountB, {7});
    // One draw of one imputation gives a single record: two means and three elements of the
    // covariance.
    task.set_integers(SSParMvCountD, {5});
    task.set_integers(SSParMvCountC, {n / 4});
    const std::vector<T>&estimate = task.array(SSParMvArrayD, 5), &values = task.array(SSParMvArrayC, n / 4);
    ASSERT_EQ(impute<T>(task.get(), 0, SSMethodMissing), SSOk);
    // The gaps are filled from the start's means of 1000, and the prior's 1010 for the second
    // variable must not show in them yet.
    for (const T value : values) EXPECT_NEAR(value, 1000, 5);
    // The prior's means, and its scale over its degrees of freedom.
    const double expected[] = {990, 1010, 4, 1, 9};
    for (int k = 0; k < 5; ++k) EXPECT_NEAR(estimate[k], expected[k], 0.05) << k;
  }
}

TYPED_TEST(Imputation, Refuses) {
  using T = TypeParam;
  // Of the two NaNs only the first has the sign of a gap, so the right count is 1.
  test::Task<T> task(1, {1, 3, gap<T>(), std::numeric_limits<T>::quiet_NaN()});
  const auto status = [&](int method = SSMethodMissing) { return impute<T>(task.get(), 0, method); };
  EXPECT_EQ(status(), SSErrorMvParams);
  std::vector<T>& parameters = task.array(SSParMvParams, 5);
  EXPECT_EQ(status(), SSErrorMvParamCount);
  task.set_integers(SSParMvParamCount, {4});
  // Four parameters are too few; the test goes on with five.
  EXPECT_EQ(status(), SSErrorMvParamValue);
  task.set_integers(SSParMvParamCount, {5});
  EXPECT_EQ(status(), SSErrorMvNoResults);
  task.set_integers(SSParMvCountC, {3});
  EXPECT_EQ(status(), SSErrorMvArrayC);
  task.array(SSParMvArrayC, 3);
  // The parameters are still all 0, yet the method is what gets reported, so it is checked before
  // them.
  EXPECT_EQ(status(1), SSErrorMethod);
  parameters[4] = 2;  // the constant NAN has no sign: it is a value
  EXPECT_EQ(status(), SSErrorMvMissingCount);
  parameters[4] = 1;
  EXPECT_EQ(status(), SSErrorMvImputations);
  parameters[3] = 2;
  // Two imputations of one gap make two values, which does not fit the announced size of 3.
  EXPECT_EQ(status(), SSErrorMvValuesSize);

  // The second variable is 5 in all four observations and has no gaps. In UnitsDontMatter a
  // constant with gaps is accepted, but this one ends in an error.
  test::Task<T> constant(2, {1, 5, 3, 5, gap<T>(), 5, 2, 5});
  constant.set_integers(SSParMvParamCount, {5});
  constant.set_integers(SSParMvCountC, {1});
  constant.array(SSParMvParams, 5) = {0, 0, 0, 1, 1};
  constant.array(SSParMvArrayC, 1);
  EXPECT_EQ(impute<T>(constant.get(), 0, SSMethodMissing), SSErrorMvScale);
}

TYPED_TEST(Imputation, WithoutMemory) {
  using T = TypeParam;
  const int n = 40;
  test::Task<T> task(2, gappy<T>(n));
  task.set_integers(SSParMvParamCount, {5});
  task.set_integers(SSParMvCountC, {n / 4});
  task.array(SSParMvParams, 5) = {1, 1, T(0.001), 1, n / 4};
  task.array(SSParMvArrayC, n / 4);
  test::expect_status_without_memory(SSErrorMemory, [&] {
    // A successful run fills the gaps, after which the announced 10 would be wrong. Each call
    // therefore starts from fresh data.
    task.set(gappy<T>(n));
    return impute<T>(task.get(), 0, SSMethodMissing);
  });
}

}  // namespace
