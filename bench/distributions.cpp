// Numbers of every distribution over MT19937, beside the standard library's over std::mt19937 in a loop.
#include <qor/random.h>

#include <random>

#include "table.hpp"

namespace {

constexpr int count = 10000;

template <class T, class Draw>
void add(const std::string& name, Draw draw) {
  const std::uint32_t seed = 3;
  StreamState* stream;
  __kadNewStreamEx(&stream, BrngMT19937, 1, &seed);
  add_benchmark(name, count, [=, r = std::vector<T>(count)]() mutable { draw(stream, r.data()); });
}
template <class T, class Distribution>
void add_standard(const std::string& name, Distribution distribution) {
  add_benchmark(name + "/<random>", count, [=, r = std::vector<T>(count), random = std::mt19937()]() mutable {
    for (T& x : r) x = distribution(random);
  });
}

// The entry's arguments behind r, and the standard library's distribution.
#define REAL(label, Name, method, standard, ...)                                                              \
  add<double>(label "/double", [](auto* s, double* r) { _kaddRng##Name(method, s, count, r, __VA_ARGS__); }); \
  add<float>(label "/float", [](auto* s, float* r) { _kadsRng##Name(method, s, count, r, __VA_ARGS__); });    \
  add_standard<double>(label, std::standard);
#define INTEGER(label, Name, standard, ...)                                                         \
  add<int>(label "/integer", [](auto* s, int* r) { _kadiRng##Name(0, s, count, r, __VA_ARGS__); }); \
  add_standard<int>(label, std::standard);

void add_all() {
  REAL("Uniform", Uniform, 0, uniform_real_distribution<>(-1, 1), -1, 1)
  REAL("Gaussian pairs", Gaussian, 1, normal_distribution<>(), 0, 1)
  REAL("Gaussian inverse", Gaussian, 2, normal_distribution<>(), 0, 1)
  REAL("Exponential", Exponential, 0, exponential_distribution<>(), 0, 1)
  REAL("Lognormal", Lognormal, 0, lognormal_distribution<>(), 0, 1, 0, 1)
  REAL("Weibull", Weibull, 0, weibull_distribution<>(2), 2, 0, 1)
  REAL("Gamma 0.5", Gamma, 0, gamma_distribution<>(0.5), 0.5, 0, 1)
  REAL("Gamma 5", Gamma, 0, gamma_distribution<>(5), 5, 0, 1)
  REAL("ChiSquare 8", ChiSquare, 0, chi_squared_distribution<>(8), 8)
  INTEGER("Bernoulli", Bernoulli, bernoulli_distribution(0.3), 0.3)
  INTEGER("Geometric", Geometric, geometric_distribution<>(0.1), 0.1)
  INTEGER("Poisson 5", Poisson, poisson_distribution<>(5), 5)
  INTEGER("Poisson 500", Poisson, poisson_distribution<>(500), 500)
  INTEGER("Binomial 20", Binomial, binomial_distribution<>(20, 0.3), 20, 0.3)
  INTEGER("Binomial 1000", Binomial, binomial_distribution<>(1000, 0.3), 1000, 0.3)
  INTEGER("Negbinomial", Negbinomial, negative_binomial_distribution<>(30, 0.1), 30, 0.1)
}

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  add_all();
  Table table("ns a number", {"double", "float", "integer", "<random>"},
              {{"double", "<random>"}, {"integer", "<random>"}});
  benchmark::RunSpecifiedBenchmarks(&table);
}
