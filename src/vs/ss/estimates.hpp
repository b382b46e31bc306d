// Which results a Basic computation must produce for the estimates asked for.
#pragma once
#include <array>
#include <cstdint>

#include "vs/ss/checks.hpp"

namespace qor::vs::ss {

// A set of results, by parameter.
using Results = std::array<bool, SSParCount + 1>;

enum class MethodKind {
  by_deviations,  // from running or given means
  by_powers,      // of the observations
  conversion      // of sums that the task holds
};

// The results that the estimates need, what they are made from included. The task must have an array for each, and an
// estimate must be one that this kind of method can give.
Results check_estimates(Checks& check, std::uint64_t estimates, MethodKind kind);

}  // namespace qor::vs::ss
