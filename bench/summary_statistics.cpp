// Summary statistics beside plain loops and the standard library, from task to results, for samples of all sizes.
#include <qor/summary_statistics.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <string>
#include <type_traits>
#include <vector>

#include "table.hpp"

namespace {

// One sample for each T, built on first use and kept until the program ends, so pointers into it
// stay valid in registered benchmarks. Its 10,000,000 values are just enough for the largest
// shape, 10 x 1,000,000. The generator has its default seed, so every run sees the same data.
template <class T>
const std::vector<T>& observations() {
  static const std::vector<T> x = [] {
    std::mt19937_64 random;
    std::normal_distribution<T> normal(3, 2);
    std::vector<T> x(10'000'000);
    for (T& element : x) element = normal(random);
    return x;
  }();
  return x;
}

template <class T>
constexpr auto entry(auto for_double, auto for_float) {
  // The branch not taken is discarded at compile time, so the two entries may have different types
  // and the return type is that of the chosen one.
  if constexpr (std::is_same_v<T, double>) {
    return for_double;
  } else {
    return for_float;
  }
}

// A task on n observations of p variables, with an array for every result.
template <class T>
class Task {
 public:
  Task(int p, int n, const T* x, int storage = SSColumns) : p_(p), n_(n), storage_(storage) {
    // The task is created from the addresses of p_, n_ and storage_, which is why they are members
    // and not just parameters.
    entry<T>(__kaddSSNewTask, __kadsSSNewTask)(&task, &p_, &n_, &storage_, x, nullptr, nullptr, 0);
  }
  // The destructor deletes the task, so a copy would delete it a second time.
  Task(const Task&) = delete;
  ~Task() { __kadSSDeleteTask(&task); }

  // Only pointers are handed over: arrays of T go to the entry for that type, integers to the one
  // below. What they point to must live until the results are computed.
  void edit(int parameter, T* array) { entry<T>(__kaddSSEditTask, __kadsSSEditTask)(task, parameter, array); }
  void edit(int parameter, const int* integer) { __kadiSSEditTask(task, parameter, integer); }

  SSTask* task;

 private:
  int p_, n_, storage_;
};

// two_passes compares its estimates with these as a whole, so another combination of flags would
// give it the means alone.
constexpr std::uint64_t variance = SSEstCentralMoment2, shape = SSEstKurtosis | SSEstSkewness;

// Central moments or the covariance as a plain loop has them: in two passes.
template <class T>
void two_passes(int p, int n, const T* x, std::uint64_t estimates, T* results, T* cov) {
  // results holds four blocks of p values: mean, then the second, third and fourth moments. cov is
  // touched for SSEstCov only.
  T *const mean = results, *const m2 = results + p, *const m3 = results + 2 * p, *const m4 = results + 3 * p;
  std::fill_n(results, 4 * p, T(0));
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < p; ++j) mean[j] += x[i * p + j];
  }
  for (int j = 0; j < p; ++j) mean[j] /= T(n);
  if (estimates == SSEstCov) {
    std::fill_n(cov, p * p, T(0));
    std::vector<T> d(p);
    for (int i = 0; i < n; ++i) {
      for (int j = 0; j < p; ++j) d[j] = x[i * p + j] - mean[j];
      for (int k = 0; k < p; ++k) {
        // Only the half with j <= k is summed, since the matrix is symmetric.
        for (int j = 0; j <= k; ++j) cov[j + k * p] += d[j] * d[k];
      }
    }
    for (int k = 0; k < p; ++k) {
      // Divides each sum once and mirrors it into the other half. The divisor n - 1 needs at least
      // two observations.
      for (int j = 0; j <= k; ++j) cov[k + j * p] = cov[j + k * p] /= T(n - 1);
    }
  } else if (estimates == variance) {
    for (int i = 0; i < n; ++i) {
      for (int j = 0; j < p; ++j) m2[j] += (x[i * p + j] - mean[j]) * (x[i * p + j] - mean[j]);
    }
    for (int j = 0; j < p; ++j) m2[j] /= T(n - 1);
  } else if (estimates == shape) {
    for (int i = 0; i < n; ++i) {
      for (int j = 0; j < p; ++j) {
        const T d = x[i * p + j] - mean[j], d2 = d * d;
        m2[j] += d2;
        m3[j] += d2 * d;
        m4[j] += d2 * d2;
      }
    }
    for (int j = 0; j < p; ++j) {
      // m2 must become the variance first, as the next two lines scale by it. For 1, 2, 3 the sums
      // of powers are 2, 0 and 2, which gives variance 1, skewness 0 and kurtosis 2 / 3 - 3 =
      // -2.33.
      m2[j] /= T(n - 1);
      m3[j] /= T(n) * m2[j] * std::sqrt(m2[j]);
      m4[j] = m4[j] / (T(n) * m2[j] * m2[j]) - 3;
    }
  }
}

