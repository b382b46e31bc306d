// The Basic computation beside loops that follow its formulas one observation at a time.
#include <gtest/gtest.h>

#include <cerrno>
#include <cmath>
#include <functional>
#include <limits>
#include <random>

#include "vs/ss/fixture.hpp"

namespace {

using test::Task;

constexpr SSParameter moments[] = {SSParMeans,          SSParRawMoment2,     SSParRawMoment3,    SSParRawMoment4,
                                   SSParCentralMoment2, SSParCentralMoment3, SSParCentralMoment4};
constexpr SSParameter sums[] = {SSParSums,        SSParRawSum2,     SSParRawSum3,    SSParRawSum4,
                                SSParCentralSum2, SSParCentralSum3, SSParCentralSum4};
constexpr std::uint64_t all_moments = 0x7F, all_sums = 0xFE000000;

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
  std::vector<T> w(n);
  for (int i = 0; i < n; ++i) w[i] = i < 3 || i % 7 == 5 ? T(0) : T(0.3) * T(1 + i % 4);
  return w;
}

// The moments of some observations, by the formulas of the methods.
template <class T>
struct Reference {
  int p;
  T w = 0, v = 0;
  std::vector<T> mean, raw[5], central[5], products;

  explicit Reference(int p) : p(p), mean(p), products(p * p) {
    for (auto* arrays : {raw, central}) {
      for (int k = 2; k <= 4; ++k) arrays[k].assign(p, 0);
    }
  }

  // The one-pass method; only level 3 keeps all moments, and rounds otherwise.
  void add(const T* x, const T* weight, int level) {
    const T u = weight ? *weight : 1, before = w, total = before + u, r = 1 / total, a = r * before, b = r * u;
    const T c = !weight ? a : level == 3 ? b * before : a * u;
    const T c3 = weight ? (a * (before - u)) * b : ((before - 1) * before) * (r * r);
    const T c4 = weight ? ((((before - u) * before + u * u) * before) * (r * r)) * b
                        : ((before * before + (1 - before)) * a) * (r * r);
    for (int k = 0; k < p; ++k) {
      for (int j = 0; j <= k; ++j) products[j + k * p] += (c * (x[j] - mean[j])) * (x[k] - mean[k]);
    }
    for (int j = 0; j < p; ++j) {
      const T d = x[j] - mean[j], d2 = d * d, old2 = central[2][j], old3 = central[3][j];
      central[4][j] = ((central[4][j] + (d2 * d2) * c4) + (d2 * old2) * ((b * b) * 6)) + (d * old3) * (b * -4);
      central[3][j] = (old3 + (d * d2) * c3) + (d * old2) * (b * -3);
      central[2][j] = old2 + d2 * c;
      T q = weight ? u * x[j] : x[j];
      mean[j] = q * r + mean[j] * a;
      for (int k = 2; k <= 4; ++k) raw[k][j] = (q *= x[j]) * r + raw[k][j] * a;
    }
    w = total;
    v += u * u;
  }

  void add(const std::vector<T>& x, const std::vector<T>& weights, int first, int end, int level) {
    while (!weights.empty() && first < end && weights[first] == 0) ++first;
    for (int i = first; i < end; ++i) add(&x[i * p], weights.empty() ? nullptr : &weights[i], level);
  }

  void merge(const Reference& b) {
    if (b.w == 0) return;
    const T total = w + b.w, r = 1 / total, f = w == 0 ? 0 : w * b.w / total;
    const T g = ((w * w + b.w * b.w) - w * b.w) * (w * b.w) * r;
    for (int k = 0; k < p; ++k) {
      for (int j = 0; j <= k; ++j) {
        products[j + k * p] = f * (mean[j] * (mean[k] - b.mean[k]) + b.mean[j] * (b.mean[k] - mean[k])) +
                              (products[j + k * p] + b.products[j + k * p]);
      }
    }
    for (int j = 0; j < p; ++j) {
      const T d = b.mean[j] - mean[j], d2 = d * d, a2 = central[2][j], b2 = b.central[2][j];
      const T a3 = central[3][j], b3 = b.central[3][j];
      central[4][j] = ((b.central[4][j] + central[4][j]) + (d * (r * 4)) * (w * b3 - b.w * a3)) +
                      (d2 * (r * r)) * (6 * (w * w * b2 + b.w * b.w * a2) + g * d2);
      central[3][j] = (b3 + a3) + d * ((w * b2 - b.w * a2) * (r * 3) + ((d * r) * (d * r)) * ((w * b.w) * (w - b.w)));
      central[2][j] = d2 * ((w * b.w) * r) + (b2 + a2);
      for (int k = 2; k <= 4; ++k) raw[k][j] = (raw[k][j] * w + b.raw[k][j] * b.w) * r;
      mean[j] = (mean[j] * w + b.mean[j] * b.w) * r;
    }
    w = total;
    v += b.v;
  }
};

