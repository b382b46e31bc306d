// Cuts the intervals of all functions into blocks for the caller's threads.
#pragma once
#include "df/task/task.hpp"
#include "df/task/threads.hpp"

namespace qor::df {

struct Block {
  std::int64_t interval, interval_end;
  std::int64_t function, function_end;
};

struct BlockPlan {
  std::int64_t intervals;  // of a block, with up to 4 functions
  double nanoseconds;      // that a piece takes
};

// Calls work(block) for all blocks, on threads where that is worth it.
template <class Work>
void for_each_block(const DfTask& task, const BlockPlan& plan, const ThreaderTable* threading, Work work) {
  constexpr std::int64_t functions = 4;
  const std::int64_t intervals = plan.intervals, last = task.nx - 1, count = function_count(task);
  const std::int64_t row = (last + intervals - 1) / intervals, items = row * ((count + functions - 1) / functions);
  const auto one = [&](std::int64_t item, std::int64_t) {
    const std::int64_t interval = item % row * intervals, function = item / row * functions;
    work(Block{interval, std::min(interval + intervals, last), function, std::min(function + functions, count)});
  };
  const std::int64_t threads =
      threads_worth(std::min(thread_limit(threading), items), plan.nanoseconds * double(last) * double(count));
  parallel_for(threads > 1 ? threading : nullptr, items, threads, one);
}

}  // namespace qor::df
