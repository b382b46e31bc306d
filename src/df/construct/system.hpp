// A tridiagonal system with one matrix and a right-hand side for every function. The functions are solved in groups,
// since the elements of one solution wait for each other.
#pragma once
#include "df/task/scratch.hpp"
#include "df/task/task.hpp"
#include "df/task/threads.hpp"
#include "platform/linear_algebra.hpp"

namespace qor::df {

// Scratch columns of a call. Fetching memory anew takes longer than solving, and malloc keeps a freed block for the
// next call only if it has up to 32 MB and is larger than all others together. So all columns lie in one block, and
// long ones, where they may, in two unequal ones.
template <class T>
class Columns {
 public:
  Columns(std::int64_t rows, std::int64_t count, bool may_be_apart)
      : rows_(rows),
        in_first_(may_be_apart && double(count) * double(rows) * sizeof(T) > 0x1p25 ? count / 2 + 1 : count),
        first_({in_first_, rows}),
        second_({count - in_first_, rows}) {}

  explicit operator bool() const { return first_ && second_; }
  T* operator[](std::int64_t k) const {
    return k < in_first_ ? first_.get() + k * rows_ : second_.get() + (k - in_first_) * rows_;
  }

 private:
  const std::int64_t rows_, in_first_;
  const Scratch<T, 192> first_;
  const Scratch<T, 1> second_;
};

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
        room_(interleaved_ ? 2 * group_ : group_),
        sides_(3 + more),
        columns_(rows_, sides_ + threads_ * room_, room_ == 1) {}

  explicit operator bool() const { return bool(columns_); }
  T* below() const { return columns_[0]; }
  T* diagonal() const { return columns_[1]; }
  T* above() const { return columns_[2]; }
  T* more(std::int64_t k) const { return columns_[3 + k]; }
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
      T *const sides = columns_[sides_ + thread * room_], *const copies = sides + group_ * rows_;
      const std::int64_t first = item * group_, count = std::min(group_, functions_ - first);
      // Interleaved functions share the lines of the cache, so the group is copied together.
      for (std::int64_t i = 0; interleaved_ && i < rows_; ++i) {
        const T* const y = values<T>(task_, first).from(i).first;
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
    const std::int64_t groups = (functions_ + group_ - 1) / group_;
    parallel_for(threads_ > 1 ? threading_ : nullptr, groups, std::min(threads_, groups), one);
  }

 private:
  const DfTask& task_;
  const ThreaderTable* const threading_;
  const std::int64_t rows_, functions_;
  const bool interleaved_;  // the functions' values
  const std::int64_t threads_;
  const std::int64_t group_;  // functions that are solved together
  const std::int64_t room_;   // columns of a thread: right-hand sides, and copies of interleaved values
  const std::int64_t sides_;  // the first thread's
  const Columns<T> columns_;
};

}  // namespace qor::df
