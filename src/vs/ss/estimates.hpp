// Which results a Basic computation must produce for the estimates asked for. A new estimate has its bit in the public
// header, its result in summary_statistics_parameters.def, a row in estimates.cpp and its formula in basic_results.hpp.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <iterator>

#include "vs/ss/checks.hpp"

namespace qor::vs::ss {

// A set of results, by parameter.
using Results = std::array<bool, SSParCount + 1>;

// Estimates of the shape of a variable, with the central moments that they are made from when observations are read,
// and the highest power of a deviation in them. None has a unit: shapes.hpp may compute them in another.
inline constexpr struct {
  std::uint64_t estimate;
  SSParameter result;
  std::uint64_t moments;
  int power;
} shapes[] = {{SSEstKurtosis, SSParKurtosis, SSEstCentralMoment2 | SSEstCentralMoment4, 4},
              {SSEstSkewness, SSParSkewness, SSEstCentralMoment2 | SSEstCentralMoment3, 3},
              {SSEstVariation, SSParVariation, SSEstCentralMoment2, 2}};

// Correlation is one of them, in a matrix.
inline bool needs_shapes(const Results& needed) {
  return needed[SSParCor] ||
         std::any_of(std::begin(shapes), std::end(shapes), [&](const auto& shape) { return needed[shape.result]; });
}

enum class MethodKind {
  by_deviations,  // from running or given means
  by_powers,      // of the observations
  conversion      // of sums that the task holds
};

// The results that the estimates need, what they are made from included. The task must have an array for each, and an
// estimate must be one that this kind of method can give.
Results check_estimates(Checks& check, std::uint64_t estimates, MethodKind kind);

}  // namespace qor::vs::ss
