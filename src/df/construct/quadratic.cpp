// Quadratic splines: a piece on each interval between points, or pieces around the points that meet at knots between
// them.
#include <cmath>

#include "df/construct/ends.hpp"
#include "df/construct/system.hpp"
#include "df/task/pieces.hpp"

namespace qor::df {
namespace {

// The boundary condition is the first piece's value in the middle of its interval; every other middle follows from the
// one before.
template <class T>
void construct_on_intervals(const DfTask& task, std::int64_t function) {
  const Values<T> y = values<T>(task, function);
  const T* x = points<T>(task);
  const std::int64_t last = task.nx - 1;
  T* c = coefficients<T>(task, function);
  T middle = boundary_conditions<T>(task)[0];
  if (is_uniform(task)) {
    const T half = (x[1] - x[0]) * T(0.5) * (1 / T(last)), square = half * half;
    const T over_half = 1 / half, over_square = 1 / square;
    for (std::int64_t i = 0; i < last; ++i, c += 3) {
      c[0] = y[i];
      c[2] = ((y[i] - (middle + middle)) + y[i + 1]) * T(0.5) * over_square;
      c[1] = (middle - (c[2] * square + y[i])) * over_half;
      if (i + 1 < last) middle = (y[i] + y[i + 2]) * T(0.25) + (y[i + 1] * T(1.5) - middle);
    }
    return;
  }
  for (std::int64_t i = 0; i < last; ++i, c += 3) {
    const T h = x[i + 1] - x[i], square = (h * T(0.5)) * (h * T(0.5));
    c[0] = y[i];
    c[2] = ((y[i] - (middle + middle)) + y[i + 1]) * T(0.5) / square;
    c[1] = (middle - (square * c[2] + y[i])) * 2 / h;
    if (i + 1 < last) {
      const T next = x[i + 2] - x[i + 1];
      const T sum = (3 * y[i + 1] + y[i]) / h + (3 * y[i + 1] + y[i + 2]) / next;
      middle = next * T(0.25) * sum - middle * next / h;
    }
  }
}

// Knots must lie between the points, one in each interval. A whole list begins and ends with the partition's ends,
// which a uniform partition meets only nearly.
template <class T>
bool knots_fit(const DfTask& task, const Points<T>& x) {
  const std::int64_t nx = x.nx;
  if (const T* ic = internal_conditions<T>(task)) {
    const T tolerance = x.tolerance();
    if ((task.ic_type & DfIcEvenKnots) == DfIcEvenKnots) {
      if (!(ic[0] > x[0] || nx == 2) || !(ic[1] < x[nx - 1])) return false;
    } else if (!(std::abs(ic[0] - x[0]) <= tolerance) ||
               !(std::abs(ic[nx] - x[nx - 1]) <= tolerance || ic[nx] == x.last())) {
      return false;
    }
  }
  const Knots<T> knots(task, x);
  for (std::int64_t k = 1; k < nx; ++k) {
    if (!(x[k - 1] < knots[k] && knots[k] < x[k])) return false;
  }
  return true;
}

template <class T>
DfStatus construct_between_knots(const DfTask& task, Ends ends) {
  const Points<T> x(task);
  if (!knots_fit(task, x)) return DfNoInternalConditions;
  const Knots<T> knots(task, x);
  const std::int64_t nx = task.nx, last = nx - 1;
  const T* bc = boundary_conditions<T>(task);

  // The parts of an interval before and after its knot.
  const auto before = [&](std::int64_t i) { return knots[i + 1] - x[i]; };
  const auto after = [&](std::int64_t i) { return x[i + 1] - knots[i + 1]; };

  // The unknowns are the slopes d at the points. Two pieces meet at their knot in value and in slope, which is then
  //   s[i] = (2 rise[i] - before[i] d[i] - after[i] d[i+1]) / length[i].
  // Piece i bends alike on both sides of its point:
  //   (s[i] - d[i]) / before[i] = (d[i] - s[i-1]) / after[i-1].
  // Row i is this, multiplied by length[i-1] length[i] / (length[i-1] + length[i]).
  System<T> system(task, nullptr, 2);
  if (!system) return DfNoMemory;
  T *const to_left = system.more(0), *const to_right = system.more(1);
  T *below = system.below(), *diagonal = system.diagonal(), *above = system.above();
  for (std::int64_t i = 1; i < last; ++i) {
    const T both = x[i + 1] - x[i - 1];
    to_left[i] = x.length(i) / (after(i - 1) * both);
    to_right[i] = x.length(i - 1) / (both * before(i));
    below[i - 1] = before(i - 1) * to_left[i];
    above[i] = to_right[i] * after(i);
    diagonal[i] = (above[i] + 2) + below[i - 1];
  }
  const T first_part = after(0) / x.length(0), last_part = after(last - 1) / x.length(last - 1);
  const bool left_slope = ends.left == End::First, right_slope = ends.right == End::First;
  diagonal[0] = left_slope ? T(1) : 2 - first_part;
  above[0] = left_slope ? T(0) : first_part;
  diagonal[last] = right_slope ? T(1) : last_part + 1;
  below[last - 1] = right_slope ? T(0) : 1 - last_part;
  if (const DfStatus status = system.factor()) return status;

  const auto fill = [=](std::int64_t, const T* y, T* side) {
    const auto rise = [&](std::int64_t i) { return y[i + 1] - y[i]; };
    side[0] = left_slope ? bc[0] : 2 * rise(0) / x.length(0) - before(0) * bc[0];
    for (std::int64_t i = 1; i < last; ++i) side[i] = 2 * (to_right[i] * rise(i) + to_left[i] * rise(i - 1));
    side[last] = right_slope ? bc[1] : after(last - 1) * bc[1] + 2 * rise(last - 1) / x.length(last - 1);
  };
  const auto write = [=, &task](std::int64_t j, const T* y, const T* d) {
    T* c = coefficients<T>(task, j);
    for (std::int64_t i = 0; i < nx; ++i) {
      c[3 * i] = y[i];
      c[3 * i + 1] = d[i];
      if (i == last) break;
      const T h = x.length(i), twice = h + h, rise = y[i + 1] - y[i];
      c[3 * i + 2] = (d[i + 1] - d[i]) / twice + ((rise + rise) - (d[i] + d[i + 1]) * h) / (before(i) * twice);
    }
    const T h = x.length(last - 1), part = after(last - 1), rise = y[last] - y[last - 1];
    c[3 * last + 2] = c[3 * last - 1] + (rise - T(0.5) * h * (d[last] + d[last - 1])) / ((part - h) * part);
  };
  system.solve_all(fill, write);
  return DfOk;
}

template <class T>
int construct(const DfTask* task) {
  if (!is_task_of<T>(task)) return DfNoTask;
  if (!valid_storage(task->y_hint)) return DfBadFunctionStorage;
  if (task->type != 0 && task->type != DfTypeKnots) return DfBadMethod;
  const bool between_knots = task->type == DfTypeKnots;
  Ends ends = {};
  if (!between_knots) {
    if (task->bc_type != DfBcMiddle) return DfBadBoundaryType;
  } else {
    if (!(task->ic_type & DfIcKnots)) return DfBadInternalType;
    find_ends(*task, ends);
    if (ends.left != End::First && ends.left != End::Second) return DfBadBoundaryType;
  }
  if (!task->bc) return DfNoBoundaryConditions;
  if (const DfStatus status = check_functions(*task)) return status;
  if (const DfStatus status = check_coefficients(*task, 3, between_knots ? task->nx : task->nx - 1)) return status;
  if (between_knots) return construct_between_knots<T>(*task, ends);
  for (std::int64_t j = 0; j < function_count(*task); ++j) construct_on_intervals<T>(*task, j);
  return DfOk;
}

}  // namespace
}  // namespace qor::df

int32_t qor_df_kernel_dDFQuadraticSpline1D(DfTask* task, int64_t, int64_t, const ThreaderTable*) {
  return qor::df::construct<double>(task);
}
int32_t qor_df_kernel_sDFQuadraticSpline1D(DfTask* task, int64_t, int64_t, const ThreaderTable*) {
  return qor::df::construct<float>(task);
}
