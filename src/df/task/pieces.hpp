// The spline of a task as interpolation and integration read it: its kind, and where its pieces begin and meet.
#pragma once
#include <cmath>
#include <initializer_list>
#include <optional>

#include "df/task/task.hpp"

namespace qor::df {

enum class Kind { Linear, Quadratic, Cubic, Knots, General, StepLeft, StepRight, LookUp };

// The splines there are, by order and type; those of order 5 and more are general.
struct Form {
  std::int64_t order;
  std::initializer_list<std::int64_t> types;  // none: any
  Kind kind;
};
inline constexpr Form forms[] = {
    {2, {}, Kind::Linear},
    {3, {0}, Kind::Quadratic},
    {3, {1}, Kind::Knots},                 // quadratic pieces that meet at knots between the points
    {4, {0, 2, 3, 4, 5, 9}, Kind::Cubic},  // however they were built
    // Functions without coefficients: constant pieces, continuous from the left or the right, and values at points.
    {0, {DfTypeStepLeft}, Kind::StepLeft},
    {0, {DfTypeStepRight}, Kind::StepRight},
    {0, {DfTypeLookUp}, Kind::LookUp}};

// Where callbacks stand for every site, a task without an order passes as general.
inline DfStatus find_kind(const DfTask& task, bool all_callbacks, Kind& kind) {
  for (const Form& form : forms) {
    if (task.order != form.order) continue;
    const auto *begin = form.types.begin(), *end = form.types.end();
    if (begin == end || std::find(begin, end, task.type) != end) return kind = form.kind, DfOk;
  }
  kind = Kind::General;
  return task.order >= 5 || (task.order == 0 && all_callbacks) ? DfOk : DfBadSplineType;
}

inline bool is_step(Kind kind) { return kind == Kind::StepLeft || kind == Kind::StepRight; }
inline bool has_coefficients(Kind kind) { return !is_step(kind) && kind != Kind::LookUp; }
// Whether piece i lies between the points i and i + 1.
inline bool on_intervals(Kind kind) { return has_coefficients(kind) && kind != Kind::Knots; }

// Whether what the spline is made of is there: the coefficients of its pieces, or the functions' values.
inline DfStatus check_spline(const DfTask& task, Kind kind) {
  if (!has_coefficients(kind)) return check_functions(task);
  return check_coefficients(task, task.order, kind == Kind::Knots ? task.nx : task.nx - 1);
}

// Point k of the partition, stored or at k equal steps from the first. Interval i begins at point i.
template <class T>
struct Points {
  const T* x;
  std::int64_t nx;
  bool uniform;
  T step = 0, reciprocal_step = 0;  // 0 when the points are stored

  explicit Points(const DfTask& task) : x(points<T>(task)), nx(task.nx), uniform(is_uniform(task)) {
    if (uniform) step = (x[1] - x[0]) / T(nx - 1), reciprocal_step = 1 / step;
  }
  T operator[](std::int64_t k) const { return uniform ? T(k) * step + x[0] : x[k]; }
  T first() const { return x[0]; }
  T last() const { return x[uniform ? 1 : nx - 1]; }
  T length(std::int64_t i) const { return uniform ? step : x[i + 1] - x[i]; }
  T reciprocal(std::int64_t i) const { return uniform ? reciprocal_step : 1 / (x[i + 1] - x[i]); }
  // How far a caller's number may lie from a point that is computed by steps, and still mean it: many roundings, but a
  // small part of a step.
  T tolerance() const {
    constexpr T roundings = std::is_same_v<T, double> ? T(0x1p-40) : T(0x1p-12);
    return uniform ? std::min(roundings * std::max(std::abs(x[0]), std::abs(x[1])), step / 8) : T(0);
  }
};

// The reciprocal lengths of a stretch of intervals.
template <class T>
void write_reciprocals(const Points<T>& points, std::int64_t first, std::int64_t count, T* reciprocal) {
  if (points.uniform) return void(std::fill_n(reciprocal, count, points.reciprocal_step));
  const T* x = points.x + first;
  for (std::int64_t i = 0; i < count; ++i) reciprocal[i] = 1 / (x[i + 1] - x[i]);
}

// The knots of a quadratic spline between knots: knot k lies between the points k - 1 and k, 1 <= k < nx. The internal
// conditions hold all knots, beginning and ending with the partition's ends (or the inner ones alone); the first and
// the last inner knot of equally spaced ones; or nothing, and then the knots lie in the middle.
template <class T>
class Knots {
 public:
  Knots(const DfTask& task, const Points<T>& points) : points_(points), ic_(internal_conditions<T>(task)) {
    if (!ic_) {
      layout_ = Layout::Middle;
    } else if ((task.ic_type & DfIcEvenKnots) == DfIcEvenKnots) {
      layout_ = Layout::Even;
      if (task.nx > 2) step_ = (ic_[1] - ic_[0]) / T(task.nx - 2);
    } else if (task.nx > 2 ? !(ic_[1] < points_[1]) : ic_[0] > points_[0]) {
      --ic_;  // the inner knots alone
    }
  }
  T operator[](std::int64_t k) const {
    switch (layout_) {
      case Layout::Middle:
        return (points_[k - 1] + points_[k]) * T(0.5);
      case Layout::Even:
        return points_.nx > 2 ? T(k - 1) * step_ + ic_[0] : ic_[1];
      default:
        return ic_[k];
    }
  }

 private:
  enum class Layout { Vector, Even, Middle };
  Points<T> points_;
  const T* ic_;
  Layout layout_ = Layout::Vector;
  T step_ = 0;
};

// Where a site lies, seen from the partition.
enum Side { Left, Inside, Right };

// Finds the piece on which a site lies. Piece i begins at point i, or at knot i, and a constant piece has the value of
// point i: from the right it reaches from there to the next point, from the left from the point before. Sites outside
// the partition lie on the first or the last piece. Any cell gives a piece that exists.
template <class T>
class Pieces {
 public:
  Pieces(const DfTask& task, Kind kind) : kind_(kind), points_(task) {
    if (kind == Kind::Knots) knots_.emplace(task, points_);
  }
  const Points<T>& points() const { return points_; }
  const Knots<T>& knots() const { return *knots_; }

  std::int64_t interval(std::int64_t cell) const { return std::clamp<std::int64_t>(cell, 1, points_.nx - 1) - 1; }

  // The last point ends the piece before it, also for a step function from the right.
  std::int64_t find(T site, std::int64_t cell) const {
    const std::int64_t i = interval(cell), last = points_.nx - 1;
    switch (kind_) {
      case Kind::Knots:
        return i + (site >= (*knots_)[i + 1]);
      case Kind::StepLeft:
        return cell <= 0 ? 0 : cell > last ? last : i + (site != points_[i]);
      case Kind::StepRight:
        return cell > last ? last : i;
      default:
        return i;
    }
  }
  // The same for a value: a step function from the right has its last one at the last point alone.
  std::int64_t find_value(T site, std::int64_t cell) const {
    return kind_ == Kind::StepRight && site == points_.last() ? points_.nx - 1 : find(site, cell);
  }
  // What a caller who evaluates the site is told: the interval of a step function from the left, unless it is continued
  // on the right, and the cell of a look-up.
  std::int64_t find_for_caller(T site, std::int64_t cell, Side side) const {
    if (kind_ == Kind::LookUp) return cell;
    return kind_ == Kind::StepLeft && side != Right ? interval(cell) : find_value(site, cell);
  }

 private:
  Kind kind_;
  Points<T> points_;
  std::optional<Knots<T>> knots_;
};

}  // namespace qor::df