// The largest difference, relative to the larger of the wanted value and 1e-3 of the largest one.
template <class T>
double difference(const std::vector<T>& got, const std::vector<T>& wanted) {
  double scale = 0, worst = 0;
  for (T value : wanted) scale = std::max(scale, std::abs(double(value)));
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    const double d = std::abs(double(got[i]) - double(wanted[i])) / std::max(std::abs(double(wanted[i])), 1e-3 * scale);
    if (!(d <= worst)) worst = d;
  }
  return worst;
}
#define EXPECT_CLOSE(got, wanted, tolerance) EXPECT_LE(difference(got, wanted), tolerance)

template <class T>
class Basic : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Basic, Precisions);

// Every level, with a matrix or not, for each way to fill registers of variables, to the bit; with four threads the
// shares are merged in order.
TYPED_TEST(Basic, OnePassFollowsItsFormulas) {
  using T = TypeParam;
  const std::uint64_t levels[] = {SSEstMean, SSEstMean | SSEstCentralSum2, SSEstCentralSum2 | SSEstRawMoment2,
                                  all_moments | all_sums};
  for (int p : {1, 2, 3, 4, 5, 7, 9, 17, 26}) {
    for (int n : {1, 63, 65, 2200}) {
      const std::vector<T> x = normal<T>(n * p, 2);
      for (const bool weighted : {false, true}) {
        const std::vector<T> weights = weighted ? some_weights<T>(n) : std::vector<T>();
        for (int variant = 0; variant < 16; ++variant) {
          const int level = variant & 3, storage = variant & 4 ? SSRows : SSColumns;
          const bool matrix = variant & 8;
          SCOPED_TRACE(testing::Message()
                       << "p " << p << " n " << n << " weighted " << weighted << " variant " << variant);
          Task<T> task(p, x, storage, weights);
          for (int k = 0; k < 7; ++k) task[moments[k]], task[sums[k]];
          if (matrix) task.matrix(SSParCrossProduct, SSParCrossProductStorage);
          auto& accumulated = task.array(SSParAccWeights, 2);
          ASSERT_EQ(task.basic(levels[level] | (matrix ? SSEstCrossProduct : 0), SSMethodOnePass, test::threaded),
                    SSOk);

          const int threads = std::max(1, std::min({4, (matrix ? p : 1) * p * n >> 13, n >> 4}));
          Reference<T> all(p);
          for (int t = 0; t < threads; ++t) {
            Reference<T> share(p);
            share.add(x, weights, t * (n / threads), t + 1 < threads ? (t + 1) * (n / threads) : n, level);
            t ? all.merge(share) : void(all = share);
          }
          EXPECT_EQ(accumulated, (std::vector<T>{all.w, all.v}));
          EXPECT_EQ(task[SSParMeans], all.mean);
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
          for (int k = 0; matrix && k < p; ++k) {
            for (int j = 0; j <= k; ++j) {
              ASSERT_EQ(task[SSParCrossProduct][j + k * p], all.products[j + k * p]) << j << ' ' << k;
              ASSERT_EQ(task[SSParCrossProduct][k + j * p], all.products[j + k * p]) << j << ' ' << k;
            }
          }
        }
      }
    }
  }
}

