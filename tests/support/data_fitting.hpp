// Data-fitting tasks for tests of both precisions: the entry points as overloads, and a task that deletes itself.
#pragma once
#include <gtest/gtest.h>
#include <qor/data_fitting.h>

#include <cstdint>
#include <vector>

namespace test {

#define QOR_PRECISION(T, t)                                                                                           \
  inline int new_task(DfTask** task, std::int64_t nx, const T* x, std::int64_t hint, std::int64_t ny, const T* y,     \
                      std::int64_t y_hint, std::uint32_t width) {                                                     \
    return qor_df_kernel_##t##NewTask1D(task, nx, x, hint, ny, y, y_hint, width);                                     \
  }                                                                                                                   \
  inline int edit_array(DfTask* task, std::int64_t field, T* array) {                                                 \
    return qor_df_kernel_##t##EditPtr(task, field, array);                                                            \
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
QOR_PRECISION(double, d)
QOR_PRECISION(float, s)
#undef QOR_PRECISION

// A task over points and, function by function, values; it owns copies of both.
template <class T>
class Task {
 public:
  Task(std::vector<T> x, std::int64_t nx, std::int64_t hint = 0, std::vector<T> y = {}, std::int64_t ny = 0,
       std::int64_t y_hint = 0, std::uint32_t wide = 1)
      : x_(std::move(x)), y_(std::move(y)) {
    EXPECT_EQ(new_task(&task_, nx, x_.data(), hint, ny, y_.empty() ? nullptr : y_.data(), y_hint, wide), 0);
  }
  Task(const Task&) = delete;
  ~Task() { qor_df_kernel_DeleteTask(&task_); }
  operator DfTask*() const { return task_; }
  DfTask* operator->() const { return task_; }
  std::vector<T>& x() { return x_; }
  std::vector<T>& y() { return y_; }

 private:
  std::vector<T> x_, y_;
  DfTask* task_ = nullptr;
};

}  // namespace test
