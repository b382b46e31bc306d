// The functions that distributions and summary statistics share.
#include <gtest/gtest.h>
#include <qor/random.h>
#include <qor/summary_statistics.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "vm/tables/real.hpp"

namespace {

// infinity is an expected result in the tests and also the direction in which ulps steps to the
// next double.
constexpr double infinity = std::numeric_limits<double>::infinity(),
                 not_a_number = std::numeric_limits<double>::quiet_NaN();

// The distance in units of the last place of the exact value.
double ulps(double result, const Real& exact) {
  // The exact value rounded to double fixes the size of the unit, so an error is measured on the
  // scale of the wanted result, not of the one received.
  const double nearest = exact.to<double>();
  // An infinite nearest value would make the spacing below infinity minus infinity, a NaN, so
  // agreement is settled here first.
  if (result == nearest && (result == 0 || std::isinf(result))) return 0;
  // The gap to the next larger double: 2^-52 for nearest = 1. With an exact value of 1, a result
  // of 1 + 2^-52 is then off by one unit.
  const Real unit = std::nextafter(std::abs(nearest), infinity) - std::abs(nearest);
  // The difference is formed in Real, as fractions of a unit would vanish in double. A correctly
  // rounded result is off by at most about 0.5.
  return abs((Real(result) - exact) / unit).to<double>();
}

}  // namespace

TEST(Scalar, Floor) {
  // Each row holds an argument and its floor. Halves still exist just above 2^51, while from 2^52
  // on every double is an integer and must come back unchanged.
  const double rows[][2] = {{-0.0, -0.0},
                            {-1e-300, -1},
                            {0.3, 0},
                            {-2.5, -3},
                            {7, 7},
                            {0x1p51 + 0.5, 0x1p51},
                            {0x1p52 + 1, 0x1p52 + 1},
                            {-infinity, -infinity}};
  for (const auto& [x, floor] : rows) {
    EXPECT_EQ(__kaddFloor(x), floor);
    // EXPECT_EQ takes -0.0 and 0.0 for equal, so the sign needs a check of its own.
    EXPECT_EQ(std::signbit(__kaddFloor(x)), std::signbit(floor)) << x;
  }
  EXPECT_EQ(__kaddSqrt(2), std::sqrt(2.0));
}

TEST(Scalar, Logarithm) {
  std::mt19937_64 random(1);
  double worst = 0;
  for (int i = 0; i < 50000; ++i) {
    // Two of three arguments spread over the exponents from -1000 to 999. Every third one lies
    // within 1/32 of 1, where the logarithm is close to 0 and a small absolute error is already
    // many units.
    const double x = i % 3 ? std::ldexp(1 + double(random()) * 0x1p-64, int(random() % 2000) - 1000)
                           : 1 + (double(random()) * 0x1p-64 - 0.5) / 16;
    worst = std::max(worst, ulps(__kaddLn(x), log(Real(x))));
  }
  EXPECT_LT(worst, 0.54);
  EXPECT_EQ(__kaddLn(1), 0);
  EXPECT_FALSE(std::signbit(__kaddLn(1)));
  // Zero gives the finite logarithm of the smallest subnormal number, not -infinity.
  EXPECT_EQ(__kaddLn(0), -744.4400719213812);
  EXPECT_EQ(__kaddLn(0x1p-1074), -744.4400719213812);
  EXPECT_EQ(__kaddLn(infinity), infinity);
  EXPECT_TRUE(std::isnan(__kaddLn(-1)));
  EXPECT_EQ(__kadsLn(1), 0.0f);
  EXPECT_EQ(__kadsLn(3), float(std::log(3.0)));
}

TEST(Sorts, LikeTheStandardLibrary) {
  std::mt19937 random(2);
  for (int n : {0, 1, 2, 3, 7, 8, 9, 100, 5000}) {
    for (int kinds : {3, 1000000}) {  // many equal numbers, and few
      std::vector<double> a(n);
      for (double& x : a) x = double(random() % kinds);
      // The numbers are integers below 10^6, which float holds exactly, so the sorted doubles
      // serve as the wanted result for both precisions.
      std::vector<float> f(a.begin(), a.end());
      // strided keeps its numbers at every third place. The -1 between them shows whether the sort
      // with a step writes to its neighbours.
      std::vector<double> sorted = a, strided(3 * n, -1), selected = a;
      std::sort(sorted.begin(), sorted.end());
      for (int i = 0; i < n; ++i) strided[3 * i] = a[i];
      EXPECT_EQ(__kaddQSort(n, a.data()), 0);
      EXPECT_EQ(a, sorted);
      __kadsQSort(n, f.data());
      EXPECT_TRUE(std::equal(f.begin(), f.end(), sorted.begin()));
      __kaddQSortStep(n, strided.data(), 3);
      for (int i = 0; i < n; ++i) EXPECT_TRUE(strided[3 * i] == sorted[i] && strided[3 * i + 1] == -1);
      // Each selection works on the order that the one before has left, as selected is never
      // refilled. For n = 100 the step is 15, so k takes 7 values from 0 to 90.
      for (int k = 0; k < n; k += n / 7 + 1) EXPECT_EQ(__kaddQSortSelect(n, selected.data(), k), sorted[k]);
    }
  }
  // In order already, in reverse, and with NaNs.
  std::vector<double> ramp(100000);
  for (std::size_t i = 0; i < ramp.size(); ++i) ramp[i] = -double(i);
  __kaddQSort(100000, ramp.data());
  EXPECT_TRUE(std::is_sorted(ramp.begin(), ramp.end()));
  __kaddQSort(100000, ramp.data());
  for (std::size_t i = 0; i < ramp.size(); i += 1 + random() % 9) ramp[i] = not_a_number;
  // NaNs have no place in an order, so the test asks only that none is lost or added.
  const auto nans = [&] { return std::count_if(ramp.begin(), ramp.end(), [](double x) { return std::isnan(x); }); };
  const auto before = nans();
  __kaddQSort(100000, ramp.data());
  __kaddQSortSelect(100000, ramp.data(), 500);
  EXPECT_EQ(nans(), before);
}

