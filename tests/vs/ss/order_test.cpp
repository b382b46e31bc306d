// Quantiles, sorted observations, extremes and absolute deviations.
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>

#include "fixture.hpp"
#include "support/missing_memory.hpp"

namespace {

// Holds no state: the class only gives the typed tests a name, and each of them is compiled and
// run once for double and once for float.
template <class T>
class Order : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Order, Precisions);

// Each of these constants pairs the double routine with its float counterpart, in that order, so a
// typed test can call it as Quantiles<T> without branching on the type.
template <class T>
constexpr auto Quantiles = test::entry<T>(_kaddSSQuantiles, _kadsSSQuantiles);
template <class T>
constexpr auto Sort = test::entry<T>(_kaddSSSort, _kadsSSSort);
template <class T>
constexpr auto StreamQuantiles = test::entry<T>(_kaddSSStreamQuantiles, _kadsSSStreamQuantiles);
template <class T>
constexpr auto Minmax = test::entry<T>(_kaddSSMinmax, _kadsSSMinmax);
template <class T>
constexpr auto MAD = test::entry<T>(_kaddSSMAD, _kadsSSMAD);
template <class T>
constexpr auto WMedian = test::entry<T>(_kaddSSWMedian, _kadsSSWMedian);

template <class T>
constexpr T infinity = std::numeric_limits<T>::infinity();
template <class T>
constexpr T nan = std::numeric_limits<T>::quiet_NaN();

// Three variables: normal values, whole numbers with many ties, and ever larger ones.
template <class T>
std::vector<T> mixed(int n) {
  // Seeded with n, so the same n gives the same data on each call and a failure can be repeated.
  std::mt19937 random(n);
  std::normal_distribution<double> normal(100, 3);
  std::vector<T> x(3 * n);
  for (int i = 0; i < n; ++i) {
    x[3 * i] = T(normal(random));
    // The cast to int comes before the subtraction because the generator's result is unsigned, and
    // 0 - 3 would wrap. The values run from -3 to 3.
    x[3 * i + 1] = T(int(random() % 7) - 3);
    // Squared in T rather than in int, which would overflow from i = 46341 on, while n goes up to
    // 100001.
    x[3 * i + 2] = T(i) * T(i);
  }
  return x;
}
// Picks variable j out of observations that lie one after another with p values each, and sorts a
// copy. The comparison is the plain less-than, so the picked values must hold no NaN.
template <class T>
std::vector<T> sorted(const std::vector<T>& x, int j, int p = 3) {
  std::vector<T> values;
  for (std::size_t i = j; i < x.size(); i += p) values.push_back(x[i]);
  std::sort(values.begin(), values.end());
  return values;
}
// The reference for quantiles: order q falls on position q * (size - 1) of the sorted values, and
// the fraction of that position interpolates to the next value. For five values and q = 0.1 the
// position is 0.4, which gives values[0] plus 0.4 of the step to values[1]. The list must not be
// empty, since size() - 1 would wrap. Results are compared with it for equality, so rewriting the
// formula may change the last bit.
template <class T>
T between_ranks(const std::vector<T>& values, T q) {
  const T at = q * T(values.size() - 1);
  // For q = 1 the position is the last index and has no successor, so the upper neighbour is
  // clamped to the last value.
  const T low = values[std::size_t(at)], high = values[std::min(std::size_t(at) + 1, values.size() - 1)];
  return (high - low) * (at - std::trunc(at)) + low;
}

