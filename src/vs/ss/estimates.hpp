// Which results a Basic computation must produce for the estimates asked for.
#pragma once
#include <array>
#include <cstdint>

#include "vs/ss/task.hpp"

namespace qor::vs::ss {

// A set of results, by parameter.
using Results = std::array<bool, SSParCount + 1>;

enum class MethodKind {
  by_deviations,  // from running or given means
  by_powers,      // of the observations
  conversion      // of sums that the task holds
};

// Finds the results that the estimates need, what they are made from included; or returns the status of the first one
// that the task has no array for, or SSErrorMethod when an estimate can't be had by that kind of method.
std::int32_t check_estimates(const SSTask& task, std::uint64_t estimates, MethodKind kind, Results& needed);

}  // namespace qor::vs::ss
