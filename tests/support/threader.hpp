// Threading tables for tests.
#pragma once
#include <qor/threader.h>

namespace test {

// Runs every item on the calling thread, in order; the limit is 1.
extern const ThreaderTable serial;

// Runs items on as many threads as asked for (the limit when 0), each thread with an index of its own.
extern const ThreaderTable threaded;

// What `threaded` answers as its limit; 4 at first.
void set_thread_limit(int limit);

}  // namespace test