TYPED_TEST(Order, QuantilesAndOrderStatistics) {
  using T = TypeParam;
  // The first four orders ascend, while the tenth, 0.3, is out of order. The runs below take
  // either the first four or all ten.
  const std::vector<T> many = {0, T(0.01), T(0.1), T(0.25), T(0.5), T(0.75), T(0.9), T(0.99), 1, T(0.3)};
  for (const int n : {1, 2, 5, 79, 150, 1001, 1024, 20000, 100001}) {
    const std::vector<T> x = mixed<T>(n);
    for (const int storage : {SSColumns, SSRows}) {
      for (const std::size_t m : {std::size_t(4), many.size()}) {
        test::Task<T> task(3, x, storage);
        task.set_integers(SSParQuantileOrderCount, {int(m)});
        std::copy_n(many.begin(), m, task.array(SSParQuantileOrders, int(m)).begin());
        // A reference to the task's own buffer, so it shows what later calls write.
        const std::vector<T>& quantiles = task.array(SSParQuantiles, int(3 * m));
        ASSERT_EQ(Quantiles<T>(task.get(), SSEstQuantiles, 1, &test::threaded), SSOk);
        for (int j = 0; j < 3; ++j) {
          const std::vector<T> values = sorted(x, j);
          for (std::size_t k = 0; k < m; ++k) {
            ASSERT_EQ(quantiles[j * m + k], between_ranks(values, many[k])) << n << " of " << j << ", " << many[k];
          }
        }
        // Results are packed, and the same beside order statistics.
        const std::vector<T> all = quantiles;
        // The copy above is needed because the next call writes to the same buffer. With the
        // middle variable left out, the last one moves up to the second block of m quantiles.
        task.set_integers(SSParVarSelection, {1, 0, 1});
        // Exclusive-or with both codes turns one storage into the other, so the order statistics
        // are written in the layout that the observations don't have.
        task.set_integers(SSParOrderStatsStorage, {storage ^ SSRows ^ SSColumns});
        const std::vector<T>& stats = task.array(SSParOrderStats, 3 * n, T(-9));
        ASSERT_EQ(Quantiles<T>(task.get(), SSEstQuantiles | SSEstOrderStats, 1, &test::serial), SSOk);
        for (std::size_t k = 0; k < m; ++k) ASSERT_EQ(quantiles[m + k], all[2 * m + k]);
        for (int i = 0; i < 3; ++i) {
          // Blocks 0 and 1 hold variables 0 and 2. The third block belongs to no selected variable
          // and must still hold the -9 it was filled with.
          const std::vector<T> values = i < 2 ? sorted(x, 2 * i) : std::vector<T>(n, T(-9));
          for (int k = 0; k < n; ++k) ASSERT_EQ(stats[storage == SSColumns ? i * n + k : k * 3 + i], values[k]);
        }
      }
    }
  }
}

TYPED_TEST(Order, QuantilesNextToInfinities) {
  using T = TypeParam;
  // Sorted, these are -inf, 1, 2, inf, inf, and the orders fall exactly on positions 0, 2 and 4.
  // The plain formula would multiply an infinite difference by a fraction of zero, or subtract
  // infinity from itself, and give NaN.
  test::Task<T> task(1, {infinity<T>, 2, -infinity<T>, 1, infinity<T>});
  task.set_integers(SSParQuantileOrderCount, {3});
  task.array(SSParQuantileOrders, 3) = {0, T(0.5), 1};
  const std::vector<T>& quantiles = task.array(SSParQuantiles, 3);
  EXPECT_EQ(Quantiles<T>(task.get(), SSEstQuantiles, 1, nullptr), SSOk);
  EXPECT_EQ(quantiles, (std::vector<T>{-infinity<T>, 2, infinity<T>}));
  // Between two values that are too far apart for their difference.
  constexpr T far = std::numeric_limits<T>::max();
  // The larger value is stored first, so the pair has to be put in order. From -max to max the
  // difference overflows to infinity, yet the median halfway between them is 0.
  for (const auto& [low, high, median] : {std::tuple{-infinity<T>, T(1), -infinity<T>}, {-far, far, T(0)}}) {
    test::Task<T> two(1, {high, low}, SSColumns, {2, 1});
    two.set_integers(SSParQuantileOrderCount, {1});
    two.array(SSParQuantileOrders, 1) = {T(0.5)};
    const std::vector<T>& result = two.array(SSParQuantiles, 1);
    EXPECT_EQ(Quantiles<T>(two.get(), SSEstQuantiles, 1, nullptr), SSOk);
    EXPECT_EQ(result[0], median);
    EXPECT_EQ(WMedian<T>(two.get(), 0, 0, nullptr), SSOk);
    // WMedian writes to the same quantiles buffer. The expectation is a sum of two products, as
    // high - low would overflow: for -max and max it is -max / 2. With -inf as the lower value it
    // stays -inf.
    EXPECT_EQ(result[0], low * T(0.75) + high * T(0.25));
  }
}

