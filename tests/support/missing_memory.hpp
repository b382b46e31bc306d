// Calls for which memory runs out.
#pragma once
#include <gtest/gtest.h>

#include <atomic>
#include <utility>

#include "platform/core_library.hpp"

namespace test {

// While it lives, the core library's allocations are counted, and one of them can be refused.
class CountedMemory {
 public:
  CountedMemory() {
    allocate_ = std::exchange(library_.qor_serv_allocate, [](std::uint64_t size, std::int32_t alignment) {
      void* const block = ++allocations == refused ? nullptr : allocate_(size, alignment);
      held += block != nullptr;
      return block;
    });
    deallocate_ = std::exchange(library_.qor_serv_deallocate, [](void* block) {
      held -= block != nullptr;
      deallocate_(block);
    });
  }
  ~CountedMemory() {
    library_.qor_serv_allocate = allocate_;
    library_.qor_serv_deallocate = deallocate_;
  }

  static inline std::atomic<int> allocations = 0, held = 0;
  static inline std::atomic<int> refused = 0;  // the number of an allocation, counted from 1

 private:
  qor::CoreLibrary& library_ = const_cast<qor::CoreLibrary&>(qor::core());
  static inline decltype(qor::CoreLibrary::qor_serv_allocate) allocate_;
  static inline decltype(qor::CoreLibrary::qor_serv_deallocate) deallocate_;
};

// Makes a call again and again, refusing its first allocation, then only its second, and so on to the last. Each time
// it must return the status given; made once more with all its memory, it must return 0 and have lost none. What the
// call makes, it also deletes, whatever its status.
//
//   expect_status_without_memory(RngErrorMemory, [] {
//     StreamState* stream = nullptr;
//     const std::uint32_t dimension = 3;
//     const int status = __kadNewStreamEx(&stream, BrngSobol, 1, &dimension);
//     __kadDeleteStream(&stream);
//     return status;
//   });
template <class Call>
void expect_status_without_memory(int status, Call call) {
  CountedMemory memory;
  memory.refused = 0;
  ASSERT_EQ(call(), 0);
  const int kept = memory.held;  // by a task that is there for all calls, say
  for (int number = 1;; ++number) {
    memory.allocations = 0;
    memory.refused = number;
    const int returned = call();
    memory.refused = 0;
    if (memory.allocations < number) {
      EXPECT_GT(number, 1) << "the call allocates nothing";
      return;
    }
    EXPECT_EQ(returned, status) << "without allocation " << number;
    ASSERT_EQ(call(), 0) << "after a call without allocation " << number;
    ASSERT_EQ(memory.held, kept) << "blocks held after a call without allocation " << number;
  }
}

}  // namespace test
