// Cuts the intervals of all functions into blocks for the caller's threads.
#pragma once
#include "df/task/task.hpp"
#include "df/task/threads.hpp"

namespace qor::df {

struct Block {
  std::int64_t interval, interval_end;
  std::int64_t function, function_end;
};

// Calls work(block) for blocks of a number of intervals and up to 4 functions: on threads, when there are more blocks
// than `few` and they are worth it: a piece takes so many nanoseconds.
template <class Work>
void for_each_block(const DfTask& task, std::int64_t intervals, std::int64_t few, double nanoseconds,
                    const ThreaderTable* threading, Work work) {
  constexpr std::int64_t functions = 4;
  const std::int64_t last = task.nx - 1, count = function_count(task);
  const std::int64_t row = (last + intervals - 1) / intervals, items = row * ((count + functions - 1) / functions);
  const auto one = [&](std::int64_t item, std::int64_t) {
    const std::int64_t interval = item % row * intervals, function = item / row * functions;
    work(Block{interval, std::min(interval + intervals, last), function, std::min(function + functions, count)});
  };
  if (items <= few) threading = nullptr;
  const std::int64_t threads = std::min(thread_limit(threading), items);
  parallel_for(threading, items, threads_worth(threads, nanoseconds * double(last) * double(count)), one);
}

}  // namespace qor::df
