// The core library's pool of threads.
#include <gtest/gtest.h>
#include <qor/data_fitting.h>
#include <qor/summary_statistics.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xmmintrin.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>
#include <thread>
#include <vector>

#include "platform/core_library.hpp"

namespace {

// At namespace scope, so lambdas that capture nothing can use it and still convert to plain worker
// pointers.
const ThreaderTable& table = *qor_serv_threader_table();
const bool one_processor = std::thread::hardware_concurrency() == 1;  // here nobody can share

// Runs a function object as the worker of one of the table's functions.
template <class Function>
void run(int64_t items, int64_t threads, Function function) {
  // The worker is a plain function pointer and can hold no state, so the function object travels
  // as the context, by address. It lives in this call's frame, which is why threader_for may not
  // return before the last item has ended.
  table.threader_for(items, threads, &function, [](int64_t item, int64_t thread, int64_t count, void* context) {
    (*static_cast<Function*>(context))(item, thread, count);
  });
}

TEST(Threads, RunEveryItemOnceWithAnIndexOfItsOwn) {
  // Also for two callers at a time, and with another run inside each item.
  const auto job = [] {
    // A hundred threads are more than the 50 items, and one thread leaves nothing to share. In
    // either case the workers must be told exactly the number that was asked for.
    for (int64_t threads : {1, 2, 3, 100}) {
      std::atomic<int> items[50] = {}, busy[100] = {}, inner = 0, faults = 0;
      run(50, threads, [&](int64_t item, int64_t thread, int64_t count) {
        // The index is checked against threads before it is used on busy, whose 100 elements
        // suffice for the largest request. A busy count that wasn't 0 means that two items ran
        // under the same index at once.
        faults += count != threads || thread >= threads || busy[thread]++ != 0;
        run(3, 0, [&](int64_t, int64_t, int64_t) { ++inner; });
        ++items[item];
        --busy[thread];
      });
      for (auto& count : items) EXPECT_EQ(count, 1);
      // Three inner items for each of 50 outer ones make 150, so nested runs must be complete too.
      EXPECT_EQ(inner, 150);
      EXPECT_EQ(faults, 0);
    }
  };
  // This thread competes for the pool with the loop below. It is joined at the end of the test,
  // before job, which it uses by reference, goes away.
  std::jthread other([&] {
    for (int i = 0; i < 100; ++i) job();
  });
  for (int i = 0; i < 100; ++i) job();
}

TEST(Threads, RunOnceForEachThread) {
  std::atomic<int> seen[70] = {};
  table.threader_for_each_thread(70, seen, [](int64_t item, int64_t thread, int64_t threads, void* context) {
    // With one item for each thread the two numbers are the same, and the worker hears of all 70
    // threads, however many processors there are.
    EXPECT_TRUE(item == thread && threads == 70);
    ++static_cast<std::atomic<int>*>(context)[thread];
  });
  for (auto& count : seen) EXPECT_EQ(count, 1);
}

TEST(Threads, MergeOneAtATime) {
  int sum = 0;
  // The sum is a plain int that every item raises, so only the exclusion in threader_critical
  // keeps it at 1000.
  table.threader_for_with_critical(1000, 0, &sum, [](int64_t item, int64_t thread, int64_t threads, void* context) {
    table.threader_critical(item, thread, threads, context,
                            [](int64_t, int64_t, int64_t, void* sum) { ++*static_cast<int*>(sum); });
  });
  EXPECT_EQ(sum, 1000);
}

// Where a thread waits for another one, though not for ever.
struct Meeting {
  std::atomic<uint64_t> arrived = 0;  // a bit for each thread

  // The index must be below 64 to have a bit. Threads 0 and 3 give binary 1001, which counts as
  // two, while one thread that comes twice sets the same bit again and still counts as one.
  bool wait(int64_t thread) {
    arrived |= uint64_t{1} << thread;
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    // Bits are never cleared, so once two threads have met, every later arrival passes at once.
    // The deadline turns a missing partner into a failed test instead of a hang.
    while (std::popcount(arrived.load()) < 2) {
      if (std::chrono::steady_clock::now() > deadline) return false;
      std::this_thread::yield();
    }
    return true;
  }
};

bool two_threads_meet() {
  Meeting meeting;
  std::atomic<bool> met = true;
  // If one thread ran both items, the first would wait in vain until the deadline and make the
  // result false.
  run(2, 0, [&](int64_t, int64_t thread, int64_t) { met = met && meeting.wait(thread); });
  return met;
}

TEST(Threads, Meet) {
  if (one_processor) GTEST_SKIP();
  EXPECT_TRUE(two_threads_meet());
}

// The pool's table, but that two threads meet in every run that could have so many; it counts these runs.
std::atomic<int> meetings;
// Stands between the pool and the real worker: the pool gets this object as its context, and work
// hands the caller's own context on. It lies in the frame of the replaced table function, so each
// run has a fresh meeting.
struct MeetingRun {
  void* context;
  ThreaderWorker worker;
  bool waits;
  Meeting meeting = {};