// Supplies one missing piece after another and expects the next error each time, which pins the
// order of the checks as well as the codes.
TYPED_TEST(Order, QuantilesRefuse) {
  using T = TypeParam;
  test::Task<T> task(1, {1, 2, 3});
  const auto status = [&](std::uint64_t estimates, int method = 1) {
    return Quantiles<T>(task.get(), estimates, method, &test::serial);
  };
  EXPECT_EQ(Quantiles<T>(nullptr, 0, 1, nullptr), SSErrorTask);
  // Method 0 is wrong too, but the missing result array is reported first.
  EXPECT_EQ(status(SSEstQuantiles, 0), SSErrorQuantiles);
  const std::vector<T>& quantiles = task.array(SSParQuantiles, 1, T(-9));
  EXPECT_EQ(status(SSEstQuantiles), SSErrorQuantileOrders);
  std::vector<T>& orders = task.array(SSParQuantileOrders, 1);
  EXPECT_EQ(status(SSEstQuantiles), SSErrorQuantileOrderCount);
  task.set_integers(SSParQuantileOrderCount, {1});
  // NaN is neither below 0 nor above 1, so a check that only looks for values outside the range
  // would let it pass.
  for (const T order : {T(-0.1), T(1.1), nan<T>}) {
    orders[0] = order;
    EXPECT_EQ(status(SSEstQuantiles), SSErrorQuantileOrderCount);
  }
  orders[0] = 1;
  EXPECT_EQ(status(SSEstQuantiles | SSEstOrderStats), SSErrorOrderStats);
  // Naming a parameter is enough to give the task an array for it, so the next refusal is about
  // the storage.
  task[SSParOrderStats];
  EXPECT_EQ(status(SSEstOrderStats), SSErrorOrderStatsStorage);
  task.set_integers(SSParOrderStatsStorage, {0x40000});
  EXPECT_EQ(status(SSEstOrderStats), SSErrorStorageCode);
  EXPECT_EQ(status(SSEstQuantiles, 0), SSErrorMethod);
  // None of the refused calls has touched the result, which still holds its fill value.
  EXPECT_EQ(quantiles[0], -9);
  EXPECT_EQ(status(SSEstQuantiles), SSOk);
  EXPECT_EQ(quantiles[0], 3);
}

// The expected order is that of sign and magnitude, which a plain less-than can't give: negative
// NaN, -inf, the numbers with -0 before +0, inf, positive NaN. The input buffer also serves as the
// output.
TYPED_TEST(Order, SortsByBitsAndInPlace) {
  using T = TypeParam;
  std::vector<T> x = {
      3, nan<T>, T(0), -1, T(-0.), -infinity<T>, -nan<T>, infinity<T>, std::numeric_limits<T>::denorm_min()};
  while (x.size() < 300) x.push_back(T(x.size()));
  // The nine special values of x are followed by 9 to 299. Here seven come first, so the size plus
  // 2 continues with 9, and the two largest keys complete the 300.
  std::vector<T> expected = {-nan<T>, -infinity<T>, -1, T(-0.), 0, std::numeric_limits<T>::denorm_min(), 3};
  while (expected.size() < 298) expected.push_back(T(expected.size() + 2));
  expected.insert(expected.end(), {infinity<T>, nan<T>});
  int p = 1, n = 300, storage = SSRows, other = SSColumns, selection = 1;
  SSTask* task;
  // Built by hand rather than through test::Task, because the observations and the sorted result
  // must share one address.
  test::new_task<T>(&task, &p, &n, &storage, x.data(), nullptr, nullptr, 0);
  const auto status = [&](int method = SSMethodSort) { return Sort<T>(task, 0, method, &test::serial); };
  EXPECT_EQ(status(), SSErrorSortedObs);
  test::edit_task<T>(task, SSParSortedObs, x.data());
  EXPECT_EQ(status(), SSErrorSortedObsStorage);
  // In place, the result must have the same storage as the observations, so the other code is
  // refused although it is valid elsewhere.
  __kadiSSEditTask(task, SSParSortedObsStorage, &other);
  EXPECT_EQ(status(), SSErrorSortedObsStorage);
  __kadiSSEditTask(task, SSParSortedObsStorage, &storage);
  EXPECT_EQ(status(1), SSErrorMethod);
  EXPECT_EQ(status(), SSOk);
  for (int i = 0; i < n; ++i) {
    // Equality can't tell -0 from +0 and fails for NaN, so the sign is compared first and two NaNs
    // then count as a match.
    EXPECT_EQ(std::signbit(x[i]), std::signbit(expected[i])) << i;
    EXPECT_TRUE(x[i] == expected[i] || (x[i] != x[i] && expected[i] != expected[i])) << i;
  }
  // The selection names the only variable there is, and sorting in place is refused all the same.
  __kadiSSEditTask(task, SSParVarSelection, &selection);
  EXPECT_EQ(status(), SSErrorSortInPlace);
  __kadSSDeleteTask(&task);
}

