// Creation, deletion, editors and queries of data-fitting tasks.
#include "df/task/task.hpp"

#include "df/search/bins.hpp"
#include "platform/core_library.hpp"

namespace qor::df {
namespace {

template <class Element>
bool replace(Element*& owned, std::int64_t count) {
  if (owned) deallocate(owned);
  owned = static_cast<Element*>(allocate(count * sizeof(Element)));
  return owned;
}

bool valid_partition_hint(std::int64_t hint) { return hint >= 0 && hint <= 4 && hint != 3; }

// Rows that the caller sets one by one start as null.
template <class T>
DfStatus set_functions(DfTask& task, T* y) {
  task.y_row_count = task.y_hint == DfStorageColumns ? 1 : std::max<std::int64_t>(task.ny, 1);
  if (!replace(task.y_rows, task.y_row_count)) {
    task.y_row_count = 0;
    return DfNoMemory;
  }
  for (std::int64_t j = 0; j < task.y_row_count; ++j) {
    task.y_rows[j] = task.y_hint == DfStorageSeparate && j > 0 ? nullptr : y + j * task.nx;
  }
  return DfOk;
}

template <class T>
DfStatus set_coefficients(DfTask& task, T* coefficients, std::int64_t hint) {
  if (task.ny == 0) return DfBadFunctionCount;
  if (!replace(task.coeff_rows, task.ny)) {
    task.coeff_row_count = 0;
    return DfNoMemory;
  }
  task.coeff_row_count = task.ny;
  const std::int64_t length = (task.type == 1 ? task.nx : task.nx - 1) * task.order;
  for (std::int64_t j = 0; j < task.ny; ++j) {
    task.coeff_rows[j] = (hint & DfStorageSeparate) && j > 0 ? nullptr : coefficients + j * length;
  }
  return DfOk;
}

DfStatus build_bins(DfTask& task) {
  task.nbins = bin_count(task.nx);
  if (!replace(task.bins, task.nbins + 2)) return DfNoMemory;
  if (task.precision) {
    task.bin_scale.d = fill_bins(task.bins, task.nbins, points<double>(task), task.nx);
  } else {
    task.bin_scale.s = fill_bins(task.bins, task.nbins, points<float>(task), task.nx);
  }
  return DfOk;
}

template <class T>
DfStatus create(DfTask** handle, std::int64_t nx, const T* x, std::int64_t partition_hint, std::int64_t ny, const T* y,
                std::int64_t y_hint, std::uint32_t wide_integers) {
  if (!handle) return DfNoTask;
  if (nx < 2) return DfBadPointCount;
  if (!x) return DfNoPartition;
  if (!valid_partition_hint(partition_hint)) return DfBadPartitionHint;
  if (y && ny <= 0) return DfBadFunctionCount;
  if (!y && ny != 0) return DfNoFunctions;
  if (!valid_storage(y_hint)) return DfBadFunctionStorage;

  *handle = static_cast<DfTask*>(allocate(sizeof(DfTask)));
  if (!*handle) return DfNoMemory;
  DfTask& task = ** handle = DfTask{};
  task.nx = nx;
  task.x = x;
  task.partition_hint = partition_hint;
  task.ny = ny;
  task.y_hint = y_hint;
  if (y) {
    if (const DfStatus status = set_functions(task, const_cast<T*>(y))) return status;
  }
  task.int_width = wide_integers != 0;
  task.record_kind = 4;
  task.precision = std::is_same_v<T, double>;
  task.ready = 1;
  return partition_hint == DfPartitionUniform ? DfOk : build_bins(task);
}

template <class Field>
DfStatus store(Field& field, std::int64_t value, bool valid, DfStatus otherwise) {
  if (!valid) return otherwise;
  field = static_cast<Field>(value);
  return DfOk;
}

DfStatus edit_value(DfTask* task, std::int64_t field, std::int64_t value) {
  if (!task) return DfNoTask;
  if (task->ready != 1) return DfOk;
  switch (field) {
    case DfFieldPointCount:
      return store(task->nx, value, value >= 2, DfBadPointCount);
    case DfFieldPartitionHint:
      if (const DfStatus s = store(task->partition_hint, value, valid_partition_hint(value), DfBadPartitionHint))
        return s;
      return value == DfPartitionNonUniform ? build_bins(*task) : DfOk;
    case DfFieldFunctionCount:
      return store(task->ny, value, value >= 1, DfBadFunctionCount);
    case DfFieldFunctionStorage:
      return store(task->y_hint, value, valid_storage(value), DfBadFunctionStorage);
    case DfFieldSplineOrder:
      return store(task->order, value, value >= 0, DfBadSplineOrder);
    case DfFieldSplineType:
      return store(task->type, value, (value >= 0 && value <= 5) || value == 9, DfBadSplineType);
    case DfFieldInternalType:
      return store(task->ic_type, value, (value >= 0 && value <= 2) || (value & 8), DfBadInternalType);
    case DfFieldBoundaryType:
      return store(task->bc_type, value, value >= 0, DfBadBoundaryType);
    case DfFieldCoefficientStorage:
      return store(task->coeff_hint, value, valid_storage(value), DfBadCoefficientStorage);
    case DfFieldCheckFlag:
      return store(task->check_flag, value, value == 0 || value == 1, DfBadCheckFlag);
    default:
      return DfBadParameter;
  }
}

DfStatus query_value(const DfTask* task, std::int64_t field, void* out) {
  if (!task) return DfNoTask;
  if (!out) return DfNoOutput;
  if (task->ready != 1) return DfOk;
  std::int64_t value;
  switch (field) {
    case DfFieldPointCount:
      value = task->nx;
      break;
    case DfFieldPartitionHint:
      value = task->partition_hint;
      break;
    case DfFieldFunctionCount:
      value = task->ny;
      break;
    case DfFieldFunctionStorage:
      value = task->y_hint;
      break;
    case DfFieldSplineOrder:
      value = task->order;
      break;
    case DfFieldSplineType:
      value = task->type;
      break;
    case DfFieldInternalType:
      value = task->ic_type;
      break;
    case DfFieldBoundaryType:
      value = task->bc_type;
      break;
    case DfFieldCoefficientStorage:
      value = task->coeff_hint;
      break;
    case DfFieldCheckFlag:
      value = task->check_flag;
      break;
    default:
      return DfBadParameter;
  }
  if (task->int_width) {
    *static_cast<std::int64_t*>(out) = value;
  } else {
    *static_cast<std::int32_t*>(out) = static_cast<std::int32_t>(value);
  }
  return DfOk;
}

template <class T>
DfStatus edit_array(DfTask* task, std::int64_t field, T* array) {
  if (!task) return DfNoTask;
  if (task->ready != 1) return DfOk;
  switch (field) {
    case DfFieldPartition:
      return array ? (task->x = array, DfOk) : DfNoPartition;
    case DfFieldFunctions:
      return array ? set_functions(*task, array) : DfNoFunctions;
    case DfFieldInternalConditions:
      return array ? (task->ic = array, DfOk) : DfNoInternalConditions;
    case DfFieldBoundaryConditions:
      return array ? (task->bc = array, DfOk) : DfNoBoundaryConditions;
    case DfFieldCoefficients:
      return array ? set_coefficients(*task, array, task->coeff_hint) : DfNoCoefficients;
    default:
      return DfBadParameter;
  }
}

template <class T>
DfStatus query_array(const DfTask* task, std::int64_t field, T** array) {
  if (!task) return DfNoTask;
  if (!array) return DfNoOutput;
  if (task->ready != 1) return DfOk;
  const void* found;
  switch (field) {
    case DfFieldPartition:
      found = task->x;
      break;
    case DfFieldFunctions:
      found = task->y_rows ? task->y_rows[0] : nullptr;
      break;
    case DfFieldInternalConditions:
      found = task->ic;
      break;
    case DfFieldBoundaryConditions:
      found = task->bc;
      break;
    case DfFieldCoefficients:
      found = task->coeff_rows ? task->coeff_rows[0] : nullptr;
      break;
    default:
      return DfBadParameter;
  }
  *array = static_cast<T*>(const_cast<void*>(found));
  return DfOk;
}

DfStatus edit_row(DfTask* task, std::int64_t field, std::int64_t row, void* array) {
  if (!task) return DfNoTask;
  if (task->ready != 1) return DfOk;
  const bool functions = field == DfFieldFunctions;
  if (!functions && field != DfFieldCoefficients) return DfBadParameter;
  if (functions && task->y_hint == DfStorageColumns) return DfBadFunctionStorage;
  if (row < 0 || row >= task->ny) return DfBadRow;
  const DfStatus missing = functions ? DfNoFunctions : DfNoCoefficients;
  if (!array || row >= (functions ? task->y_row_count : task->coeff_row_count)) return missing;
  (functions ? task->y_rows : task->coeff_rows)[row] = array;
  return DfOk;
}

DfStatus query_row(const DfTask* task, std::int64_t field, std::int64_t row, void** array) {
  if (!task) return DfNoTask;
  if (!array) return DfNoOutput;
  if (row < 0 || row >= task->ny) return DfBadRow;
  if (task->ready != 1) return DfOk;
  const bool functions = field == DfFieldFunctions;
  if (!functions && field != DfFieldCoefficients) return DfBadParameter;
  if (functions && task->y_hint == DfStorageColumns) return DfBadFunctionStorage;
  const bool there = row < (functions ? task->y_row_count : task->coeff_row_count);
  *array = there ? (functions ? task->y_rows : task->coeff_rows)[row] : nullptr;
  return DfOk;
}

// Each group of fields is stored as soon as it is found right.
template <class T>
DfStatus edit_spline(DfTask* task, std::int64_t order, std::int64_t type, std::int64_t bc_type, const T* bc,
                     std::int64_t ic_type, const T* ic, T* coefficients, std::int64_t coeff_hint) {
  if (!task) return DfNoTask;
  if (order < 0) return DfBadSplineOrder;
  if (type < 0) return DfBadSplineType;
  task->order = order;
  task->type = type;
  const bool ends_need_values =
      bc_type != DfBcNone && bc_type != DfBcNotAKnot && bc_type != DfBcFreeEnd && bc_type != DfBcPeriodic;
  if (!bc && ends_need_values) return DfNoBoundaryConditions;
  task->bc_type = bc_type;
  task->bc = bc;
  if (ic_type != 0 && !ic) return DfNoInternalConditions;
  if (ic_type == 0 && ic) return DfBadInternalType;
  task->ic_type = ic_type;
  task->ic = ic;
  if (coefficients) {
    if (const DfStatus status = set_coefficients(*task, coefficients, coeff_hint)) return status;
  }
  task->coeff_hint = coeff_hint;
  return DfOk;
}

bool all_set(void* const* rows, std::int64_t there, std::int64_t wanted) {
  return there >= wanted && std::find(rows, rows + wanted, nullptr) == rows + wanted;
}

}  // namespace

DfStatus check_functions(const DfTask& task) {
  const std::int64_t rows = task.y_hint == DfStorageColumns ? 1 : function_count(task);
  return all_set(task.y_rows, task.y_row_count, rows) ? DfOk : DfNoFunctions;
}

DfStatus check_coefficients(const DfTask& task) {
  return all_set(task.coeff_rows, task.coeff_row_count, function_count(task)) ? DfOk : DfNoCoefficients;
}

}  // namespace qor::df

