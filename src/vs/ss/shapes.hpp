// Kurtosis, skewness, variation and correlation have no unit, but what they are made from does: fourth powers of floats
// leave their range for deviations below 1e-8 and above 1e9. Such results are computed again, from a copy of the data
// in which no variable is far from 1. And a variable that doesn't vary has none of them, though rounding gives it a
// little spread.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "platform/buffer.hpp"
#include "vs/ss/basic_results.hpp"

namespace qor::vs::ss {

template <class T>
class Shapes {
 public:
  Shapes(const SSTask& task, const Results& needed)
      : task_(task),
        needed_(needed),
        data_(task.array<const T>(SSParObservations), task.integer(SSParDimension), task.integer(SSParObsCount),
              task.integer(SSParObsStorage) & SSRows),
        weights_(task.array<const T>(SSParWeights)),
        last_(data_.n - 1) {
    while (first_ < last_ && !counts(first_)) ++first_;
    while (first_ < last_ && !counts(last_)) --last_;
  }

  // Takes that spread away, and what rounding did to the averages. If these moments go on from earlier batches, the
  // results of those are still in the task. Weighted sums are left alone: they are made from the mean and the sum of
  // the weights, and right because rounding did as much to both. There is scratch for p numbers.
  void settle_constants(Moments<T>& m, bool resumed, T* scratch) const {
    if (!(m.weight > 0) || (resumed && !m.finds_means())) return;
    const bool only_means = m.slots == only(mean) && !m.products;
    const auto is_needed = [&](SSParameter result) { return needed_[result]; };
    const bool weighted_sums = weights_ && std::any_of(sum_of + mean, sum_of + cent2, is_needed);
    // Earlier batches tell by their means alone, or by the variances behind a shape, whether a variable has stayed.
    const bool is_known = !resumed || (only_means && needed_[SSParMeans]);
    if ((weighted_sums || !is_known) && !are_needed()) return;
    find_constants(scratch, only_means ? m.slot[mean] : nullptr);
    for (std::int64_t j = 0; j < data_.p; ++j) {
      const T value = scratch[j];
      if (std::isnan(value)) continue;
      const bool as_before = !resumed || (task_.array<T>(SSParMeans)[j] == value && (only_means || !(variance(j) > 0)));
      if (as_before) m.set_constant(j, value);
    }
  }

  // Whether the unit of some variable spoils one.
  bool are_lost() const {
    if (!are_needed()) return false;
    for (std::int64_t j = 0; j < data_.p; ++j) {
      if (!task_.selected(j) || !std::isfinite(task_.array<T>(SSParMeans)[j])) continue;
      bool lost = needed_[SSParCor] && is_lost(correlation(task_, j, j), 2);
      for (const auto& shape : shapes) {
        if (!needed_[shape.result]) continue;
        lost |= !std::isfinite(task_.array<T>(shape.result)[j]) ||
                is_lost(task_.array<T>(SSParCentralMoment2)[j], shape.power);
      }
      if (lost && std::isnan(constant(j))) return true;
    }
    return false;
  }

  // Calls compute(task) for a task like this one with the copied data, and takes the shapes from there.
  std::int32_t compute_again(auto compute) const {
    const std::int64_t p = data_.p, n = data_.n;
    std::int64_t size = p * n;
    for (int k = 0; k <= SSParCount; ++k) size += needed_[k] ? room(k) : 0;
    const Buffer<T> memory({size});
    if (!memory) return SSErrorMemory;
    SSTask other;
    other.wide_integers = task_.wide_integers;
    std::copy(std::begin(task_.parameter), std::end(task_.parameter), other.parameter);
    T* free = memory.get() + p * n;
    for (int k = 0; k <= SSParCount; ++k) {
      if (needed_[k]) other.parameter[k] = std::exchange(free, free + room(k));
    }
    other.parameter[SSParObservations] = memory.get();
    for (std::int64_t j = 0; j < p; ++j) {
      T greatest = 0;
      for (std::int64_t i = 0; i < n; ++i) greatest = std::max(greatest, std::abs(data_(i, j)));
      const int exponent = greatest > 0 && std::isfinite(greatest) ? -std::ilogb(greatest) : 0;
      const auto scaled = [&](T x) { return std::scalbn(x, exponent); };
      for (std::int64_t i = 0; i < n; ++i) memory[&data_(i, j) - data_.x] = scaled(data_(i, j));
      other.array<T>(SSParMeans)[j] = scaled(task_.array<T>(SSParMeans)[j]);
    }
    if (const std::int32_t status = compute(other)) return status;
    for (const auto& shape : shapes) {
      if (!needed_[shape.result]) continue;
      for_selected<T>(task_, shape.result, [&](T& to, std::int64_t j) { to = other.array<T>(shape.result)[j]; });
    }
    if (!needed_[SSParCor]) return SSOk;
    const Symmetric form(task_.integer(SSParCorStorage), p);
    upper_triangle(p, [&](std::int64_t a, std::int64_t b) {
      if (a != b && task_.selected(a) && task_.selected(b)) {
        form.set(task_.array<T>(SSParCor), a, b, correlation(other, a, b));
      }
    });
    return SSOk;
  }

 private:
  // Whether the power of a deviation, and what adds up to it, keeps all its digits.
  static bool is_lost(T variance, int power) {
    using Limits = std::numeric_limits<T>;
    return !std::isfinite(variance) || variance == 0 ||
           std::ilogb(variance) * power / 2 < Limits::min_exponent + Limits::digits;
  }
  bool are_needed() const {
    const auto needed = [&](const auto& shape) { return needed_[shape.result]; };
    return needed_[SSParCor] || std::any_of(std::begin(shapes), std::end(shapes), needed);
  }
  bool counts(std::int64_t i) const { return !weights_ || weights_[i] != 0; }
  // Whether variable j has this value in observations [first, end), but for those without weight.
  bool stays(std::int64_t j, T value, std::int64_t first, std::int64_t end) const {
    while (first < end && (data_(first, j) == value || !counts(first))) ++first;
    return first == end;
  }
  // What all observations of variable j are, but for those without weight; NaN if they differ.
  T constant(std::int64_t j) const {
    const T value = data_(first_, j);
    const bool same = data_(last_, j) == value && stays(j, value, first_, last_);
    return same ? value : std::numeric_limits<T>::quiet_NaN();
  }
  // The same for all variables, but NaN also for infinities, and for what is exact anyway: the moments of 0, and these
  // means if they agree. It goes by tiles of observations, or a long table would be read from memory for each variable.
  void find_constants(T* value, const T* means) const {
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
  T variance(std::int64_t j) const {
    return needed_[SSParCor] ? correlation(task_, j, j) : task_.array<T>(SSParCentralMoment2)[j];
  }
  static T correlation(const SSTask& task, std::int64_t a, std::int64_t b) {
    return task.array<T>(SSParCor)[Symmetric(task.integer(SSParCorStorage), task.integer(SSParDimension)).at(a, b)];
  }
  std::int64_t room(int result) const {
    return result == SSParCov || result == SSParCor || result == SSParCrossProduct ? data_.p * data_.p : data_.p;
  }

  const SSTask& task_;
  const Results& needed_;
  const Observations<T> data_;
  const T* const weights_;
  std::int64_t first_ = 0, last_;  // observations that count
};

}  // namespace qor::vs::ss