// Most values agree in all but their last bits, since a few lie far off.
TYPED_TEST(Order, SortsNeighboursBesideFarValues) {
  using T = TypeParam;
  for (const int n : {100, 1000, 5000, 1600000}) {
    std::vector<T> x(n);
    // 7919 is prime and divides none of these n, so i * 7919 % n takes each value from 0 to n - 1
    // once; for n = 100, i = 1 gives 19. The product is a long because it passes the range of int
    // at the largest n. All values stay below 2, where neighbours are one epsilon apart, so no two
    // of them coincide.
    for (int i = 0; i < n; ++i) x[i] = 1 + T(i * 7919L % n) * std::numeric_limits<T>::epsilon();
    // With both extremes present, largest minus smallest is infinite in T, so the range of the
    // values tells nothing about where most of them lie.
    x[n / 3] = std::numeric_limits<T>::max();
    x[n / 2] = std::numeric_limits<T>::lowest();
    test::Task<T> task(1, x);
    task.set_integers(SSParSortedObsStorage, {SSRows});
    const std::vector<T>& result = task.array(SSParSortedObs, n);
    ASSERT_EQ(Sort<T>(task.get(), 0, SSMethodSort, nullptr), SSOk);
    EXPECT_EQ(result, sorted(x, 0, 1)) << n;
  }
}

