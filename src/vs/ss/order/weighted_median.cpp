// The weighted median of every variable, or another quantile: that of the first order in the task.
#include "vs/ss/order/weighted_median.hpp"

#include "vs/ss/order/variables.hpp"

namespace qor::vs::ss {
namespace {

template <class T>
std::int32_t weighted_medians(SSTask* task) {
  Checks check(task);
  check.observations();
  check.needs({SSParObsStorage, SSParWeights, SSParQuantileOrders, SSParQuantiles});
  if (check.status) return check.status;
  const std::int64_t p = task->integer(SSParDimension), n = task->integer(SSParObsCount);
  const bool rows = task->integer(SSParObsStorage) == SSRows;
  const Buffer<Weighed<T>> memory({2, n});
  if (!memory) return SSErrorMemory;
  for (std::int64_t j = 0; j < p; ++j) {
    const Variable<const T> x = variable(task->array<const T>(SSParObservations), rows, p, n, j);
    for (std::int64_t i = 0; i < n; ++i) memory[i] = {key(x[i]), task->array<const T>(SSParWeights)[i]};
    task->array<T>(SSParQuantiles)[j] =
        weighted_quantile(memory.get(), memory.get() + n, n, task->array<const T>(SSParQuantileOrders)[0]);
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
