// The data-fitting task, as the searches, constructions, interpolation and integration read it.
#pragma once
#include <qor/data_fitting.h>

#include <algorithm>
#include <cstdint>
#include <type_traits>

// The rows of several functions. Those laid out together begin `apart` numbers after each other; the caller may replace
// any.
struct DfRows {
  void** at;  // `single`, or owned
  std::int64_t count, apart;
  void* single;  // the one row of one function
};

struct DfTask {
  std::uint32_t int_width;      // of integers that go through addresses: 0 32 bits, 1 64 bits
  std::uint8_t record_kind;     // 4 in every data-fitting task
  std::uint32_t precision;      // 0 float, 1 double
  std::uint32_t ready;          // 1 once creation has set the fields
  std::int64_t nx;              // points of the partition
  const void* x;                // the points; of a uniform partition the two ends
  std::int64_t partition_hint;  // DfPartitionHint
  std::int64_t ny;              // functions
  DfRows y;                     // the functions' values
  std::int64_t y_hint;          // DfStorageHint
  std::int64_t order;
  std::int64_t type;
  std::int64_t ic_type;
  const void* ic;
  std::int64_t bc_type;  // DfBcType
  const void* bc;
  DfRows coeff;  // the functions' coefficients
  std::int64_t coeff_hint;
  std::int64_t check_flag;
  std::int64_t nbins;
  struct DfCellBins* bins;  // owned: nbins + 2 brackets, see search/bins.hpp
  union {
    double d;
    float s;
  } bin_scale;
};

namespace qor::df {

// Whether there is a task, and one of this precision: with the other's arrays a call would run past their ends.
template <class T>
bool is_task_of(const DfTask* task) {
  return task && task->precision == std::is_same_v<T, double>;
}

template <class T>
const T* points(const DfTask& task) {
  return static_cast<const T*>(task.x);
}
template <class T>
const T* boundary_conditions(const DfTask& task) {
  return static_cast<const T*>(task.bc);
}
template <class T>
const T* internal_conditions(const DfTask& task) {
  return static_cast<const T*>(task.ic);
}

template <class T>
T bin_scale(const DfTask& task) {
  return std::is_same_v<T, double> ? T(task.bin_scale.d) : T(task.bin_scale.s);
}

inline bool is_uniform(const DfTask& task) { return task.partition_hint & DfPartitionUniform; }
inline std::int64_t function_count(const DfTask& task) { return std::max<std::int64_t>(task.ny, 1); }

inline bool valid_storage(std::int64_t hint) {
  return hint == DfStorageDefault || hint == DfStorageRows || hint == DfStorageColumns || hint == DfStorageSeparate;
}

// One function: values[i] is its value at point i, wherever that lies.
template <class T>
struct Values {
  const T* first;
  std::int64_t step;
  T operator[](std::int64_t point) const { return first[point * step]; }
  Values from(std::int64_t point) const { return {first + point * step, step}; }
};
template <class T>
Values<T> values(const DfTask& task, std::int64_t function) {
  if (task.y_hint == DfStorageColumns) return {static_cast<const T*>(task.y.at[0]) + function, function_count(task)};
  return {static_cast<const T*>(task.y.at[function]), 1};
}

// A stretch of a function's values, one after the other: where they lie, or copied into the room given.
template <class T>
const T* stretch(const Values<T>& y, std::int64_t first, std::int64_t count, T* room) {
  if (y.step == 1) return y.first + first;
  for (std::int64_t i = 0; i < count; ++i) room[i] = y[first + i];
  return room;
}

template <class T>
T* coefficients(const DfTask& task, std::int64_t function) {
  return static_cast<T*>(task.coeff.at[function]);
}

// Whether the values of every function are there. The number of functions or points may have been raised after the rows
// were set, and separate rows are set one by one.
DfStatus check_functions(const DfTask& task);
// The same for coefficients, where a function has so many pieces of an order. A task without an order takes any.
DfStatus check_coefficients(const DfTask& task, std::int64_t order, std::int64_t pieces);

}  // namespace qor::df
