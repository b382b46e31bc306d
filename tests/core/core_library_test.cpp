// The core library as its users see it.
#include "platform/core_library.hpp"

#include <gtest/gtest.h>
#include <qor/threader.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <vector>

#include "platform/linear_algebra.hpp"

using namespace qor;

TEST(CoreLibrary, AllocatesAligned) {
  for (std::uint64_t size : {0, 1, 1000}) {
    void* block = allocate(size);
    ASSERT_TRUE(block);
    // Even a block of 0 bytes must have an address of its own, not null, and begin at a multiple
    // of 128.
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % 128, 0u);
    deallocate(block);
  }
  // No machine has 2^60 bytes to give, so this shows that a failure comes back as null.
  EXPECT_EQ(allocate(std::uint64_t{1} << 60), nullptr);
}

TEST(CoreLibrary, ReadsTheEnvironmentWithinTheBuffer) {
  char buffer[8] = "old";
  setenv("QOR_TEST", "seven77", 1);
  // The seven characters and their terminating zero just fill the 8 bytes; the result counts the
  // characters without the zero.
  EXPECT_EQ(core().qor_serv_getenv("QOR_TEST", buffer, 8), 7);
  EXPECT_STREQ(buffer, "seven77");
  // With 7 bytes there is no room for the terminating zero, so the result is 0 rather than a
  // shortened text. A variable that isn't set gives 0 too, as the last call shows.
  EXPECT_EQ(core().qor_serv_getenv("QOR_TEST", buffer, 7), 0);
  unsetenv("QOR_TEST");
  EXPECT_EQ(core().qor_serv_getenv("QOR_TEST", buffer, 8), 0);
}

TEST(CoreLibrary, LocksExclude) {
  // A lock that holds 0 is free, so it needs no other preparation.
  static std::uint32_t lock = 0;
  // A plain int on purpose: if two threads were inside the lock at once, increments could get lost
  // and the sum would fall short of 4 * 5000.
  int count = 0;
  std::vector<std::jthread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 5000; ++i) {
        core().qor_serv_lock(&lock);
        ++count;
        core().qor_serv_unlock(&lock);
      }
    });
  }
  // Destroying the threads joins them, so the count is final when it is read.
  threads.clear();
  EXPECT_EQ(count, 20000);
}

TEST(Threads, RunEveryItemOnceAlsoNestedAndFromSeveralCallers) {
  const ThreaderTable& table = *qor_serv_threader_table();
  // The callbacks capture nothing and get their data through the context; a static variable can be
  // used in them without a capture.
  static const ThreaderTable* inner = &table;
  struct Counts {
    // The second array is indexed by thread, so indexes have to stay below 256.
    std::atomic<int> items[100], busy[256];
    std::atomic<bool> shared = false;
  };
  const auto run = [&] {
    // The counts live on the stack of the caller, so the loop must not return before its last item
    // is done.
    Counts counts{};
    table.threader_for(100, 0, &counts, [](int64_t item, int64_t thread, int64_t, void* context) {
      auto& c = *static_cast<Counts*>(context);
      // The old value is above 0 if another item is running under the same index at that moment.
      // The nested loop runs while the index is marked, so an outer item that slipped in meanwhile
      // under this index would show as well.
      if (c.busy[thread]++) c.shared = true;  // a thread's index is its own
      inner->threader_for(10, 0, context, [](int64_t, int64_t, int64_t, void*) {});
      ++c.items[item];
      --c.busy[thread];
    });
    for (auto& count : counts.items) EXPECT_EQ(count, 1);
    EXPECT_FALSE(counts.shared);
  };
  // Both callers have counts of their own, since an index belongs to one thread only within a
  // call.
  std::jthread other([&] {
    for (int i = 0; i < 200; ++i) run();
  });
  for (int i = 0; i < 200; ++i) run();
  other.join();

  std::atomic<int> seen[7] = {};
  // Here there is one item for each thread, and the number of threads is the one asked for,
  // however many the machine has.
  table.threader_for_each_thread(7, &seen, [](int64_t item, int64_t thread, int64_t threads, void* context) {
    EXPECT_TRUE(item == thread && threads == 7);
    ++static_cast<std::atomic<int>*>(context)[item];
  });
  for (auto& count : seen) EXPECT_EQ(count, 1);

  int sum = 0;
  // The sum is a plain int again, which comes to 1000 only if the critical parts exclude each
  // other.
  table.threader_for_with_critical(1000, 0, &sum, [](int64_t item, int64_t thread, int64_t threads, void* context) {
    inner->threader_critical(item, thread, threads, context,
                             [](int64_t, int64_t, int64_t, void* c) { ++*static_cast<int*>(c); });
  });
  EXPECT_EQ(sum, 1000);
}

