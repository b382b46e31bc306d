// Quantiles and order statistics of each variable, and its sorted observations.
#include "vs/ss/order/variables.hpp"

namespace qor::vs::ss {
namespace {

// Writes the sorted values of the i-th selected variable: the results of these are packed.
template <class T>
void write(const Key<T>* sorted, const Observations<T>& x, std::int64_t i, T* results, bool in_rows) {
  // With n = 4 and p = 3, value k = 2 of variable i = 1 goes to 1 * 4 + 2 = 6 in rows and to 1 + 2
  // * 3 = 7 otherwise. That stride stays x.p even when fewer variables are selected.
  T* const first = results + i * (in_rows ? x.n : 1);
  for (std::int64_t k = 0; k < x.n; ++k) first[k * (in_rows ? 1 : x.p)] = number<T>(sorted[k]);
}

template <class T>
std::int32_t quantiles(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreaderTable* threading) {
  const bool quantiles = estimates & SSEstQuantiles, order_stats = estimates & SSEstOrderStats;
  Checks check(task);
  const bool rows = check.rows(SSParObsStorage);
  if (quantiles) check.needs({SSParQuantiles});
  const T* const orders = quantiles ? check.array<T>(SSParQuantileOrders) : nullptr;
  const std::int64_t count = quantiles ? check.count(SSParQuantileOrderCount, 0) : 0;
  // Without quantiles the count is 0, and an empty range passes. A NaN among the orders fails.
  check.that(are_orders(orders, count), SSErrorQuantileOrderCount);
  if (order_stats) check.needs({SSParOrderStats});
  const bool stats_in_rows = order_stats && check.rows(SSParOrderStatsStorage);
  check.that(method & SSMethodFast, SSErrorMethod);
  const Observations<T> x = check.observations<T>(rows);
  if (check.status || (!quantiles && !order_stats)) return check.status;

  // Finding one quantile is faster than sorting, but not finding several.
  const bool sorts = order_stats || count > (x.n < 20000 ? 1 : std::int64_t(sizeof(T) / 2));
  return for_selected_variables(*task, x, threading, [&](std::int64_t i, std::int64_t, const Sample<T>& sample) {
    // One Ranks serves all orders of a variable, so once a rank has made it sort, the later ones
    // just read the sorted keys.
    Ranks<Key<T>> ranks(sample.keys, sample.room, x.n, sorts);
    for (std::int64_t k = 0; k < count; ++k) {
      // Order 0.25 of 10, 20, 30, 40 lies at 0.25 * 3 = 0.75, which gives 10 + 0.75 * 10 = 17.5.
      task->array<T>(SSParQuantiles)[i * count + k] = quantile(ranks, orders[k], x.n);
    }
    if (order_stats) write(ranks.sorted(), x, i, task->array<T>(SSParOrderStats), stats_in_rows);
  });
}

template <class T>
std::int32_t sort(SSTask* task, std::uint64_t method, const ThreaderTable* threading) {
  Checks check(task);
  check.needs({SSParSortedObs, SSParSortedObsStorage, SSParObsStorage});
  if (check.array<T>(SSParSortedObs) == check.array<T>(SSParObservations)) {  // in place
    // Each variable must go back to where it came from, or it would overwrite others that are
    // still to be read. So both layouts must agree in the SSRows bit, and no selection may pack
    // the results: if only variable 2 were selected, it would land on variable 0.
    check.that(!((check.integer(SSParObsStorage) ^ check.integer(SSParSortedObsStorage)) & SSRows),
               SSErrorSortedObsStorage);
    check.that(!check.has(SSParVarSelection), SSErrorSortInPlace);
  }
  const bool rows = check.rows(SSParObsStorage), sorted_in_rows = check.rows(SSParSortedObsStorage);
  check.that(method & SSMethodSort, SSErrorMethod);
  const Observations<T> x = check.observations<T>(rows);
  if (check.status) return check.status;

  return for_selected_variables(*task, x, threading, [&](std::int64_t i, std::int64_t, const Sample<T>& sample) {
    // The sorted keys may end in either buffer, so only the returned pointer tells where they are.
    const Key<T>* sorted = sort_keys(sample.keys, sample.room, x.n);
    write(sorted, x, i, task->array<T>(SSParSortedObs), sorted_in_rows);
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
// The estimates are ignored here; SSMethodSort in the method is what asks for sorting.
int32_t _kaddSSSort(SSTask* task, uint64_t, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::sort<double>(task, method, threading);
}
int32_t _kadsSSSort(SSTask* task, uint64_t, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::sort<float>(task, method, threading);
}
