// Threads for those who have no threading layer of their own: a pool that runs one parallel job at a time. A job that
// comes while another runs, from a worker or from another thread, is done on the thread that asks for it.
#include <fenv.h>
#include <pthread.h>
#include <qor/threader.h>
#include <sched.h>
#include <signal.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <new>
#include <string_view>
#include <thread>

#include "core/exports.hpp"

namespace {

// Whether this thread does a share of a parallel job: whatever its workers ask for is then one thread's work.
thread_local bool sharing = false;

struct Job {
  std::int64_t items, threads;
  void* context;
  ThreaderWorker worker;
  bool item_is_thread;  // each item stands for the thread of its number
  std::atomic<std::int64_t> next = 0;
  std::int64_t joined = 1;  // threads that take part, the asking one included
  femode_t arithmetic = {};
  std::atomic<bool> failed = false;
  std::exception_ptr failure = {};  // the first that a worker has thrown

  void work(std::int64_t thread) {
    for (std::int64_t item; (item = next++) < items;) {
      worker(item, item_is_thread ? item : thread, threads, context);
    }
  }
  // The same on one of several threads: an exception ends the job, and the asking thread throws it when all have come
  // to an end.
  void share(std::int64_t thread) {
    try {
      work(thread);
    } catch (...) {
      next = items;
      if (!failed.exchange(true)) failure = std::current_exception();
    }
  }
};

// While it lives, new threads take no signal that is sent to the process: a program that blocks some, to wait for them,
// doesn't expect others to. What an instruction raises still reaches the program's handler.
class WithoutSignals {
 public:
  WithoutSignals() {
    sigset_t all;
    sigfillset(&all);
    for (int own : {SIGFPE, SIGSEGV, SIGBUS, SIGILL}) sigdelset(&all, own);
    pthread_sigmask(SIG_BLOCK, &all, &before_);
  }
  ~WithoutSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

class Pool {
 public:
  const std::int64_t size = processors();

  void run(Job& job) {
    const std::int64_t helpers = std::min({job.items, job.threads, size}) - 1;
    if (sharing || helpers < 1) return job.work(0);
    sharing = true;
    if (const std::unique_lock one_job(running_, std::try_to_lock); one_job) {
      // Rounding and the treatment of denormals are the caller's on every thread.
      fegetmode(&job.arithmetic);
      invite(job, helpers);
      job.share(0);
      std::unique_lock lock(mutex_);
      job_ = nullptr;
      done_.wait(lock, [&] { return busy_ == 0; });
    } else {
      job.share(0);
    }
    sharing = false;
    if (job.failure) std::rethrow_exception(job.failure);
  }

  std::recursive_mutex critical;

 private:
  // Those that this process may run on.
  static std::int64_t processors() {
    cpu_set_t set;
    return sched_getaffinity(0, sizeof set, &set) == 0 ? CPU_COUNT(&set)
                                                       : std::max(1u, std::thread::hardware_concurrency());
  }

  void invite(Job& job, std::int64_t helpers) {
    const std::lock_guard lock(mutex_);
    job_ = &job;
    wake_.notify_one();
    if (helpers <= helpers_) return;
    const WithoutSignals none;
    try {
      for (; helpers_ < helpers; ++helpers_) std::thread([this] { help(); }).detach();
    } catch (const std::exception&) {
      // The system gives no more threads: fewer do the work.
    }
  }

  void help() {
    sharing = true;
    std::unique_lock lock(mutex_);
    while (true) {
      wake_.wait(lock, [&] { return job_ && job_->joined < job_->threads && job_->next < job_->items; });
      Job& job = *job_;
      const std::int64_t thread = job.joined++;
      const bool more = job.joined < job.threads && job.next < job.items;
      ++busy_;
      lock.unlock();
      // The asking thread wakes one and begins; each wakes two more, so a job that is soon done has cost it little.
      if (more) {
        wake_.notify_one();
        wake_.notify_one();
      }
      fesetmode(&job.arithmetic);
      job.share(thread);
      lock.lock();
      if (--busy_ == 0) done_.notify_one();
    }
  }

  std::mutex running_, mutex_;
  std::condition_variable wake_, done_;
  Job* job_ = nullptr;
  std::int64_t helpers_ = 0, busy_ = 0;
};

// Never destroyed, since the helpers wait in it until the process ends.
Pool& pool = *new Pool;

// The child of a fork has no helpers, and may have been made amid a job of another thread: it starts afresh.
[[maybe_unused]] const int renewed = pthread_atfork(nullptr, nullptr, [] { new (&pool) Pool; });

void threader_for(std::int64_t items, std::int64_t threads, void* context, ThreaderWorker worker) {
  if (threads <= 0) threads = std::clamp<std::int64_t>(items, 1, pool.size);
  Job job{items, threads, context, worker, false};
  pool.run(job);
}

void threader_for_each_thread(std::int64_t threads, void* context, ThreaderWorker worker) {
  Job job{threads, threads, context, worker, true};
  pool.run(job);
}

void threader_critical(std::int64_t item, std::int64_t thread, std::int64_t threads, void* context,
                       ThreaderWorker function) {
  const std::lock_guard alone(pool.critical);
  function(item, thread, threads, context);
}

std::int64_t threader_get_num_threads_limit() { return sharing ? 1 : pool.size; }

constexpr ThreaderTable table = {threader_for, threader_for, threader_for_each_thread, threader_critical,
                                 threader_get_num_threads_limit};

}  // namespace

const ThreaderTable* qor_serv_threader_table() { return &table; }

// The functions of the table by name; null for other names.
void* qor_serv_load_thread_fun(const char* name) {
  const std::string_view wanted = name;
#define FUNCTION(slot) \
  if (wanted == "qor_kad_serv_" #slot) return reinterpret_cast<void*>(table.slot)
  FUNCTION(threader_for);
  FUNCTION(threader_for_with_critical);
  FUNCTION(threader_for_each_thread);
  FUNCTION(threader_critical);
  FUNCTION(threader_get_num_threads_limit);
  return nullptr;
}
