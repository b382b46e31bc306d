/*
 * Two tables of threading functions with the same signatures: one does all work on the calling
 * thread, the other on real threads. In the threaded one, workers draw item numbers from a shared
 * counter, a single mutex guards critical calls, and the limit is an atomic that tests can change
 * between calls.
 */
#include "support/threader.hpp"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

namespace test {
namespace {

void serial_for(int64_t items, int64_t threads, void* context, ThreaderWorker worker) {
  // The worker is told of at least one thread, even when 0 were asked for.
  for (int64_t item = 0; item < items; ++item) worker(item, 0, std::max<int64_t>(threads, 1), context);
}
void serial_each(int64_t threads, void* context, ThreaderWorker worker) {
  for (int64_t thread = 0; thread < threads; ++thread) worker(thread, thread, threads, context);
}
void serial_critical(int64_t item, int64_t thread, int64_t threads, void* context, ThreaderWorker function) {
  function(item, thread, threads, context);
}
int64_t serial_limit() { return 1; }

std::atomic<int64_t> limit = 4;
std::mutex critical;

// The caller takes part as thread 0, so 4 threads start only 3 others. Leaving the function joins
// them, which keeps what body captured by reference alive until all are done.
void run_threads(int64_t threads, auto body) {
  std::vector<std::jthread> others;
  for (int64_t thread = 1; thread < threads; ++thread) others.emplace_back(body, thread);
  body(0);
}
void threaded_for(int64_t items, int64_t threads, void* context, ThreaderWorker worker) {
  if (threads <= 0) threads = limit;
  std::atomic<int64_t> next = 0;
  // No more threads start than there are items, yet the worker still hears the full number.
  run_threads(std::min(threads, items), [&](int64_t thread) {
    // Each increment hands out a different item, so none runs twice, whichever thread is faster.
    for (int64_t item; (item = next++) < items;) worker(item, thread, threads, context);
  });
}
void threaded_each(int64_t threads, void* context, ThreaderWorker worker) {
  run_threads(threads, [&](int64_t thread) { worker(thread, thread, threads, context); });
}
void threaded_critical(int64_t item, int64_t thread, int64_t threads, void* context, ThreaderWorker function) {
  // The mutex isn't recursive: function must not enter a critical call again.
  const std::lock_guard alone(critical);
  function(item, thread, threads, context);
}
int64_t threaded_limit() { return limit; }

}  // namespace

const ThreaderTable serial = {serial_for, serial_for, serial_each, serial_critical, serial_limit};
const ThreaderTable threaded = {threaded_for, threaded_for, threaded_each, threaded_critical, threaded_limit};
void set_thread_limit(int wanted) { limit = wanted; }

}  // namespace test
