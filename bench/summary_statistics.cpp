// Moments, covariance and quartiles of 1,000,000 observations beside plain loops in two passes and std::sort; then order
// statistics of samples of all sizes.
#include <benchmark/benchmark.h>
#include <qor/summary_statistics.h>

#include <algorithm>
#include <cstdint>
#include <random>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr std::int64_t n = 1000000;

std::int64_t thread_limit = 1;

// The library's threads, as many as the limit says.
const ThreaderTable* threader() {
  static ThreaderTable table = *qor_serv_threader_table();
  table.threader_get_num_threads_limit = [] { return thread_limit; };
  return &table;
}

template <class T>
const std::vector<T>& observations() {
  static const std::vector<T> x = [] {
    std::mt19937_64 random;
    std::normal_distribution<T> normal(3, 2);
    std::vector<T> x(10 * n);
    for (T& element : x) element = normal(random);
    return x;
  }();
  return x;
}

template <class T>
void report(benchmark::State& state, std::int64_t p) {
  state.SetBytesProcessed(state.iterations() * n * p * std::int64_t(sizeof(T)));
}

// Means, variances and covariance (only the variances when there is room for no matrix) in two passes.
template <class T>
void two_passes(std::int64_t p, const T* x, T* mean, T* variance, T* cov) {
  std::fill_n(mean, p, T(0));
  std::fill_n(variance, p, T(0));
  for (std::int64_t i = 0; i < n; ++i) {
    for (std::int64_t j = 0; j < p; ++j) mean[j] += x[i * p + j];
  }
  for (std::int64_t j = 0; j < p; ++j) mean[j] /= T(n);
  if (!cov) {
    for (std::int64_t i = 0; i < n; ++i) {
      for (std::int64_t j = 0; j < p; ++j) variance[j] += (x[i * p + j] - mean[j]) * (x[i * p + j] - mean[j]);
    }
    for (std::int64_t j = 0; j < p; ++j) variance[j] /= T(n - 1);
    return;
  }
  std::fill_n(cov, p * p, T(0));
  std::vector<T> d(p);
  for (std::int64_t i = 0; i < n; ++i) {
    for (std::int64_t j = 0; j < p; ++j) d[j] = x[i * p + j] - mean[j];
    for (std::int64_t k = 0; k < p; ++k) {
      for (std::int64_t j = 0; j <= k; ++j) cov[j + k * p] += d[j] * d[k];
    }
  }
  for (std::int64_t k = 0; k < p; ++k) {
    for (std::int64_t j = 0; j <= k; ++j) cov[k + j * p] = cov[j + k * p] /= T(n - 1);
    variance[k] = cov[k + k * p];
  }
}

template <class T>
void TwoPasses(benchmark::State& state, std::int64_t p, bool matrix) {
  std::vector<T> mean(p), variance(p), cov(p * p);
  const T* x = observations<T>().data();
  for (auto _ : state) {
    two_passes(p, x, mean.data(), variance.data(), matrix ? cov.data() : nullptr);
    benchmark::DoNotOptimize(cov.data());
    benchmark::DoNotOptimize(variance.data());
    benchmark::ClobberMemory();
  }
  report<T>(state, p);
}

struct Calls {
  static auto create(SSTask** t, const int* p, const std::int32_t* n, const int* s, const double* x) {
    return __kaddSSNewTask(t, p, n, s, x, nullptr, nullptr, 0);
  }
  static auto create(SSTask** t, const int* p, const std::int32_t* n, const int* s, const float* x) {
    return __kadsSSNewTask(t, p, n, s, x, nullptr, nullptr, 0);
  }
  static auto edit(SSTask* t, int parameter, double* a) { return __kaddSSEditTask(t, parameter, a); }
  static auto edit(SSTask* t, int parameter, float* a) { return __kadsSSEditTask(t, parameter, a); }
};

