// Threads for those who have no threading layer of their own: a pool that runs one parallel job at a time. A job that
// comes while another runs, from a worker or from another thread, is done on the thread that asks for it.
#include <qor/threader.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <thread>
#include <vector>

#include "core/exports.hpp"

namespace {

thread_local bool inside_worker = false;

struct Job {
  std::int64_t items, threads;
  void* context;
  ThreaderWorker worker;
  bool thread_is_item;  // each item stands for the thread of its number
  std::atomic<std::int64_t> next_item = 0, next_thread = 0;

  // Takes items until none is left. More helpers than wanted threads find nothing to do.
  void work() {
    const std::int64_t thread = next_thread++;
    if (thread >= threads) return;
    for (std::int64_t item; (item = next_item++) < items;) {
      worker(item, thread_is_item ? item : thread, threads, context);
    }
  }
};

class Pool {
 public:
  static Pool& instance() {
    static Pool pool;
    return pool;
  }
  int size() const { return int(helpers_.size()) + 1; }

  void run(Job& job) {
    std::unique_lock one_job(running_, std::defer_lock);
    if (inside_worker || job.items < 2 || job.threads < 2 || !one_job.try_lock()) {
      job.work();
      return;
    }
    {
      const std::lock_guard lock(mutex_);
      job_ = &job;
      ++round_;
    }
    wake_.notify_all();
    inside_worker = true;
    job.work();
    inside_worker = false;
    // Whoever has not looked at the job yet will find none.
    std::unique_lock lock(mutex_);
    job_ = nullptr;
    done_.wait(lock, [&] { return busy_ == 0; });
  }

 private:
  Pool() {
    const unsigned processors = std::max(1u, std::thread::hardware_concurrency());
    for (unsigned i = 1; i < processors; ++i) helpers_.emplace_back([this] { help(); });
  }
  ~Pool() {
    {
      const std::lock_guard lock(mutex_);
      ending_ = true;
    }
    wake_.notify_all();
    for (std::thread& helper : helpers_) helper.join();
  }

  void help() {
    inside_worker = true;
    std::uint64_t seen = 0;
    std::unique_lock lock(mutex_);
    while (true) {
      wake_.wait(lock, [&] { return ending_ || (job_ && round_ != seen); });
      if (ending_) return;
      seen = round_;
      Job& job = *job_;
      ++busy_;
      lock.unlock();
      job.work();
      lock.lock();
      if (--busy_ == 0) done_.notify_one();
    }
  }

  std::mutex running_, mutex_;
  std::condition_variable wake_, done_;
  std::vector<std::thread> helpers_;
  Job* job_ = nullptr;
  std::uint64_t round_ = 0;
  int busy_ = 0;
  bool ending_ = false;
};

void threader_for(std::int64_t items, std::int64_t threads, void* context, ThreaderWorker worker) {
  if (threads <= 0) threads = Pool::instance().size();
  Job job{items, std::min<std::int64_t>(threads, std::max<std::int64_t>(items, 1)), context, worker, false};
  Pool::instance().run(job);
}

void threader_for_each_thread(std::int64_t threads, void* context, ThreaderWorker worker) {
  Job job{threads, threads, context, worker, true};
  Pool::instance().run(job);
}

std::recursive_mutex critical;
void threader_critical(std::int64_t item, std::int64_t thread, std::int64_t threads, void* context,
                       ThreaderWorker function) {
  const std::lock_guard alone(critical);
  function(item, thread, threads, context);
}

// Within a worker everything else is one thread's work.
std::int64_t threader_get_num_threads_limit() { return inside_worker ? 1 : Pool::instance().size(); }

constexpr ThreaderTable table = {threader_for, threader_for, threader_for_each_thread, threader_critical,
                                 threader_get_num_threads_limit};

}  // namespace

const ThreaderTable* qor_serv_threader_table() { return &table; }

void* qor_serv_load_thread_fun(const char* name) {
  if (std::strcmp(name, "qor_kad_serv_threader_for") == 0) return reinterpret_cast<void*>(threader_for);
  if (std::strcmp(name, "qor_kad_serv_threader_get_num_threads_limit") == 0) {
    return reinterpret_cast<void*>(threader_get_num_threads_limit);
  }
  return nullptr;
}
