/* The caller's threading functions. Statistics and data fitting run parallel work only through them. */
#ifndef QOR_THREADER_H
#define QOR_THREADER_H
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Handles one item. The thread index is unique among the workers that run at one time. */
typedef void (*ThreaderWorker)(int64_t item, int64_t thread, int64_t threads, void* context);

typedef struct ThreaderTable {
  /* Runs the worker for every item 0..items-1 on up to the number of threads given (0: as many as fit), and returns when
     all have finished. Thread indices lie below that number, and every worker gets the number as it was given. */
  void (*threader_for)(int64_t items, int64_t threads, void* context, ThreaderWorker worker);
  /* The same, for workers that merge what they found through threader_critical. */
  void (*threader_for_with_critical)(int64_t items, int64_t threads, void* context, ThreaderWorker worker);
  /* Runs the worker once for every thread index 0..threads-1, which it gets as item and as thread. */
  void (*threader_for_each_thread)(int64_t threads, void* context, ThreaderWorker worker);
  /* Called by a worker with its own arguments: runs the function while no other such run goes on. */
  void (*threader_critical)(int64_t item, int64_t thread, int64_t threads, void* context, ThreaderWorker function);
  /* How many threads a parallel run may use, at least 1. The last bits of statistics may depend on this number, but not
     on which thread was faster. */
  int64_t (*threader_get_num_threads_limit)(void);
} ThreaderTable;

/* A table ready for use: a pool with a thread for each processor. It lives in the core library: link qor_core.2.so. */
const ThreaderTable* qor_serv_threader_table(void);

#ifdef __cplusplus
}
#endif
#endif
