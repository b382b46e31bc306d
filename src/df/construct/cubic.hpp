// What the cubic splines share that are built from first derivatives: pieces, and the conditions at the ends.
#pragma once
#include "df/construct/ends.hpp"
#include "df/task/pieces.hpp"

namespace qor::df {

template <class T>
T mean_slope(const Points<T>& x, const Values<T>& y, std::int64_t i) {
  return (y[i + 1] - y[i]) * x.reciprocal(i);
}

// The pieces of a stretch of intervals, from the values and the slopes at their ends and the reciprocals of their
// lengths.
template <class T>
void write_pieces(std::int64_t count, const T* y, const T* slope, const T* reciprocal, T* __restrict c) {
  for (std::int64_t i = 0; i < count; ++i) {
    const T left = slope[i], right = slope[i + 1], m = (y[i + 1] - y[i]) * reciprocal[i];
    c[4 * i] = y[i];
    c[4 * i + 1] = left;
    c[4 * i + 2] = ((3 * m - 2 * left) - right) * reciprocal[i];
    c[4 * i + 3] = (((left + right) - 2 * m) * reciprocal[i]) * reciprocal[i];
  }
}

// One end of a function, seen from the end: its intervals, slopes and values are counted inwards.
template <class T>
struct EndView {
  bool left, uniform;
  T value;                      // the boundary condition, 0 if there is none
  T length, next_length, both;  // of the first interval, the second, and of both together
  T reciprocal;                 // of the first length
  T slope, next_slope;
  T y[3];

  EndView(const Points<T>& x, const Values<T>& values, std::int64_t nx, bool left, End rule, const T* bc)
      : left(left), uniform(x.uniform), value(rule == End::First || rule == End::Second ? bc[left ? 0 : 1] : T(0)) {
    const std::int64_t first = left ? 0 : nx - 2, second = nx < 3 ? first : left ? 1 : nx - 3;
    length = x.length(first);
    next_length = x.length(second);
    both = uniform ? length + length : left ? x[second + 1] - x[0] : x[nx - 1] - x[second];
    reciprocal = x.reciprocal(first);
    slope = mean_slope(x, values, first);
    next_slope = mean_slope(x, values, second);
    for (int k = 0; k < 3; ++k) y[k] = k < nx ? values[left ? k : nx - 1 - k] : T(0);
  }
};

// A condition as an equation between the slopes at the end and at the point next to it:
// own * d[end] + next * d[neighbour] = sum.
template <class T>
struct Relation {
  T own, next, sum;
};
template <class T>
Relation<T> relation(End rule, const EndView<T>& end) {
  switch (rule) {
    case End::First:
      return {1, 0, end.value};
    case End::Second:
    case End::FreeEnd: {
      const T bend = rule == End::FreeEnd ? T(0) : end.length / 2 * end.value;
      return {2, 1, end.left ? 3 * end.slope - bend : 3 * end.slope + bend};
    }
    case End::NotAKnot: {
      if (end.uniform) return {1, 2, T((5. * end.slope + end.next_slope) * 0.5)};
      const T h = end.length, both = end.both;
      return {end.next_length, both,
              ((h * h) * end.next_slope + ((both + both) + h) * end.next_length * end.slope) / both};
    }
    default:
      return {1, 0, (3 * end.slope - end.next_slope) * T(0.5)};  // no condition: the slopes are continued
  }
}

// The slope at the end when that of the neighbour is known.
template <class T>
T end_slope(End rule, const EndView<T>& end, T neighbour) {
  if (rule == End::Second || rule == End::FreeEnd) {
    const T value = rule == End::FreeEnd ? T(0) : end.value, quarter = end.left ? T(-0.25) : T(0.25);
    const T bend = end.uniform ? quarter * value / end.reciprocal : quarter * end.length * value;
    if (end.left && !end.uniform) return (T(1.5) * end.slope + bend) + T(-0.5) * neighbour;
    return (T(1.5) * end.slope + T(-0.5) * neighbour) + bend;
  }
  if (rule == End::NotAKnot && end.uniform) {
    const T sum = end.reciprocal * T(0.5) * ((4 * end.y[1] + end.y[2]) - 5 * end.y[0]);
    return (end.left ? sum : -sum) - 2 * neighbour;
  }
  const Relation<T> r = relation(rule, end);
  return r.next == 0 ? r.sum : (r.sum - r.next * neighbour) / r.own;
}

}  // namespace qor::df
