// Boundary conditions: a rule for each end of the partition.
#pragma once
#include "df/task/task.hpp"

namespace qor::df {

enum class End { None, NotAKnot, FreeEnd, First, Second, Periodic };  // First, Second: that derivative is given

struct Ends {
  End left, right;
};

// The rules that the task's boundary type stands for. End::None, the type 0, is left to the caller.
inline DfStatus find_ends(const DfTask& task, Ends& ends) {
  switch (task.bc_type) {
    case DfBcNone:
      ends = {End::None, End::None};
      return DfOk;
    case DfBcNotAKnot:
      ends = {End::NotAKnot, End::NotAKnot};
      return DfOk;
    case DfBcFreeEnd:
      ends = {End::FreeEnd, End::FreeEnd};
      return DfOk;
    case DfBcPeriodic:
      ends = {End::Periodic, End::Periodic};
      break;
    case DfBcLeftFirst | DfBcRightFirst:
      ends = {End::First, End::First};
      break;
    case DfBcLeftFirst | DfBcRightSecond:
      ends = {End::First, End::Second};
      break;
    case DfBcLeftSecond | DfBcRightFirst:
      ends = {End::Second, End::First};
      break;
    case DfBcLeftSecond | DfBcRightSecond:
      ends = {End::Second, End::Second};
      break;
    default:
      return DfBadBoundaryType;
  }
  // Periodic ends read no values, but two types want their array all the same.
  const bool needed = ends.left != End::Periodic || task.type == 0 || task.type == 3;
  return needed && !task.bc ? DfNoBoundaryConditions : DfOk;
}

// Whether each function has the same value at both ends.
template <class T>
bool all_periodic(const DfTask& task) {
  for (std::int64_t j = 0; j < function_count(task); ++j) {
    const Values<T> y = values<T>(task, j);
    if (!(y[0] == y[task.nx - 1])) return false;
  }
  return true;
}

}  // namespace qor::df
