// Variables that don't vary. Their moments are known without rounding, which would give them a little spread, and from
// it a correlation or a kurtosis.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "vs/ss/basic_results.hpp"

namespace qor::vs::ss {

template <class T>
class Constants {
 public:
  explicit Constants(const SSTask& task)
      : task_(task),
        data_(task.array<const T>(SSParObservations), task.integer(SSParDimension), task.integer(SSParObsCount),
              task.integer(SSParObsStorage) & SSRows),
        weights_(task.array<const T>(SSParWeights)),
        last_(data_.n - 1) {
    while (first_ < last_ && !counts(first_)) ++first_;
    while (first_ < last_ && !counts(last_)) --last_;
  }

  // Whether all observations of variable j are the same, but for those without weight.
  bool has(std::int64_t j) const {
    return data_(last_, j) == data_(first_, j) && stays(j, data_(first_, j), first_, last_);
  }

  // Gives them their moments. If these go on from earlier batches, the results of those are still in the task. Weighted
  // sums are left alone: they are made from the mean and the sum of the weights, and right because rounding did as much
  // to both. There is scratch for p numbers.
  void settle(Moments<T>& m, const Results& needed, bool resumed, T* scratch) const {
    if (!(m.weight > 0) || (resumed && !m.finds_means())) return;
    const bool only_means = m.slots == only(mean) && !m.products;
    const bool weighted_sums =
        weights_ && std::any_of(sum_of + mean, sum_of + cent2, [&](SSParameter sum) { return needed[sum]; });
    // Earlier batches tell by their means alone, or by the variances behind a shape, whether a variable has stayed.
    const bool is_known = !resumed || (only_means && needed[SSParMeans]);
    if ((weighted_sums || !is_known) && !needs_shapes(needed)) return;
    const auto variance = [&](std::int64_t j) {
      return needed[SSParCor] ? stored_correlation<T>(task_, j, j) : task_.array<T>(SSParCentralMoment2)[j];
    };
    find(scratch, only_means ? m.slot[mean] : nullptr);
    for (std::int64_t j = 0; j < data_.p; ++j) {
      const T value = scratch[j];
      if (std::isnan(value)) continue;
      const bool as_before = !resumed || (task_.array<T>(SSParMeans)[j] == value && (only_means || !(variance(j) > 0)));
      if (as_before) m.set_constant(j, value);
    }
  }

 private:
  bool counts(std::int64_t i) const { return !weights_ || weights_[i] != 0; }
  // Whether variable j has this value in observations [first, end), but for those without weight.
  bool stays(std::int64_t j, T value, std::int64_t first, std::int64_t end) const {
    while (first < end && (data_(first, j) == value || !counts(first))) ++first;
    return first == end;
  }
  // The value of each variable that doesn't vary. NaN for the others, for infinities, and for what is exact anyway: the
  // moments of 0, and these means if they agree. It goes by tiles of observations, or a long table would be read from
  // memory for each variable.
  void find(T* value, const T* means) const {
    constexpr std::int64_t tile = 64;
    constexpr T none = std::numeric_limits<T>::quiet_NaN();
    bool any = false;
    for (std::int64_t j = 0; j < data_.p; ++j) {
      const T first = data_(first_, j);
      const bool is_exact = first == 0 || (means && means[j] == first);
      const bool may_stay = !is_exact && std::isfinite(first) && data_(last_, j) == first;  // rarely
      value[j] = may_stay ? first : none;
      any |= may_stay;
    }
    for (std::int64_t i = first_; any && i < last_; i += tile) {
      any = false;
      for (std::int64_t j = 0; j < data_.p; ++j) {
        if (std::isnan(value[j])) continue;
        if (!stays(j, value[j], i, std::min(i + tile, last_))) value[j] = none;
        any |= !std::isnan(value[j]);
      }
    }
  }

  const SSTask& task_;
  const Observations<T> data_;
  const T* const weights_;
  std::int64_t first_ = 0, last_;  // observations that count
};

}  // namespace qor::vs::ss