// Gives the routine 50 observations and then the other 67, and compares with extremes taken over
// all 117. The result arrays are input as well: they start at plus and minus infinity and carry
// the first call's extremes into the second.
TYPED_TEST(Order, ExtremesGoOnFromTheResults) {
  using T = TypeParam;
  for (const int p : {1, 3, 40}) {
    for (const int storage : {SSColumns, SSRows}) {
      std::mt19937 random(p);
      std::vector<T> x(p * 117), least(p, infinity<T>), largest(p, -infinity<T>);
      for (std::size_t i = 0; i < x.size(); ++i) {
        x[i] = T(int(random() % 20001) - 10000);
        // The first observation is NaN in each variable. Both comparisons below are false for it,
        // so the reference skips it, and the routine must do so too.
        if (i / p == 0) x[i] = nan<T>;
        if (x[i] < least[i % p]) least[i % p] = x[i];
        if (x[i] > largest[i % p]) largest[i % p] = x[i];
      }
      const auto half = x.begin() + p * 50;
      test::Task<T> task(p, {x.begin(), half}, storage);
      std::vector<T>&low = task.array(SSParMinimum, p, infinity<T>), &high = task.array(SSParMaximum, p, -infinity<T>);
      EXPECT_EQ(Minmax<T>(task.get(), SSEstMinimum | SSEstMaximum, 1, nullptr), SSOk);
      const std::vector<T> rest(half, x.end());
      int n = 67;
      task.set(rest);
      // The rest is longer than the first portion, so the count has to be changed along with the
      // observations.
      __kadiSSEditTask(task.get(), SSParObsCount, &n);
      EXPECT_EQ(Minmax<T>(task.get(), SSEstMinimum | SSEstMaximum, 2, nullptr), SSOk);
      EXPECT_EQ(low, least);
      EXPECT_EQ(high, largest);
      // Only the selected variables, and only what is asked for.
      std::fill(low.begin(), low.end(), infinity<T>);
      // The maximum isn't asked for below, so these zeros must survive.
      std::fill(high.begin(), high.end(), 0);
      std::vector<int> selection(p, 1);
      selection[0] = 0;
      task.set_integers(SSParVarSelection, selection);
      EXPECT_EQ(Minmax<T>(task.get(), SSEstMinimum, 1, nullptr), SSOk);
      EXPECT_EQ(low[0], infinity<T>);
      // Reads as low[p - 1] < infinity compared with p > 1. With one variable, the only one is
      // deselected and its minimum stays infinite; with more, the last one is selected and gets a
      // finite value.
      EXPECT_EQ(low[p - 1]<infinity<T>, p> 1);
      EXPECT_EQ(high, std::vector<T>(p, 0));
      EXPECT_EQ(Minmax<T>(task.get(), SSEstMinimum, 0x100, nullptr), SSErrorMethod);
    }
  }
  // The first zero, though others are equal to it.
  for (const int n : {40, 400}) {
    std::vector<T> zeros(n, 0);
    std::fill_n(zeros.begin(), 5, T(2));
    // The five leading twos put -0 at index 5, ahead of all the other zeros. Since -0 equals 0,
    // only the sign bit shows which of them was kept.
    zeros[5] = T(-0.);
    test::Task<T> task(1, zeros);
    const std::vector<T>& least = task.array(SSParMinimum, 1, infinity<T>);
    EXPECT_EQ(Minmax<T>(task.get(), SSEstMinimum, 1, nullptr), SSOk);
    EXPECT_TRUE(least[0] == 0 && std::signbit(least[0])) << n;
  }
}

TYPED_TEST(Order, AbsoluteDeviations) {
  using T = TypeParam;
  // The second variable is ten times the first, so its expected deviations from its own centre are
  // too. The weights 1, 1, 2, 4 count for the mean deviation but not for the median one.
  const std::vector<T> x = {1, 10, 2, 20, 4, 40, 9, 90};  // medians 3 and 30, means 4 and 40
  for (const int storage : {SSColumns, SSRows}) {
    test::Task<T> task(2, x, storage, {1, 1, 2, 4});
    const std::uint64_t both = SSEstMedianAbsDev | SSEstMeanAbsDev;
    const auto status = [&](std::uint64_t estimates, int method) {
      return MAD<T>(task.get(), estimates, method, &test::threaded);
    };
    EXPECT_EQ(status(both, 1), SSErrorMedianAbsDev);
    const std::vector<T>& median = task[SSParMedianAbsDev];
    // The call fails for want of the second result, but the first has been computed by then. The
    // distances from 3 are 2, 1, 1 and 6, whose median is 1.5.
    EXPECT_EQ(status(both, 1), SSErrorMeanAbsDev);
    EXPECT_EQ(median, (std::vector<T>{T(1.5), 15}));
    const std::vector<T>& mean = task[SSParMeanAbsDev];
    EXPECT_EQ(status(both, 0x100), SSErrorMeans);
    // Method 0x100 takes the centres from this array instead of computing them. Around 0 the
    // weighted mean is (1 + 2 + 8 + 36) / 8 = 47 / 8; around 10 it is (0 + 10 + 60 + 320) / 8 =
    // 48.75.
    task.array(SSParMeans, 2) = {0, 10};
    EXPECT_EQ(status(both, 0x100), SSErrorMethod);  // for the median; the mean is there
    EXPECT_EQ(mean, (std::vector<T>{T(47. / 8), T(51.25 - 2.5 + 0.)}));
    EXPECT_EQ(status(SSEstMeanAbsDev, 1), SSOk);
    // Method 1 measures from the weighted mean, 5.875, not from the plain mean 4 or the centres
    // supplied above. The result is 25 / 8 = 3.125.
    const double centre = 47. / 8;
    EXPECT_NEAR(mean[0], ((centre - 1) + (centre - 2) + 2 * (centre - 4) + 4 * (9 - centre)) / 8, 1e-6);
  }
  // The NaN has weight 0 and must be left out altogether, since 0 times NaN is still NaN. The mean
  // of 1 and 3 is 2, and both lie 1 from it.
  test::Task<T> task(1, {nan<T>, 1, 3}, SSColumns, {0, 1, 1});
  const std::vector<T>& mean = task[SSParMeanAbsDev];
  EXPECT_EQ(MAD<T>(task.get(), SSEstMeanAbsDev, 1, nullptr), SSOk);
  EXPECT_EQ(mean[0], 1);
}

