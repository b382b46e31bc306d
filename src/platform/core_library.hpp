// The sibling core library as the kernels see it: memory, locks, environment, messages, threads and linear algebra.
// It is loaded on the first call of core().
#pragma once
#include <qor/threader.h>

#include <cstdint>

namespace qor {

struct CoreLibrary {
#define QOR_CORE(result, name, parameters) result(*name) parameters;
#include "core/functions.def"
};

// The loaded library. When it cannot be found, one line on standard error says where it was looked for and the process
// ends with code 3.
const CoreLibrary& core();

// Memory for records, results and scratch, aligned to 128 bytes; null when there is none.
inline void* allocate(std::uint64_t bytes) { return core().qor_serv_allocate(bytes, 128); }
inline void deallocate(void* block) { core().qor_serv_deallocate(block); }

}  // namespace qor
