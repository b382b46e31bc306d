// Kurtosis, skewness, variation and correlation have no unit, but what they are made from does: fourth powers of floats
// leave their range for deviations below 1e-8 and above 1e9. Such results are computed again, from a copy of the data
// in which no variable is far from 1.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "platform/buffer.hpp"
#include "vs/ss/constants.hpp"

namespace qor::vs::ss {

template <class T>
class Shapes {
 public:
  Shapes(const SSTask& task, const Results& needed)
      : task_(task),
        needed_(needed),
        data_(task.array<const T>(SSParObservations), task.integer(SSParDimension), task.integer(SSParObsCount),
              task.integer(SSParObsStorage) & SSRows) {}

  // Whether the unit of some variable spoils one.
  bool are_lost() const {
    if (!needs_shapes(needed_)) return false;
    const Constants<T> constants(task_);  // these have none in any unit
    for (std::int64_t j = 0; j < data_.p; ++j) {
      if (!task_.selected(j) || !std::isfinite(task_.array<T>(SSParMeans)[j])) continue;
      bool lost = needed_[SSParCor] && is_lost(stored_correlation<T>(task_, j, j), 2);
      for (const auto& shape : shapes) {
        if (!needed_[shape.result]) continue;
        lost |= !std::isfinite(task_.array<T>(shape.result)[j]) ||
                is_lost(task_.array<T>(SSParCentralMoment2)[j], shape.power);
      }
      if (lost && !constants.has(j)) return true;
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
        form.set(task_.array<T>(SSParCor), a, b, stored_correlation<T>(other, a, b));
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
  std::int64_t room(int result) const {
    return result == SSParCov || result == SSParCor || result == SSParCrossProduct ? data_.p * data_.p : data_.p;
  }

  const SSTask& task_;
  const Results& needed_;
  const Observations<T> data_;
};

}  // namespace qor::vs::ss