template <class T>
class LinearAlgebra : public testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(LinearAlgebra, Precisions);

TYPED_TEST(LinearAlgebra, MultipliesAndFactors) {
  using T = TypeParam;
  const T a[] = {2, 1, 0, 3, 1, 4};  // 2 x 3 by columns
  T c[4] = {}, product[9] = {};
  linalg::syrk('U', 'N', 2, 3, T(1), a, 2, T(0), c, 2);
  // The rows of a are (2, 0, 1) and (1, 3, 4), so a a^T has 5, 6 and 26 in its upper triangle. The
  // element below the diagonal keeps its 0.
  EXPECT_TRUE(c[0] == 5 && c[2] == 6 && c[3] == 26 && c[1] == 0);
  linalg::gemm('T', 'N', 3, 3, 2, T(1), a, 2, a, 2, T(0), product, 3);
  EXPECT_TRUE(product[0] == 5 && product[8] == 17 && product[2] == 6);
  EXPECT_EQ(linalg::potrf('U', 2, c, 2), 0);
  // The last pivot is what the first row leaves of 26: 26 - 6 * 6 / 5 = 18.8, the square of the
  // last diagonal element.
  EXPECT_NEAR(c[3] * c[3], 26 - 36.0 / 5, 1e-5);
  T indefinite[4] = {1, 2, 2, 1};
  // The second pivot would be 1 - 2 * 2 = -3, and the status is its number, counted from 1.
  EXPECT_EQ(linalg::potrf('L', 2, indefinite, 2), 2);
  // A packed lower triangle times a matrix.
  const T packed[] = {1, 2, 3};
  T b[] = {1, 1};
  const std::int64_t m = 2, n = 1;
  const T one = 1;
  if constexpr (sizeof(T) == 8)
    core().qor_blas4zem_dptrmm("L", "L", "N", "N", &m, &n, &one, packed, b, &m);
  else
    core().qor_blas4zem_sptrmm("L", "L", "N", "N", &m, &n, &one, packed, b, &m);
  // The triangle has the rows (1, 0) and (2, 3); times (1, 1) that makes 1 and 5, written over b.
  EXPECT_TRUE(b[0] == 1 && b[1] == 5);
}

TYPED_TEST(LinearAlgebra, SolvesTridiagonalSystems) {
  using T = TypeParam;
  constexpr int n = 9, columns = 2;
  std::vector<T> dl(n - 1), d(n), du(n - 1), b(n * columns), x(n * columns);
  // The diagonal is at least 4 and its neighbours add up to at most 2 in size, so elimination
  // works without exchanging rows.
  for (int i = 0; i < n; ++i) d[i] = 4 + i % 3;
  for (int i = 0; i + 1 < n; ++i) dl[i] = 1, du[i] = T(i % 2 ? -1 : 0.5);
  for (int i = 0; i < n * columns; ++i) x[i] = T(i % 5 - 2);
  for (int j = 0; j < columns; ++j) {
    for (int i = 0; i < n; ++i) {
      const T* column = &x[j * n];
      // The right side is made from a known solution; the first and the last row lack a neighbour.
      b[j * n + i] = d[i] * column[i] + (i ? dl[i - 1] * column[i - 1] : 0) + (i + 1 < n ? du[i] * column[i + 1] : 0);
    }
  }
  ASSERT_EQ(linalg::tridiagonal_factor(n, dl.data(), d.data(), du.data()), 0);
  ASSERT_EQ(linalg::tridiagonal_solve(n, columns, dl.data(), d.data(), du.data(), b.data(), n), 0);
  for (int i = 0; i < n * columns; ++i) EXPECT_NEAR(b[i], x[i], 1e-5);
  // The determinant is -1, so a solution exists, but the first pivot is 0 and rows aren't
  // exchanged: the status is 1.
  T lower[] = {1}, singular[] = {0, 1}, upper[] = {1};
  EXPECT_EQ(linalg::tridiagonal_factor_solve(2, 1, lower, singular, upper, b.data(), 2), 1);
}