  static void work(int64_t item, int64_t thread, int64_t threads, void* context) {
    MeetingRun& run = *static_cast<MeetingRun*>(context);
    if (run.waits) {
      EXPECT_TRUE(run.meeting.wait(thread));
    }
    run.worker(item, thread, threads, run.context);
  }
};
// Entries that aren't replaced stay those of the real table. The initializer reads table, which is
// defined further up in the same file and is therefore ready. The lambdas capture nothing, as the
// entries are plain function pointers.
const ThreaderTable meeting_table = [] {
  ThreaderTable t = table;
  t.threader_for = [](int64_t items, int64_t threads, void* context, ThreaderWorker worker) {
    // 100 items on 4 threads must meet. One item, or one thread, has no partner and would only run
    // into the deadline. A request for 0 threads gives a minimum of 0, so it neither waits nor
    // counts.
    MeetingRun run = {context, worker, std::min(items, threads) > 1};
    meetings += run.waits;
    table.threader_for(items, threads, &run, run.work);
  };
  t.threader_for_each_thread = [](int64_t threads, void* context, ThreaderWorker worker) {
    MeetingRun run = {context, worker, threads > 1};
    meetings += run.waits;
    table.threader_for_each_thread(threads, &run, run.work);
  };
  return t;
}();

TEST(Threads, ShareLongCallsOfStatisticsAndFitting) {
  if (one_processor) GTEST_SKIP();
  const int p = 10, n = 200000, rows = SSRows, full = SSFull;
  std::vector<double> x(p * n), r(p * n), c(p * n * 4);
  // The fraction falls by at most 6/16 from one point to the next, so the first n values still
  // rise by at least 0.625 and can serve as a partition. All p * n values also serve as
  // observations and as function values.
  for (int i = 0; i < p * n; ++i) x[i] = i % n + i % 7 / 16.0;
  const auto shares = [](const char* what, auto call) {
    // Counting starts anew for each call, so an earlier call that was shared can't hide one that
    // wasn't.
    meetings = 0;
    EXPECT_EQ(call(), 0) << what;
    EXPECT_GT(meetings, 0) << what;
  };

  SSTask* statistics;
  double means[p], cov[p * p];
  ASSERT_EQ(__kaddSSNewTask(&statistics, &p, &n, &rows, x.data(), nullptr, nullptr, 0), 0);
  __kaddSSEditCovCor(statistics, means, cov, &full, nullptr, nullptr);
  shares("covariance", [&] { return _kaddSSBasic(statistics, SSEstCov, SSMethodOnePass, &meeting_table); });
  __kadSSDeleteTask(&statistics);

  DfTask* fitting;
  ASSERT_EQ(qor_df_kernel_dNewTask1D(&fitting, n, x.data(), 0, p, x.data(), 0, 0), 0);
  ASSERT_EQ(qor_df_kernel_dEditPPSpline1D(fitting, 4, 0, DfBcFreeEnd, nullptr, 0, nullptr, c.data(), 0), 0);
  shares("spline", [&] { return qor_df_kernel_dDFNaturalCubicSpline1D(fitting, 0, 0, &meeting_table); });
  shares("interpolation", [&] {
    return qor_df_kernel_dDFInterpolate1D(fitting, DfRequestValues, 0, n, x.data(), 0, 0, nullptr, nullptr, r.data(), 0,
                                          nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                          nullptr, &meeting_table);
  });
  qor_df_kernel_DeleteTask(&fitting);
}

TEST(Threads, HandOnExceptions) {
  // From 0 on every item throws, possibly several at once, and the caller must get just one
  // exception. With 99 only the last item throws.
  for (int64_t failing : {0, 1, 99}) {
    std::atomic<int> busy = 0;
    const auto job = [&] {
      run(100, 0, [&](int64_t item, int64_t, int64_t) {
        ++busy;
        // Gives other threads time to be inside an item when one throws. If the call came back
        // before they were done, busy could be above 0, and they would go on using variables of a
        // frame that is gone.
        std::this_thread::yield();
        --busy;
        if (item >= failing) throw item;
      });
    };
    EXPECT_THROW(job(), int64_t);
    EXPECT_EQ(busy, 0);
  }
  // The pool still serves this thread.
  EXPECT_TRUE(one_processor || two_threads_meet());
}

// What a worker sees must not depend on other callers, or its results would.
TEST(Threads, AreOneWithinAWorker) {
  if (one_processor) GTEST_SKIP();
  const auto job = [] {
    std::atomic<int64_t> largest = 0;
    for (int i = 0; i < 200; ++i) {
      run(8, 0, [&](int64_t, int64_t, int64_t) {
        // Only limits above 1 are stored, so largest stays 0 as long as every worker is told that
        // it has one thread.
        if (const int64_t limit = table.threader_get_num_threads_limit(); limit > 1) largest = limit;
      });
    }
    EXPECT_EQ(largest, 0);
  };
  std::jthread other(job);
  job();
}

TEST(Threads, ComputeInTheCallersMode) {
  const unsigned before = _mm_getcsr();
  for (unsigned mode : {0x9FC0u, 0x1F80u, 0x7F80u}) {
    _mm_setcsr(mode);
    std::atomic<int> others = 0;
    run(200, 0, [&](int64_t, int64_t, int64_t) {
      // The low six bits are the sticky exception flags, which arithmetic sets as it goes, so only
      // the rest of the register is compared.
      others += (_mm_getcsr() & ~0x3Fu) != mode;
      std::this_thread::yield();
    });
    // The old mode is back before anything is reported, so the test framework and later tests
    // don't run in the changed one.
    _mm_setcsr(before);
    EXPECT_EQ(others, 0) << std::hex << mode;
  }
}

// The status of a child process that runs a function, whose result should be true.
int status_of_child(bool (*function)()) {
  const pid_t child = fork();
  if (child == 0) {
    // A child that hangs is killed by the alarm's signal, and its status is then not 0.
    alarm(20);
    // A result of true becomes exit code 0. Unlike exit, _exit neither runs the exit handlers
    // inherited from the parent nor flushes its buffered output a second time.
    _exit(!function());
  }
  int status = -1;
  waitpid(child, &status, 0);
  return status;
}

TEST(Threads, ServeTheChildOfAFork) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "ThreadSanitizer allows no threads after a fork";
#endif
  // Puts the pool to use in the parent first. A fork copies only the calling thread, so the child
  // can't count on any thread that the pool had before.
  run(8, 0, [](int64_t, int64_t, int64_t) {});
  EXPECT_EQ(status_of_child([] {
              std::atomic<int> count = 0;
              run(100, 0, [&](int64_t, int64_t, int64_t) { ++count; });
              return count == 100;
            }),
            0);
}