TYPED_TEST(Order, WeightedMedians) {
  using T = TypeParam;
  // Covers ties, zero weights, zeros of either sign, and weights such as 0.1 whose running sums
  // are rounded: ten of them must still put the median halfway between 5 and 6.
  const struct {
    std::vector<T> x, weights;
    double median;
  } cases[] = {{{4, 1, 3, 2}, {1, 1, 1, 1}, 2.5},
               {{3, 1, 2}, {1, 1, 1}, 2},
               {{10, 20}, {1, 3}, 10 + 10. / 3},
               {{30, 10, 20}, {1, 1, 2}, 20},
               {{1, 2, 3, 4}, {1, 0, 0, 1}, 2.5},
               {{5, 3, 1, 4, 2, 6, 7, 8, 9, 10}, std::vector<T>(10, T(0.1)), 5.5},
               {{5, 3, 1, 4, 2, 6, 7}, std::vector<T>(7, T(1. / 7)), 4},
               {{1, 2, 2, 5}, {1, 1, 3, 1}, 2},
               {{1, 2, 2, 5}, {1, 3, 1, 1}, 2},
               {{0, T(-0.), -1}, {1, 2, 2}, 0},
               {{T(-0.), 0, -1}, {1, 2, 2}, 0}};
  // The units of weights and values don't matter, though products of them leave the range of T.
  constexpr int most = std::numeric_limits<T>::max_exponent - 5;
  for (const auto& c : cases) {
    for (const auto& [value_exponent, weight_exponent] : {std::pair{0, 0}, {most, most - 3}, {-most, -most + 30}}) {
      std::vector<T> x = c.x, weights = c.weights;
      for (T& value : x) value = std::ldexp(value, value_exponent);
      for (T& weight : weights) weight = std::ldexp(weight, weight_exponent);
      test::Task<T> task(1, x, SSColumns, weights);
      task.array(SSParQuantileOrders, 1) = {T(0.5)};
      const std::vector<T>& median = task[SSParQuantiles];
      EXPECT_EQ(WMedian<T>(task.get(), 0, 0, nullptr), SSOk);
      // Scaling by a power of two is exact here, so it can be undone before comparing. The
      // tolerance is relative, and a median of 0 must therefore be met exactly, with either sign.
      EXPECT_NEAR(std::ldexp(median[0], -value_exponent), c.median, c.median * std::numeric_limits<T>::epsilon())
          << &c - cases << ' ' << value_exponent;
    }
  }
  test::Task<T> task(1, {1, 2}, SSColumns, {1, 1});
  task[SSParQuantiles];
  for (const T wrong : {T(-0.5), T(1.5), nan<T>}) {
    task[SSParQuantileOrders] = {wrong};
    EXPECT_EQ(WMedian<T>(task.get(), 0, 0, nullptr), SSErrorQuantileOrderCount);
  }
  test::Task<T> unweighted(1, {1, 2});
  EXPECT_EQ(WMedian<T>(unweighted.get(), 0, 0, nullptr), SSErrorWeights);
}

