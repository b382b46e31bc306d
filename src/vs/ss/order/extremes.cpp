// The least and the largest value of each variable. They go on from what the results hold, so that data can come in
// batches. NaNs are passed over, and of zeros the first one counts, whatever its sign.
#include "vs/ss/order/variables.hpp"

namespace qor::vs::ss {
namespace {

// Extremes of some observations of p variables, taken side by side: those of variable j stand at j, j + p, ...
template <class T>
class Running {
 public:
  explicit Running(std::int64_t p) : p_(p), width_(p * std::max<std::int64_t>(32 / p, 1)), memory_({2, width_}) {}
  explicit operator bool() const { return bool(memory_); }

  void begin(const T* least, const T* largest) {
    for (std::int64_t k = 0; k < width_; ++k) {
      memory_[k] = least ? least[k % p_] : 0;
      memory_[width_ + k] = largest ? largest[k % p_] : 0;
    }
  }
  void add(const T* x, std::int64_t n) {
    T *least = &memory_[0], *largest = &memory_[width_];
    for (std::int64_t left = n * p_; left > 0; left -= width_, x += width_) {
      const std::int64_t count = std::min(left, width_);
      for (std::int64_t k = 0; k < count; ++k) {
        least[k] = x[k] < least[k] ? x[k] : least[k];
        largest[k] = x[k] > largest[k] ? x[k] : largest[k];
      }
    }
  }
  void fold(std::int64_t j, T* least, T* largest) const {
    for (std::int64_t k = j; k < width_; k += p_) {
      if (least && memory_[k] < *least) *least = memory_[k];
      if (largest && memory_[width_ + k] > *largest) *largest = memory_[width_ + k];
    }
  }

 private:
  std::int64_t p_, width_;
  Buffer<T> memory_;
};

template <class T>
T first_zero(Variable<const T> x) {
  std::int64_t i = 0;
  while (x[i] != 0) ++i;
  return x[i];
}

template <class T>
std::int32_t extremes(SSTask* task, std::uint64_t estimates, std::uint64_t method) {
  Checks check(task);
  const bool rows = check.rows(SSParObsStorage);
  if (estimates & SSEstMinimum) check.needs({SSParMinimum});
  if (estimates & SSEstMaximum) check.needs({SSParMaximum});
  check.that(method & (SSMethodFast | SSMethodOnePass), SSErrorMethod);
  if (check.integer(SSParObsCount) < 1) return check.status;
  check.observations();
  if (check.status) return check.status;

  const std::int64_t p = task->integer(SSParDimension), n = task->integer(SSParObsCount);
  const T* x = task->array<const T>(SSParObservations);
  T* const least = estimates & SSEstMinimum ? task->array<T>(SSParMinimum) : nullptr;
  T* const largest = estimates & SSEstMaximum ? task->array<T>(SSParMaximum) : nullptr;
  const auto at = [](T* results, std::int64_t j) { return results ? results + j : nullptr; };
  Running<T> running(rows ? 1 : p);
  if (!running) return SSErrorMemory;
  if (!rows) {
    running.begin(least, largest);
    running.add(x, n);
  }
  for (std::int64_t j = 0; j < p; ++j) {
    if (!task->selected(j)) continue;
    const T before[] = {least ? least[j] : T(0), largest ? largest[j] : T(0)};
    if (rows) {
      running.begin(at(least, j), at(largest, j));
      running.add(x + j * n, n);
    }
    running.fold(rows ? 0 : j, at(least, j), at(largest, j));
    for (const int k : {0, 1}) {
      T* const result = at(k == 0 ? least : largest, j);
      if (result && *result == 0 && before[k] != 0) *result = first_zero(variable(x, rows, p, n, j));
    }
  }
  return SSOk;
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSMinmax(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable*) {
  return qor::vs::ss::extremes<double>(task, estimates, method);
}
int32_t _kadsSSMinmax(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable*) {
  return qor::vs::ss::extremes<float>(task, estimates, method);
}
