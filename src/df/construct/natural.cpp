// Natural cubic splines: two derivatives are continuous, and the slopes at the points solve a tridiagonal system.
#include "df/construct/cubic.hpp"
#include "df/construct/system.hpp"

namespace qor::df {
namespace {

template <class T>
int construct(const DfTask* task, std::int64_t method, const ThreaderTable* threading) {
  if (!task) return DfNoTask;
  const std::int64_t nx = task->nx, last = nx - 1;
  if (method != 0) return DfBadMethod;
  if (nx < 2 || (nx == 2 && task->bc_type == DfBcNotAKnot)) return DfBadPointCount;
  if (!valid_storage(task->y_hint)) return DfBadFunctionStorage;
  Ends ends;
  if (const DfStatus status = find_ends(*task, ends)) return status;
  if (ends.left == End::None) return DfBadBoundaryType;
  if (const DfStatus status = check_functions(*task)) return status;
  if (const DfStatus status = check_coefficients(*task, 4, last)) return status;
  const bool periodic = ends.left == End::Periodic;
  if (periodic && nx > 3 && !all_periodic<T>(*task)) return DfNotPeriodic;

  const Points<T> x(*task);
  const auto end_row = [&](std::int64_t function, bool left) {
    const End rule = left ? ends.left : ends.right;
    return relation(rule, EndView<T>(x, values<T>(*task, function), nx, left, rule, boundary_conditions<T>(*task)));
  };
  System<T> system(nx);
  const Scratch<T, few> reciprocal({last}), closing({periodic ? nx : 0});
  if (!system || !reciprocal || !closing) return DfNoMemory;
  write_reciprocals(x, 0, last, reciprocal.get());

  // The unknowns are the slopes d at the points. With the lengths h and the mean slopes m of the intervals, pieces bend
  // alike where they meet if
  //   h[i] d[i-1] + 2 (h[i-1] + h[i]) d[i] + h[i-1] d[i+1] = 3 (h[i] m[i-1] + h[i-1] m[i]).
  // Rows of a uniform partition are divided by its step.
  const auto h = [&](std::int64_t i) { return x.uniform ? T(1) : x.length(i); };
  T *below = system.below(), *diagonal = system.diagonal(), *above = system.above();
  for (std::int64_t i = 1; i < last; ++i) {
    below[i - 1] = h(i);
    diagonal[i] = 2 * (h(i - 1) + h(i));
    above[i] = h(i - 1);
  }
  const bool one_cubic = ends.left == End::NotAKnot && nx == 3;  // flat in the middle: three points don't settle it
  if (one_cubic) below[0] = above[1] = 0, diagonal[1] = 1;
  if (periodic) {
    // The first and the last row but one take each other's place beyond the ends. The matrix without these corners is
    // solved, and the corners follow from its solution for `closing`. The last row only fills the system.
    const T end = h(last - 1);
    diagonal[0] = nx > 2 ? 2 * end + h(0) : T(1);
    above[0] = nx > 2 ? end : T(0);
    if (nx > 2) diagonal[last - 1] = 2 * end + h(nx - 3), above[last - 1] = 0;
    below[last - 1] = 0;
    diagonal[last] = 1;
    std::fill_n(closing.get(), nx, T(0));
    if (nx > 2) closing[0] = h(0), closing[last - 1] = h(nx - 3);
  } else {
    const Relation<T> first = end_row(0, true), final = end_row(0, false);
    diagonal[0] = first.own;
    above[0] = first.next;
    diagonal[last] = final.own;
    below[last - 1] = final.next;
  }
  if (const DfStatus status = system.factor()) return status;
  T factor = 0;
  if (periodic) {
    if (const DfStatus status = system.solve(closing.get(), 1)) return status;
    factor = 1 / ((closing[0] + 1) + closing[last - 1]);
  }

  const auto slope = [&](const Values<T>& y, std::int64_t i) { return (y[i + 1] - y[i]) * reciprocal[i]; };
  const auto fill = [&](std::int64_t j, T* side) {
    const Values<T> y = values<T>(*task, j);
    T before = slope(y, 0);
    for (std::int64_t i = 1; i < last; ++i) {
      const T m = slope(y, i);
      side[i] = 3 * (h(i) * before + h(i - 1) * m);
      before = m;
    }
    if (one_cubic) side[1] = 0;
    if (periodic) {
      side[0] = nx > 2 ? 3 * (h(0) * slope(y, last - 1) + h(last - 1) * slope(y, 0)) : T(0);
      side[last] = 0;
    } else {
      side[0] = end_row(j, true).sum;
      side[last] = end_row(j, false).sum;
    }
  };
  const auto write = [&](std::int64_t j, T* d) {
    if (periodic) {
      const T share = (d[0] + d[last - 1]) * factor;
      for (std::int64_t i = 0; i < last; ++i) d[i] -= closing[i] * share;
      d[last] = d[0];
    }
    constexpr std::int64_t part = 256;
    for (std::int64_t i = 0; i < last; i += part) {
      const std::int64_t count = std::min(part, last - i);
      T room[part + 1];
      const T* y = stretch(values<T>(*task, j), i, count + 1, room);
      write_pieces(count, y, d + i, reciprocal.get() + i, coefficients<T>(*task, j) + 4 * i);
    }
  };
  const std::int64_t functions = function_count(*task), threads = std::min(thread_limit(threading), functions);
  return system.solve_all(functions, threads_worth(threads, 3. * double(nx * functions)), threading, fill, write);
}

}  // namespace
}  // namespace qor::df

int32_t qor_df_kernel_dDFNaturalCubicSpline1D(DfTask* task, int64_t, int64_t method, const ThreaderTable* threading) {
  return qor::df::construct<double>(task, method, threading);
}
int32_t qor_df_kernel_sDFNaturalCubicSpline1D(DfTask* task, int64_t, int64_t method, const ThreaderTable* threading) {
  return qor::df::construct<float>(task, method, threading);
}
