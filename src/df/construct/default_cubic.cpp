// Cubic splines from second derivatives that the caller gives at the inner points.
#include "df/construct/ends.hpp"
#include "platform/buffer.hpp"

namespace qor::df {
namespace {

constexpr double third = 1. / 3, sixth = 1. / 6;

// Lengths of the intervals and quotients by them. Where all are equal the constant factor is divided first.
template <class T>
struct StoredSteps {
  const T* x;
  const T* reciprocal;
  T length(std::int64_t i) const { return x[i + 1] - x[i]; }
  T over(T value, std::int64_t i) const { return value * reciprocal[i]; }
  T part_over(T value, T factor, std::int64_t i) const { return value * factor * reciprocal[i]; }
};
template <class T>
struct UniformSteps {
  T step, reciprocal;
  T length(std::int64_t) const { return step; }
  T over(T value, std::int64_t) const { return value * reciprocal; }
  T part_over(T value, T factor, std::int64_t) const { return value * (factor * reciprocal); }
};

template <class T>
struct Piece {
  T value, first, second, third;  // coefficients of the powers 0 to 3
};

// Writes all pieces of one function; false when a periodic one has different ends, and its end pieces are unfinished.
// s holds the second derivatives: s[i] belongs to point i, 1 <= i <= last.
template <class T, class Steps>
bool construct_row(const Values<T>& y, const Steps& steps, std::int64_t last, const T* s, Ends ends, const T* bc,
                   Piece<T>* c) {
  const auto slope = [&](std::int64_t i) { return steps.over(y[i + 1] - y[i], i); };
  c[0].value = y[0];
  c[last].value = y[last];
  c[last].second = s[last] * T(0.5);
  for (std::int64_t i = 1; i < last; ++i) {
    c[i].value = y[i];
    c[i].first = (s[i] * T(-third) - s[i + 1] * T(sixth)) * steps.length(i) + slope(i);
    c[i].second = s[i] * T(0.5);
    c[i].third = steps.part_over(s[i + 1] - s[i], T(sixth), i);
  }

  // The end pieces meet the values at both ends, the second derivative inside and the condition outside.
  const T h0 = steps.length(0), m0 = slope(0), hl = steps.length(last), ml = slope(last);
  const auto slope_from = [](const Piece<T>& piece, T h, T m) { return m - (piece.third * h + piece.second) * h; };
  Piece<T>&left = c[0], &right = c[last];
  switch (ends.left) {
    case End::NotAKnot:
      left.third = last > 1 ? c[1].third : 0;  // with two pieces both are parabolas
      left.second = s[1] * T(0.5) - 3 * h0 * left.third;
      left.first = slope_from(left, h0, m0);
      break;
    case End::FreeEnd:
      left.third = steps.part_over(s[1], T(sixth), 0);
      left.second = 0;
      left.first = m0 - h0 * h0 * left.third;
      break;
    case End::First:
      left.first = bc[0];
      left.third = steps.over(steps.over(T(0.5), 0) * (bc[0] - m0) + s[1] * T(0.25), 0);
      left.second = c[1].second - 3 * h0 * left.third;
      break;
    case End::Second:
      left.second = bc[0] * T(0.5);
      left.third = steps.part_over(c[1].second - left.second, T(third), 0);
      left.first = slope_from(left, h0, m0);
      break;
    default: {
      if (!(y[0] == y[last + 1])) return false;
      // Widened, so that floats are rounded once.
      const auto first = [&](T own, T other, T h, T m) {
        return T(double(m) - (2 * double(own) + double(other)) * double(h * T(sixth)));
      };
      left.first = first(bc[0], s[1], h0, m0);
      left.second = bc[0] * T(0.5);
      left.third = steps.part_over(s[1] - bc[0], T(sixth), 0);
      right.first = first(s[last], bc[0], hl, ml);
      right.third = steps.part_over(bc[0] - s[last], T(sixth), last);
      return true;
    }
  }
  switch (ends.right) {
    case End::NotAKnot:
      right.third = last > 1 ? c[last - 1].third : 0;
      break;
    case End::FreeEnd:
      right.third = steps.part_over(-s[last], T(sixth), last);
      break;
    case End::First:
      right.third = (steps.over(bc[1] - ml, last) - right.second) * steps.over(T(0.5), last);
      break;
    default:
      right.third = steps.part_over(bc[1] - s[last], T(sixth), last);
      break;
  }
  right.first = slope_from(right, hl, ml);
  return true;
}

template <class T>
int construct(const DfTask* task) {
  if (!task) return DfNoTask;
  const std::int64_t nx = task->nx;
  if (nx < 3) return DfBadPointCount;
  if (!valid_storage(task->y_hint)) return DfBadFunctionStorage;
  Ends ends;
  if (const DfStatus status = find_ends(*task, ends)) return status;
  if (ends.left == End::None) return DfBadBoundaryType;
  if (ends.left == End::Periodic && !task->bc) return DfNoBoundaryConditions;
  if (!task->ic) return DfNoInternalConditions;
  if (const DfStatus status = check_functions(*task)) return status;
  if (const DfStatus status = check_coefficients(*task, 4, nx - 1)) return status;

  const T* x = points<T>(*task);
  const T* s = internal_conditions<T>(*task) - 1;
  const T* bc = boundary_conditions<T>(*task);
  const auto all = [&](const auto& steps) {
    for (std::int64_t j = 0; j < function_count(*task); ++j) {
      auto* pieces = reinterpret_cast<Piece<T>*>(coefficients<T>(*task, j));
      if (!construct_row(values<T>(*task, j), steps, nx - 2, s, ends, bc, pieces)) return DfNotPeriodic;
    }
    return DfOk;
  };
  if (is_uniform(*task)) {
    const T step = (x[1] - x[0]) / T(nx - 1);
    return all(UniformSteps<T>{step, 1 / step});
  }
  const Buffer<T> reciprocal({nx - 1});
  if (!reciprocal) return DfNoMemory;
  for (std::int64_t i = 0; i < nx - 1; ++i) reciprocal[i] = 1 / (x[i + 1] - x[i]);
  return all(StoredSteps<T>{x, reciprocal.get()});
}

}  // namespace
}  // namespace qor::df

int32_t qor_df_kernel_dDFDefaultCubicSpline1D(DfTask* task, int64_t, int64_t, const ThreaderTable*) {
  return qor::df::construct<double>(task);
}
int32_t qor_df_kernel_sDFDefaultCubicSpline1D(DfTask* task, int64_t, int64_t, const ThreaderTable*) {
  return qor::df::construct<float>(task);
}
