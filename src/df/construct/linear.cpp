// Linear splines: the value at each point and the slope to the next.
#include "df/construct/ends.hpp"
#include "df/construct/interval_blocks.hpp"

namespace qor::df {
namespace {

constexpr std::int64_t block_intervals = 1024;

// The reciprocals of the lengths serve all functions of a block.
template <class T>
void construct_block(const DfTask& task, T uniform_reciprocal, const Block& block) {
  const std::int64_t intervals = block.interval_end - block.interval;
  T reciprocal[block_intervals];
  if (is_uniform(task)) {
    std::fill_n(reciprocal, intervals, uniform_reciprocal);
  } else {
    const T* x = points<T>(task) + block.interval;
    for (std::int64_t k = 0; k < intervals; ++k) reciprocal[k] = 1 / (x[k + 1] - x[k]);
  }
  for (std::int64_t j = block.function; j < block.function_end; ++j) {
    const Values<T> y = values<T>(task, j);
    T* c = coefficients<T>(task, j) + 2 * block.interval;
    T value = y[block.interval];
    for (std::int64_t k = 0; k < intervals; ++k) {
      const T next = y[block.interval + k + 1];
      c[2 * k] = value;
      c[2 * k + 1] = (next - value) * reciprocal[k];
      value = next;
    }
  }
}

template <class T>
int construct(const DfTask* task, std::int64_t method, const ThreaderTable* threading) {
  if (!task) return DfNoTask;
  const std::int64_t nx = task->nx, functions = function_count(*task);
  if (method != 0) return DfBadMethod;
  if (nx < 2) return DfBadPointCount;
  if (!valid_storage(task->y_hint)) return DfBadFunctionStorage;
  if (const DfStatus status = check_functions(*task)) return status;
  if (const DfStatus status = check_coefficients(*task, 2, nx - 1)) return status;
  if (task->bc_type == DfBcPeriodic && !all_periodic<T>(*task)) return DfNotPeriodic;

  const T* x = points<T>(*task);
  const T reciprocal = is_uniform(*task) ? T(nx - 1) / (x[1] - x[0]) : T(0);
  if (functions * nx <= 127 && !is_uniform(*task)) {  // here a slope is a true quotient
    for (std::int64_t j = 0; j < functions; ++j) {
      const Values<T> y = values<T>(*task, j);
      T* c = coefficients<T>(*task, j);
      for (std::int64_t k = 0; k < nx - 1; ++k) {
        c[2 * k] = y[k];
        c[2 * k + 1] = (y[k + 1] - y[k]) / (x[k + 1] - x[k]);
      }
    }
    return DfOk;
  }
  for_each_block(*task, block_intervals, 4, threading,
                 [&](const Block& block) { construct_block(*task, reciprocal, block); });
  return DfOk;
}

}  // namespace
}  // namespace qor::df

int32_t qor_df_kernel_dDFLinearSpline1D(DfTask* task, int64_t, int64_t method, const ThreaderTable* threading) {
  return qor::df::construct<double>(task, method, threading);
}
int32_t qor_df_kernel_sDFLinearSpline1D(DfTask* task, int64_t, int64_t method, const ThreaderTable* threading) {
  return qor::df::construct<float>(task, method, threading);
}