template <class T>
void add_moments(const std::string& what, std::uint64_t estimates, int p, int n) {
  const std::string name = what + ", " + std::to_string(p) + " x " + std::to_string(n) + (sizeof(T) == 4 ? " s" : " d");
  const T* const x = observations<T>().data();
  const auto add = [&](const char* column, auto call) {
    // Blocks of p values are indexed by parameter number, as the edits below place them. cov is
    // empty unless the covariance is wanted.
    std::vector<T> results((SSParCount + 1) * p), cov(estimates == SSEstCov ? p * p : 0);
    add_benchmark(name + "/" + column, double(n) * p, [=]() mutable { call(results.data(), cov.data()); });
  };
  const auto basic = [=](std::initializer_list<std::pair<std::uint64_t, std::uint64_t>> calls, int storage,
                         const ThreaderTable* threading) {
    // The list is copied into a vector because the array behind an initializer_list is gone by the
    // time the benchmark runs.
    return [=, calls = std::vector(calls)](T* results, T* cov) {
      const int full = SSFull;
      Task<T> task(p, n, x, storage);
      for (int parameter = SSParMeans; parameter <= SSParSkewness; ++parameter) {
        task.edit(parameter, results + parameter * p);
      }
      task.edit(SSParCov, cov);
      // Full storage asks for both halves of the matrix, as two_passes fills them.
      task.edit(SSParCovStorage, &full);
      // All calls share one task and its arrays, so a later call can use what an earlier one
      // wrote.
      for (auto [method, wanted] : calls) {
        entry<T>(_kaddSSBasic, _kadsSSBasic)(task.task, wanted, method, threading);
      }
    };
  };
  add("two passes", [=](T* results, T* cov) { two_passes(p, n, x, estimates, results, cov); });
  add("fast", basic({{SSMethodFast, estimates}}, SSColumns, nullptr));
  // For the mean the pool runs the fast method, and the remaining columns are left out.
  if (estimates == SSEstMean)
    return add("pool", basic({{SSMethodFast, estimates}}, SSColumns, qor_serv_threader_table()));
  add("one pass", basic({{SSMethodOnePass, estimates}}, SSColumns, nullptr));
  // The same memory read the other way: the n observations of a variable lie side by side. The
  // values of a variable differ from the other columns, the amount of work doesn't.
  add("by rows", basic({{SSMethodOnePass, estimates}}, SSRows, nullptr));
  add("pool", basic({{SSMethodOnePass, estimates}}, SSColumns, qor_serv_threader_table()));
  // The first call writes the means into the task's array, and the second takes them from there
  // instead of computing them.
  add("two calls", basic({{SSMethodFast, SSEstMean}, {SSMethodUserMean, estimates}}, SSColumns, nullptr));
}

