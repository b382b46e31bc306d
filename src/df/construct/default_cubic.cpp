// Cubic splines from second derivatives that the caller gives at the inner points.
#include "df/construct/ends.hpp"
#include "df/task/pieces.hpp"

namespace qor::df {
namespace {

constexpr double third = 1. / 3, sixth = 1. / 6;

// Quotients by the length of an interval, whose reciprocal is r. Where all lengths are equal, the constant factor is
// multiplied by it first.
template <class T>
T part_over(const Points<T>& x, T value, T factor, T r) {
  return x.uniform ? value * (factor * r) : value * factor * r;
}

template <class T>
struct Piece {
  T value, first, second, third;  // coefficients of the powers 0 to 3
};

// Writes all pieces of one function; false when a periodic one has different ends, and its end pieces are unfinished.
// s holds the second derivatives: s[i] belongs to point i, 1 <= i <= last.
template <class T>
bool construct_row(const Values<T>& y, const Points<T>& x, std::int64_t last, const T* s, Ends ends, const T* bc,
                   Piece<T>* c) {
  c[0].value = y[0];
  c[last].value = y[last];
  c[last].second = s[last] * T(0.5);
  for (std::int64_t i = 1; i < last; ++i) {
    const T r = x.reciprocal(i);
    c[i].value = y[i];
    c[i].first = (s[i] * T(-third) - s[i + 1] * T(sixth)) * x.length(i) + (y[i + 1] - y[i]) * r;
    c[i].second = s[i] * T(0.5);
    c[i].third = part_over(x, s[i + 1] - s[i], T(sixth), r);
  }

  // The end pieces meet the values at both ends, the second derivative inside and the condition outside.
  const T h0 = x.length(0), r0 = x.reciprocal(0), m0 = (y[1] - y[0]) * r0;
  const T hl = x.length(last), rl = x.reciprocal(last), ml = (y[last + 1] - y[last]) * rl;
  const auto slope_from = [](const Piece<T>& piece, T h, T m) { return m - (piece.third * h + piece.second) * h; };
  Piece<T>&left = c[0], &right = c[last];
  switch (ends.left) {
    case End::NotAKnot:
      left.third = last > 1 ? c[1].third : 0;  // with two pieces both are parabolas
      left.second = s[1] * T(0.5) - 3 * h0 * left.third;
      left.first = slope_from(left, h0, m0);
      break;
    case End::FreeEnd:
      left.third = part_over(x, s[1], T(sixth), r0);
      left.second = 0;
      left.first = m0 - h0 * h0 * left.third;
      break;
    case End::First:
      left.first = bc[0];
      left.third = (T(0.5) * r0 * (bc[0] - m0) + s[1] * T(0.25)) * r0;
      left.second = c[1].second - 3 * h0 * left.third;
      break;
    case End::Second:
      left.second = bc[0] * T(0.5);
      left.third = part_over(x, c[1].second - left.second, T(third), r0);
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
      left.third = part_over(x, s[1] - bc[0], T(sixth), r0);
      right.first = first(s[last], bc[0], hl, ml);
      right.third = part_over(x, bc[0] - s[last], T(sixth), rl);
      return true;
    }
  }
  switch (ends.right) {
    case End::NotAKnot:
      right.third = last > 1 ? c[last - 1].third : 0;
      break;
    case End::FreeEnd:
      right.third = part_over(x, -s[last], T(sixth), rl);
      break;
    case End::First:
      right.third = ((bc[1] - ml) * rl - right.second) * (T(0.5) * rl);
      break;
    default:
      right.third = part_over(x, bc[1] - s[last], T(sixth), rl);
      break;
  }
  right.first = slope_from(right, hl, ml);
  return true;
}

template <class T>
int construct(const DfTask* task) {
  if (!is_task_of<T>(task)) return DfNoTask;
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

  const Points<T> x(*task);
  const T* s = internal_conditions<T>(*task) - 1;
  for (std::int64_t j = 0; j < function_count(*task); ++j) {
    auto* pieces = reinterpret_cast<Piece<T>*>(coefficients<T>(*task, j));
    if (!construct_row(values<T>(*task, j), x, nx - 2, s, ends, boundary_conditions<T>(*task), pieces)) {
      return DfNotPeriodic;
    }
  }
  return DfOk;
}

}  // namespace
}  // namespace qor::df

int32_t qor_df_kernel_dDFDefaultCubicSpline1D(DfTask* task, int64_t, int64_t, const ThreaderTable*) {
  return qor::df::construct<double>(task);
}
int32_t qor_df_kernel_sDFDefaultCubicSpline1D(DfTask* task, int64_t, int64_t, const ThreaderTable*) {
  return qor::df::construct<float>(task);
}
