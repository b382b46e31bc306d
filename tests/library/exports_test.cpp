// What the shared library itself shows to its users.
#include <gtest/gtest.h>
#include <qor/vector_math.h>

TEST(Library, TellsItsProcessorBranch) { EXPECT_EQ(dll_cpu_version(), 5); }
