// Linear splines: the value at each point and the slope to the next.
#include "df/construct/ends.hpp"
#include "df/construct/interval_blocks.hpp"
#include "df/task/pieces.hpp"

namespace qor::df {
namespace {

// The pieces of a stretch of intervals; slope(rise, i) knows the length of interval i.
template <class T>
void write_pieces(std::int64_t count, const Values<T>& y, auto slope, T* c) {
  const auto write = [=](auto y, T* __restrict c) {
    for (std::int64_t i = 0; i < count; ++i) {
      c[2 * i] = y[i];
      c[2 * i + 1] = slope(y[i + 1] - y[i], i);
    }
  };
  y.step == 1 ? write(y.first, c) : write(y, c);
}

// The reciprocals of the lengths are formed once for all functions of a block, or on the way for a single one.
template <class T>
void construct_block(const DfTask& task, const Points<T>& x, const Block& block) {
  constexpr std::int64_t part = 256;
  const bool single = block.function_end - block.function == 1 && !x.uniform;
  for (std::int64_t begin = block.interval; begin < block.interval_end; begin += part) {
    const std::int64_t count = std::min(part, block.interval_end - begin);
    T reciprocal[part];
    if (!single) write_reciprocals(x, begin, count, reciprocal);
    const auto by_stored = [h = &reciprocal[0]](T rise, std::int64_t i) { return rise * h[i]; };
    const auto by_formed = [x = x.x + begin](T rise, std::int64_t i) { return rise * (1 / (x[i + 1] - x[i])); };
    for (std::int64_t j = block.function; j < block.function_end; ++j) {
      const Values<T> y = values<T>(task, j).from(begin);
      T* c = coefficients<T>(task, j) + 2 * begin;
      single ? write_pieces(count, y, by_formed, c) : write_pieces(count, y, by_stored, c);
    }
  }
}

template <class T>
int construct(const DfTask* task, std::int64_t method, const ThreaderTable* threading) {
  if (!is_task_of<T>(task)) return DfNoTask;
  const std::int64_t nx = task->nx, functions = function_count(*task);
  if (method != 0) return DfBadMethod;
  if (nx < 2) return DfBadPointCount;
  if (!valid_storage(task->y_hint)) return DfBadFunctionStorage;
  if (const DfStatus status = check_functions(*task)) return status;
  if (const DfStatus status = check_coefficients(*task, 2, nx - 1)) return status;
  if (task->bc_type == DfBcPeriodic && !all_periodic<T>(*task)) return DfNotPeriodic;

  Points<T> x(*task);
  if (x.uniform) {
    x.reciprocal_step = T(nx - 1) / (x.last() - x.first());  // rounded once
  } else if (functions * nx <= 127) {                        // here a slope is a true quotient
    const auto quotient = [x = x.x](T rise, std::int64_t i) { return rise / (x[i + 1] - x[i]); };
    for (std::int64_t j = 0; j < functions; ++j) {
      write_pieces(nx - 1, values<T>(*task, j), quotient, coefficients<T>(*task, j));
    }
    return DfOk;
  }
  for_each_block(*task, {.intervals = 1024, .nanoseconds = 0.7}, threading,
                 [&](const Block& block) { construct_block(*task, x, block); });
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
