// Memory, environment, locks and messages of the core library.
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "platform/core_library.hpp"

using namespace qor;

TEST(Services, AllocateAligned) {
  // The last size is 33 << 20 = 34603008 bytes. Even a size of 0 must give a block of its own that
  // can be freed.
  for (std::uint64_t size : {0, 1, 1000, 33 << 20}) {
    void* block = allocate(size);
    ASSERT_TRUE(block);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % 128, 0u);
    // Writing every byte shows that the whole size is usable, not just the start that was checked
    // for alignment.
    std::memset(block, 1, size);
    deallocate(block);
  }
  // Neither size can be met. The second is the largest 64-bit value, so adding room for alignment
  // to it would wrap round to a small number.
  for (std::uint64_t size : {std::uint64_t{1} << 60, ~std::uint64_t{0}}) EXPECT_EQ(allocate(size), nullptr);
  deallocate(nullptr);
}

TEST(Services, ReadTheEnvironmentWithinTheBuffer) {
  char buffer[8] = "old";
  setenv("QOR_TEST", "seven77", 1);
  // The result is the length without the terminator: 7 characters and the terminator fill all 8
  // bytes.
  EXPECT_EQ(core().qor_serv_getenv("QOR_TEST", buffer, 8), 7);
  EXPECT_STREQ(buffer, "seven77");
  // A value that is too long is none, rather than one that has been cut.
  EXPECT_EQ(core().qor_serv_getenv("QOR_TEST", buffer, 7), 0);
  unsetenv("QOR_TEST");
  EXPECT_EQ(core().qor_serv_getenv("QOR_TEST", buffer, 8), 0);
}

TEST(Services, CopyWithinTheRoom) {
  char to[4] = "abc";
  // Three bytes leave to[3], the terminator, in place, so the array can still be compared as a
  // string.
  EXPECT_EQ(core().qor_serv_memcpy_s(to, 3, "xyz", 3), 0);
  EXPECT_STREQ(to, "xyz");
  EXPECT_NE(core().qor_serv_memcpy_s(to, 2, "abc", 3), 0);
  EXPECT_STREQ(to, "xyz");
}

TEST(Services, LocksExclude) {
  static std::uint32_t lock = 0;
  int count = 0;
  std::vector<std::jthread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 5000; ++i) {
        core().qor_serv_lock(&lock);
        // A plain int, so increments would be lost if two threads were ever inside the lock
        // together.
        ++count;
        core().qor_serv_unlock(&lock);
      }
    });
  }
  // Destroying a jthread joins it, so count is read only after the last increment.
  threads.clear();
  EXPECT_EQ(count, 20000);
}

TEST(Services, PrintMessages) {
  testing::internal::CaptureStderr();
  const auto print = core().qor_serv_print;
  print(1, 773, 0);
  print(1, 748, 2, "vdExp", 7);
  for (int message = 749; message <= 754; ++message) print(1, message, 1, "vdExp");
  for (int message = 755; message <= 766; ++message) print(1, message, 2, 7, 0.5);
  print(1, 1, 0);
  const std::string printed = testing::internal::GetCapturedStderr();
  int lines = 0, names = 0, values = 0;
  for (std::size_t at = 0, end; (end = printed.find('\n', at)) != std::string::npos; at = end + 1, ++lines) {
    const std::string line = printed.substr(at, end - at);
    names += line.starts_with("vdExp: ");
    values += line.find("[7]") != std::string::npos && line.ends_with("= 0.5");
  }
  // Seven lines with names and twelve with values leave one line for messages 773 and 1 together.
  EXPECT_EQ(lines, 20) << printed;
  EXPECT_EQ(names, 7) << printed;
  EXPECT_EQ(values, 12) << printed;
}
