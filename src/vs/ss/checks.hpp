// The checks that an entry makes of its task, in their order: the first fault decides the status, and nothing behind it
// is looked at.
//
//   Checks check(task);
//   const bool rows = check.rows(SSParObsStorage);
//   if (estimates & SSEstMinimum) check.needs({SSParMinimum});
//   check.that(method & SSMethodFast, SSErrorMethod);
//   const Observations<T> x = check.observations<T>(rows);
//   if (check.status) return check.status;
#pragma once
#include <initializer_list>

#include "vs/ss/observations.hpp"
#include "vs/ss/task.hpp"

namespace qor::vs::ss {

class Checks {
 public:
  std::int32_t status;

  explicit Checks(const SSTask* task) : status(task ? SSOk : SSErrorTask), task_(task) {}

  void that(bool holds, std::int32_t otherwise) {
    if (!status && !holds) status = otherwise;
  }
  bool has(SSParameter which) const { return !status && task_->has(which); }

  // Parameters that must be there. When one is missing, the status is its own, or the one given.
  void needs(std::initializer_list<SSParameter> parameters) {
    for (SSParameter which : parameters) needs(which, missing(which));
  }
  void needs(SSParameter which, std::int32_t otherwise) { that(has(which), otherwise); }

  // The same, and what they hold; behind a fault null, 0 or false.
  template <class T>
  const T* array(SSParameter which) {
    needs({which});
    return status ? nullptr : task_->array<const T>(which);
  }
  std::int64_t integer(SSParameter which) {
    needs({which});
    return status ? 0 : task_->integer(which);
  }
  std::int64_t count(SSParameter which, std::int64_t least = 1) {
    const std::int64_t value = integer(which);
    that(value >= least, missing(which));
    return status ? 0 : value;
  }
  template <class T>
  Observations<T> observations(bool rows) {
    const std::int64_t p = count(SSParDimension), n = count(SSParObsCount);
    return {array<T>(SSParObservations), p, n, rows};
  }

  // Whether data are stored in rows. A code that says both is taken for rows; rows_exactly refuses it.
  bool rows(SSParameter storage) {
    const std::int64_t code = integer(storage);
    that(code & (SSRows | SSColumns), SSErrorStorageCode);
    return code & SSRows;
  }
  bool rows_exactly(SSParameter storage) {
    const std::int64_t code = integer(storage);
    that(code == SSRows || code == SSColumns, SSErrorStorageCode);
    return code == SSRows;
  }
  // The storage code of a symmetric matrix.
  std::int64_t matrix_storage(SSParameter storage) {
    const std::int64_t code = integer(storage);
    that(code == SSFull || code == SSUpper || code == SSLower, SSErrorStorageCode);
    return code;
  }

 private:
  const SSTask* task_;
};

}  // namespace qor::vs::ss
