// The weighted median of every variable, or another quantile: that of the first order in the task.
#include "vs/ss/order/variables.hpp"
#include "vs/ss/order/weighted_quantile.hpp"

namespace qor::vs::ss {
namespace {

// Variables are done one after another in the calling thread, so a single piece of memory serves
// them all.
template <class T>
std::int32_t weighted_medians(SSTask* task) {
  Checks check(task);
  const Observations<T> x = check.observations<T>(check.integer(SSParObsStorage) == SSRows);
  const T* const weights = check.array<T>(SSParWeights);
  const T* const order = check.array<T>(SSParQuantileOrders);
  check.needs({SSParQuantiles});
  // The order is read only if every check before passed.
  check.that(check.status || are_orders(order, 1), SSErrorQuantileOrderCount);
  if (check.status) return check.status;

  // Room for n pairs of key and weight and as many again for sorting; each variable overwrites it.
  const Buffer<Weighed<T>> memory({2, x.n});
  if (!memory) return SSErrorMemory;
  for (std::int64_t j = 0; j < x.p; ++j) {
    const auto value = [&](std::int64_t i) { return x(i, j); };
    // Values 1, 2, 3, 4 with weights 1, 1, 1, 3 and order 0.5 reach half the weight, 3 of 6,
    // exactly at value 3, which gives the midpoint 3.5.
    task->array<T>(SSParQuantiles)[j] = weighted_quantile(value, weights, x.n, *order, memory.get());
  }
  return SSOk;
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSWMedian(SSTask* task, uint64_t, uint64_t, const ThreaderTable*) {
  return qor::vs::ss::weighted_medians<double>(task);
}
int32_t _kadsSSWMedian(SSTask* task, uint64_t, uint64_t, const ThreaderTable*) {
  return qor::vs::ss::weighted_medians<float>(task);
}
