// The normal model of observations with gaps.
#include "vs/ss/missing/normal_model.hpp"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace {

using qor::vs::ss::NormalModel;
using qor::vs::ss::Parameters;
using qor::vs::ss::Patterns;
using qor::vs::ss::Prior;

TEST(Missing, SweepingGivesRegressions) {
  std::vector<double> a = {-1, 2, 2, 4};
  const Parameters one(a.data(), 1);
  one.sweep(1, false);
  EXPECT_EQ(a, (std::vector<double>{-2, 0.5, 0.5, -0.25}));
  one.sweep(1, true);
  EXPECT_EQ(a, (std::vector<double>{-1, 2, 2, 4}));
  // Means 1 and 5, variances 4 and 9, covariance 2: slope 1/2, intercept 4.5, remaining variance 8.
  std::vector<double> b = {-1, 1, 5, 1, 4, 2, 5, 2, 9};
  const Parameters two(b.data(), 2);
  two.sweep_to([](std::int64_t j) { return j == 0; });
  EXPECT_EQ(two(0, 2), 4.5);
  EXPECT_EQ(two(1, 2), 0.5);
  EXPECT_EQ(two(2, 2), 8);
  two.sweep_to([](std::int64_t) { return false; });
  EXPECT_EQ(b, (std::vector<double>{-1, 1, 5, 1, 4, 2, 5, 2, 9}));
}

TEST(Missing, PatternsInTheOrderOfAppearance) {
  const int p = 70, n = 500;
  const auto gap = [&](std::int64_t i, std::int64_t j) { return j == 69 ? i % 3 == 1 : j == 2 && i % 2 == 1; };
  Patterns patterns;
  ASSERT_TRUE(patterns.find(p, n, gap));
  EXPECT_EQ(patterns.count, 4);
  for (std::int64_t k = 0, next = 0; k < patterns.count; ++k) {
    std::int64_t before = -1, size = 0;
    patterns.for_observations(k, [&](std::int64_t i) {
      if (before < 0) {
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
  const double x[] = {1, 3, 0};
  Patterns patterns;
  ASSERT_TRUE(patterns.find(1, 3, [](std::int64_t i, std::int64_t) { return i == 2; }));
  NormalModel model(1, 3, patterns);
  ASSERT_TRUE(model);
  model.read([&](std::int64_t i, std::int64_t) { return x[i]; });
  model.set_parameters([](std::int64_t) { return 0.; }, [](std::int64_t, std::int64_t) { return 1.; });
  EXPECT_EQ(model.maximise(50, 0.001), 9);
  EXPECT_NEAR(model.mean(0), 2, 0.001);
  EXPECT_NEAR(model.covariance(0, 0), 1, 0.001);
}

// When only the second variable has gaps, its likeliest parameters follow from its regression on the first.
TEST(Missing, MaximisationAtAnyScale) {
  for (const auto& [scale, shift] : {std::pair{1., 0.}, {1e-3, 5.}, {1e6, -3.}, {1., 1e8}}) {
    const int n = 400, complete = 250;
    std::mt19937 random(1);
    std::normal_distribution<double> normal;
    std::vector<double> x(2 * n);
    for (int i = 0; i < n; ++i) {
      x[2 * i] = shift + scale * normal(random);
      x[2 * i + 1] = 2 * (x[2 * i] - shift) + scale * normal(random);
    }
    Patterns patterns;
    ASSERT_TRUE(patterns.find(2, n, [&](std::int64_t i, std::int64_t j) { return j == 1 && i >= complete; }));
    NormalModel model(2, n, patterns);
    model.read([&](std::int64_t i, std::int64_t j) { return x[2 * i + j]; });
    model.set_parameters([](std::int64_t) { return 0.; },
                         [](std::int64_t a, std::int64_t b) { return double(a == b); });
    model.maximise(2000, 1e-12);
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
    moments(n, all, all_v0, unused[0], unused[1]);
    const double slope = c / v0, near = 1e-6;
    EXPECT_NEAR((model.mean(0) - shift - all[0]) / scale, 0, near) << scale;
    EXPECT_NEAR((model.mean(1) - (m[1] + slope * (all[0] - m[0]))) / scale, 0, near) << scale;
    EXPECT_NEAR(model.covariance(0, 0) / all_v0, 1, near) << scale;
    EXPECT_NEAR(model.covariance(0, 1) / (slope * all_v0), 1, near) << scale;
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
  const auto gap = [&](std::int64_t i, std::int64_t j) { return j == 1 ? i % 4 == 0 : i % 10 == 1; };
  Patterns patterns;
  ASSERT_TRUE(patterns.find(2, n, gap));
  NormalModel model(2, n, patterns);
  model.read([&](std::int64_t i, std::int64_t j) { return x[2 * i + j]; });
  model.set_parameters([](std::int64_t) { return 0.; }, [](std::int64_t a, std::int64_t b) { return double(a == b); });
  model.maximise(200, 1e-9);
  const double likeliest = model.mean(0), variance = model.covariance(0, 0);
  double none[2] = {}, nothing[4] = {};
  const Prior prior{none, nothing, 0, 2};
  const auto normals = [&](double* r, std::int64_t count) {
    for (std::int64_t k = 0; k < count; ++k) r[k] = normal(random);
    return true;
  };
  double sum = 0, squares = 0;
  for (int k = 0; k < draws; ++k) {
    ASSERT_EQ(model.draw_values(normals), NormalModel::drawn);
    ASSERT_EQ(model.draw_parameters(prior, normals), NormalModel::drawn);
    const double off = model.mean(0) - likeliest;
    sum += off;
    squares += off * off;
  }
  for (int i = 0; i < n; ++i) {
    if (!gap(i, 0)) {
      EXPECT_NEAR(model.value(i, 0), x[2 * i], 1e-12 * x[2 * i]);
    }
  }
  // A tenth of the values is missing, of which the other variable tells a part.
  const double spread = std::sqrt(squares / draws), expected = std::sqrt(variance / n);
  EXPECT_NEAR(sum / draws, 0, 0.1 * expected);
  EXPECT_GT(spread, expected);
  EXPECT_LT(spread, 1.15 * expected);
  const auto failing = [](double*, std::int64_t) { return false; };
  EXPECT_EQ(model.draw_values(failing), NormalModel::no_noise);
  EXPECT_EQ(model.draw_parameters(prior, failing), NormalModel::no_normals);
}

}  // namespace
