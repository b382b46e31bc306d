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

}  // namespace
