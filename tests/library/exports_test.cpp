// What the shared library itself shows to its users.
#include <gtest/gtest.h>

extern "C" int dll_cpu_version();

TEST(Library, TellsItsProcessorBranch) { EXPECT_EQ(dll_cpu_version(), 5); }
