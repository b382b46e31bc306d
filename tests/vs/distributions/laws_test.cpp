// Every distribution against its law, and one sequence of numbers however it is asked for.
#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <optional>

#include "vs/rng/stream.hpp"

using test::Stream;

namespace {

// Size of each sample that is checked against a law. The floor of 20 in expect_cells and the
// tolerances below go with it: a cell is counted by itself from a probability of about 20 / 300000
// = 0.000067 up.
constexpr int count = 300'000;

// Fails when numbers fall into cells otherwise than they should: by chance once in a million.
void expect_cells(const std::string& name, const std::vector<double>& probability, const std::vector<int>& found) {
  double chi2 = 0, rest_expected = count, rest_found = count;
  int cells = 0;
  for (std::size_t k = 0; k < probability.size(); ++k) {
    const double expected = probability[k] * count;
    if (expected < 20) continue;  // counted together below
    chi2 += (found[k] - expected) * (found[k] - expected) / expected;
    rest_expected -= expected;
    rest_found -= found[k];
    ++cells;
  }
  // A remainder that expects 20 or fewer adds no cell. With 100 equal cells of 3000 each it is
  // about zero, and the test has 99 degrees of freedom.
  if (rest_expected > 20) {
    chi2 += (rest_found - rest_expected) * (rest_found - rest_expected) / rest_expected;
    ++cells;
  }
  // One cell would leave no degree of freedom, and so nothing to compare. The assertion returns
  // from this function alone; the calling test goes on.
  ASSERT_GE(cells, 2) << name;
  EXPECT_LT(chi2, __kaddChi2ICDF(cells - 1, 1 - 1e-6)) << name << ", " << cells << " cells";
}

// Continuous ones: numbers turned into uniform ones by their distribution function.
template <class T>
using Draw = std::function<int(StreamState*, int, T*)>;
// T has to be named in each call, since it cannot be deduced from a lambda passed as a
// std::function.
template <class T>
void expect_law(const std::string& name, Draw<T> draw, std::function<double(double)> cdf) {
  constexpr int cells = 100;
  std::vector<T> r(count);
  // The seed is fixed, so a run repeats the same numbers and the same verdict. The temporary
  // stream lives until draw has returned.
  ASSERT_EQ(draw(Stream(BrngMT19937, {42}), count, r.data()), 0);
  std::vector<int> found(cells);
  // A number with cdf 0.537 falls into cell 53. The clamp keeps a cdf of exactly 1, which rounding
  // can give, in cell 99 and not one past the end.
  for (T x : r) ++found[std::clamp(int(cdf(x) * cells), 0, cells - 1)];
  expect_cells(name + (sizeof(T) == 4 ? " float" : " double"), std::vector<double>(cells, 1. / cells), found);
}
// Discrete ones: the logarithm of each number's probability.
void expect_counts(const std::string& name, Draw<int> draw, std::function<double(double)> log_probability) {
  std::vector<int> r(count);
  ASSERT_EQ(draw(Stream(BrngMT19937, {43}), count, r.data()), 0);
  const auto [low, high] = std::minmax_element(r.begin(), r.end());
  // Neighbours share a cell where there are many.
  const int first = *low, width = (*high - first) / 200 + 1, cells = (*high - first) / width + 1;
  std::vector<double> probability(cells);
  std::vector<int> found(cells);
  // Goes through each integer of the range, so time grows with the spread and not with the sample.
  // The 64-bit x can step past the largest int and end the loop.
  for (std::int64_t x = first; x <= *high; ++x)
    probability[(x - first) / width] += std::exp(log_probability(double(x)));
  for (int x : r) ++found[(x - first) / width];
  expect_cells(name, probability, found);
}

// erfc keeps the digits of a small lower tail, which 1 minus the upper tail would lose.
double normal_cdf(double x) { return std::erfc(-x * M_SQRT1_2) / 2; }
// A gamma number of shape alpha, doubled, is chi-square with 2 * alpha degrees of freedom. For
// alpha = 1 this gives 1 - exp(-x).
double gamma_cdf(double alpha, double x) { return x > 0 ? __kaddChi2CDF(2 * alpha, 2 * x) : 0; }
// By the continued fraction.
double beta_cdf(double p, double q, double x) {
  if (x <= 0 || x >= 1) return x >= 1;
  // The fraction converges fast below this bound, so beyond it the mirrored law is used. There 1 -
  // x lies below the mirrored bound (q + 1) / (p + q + 2), so the recursion goes one level deep.
  // For p = 0.5, q = 3 the bound is 1.5 / 5.5 = 0.27.
  if (x > (p + 1) / (p + q + 2)) return 1 - beta_cdf(q, p, 1 - x);
  double f = 1;
  // Evaluated from the innermost of 40 pairs of terms outwards. For p = q = 1 the last pass has
  // even = 0 and odd = -x, so f = 1 - x and the result is x (1 - x) / (1 - x) = x, the uniform
  // law.
  for (int m = 40; m > 0; --m) {
    const double even = m * (q - m) * x / ((p + 2 * m - 1) * (p + 2 * m));
    const int k = m - 1;
    const double odd = -(p + k) * (p + q + k) * x / ((p + 2 * k) * (p + 2 * k + 1));
    f = 1 + odd / (1 + even / f);
  }
  // The factor in front is put together as a logarithm, because the gamma functions of large
  // shapes overflow a double.
  return std::exp(p * std::log(x) + q * std::log1p(-x) + std::lgamma(p + q) - std::lgamma(p) - std::lgamma(q)) /
         (p * f);
}

// Both precisions: the entry and its arguments behind r.
#define LAW(Name, method, cdf, ...)                                                                  \
  expect_law<double>(                                                                                \
      #Name " " #__VA_ARGS__,                                                                        \
      [](StreamState* s, int n, double* r) { return _kaddRng##Name(method, s, n, r, __VA_ARGS__); }, \
      [](double x) -> double { return cdf; });                                                       \
  expect_law<float>(                                                                                 \
      #Name " " #__VA_ARGS__,                                                                        \
      [](StreamState* s, int n, float* r) { return _kadsRng##Name(method, s, n, r, __VA_ARGS__); },  \
      [](double x) -> double { return cdf; })

TEST(Distributions, ContinuousLaws) {
  LAW(Uniform, 0, (x + 1) / 4, -1, 3);
  for (const int method : {0, 1, 2}) {
    const auto cdf = [](double x) { return normal_cdf((x - 1) / 2); };
    expect_law<double>(
        "Gaussian", [=](auto* s, int n, double* r) { return _kaddRngGaussian(method, s, n, r, 1, 2); }, cdf);
    expect_law<float>(
        "Gaussian", [=](auto* s, int n, float* r) { return _kadsRngGaussian(method, s, n, r, 1, 2); }, cdf);
  }
  // expm1 computes 1 - exp(-t) without losing digits near the lower end. The arguments are
  // displacement 1 and scale 2.
  LAW(Exponential, 0, -std::expm1(-(x - 1) / 2), 1, 2);
  LAW(Gumbel, 0, -std::expm1(-std::exp((x - 1) / 2)), 1, 2);
  LAW(Laplace, 0, x < 1 ? std::exp((x - 1) / 2) / 2 : 1 - std::exp(-(x - 1) / 2) / 2, 1, 2);
  // The exponent is ((x - 1) / 2) squared with no further half: the Weibull law of shape 2.
  LAW(Rayleigh, 0, -std::expm1(-(x - 1) * (x - 1) / 4), 1, 2);
  LAW(Weibull, 0, -std::expm1(-std::pow((x - 1) / 2, 0.7)), 0.7, 1, 2);
  LAW(Cauchy, 0, std::atan((x - 1) / 2) / std::numbers::pi + 0.5, 1, 2);
  // The logarithm of (x - 2) / 3 is normal with mean 0.5 and deviation 0.25; 2 is the displacement
  // and 3 the scale. Both methods are held to the same law.
  LAW(Lognormal, 0, normal_cdf((std::log((x - 2) / 3) - 0.5) / 0.25), 0.5, 0.25, 2, 3);
  LAW(Lognormal, 1, normal_cdf((std::log((x - 2) / 3) - 0.5) / 0.25), 0.5, 0.25, 2, 3);
}

TEST(Distributions, GammaLaws) {
  // Shape, displacement, scale. The shapes lie below, at, just above and far above 1.
  LAW(Gamma, 0, gamma_cdf(0.3, (x - 1) / 2), 0.3, 1, 2);
  LAW(Gamma, 0, gamma_cdf(0.8, x), 0.8, 0, 1);
  LAW(Gamma, 0, gamma_cdf(1, x), 1, 0, 1);
  LAW(Gamma, 0, gamma_cdf(1.1, x), 1.1, 0, 1);
  LAW(Gamma, 0, gamma_cdf(50, x), 50, 0, 1);
  LAW(ChiSquare, 0, __kaddChi2CDF(1, x), 1);
  LAW(ChiSquare, 0, __kaddChi2CDF(3, x), 3);
  LAW(ChiSquare, 0, __kaddChi2CDF(8, x), 8);
  LAW(ChiSquare, 0, __kaddChi2CDF(7, x), 7);
  LAW(ChiSquare, 0, __kaddChi2CDF(40, x), 40);
}

TEST(Distributions, BetaLaws) {
  // Two shapes, displacement, scale. The pairs cover both shapes below 1, one on either side of 1,
  // both above it, and one equal to 1.
  LAW(Beta, 0, beta_cdf(0.5, 0.4, (x - 1) / 2), 0.5, 0.4, 1, 2);
  LAW(Beta, 0, beta_cdf(0.9, 0.8, x), 0.9, 0.8, 0, 1);
  LAW(Beta, 0, beta_cdf(0.5, 3, x), 0.5, 3, 0, 1);
  LAW(Beta, 0, beta_cdf(3, 0.5, x), 3, 0.5, 0, 1);
  LAW(Beta, 0, beta_cdf(2.5, 4, x), 2.5, 4, 0, 1);
  LAW(Beta, 0, beta_cdf(1, 4, x), 1, 4, 0, 1);
  LAW(Beta, 0, beta_cdf(4, 1, x), 4, 1, 0, 1);
  // Small numbers keep their digits beside a large shape.
  LAW(Beta, 0, beta_cdf(0.5, 1e6, x), 0.5, 1e6, 0, 1);
  // With a first shape of 1 the law is 1 - (1 - x)^1e7 in closed form. Typical numbers are near
  // 1e-7, where log1p and expm1 keep the digits.
  LAW(Beta, 0, -std::expm1(1e7 * std::log1p(-x)), 1, 1e7, 0, 1);
  // Large shapes are normal.
  LAW(Beta, 0, normal_cdf((x - 0.5) * std::sqrt(4e6)), 5e5, 5e5, 0, 1);
  // Equal shapes a have variance 1 / (4 (2a + 1)), here a deviation of 5e-8. Floats near 0.5 are
  // about that far apart, so this case is for double alone.
  expect_law<double>(
      "Beta", [](auto* s, int n, double* r) { return _kaddRngBeta(0, s, n, r, 5e13, 5e13, 0, 1); },
      [](double x) { return normal_cdf((x - 0.5) * std::sqrt(4e14)); });
}

// Logarithms, since the factorials themselves overflow a double beyond 170.
double log_binomial(double n, double k) { return std::lgamma(n + 1) - std::lgamma(k + 1) - std::lgamma(n - k + 1); }
double log_poisson(double mean, double k) { return k * std::log(mean) - mean - std::lgamma(k + 1); }

// log_probability is an expression in k. As in LAW, the lambdas capture nothing, so the arguments
// must be constants.
#define COUNTS(Name, method, log_probability, ...)                                                \
  expect_counts(                                                                                  \
      #Name " " #method " " #__VA_ARGS__,                                                         \
      [](StreamState* s, int n, int* r) { return _kadiRng##Name(method, s, n, r, __VA_ARGS__); }, \
      []([[maybe_unused]] double k) -> double { return log_probability; })

TEST(Distributions, CountLaws) {
  // The upper bound is excluded: -3 to 3 are seven integers. A drawn 4 would add an eighth cell
  // and fail the test.
  COUNTS(Uniform, 0, -std::log(7), -3, 4);
  COUNTS(Bernoulli, 0, std::log(k ? 0.3 : 0.7), 0.3);
  // Counts the failures before the first success, so 0 has probability 0.05.
  COUNTS(Geometric, 0, std::log(0.05) + k * std::log(0.95), 0.05);
  COUNTS(Binomial, 0, log_binomial(40, k) + k * std::log(0.2) + (40 - k) * std::log(0.8), 40, 0.2);
  COUNTS(Binomial, 0, log_binomial(90, k) + k * std::log(0.6) + (90 - k) * std::log(0.4), 90, 0.6);
  COUNTS(Binomial, 0, log_binomial(1000, k) + k * std::log(0.3) + (1000 - k) * std::log(0.7), 1000, 0.3);
  COUNTS(Binomial, 0, log_binomial(INT32_MAX, k) + k * std::log(1e-7) + (INT32_MAX - k) * std::log1p(-1e-7), INT32_MAX,
         1e-7);
  // Population 100, sample 40, marked 30: k is the number of marked ones in the sample.
  COUNTS(Hypergeometric, 0, log_binomial(30, k) + log_binomial(70, 40 - k) - log_binomial(100, 40), 100, 40, 30);
  COUNTS(Hypergeometric, 0, log_binomial(700, k) + log_binomial(300, 600 - k) - log_binomial(1000, 600), 1000, 600,
         700);
  COUNTS(Hypergeometric, 0, log_binomial(40000, k) + log_binomial(60000, 30000 - k) - log_binomial(100000, 30000),
         100000, 30000, 40000);
}

// Numbers up to billions, by the half of a mean that they fall in, and odd ones apart from even ones.
TEST(Distributions, GeometricNumbersOfRareSuccesses) {
  // Folding the numbers keeps expect_counts from stepping through billions of integers. For p =
  // 1e-7 half a mean is 5000000, so 12000003 becomes 2 * 2 + 1 = 5. Half-mean j has probability
  // exp(-j / 2) (1 - exp(-1 / 2)), shared equally by odd and even: 0.072 for k = 5.
  for (const double p : {1e-7, 1e-8}) {
    const int half_mean = int(0.5 / p);
    expect_counts(
        "Geometric 1 / " + std::to_string(2 * half_mean),
        [=](auto* s, int n, int* r) {
          const int status = _kadiRngGeometric(0, s, n, r, p);
          for (int i = 0; i < n; ++i) r[i] = r[i] / half_mean * 2 + r[i] % 2;
          return status;
        },
        [](double k) { return std::log(-std::expm1(-0.5) / 2) - std::floor(k / 2) / 2; });
  }
}

TEST(Distributions, PoissonLaws) {
  for (const int method : {0, 1}) {
    // 26.9 and 27.5 lie on either side of 27, from where method 1 is held to the exact law again.
    for (const double mean : {0.05, 0.7, 3.3, 26.9, 27.5, 70., 150., 30000.}) {
      // The transformed normal numbers are close to the law, not equal to it.
      if (method == 1 && mean >= 1 && mean < 27) continue;
      expect_counts(
          "Poisson " + std::to_string(method) + " " + std::to_string(mean),
          [=](auto* s, int n, int* r) { return _kadiRngPoisson(method, s, n, r, mean); },
          [=](double k) { return log_poisson(mean, k); });
    }
  }
  // Large means bring odd numbers as well.
  for (const int method : {0, 1}) {
    // With mean 1e9 the deviation is about 31600, so wide that the ten last digits are equally
    // likely. Numbers rounded to a coarser step would not fill them evenly.
    expect_counts(
        "Last digit of Poisson " + std::to_string(method),
        [=](auto* s, int n, int* r) {
          const int status = _kadiRngPoisson(method, s, n, r, 1e9);
          for (int i = 0; i < n; ++i) r[i] %= 10;
          return status;
        },
        [](double) { return -std::log(10); });
  }
  for (const double mean : {0.03, 0.2, 40., 5e4}) {
    // PoissonV reads one mean for each number, so the array is as long as the sample.
    const std::vector<double> means(count, mean);
    expect_counts(
        "PoissonV " + std::to_string(mean),
        [&](auto* s, int n, int* r) { return _kadiRngPoissonV(0, s, n, r, means.data()); },
        [=](double k) { return log_poisson(mean, k); });
  }
}

TEST(Distributions, NegativeBinomialLaws) {
  const struct {
    double a, p;
  } cases[] = {{1, 0.3}, {2.5, 0.05}, {0.5, 1e-4}, {30, 0.1}, {200, 0.5}, {2.05, 1e-3}, {1e6, 0.1}, {5000, 1e-4}};
  // k counts the failures before the a-th success, and a need not be whole. The means a (1 - p) /
  // p run from about 2 to 5e7.
  for (const auto& [a, p] : cases) {
    expect_counts(
        "Negbinomial " + std::to_string(a) + " " + std::to_string(p),
        [=](auto* s, int n, int* r) { return _kadiRngNegbinomial(0, s, n, r, a, p); },
        [=](double k) {
          return std::lgamma(a + k) - std::lgamma(a) - std::lgamma(k + 1) + a * std::log(p) + k * std::log1p(-p);
        });
  }
  // For very many successes it is Poisson's.
  constexpr double p = 1 - 0x1p-40;
  expect_counts(
      "Negbinomial of many", [=](auto* s, int n, int* r) { return _kadiRngNegbinomial(0, s, n, r, 0x1p50, p); },
      [](double k) { return log_poisson(1024, k); });
  // Numbers too large for an integer have the share that they should have.
  std::vector<int> r(count);
  // The mean is about 1.7e9, so a good part of the law lies beyond int, and such numbers are
  // expected at 2147483520. Times p, the numbers are nearly gamma of shape 2.5; 1.5e-9 *
  // 2147483520 = 3.22 leaves a share of about 0.27 above it.
  ASSERT_EQ(_kadiRngNegbinomial(0, Stream(BrngMT19937, {43}), count, r.data(), 2.5, 1.5e-9), 0);
  const double expected = 1 - gamma_cdf(2.5, 1.5e-9 * 2147483520.);
  EXPECT_NEAR(double(std::count(r.begin(), r.end(), 2147483520)) / count, expected, 0.005);
}

TEST(Distributions, MultinomialCounts) {
  // The zero makes sure that an impossible outcome is never counted, though likely ones follow it.
  const double p[] = {0.1, 0, 0.4, 0.5};
  for (const int trials : {1, 30, 200000}) {
    std::vector<int> r(4 * count);
    ASSERT_EQ(_kadiRngMultinomial(0, Stream(BrngMT19937, {44}), count, r.data(), trials, 4, p), 0);
    std::vector<int> found(trials + 1);
    std::vector<double> probability(trials + 1);
    for (int i = 0; i < count; ++i) {
      ASSERT_EQ(r[4 * i] + r[4 * i + 1] + r[4 * i + 2] + r[4 * i + 3], trials);
      ASSERT_EQ(r[4 * i + 1], 0);
      // Taken alone, the count of one outcome is binomial, here with probability 0.4.
      ++found[r[4 * i + 2]];
    }
    for (int k = 0; k <= trials; ++k) {
      probability[k] = std::exp(log_binomial(trials, k) + k * std::log(0.4) + (trials - k) * std::log(0.6));
    }
    expect_cells("Multinomial " + std::to_string(trials), probability, found);
  }
}

// Means, deviations and correlations of normal vectors, for every way to store the same triangle.
TEST(Distributions, NormalVectors) {
  // whole holds the lower triangle by rows, with 9 in the places that must not be read. packed
  // holds the same triangle column by column: 2, 1, -1, then 3, 0.5, then 1.
  const double mean[] = {1, 2, 3}, whole[] = {2, 9, 9, 1, 3, 9, -1, 0.5, 1}, packed[] = {2, 1, -1, 3, 0.5, 1};
  std::vector<double> r(3 * count), same(3 * count);
  ASSERT_EQ(_kaddRngGaussianMV(1, Stream(BrngMT19937, {45}), count, r.data(), 3, 0, mean, whole), 0);
  ASSERT_EQ(_kaddRngGaussianMV(1, Stream(BrngMT19937, {45}), count, same.data(), 3, 1, mean, packed), 0);
  for (std::size_t i = 0; i < r.size(); ++i) ASSERT_NEAR(r[i], same[i], 1e-14);
  // The triangle times its transpose: the entry for coordinates 1 and 2 is 1 * -1 + 3 * 0.5 = 0.5.
  const double covariance[3][3] = {{4, 2, -2}, {2, 10, 0.5}, {-2, 0.5, 2.25}};
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      double sum = 0;
      for (int k = 0; k < count; ++k) sum += (r[3 * k + i] - mean[i]) * (r[3 * k + j] - mean[j]);
      // Deviations are taken from the given mean, so a shifted mean shows here too. For the
      // variance of 10 the tolerance is about four standard errors.
      EXPECT_NEAR(sum / count, covariance[i][j], 0.1);
    }
  }
  float f[6];
  const float f_mean[] = {1, 2, 3}, diagonal[] = {1, 2, 3};
  ASSERT_EQ(_kadsRngGaussianMV(2, Stream(BrngMT19937, {45}), 2, f, 3, 2, f_mean, diagonal), 0);
  float z[6];
  _kadsRngGaussian(2, Stream(BrngMT19937, {45}), 6, z, 0, 1);
  // The diagonal holds deviations, not variances. Exact equality also requires the normal numbers
  // to be used in order, vector after vector.
  for (int i = 0; i < 6; ++i) EXPECT_EQ(f[i], diagonal[i % 3] * z[i] + f_mean[i % 3]);
}

// Calls of 1, 3, 7, ... numbers give the numbers of one call, on a copied stream too.
template <class T>
void expect_one_sequence(const std::string& name, Draw<T> draw) {
  constexpr int n = 5000;
  std::vector<T> whole(n), parts(n);
  ASSERT_EQ(draw(Stream(BrngMT19937, {46}), n, whole.data()), 0);
  std::optional<Stream> stream(std::in_place, BrngMT19937, std::vector<std::uint32_t>{46});
  // The steps 1, 3, 7, ... 2047 make 4083 numbers, and a last one of 917 completes the 5000. Odd
  // steps split numbers that a method makes in pairs.
  for (int done = 0, step = 1; done < n; done += step, step = std::min(2 * step + 1, n - done)) {
    const Stream copy(*stream);
    ASSERT_EQ(draw(copy, step, parts.data() + done), 0);
    // The advanced copy becomes the stream of the next step, so anything a stream holds over
    // between calls must survive copying.
    stream.emplace(copy);
  }
  EXPECT_EQ(whole, parts) << name;
}
// Each number comes from one coordinate, so that quasi-random streams serve.
template <class T>
void expect_one_coordinate_each(const std::string& name, Draw<T> draw) {
  constexpr int n = 2000;
  const Stream stream(BrngSobol, {3});
  std::vector<T> all(n);
  ASSERT_EQ(draw(Stream(stream), n, all.data()), 0);
  for (const int i : {1, 2, 1500, n - 1}) {
    const Stream later(stream);
    T x;
    // Skipping i coordinates must lead to number i exactly. A method that used two for a number,
    // or rejected some, would be out of step.
    ASSERT_EQ(__kadSkipAheadStream(later, std::uint64_t(i)), 0);
    ASSERT_EQ(draw(later, 1, &x), 0);
    EXPECT_EQ(x, all[i]) << name << ' ' << i;
  }
}

#define EXPECT_OF_REAL(expect, Name, method, ...)                                                                \
  expect<double>(#Name,                                                                                          \
                 [](StreamState* s, int n, double* r) { return _kaddRng##Name(method, s, n, r, __VA_ARGS__); }); \
  expect<float>(#Name, [](StreamState* s, int n, float* r) { return _kadsRng##Name(method, s, n, r, __VA_ARGS__); })
#define EXPECT_OF_INTEGERS(expect, Name, method, ...) \
  expect<int>(#Name " " #__VA_ARGS__,                 \
              [](StreamState* s, int n, int* r) { return _kadiRng##Name(method, s, n, r, __VA_ARGS__); })

TEST(Distributions, ThatServeQuasiRandomStreams) {
// The arguments are read again after pasting, so the first becomes Name, the second method, and
// the rest go to the entry.
#define COORDINATES(...) EXPECT_OF_REAL(expect_one_coordinate_each, __VA_ARGS__)
#define INTEGER_COORDINATES(...) EXPECT_OF_INTEGERS(expect_one_coordinate_each, __VA_ARGS__)
  COORDINATES(Uniform, 0, 1, 2);
  COORDINATES(Exponential, 0, 1, 2);
  COORDINATES(Weibull, 0, 3, 1, 2);
  COORDINATES(Rayleigh, 0, 1, 2);
  COORDINATES(Gumbel, 0, 1, 2);
  COORDINATES(Cauchy, 0, 1, 2);
  COORDINATES(Gaussian, 2, 1, 2);
  COORDINATES(Lognormal, 1, 0, 1, 0, 1);
  INTEGER_COORDINATES(Uniform, 0, 0, 1000);
  INTEGER_COORDINATES(Bernoulli, 0, 0.4);
  INTEGER_COORDINATES(Geometric, 0, 0.01);
  INTEGER_COORDINATES(Geometric, 0, 1e-6);
  for (const double mean : {0.5, 30., 3000.}) {
    expect_one_coordinate_each<int>("Poisson",
                                    [=](auto* s, int n, int* r) { return _kadiRngPoisson(1, s, n, r, mean); });
    // The temporary vector of means lives until the call has returned.
    expect_one_coordinate_each<int>("PoissonV", [=](auto* s, int n, int* r) {
      return _kadiRngPoissonV(0, s, n, r, std::vector<double>(n, mean).data());
    });
  }
}

// Jobs that each make a stream from the words {seed, job}: the variance of the mean of all their numbers is that of
// independent ones.
TEST(Distributions, OfParallelJobsAreIndependent) {
  constexpr int seeds = 300, jobs = 64, n = 50;
  // Unary plus gives the names the integer type that BrngMT2203 + 7 has, as a braced list needs
  // one type.
  for (const std::uint32_t id : {+BrngPHILOX4X32X10, +BrngARS5, +BrngMT19937, +BrngSFMT19937, BrngMT2203 + 7}) {
    if (!test::runs_here(id)) continue;
    double squares = 0;
    for (std::uint32_t seed = 1; seed <= seeds; ++seed) {
      double sum = 0, r[n];
      for (std::uint32_t job = 0; job < jobs; ++job) {
        ASSERT_EQ(_kaddRngGaussian(2, Stream(id, {seed, job}), n, r, 0, 1), 0);
        for (const double x : r) sum += x;
      }
      // The sum of 64 * 50 = 3200 independent numbers has variance 3200, so the ratio below is
      // near 1. If all jobs gave the same numbers it would be near 64.
      squares += sum * sum;
    }
    EXPECT_NEAR(squares / seeds / (jobs * n), 1, 0.4) << id;  // five standard deviations
  }
}

#define SEQUENCE(...) EXPECT_OF_REAL(expect_one_sequence, __VA_ARGS__)
#define INTEGER_SEQUENCE(Name, ...) EXPECT_OF_INTEGERS(expect_one_sequence, Name, 0, __VA_ARGS__)

TEST(Distributions, AreSequences) {
  SEQUENCE(Gaussian, 0, 1, 2);
  SEQUENCE(Gaussian, 1, 1, 2);
  SEQUENCE(Gaussian, 2, 1, 2);
  SEQUENCE(Laplace, 0, 1, 2);
  // Shapes on both sides of 1, captured by the lambdas because the macros take constants alone.
  for (const double alpha : {0.3, 0.8, 2.5}) {
    expect_one_sequence<double>("Gamma",
                                [=](auto* s, int n, double* r) { return _kaddRngGamma(0, s, n, r, alpha, 1, 2); });
    expect_one_sequence<float>("Gamma",
                               [=](auto* s, int n, float* r) { return _kadsRngGamma(0, s, n, r, float(alpha), 1, 2); });
  }
  SEQUENCE(Beta, 0, 0.9, 0.8, 0, 1);
  SEQUENCE(Beta, 0, 3, 2, 0, 1);
  SEQUENCE(ChiSquare, 0, 3);
  INTEGER_SEQUENCE(Binomial, 1000, 0.3);
  INTEGER_SEQUENCE(Binomial, 20, 0.7);
  INTEGER_SEQUENCE(Poisson, 70);
  INTEGER_SEQUENCE(Hypergeometric, 1000, 600, 700);
  INTEGER_SEQUENCE(Negbinomial, 30, 0.1);
  INTEGER_SEQUENCE(Negbinomial, 0.5, 1e-4);
}

}  // namespace
