// Creation, deletion, editors and queries of data-fitting tasks.
#include "df/task/task.hpp"

#include <limits>

#include "df/search/bins.hpp"
#include "platform/core_library.hpp"

namespace qor::df {
namespace {

// Frees the table of row pointers, never the rows, which are the caller's. A single row's table is
// a member of rows itself and must not be freed. The pointer is left as it was, so the caller has
// to overwrite it or drop the task.
void release(DfRows& rows) {
  if (rows.at && rows.at != &rows.single) deallocate(rows.at);
}

bool valid_partition_hint(std::int64_t hint) { return hint >= 0 && hint <= 4 && hint != 3; }

// Rows that the caller sets one by one start as null.
template <class T>
DfStatus lay_out(DfRows& rows, T* first, std::int64_t count, std::int64_t apart, bool separate) {
  // The old table goes first, so after a failed allocation the former rows are gone too, and a
  // count of 0 keeps the other methods from reading any.
  release(rows);
  rows.at = count == 1 ? &rows.single : static_cast<void**>(allocate(count * sizeof(void*)));
  rows.count = rows.at ? count : 0;
  // The largest distance marks rows without a common spacing, so that have_room never takes them
  // for too close.
  rows.apart = separate ? std::numeric_limits<std::int64_t>::max() : apart;
  // With apart = 5, three rows begin at elements 0, 5 and 10 of the one array.
  for (std::int64_t j = 0; j < rows.count; ++j) rows.at[j] = j == 0 ? first : separate ? nullptr : first + j * apart;
  return rows.at ? DfOk : DfNoMemory;
}

// How far the values of two functions lie apart.
std::int64_t function_distance(const DfTask& task) { return task.y_hint == DfStorageColumns ? 1 : task.nx; }

// The rows follow from the task's fields as they are now. Editing the point count or the storage
// later does not move them; have_room compares their old distance with the length then needed.
template <class T>
DfStatus set_functions(DfTask& task, T* y) {
  return lay_out(task.y, y, function_count(task), function_distance(task), task.y_hint == DfStorageSeparate);
}

template <class T>
DfStatus set_coefficients(DfTask& task, T* coefficients, std::int64_t hint) {
  if (task.ny == 0) return DfBadFunctionCount;
  // The length depends on order and type, so both must be stored before the coefficients are laid
  // out. With 5 points, a cubic spline of order 4 takes 4 * 4 = 16 numbers for each function, one
  // between knots of order 3 takes 5 * 3 = 15.
  const std::int64_t length = (task.type == DfTypeKnots ? task.nx : task.nx - 1) * task.order;
  return lay_out(task.coeff, coefficients, task.ny, length, hint & DfStorageSeparate);
}

// Reads all nx points from the caller's array, so the partition and its count must be in place
// before. The old bins are freed first; if the new ones find no memory, the pointer is null and
// deletion passes over it.
DfStatus build_bins(DfTask& task) {
  task.nbins = bin_count(task.nx);
  if (task.bins) deallocate(task.bins);
  task.bins = static_cast<DfCellBins*>(allocate((task.nbins + 2) * sizeof(DfCellBins)));
  if (!task.bins) return DfNoMemory;
  if (task.precision) {
    task.bin_scale.d = fill_bins(task.bins, task.nbins, points<double>(task), task.nx);
  } else {
    task.bin_scale.s = fill_bins(task.bins, task.nbins, points<float>(task), task.nx);
  }
  return DfOk;
}

// All arguments are checked before anything is allocated, so a refusal leaves *handle untouched. A
// failure after that leaves the unfinished task in *handle, where qor_df_kernel_DeleteTask can
// release it.
template <class T>
DfStatus create(DfTask** handle, std::int64_t nx, const T* x, std::int64_t partition_hint, std::int64_t ny, const T* y,
                std::int64_t y_hint, std::uint32_t wide_integers) {
  if (!handle) return DfNoTask;
  if (nx < 2) return DfBadPointCount;
  if (!x) return DfNoPartition;
  if (!valid_partition_hint(partition_hint)) return DfBadPartitionHint;
  // Functions and their count come together or not at all: without y, ny must be 0.
  if (y && ny <= 0) return DfBadFunctionCount;
  if (!y && ny != 0) return DfNoFunctions;
  if (!valid_storage(y_hint)) return DfBadFunctionStorage;

  *handle = static_cast<DfTask*>(allocate(sizeof(DfTask)));
  if (!*handle) return DfNoMemory;
  // The memory is raw until this assignment. It has to come before set_functions and build_bins,
  // which look at the old row table and the old bins to free them.
  DfTask& task = ** handle = DfTask{};
  task.precision = std::is_same_v<T, double>;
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
  task.ready = 1;
  // Bins are filled from nx stored points, but a uniform partition stores only its two ends.
  return partition_hint == DfPartitionUniform ? DfOk : build_bins(task);
}

// What a task holds under a field: where it stands, which values it takes, and the status that refuses others.
struct Integer {
  // Editing and querying share this table through the pointer to member, so a new integer field
  // needs one entry and no new branch.
  DfField field;
  std::int64_t DfTask::*place;
  bool (*takes)(std::int64_t value);
  DfStatus refusal;
};
// The tests see one value and not the other fields. For the internal type, 0 to 2 pass, and so
// does whatever has bit 8 set: 12 passes, 4 does not. A function count of 0 can come from creation
// but not from an edit.
constexpr Integer integers[] = {
    {DfFieldPointCount, &DfTask::nx, [](std::int64_t n) { return n >= 2; }, DfBadPointCount},
    {DfFieldPartitionHint, &DfTask::partition_hint, valid_partition_hint, DfBadPartitionHint},
    {DfFieldFunctionCount, &DfTask::ny, [](std::int64_t n) { return n >= 1; }, DfBadFunctionCount},
    {DfFieldFunctionStorage, &DfTask::y_hint, valid_storage, DfBadFunctionStorage},
    {DfFieldSplineOrder, &DfTask::order, [](std::int64_t k) { return k >= 0; }, DfBadSplineOrder},
    {DfFieldSplineType, &DfTask::type, [](std::int64_t k) { return (k >= 0 && k <= 5) || k == 9; }, DfBadSplineType},
    {DfFieldInternalType, &DfTask::ic_type, [](std::int64_t k) { return (k >= 0 && k <= 2) || k & 8; },
     DfBadInternalType},
    {DfFieldBoundaryType, &DfTask::bc_type, [](std::int64_t k) { return k >= 0; }, DfBadBoundaryType},
    {DfFieldCoefficientStorage, &DfTask::coeff_hint, valid_storage, DfBadCoefficientStorage},
    {DfFieldCheckFlag, &DfTask::check_flag, [](std::int64_t k) { return k == 0 || k == 1; }, DfBadCheckFlag}};

// One array, or a row for each function.
struct Array {
  // An entry has either a place or rows, and the other is null. Code that follows one of them must
  // know which: query_array tests rows, and edit_array handles both fields with rows before it
  // uses place.
  DfField field;
  const void* DfTask::*place;
  DfRows DfTask::*rows;
  DfStatus missing;
};
constexpr Array arrays[] = {{DfFieldPartition, &DfTask::x, nullptr, DfNoPartition},
                            {DfFieldFunctions, nullptr, &DfTask::y, DfNoFunctions},
                            {DfFieldInternalConditions, &DfTask::ic, nullptr, DfNoInternalConditions},
                            {DfFieldBoundaryConditions, &DfTask::bc, nullptr, DfNoBoundaryConditions},
                            {DfFieldCoefficients, nullptr, &DfTask::coeff, DfNoCoefficients}};

// Gives null for a field that the table does not hold, which the callers turn into DfBadParameter.
template <class Entry, std::size_t count>
const Entry* find(const Entry (&entries)[count], std::int64_t field) {
  const Entry* const found = std::find_if(entries, entries + count, [=](const Entry& e) { return e.field == field; });
  return found == entries + count ? nullptr : found;
}

DfStatus edit_value(DfTask* task, std::int64_t field, std::int64_t value) {
  if (!task) return DfNoTask;
  // A task that is not ready is left alone, and the caller still gets DfOk.
  if (task->ready != 1) return DfOk;
  const Integer* const integer = find(integers, field);
  if (!integer) return DfBadParameter;
  if (!integer->takes(value)) return integer->refusal;
  task->*integer->place = value;
  // A task created as uniform has no bins, so they are built when its hint becomes non-uniform.
  // Set the point count and the partition before the hint, since the bins are made from both.
  return field == DfFieldPartitionHint && value == DfPartitionNonUniform ? build_bins(*task) : DfOk;
}

DfStatus query_value(const DfTask* task, std::int64_t field, void* out) {
  if (!task) return DfNoTask;
  if (!out) return DfNoOutput;
  if (task->ready != 1) return DfOk;
  const Integer* const integer = find(integers, field);
  if (!integer) return DfBadParameter;
  // The caller's integer must have the width chosen at creation, as 8 or 4 bytes are written.
  if (task->int_width) {
    *static_cast<std::int64_t*>(out) = task->*integer->place;
  } else {
    *static_cast<std::int32_t*>(out) = static_cast<std::int32_t>(task->*integer->place);
  }
  return DfOk;
}

// Keeps the caller's pointer without copying the data, so the array must live as long as the task
// uses it. The precision of T must be that of the task.
template <class T>
DfStatus edit_array(DfTask* task, std::int64_t field, T* first) {
  if (!is_task_of<T>(task)) return DfNoTask;
  if (task->ready != 1) return DfOk;
  const Array* const array = find(arrays, field);
  if (!array) return DfBadParameter;
  if (!first) return array->missing;
  if (field == DfFieldFunctions) return set_functions(*task, first);
  // Uses the storage, order and type that the task holds now, so those have to be set before. With
  // separate storage only row 0 is set here, and the others follow through edit_row.
  if (field == DfFieldCoefficients) return set_coefficients(*task, first, task->coeff_hint);
  task->*array->place = first;
  return DfOk;
}

template <class T>
DfStatus query_array(const DfTask* task, std::int64_t field, T** out) {
  if (!task) return DfNoTask;
  if (!out) return DfNoOutput;
  if (task->ready != 1) return DfOk;
  const Array* const array = find(arrays, field);
  if (!array) return DfBadParameter;
  const void* first;
  if (array->rows) {
    const DfRows& rows = task->*array->rows;
    // For an array with rows the answer is where row 0 begins, or null if none were laid out.
    first = rows.at ? rows.at[0] : nullptr;
  } else {
    first = task->*array->place;
  }
  *out = static_cast<T*>(const_cast<void*>(first));
  return DfOk;
}

// Finds the array whose rows can be reached one by one.
DfStatus find_rows(const DfTask& task, std::int64_t field, std::int64_t row, const Array*& array) {
  array = find(arrays, field);
  if (!array || !array->rows) return DfBadParameter;
  // Functions stored by columns are interleaved, so none has a row of its own to point to.
  if (field == DfFieldFunctions && task.y_hint == DfStorageColumns) return DfBadFunctionStorage;
  return row < 0 || row >= task.ny ? DfBadRow : DfOk;
}

DfStatus edit_row(DfTask* task, std::int64_t field, std::int64_t row, void* first) {
  if (!task) return DfNoTask;
  if (task->ready != 1) return DfOk;
  const Array* array;
  if (const DfStatus status = find_rows(*task, field, row, array)) return status;
  const DfRows& rows = task->*array->rows;
  // The table may be absent or have been laid out for fewer functions than ny now says. This test
  // keeps the write inside it: the array must be given as a whole before single rows can be
  // replaced.
  if (!first || row >= rows.count) return array->missing;
  rows.at[row] = first;
  return DfOk;
}

DfStatus query_row(const DfTask* task, std::int64_t field, std::int64_t row, void** out) {
  if (!task) return DfNoTask;
  if (!out) return DfNoOutput;
  // This comes before the look at the field, so a bad row with a bad field gives DfBadRow here,
  // but DfBadParameter in edit_row.
  if (row < 0 || row >= task->ny) return DfBadRow;
  if (task->ready != 1) return DfOk;
  const Array* array;
  if (const DfStatus status = find_rows(*task, field, row, array)) return status;
  const DfRows& rows = task->*array->rows;
  *out = row < rows.count ? rows.at[row] : nullptr;
  return DfOk;
}

// Each group of fields is stored as soon as it is found right.
template <class T>
DfStatus edit_spline(DfTask* task, std::int64_t order, std::int64_t type, std::int64_t bc_type, const T* bc,
                     std::int64_t ic_type, const T* ic, T* coefficients, std::int64_t coeff_hint) {
  if (!is_task_of<T>(task)) return DfNoTask;
  if (order < 0) return DfBadSplineOrder;
  if (type < 0) return DfBadSplineType;
  // Both are stored first because set_coefficients reads them for the length of a row. They stay
  // changed even if a later argument is refused.
  task->order = order;
  task->type = type;
  // The other boundary types take numbers from bc, so a null pointer is refused for them. For
  // these four it is stored as it is.
  const bool ends_need_values =
      bc_type != DfBcNone && bc_type != DfBcNotAKnot && bc_type != DfBcFreeEnd && bc_type != DfBcPeriodic;
  if (!bc && ends_need_values) return DfNoBoundaryConditions;
  task->bc_type = bc_type;
  task->bc = bc;
  if (ic_type != 0 && !ic) return DfNoInternalConditions;
  // Internal conditions and their type must agree: an array without a type is refused just as a
  // type without an array.
  if (ic_type == 0 && ic) return DfBadInternalType;
  task->ic_type = ic_type;
  task->ic = ic;
  // A null pointer keeps the rows laid out before, at their old distance, while order and type may
  // have changed; check_coefficients finds out whether they still fit.
  if (coefficients) {
    if (const DfStatus status = set_coefficients(*task, coefficients, coeff_hint)) return status;
  }
  task->coeff_hint = coeff_hint;
  return DfOk;
}

// Whether each function has a row of this length. Rows that still lie as they were laid out may be too close for it.
bool have_room(const DfTask& task, const DfRows& rows, std::int64_t length) {
  if (rows.count < function_count(task)) return false;
  const std::int64_t size = task.precision ? sizeof(double) : sizeof(float);
  for (std::int64_t j = 0; j < function_count(task); ++j) {
    if (!rows.at[j]) return false;
    // Suppose rows were laid out 16 apart and 32 numbers are needed now. Row 1 is refused while it
    // still stands 16 after row 0, but passes once the caller has moved it elsewhere. For separate
    // rows close is false, which also keeps the product below from overflowing.
    const bool close = j > 0 && rows.apart < length;
    if (close && rows.at[j] == static_cast<char*>(rows.at[j - 1]) + rows.apart * size) return false;
  }
  return true;
}

}  // namespace

// Takes the distance from the present storage. Functions laid out by columns stand 1 apart and are
// refused if the storage has since become rows of nx values.
DfStatus check_functions(const DfTask& task) {
  return have_room(task, task.y, function_distance(task)) ? DfOk : DfNoFunctions;
}

// A task whose order is still 0 accepts the order the caller asks for; otherwise the two must be
// equal.
DfStatus check_coefficients(const DfTask& task, std::int64_t order, std::int64_t pieces) {
  if (task.order != 0 && task.order != order) return DfBadSplineOrder;
  return have_room(task, task.coeff, order * pieces) ? DfOk : DfNoCoefficients;
}

}  // namespace qor::df

using namespace qor::df;

// The row tables and bins hang on the task, so they are freed before it. The partition, function
// values and coefficients stay with the caller. The handle becomes null, so a second call with it
// returns DfNoTask.
int32_t qor_df_kernel_DeleteTask(DfTask** task) {
  if (!task || !*task) return DfNoTask;
  release((*task)->y);
  release((*task)->coeff);
  if ((*task)->bins) qor::deallocate((*task)->bins);
  qor::deallocate(*task);
  *task = nullptr;
  return DfOk;
}

int32_t qor_df_kernel_iEditVal(DfTask* task, int64_t field, int64_t value) { return edit_value(task, field, value); }
int32_t qor_df_kernel_iQueryVal(DfTask* task, int64_t field, void* value) { return query_value(task, field, value); }

// Makes the entry points of one precision, with T as the element type and t as the letter in their
// names. Rows are kept as untyped pointers, so one edit_row and one query_row serve both
// precisions.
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
