/*
 * Turns the estimates asked for into the set of results that a task must have memory for, and
 * checks that it has them. A table gives for each estimate the results it depends on, which differ
 * with the kind of method: reading observations, going by sums of powers, or converting sums. The
 * lists are first merged into one set, and only then is the set checked, in a fixed order. The
 * outcome goes two ways: the set to the caller, the first fault into the status of the given
 * Checks.
 */
#include "vs/ss/estimates.hpp"

#include <initializer_list>

namespace qor::vs::ss {
namespace {

// The order in which missing results are reported.
constexpr SSParameter results[] = {
    SSParMeans,          SSParRawMoment2,     SSParRawMoment3,  SSParRawMoment4,  SSParCentralMoment2,
    SSParCentralMoment3, SSParCentralMoment4, SSParCov,         SSParCor,         SSParKurtosis,
    SSParSkewness,       SSParVariation,      SSParSums,        SSParRawSum2,     SSParRawSum3,
    SSParRawSum4,        SSParCentralSum2,    SSParCentralSum3, SSParCentralSum4, SSParCrossProduct};

using List = std::initializer_list<SSParameter>;
struct Requirement {
  std::uint64_t estimate;
  List computing;   // results needed when observations are read,
  List powers_too;  // those that only sums of powers need,
  List conversion;  // and those needed to convert sums; none: there is nothing to convert
};
// An estimate may need results that nobody asked for: a second central moment also needs the means
// and the second raw moment.
constexpr Requirement requirements[] = {
    {SSEstMean, {SSParMeans}, {}, {SSParMeans, SSParSums}},
    {SSEstRawMoment2, {SSParRawMoment2}, {}, {SSParRawMoment2, SSParRawSum2}},
    {SSEstRawMoment3, {SSParRawMoment3}, {}, {SSParRawMoment3, SSParRawSum3}},
    {SSEstRawMoment4, {SSParRawMoment4}, {}, {SSParRawMoment4, SSParRawSum4}},
    {SSEstCentralMoment2,
     {SSParMeans, SSParRawMoment2, SSParCentralMoment2},
     {},
     {SSParCentralMoment2, SSParCentralSum2}},
    {SSEstCentralMoment3,
     {SSParMeans, SSParRawMoment2, SSParRawMoment3, SSParCentralMoment3},
     {},
     {SSParCentralMoment3, SSParCentralSum3}},
    {SSEstCentralMoment4,
     {SSParMeans, SSParRawMoment2, SSParRawMoment3, SSParRawMoment4, SSParCentralMoment4},
     {},
     {SSParCentralMoment4, SSParCentralSum4}},
    {SSEstCov, {SSParMeans, SSParCov}, {}, {SSParCov, SSParCrossProduct}},
    {SSEstCor, {SSParMeans, SSParCor}, {}, {SSParCor, SSParCrossProduct}},
    {SSEstKurtosis, {SSParKurtosis}, {}, {SSParMeans, SSParCentralMoment2, SSParCentralMoment4, SSParKurtosis}},
    {SSEstSkewness, {SSParSkewness}, {}, {SSParMeans, SSParCentralMoment2, SSParCentralMoment3, SSParSkewness}},
    {SSEstVariation, {SSParVariation}, {}, {SSParMeans, SSParCentralMoment2, SSParVariation}},
    {SSEstSum, {SSParSums}, {}, {}},
    {SSEstRawSum2, {SSParRawSum2}, {}, {}},
    {SSEstRawSum3, {SSParRawSum3}, {}, {}},
    {SSEstRawSum4, {SSParRawSum4}, {}, {}},
    {SSEstCentralSum2, {SSParMeans, SSParCentralSum2}, {SSParRawMoment2}, {}},
    {SSEstCentralSum3, {SSParMeans, SSParCentralSum3}, {SSParRawMoment2, SSParRawMoment3}, {}},
    {SSEstCentralSum4, {SSParMeans, SSParCentralSum4}, {SSParRawMoment2, SSParRawMoment3, SSParRawMoment4}, {}},
    {SSEstCrossProduct, {SSParMeans, SSParCrossProduct}, {}, {}},
};

}  // namespace

// The set is returned even after a fault, so callers must look at check.status before relying on
// it.
Results check_estimates(Checks& check, std::uint64_t estimates, MethodKind kind) {
  Results needed{};
  bool possible = true;
  const auto need = [&](const List& more) {
    for (SSParameter result : more) needed[result] = true;
  };
  // This must come before the table is searched, as the added moments are found there by their own
  // bits. In a conversion they would bring the sums of their own rows along; the rows of the
  // shapes name the moments directly instead.
  for (const auto& shape : shapes) {
    if (estimates & shape.estimate && kind != MethodKind::conversion) estimates |= shape.moments;
  }
  for (const Requirement& requirement : requirements) {
    if (!(estimates & requirement.estimate)) continue;
    if (kind == MethodKind::conversion) {
      need(requirement.conversion);
      // Sums have no conversion list, so asking for one here can't be met. The fault is only
      // noted, since a missing result is to be reported first.
      if (requirement.conversion.size() == 0) possible = false;
    } else {
      need(requirement.computing);
      // For SSEstCentralSum3 this adds the second and third raw moments to the means and the sum
      // itself.
      if (kind == MethodKind::by_powers) need(requirement.powers_too);
    }
  }
  // Checks keeps the first fault only, so the order of `results` decides which missing one is
  // reported, whatever the order of the table.
  for (SSParameter result : results) {
    if (needed[result]) check.needs({result});
  }
  // Has no effect if a result was missing, as the status is then set already.
  check.that(possible, SSErrorMethod);
  return needed;
}

}  // namespace qor::vs::ss