template <class T>
void Basic(benchmark::State& state, std::int64_t p, std::uint64_t estimates, std::uint64_t method, int storage,
           int threads) {
  std::vector<T> results((SSParCount + 1) * p), cov(p * p);
  const int columns = int(p), rows = int(n), full = SSFull;
  SSTask* task;
  Calls::create(&task, &columns, &rows, &storage, observations<T>().data());
  for (int parameter = SSParMeans; parameter <= SSParSkewness; ++parameter) {
    Calls::edit(task, parameter, &results[parameter * p]);
  }
  Calls::edit(task, SSParCov, cov.data());
  __kadiSSEditTask(task, SSParCovStorage, &full);
  thread_limit = threads;
  const auto compute = sizeof(T) == 8 ? _kaddSSBasic : _kadsSSBasic;
  for (auto _ : state) {
    if (compute(task, estimates, method, threader()) != SSOk) state.SkipWithError("failed");
  }
  __kadSSDeleteTask(&task);
  report<T>(state, p);
}

constexpr double quarters[] = {0.25, 0.5, 0.75};

template <class T>
void Sorted(benchmark::State& state, std::int64_t p) {
  std::vector<T> variable(n), quartiles(3 * p);
  for (auto _ : state) {
    for (std::int64_t j = 0; j < p; ++j) {
      for (std::int64_t i = 0; i < n; ++i) variable[i] = observations<T>()[i * p + j];
      std::sort(variable.begin(), variable.end());
      for (int k = 0; k < 3; ++k) quartiles[3 * j + k] = variable[std::size_t(quarters[k] * double(n - 1))];
    }
    benchmark::DoNotOptimize(quartiles.data());
  }
  report<T>(state, p);
}

template <class T>
void Quartiles(benchmark::State& state, std::int64_t p, int storage, int threads) {
  std::vector<T> quartiles(3 * p), orders(std::begin(quarters), std::end(quarters));
  const int columns = int(p), rows = int(n), count = 3;
  SSTask* task;
  Calls::create(&task, &columns, &rows, &storage, observations<T>().data());
  __kadiSSEditTask(task, SSParQuantileOrderCount, &count);
  Calls::edit(task, SSParQuantileOrders, orders.data());
  Calls::edit(task, SSParQuantiles, quartiles.data());
  thread_limit = threads;
  const auto compute = sizeof(T) == 8 ? _kaddSSQuantiles : _kadsSSQuantiles;
  for (auto _ : state) {
    if (compute(task, SSEstQuantiles, SSMethodFast, threader()) != SSOk) state.SkipWithError("failed");
  }
  __kadSSDeleteTask(&task);
  report<T>(state, p);
}

void add(const std::string& name, auto f, auto... arguments) {
  benchmark::RegisterBenchmark(name.c_str(), f, arguments...)->Unit(benchmark::kMillisecond)->UseRealTime();
}

// Two passes, then the methods of the library for the same estimates.
template <class T>
void compare(const std::string& what, std::int64_t p, bool matrix) {
  const std::string name = what + " of " + std::to_string(p) + (sizeof(T) == 8 ? " double" : " float");
  const std::uint64_t estimates = SSEstCentralMoment2 | (matrix ? SSEstCov : 0);
  add(name + ", two passes", TwoPasses<T>, p, matrix);
  for (auto [method, method_name] : {std::pair(SSMethodFast, ", fast"), std::pair(SSMethodOnePass, ", one pass")}) {
    add(name + method_name + ", rows", Basic<T>, p, estimates, method, SSRows, 1);
    add(name + method_name, Basic<T>, p, estimates, method, SSColumns, 1);
    add(name + method_name + ", 4 threads", Basic<T>, p, estimates, method, SSColumns, 4);
  }
}

template <class T>
void compare_quartiles(std::int64_t p) {
  const std::string name = "quartiles of " + std::to_string(p) + (sizeof(T) == 8 ? " double" : " float");
  add(name + ", std::sort", Sorted<T>, p);
  add(name + ", rows", Quartiles<T>, p, SSRows, 1);
  add(name, Quartiles<T>, p, SSColumns, 1);
  add(name + ", 4 threads", Quartiles<T>, p, SSColumns, 4);
}