TYPED_TEST(Order, StreamQuantiles) {
  using T = TypeParam;
  constexpr int n = 30000;
  const std::vector<T> x = mixed<T>(n);
  for (const T epsilon : {T(0.001), T(0.01), T(0.1), T(0.45), T(0.8), T(1)}) {
    std::vector<T> first;
    // The whole at once, 17 portions of which the last has 1568 observations, and 75 equal ones.
    for (const int portion : {n, 1777, 400}) {
      test::Task<T> task(3, x, SSColumns);
      task.set_integers(SSParVarSelection, {1, 0, 1});
      task.set_integers(SSParStreamParamCount, {1});
      task.array(SSParStreamParams, 1) = {epsilon};
      task.set_integers(SSParStreamQuantileOrderCount, {4});
      const std::vector<T> orders = {0, T(0.1), T(0.5), 1};
      task.array(SSParStreamQuantileOrders, 4) = orders;
      const std::vector<T>& quantiles = task.array(SSParStreamQuantiles, 12);
      for (int at = 0; at < n; at += portion) {
        int count = std::min(portion, n - at);
        // Observations are stored one after another with three values each, so a portion begins at
        // three times its first index.
        test::edit_task<T>(task.get(), SSParObservations, &x[3 * at]);
        __kadiSSEditTask(task.get(), SSParObsCount, &count);
        ASSERT_EQ(StreamQuantiles<T>(task.get(), 0, SSMethodStreamAdd, &test::threaded), SSOk);
      }
      // The answering method also takes in whatever observations the task holds. A count of zero
      // keeps the last portion from being counted twice.
      int none = 0;
      __kadiSSEditTask(task.get(), SSParObsCount, &none);
      ASSERT_EQ(StreamQuantiles<T>(task.get(), 0, SSMethodStreamAnswer, nullptr), SSOk);
      if (first.empty()) first = quantiles;
      EXPECT_EQ(quantiles, first) << portion;  // however the data are cut
      for (int i = 0; i < 2; ++i) {
        const std::vector<T> values = sorted(x, 2 * i);
        for (int k = 0; k < 4; ++k) {
          // Checks the rank instead of the value, because epsilon bounds how far the rank may be
          // off as a share of n. For the large epsilons the test asks for 0.43, which is tighter
          // than they promise.
          const auto rank = std::lower_bound(values.begin(), values.end(), quantiles[4 * i + k]) - values.begin();
          EXPECT_NEAR(double(rank) / n, orders[k], std::min<double>(epsilon, 0.43)) << epsilon << ' ' << i;
        }
      }
      // What has been gathered belongs to variables 0 and 2, so a changed selection is refused
      // until the buffers are freed. Freeing twice is allowed, and a task without any observations
      // still answers with SSOk.
      task.set_integers(SSParVarSelection, {1, 1, 1});
      EXPECT_EQ(StreamQuantiles<T>(task.get(), 0, SSMethodStreamAnswer, nullptr), SSErrorVarSelection);
      __kadSQuantilesFreeBuffers(task.get());
      __kadSQuantilesFreeBuffers(task.get());
      EXPECT_EQ(StreamQuantiles<T>(task.get(), 0, SSMethodStreamAnswer, nullptr), SSOk);
    }
  }
}

// A portion that is added again after its first call found no memory counts once.
TYPED_TEST(Order, StreamQuantilesWithoutMemory) {
  using T = TypeParam;
  constexpr int n = 1000;
  std::vector<T> x(2 * n);
  std::iota(x.begin(), x.end(), T(1));
  test::Task<T> task(1, {x.begin(), x.begin() + n});
  task.set_integers(SSParStreamQuantileOrderCount, {1});
  task.set_integers(SSParStreamParamCount, {1});
  task.array(SSParStreamQuantileOrders, 1) = {T(0.5)};
  task.array(SSParStreamParams, 1) = {T(0.05)};
  const std::vector<T>& median = task[SSParStreamQuantiles];
  test::expect_status_without_memory(SSErrorMemory, [&] {
    int first = SSOk;
    for (const int begin : {0, n}) {
      test::edit_task<T>(task.get(), SSParObservations, &x[begin]);
      // Adds the portion and answers in one call.
      const auto add = [&] { return StreamQuantiles<T>(task.get(), 0, SSMethodStreamAnswer, nullptr); };
      if (const int status = add()) {
        first = status;
        EXPECT_EQ(add(), SSOk);
      }
    }
    // The values 1 to 2000 have their median near 1000, and 100 is allowed. Had the first half
    // been counted twice, the median would be near 750; with the second half twice, near 1250.
    EXPECT_NEAR(median[0], n, 0.05 * 2 * n);
    // The next run of this function must start from nothing, or it would go on from these
    // observations.
    __kadSQuantilesFreeBuffers(task.get());
    return first;
  });
}

