// Quantiles and order statistics of each variable, and its sorted observations.
#include "vs/ss/order/quantile.hpp"
#include "vs/ss/order/variables.hpp"

namespace qor::vs::ss {
namespace {

// The results of the selected variables are packed: the i-th of them takes the i-th place.
template <class T>
Variable<T> result(const SSTask& task, SSParameter which, bool rows, std::int64_t i) {
  return variable(task.array<T>(which), rows, task.integer(SSParDimension), task.integer(SSParObsCount), i);
}

template <class T>
void write(const Key<T>* sorted, std::int64_t n, Variable<T> to) {
  for (std::int64_t k = 0; k < n; ++k) to[k] = number<T>(sorted[k]);
}

template <class T>
std::int32_t check_orders(const SSTask& task) {
  if (!task.has(SSParQuantiles)) return SSErrorQuantiles;
  if (!task.has(SSParQuantileOrders)) return SSErrorQuantileOrders;
  if (!task.has(SSParQuantileOrderCount)) return SSErrorQuantileOrderCount;
  const std::int64_t count = task.integer(SSParQuantileOrderCount);
  const T* orders = task.array<T>(SSParQuantileOrders);
  const bool valid =
      std::all_of(orders, orders + std::max<std::int64_t>(count, 0), [](T q) { return q >= 0 && q <= 1; });
  return count >= 0 && valid ? SSOk : SSErrorQuantileOrderCount;
}

template <class T>
std::int32_t quantiles(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreaderTable* threading) {
  if (!task) return SSErrorTask;
  const bool quantiles = estimates & SSEstQuantiles, order_stats = estimates & SSEstOrderStats;
  bool rows = false, stats_in_rows = false;
  if (const auto status = read_storage(*task, SSParObsStorage, rows)) return status;
  if (quantiles) {
    if (const auto status = check_orders<T>(*task)) return status;
  }
  if (order_stats) {
    if (!task->has(SSParOrderStats)) return SSErrorOrderStats;
    if (const auto status = read_storage(*task, SSParOrderStatsStorage, stats_in_rows)) return status;
  }
  if (!(method & SSMethodFast)) return SSErrorMethod;
  if (const auto status = check_observations(*task)) return status;
  if (!quantiles && !order_stats) return SSOk;

  const std::int64_t n = task->integer(SSParObsCount);
  const std::int64_t count = quantiles ? task->integer(SSParQuantileOrderCount) : 0;
  const T* orders = task->array<const T>(SSParQuantileOrders);
  return for_selected_variables<T>(*task, rows, threading, [&](std::int64_t i, std::int64_t, Keys<T> x) {
    Ranks<Key<T>> ranks(x.keys, x.room, n, order_stats || count > std::int64_t(sizeof(T)));
    for (std::int64_t k = 0; k < count; ++k) {
      task->array<T>(SSParQuantiles)[i * count + k] = quantile(ranks, orders[k], n);
    }
    if (order_stats) write(ranks.sorted(), n, result<T>(*task, SSParOrderStats, stats_in_rows, i));
  });
}

template <class T>
std::int32_t sort(SSTask* task, std::uint64_t method, const ThreaderTable* threading) {
  if (!task) return SSErrorTask;
  bool rows = false, sorted_in_rows = false;
  if (!task->has(SSParSortedObs)) return SSErrorSortedObs;
  if (!task->has(SSParSortedObsStorage)) return SSErrorSortedObsStorage;
  const std::int32_t storage = read_storage(*task, SSParObsStorage, rows);
  const std::int32_t sorted_storage = read_storage(*task, SSParSortedObsStorage, sorted_in_rows);
  if (task->parameter[SSParSortedObs] == task->parameter[SSParObservations]) {
    if (rows != sorted_in_rows) return SSErrorSortedObsStorage;
    if (task->has(SSParVarSelection)) return SSErrorSortInPlace;
  }
  if (storage || sorted_storage) return storage ? storage : sorted_storage;
  if (!(method & SSMethodSort)) return SSErrorMethod;
  if (const auto status = check_observations(*task)) return status;

  const std::int64_t n = task->integer(SSParObsCount);
  return for_selected_variables<T>(*task, rows, threading, [&](std::int64_t i, std::int64_t, Keys<T> x) {
    write(sort_keys(x.keys, x.room, n), n, result<T>(*task, SSParSortedObs, sorted_in_rows, i));
  });
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSQuantiles(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::quantiles<double>(task, estimates, method, threading);
}
int32_t _kadsSSQuantiles(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::quantiles<float>(task, estimates, method, threading);
}
int32_t _kaddSSSort(SSTask* task, uint64_t, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::sort<double>(task, method, threading);
}
int32_t _kadsSSSort(SSTask* task, uint64_t, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::sort<float>(task, method, threading);
}