TEST(LogGamma, IsRoundedOnce) {
  std::mt19937_64 random(3);
  // The last range is only a few doubles wide and surrounds a zero of the function, where nothing
  // but a small relative error passes.
  for (auto [from, to] : {std::pair(0., 3.), std::pair(0., 600.), std::pair(-20., 0.), std::pair(-600., -15.),
                          std::pair(1e3, 1e300), std::pair(-2.4570247382208007, -2.4570247382208)}) {
    double worst = 0;
    for (int i = 0; i < 2000; ++i) {
      const double x = from + (to - from) * (double(random()) * 0x1p-64);
      worst = std::max(worst, ulps(__kaddLGamma(x), lgamma(Real(x))));
    }
    EXPECT_LT(worst, 0.51) << from;
  }
  // The poles at 0 and the negative integers, both infinities, and the first argument whose result
  // overflows. The double just below that one must still give a finite result.
  for (double x : {0., -0., -1., -2., -1e10, infinity, -infinity, 2.5599833278516387e+305}) {
    EXPECT_EQ(__kaddLGamma(x), infinity) << x;
  }
  EXPECT_LT(__kaddLGamma(std::nextafter(2.5599833278516387e+305, 0)), infinity);
  EXPECT_TRUE(std::isnan(__kaddLGamma(not_a_number)));
  EXPECT_EQ(__kaddLGamma(1), 0);
  EXPECT_EQ(__kaddLGamma(2), 0);
}

TEST(ChiSquare, HasItsKnownValues) {
  // With 2 degrees of freedom the distribution is 1 - exp(-x / 2), and with 1 it is erf(sqrt(x /
  // 2)). The density is compared as a ratio, since at x = 700 it is so small that an absolute
  // tolerance would accept 0.
  for (double x : {0.01, 0.5, 2., 7., 40., 700.}) {
    EXPECT_NEAR(__kaddChi2CDF(2, x), -std::expm1(-x / 2), 4e-15) << x;
    EXPECT_NEAR(__kaddChi2CDF(1, x), std::erf(std::sqrt(x / 2)), 4e-15) << x;
    EXPECT_NEAR(__kaddChi2PDF(2, x) / (std::exp(-x / 2) / 2), 1, 1e-13) << x;
  }
  // Published quantiles.
  const double rows[][3] = {{1, 0.95, 3.841458820694124},
                            {10, 0.95, 18.307038053275146},
                            {10, 0.01, 2.5582121601872063},
                            {5, 0.999, 20.515005652432873},
                            {100, 0.5, 99.33412923598846}};
  for (const auto& [k, p, x] : rows) {
    EXPECT_NEAR(__kaddChi2ICDF(k, p) / x, 1, 1e-12) << k;
    EXPECT_NEAR(__kaddChi2CDF(k, x), p, 1e-13) << k;
  }
  for (double k : {0.5, 3., 77., 1e4, 1e7}) {
    for (double p : {0.001, 0.3, 0.9, 1 - 1e-9}) {
      // The tolerance grows with k, from about 1e-12 for small k to about 1e-7 for k = 1e7.
      EXPECT_NEAR(__kaddChi2CDF(k, __kaddChi2ICDF(k, p)), p, 1e-12 + 1e-14 * k) << k << " " << p;
    }
  }
}

TEST(ChiSquare, EndsForAnyArguments) {
  // All 144 pairs go through the three functions with their results ignored: what counts is that
  // each call returns.
  const double all[] = {not_a_number, -infinity, -1, 0, 1e-300, 0.5, 1, 30, 1e9, 1e17, 1e300, infinity};
  for (double k : all) {
    for (double x : all) {
      __kaddChi2CDF(k, x);
      __kaddChi2PDF(k, x);
      __kaddChi2ICDF(k, x);
    }
  }
  EXPECT_EQ(__kaddChi2CDF(3, infinity), 1);
  EXPECT_EQ(__kaddChi2CDF(3, 0), 0);
  EXPECT_EQ(__kaddChi2CDF(0, 3), 0);
  EXPECT_EQ(__kaddChi2PDF(3, infinity), 0);
  EXPECT_EQ(__kaddChi2PDF(3, -1), 0);
  EXPECT_EQ(__kaddChi2ICDF(3, 1), infinity);
  EXPECT_TRUE(std::isnan(__kaddChi2ICDF(3, 1.5)));
  // Where the series would need too many steps.
  const double k = 4e8;
  // At its mean the distribution exceeds one half by about 1 / (3 sqrt(pi k)), here 9.4e-6. The
  // next line looks two standard deviations of sqrt(2 k) higher, where the normal distribution
  // gives 0.977.
  EXPECT_NEAR(__kaddChi2CDF(k, k), 0.5 + 2 / 3.0 / std::sqrt(4 * M_PI * k), 1e-9);
  EXPECT_NEAR(__kaddChi2CDF(k, k + 2 * std::sqrt(2 * k)), std::erfc(-M_SQRT2) / 2, 1e-4);
}

