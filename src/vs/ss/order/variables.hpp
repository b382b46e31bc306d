// Work on one variable after another, or on several at once by threads, as order statistics need it.
#pragma once
#include "platform/buffer.hpp"
#include "platform/parallel.hpp"
#include "vs/ss/checks.hpp"
#include "vs/ss/order/sort.hpp"

namespace qor::vs::ss {

// The values of one variable: value i is first[i * step].
template <class T>
struct Variable {
  T* first;
  std::int64_t step;
  T& operator[](std::int64_t i) const { return first[i * step]; }
};
template <class T>
Variable<T> variable(T* array, bool rows, std::int64_t p, std::int64_t n, std::int64_t j) {
  return rows ? Variable<T>{array + j * n, 1} : Variable<T>{array + j, p};
}

// Memory for one variable's observations as keys, and as much again.
template <class T>
struct Keys {
  Key<T>*keys, *room;
};

// Calls work(i, j, keys) for the selected variable j, the i-th of them.
template <class T, class Work>
std::int32_t for_selected_variables(const SSTask& task, bool rows, const ThreaderTable* threading, Work work) {
  const std::int64_t p = task.integer(SSParDimension), n = task.integer(SSParObsCount);
  const Buffer<std::int64_t> selected({p});
  if (!selected) return SSErrorMemory;
  std::int64_t count = 0;
  for (std::int64_t j = 0; j < p; ++j) {
    if (task.selected(j)) selected[count++] = j;
  }
  // Threads share 1 GiB, if one can do with it.
  const std::int64_t fit = (std::int64_t(1) << 30) / std::int64_t(2 * sizeof(T)) / n;
  const std::int64_t threads = std::max<std::int64_t>(std::min({thread_limit(threading), count, fit}), 1);
  const Buffer<Key<T>> memory({threads, 2, n});
  if (!memory) return SSErrorMemory;
  const auto one = [&](std::int64_t i, std::int64_t thread) {
    Key<T>* keys = memory.get() + 2 * n * thread;
    const Variable<const T> x = variable(task.array<const T>(SSParObservations), rows, p, n, selected[i]);
    for (std::int64_t k = 0; k < n; ++k) keys[k] = key(x[k]);
    work(i, selected[i], Keys<T>{keys, keys + n});
  };
  parallel_for(threading, count, threads, one);
  return SSOk;
}

}  // namespace qor::vs::ss
