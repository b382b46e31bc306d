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
std::int32_t quantiles(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreaderTable* threading) {
  const bool quantiles = estimates & SSEstQuantiles, order_stats = estimates & SSEstOrderStats;
  Checks check(task);
  const bool rows = check.rows(SSParObsStorage);
  if (quantiles) check.needs({SSParQuantiles});
  const T* const orders = quantiles ? check.array<T>(SSParQuantileOrders) : nullptr;
  const std::int64_t count = quantiles ? check.count(SSParQuantileOrderCount, 0) : 0;
  check.that(are_orders(orders, count), SSErrorQuantileOrderCount);
  if (order_stats) check.needs({SSParOrderStats});
  const bool stats_in_rows = order_stats && check.rows(SSParOrderStatsStorage);
  check.that(method & SSMethodFast, SSErrorMethod);
  check.observations();
  if (check.status || (!quantiles && !order_stats)) return check.status;

  const std::int64_t n = task->integer(SSParObsCount);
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
  Checks check(task);
  check.needs({SSParSortedObs, SSParSortedObsStorage, SSParObsStorage});
  if (check.array<T>(SSParSortedObs) == check.array<T>(SSParObservations)) {  // in place
    check.that(!((check.integer(SSParObsStorage) ^ check.integer(SSParSortedObsStorage)) & SSRows),
               SSErrorSortedObsStorage);
    check.that(!check.has(SSParVarSelection), SSErrorSortInPlace);
  }
  const bool rows = check.rows(SSParObsStorage), sorted_in_rows = check.rows(SSParSortedObsStorage);
  check.that(method & SSMethodSort, SSErrorMethod);
  check.observations();
  if (check.status) return check.status;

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
