// The spline of a task as interpolation and integration read it: its kind, and where its pieces begin and meet.
#pragma once
#include <optional>

#include "df/task/task.hpp"

namespace qor::df {

enum class Kind {
  Linear,
  Quadratic,
  Cubic,
  Knots,    // quadratic pieces that meet at knots between the points
  General,  // order 5 or more
  StepLeft,
  StepRight,  // constant pieces, continuous from the left or from the right
  LookUp
};

inline bool has_coefficients(Kind kind) { return kind <= Kind::General; }

// The kind by order and type. Where callbacks stand for every site, a task without an order passes as general.
inline DfStatus find_kind(const DfTask& task, bool all_callbacks, Kind& kind) {
  switch (task.order) {
    case 0:
      if (task.type == 6) return kind = Kind::LookUp, DfOk;
      if (task.type == 7) return kind = Kind::StepRight, DfOk;
      if (task.type == 8) return kind = Kind::StepLeft, DfOk;
      kind = Kind::General;
      return all_callbacks ? DfOk : DfBadSplineType;
    case 2:
      return kind = Kind::Linear, DfOk;
    case 3:
      kind = task.type == 0 ? Kind::Quadratic : Kind::Knots;
      return task.type == 0 || task.type == 1 ? DfOk : DfBadSplineType;
    case 4: {
      kind = Kind::Cubic;
      const bool cubic = task.type == 0 || (task.type >= 2 && task.type <= 5) || task.type == 9;
      return cubic ? DfOk : DfBadSplineType;
    }
    default:
      return kind = Kind::General, task.order >= 5 ? DfOk : DfBadSplineType;
  }
}

// Whether what the spline is made of is there: the coefficients of its pieces, or the functions' values.
inline DfStatus check_spline(const DfTask& task, Kind kind) {
  if (!has_coefficients(kind)) return check_functions(task);
  return check_coefficients(task, task.order, kind == Kind::Knots ? task.nx : task.nx - 1);
}

// Point k of the partition, stored or at k equal steps from the first.
template <class T>
struct Points {
  const T* x;
  std::int64_t nx;
  bool uniform;
  T step;  // 0 when the points are stored

  explicit Points(const DfTask& task) : x(points<T>(task)), nx(task.nx), uniform(is_uniform(task)), step(0) {
    if (uniform) step = (x[1] - x[0]) / T(nx - 1);
  }
  T operator[](std::int64_t k) const { return uniform ? T(k) * step + x[0] : x[k]; }
  T first() const { return x[0]; }
  T last() const { return x[uniform ? 1 : nx - 1]; }
};

// The knots of a quadratic spline between knots: knot k lies between the points k - 1 and k, 1 <= k < nx. The internal
// conditions hold all knots, beginning and ending with the partition's ends (or the inner ones alone); the first and
// the last inner knot of equally spaced ones; or nothing, and then the knots lie in the middle.
template <class T>
class Knots {
 public:
  Knots(const DfTask& task, const Points<T>& points) : points_(points), ic_(internal_conditions<T>(task)) {
    if (!ic_) {
      layout_ = Layout::Middle;
    } else if ((task.ic_type & 12) == 12) {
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

// Finds the piece on which a site lies; for step functions the point whose value holds there. Sites outside the
// partition lie on the first or the last piece. Any cell gives a piece that exists.
template <class T>
class Pieces {
 public:
  Pieces(const DfTask& task, Kind kind) : kind_(kind), points_(task) {
    if (kind == Kind::Knots) knots_.emplace(task, points_);
  }
  const Points<T>& points() const { return points_; }
  const Knots<T>& knots() const { return *knots_; }

  std::int64_t find(T site, std::int64_t cell) const {
    const std::int64_t nx = points_.nx, interval = std::clamp<std::int64_t>(cell, 1, nx - 1) - 1;
    switch (kind_) {
      case Kind::Knots:
        return interval + (site >= (*knots_)[interval + 1]);
      case Kind::StepLeft:
        return cell <= 0 ? 0 : cell >= nx ? nx - 1 : interval + (site != points_[interval]);
      case Kind::StepRight:
        return cell >= nx ? nx - 1 : interval;
      default:
        return interval;
    }
  }

 private:
  Kind kind_;
  Points<T> points_;
  std::optional<Knots<T>> knots_;
};

}  // namespace qor::df
