// A tridiagonal system with one matrix and a right-hand side for every function. The functions are solved in groups,
// since the elements of one solution wait for each other.
#pragma once
#include "df/task/scratch.hpp"
#include "df/task/task.hpp"
#include "df/task/threads.hpp"
#include "platform/linear_algebra.hpp"

namespace qor::df {

constexpr std::int64_t few = 32;  // rows that need no memory

// Row i, for point i, reads below[i-1] * d[i-1] + diagonal[i] * d[i] + above[i] * d[i+1] = side[i].
template <class T>
class System {
 public:
  // With some columns more for the caller.
  System(const DfTask& task, const ThreaderTable* threading, std::int64_t more)
      : task_(task),
        threading_(threading),
        rows_(task.nx),
        functions_(function_count(task)),
        interleaved_(values<T>(task, 0).step != 1),
        threads_(threads_worth(std::min(thread_limit(threading), functions_), 3. * double(rows_ * functions_))),
        group_(std::min<std::int64_t>((functions_ + threads_ - 1) / threads_, 8)),
        more_(more),
        room_(interleaved_ ? 2 * group_ : group_),
        columns_(3 + more + threads_ * room_),
        in_first_(room_ == 1 && double(columns_ * rows_) * sizeof(T) > 0x1p25 ? columns_ / 2 + 1 : columns_),
        first_block_({in_first_, rows_}),
        second_block_({columns_ - in_first_, rows_}) {}

  explicit operator bool() const { return first_block_ && second_block_; }
  T* below() const { return column(0); }
  T* diagonal() const { return column(1); }
  T* above() const { return column(2); }
  T* more(std::int64_t k) const { return column(3 + k); }
  [[nodiscard]] DfStatus factor() const {
    return linalg::tridiagonal_factor(rows_, below(), diagonal(), above()) == 0 ? DfOk : DfSolverFailed;
  }

  // Solves for columns that lie one after the other.
  DfStatus solve(T* sides, std::int64_t columns) const {
    const auto info = linalg::tridiagonal_solve(rows_, columns, below(), diagonal(), above(), sides, rows_);
    return info == 0 ? DfOk : DfSolverFailed;
  }

  // For every function j, with its values y: fill(j, y, side), and when it is solved, use(j, y, solution). A thread
  // takes a group.
  template <class Fill, class Use>
  void solve_all(Fill fill, Use use) const {
    const auto one = [&](std::int64_t item, std::int64_t thread) {
      T *const sides = more(more_ + thread * room_), *const copies = sides + group_ * rows_;
      const std::int64_t first = item * group_, count = std::min(group_, functions_ - first);
      // Interleaved functions share the lines of the cache, so the group is copied together.
      for (std::int64_t i = 0; interleaved_ && i < rows_; ++i) {
        const T* const y = &values<T>(task_, first).first[i * functions_];
        for (std::int64_t k = 0; k < count; ++k) copies[k * rows_ + i] = y[k];
      }
      const auto each = [&](auto handle) {
        for (std::int64_t k = 0; k < count; ++k) {
          const T* const y = interleaved_ ? copies + k * rows_ : values<T>(task_, first + k).first;
          handle(first + k, y, sides + k * rows_);
        }
      };
      each(fill);
      solve(sides, count);  // with these factors it can't fail
      each(use);
    };
    parallel_for(threads_ > 1 ? threading_ : nullptr, (functions_ + group_ - 1) / group_, threads_, one);
  }

 private:
  T* column(std::int64_t k) const {
    return k < in_first_ ? first_block_.get() + k * rows_ : second_block_.get() + (k - in_first_) * rows_;
  }

  const DfTask& task_;
  const ThreaderTable* const threading_;
  const std::int64_t rows_, functions_;
  const bool interleaved_;
  const std::int64_t threads_;
  const std::int64_t group_;  // functions that are solved together
  const std::int64_t more_;
  const std::int64_t room_;  // columns of a thread: right-hand sides, and copies of interleaved values
  // malloc keeps freed memory for the next call up to twice the largest block, and no block beyond 32 MB; to fetch it
  // anew takes longer than to solve. So all columns lie in one block, and the longest ones in two of unequal size.
  const std::int64_t columns_, in_first_;
  const Scratch<T, 6 * few> first_block_;
  const Scratch<T, 1> second_block_;
};

}  // namespace qor::df
