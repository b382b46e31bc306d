// The least and the largest value of each variable. They go on from what the results hold, so that data can come in
// batches. NaNs are passed over, and of zeros the first one counts, whatever its sign.
#include "vs/ss/order/variables.hpp"

namespace qor::vs::ss {
namespace {

// The second one if either is a NaN, or if they are equal.
template <class T>
T lesser(T a, T b) {
  return a < b ? a : b;
}
template <class T>
T larger(T a, T b) {
  return a > b ? a : b;
}

// Goes on from what `least` and `largest` hold for p variables, with n observations whose values come side by side:
// value i of variable j is x[i * p + j].
template <class T>
QOR_INLINE void take(const T* x, std::int64_t n, std::int64_t p, T* least, T* largest) {
  const auto by = [&]<int rows>(std::integral_constant<int, rows>) {
    for (; n >= rows; n -= rows, x += rows * p) {
      for (std::int64_t j = 0; j < p; ++j) {
        T lowest = least[j], highest = largest[j];
        for (int row = 0; row < rows; ++row) {
          lowest = lesser(x[j + row * p], lowest);
          highest = larger(x[j + row * p], highest);
        }
        least[j] = lowest;
        largest[j] = highest;
      }
    }
  };
  by(std::integral_constant<int, 4>());  // which share a reading of the extremes
  by(std::integral_constant<int, 1>());
}

// The same. Of few variables, several observations are taken as one, to work on vectors.
template <class T>
QOR_INLINE void add(const T* x, std::int64_t n, std::int64_t p, T* least, T* largest) {
  constexpr std::int64_t width = 16;
  std::int64_t together = 1;
  while (together * p < width) together *= 2;
  if (together > 1 && n >= 4 * together) {
    T low[2 * width], high[2 * width];
    for (std::int64_t j = 0; j < p; ++j) {
      for (std::int64_t k = j; k < together * p; k += p) {
        low[k] = least[j];
        high[k] = largest[j];
      }
    }
    take(x, n / together, together * p, low, high);
    const auto write = [&](T& result, T found, std::int64_t j) {
      if (found == 0 && result != 0) {  // one of several zeros, perhaps
        std::int64_t i = j;
        while (x[i] != 0) i += p;
        found = x[i];
      }
      result = found;
    };
    for (std::int64_t j = 0; j < p; ++j) {
      T lowest = low[j], highest = high[j];
      for (std::int64_t k = j + p; k < together * p; k += p) {
        lowest = lesser(low[k], lowest);
        highest = larger(high[k], highest);
      }
      write(least[j], lowest, j);
      write(largest[j], highest, j);
    }
    x += n / together * together * p;
    n %= together;
  }
  take(x, n, p, least, largest);
}

template <class T>
std::int32_t extremes(SSTask* task, std::uint64_t estimates, std::uint64_t method) {
  Checks check(task);
  const bool rows = check.rows(SSParObsStorage);
  if (estimates & SSEstMinimum) check.needs({SSParMinimum});
  if (estimates & SSEstMaximum) check.needs({SSParMaximum});
  check.that(method & (SSMethodFast | SSMethodOnePass), SSErrorMethod);
  if (check.integer(SSParObsCount) < 1) return check.status;
  const Observations<T> x = check.observations<T>(rows);
  if (check.status) return check.status;

  T* const least = estimates & SSEstMinimum ? task->array<T>(SSParMinimum) : nullptr;
  T* const largest = estimates & SSEstMaximum ? task->array<T>(SSParMaximum) : nullptr;
  if (rows) {
    for (std::int64_t j = 0; j < x.p; ++j) {
      if (!task->selected(j)) continue;
      T low = least ? least[j] : T(0), high = largest ? largest[j] : T(0);
      add(&x(0, j), x.n, 1, &low, &high);
      if (least) least[j] = low;
      if (largest) largest[j] = high;
    }
  } else if (least && largest && !task->has(SSParVarSelection)) {
    add(x.x, x.n, x.p, least, largest);
  } else {
    Buffer<T> memory({2, x.p});
    if (!memory) return SSErrorMemory;
    memory.clear();
    T *const low = memory.get(), *const high = low + x.p;
    if (least) std::copy_n(least, x.p, low);
    if (largest) std::copy_n(largest, x.p, high);
    add(x.x, x.n, x.p, low, high);
    for (std::int64_t j = 0; j < x.p; ++j) {
      if (least && task->selected(j)) least[j] = low[j];
      if (largest && task->selected(j)) largest[j] = high[j];
    }
  }
  return SSOk;
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSMinmax(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable*) {
  return qor::vs::ss::extremes<double>(task, estimates, method);
}
int32_t _kadsSSMinmax(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable*) {
  return qor::vs::ss::extremes<float>(task, estimates, method);
}
