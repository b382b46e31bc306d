// Data-fitting tasks for tests of both precisions: the entry points as overloads, and a task that deletes itself.
#pragma once
#include <gtest/gtest.h>
#include <qor/data_fitting.h>

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

#include "df/task/task.hpp"

namespace test {

// T is the number type and t the letter pasted into the entry point's name, so (double, d) makes
// new_task call qor_df_kernel_dNewTask1D. Templates can then call one name for both precisions and
// let the type of the arrays choose.
#define QOR_PRECISION(T, t)                                                                                           \
  inline int new_task(DfTask** task, std::int64_t nx, const T* x, std::int64_t hint, std::int64_t ny, const T* y,     \
                      std::int64_t y_hint, std::uint32_t width) {                                                     \
    return qor_df_kernel_##t##NewTask1D(task, nx, x, hint, ny, y, y_hint, width);                                     \
  }                                                                                                                   \
  inline int edit_array(DfTask* task, std::int64_t field, T* array) {                                                 \
    return qor_df_kernel_##t##EditPtr(task, field, array);                                                            \
  }                                                                                                                   \
  inline int edit_row(DfTask* task, std::int64_t field, std::int64_t function, T* array) {                            \
    return qor_df_kernel_##t##EditIdxPtr(task, field, function, array);                                               \
  }                                                                                                                   \
  inline int query_array(DfTask* task, std::int64_t field, T** array) {                                               \
    return qor_df_kernel_##t##QueryPtr(task, field, array);                                                           \
  }                                                                                                                   \
  inline int edit_spline(DfTask* task, std::int64_t order, std::int64_t type, std::int64_t bc_type, const T* bc,      \
                         std::int64_t ic_type, const T* ic, T* c, std::int64_t c_hint) {                              \
    return qor_df_kernel_##t##EditPPSpline1D(task, order, type, bc_type, bc, ic_type, ic, c, c_hint);                 \
  }                                                                                                                   \
  inline int find_cells(DfTask* task, std::int64_t n, const T* site, std::int64_t hint, const T* data_hint,           \
                        void* cell, t##DfSearchCallback callback, void* parameters, const ThreaderTable* threading) { \
    return qor_df_kernel_##t##DFSearch1D(task, 0, n, site, hint, data_hint, cell, callback, parameters, threading);   \
  }
// At least one array argument must have a type, because a call with nothing but nullptr would fit
// both overloads.
QOR_PRECISION(double, d)
QOR_PRECISION(float, s)
#undef QOR_PRECISION

// Boundary types that give a derivative at either end.
constexpr int derivatives_at_ends[] = {DfBcLeftFirst | DfBcRightFirst, DfBcLeftFirst | DfBcRightSecond,
                                       DfBcLeftSecond | DfBcRightFirst, DfBcLeftSecond | DfBcRightSecond};

// A task over points and, function by function, values; it owns copies of both.
template <class T>
class Task {
 public:
  // The point count is separate from the size of x because a uniform partition passes two ends for
  // nx points. Empty values are passed as null, which goes with a function count of 0.
  Task(std::vector<T> x, std::int64_t nx, std::int64_t hint = 0, std::vector<T> y = {}, std::int64_t ny = 0,
       std::int64_t y_hint = 0, std::uint32_t wide = 1)
      : x_(std::move(x)), y_(std::move(y)) {
    EXPECT_EQ(new_task(&task_, nx, x_.data(), hint, ny, y_.empty() ? nullptr : y_.data(), y_hint, wide), 0);
  }
  // A copy would delete the same task a second time.
  Task(const Task&) = delete;
  // The task goes first, while the vectors whose addresses it was given still exist; members are
  // destroyed only after this body.
  ~Task() { qor_df_kernel_DeleteTask(&task_); }
  operator DfTask*() const { return task_; }
  DfTask* operator->() const { return task_; }
  // Changing elements in place is fine, but resizing may move them away from the address given at
  // creation.
  std::vector<T>& x() { return x_; }
  std::vector<T>& y() { return y_; }

 private:
  std::vector<T> x_, y_;
  DfTask* task_ = nullptr;
};

// A spline of some order and type with random coefficients, and what it is at a site by definition.
template <class T>
struct Spline {
  int order, type;
  std::vector<T> x, c, y, ic;
  // Declared last so that it is destroyed first, before the coefficients and knots that were
  // passed to it by address.
  Task<T> task;

