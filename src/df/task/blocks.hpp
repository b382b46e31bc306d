// Spreads many sites, or pairs of limits, over threads.
#pragma once
#include <atomic>

#include "platform/parallel.hpp"

namespace qor::df {

// Calls work(first, end, thread) for stretches of whole blocks: long ones while there are at least `enough` of them,
// then single blocks, on no more threads than before; the caller's thread does the last. Returns a negative status if
// there was one, else that of the last stretch.
template <class Work>
int run_in_blocks(const ThreaderTable* threading, std::int64_t count, std::int64_t limit, std::int64_t block,
                  std::int64_t blocks_in_long_items, std::int64_t enough, Work work) {
  std::atomic<int> status = 0;
  std::int64_t first = 0;
  for (const std::int64_t size : {block * blocks_in_long_items, block}) {
    const std::int64_t items = (count - first) / size;
    if (size == block ? count - first <= block : items < enough) continue;
    limit = std::min(limit, items);
    parallel_for(threading, items, limit, [&](std::int64_t item, std::int64_t thread) {
      const std::int64_t begin = first + item * size;
      const int result = work(begin, begin + size, thread);
      if (result < 0) status.store(result, std::memory_order_relaxed);
    });
    if (status < 0) return status;
    first += items * size;
  }
  return first < count ? work(first, count, 0) : 0;
}

}  // namespace qor::df