void add_all_moments() {
  // The three large shapes all hold 1,000,000 values, so they differ only in how these divide into
  // variables.
  constexpr struct { int p, n; } shapes[] = {{1, 20}, {1, 1'000'000}, {10, 100}, {10, 100'000}, {100, 10'000}};
  for (const auto& [p, n] : shapes) {
    add_moments<double>("mean", SSEstMean, p, n);
    add_moments<double>("variance", variance, p, n);
    add_moments<double>("kurtosis", shape, p, n);
  }
  add_moments<float>("variance", variance, 10, 100'000);
  add_moments<float>("kurtosis", shape, 10, 100'000);
}

void add_covariances() {
  // The first pair is spelled out to give the list its element type. In the last shape variables
  // outnumber observations, and the matrix of 1,000,000 elements is larger than the sample of
  // 300,000.
  for (const auto& [p, n] : {std::pair(3, 20), {10, 500}, {10, 100'000}, {100, 10'000}, {1000, 300}}) {
    add_moments<double>("covariance", SSEstCov, p, n);
  }
  add_moments<float>("covariance", SSEstCov, 100, 10'000);
}

// The call of the library gets other observations each time, since processors learn how a small sample is sorted.
template <class T>
void add_order_statistics(const std::string& what, int p, int n, SSParameter result, auto entry,
                          std::uint64_t estimates, std::uint64_t method, auto plain) {
  const std::string name = what + ", " + std::to_string(p) + " x " + std::to_string(n) + (sizeof(T) == 4 ? " s" : " d");
  const auto add = [&](const char* column, auto call) {
    const std::vector<T>& x = observations<T>();
    // Room for n sorted values or three quartiles a variable, whichever is more.
    std::vector<T> results(std::max(3, n) * p);
    add_benchmark(name + "/" + column, double(n) * p, [=, &x, next = x.data()]() mutable {
      call(next, results.data());
      // Moves on by one sample, or back to the start if no whole sample follows the one just used.
      // At 10 x 1000 that makes 1000 different samples; at 10 x 1,000,000 the sample is all there
      // is and each call gets it again.
      next = x.data() + x.size() - next < 2 * p * n ? x.data() : next + p * n;
    });
  };
  add("std", [=](const T* x, T* results) {
    // Each variable is gathered into a buffer of its own, since plain may reorder it and the
    // observations are shared.
    std::vector<T> variable(n);
    for (int j = 0; j < p; ++j) {
      for (int i = 0; i < n; ++i) variable[i] = x[i * p + j];
      plain(variable, results + j * (result == SSParSortedObs ? n : 3));
    }
  });
  // The cast gives both elements one type, without which the list couldn't be deduced. Null stands
  // for the "one" column.
  for (const ThreaderTable* threading : {static_cast<const ThreaderTable*>(nullptr), qor_serv_threader_table()}) {
    add(threading ? "pool" : "one", [=](const T* x, T* results) {
      const int columns = SSColumns, count = 3;
      // Not const, because edit takes a pointer to mutable T. Orders, count and storage are set
      // for every task, also where the entry computes no quantiles.
      T quarters[] = {T(0.25), T(0.5), T(0.75)};
      Task<T> task(p, n, x);
      task.edit(result, results);
      task.edit(SSParQuantileOrders, quarters);
      task.edit(SSParQuantileOrderCount, &count);
      task.edit(SSParSortedObsStorage, &columns);
      entry(task.task, estimates, method, threading);
    });
  }
}

// Minima and maxima of variables in rows.
void add_extremes(int p, int n) {
  const double* const x = observations<double>().data();
  const std::string name = "extremes by rows, " + std::to_string(p) + " x " + std::to_string(n) + " d/";
  std::vector<double> least(p), largest(p);
  add_benchmark(name + "std", double(n) * p, [=]() mutable {
    for (int j = 0; j < p; ++j) {
      // Running values start from what the arrays hold, zeros at first, and are written back once
      // a variable.
      double low = least[j], high = largest[j];
      for (int i = 0; i < n; ++i) {
        low = std::min(low, x[j * n + i]);
        high = std::max(high, x[j * n + i]);
      }
      least[j] = low;
      largest[j] = high;
    }
    // Nothing else here reads the results, so the compiler might otherwise drop the work.
    benchmark::DoNotOptimize(least.data());
  });
  add_benchmark(name + "one", double(n) * p, [=]() mutable {
    Task<double> task(p, n, x, SSRows);
    task.edit(SSParMinimum, least.data());
    task.edit(SSParMaximum, largest.data());
    _kaddSSMinmax(task.task, SSEstMinimum | SSEstMaximum, SSMethodFast, nullptr);
  });
}

void add_all_order_statistics() {
  const auto quartiles = [](auto& x, auto* results) {
    std::sort(x.begin(), x.end());
    // For 20 values the quartiles are the sorted elements 5, 10 and 15, without interpolation. x
    // must not be empty.
    for (std::size_t k = 0; k < 3; ++k) results[k] = x[x.size() * (k + 1) / 4];
  };
  for (const int n : {20, 100, 1000, 10'000, 100'000, 1'000'000}) {
    add_order_statistics<double>("quartiles", 10, n, SSParQuantiles, _kaddSSQuantiles, SSEstQuantiles, SSMethodFast,
                                 quartiles);
  }
  add_order_statistics<float>("quartiles", 10, 1'000'000, SSParQuantiles, _kadsSSQuantiles, SSEstQuantiles,
                              SSMethodFast, quartiles);
  for (const int n : {100, 1000, 1'000'000}) {
    add_order_statistics<double>("sorted", 1, n, SSParSortedObs, _kaddSSSort, 0, SSMethodSort,
                                 [](auto& x, auto* sorted) {
                                   std::sort(x.begin(), x.end());
                                   std::copy(x.begin(), x.end(), sorted);
                                 });
  }
  // The plain version writes one value into each variable's three places.
  add_order_statistics<double>("minimum", 1000, 100, SSParMinimum, _kaddSSMinmax, SSEstMinimum, SSMethodFast,
                               [](auto& x, auto* least) { *least = *std::min_element(x.begin(), x.end()); });
  for (const int n : {10, 100, 1000}) add_extremes(1000, n);
}

}  // namespace

int main(int count, char** arguments) {
  const std::vector<std::string> methods = {"two passes", "fast", "one pass", "by rows", "two calls", "pool"};
  const struct {
    void (*add)();
    Table table;
  } tables[] = {
      {add_all_moments,
       {"ns/value", methods, {{"one pass", "two passes"}, {"two calls", "two passes"}, {"pool", "one pass"}}}},
      {add_covariances, {"ns/value", methods, {{"one pass", "two passes"}, {"pool", "one pass"}}}},
      {add_all_order_statistics, {"ns/value", {"std", "one", "pool"}, {{"one", "std"}, {"pool", "one"}}}},
  };
  benchmark::Initialize(&count, arguments);
  // A copy by plain auto drops the const of the array, so the table can be passed as a mutable
  // reporter.
  for (auto [add, table] : tables) {
    add();
    benchmark::RunSpecifiedBenchmarks(&table);
    // Without this the next round would run the entries of the previous groups again.
    benchmark::ClearRegisteredBenchmarks();
    std::puts("");
  }
}