  static std::vector<T> numbers(std::size_t n, std::mt19937& random) {
    std::vector<T> v(n);
    // Gives -1000 / 256 to 1000 / 256, about -3.9 to 3.9, in steps that float holds exactly. The
    // cast to int comes before the subtraction, which would otherwise wrap around in unsigned
    // arithmetic.
    for (T& a : v) a = T(int(random() % 2001) - 1000) / 256;
    return v;
  }
  Spline(int order, int type, int nx, bool uniform, int ny, bool wide, std::mt19937& random)
      : order(order),
        type(type),
        task(ends(nx, uniform, random), nx, uniform ? 4 : 0, numbers(ny * nx, random), ny, 0, wide) {
    // The task gets only the ends of a uniform partition, but at() needs every point: for nx = 5
    // the ends are 0 and 2 and the points 0, 0.5, 1, 1.5, 2.
    for (int i = 0; i < nx; ++i) x.push_back(uniform ? T(i) / 2 : task.x()[i]);
    y = task.y();
    // Room for nx pieces fits type 1; other types use one piece less for each function. Order 0
    // still gets a nonempty array.
    c = numbers(std::size_t(ny) * nx * std::max(order, 1), random);
    if (order == 3 && type == 1) {
      // One knot lies a quarter into each interval, and both ends are added. Points 0, 1, 2 give
      // knots 0, 0.25, 1.25, 2, which bound three pieces.
      for (int k = 1; k < nx; ++k) ic.push_back(x[k - 1] + (x[k] - x[k - 1]) / 4);
      ic.insert(ic.begin(), x.front());
      ic.push_back(x.back());
    }
    EXPECT_EQ(test::edit_spline(task, order, type, 0, (T*)nullptr, ic.empty() ? 0 : 8, ic.empty() ? nullptr : ic.data(),
                                c.data(), 0),
              DfOk);
  }
  static std::vector<T> ends(int nx, bool uniform, std::mt19937& random) {
    if (uniform) return {0, T(nx - 1) / 2};
    std::vector<T> x(nx);
    T at = 0;
    // Each step is 1/8 to 1, so the points strictly increase, and the first one is already above
    // 0.
    for (T& point : x) point = at += T(random() % 8 + 1) / 8;
    return x;
  }
  double at(double s, int function, int derivative) const {
    const int nx = int(x.size());
    const int above = int(std::upper_bound(x.begin(), x.end(), s) - x.begin());
    // above counts the points not greater than s. Clamping extends the first and last intervals to
    // sites outside the partition and puts the right end in the last interval.
    const int interval = std::clamp(above - 1, 0, nx - 2);
    if (order == 0) {
      if (derivative > 0) return 0;
      // Between points, a left step takes the value at the next point and the other kind the value
      // at the previous one: over 0, 1, 2 the site 1.5 gives index 2 or 1. On a point both take
      // that point.
      int k = type == DfTypeStepLeft ? int(std::lower_bound(x.begin(), x.end(), s) - x.begin()) : above - 1;
      return y[function * nx + std::clamp(k, 0, nx - 1)];
    }
    // A knot splits each interval between two pieces. With points 0, 1, 2 and knots 0, 0.25, 1.25,
    // 2, the site 1.1 is in interval 1 but before 1.25, so it has piece 1, and 1.5 has piece 2.
    // Offsets are taken from x[piece], which may lie to the right of s.
    const int piece = ic.empty() ? interval : interval + (s >= ic[interval + 1]);
    const T* row = &c[(std::size_t(function) * (type == 1 ? nx : nx - 1) + piece) * order];
    double sum = 0;
    // Horner's scheme on the differentiated polynomial: for order 4 and derivative 2 the factors
    // are 6 and 2. A derivative as high as the order leaves the loop empty and gives 0.
    for (int k = order - 1; k >= derivative; --k) {
      double factor = 1;
      for (int m = 0; m < derivative; ++m) factor *= k - m;
      sum = sum * (s - x[piece]) + factor * row[k];
    }
    return sum;
  }
  // By Gauss's rule with 8 places on each stretch that is one polynomial.
  double integral(double from, double to, int function) const {
    if (from > to) return -integral(to, from, function);
    constexpr double place[] = {0.1834346424956498, 0.525532409916329, 0.7966664774136267, 0.9602898564975363};
    constexpr double weight[] = {0.362683783378362, 0.3137066458778873, 0.2223810344533745, 0.1012285362903763};
    std::vector<double> ends = {from, to};
    // With knots the polynomial changes at them and not at the partition's points, so only the
    // knots cut the range.
    for (const T joint : ic.empty() ? x : ic) {
      if (joint > from && joint < to) ends.push_back(joint);
    }
    std::sort(ends.begin(), ends.end());
    double sum = 0;
    for (std::size_t k = 1; k < ends.size(); ++k) {
      const double middle = (ends[k - 1] + ends[k]) / 2, half = (ends[k] - ends[k - 1]) / 2;
      for (int m = 0; m < 4; ++m) {
        // The places lie strictly inside the stretch, so it does not matter which piece at() picks
        // on a joint. The rule is exact up to degree 15, apart from rounding.
        sum +=
            half * weight[m] * (at(middle - half * place[m], function, 0) + at(middle + half * place[m], function, 0));
      }
    }
    return sum;
  }
};

}  // namespace test
