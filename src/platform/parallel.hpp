// Parallel runs through the caller's threading functions, with lambdas as workers. Without a table the caller's thread
// does all work itself, as thread 0.
#pragma once
#include <qor/threader.h>

#include <algorithm>
#include <cstdint>

namespace qor {

// The threads that a parallel run may use, at least 1.
inline std::int64_t thread_limit(const ThreaderTable* threading) {
  return threading ? std::max<std::int64_t>(threading->threader_get_num_threads_limit(), 1) : 1;
}

// One thread does fewer steps than this, of a fraction of a nanosecond each, sooner than several wake up.
inline constexpr double worth_waking_threads = 1 << 19;

// Calls body(item, thread) for every item.
template <class Body>
void parallel_for(const ThreaderTable* threading, std::int64_t items, std::int64_t threads, Body body) {
  if (!threading) {
    for (std::int64_t item = 0; item < items; ++item) body(item, 0);
    return;
  }
  threading->threader_for(items, threads, &body,
                          [](std::int64_t item, std::int64_t thread, std::int64_t, void* context) {
                            (*static_cast<Body*>(context))(item, thread);
                          });
}

template <class Body>
void parallel_for(const ThreaderTable* threading, std::int64_t items, std::int64_t threads, double steps, Body body) {
  parallel_for(steps < worth_waking_threads ? nullptr : threading, items, threads, body);
}

// Calls body(thread, threads) once on each of so many threads.
template <class Body>
void parallel_threads(const ThreaderTable* threading, std::int64_t threads, Body body) {
  if (!threading) return body(0, 1);
  threading->threader_for_each_thread(threads, &body,
                                      [](std::int64_t thread, std::int64_t, std::int64_t threads, void* context) {
                                        (*static_cast<Body*>(context))(thread, threads);
                                      });
}
// The same for work of so many steps. Where it isn't worth waking threads, one does all shares in turn, so that results
// are the same.
template <class Body>
void parallel_threads(const ThreaderTable* threading, std::int64_t threads, double steps, Body body) {
  if (steps >= worth_waking_threads) return parallel_threads(threading, threads, body);
  for (std::int64_t thread = 0; thread < threads; ++thread) body(thread, threads);
}

}  // namespace qor