TYPED_TEST(Order, StreamQuantilesOfFewValuesAndRefusals) {
  using T = TypeParam;
  test::Task<T> task(1, {10, 3, 1, 7, 5, 4, 6, 8, 9, 2});
  const auto status = [&](int method = SSMethodStreamAnswer) {
    return StreamQuantiles<T>(task.get(), 0, method, &test::serial);
  };
  EXPECT_EQ(status(), SSErrorStreamQuantiles);
  const std::vector<T>& median = task[SSParStreamQuantiles];
  EXPECT_EQ(status(), SSErrorStreamQuantileOrders);
  std::vector<T>& order = task[SSParStreamQuantileOrders];
  EXPECT_EQ(status(), SSErrorStreamQuantileOrderCount);
  task.set_integers(SSParStreamQuantileOrderCount, {1});
  EXPECT_EQ(status(), SSErrorNoStreamParamCount);
  // The method has a single parameter, epsilon, so a count of two is refused.
  task.set_integers(SSParStreamParamCount, {2});
  EXPECT_EQ(status(), SSErrorStreamParamCount);
  task.set_integers(SSParStreamParamCount, {1});
  for (const T wrong : {T(-0.5), T(1.5), nan<T>}) {
    order[0] = wrong;
    EXPECT_EQ(status(), SSErrorStreamQuantileOrderCount);
  }
  order[0] = T(0.5);
  EXPECT_EQ(status(), SSErrorStreamParams);
  std::vector<T>& epsilon = task[SSParStreamParams];
  EXPECT_EQ(status(0x1), SSErrorMethod);
  for (const T wrong : {T(0), T(-1), T(1.5), nan<T>}) {
    epsilon[0] = wrong;
    EXPECT_EQ(status(), SSErrorStreamEpsilon);
  }
  epsilon[0] = T(0.01);
  EXPECT_EQ(status(), SSOk);
  // The answer is one of the observations, the fifth of ten, and not 5.5 halfway between the
  // middle two.
  EXPECT_EQ(median[0], 5);
  // 0.7 of ten values must give the seventh in both precisions, although the product with the
  // rounded order need not be exactly 7. The count of zero below keeps the ten values from being
  // added again.
  order[0] = T(0.7);  // in float a little less
  int none = 0;
  __kadiSSEditTask(task.get(), SSParObsCount, &none);
  EXPECT_EQ(status(), SSOk);
  EXPECT_EQ(median[0], 7);

  // The third chunk's blocks have 4 log2(8) values: 12 in float, but 11 in double, where the logarithm is rounded down.
  // So the last 11 values are a summary there, without the largest two.
  std::vector<T> x(35);
  std::iota(x.begin(), x.end(), T(1));
  test::Task<T> blocks(1, x);
  blocks.set_integers(SSParStreamQuantileOrderCount, {1});
  blocks.set_integers(SSParStreamParamCount, {1});
  blocks.array(SSParStreamQuantileOrders, 1) = {1};
  blocks.array(SSParStreamParams, 1) = {T(0.25)};
  const std::vector<T>& largest = blocks[SSParStreamQuantiles];
  EXPECT_EQ(StreamQuantiles<T>(blocks.get(), 0, SSMethodStreamAnswer, nullptr), SSOk);
  // The last eleven values are 25 to 35, and without the largest two of them 33 remains.
  EXPECT_EQ(largest[0], sizeof(T) == 8 ? 33 : 35);
  // With the least epsilon all values are kept.
  __kadSQuantilesFreeBuffers(blocks.get());
  // The buffers are freed first, so that the same 35 values are gathered afresh under the new
  // epsilon.
  blocks[SSParStreamParams] = {std::numeric_limits<T>::min()};
  EXPECT_EQ(StreamQuantiles<T>(blocks.get(), 0, SSMethodStreamAnswer, nullptr), SSOk);
  EXPECT_EQ(largest[0], 35);
}

}  // namespace
