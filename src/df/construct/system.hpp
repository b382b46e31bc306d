// A tridiagonal system with one matrix and a right-hand side for every function. The functions are solved in groups,
// since the elements of one solution wait for each other.
#pragma once
#include "df/task/scratch.hpp"
#include "df/task/task.hpp"
#include "df/task/threads.hpp"
#include "platform/linear_algebra.hpp"

namespace qor::df {

constexpr std::int64_t few = 32;  // rows that need no memory

// Row i reads below[i-1] * d[i-1] + diagonal[i] * d[i] + above[i] * d[i+1] = side[i].
template <class T>
class System {
 public:
  explicit System(std::int64_t rows) : rows_(rows), matrix_({3, rows}) {}

  explicit operator bool() const { return bool(matrix_); }
  T* below() { return matrix_.get(); }
  T* diagonal() { return matrix_.get() + rows_; }
  T* above() { return matrix_.get() + 2 * rows_; }
  [[nodiscard]] DfStatus factor() {
    return linalg::tridiagonal_factor(rows_, below(), diagonal(), above()) == 0 ? DfOk : DfSolverFailed;
  }

  // Solves for columns that lie one after the other.
  DfStatus solve(T* sides, std::int64_t columns) {
    const auto info = linalg::tridiagonal_solve(rows_, columns, below(), diagonal(), above(), sides, rows_);
    return info == 0 ? DfOk : DfSolverFailed;
  }

  // For every function: fill(function, side), and when it is solved, use(function, solution). On threads, if there are
  // threads enough, a group each.
  template <class Fill, class Use>
  DfStatus solve_all(std::int64_t functions, std::int64_t threads, const ThreaderTable* threading, Fill fill, Use use) {
    threads = std::min(threads, functions);
    const std::int64_t group = std::min<std::int64_t>((functions + threads - 1) / threads, 8);
    const std::int64_t groups = (functions + group - 1) / group;
    threads = std::min(threads, groups);
    const Scratch<T, few> sides({threads, group, rows_});
    if (!sides) return DfNoMemory;
    const auto one = [&](std::int64_t item, std::int64_t thread) {
      T* side = sides.get() + thread * group * rows_;
      const std::int64_t first = item * group, end = std::min(first + group, functions);
      for (std::int64_t j = first; j < end; ++j) fill(j, side + (j - first) * rows_);
      solve(side, end - first);  // with these factors it can't fail
      for (std::int64_t j = first; j < end; ++j) use(j, side + (j - first) * rows_);
    };
    parallel_for(threads > 1 ? threading : nullptr, groups, threads, one);
    return DfOk;
  }

 private:
  std::int64_t rows_;
  Scratch<T, 3 * few> matrix_;
};

}  // namespace qor::df
