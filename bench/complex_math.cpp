// Complex vector math beside loops over std::complex.
#include <qor/vector_math.h>

#include <complex>
#include <random>

#include "table.hpp"

namespace {

constexpr int count = 1000;
constexpr const char* levels[] = {"LA", "HA", "EP"};

template <class T>
std::vector<std::complex<T>> numbers(double size, int seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> part(-size, size);
  std::vector<std::complex<T>> numbers(count);
  for (auto& z : numbers) z = {T(part(random)), T(part(random))};
  return numbers;
}

// Calls kernel(n, arguments..., r) and loops over function(arguments...).
template <class Result, class Table, class Function, class... Arguments>
void compare(const std::string& name, const Table& table, Function function, const Arguments&... a) {
  std::vector<Result> r(count);
  for (int slot = 0; slot < 3; ++slot) {
    add_benchmark(name + "/" + levels[slot], count,
                  [=, kernel = table[slot]]() mutable { kernel(count, a.data()..., r.data()); });
  }
  add_benchmark(name + "/std::complex", count, [=]() mutable {
    for (int i = 0; i < count; ++i) r[i] = function(a[i]...);
  });
}

#define ONE(F, size, formula)                                                                        \
  compare<std::complex<double>>(                                                                     \
      "z" #F, qor_zem_kernel_z##F##_ttab, [](auto z) { return formula; }, numbers<double>(size, 1)); \
  compare<std::complex<float>>(                                                                      \
      "c" #F, qor_zem_kernel_c##F##_ttab, [](auto z) { return formula; }, numbers<float>(size, 1));
#define TWO(F, size, formula)                                                                               \
  compare<std::complex<double>>(                                                                            \
      "z" #F, qor_zem_kernel_z##F##_ttab, [](auto z, auto w) { return formula; }, numbers<double>(size, 1), \
      numbers<double>(size, 2));                                                                            \
  compare<std::complex<float>>(                                                                             \
      "c" #F, qor_zem_kernel_c##F##_ttab, [](auto z, auto w) { return formula; }, numbers<float>(size, 1),  \
      numbers<float>(size, 2));

void add_all() {
  TWO(Mul, 3, z * w)
  TWO(Div, 3, z / w)
  compare<double>(
      "zAbs", qor_zem_kernel_zAbs_ttab, [](auto z) { return std::abs(z); }, numbers<double>(3, 1));
  compare<float>(
      "cAbs", qor_zem_kernel_cAbs_ttab, [](auto z) { return std::abs(z); }, numbers<float>(3, 1));
  ONE(Exp, 3, std::exp(z))
  ONE(Ln, 3, std::log(z))
  ONE(Log10, 3, std::log10(z))
  ONE(Sqrt, 3, std::sqrt(z))
  ONE(Cos, 3, std::cos(z))
  ONE(Sin, 3, std::sin(z))
  ONE(Tan, 3, std::tan(z))
  ONE(Cosh, 3, std::cosh(z))
  ONE(Tanh, 3, std::tanh(z))
  ONE(Acos, 3, std::acos(z))
  ONE(Asinh, 3, std::asinh(z))
  ONE(Atan, 3, std::atan(z))
  TWO(Pow, 3, std::pow(z, w))
}

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  add_all();
  Table table("ns a number", {"LA", "HA", "EP", "std::complex"}, {{"HA", "std::complex"}});
  benchmark::RunSpecifiedBenchmarks(&table);
}