// Order statistics of samples of all sizes, by the standard library and by this one: alone, and with the pool of
// threads. Each call has other observations, since processors learn how a small sample is sorted.
void compare_order_statistics() {
  const auto compare = [](const std::string& what, int p, int count, SSParameter result, auto entry,
                          std::uint64_t estimates, std::uint64_t method, auto plain) {
    const auto row = [&](const char* way, auto call) {
      const auto measure = [=](benchmark::State& state) {
        const std::vector<double>& x = observations<double>();
        std::vector<double> results(result == SSParSortedObs ? p * count : p);
        const double* next = x.data();
        for (auto _ : state) {
          call(next, results);
          benchmark::ClobberMemory();
          next = &x.back() - next < 2 * p * count ? x.data() : next + p * count;
        }
      };
      const std::string name = what + " of " + std::to_string(p) + " x " + std::to_string(count) + " double" + way;
      benchmark::RegisterBenchmark(name.c_str(), measure)->Unit(benchmark::kMicrosecond)->UseRealTime();
    };
    row(", std", [=](const double* x, std::vector<double>& results) {
      std::vector<double> variable(count);
      for (int j = 0; j < p; ++j) {
        for (int i = 0; i < count; ++i) variable[i] = x[i * p + j];
        plain(variable, &results[j]);
      }
    });
    for (const bool pool : {false, true}) {
      row(pool ? ", pool" : "", [=](const double* x, std::vector<double>& results) {
        const int columns = SSColumns, one = 1;
        double half = 0.5;
        SSTask* task;
        Calls::create(&task, &p, &count, &columns, x);
        __kaddSSEditTask(task, result, results.data());
        __kaddSSEditTask(task, SSParQuantileOrders, &half);
        __kadiSSEditTask(task, SSParQuantileOrderCount, &one);
        __kadiSSEditTask(task, SSParSortedObsStorage, &columns);
        entry(task, estimates, method, pool ? qor_serv_threader_table() : nullptr);
        __kadSSDeleteTask(&task);
      });
    }
  };
  for (const int count : {20, 100, 1000, 10000, 100000}) {
    compare("medians", 10, count, SSParQuantiles, _kaddSSQuantiles, SSEstQuantiles, SSMethodFast,
            [](std::vector<double>& x, double* median) {
              std::nth_element(x.begin(), x.begin() + x.size() / 2, x.end());
              *median = x[x.size() / 2];
            });
  }
  for (const int count : {100, 1000, 1000000}) {
    compare("sorted values", 1, count, SSParSortedObs, _kaddSSSort, 0, SSMethodSort,
            [](std::vector<double>& x, double* sorted) {
              std::sort(x.begin(), x.end());
              std::copy(x.begin(), x.end(), sorted);
            });
  }
  compare("minima", 1000, 100, SSParMinimum, _kaddSSMinmax, SSEstMinimum, SSMethodFast,
          [](std::vector<double>& x, double* least) { *least = *std::min_element(x.begin(), x.end()); });
}

}  // namespace

int main(int count, char** arguments) {
  for (bool matrix : {true, false}) {
    const std::string what = matrix ? "means, variances, covariance" : "means, variances";
    compare<double>(what, 10, matrix);
    compare<float>(what, 10, matrix);
  }
  compare<double>("means, variances", 1, false);
  const std::uint64_t shape = SSEstKurtosis | SSEstSkewness;
  add("means of 10 double, fast", Basic<double>, 10, SSEstMean, SSMethodFast, SSColumns, 1);
  add("kurtosis, skewness of 10 double, fast", Basic<double>, 10, shape, SSMethodFast, SSColumns, 1);
  add("kurtosis, skewness of 10 double, one pass", Basic<double>, 10, shape, SSMethodOnePass, SSColumns, 1);
  compare_quartiles<double>(10);
  compare_quartiles<float>(10);
  compare_order_statistics();
  benchmark::Initialize(&count, arguments);
  benchmark::RunSpecifiedBenchmarks();
}
