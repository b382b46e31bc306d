// Numbers of every distribution over MT19937, beside the standard library's over std::mt19937 in a loop.
#include <qor/random.h>

#include <random>

#include "table.hpp"

namespace {

// Numbers a call.
constexpr int many = 10000;

// draw(stream, n, r)
template <class T, class Draw>
void add(const std::string& name, int n, Draw draw) {
  // Every entry opens a stream of its own from the same seed, so its numbers don't depend on which
  // other rows are registered.
  const std::uint32_t seed = 3;
  StreamState* stream;
  __kadNewStreamEx(&stream, BrngMT19937, 1, &seed);
  // Registered now, run later: the stream pointer, n and the buffer are captured by value. The
  // buffer is allocated here, outside the calls, and mutable is what lets r.data() give a writable
  // pointer.
  add_benchmark(name, n, [=, r = std::vector<T>(n)]() mutable { draw(stream, n, r.data()); });
}
template <class T, class Distribution>
void add_standard(const std::string& name, Distribution distribution) {
  // This always fills many numbers, even for rows whose library call draws ten or one. The
  // distribution and the generator live in the lambda, so both carry their state on from call to
  // call.
  add_benchmark(name + "/<random>", many, [=, r = std::vector<T>(many), random = std::mt19937()]() mutable {
    for (T& x : r) x = distribution(random);
  });
}

// n numbers a call: the entry's arguments behind r, and the standard library's distribution.
#define DRAW(t, T, Name, method, ...) \
  [](StreamState* s, int n, T* r) { _kad##t##Rng##Name(method, s, n, r, __VA_ARGS__); }
// Arguments behind the standard distribution go to the library's entry: the first row below calls
// _kaddRngUniform(0, s, n, r, -1, 1), and _kadsRngUniform for float. The distribution is a single
// macro argument put behind std::, so commas in it must stand within parentheses.
#define REAL(label, n, Name, method, standard, ...)                            \
  add<double>(label "/double", n, DRAW(d, double, Name, method, __VA_ARGS__)); \
  add<float>(label "/float", n, DRAW(s, float, Name, method, __VA_ARGS__));    \
  add_standard<double>(label, std::standard);
// Integer entries are all called with method 0. Results are stored as int, also the bool of
// bernoulli_distribution.
#define INTEGER(label, n, Name, standard, ...)                       \
  add<int>(label "/integer", n, DRAW(i, int, Name, 0, __VA_ARGS__)); \
  add_standard<int>(label, std::standard);

// Rows of four counts; in place of them a loop draws three binomial numbers each.
void add_multinomial(const std::string& name, int trials) {
  // Static, so that both lambdas can use it without a capture; the probabilities add up to 1.
  static constexpr double p[] = {0.1, 0.2, 0.4, 0.3};
  constexpr int rows = 1000;
  // The size is 4 * rows, so time is given per count, not per row. The lambda ignores its own n
  // and passes the number of rows.
  add<int>(name + "/integer", 4 * rows,
           [=](StreamState* s, int, int* r) { _kadiRngMultinomial(0, s, rows, r, trials, 4, p); });
  add_benchmark(name + "/<random>", 4 * rows, [=, r = std::vector<int>(4 * rows), random = std::mt19937()]() mutable {
    for (int* row = r.data(); row != r.data() + 4 * rows; row += 4) {
      int left = trials;
      double rest = 1;
      // Each count is binomial among the trials left, with its probability rescaled to what
      // remains: p / rest is 0.1 / 1, then 0.2 / 0.9, then 0.4 / 0.7. The loop's step lowers rest
      // only after the draw has used it, then advances i.
      for (int i = 0; i < 3; rest -= p[i++]) left -= row[i] = std::binomial_distribution<>(left, p[i] / rest)(random);
      // The last count needs no draw: it takes the remainder, so a row always sums to trials.
      row[3] = left;
    }
  });
}

void add_all() {
  REAL("Uniform", many, Uniform, 0, uniform_real_distribution<>(-1, 1), -1, 1)
  REAL("Gaussian pairs", many, Gaussian, 1, normal_distribution<>(), 0, 1)
  REAL("Gaussian inverse", many, Gaussian, 2, normal_distribution<>(), 0, 1)
  REAL("Exponential", many, Exponential, 0, exponential_distribution<>(), 0, 1)
  REAL("Lognormal", many, Lognormal, 0, lognormal_distribution<>(), 0, 1, 0, 1)
  REAL("Weibull", many, Weibull, 0, weibull_distribution<>(2), 2, 0, 1)
  REAL("Gamma 0.5", many, Gamma, 0, gamma_distribution<>(0.5), 0.5, 0, 1)
  REAL("Gamma 5", many, Gamma, 0, gamma_distribution<>(5), 5, 0, 1)
  REAL("ChiSquare 8", many, ChiSquare, 0, chi_squared_distribution<>(8), 8)
  INTEGER("Bernoulli", many, Bernoulli, bernoulli_distribution(0.3), 0.3)
  INTEGER("Geometric", many, Geometric, geometric_distribution<>(0.1), 0.1)
  INTEGER("Poisson 5", many, Poisson, poisson_distribution<>(5), 5)
  INTEGER("Poisson 50", many, Poisson, poisson_distribution<>(50), 50)
  INTEGER("Poisson 500", many, Poisson, poisson_distribution<>(500), 500)
  INTEGER("Binomial 20", many, Binomial, binomial_distribution<>(20, 0.3), 20, 0.3)
  INTEGER("Binomial 200", many, Binomial, binomial_distribution<>(200, 0.3), 200, 0.3)
  INTEGER("Binomial 1000", many, Binomial, binomial_distribution<>(1000, 0.3), 1000, 0.3)
  INTEGER("Negbinomial 3, 0.2", many, Negbinomial, negative_binomial_distribution<>(3, 0.2), 3, 0.2)
  INTEGER("Negbinomial 30, 0.1", many, Negbinomial, negative_binomial_distribution<>(30, 0.1), 30, 0.1)
  INTEGER("Negbinomial 1, 0.001", many, Negbinomial, negative_binomial_distribution<>(1, 0.001), 1, 0.001)
  add_multinomial("Multinomial 100", 100);
  add_multinomial("Multinomial 10^6", 1'000'000);

  // With ten numbers or one a call, the fixed cost of a call is spread over few numbers and shows
  // in the time of each.
  REAL("Exponential, ten", 10, Exponential, 0, exponential_distribution<>(), 0, 1)
  INTEGER("Poisson 5, ten", 10, Poisson, poisson_distribution<>(5), 5)
  REAL("Gaussian, single", 1, Gaussian, 0, normal_distribution<>(), 0, 1)
  REAL("Exponential, single", 1, Exponential, 0, exponential_distribution<>(), 0, 1)
  REAL("Gumbel, single", 1, Gumbel, 0, extreme_value_distribution<>(), 0, 1)
  REAL("Lognormal, single", 1, Lognormal, 0, lognormal_distribution<>(), 0, 1, 0, 1)
  REAL("Gamma 5, single", 1, Gamma, 0, gamma_distribution<>(5), 5, 0, 1)
  INTEGER("Poisson 5, single", 1, Poisson, poisson_distribution<>(5), 5)
  INTEGER("Binomial 200, single", 1, Binomial, binomial_distribution<>(200, 0.3), 200, 0.3)
}

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  add_all();
  // The column names are the endings that entries carry behind the slash.
  Table table("ns a number", {"double", "float", "integer", "<random>"},
              {{"double", "<random>"}, {"integer", "<random>"}});
  benchmark::RunSpecifiedBenchmarks(&table);
}