// The same for the methods that sum powers. With a matrix they form averages block by block.
TYPED_TEST(Basic, PowerSumsFollowTheirFormulas) {
  using T = TypeParam;
  const struct {
    std::uint64_t method, estimates;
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
    for (int n : {1, 65, 9000}) {
      const std::vector<T> x = normal<T>(n * p, 2);
      for (const auto& level : levels) {
        for (int variant = 0; variant < 8; ++variant) {
          const bool weighted = variant & 2, matrix = variant & 4;
          SCOPED_TRACE(testing::Message()
                       << "p " << p << " n " << n << " estimates " << level.estimates << " variant " << variant);
          const std::vector<T> weights = weighted ? some_weights<T>(n) : std::vector<T>();
          Task<T> task(p, x, variant & 1 ? SSRows : SSColumns, weights);
          for (int k = 0; k < 7; ++k) task[moments[k]], task[sums[k]];
          if (matrix) task.matrix(SSParCrossProduct, SSParCrossProductStorage);
          auto& accumulated = task.array(SSParAccWeights, 2);
          const std::vector<T> given(p, T(1.75));
          if (level.method == SSMethodUserMean) task[SSParMeans] = given;
          ASSERT_EQ(task.basic(level.estimates | (matrix ? SSEstCrossProduct : 0), level.method), SSOk);

          T w = 0, v = 0;
          std::vector<T> raw[5], central[5];
          for (int k = 0; k < 5; ++k) raw[k].assign(p, 0), central[k].assign(p, 0);
          const auto scale = [&](T factor) {
            for (int k = level.low; w > 0 && k <= level.high; ++k) {
              for (T& sum : raw[k]) sum *= factor;
            }
          };
          const int block = matrix ? std::max<int>(64, 262144 / (p * sizeof(T) * (weighted ? 2 : 1))) : n;
          for (int first = 0; first < n; first += block) {
            const int end = std::min(first + block, n);
            int i = first;
            scale(w);
            while (weighted && i < end && weights[i] == 0) ++i;
            for (; i < end; ++i) {
              const T u = weighted ? weights[i] : 1;
              for (int j = 0; j < p; ++j) {
                const T y = x[i * p + j], d = y - given[j];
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
  const double c2[] = {38, 600}, c3[] = {90, 6000}, c4[] = {34 + 688, 180000};
  for (std::uint64_t method : {SSMethodFast, SSMethodOnePass, SSMethodUserMean}) {
    SCOPED_TRACE(method);
    Task<T> task(2, x);
    for (int k = 0; k < 7; ++k) task[moments[k]], task[sums[k]];
    for (SSParameter result : {SSParKurtosis, SSParSkewness, SSParVariation}) task[result];
    task.matrix(SSParCov, SSParCovStorage);
    task.matrix(SSParCor, SSParCorStorage);
    task.matrix(SSParCrossProduct, SSParCrossProductStorage);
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
    expect(SSParCentralMoment2, c2[0] / 3, c2[1] / 3);
    expect(SSParCentralMoment3, c3[0] / 4, c3[1] / 4);
    expect(SSParCentralMoment4, c4[0] / 4, c4[1] / 4);
    expect(SSParKurtosis, c4[0] / 4 / std::pow(c2[0] / 3, 2) - 3, c4[1] / 4 / std::pow(c2[1] / 3, 2) - 3);
    expect(SSParSkewness, c3[0] / 4 / std::pow(c2[0] / 3, 1.5), c3[1] / 4 / std::pow(c2[1] / 3, 1.5));
    expect(SSParVariation, std::sqrt(c2[0] / 3) / 4, std::sqrt(c2[1] / 3) / 20);
    const T product = 50, correlation = T(50 / std::sqrt(38. * 600));
    EXPECT_CLOSE(task[SSParCrossProduct], (std::vector<T>{38, product, product, 600}), tolerance);
    EXPECT_CLOSE(task[SSParCov], (std::vector<T>{T(38 / 3.), product / 3, product / 3, 200}), tolerance);
    EXPECT_CLOSE(task[SSParCor], (std::vector<T>{T(38 / 3.), correlation, correlation, 200}), tolerance);
  }
}

}  // namespace