using namespace qor::df;

int32_t qor_df_kernel_DeleteTask(DfTask** task) {
  if (!task || !*task) return DfNoTask;
  for (void* owned : {static_cast<void*>((*task)->y_rows), static_cast<void*>((*task)->coeff_rows),
                      static_cast<void*>((*task)->bins), static_cast<void*>(*task)}) {
    if (owned) qor::deallocate(owned);
  }
  *task = nullptr;
  return DfOk;
}

int32_t qor_df_kernel_iEditVal(DfTask* task, int64_t field, int64_t value) { return edit_value(task, field, value); }
int32_t qor_df_kernel_iQueryVal(DfTask* task, int64_t field, void* value) { return query_value(task, field, value); }

#define QOR_PRECISION(T, t)                                                                                            \
  int32_t qor_df_kernel_##t##NewTask1D(DfTask** task, int64_t nx, const T* x, int64_t partition_hint, int64_t ny,      \
                                       const T* y, int64_t y_hint, uint32_t wide_integers) {                           \
    return create(task, nx, x, partition_hint, ny, y, y_hint, wide_integers);                                          \
  }                                                                                                                    \
  int32_t qor_df_kernel_##t##EditPtr(DfTask* task, int64_t field, T* array) { return edit_array(task, field, array); } \
  int32_t qor_df_kernel_##t##QueryPtr(DfTask* task, int64_t field, T** array) {                                        \
    return query_array(task, field, array);                                                                            \
  }                                                                                                                    \
  int32_t qor_df_kernel_##t##EditIdxPtr(DfTask* task, int64_t field, int64_t function, T* array) {                     \
    return edit_row(task, field, function, array);                                                                     \
  }                                                                                                                    \
  int32_t qor_df_kernel_##t##QueryIdxPtr(DfTask* task, int64_t field, int64_t function, T** array) {                   \
    return query_row(task, field, function, reinterpret_cast<void**>(array));                                          \
  }                                                                                                                    \
  int32_t qor_df_kernel_##t##EditPPSpline1D(DfTask* task, int64_t order, int64_t type, int64_t bc_type, const T* bc,   \
                                            int64_t ic_type, const T* ic, T* coefficients, int64_t storage) {          \
    return edit_spline(task, order, type, bc_type, bc, ic_type, ic, coefficients, storage);                            \
  }
QOR_PRECISION(double, d)
QOR_PRECISION(float, s)