// Covariance matrices -------------------------------------------------------------------------------------------------

TEST(Covariance, RankIsRepairedWhenItIsNearlyFull) {
  // Eigenvalues a - b and a + b.
  const auto test = [](double a, double b) {
    std::vector<double> m = {a, b, b, a};
    const int status = __kaddTestCovRank(2, m.data());
    EXPECT_EQ(m[1], b);
    return std::pair(status, m[0]);
  };
  EXPECT_EQ(test(3, 1), std::pair(0, 3.0));
  // The eigenvalues are 0 and 2, so the diagonal is raised, from 1 to 1.02. A matrix with a
  // clearly negative eigenvalue, such as -5 in the last row, is refused and left as it was.
  EXPECT_EQ(test(1, 1), std::pair(0, 1.02));
  EXPECT_EQ(test(0, 0).first, SSErrorNotDefinite);
  EXPECT_EQ(test(-1.5, 3.5), std::pair(int(SSErrorNotDefinite), -1.5));
  // The float form wants more distance from 0.
  float f[] = {1, 1 - 5e-7f, 1 - 5e-7f, 1};
  EXPECT_EQ(__kadsTestCovRank(2, f), SSOk);
  EXPECT_GT(f[0], 1.01f);

  // For order 1, a positive number stays, either zero becomes a tiny positive number, and a
  // negative one is an error.
  double one[] = {2, 0, -0.0, -1};
  for (int i = 0; i < 3; ++i) EXPECT_EQ(__kaddTestCovRank(1, &one[i]), SSOk);
  EXPECT_EQ(one[0], 2);
  EXPECT_EQ(one[1], 4.94e-321);
  EXPECT_EQ(one[2], 4.94e-321);
  EXPECT_EQ(__kaddTestCovRank(1, &one[3]), SSErrorNotDefinite);
  EXPECT_EQ(__kaddTestCovRank(0, one), SSErrorDimension);
}

TEST(Covariance, InverseOfAnyOrder) {
  std::mt19937 random(4);
  for (int p = 1; p <= 7; ++p) {
    std::vector<double> factor(p * p), m(p * p), inverse;
    for (double& x : factor) x = double(random()) * 0x1p-32;
    for (int i = 0; i < p; ++i) {
      for (int j = 0; j < p; ++j) {
        for (int k = 0; k < p; ++k) m[i + j * p] += factor[i + k * p] * factor[j + k * p];
      }
      // A product of a matrix with its transpose has no negative eigenvalue. Adding 1 to the
      // diagonal keeps them all at 1 or more, so the inverse exists and is well conditioned.
      m[i + i * p] += 1;
    }
    inverse = m;
    std::vector<float> single(m.begin(), m.end());
    ASSERT_EQ(__kaddInvCov(p, inverse.data()), SSOk);
    ASSERT_EQ(__kadsInvCov(p, single.data()), SSOk);
    for (int i = 0; i < p; ++i) {
      for (int j = 0; j < p; ++j) {
        double sum = 0;
        // The inverse stands on and below the diagonal, while the elements above it still hold the
        // input. Taking the larger index as the row reads the symmetric element from the filled
        // half.
        for (int k = 0; k < p; ++k) sum += m[i + k * p] * inverse[std::max(k, j) + std::min(k, j) * p];
        EXPECT_NEAR(sum, i == j, 1e-13) << p;
        if (i < j) {
          EXPECT_EQ(inverse[i + j * p], m[i + j * p]);
        } else {
          EXPECT_NEAR(single[i + j * p], inverse[i + j * p], 1e-5);
        }
      }
    }
    // All ones have rank 1, which is singular from order 2 on. Order 1 needs a 0 instead.
    std::vector<double> singular(p * p, p == 1 ? 0 : 1);
    EXPECT_EQ(__kaddInvCov(p, singular.data()), SSErrorCovFactor) << p;
  }
  // Determinants beyond the range.
  for (int p = 2; p <= 3; ++p) {
    std::vector<double> large(p * p);
    // These matrices are positive definite, but their determinants, 1e400 and 1e600, overflow, and
    // that counts as a failed factorization.
    for (int i = 0; i < p; ++i) large[i * (p + 1)] = 1e200;
    EXPECT_EQ(__kaddInvCov(p, large.data()), SSErrorCovFactor) << p;
  }
}
