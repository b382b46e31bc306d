// Spreads many sites, or pairs of limits, over threads.
#pragma once
#include <atomic>

#include "platform/parallel.hpp"

namespace qor::df {

struct SiteBlocks {
  std::int64_t size;        // sites of a block
  std::int64_t in_an_item;  // blocks that a thread takes at once while there are enough of them
  std::int64_t enough;      // such items; with fewer, threads take single blocks
};

// Calls work(first, end, thread) for stretches of whole blocks, on no more threads than there are items of the first
// size, if any; the caller's thread does the rest. Returns a negative status if there was one, else that of the rest.
template <class Work>
int run_in_blocks(const ThreaderTable* threading, std::int64_t count, std::int64_t threads, const SiteBlocks& blocks,
                  Work work) {
  std::atomic<int> status = 0;
  std::int64_t first = 0;
  for (const std::int64_t size : {blocks.size * blocks.in_an_item, blocks.size}) {
    const std::int64_t items = (count - first) / size;
    if (size == blocks.size ? count - first <= size : items < blocks.enough) continue;
    threads = std::min(threads, items);
    parallel_for(threading, items, threads, [&](std::int64_t item, std::int64_t thread) {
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
