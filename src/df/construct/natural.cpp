// Natural cubic splines: two derivatives are continuous, and the slopes at the points solve a tridiagonal system.
#include <cmath>

#include "df/construct/cubic.hpp"
#include "df/construct/system.hpp"

namespace qor::df {
namespace {

template <class T>
class Natural {
 public:
  Natural(const DfTask& task, Ends ends, const ThreaderTable* threading)
      : task_(task),
        ends_(ends),
        x_(task),
        nx_(task.nx),
        last_(nx_ - 1),
        periodic_(ends.left == End::Periodic),
        one_cubic_(ends.left == End::NotAKnot && nx_ == 3),
        system_(task, threading, periodic_ ? 2 : 1),
        reciprocal_(system_.more(0)),
        closing_(system_.more(1)) {}

  DfStatus run() {
    if (!system_) return DfNoMemory;
    write_reciprocals(x_, 0, last_, reciprocal_);
    if (ends_.left == End::NotAKnot && nx_ == 4 && !x_.uniform) return construct_through_four();
    if (const DfStatus status = factor()) return status;
    system_.solve_all([&](std::int64_t, const T* y, T* side) { fill(y, side); },
                      [&](std::int64_t j, const T* y, T* d) { write(y, d, coefficients<T>(task_, j)); });
    return DfOk;
  }

 private:
  // The unknowns are the slopes d at the points. With the lengths h and the mean slopes m of the intervals, pieces bend
  // alike where they meet if
  //   h[i] d[i-1] + 2 (h[i-1] + h[i]) d[i] + h[i-1] d[i+1] = 3 (h[i] m[i-1] + h[i-1] m[i]).
  // Rows of a uniform partition are divided by its step.
  T h(std::int64_t i) const { return x_.uniform ? T(1) : x_.length(i); }
  T m(const T* y, std::int64_t i) const { return (y[i + 1] - y[i]) * reciprocal_[i]; }
  Relation<T> end_row(const Values<T>& y, bool left) const {
    const End rule = left ? ends_.left : ends_.right;
    const T* const bc = boundary_conditions<T>(task_);
    return relation(rule, EndView<T>(x_, y, nx_, left, rule, bc));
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
    const Values<T> y = values<T>(task_, 0);  // any will do: a row's own part is the same for all
    const Relation<T> first = end_row(y, true), final = end_row(y, false);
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
    std::fill_n(closing_, nx_, T(0));
    if (nx_ > 2) closing_[0] = h(0), closing_[last_ - 1] = h(nx_ - 3);
    if (const DfStatus status = system_.factor()) return status;
    if (const DfStatus status = system_.solve(closing_, 1)) return status;
    closing_factor_ = 1 / ((closing_[0] + 1) + closing_[last_ - 1]);
    return DfOk;
  }

  void fill(const T* y, T* side) const {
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
      side[0] = end_row({y, 1}, true).sum;
      side[last_] = end_row({y, 1}, false).sum;
    }
  }

  void write(const T* y, T* d, T* c) const {
    if (periodic_) {
      const T share = (d[0] + d[last_ - 1]) * closing_factor_;
      for (std::int64_t i = 0; i < last_; ++i) d[i] -= closing_[i] * share;
      d[last_] = d[0];
    }
    write_pieces(last_, y, d, reciprocal_, c);
  }

  // Without a knot, one cubic goes through four points. It comes from divided differences, since the system loses all
  // digits where the inner two points nearly meet.
  DfStatus construct_through_four() const {
    const T h0 = h(0), h1 = h(1), h2 = h(2);
    if (std::isinf(reciprocal_[0] + reciprocal_[1] + reciprocal_[2])) return DfSolverFailed;  // points that coincide
    for (std::int64_t j = 0; j < function_count(task_); ++j) {
      T room[4];
      const T* const y = stretch(values<T>(task_, j), 0, 4, room);
      const T m0 = m(y, 0), m1 = m(y, 1), m2 = m(y, 2);
      const T left = (m1 - m0) / (h0 + h1), right = (m2 - m1) / (h1 + h2), third = (right - left) / (h0 + h1 + h2);
      T d[] = {m0 - h0 * (left - third * (h0 + h1)), m0 + h0 * (left - third * h1), m2 - h2 * (right + third * h1),
               m2 + h2 * (right + third * (h1 + h2))};
      write(y, d, coefficients<T>(task_, j));
    }
    return DfOk;
  }

  const DfTask& task_;
  const Ends ends_;
  const Points<T> x_;
  const std::int64_t nx_, last_;
  const bool periodic_, one_cubic_;  // the second is flat in the middle: three points don't settle it
  System<T> system_;
  T *const reciprocal_, *const closing_;  // the second for periodic ends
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
  return Natural<T>(*task, ends, threading).run();
}

}  // namespace
}  // namespace qor::df

int32_t qor_df_kernel_dDFNaturalCubicSpline1D(DfTask* task, int64_t, int64_t method, const ThreaderTable* threading) {
  return qor::df::construct<double>(task, method, threading);
}
int32_t qor_df_kernel_sDFNaturalCubicSpline1D(DfTask* task, int64_t, int64_t method, const ThreaderTable* threading) {
  return qor::df::construct<float>(task, method, threading);
}
