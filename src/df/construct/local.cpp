// Cubic splines whose slopes come from the neighbourhood of each point: estimated by the rules of Akima, Bessel or
// Hyman, or given by the caller (Hermite).
#include <cmath>

#include "df/construct/cubic.hpp"
#include "df/construct/interval_blocks.hpp"

namespace qor::df {
namespace {

// A stretch of one function: its values from point `first` on, and the mean slopes m of the intervals between them,
// which reach two beyond those of the stretch on either side.
template <class T>
struct Stretch {
  const DfTask& task;
  const Points<T>& x;
  Values<T> function;
  std::int64_t first;
  const T *y, *m;
  T value(std::int64_t i) const { return y[i - first]; }
  T slope(std::int64_t i) const { return m[i - first]; }
};

// A kind says what it needs, and gives the slope at an inner point, and those at the ends of a period.
struct Needs {
  static constexpr std::int64_t least_points = 3;
  static constexpr bool takes_slopes = false;   // as internal conditions, and for a period as a boundary condition
  static constexpr bool takes_no_ends = false;  // a boundary type of none: the slopes are continued
};

struct Hermite : Needs {
  static constexpr bool takes_slopes = true;
  template <class T>
  static T estimate(const Stretch<T>& s, std::int64_t i) {
    return internal_conditions<T>(s.task)[i - 1];
  }
  template <class T>
  static T periodic(const Stretch<T>& s, const EndView<T>&) {
    return boundary_conditions<T>(s.task)[0];
  }
};

// The parabola through three points.
struct Bessel : Needs {
  static constexpr std::int64_t least_points = 4;
  template <class T>
  static T estimate(const Stretch<T>& s, std::int64_t i) {
    if (s.x.uniform) return (s.value(i + 1) - s.value(i - 1)) * (T(0.5) * s.x.reciprocal_step);
    const T* x = s.x.x;
    return ((x[i + 1] - x[i]) * s.slope(i - 1) + (x[i] - x[i - 1]) * s.slope(i)) / (x[i + 1] - x[i - 1]);
  }
  template <class T>
  static T periodic(const Stretch<T>& s, const EndView<T>& end) {
    const Values<T>& y = s.function;
    const std::int64_t last = s.task.nx - 1;
    if (end.uniform) return end.reciprocal * T(0.5) * ((y[1] + y[last]) - (y[0] + y[last - 1]));
    const std::int64_t other = end.left ? last - 1 : 0;  // the interval beyond the joint
    const T length = s.x.length(other);
    const T beyond = (y[other + 1] - y[other]) * end.length / length;
    return (length * end.slope + beyond) / (end.length + length);
  }
};

// The same, limited so that the spline rises and falls with its points.
struct Hyman : Bessel {
  template <class T>
  static T estimate(const Stretch<T>& s, std::int64_t i) {
    const T before = s.slope(i - 1), after = s.slope(i);
    if ((before <= 0 && after >= 0) || (before >= 0 && after <= 0)) return 0;
    const T slope = Bessel::estimate(s, i), limit = 3 * std::min(std::abs(before), std::abs(after));
    return std::copysign(std::abs(slope) >= limit ? limit : std::abs(slope), slope);
  }
};

// The two slopes at a point, each weighted by the bend of the spline on the other side.
struct Akima : Needs {
  static constexpr std::int64_t least_points = 5;
  static constexpr bool takes_no_ends = true;
  template <class T>
  static T weigh(T before, T after, T bend_before, T bend_after) {
    constexpr T rounding = std::is_same_v<T, double> ? T(1e-10) : T(1e-6);  // bends beside slopes of 1
    const T sum = bend_before + bend_after;
    if (sum <= rounding * (std::abs(before) + std::abs(after))) return T(0.5) * (before + after);
    const T products = bend_after * before + bend_before * after;
    return std::isnormal(products) ? products / sum : before * (bend_after / sum) + after * (bend_before / sum);
  }
  template <class T>
  static T estimate(const Stretch<T>& s, std::int64_t i) {
    const auto bend = [&](std::int64_t k) {  // between the intervals k - 1 and k; at the ends that of the neighbours
      k = std::clamp<std::int64_t>(k, 1, s.task.nx - 2);
      return std::abs(s.slope(k) - s.slope(k - 1));
    };
    return weigh(s.slope(i - 1), s.slope(i), bend(i - 1), bend(i + 1));
  }
  template <class T>
  static T periodic(const Stretch<T>& s, const EndView<T>& end) {
    const std::int64_t near = end.left ? s.task.nx - 2 : 0, far = end.left ? near - 1 : 1;  // beyond the joint
    const auto slope = [&](std::int64_t i) {
      const Values<T>& y = s.function;
      return s.x.uniform ? mean_slope(s.x, y, i) : (y[i + 1] - y[i]) / s.x.length(i);
    };
    const T bend_near_side = std::abs(end.next_slope - end.slope), bend_beyond = std::abs(slope(near) - slope(far));
    return weigh(end.slope, slope(near), bend_near_side, bend_beyond);
  }
};

template <class T, class Kind>
void construct_block(const DfTask& task, const Points<T>& x, Ends ends, const Block& block) {
  constexpr std::int64_t part = 256;
  const std::int64_t nx = task.nx, last = nx - 1;
  for (std::int64_t begin = block.interval; begin < block.interval_end; begin += part) {
    const std::int64_t end = std::min(begin + part, block.interval_end);
    const std::int64_t first = std::max<std::int64_t>(begin - 2, 0), count = std::min(end + 2, last) - first;
    T reciprocal[part + 4], m[part + 4], room[part + 5], d[part + 1];
    write_reciprocals(x, first, count, reciprocal);
    for (std::int64_t j = block.function; j < block.function_end; ++j) {
      const Values<T> function = values<T>(task, j);
      const T* y = stretch(function, first, count + 1, room);
      for (std::int64_t i = 0; i < count; ++i) m[i] = (y[i + 1] - y[i]) * reciprocal[i];
      const Stretch<T> s = {task, x, function, first, y, m};
      const std::int64_t inner = std::max<std::int64_t>(begin, 1), inner_end = std::min(end, last - 1);
      for (std::int64_t i = inner; i <= inner_end; ++i) d[i - begin] = Kind::estimate(s, i);
      const auto at_end = [&](bool left, T neighbour) {
        const End rule = left ? ends.left : ends.right;
        const EndView<T> view(x, function, nx, left, rule, boundary_conditions<T>(task));
        return rule == End::Periodic ? Kind::periodic(s, view) : end_slope(rule, view, neighbour);
      };
      if (begin == 0) d[0] = at_end(true, Kind::estimate(s, 1));
      if (end == last) d[end - begin] = at_end(false, Kind::estimate(s, last - 1));
      const std::int64_t skip = begin - first;
      write_pieces(end - begin, y + skip, d, reciprocal + skip, coefficients<T>(task, j) + 4 * begin);
    }
  }
}

template <class T, class Kind>
int construct(const DfTask* task, const ThreaderTable* threading) {
  if (!is_task_of<T>(task)) return DfNoTask;
  if (task->nx < Kind::least_points) return DfBadPointCount;
  if (!valid_storage(task->y_hint)) return DfBadFunctionStorage;
  Ends ends;
  if (const DfStatus status = find_ends(*task, ends)) return status;
  if (ends.left == End::None && !Kind::takes_no_ends) return DfBadBoundaryType;
  if (Kind::takes_slopes && ends.left == End::Periodic && !task->bc) return DfNoBoundaryConditions;
  if (Kind::takes_slopes && !task->ic) return DfNoInternalConditions;
  if (const DfStatus status = check_functions(*task)) return status;
  if (const DfStatus status = check_coefficients(*task, 4, task->nx - 1)) return status;
  if (ends.left == End::Periodic && !all_periodic<T>(*task)) return DfNotPeriodic;
  const Points<T> x(*task);
  for_each_block(*task, {.intervals = 2048, .nanoseconds = 2}, threading,
                 [&](const Block& block) { construct_block<T, Kind>(*task, x, ends, block); });
  return DfOk;
}

}  // namespace
}  // namespace qor::df

#define QOR_KIND(T, t, Kind)                                                                                           \
  int32_t qor_df_kernel_##t##DF##Kind##CubicSpline1D(DfTask* task, int64_t, int64_t, const ThreaderTable* threading) { \
    return qor::df::construct<T, qor::df::Kind>(task, threading);                                                      \
  }
#define QOR_KINDS(T, t) QOR_KIND(T, t, Akima) QOR_KIND(T, t, Bessel) QOR_KIND(T, t, Hyman) QOR_KIND(T, t, Hermite)
QOR_KINDS(double, d)
QOR_KINDS(float, s)