TEST(Threads, LeaveSignalsToTheProgram) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "ThreadSanitizer allows no threads after a fork";
#endif
  EXPECT_EQ(status_of_child([] {
              // The pool must have run before the signal is blocked below, since threads started
              // afterwards would inherit the blocked mask and prove nothing.
              run(100, 0, [](int64_t, int64_t, int64_t) {});
              sigset_t signals;
              sigemptyset(&signals);
              sigaddset(&signals, SIGTERM);
              pthread_sigmask(SIG_BLOCK, &signals, nullptr);
              // The signal goes to the whole process. A pool thread that didn't block it could
              // receive it, and the default action would end the child before sigwait returns.
              kill(getpid(), SIGTERM);
              int taken = 0;
              return sigwait(&signals, &taken) == 0 && taken == SIGTERM;
            }),
            0);
}

TEST(Threads, AreFoundByName) {
  const auto find = qor::core().qor_serv_load_thread_fun;
  EXPECT_EQ(find("qor_kad_serv_threader_for"), reinterpret_cast<void*>(table.threader_for));
  EXPECT_EQ(find("qor_kad_serv_threader_get_num_threads_limit"),
            reinterpret_cast<void*>(table.threader_get_num_threads_limit));
  // The beginning of a known name must not be taken for the name.
  EXPECT_EQ(find("qor_kad_serv_threader"), nullptr);
}

}  // namespace
