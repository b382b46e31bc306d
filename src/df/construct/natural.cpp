// Natural cubic splines: two derivatives are continuous, and the slopes at the points solve a tridiagonal system.
#include "df/construct/cubic.hpp"
#include "df/construct/system.hpp"

namespace qor::df {
namespace {

template <class T>
class Natural {
 public:
  Natural(const DfTask& task, Ends ends)
      : task_(task),
        ends_(ends),
        x_(task),
        nx_(task.nx),
        last_(nx_ - 1),
        periodic_(ends.left == End::Periodic),
        one_cubic_(ends.left == End::NotAKnot && nx_ == 3),
        system_(nx_),
        reciprocal_({last_}),
        closing_({periodic_ ? nx_ : 0}) {}

  DfStatus run(const ThreaderTable* threading) {
    if (!system_ || !reciprocal_ || !closing_) return DfNoMemory;
    write_reciprocals(x_, 0, last_, reciprocal_.get());
    if (const DfStatus status = factor()) return status;
    const std::int64_t functions = function_count(task_), threads = std::min(thread_limit(threading), functions);
    return system_.solve_all(
        functions, threads_worth(threads, 3. * double(nx_ * functions)), threading,
        [&](std::int64_t j, T* side) { fill(j, side); }, [&](std::int64_t j, T* d) { write(j, d); });
  }

 private:
  // The unknowns are the slopes d at the points. With the lengths h and the mean slopes m of the intervals, pieces bend
  // alike where they meet if
  //   h[i] d[i-1] + 2 (h[i-1] + h[i]) d[i] + h[i-1] d[i+1] = 3 (h[i] m[i-1] + h[i-1] m[i]).
  // Rows of a uniform partition are divided by its step.
  T h(std::int64_t i) const { return x_.uniform ? T(1) : x_.length(i); }
  T m(const Values<T>& y, std::int64_t i) const { return (y[i + 1] - y[i]) * reciprocal_[i]; }
  Relation<T> end_row(std::int64_t function, bool left) const {
    const End rule = left ? ends_.left : ends_.right;
    const T* const bc = boundary_conditions<T>(task_);
    return relation(rule, EndView<T>(x_, values<T>(task_, function), nx_, left, rule, bc));
  }

  DfStatus factor() {
    T *below = system_.below(), *diagonal = system_.diagonal(), *above = system_.above();
    for (std::int64_t i = 1; i < last_; ++i) {
      below[i - 1] = h(i);
      diagonal[i] = 2 * (h(i - 1) + h(i));
      above[i] = h(i - 1);
    }
    if (periodic_) return factor_periodic();
    if (one_cubic_) below[0] = above[1] = 0, diagonal[1] = 1;
    const Relation<T> first = end_row(0, true), final = end_row(0, false);
    diagonal[0] = first.own;
    above[0] = first.next;
    diagonal[last_] = final.own;
    below[last_ - 1] = final.next;
    return system_.factor();
  }
  // The first and the last row but one take each other's place beyond the ends. The matrix without these corners is
  // solved, and the corners follow from its solution for `closing`. The last row only fills the system.
  DfStatus factor_periodic() {
    T *below = system_.below(), *diagonal = system_.diagonal(), *above = system_.above();
    const T end = h(last_ - 1);
    diagonal[0] = nx_ > 2 ? 2 * end + h(0) : T(1);
    above[0] = nx_ > 2 ? end : T(0);
    if (nx_ > 2) diagonal[last_ - 1] = 2 * end + h(nx_ - 3), above[last_ - 1] = 0;
    below[last_ - 1] = 0;
    diagonal[last_] = 1;
    std::fill_n(closing_.get(), nx_, T(0));
    if (nx_ > 2) closing_[0] = h(0), closing_[last_ - 1] = h(nx_ - 3);
    if (const DfStatus status = system_.factor()) return status;
    if (const DfStatus status = system_.solve(closing_.get(), 1)) return status;
    closing_factor_ = 1 / ((closing_[0] + 1) + closing_[last_ - 1]);
    return DfOk;
  }

  void fill(std::int64_t j, T* side) const {
    const Values<T> y = values<T>(task_, j);
    T before = m(y, 0);
    for (std::int64_t i = 1; i < last_; ++i) {
      const T after = m(y, i);
      side[i] = 3 * (h(i) * before + h(i - 1) * after);
      before = after;
    }
    if (one_cubic_) side[1] = 0;
    if (periodic_) {
      side[0] = nx_ > 2 ? 3 * (h(0) * m(y, last_ - 1) + h(last_ - 1) * m(y, 0)) : T(0);
      side[last_] = 0;
    } else {
      side[0] = end_row(j, true).sum;
      side[last_] = end_row(j, false).sum;
    }
  }

  void write(std::int64_t j, T* d) const {
    if (periodic_) {
      const T share = (d[0] + d[last_ - 1]) * closing_factor_;
      for (std::int64_t i = 0; i < last_; ++i) d[i] -= closing_[i] * share;
      d[last_] = d[0];
    }
    constexpr std::int64_t part = 256;
    for (std::int64_t i = 0; i < last_; i += part) {
      const std::int64_t count = std::min(part, last_ - i);
      T room[part + 1];
      const T* y = stretch(values<T>(task_, j), i, count + 1, room);
      write_pieces(count, y, d + i, reciprocal_.get() + i, coefficients<T>(task_, j) + 4 * i);
    }
  }

  const DfTask& task_;
  const Ends ends_;
  const Points<T> x_;
  const std::int64_t nx_, last_;
  const bool periodic_, one_cubic_;  // the second is flat in the middle: three points don't settle it
  System<T> system_;
  const Scratch<T, few> reciprocal_, closing_;
  T closing_factor_ = 0;
};

template <class T>
int construct(const DfTask* task, std::int64_t method, const ThreaderTable* threading) {
  if (!is_task_of<T>(task)) return DfNoTask;
  if (method != 0) return DfBadMethod;
  if (task->nx < 2 || (task->nx == 2 && task->bc_type == DfBcNotAKnot)) return DfBadPointCount;
  if (!valid_storage(task->y_hint)) return DfBadFunctionStorage;
  Ends ends;
  if (const DfStatus status = find_ends(*task, ends)) return status;
  if (ends.left == End::None) return DfBadBoundaryType;
  if (const DfStatus status = check_functions(*task)) return status;
  if (const DfStatus status = check_coefficients(*task, 4, task->nx - 1)) return status;
  if (ends.left == End::Periodic && task->nx > 3 && !all_periodic<T>(*task)) return DfNotPeriodic;
  return Natural<T>(*task, ends).run(threading);
}

}  // namespace
}  // namespace qor::df

int32_t qor_df_kernel_dDFNaturalCubicSpline1D(DfTask* task, int64_t, int64_t method, const ThreaderTable* threading) {
  return qor::df::construct<double>(task, method, threading);
}
int32_t qor_df_kernel_sDFNaturalCubicSpline1D(DfTask* task, int64_t, int64_t method, const ThreaderTable* threading) {
  return qor::df::construct<float>(task, method, threading);
}
