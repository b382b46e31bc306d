// Work on one variable after another, or on several at once by threads, as order statistics need it.
#pragma once
#include "platform/buffer.hpp"
#include "platform/parallel.hpp"
#include "vs/ss/checks.hpp"
#include "vs/ss/order/quantile.hpp"

namespace qor::vs::ss {

// Calls work(i, j, sample) for the selected variable j, the i-th of them, with its values in the sample.
template <class T, class Work>
std::int32_t for_selected_variables(const SSTask& task, const Observations<T>& x, const ThreaderTable* threading,
                                    Work work) {
  const Buffer<std::int64_t> selected({x.p});
  if (!selected) return SSErrorMemory;
  std::int64_t count = 0;
  for (std::int64_t j = 0; j < x.p; ++j) {
    if (task.selected(j)) selected[count++] = j;
  }
  // Threads share 1 GiB, if one can do with it.
  const std::int64_t fit = (std::int64_t(1) << 30) / std::int64_t(2 * sizeof(T)) / x.n;
  const std::int64_t threads = std::max<std::int64_t>(std::min({thread_limit(threading), count, fit}), 1);
  const Buffer<Key<T>> memory({threads, 2, x.n});
  if (!memory) return SSErrorMemory;
  const double steps = 16. * double(count) * double(x.n);
  parallel_for(threading, count, threads, steps, [&](std::int64_t i, std::int64_t thread) {
    const std::int64_t j = selected[i];
    Key<T>* const keys = memory.get() + thread * 2 * x.n;
    work(i, j, Sample<T>{keys, keys + x.n, x.n}.take([&](std::int64_t k) { return x(k, j); }));
  });
  return SSOk;
}

}  // namespace qor::vs::ss
