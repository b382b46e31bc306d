// The least and the largest value of each variable. They go on from what the results hold, so that data can come in
// batches. NaNs are passed over, and of zeros the first one counts, whatever its sign.
#include "vs/ss/order/variables.hpp"

namespace qor::vs::ss {
namespace {

// The running extremes of p variables whose values come side by side: value i of variable j is x[i * p + j].
template <class T>
class Running {
 public:
  T *least, *largest;  // p each

  explicit Running(std::int64_t p) : p_(p), width_(p) {
    while (width_ < 16) width_ *= 2;  // several observations side by side, to work on vectors
    memory_ = Buffer<T>({2, width_});
    if (memory_) memory_.clear();
    least = memory_.get();
    largest = least + width_;
  }
  explicit operator bool() const { return bool(memory_); }

  // Goes on from what stands in `least` and `largest`.
  void add(const T* x, std::int64_t n) {
    std::int64_t left = n * p_;
    for (T* extremes : {least, largest}) {
      for (std::int64_t filled = p_; filled < width_; filled *= 2) std::copy_n(extremes, filled, extremes + filled);
    }
    constexpr std::int64_t rows = 4;  // that share a reading of the extremes
    for (; left >= rows * width_; left -= rows * width_, x += rows * width_) take<rows>(x, width_);
    for (; left > 0; left -= width_, x += width_) take<1>(x, std::min(left, width_));
    for (std::int64_t half = width_ / 2; half >= p_; half /= 2) {
      for (std::int64_t k = 0; k < half; ++k) {
        least[k] = lesser(least[k + half], least[k]);
        largest[k] = larger(largest[k + half], largest[k]);
      }
    }
  }

 private:
  // The second one if either is a NaN, or if they are equal.
  static T lesser(T a, T b) { return a < b ? a : b; }
  static T larger(T a, T b) { return a > b ? a : b; }

  template <int rows>
  void take(const T* x, std::int64_t count) {
    T *const low = least, *const high = largest;
    const std::int64_t step = width_;
    for (std::int64_t k = 0; k < count; ++k) {
      T lowest = low[k], highest = high[k];
      for (int row = 0; row < rows; ++row) {
        lowest = lesser(x[k + row * step], lowest);
        highest = larger(x[k + row * step], highest);
      }
      low[k] = lowest;
      high[k] = highest;
    }
  }

  std::int64_t p_, width_;
  Buffer<T> memory_;
};

template <class T>
std::int32_t extremes(SSTask* task, std::uint64_t estimates, std::uint64_t method) {
  Checks check(task);
  const bool rows = check.rows(SSParObsStorage);
  if (estimates & SSEstMinimum) check.needs({SSParMinimum});
  if (estimates & SSEstMaximum) check.needs({SSParMaximum});
  check.that(method & (SSMethodFast | SSMethodOnePass), SSErrorMethod);
  if (check.integer(SSParObsCount) < 1) return check.status;
  const Observations<T> x = check.observations<T>(rows);
  if (check.status) return check.status;

  T* const least = estimates & SSEstMinimum ? task->array<T>(SSParMinimum) : nullptr;
  T* const largest = estimates & SSEstMaximum ? task->array<T>(SSParMaximum) : nullptr;
  const std::int64_t together = rows ? 1 : x.p;  // variables that are read at a time
  Running<T> running(together);
  if (!running) return SSErrorMemory;
  for (std::int64_t first = 0; first < x.p; first += together) {
    if (rows && !task->selected(first)) continue;
    if (least) std::copy_n(least + first, together, running.least);
    if (largest) std::copy_n(largest + first, together, running.largest);
    running.add(&x(0, first), x.n);
    const auto write = [&](T& result, T found, std::int64_t j) {
      if (found == 0 && result != 0) {  // one of several zeros, perhaps
        std::int64_t i = 0;
        while (x(i, j) != 0) ++i;
        found = x(i, j);
      }
      result = found;
    };
    for (std::int64_t j = first; j < first + together; ++j) {
      if (!task->selected(j)) continue;
      if (least) write(least[j], running.least[j - first], j);
      if (largest) write(largest[j], running.largest[j - first], j);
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
