/* Threading functions of the caller. Statistics and data fitting take a table of them and run parallel work only
   through it; without one, the calling thread does all.

     #include <qor/threader.h>
     #include <stdio.h>

     int64_t four(void) { return 4; }

     int main(void) {
       ThreaderTable table = *qor_serv_threader_table();
       table.threader_get_num_threads_limit = four;                      // hand on &table
       printf("%d\n", (int)table.threader_get_num_threads_limit());
     }

     4

   The last bits of statistics and splines may depend on the limit, though not on which thread was faster. This table's
   limit is the same on every machine, and so are the results. */
#ifndef QOR_THREADER_H
#define QOR_THREADER_H
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* Handles one item. The thread index is unique among the workers that run at one time. */
typedef void (*ThreaderWorker)(int64_t item, int64_t thread, int64_t threads, void* context);

typedef struct ThreaderTable {
  /* Runs the worker for every item 0..items-1 on up to the number of threads given (0: as many as fit), and returns
     when all have finished. Thread indices lie below that number, and every worker gets the number as it was given. */
  void (*threader_for)(int64_t items, int64_t threads, void* context, ThreaderWorker worker);
  /* The same, for workers that merge what they found through threader_critical. */
  void (*threader_for_with_critical)(int64_t items, int64_t threads, void* context, ThreaderWorker worker);
  /* Runs the worker once for every thread index 0..threads-1, which it gets as item and as thread. */
  void (*threader_for_each_thread)(int64_t threads, void* context, ThreaderWorker worker);
  /* Called by a worker with its own arguments: runs the function while no other such run goes on. */
  void (*threader_critical)(int64_t item, int64_t thread, int64_t threads, void* context, ThreaderWorker function);
  /* How many threads a parallel run may use, at least 1. */
  int64_t (*threader_get_num_threads_limit)(void);
} ThreaderTable;

/* A table ready for use: a pool with a thread for each processor. */
const ThreaderTable* qor_serv_threader_table(void);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
