// Cells of sites: every method against a plain upper bound.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>
#include <string>

#include "df/task/task.hpp"
#include "support/data_fitting.hpp"
#include "support/threader.hpp"

namespace {

using test::Task;

// The reference: the number of points not above the site, with the last point in the cell before
// it. For points 0, 1, 2, 3 the sites -1, 2.5, 3 and 4 get 0, 3, 3 and 4. A NaN compares less than
// nothing and so ends at x.size().
template <class T>
std::vector<int64_t> expected_cells(const std::vector<T>& x, const std::vector<T>& sites) {
  std::vector<int64_t> cells;
  for (T s : sites) {
    cells.push_back(s == x.back() ? x.size() - 1 : std::upper_bound(x.begin(), x.end(), s) - x.begin());
  }
  return cells;
}

// Sites that are taken as ascending never go back, but those that aren't numbers change nothing.
template <class T>
std::vector<int64_t> expected_sorted_cells(const std::vector<T>& x, const std::vector<T>& sites) {
  std::vector<int64_t> cells = expected_cells(x, sites);
  // The highest cell so far, below which no later number other than the last point may fall.
  int64_t at = 0;
  for (std::size_t i = 0; i < sites.size(); ++i) {
    if (std::isnan(sites[i])) {
      // Leaves at alone, so a gap doesn't drag the sites after it to the right end.
      cells[i] = int64_t(x.size());
    } else if (sites[i] != x.back()) {
      // A site equal to the last point skips this and keeps x.size() - 1 even after a site beyond
      // it. For points 0 to 3, the sites 2, 0, 5, 1 give 3, 3, 4, 4.
      cells[i] = at = std::max(at, cells[i]);
    }
  }
  return cells;
}

// Runs one search and returns its cells as 64-bit numbers. The wide argument must match the
// integer width the task was made with, since it decides which buffer the kernel writes to.
template <class T>
std::vector<int64_t> search(DfTask* task, const std::vector<T>& sites, int64_t site_hint, const T* data_hint,
                            const ThreaderTable& threading, bool wide = true) {
  std::vector<int64_t> cells(sites.size());
  std::vector<int32_t> narrow(sites.size());
  void* out = wide ? static_cast<void*>(cells.data()) : narrow.data();
  EXPECT_EQ(test::find_cells(task, sites.size(), sites.data(), site_hint, data_hint, out, nullptr, nullptr, &threading),
            DfOk);
  if (!wide) std::copy(narrow.begin(), narrow.end(), cells.begin());
  return cells;
}

// Points with repetitions, and with clusters and gaps or nearly even; sites on all points, between them and far
// outside.
template <class T>
std::vector<T> make_points(int nx, std::mt19937& random, bool even = false) {
  std::vector<T> x(nx);
  T at = -3;
  for (T& point : x) {
    point = at;
    // One point in seven is followed by its own repetition. Other steps stay below 0.1, save that
    // one in five goes up to 49 unless the points are to be even.
    if (random() % 7) at += even || random() % 5 ? T(random() % 100) / 1024 : T(random() % 50);
  }
  // With few points all may coincide, and the partition would have no width.
  if (x.front() == x.back()) x.back() += 1;
  return x;
}
template <class T>
std::vector<T> make_sites(const std::vector<T>& x, int count, std::mt19937& random) {
  constexpr T infinity = std::numeric_limits<T>::infinity(), huge = std::numeric_limits<T>::max();
  // These come first so that they are in any longer list; the last is the greatest number below
  // the last point.
  std::vector<T> sites = {-infinity, infinity, -huge, huge, x.front(), x.back(), std::nextafter(x.back(), x[0])};
  std::uniform_real_distribution<T> inside(x.front() - 1, x.back() + 1);
  while (int(sites.size()) < count) sites.push_back(random() % 3 ? inside(random) : x[random() % x.size()]);
  // Cuts the special sites when fewer are wanted: a count of 1 leaves minus infinity alone.
  sites.resize(count);
  return sites;
}

template <class T>
class Search : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Search, Precisions);

// Runs the same points and sites through hints, widths, threads and sorted sites, which must not
// change a cell. Only the sorted form has an expectation of its own, for sites that go back or
// aren't numbers.
TYPED_TEST(Search, AgreesWithAPlainSearchByEveryMethod) {
  using T = TypeParam;
  std::mt19937 random(1);
  for (const int nx : {2, 3, 5, 8, 9, 32, 33, 200, 300, 400, 3000, 5000}) {
    for (const int count : {1, 31, 32, 33, 400, 4000, 6000}) {
      const std::vector<T> x = make_points<T>(nx, random, random() % 2);
      std::vector<T> sites = make_sites(x, count, random);
      auto expected = expected_cells(x, sites);
      for (const bool wide : {false, true}) {
        const Task<T> task(x, nx, 0, {}, 0, 0, wide);
        // Entry 1 says whether there is a peak and entry 4 gives its cell, which may be a
        // fraction: 4.5 for nine points. Without a peak, entry 4 may even be negative.
        const T peak_in_middle[] = {0, 1, 0, 0, T(nx / 2) + T(0.5)}, peak_at_end[] = {0, 1, 0, 0, T(nx)};
        const T no_peak[] = {0, 0, 0, 0, -5};
        for (const ThreaderTable* threading : {&test::serial, &test::threaded}) {
          for (const T* hint : {static_cast<const T*>(nullptr), no_peak, peak_in_middle, peak_at_end}) {
            ASSERT_EQ(search(task, sites, 0, hint, *threading, wide), expected) << nx << ' ' << count;
          }
          qor_df_kernel_iEditVal(task, DfFieldPartitionHint, DfPartitionQuasiUniform);
          ASSERT_EQ(search<T>(task, sites, 0, nullptr, *threading, wide), expected) << nx << ' ' << count;
          // The task is shared with the searches that follow, so the hint has to be taken back.
          qor_df_kernel_iEditVal(task, DfFieldPartitionHint, 0);
          std::vector<T> sorted = sites;
          std::sort(sorted.begin(), sorted.end());
          // Truly ascending numbers need no special rule, so the plain expectation applies.
          ASSERT_EQ(search<T>(task, sorted, DfSitesSorted, nullptr, *threading, wide), expected_cells(x, sorted));
          for (int i = 0; i < count; ++i) {
            // Gaps at the start of each forty sites and at the very end; a single site becomes one
            // itself.
            if (i % 40 < 3 || i == count - 1) sorted[i] = NAN;
          }
          ASSERT_EQ(search<T>(task, sorted, DfSitesSorted, nullptr, *threading, wide), expected_sorted_cells(x, sorted))
              << nx << ' ' << count;
          // Swapping neighbours breaks the promised order here and there. A cell then depends on
          // the sites before it, and this is checked on the serial table only.
          for (int i = 1; i < count; i += 1 + int(random() % 30)) std::swap(sorted[i - 1], sorted[i]);
          ASSERT_EQ(search<T>(task, sorted, DfSitesSorted, nullptr, test::serial, wide),
                    expected_sorted_cells(x, sorted))
              << nx << ' ' << count;
        }
      }
    }
  }
}

TYPED_TEST(Search, PlacesSitesInUniformPartitionsByTheirScale) {
  using T = TypeParam;
  constexpr T infinity = std::numeric_limits<T>::infinity();
  // Eleven points from 0 to 10, so they are 1 apart and the cell of a site within is its whole
  // part plus 1.
  const Task<T> task({0, 10}, 11, DfPartitionUniform);
  for (const int copies : {1, 10, 400}) {  // alone, together, and on threads
    std::vector<T> sites;
    std::vector<int64_t> expected;
    for (int i = 0; i < copies; ++i) {
      // The sites jump back although they are called sorted: in a uniform partition each is placed
      // by itself, so -0.01 gets 0 right after 1e30. NaN gets 0 here, not the number of points as
      // in a stored partition.
      sites.insert(sites.end(), {0, T(9.99), 10, T(10.01), infinity, T(1e30), T(-0.01), -infinity, T(NAN), 5, T(4.99)});
      expected.insert(expected.end(), {1, 10, 10, 11, 11, 11, 0, 0, 0, 6, 5});
    }
    EXPECT_EQ(search<T>(task, sites, DfSitesSorted, nullptr, test::threaded), expected);
  }
  // More points than 32 bits can count.
  const Task<T> huge({0, 1}, int64_t{1} << 40, DfPartitionUniform);
  // There are 2^40 - 1 steps, so 0.5 lies at 2^39 - 0.5 in double, whose whole part plus 1 is
  // 2^39. In float the step count rounds to 2^40, which puts the site at 2^39 and its cell one
  // higher.
  EXPECT_EQ(
      search<T>(huge, {T(0.5), 1, 2}, 0, nullptr, test::serial),
      (std::vector<int64_t>{(int64_t{1} << 39) + (sizeof(T) == 8 ? 0 : 1), (int64_t{1} << 40) - 1, int64_t{1} << 40}));
  // It takes 41 bits, more than a float holds, so the last cells come out right only if they are
  // taken from the integer and not from a rounded count.
  constexpr int64_t no_float = (int64_t{1} << 40) + 5;
  const Task<T> odd({0, 1}, no_float, DfPartitionUniform);
  EXPECT_EQ(search<T>(odd, {1, 2, infinity}, 0, nullptr, test::serial),
            (std::vector<int64_t>{no_float - 1, no_float, no_float}));
}

// Pins down the cells of sites that break the order or aren't numbers, of grids given by their
// ends, and the statuses of bad hints and a missing task.
TYPED_TEST(Search, KeepsItsPromisesForUnusualSites) {
  using T = TypeParam;
  const T nan = NAN;
  const Task<T> task({0, 1, 2, 3}, 4);
  const auto sorted = [&](std::vector<T> s) { return search<T>(task, s, DfSitesSorted, nullptr, test::serial); };
  EXPECT_EQ(sorted({2, 0, 3, 1, 5, 1}), (std::vector<int64_t>{3, 3, 3, 3, 4, 4}));  // never back
  EXPECT_EQ(sorted({0, 0, 0, 2, 0, 0, 0, 0, 0, 0}), (std::vector<int64_t>{1, 1, 1, 3, 3, 3, 3, 3, 3, 3}));
  EXPECT_EQ(sorted({nan, 0, nan, nan, 1, 3, nan}), (std::vector<int64_t>{4, 1, 4, 4, 2, 3, 4}));
  // One site beyond the last point, then 39 zeros that may not go back.
  std::vector<T> back(40);
  back[0] = 9;
  EXPECT_EQ(sorted(back), std::vector<int64_t>(40, 4));
  const T peak[] = {0, 1, 0, 0, 2};
  // A NaN is neither left nor right of the peak and gets the peak's own cell.
  EXPECT_EQ(search<T>(task, {nan}, 0, peak, test::serial), std::vector<int64_t>{2});
  for (const int64_t hint : {0, 2}) {
    qor_df_kernel_iEditVal(task, DfFieldPartitionHint, hint);
    const int64_t cell = search<T>(task, {nan}, 0, nullptr, test::serial)[0];
    // Without a peak the cell of a NaN is left open, as long as it lies in the range from 0 to the
    // number of points.
    EXPECT_TRUE(cell >= 0 && cell <= 4);
  }
  qor_df_kernel_iEditVal(task, DfFieldPartitionHint, 0);

  // A grid of sites, given by its ends; a single one is the first.
  const T ends[] = {-1, 4};
  int64_t cells[6] = {-1, -1, -1, -1, -1, -1};
  const auto grid = [&](int64_t n) {
    return test::find_cells(task, n, ends, DfSitesUniform, (T*)nullptr, cells, nullptr, nullptr, &test::serial);
  };
  EXPECT_EQ(grid(0), DfOk);
  EXPECT_EQ(grid(-3), DfOk);
  // Neither zero nor a negative count writes anything.
  EXPECT_EQ(cells[0], -1);
  EXPECT_EQ(grid(1), DfOk);
  EXPECT_EQ(cells[0], 0);
  EXPECT_EQ(grid(6), DfOk);
  // Six sites from -1 to 4 are 1 apart; the one at 3 is the last point and shares cell 3 with the
  // one at 2.
  EXPECT_EQ(std::vector<int64_t>(cells, cells + 6), (std::vector<int64_t>{0, 1, 2, 3, 3, 4}));

  // The kind must be 0 or 1, and a peak must lie between 0 and the number of points, here 4, so
  // -0.5, 4.5 and NaN are refused.
  for (const auto& [kind, cell] : {std::pair<T, T>{2, 0}, {nan, 0}, {1, T(-0.5)}, {1, T(4.5)}, {1, nan}}) {
    const T hint[] = {0, kind, 0, 0, cell};
    EXPECT_EQ(test::find_cells(task, 1, ends, 0, hint, cells, nullptr, nullptr, &test::serial), DfBadDataHint);
  }
  EXPECT_EQ(test::find_cells(nullptr, 1, ends, 0, (T*)nullptr, cells, nullptr, nullptr, &test::serial), DfNoTask);
}

// Bins that no longer describe the partition, or are missing, cost time but no cell.
TYPED_TEST(Search, SurvivesAnEditedPartition) {
  using T = TypeParam;
  std::mt19937 random(2);
  const std::vector<T> before = make_points<T>(1000, random), after = make_points<T>(2000, random);
  const std::vector<T> sites = make_sites(after, 500, random);
  std::vector<T> moved = after;
  for (const bool with_bins : {true, false}) {
    // The bins are made for the old points, or not made at all under the uniform hint, which is
    // withdrawn on the next line.
    const Task<T> task(before, 1000, with_bins ? 0 : DfPartitionUniform);
    qor_df_kernel_iEditVal(task, DfFieldPartitionHint, 0);
    test::edit_array(task, DfFieldPartition, moved.data());
    // The array and its length are edited in separate steps, and both must be done before the task
    // is searched.
    qor_df_kernel_iEditVal(task, DfFieldPointCount, 2000);
    EXPECT_EQ(search<T>(task, sites, 0, nullptr, test::serial), expected_cells(after, sites));
  }
  // A partition so narrow that the scale of its bins is infinite.
  const T tiny = std::numeric_limits<T>::denorm_min();
  EXPECT_EQ(search<T>(Task<T>({0, tiny, 2 * tiny}, 3), {0, tiny, 2 * tiny}, 0, nullptr, test::serial),
            (std::vector<int64_t>{1, 2, 2}));
}

// What a callback is asked, and what becomes of its answers.
struct Calls {
  // Sites in each call, in the order of the calls.
  std::vector<int64_t> counts;
  int status = 0;
  int64_t start = 0;  // written as the cell of every site
  int fail_at = -1;   // the call that answers -3
};
// Fills in start, whatever it is, and returns the status that the test chose. It also sets the
// count to 0, so the kernel must rely on its own copy.
template <class T>
int32_t answer(int64_t* n, const T*, int64_t* cell, uint32_t* site_done, void* parameters, int32_t* limit_side) {
  Calls& calls = *static_cast<Calls*>(parameters);
  EXPECT_EQ(limit_side, nullptr);
  std::fill_n(cell, *n, calls.start);
  if (*n > 0 && calls.status == 8) site_done[0] = 1;  // only marks, as a careless callback does
  calls.counts.push_back(*n);
  *n = 0;  // its own business
  // The call was just counted, so its number from 0 is one less than the size.
  return int(calls.counts.size()) - 1 == calls.fail_at ? -3 : calls.status;
}

// The callback's status decides what its cells are worth: a starting point, a final answer, or
// final just for the sites it has marked.
TYPED_TEST(Search, LetsACallbackFindCells) {
  using T = TypeParam;
  const Task<T> any({0, 1, 2, 3}, 4), uniform({0, 3}, 4, DfPartitionUniform);
  const std::vector<T> sites = {1, 3, -1, 5, T(0.5), T(NAN)};
  for (const int64_t start : {0, 1, 4, -9, 1000000}) {
    for (DfTask* task : {static_cast<DfTask*>(any), static_cast<DfTask*>(uniform)}) {
      Calls calls = {.counts = {}, .status = 7, .start = start};
      // Status 7 asks for the search to go on from start, which may be far outside and still leads
      // to the right cells. For NaN nothing moves it, so a stored partition returns start limited
      // to 0 to 4, while a uniform one returns 0.
      std::vector<int64_t> cells(6), expected = {2, 3, 0, 4, 1, task == any ? std::clamp<int64_t>(start, 0, 4) : 0};
      EXPECT_EQ(test::find_cells(task, 6, sites.data(), 0, (T*)nullptr, cells.data(), answer<T>, &calls, &test::serial),
                7);
      EXPECT_EQ(cells, expected) << start;
    }
  }

  std::vector<T> many(300, 1);
  std::vector<int64_t> cells(300, -7);
  const auto run = [&](int64_t n, Calls& calls) {
    return test::find_cells(any, n, many.data(), 0, (T*)nullptr, cells.data(), answer<T>, &calls, &test::serial);
  };
  Calls final = {.counts = {}, .status = 1000, .start = 77};
  EXPECT_EQ(run(256, final), 0);
  // The sites come in blocks of 128, followed by one more call without any.
  EXPECT_EQ(final.counts, (std::vector<int64_t>{128, 128, 0}));
  // With 1000 the cell stands as written, though 77 is far beyond the four points.
  EXPECT_EQ(cells[255], 77);
  Calls third_fails = {.counts = {}, .status = 0, .fail_at = 2};
  EXPECT_EQ(run(300, third_fails), -3);
  // The two blocks before the failure are complete: 1 is in cell 2. The third was never copied
  // out, so the next element keeps its first value.
  EXPECT_EQ(cells[255], 2);
  EXPECT_EQ(cells[256], -7);
  Calls marks_one = {.counts = {}, .status = 8, .start = 3};
  EXPECT_EQ(run(300, marks_one), 8);
  // Status 8 keeps only marked cells. The callback marks the first site of each block, so 0, 128
  // and 256 hold its 3 and the others the 2 that was searched for.
  for (int i = 0; i < 300; ++i) ASSERT_EQ(cells[i], i % 128 ? 2 : 3);
  Calls none;
  EXPECT_EQ(run(-5, none), 0);
  // A negative count still asks the callback once, for no sites.
  EXPECT_EQ(none.counts, std::vector<int64_t>{0});
}

// All exported searches: seven methods in four forms, on a partition and sites where they agree.
template <class T, class Kernel>
struct ExportedSearch {
  const char* method;
  // The same function type for all four forms, so they can be called through one lambda.
  Kernel form32, form64, form64_pack, by_flags;
};
template <class T, class Kernel>
void check_exports(std::initializer_list<ExportedSearch<T, Kernel>> searches) {
  // The methods for uniform points get the two ends instead of the points, and both describe the
  // same partition.
  const std::vector<T> x = {0, 1, 2, 3, 4}, ends = {0, 4};
  const Task<T> task(x, 5);
  std::vector<T> sites;
  // From -1 to about 4.86 in steps of 1/256, which float holds exactly, so both sides beyond the
  // points are covered.
  for (int i = 0; i < 1500; ++i) sites.push_back(T(i) / 256 - 1);
  const auto expected = expected_cells(x, sites);
  for (const auto& search : searches) {
    SCOPED_TRACE(search.method);
    const std::string method = search.method;
    const bool two_ends = method == "Uniform" || method == "UniUserDef";
    // Hybrid needs the scale of the task's bins; for the uniform methods 1 is the inverse of the
    // distance between the points.
    const T scalar = method == "Hybrid" ? qor::df::bin_scale<T>(*task) : T(1);
    // The last two arguments carry types: cell gives the width of the output, and cursor, which
    // starts at 0, that of the state kept between blocks.
    const auto run = [&](Kernel kernel, int flags, auto cell, auto cursor) {
      std::vector<decltype(cell)> cells(1501, -1);
      std::vector<uint32_t> done(1500);
      Calls calls;
      // Two blocks, the cursor between them.
      for (const int first : {0, 700}) {
        const int count = first ? 800 : 700;
        ASSERT_EQ(kernel(5, two_ends ? ends.data() : x.data(), count, sites.data() + first, &cursor, scalar, nullptr,
                         task->nbins, reinterpret_cast<const int64_t*>(task->bins), cells.data() + first, flags,
                         answer<T>, &calls, nullptr, done.data()),
                  DfOk);
      }
      EXPECT_TRUE(std::equal(expected.begin(), expected.end(), cells.begin()));
      // Element 1500 lies behind both blocks and must stay untouched.
      EXPECT_EQ(cells[1500], -1);
      // Only Sorted moves the cursor, to the cell of the last site, which is beyond the five
      // points. For the others it stays as it was.
      EXPECT_EQ(cursor, method == "Sorted" ? 5 : 0);
    };
    run(search.form32, 0, int32_t{}, int32_t{});
    run(search.form64, 0, int64_t{}, int64_t{});
    run(search.form64_pack, 0, int64_t{}, int64_t{});
    run(search.by_flags, 0, int64_t{}, int64_t{});
    // Flag 2 selects 32-bit cells while the cursor stays 64 bits wide; 0 and 3 both write 64-bit
    // cells.
    run(search.by_flags, 2, int32_t{}, int64_t{});
    run(search.by_flags, 3, int64_t{}, int64_t{});
  }
}
// The entries must follow the order of the fields in ExportedSearch. The letter t is pasted into
// the names, so d and Peak give qor_df_kernel_dDFPeakSearch1D32; T is not used.
#define FORMS(T, t, method)                                                                       \
  {#method, qor_df_kernel_##t##DF##method##Search1D32, qor_df_kernel_##t##DF##method##Search1D64, \
   qor_df_kernel_##t##DF##method##Search1D64Pack, qor_df_kernel_##t##DF##method##Search1D},
// The type of one function stands for all, so a form with another signature would not compile.
TEST(ExportedSearches, AgreeInEveryForm) {
  check_exports<double, decltype(&qor_df_kernel_dDFPeakSearch1D)>({QOR_DF_SEARCH_METHODS(FORMS, double, d)});
  check_exports<float, decltype(&qor_df_kernel_sDFPeakSearch1D)>({QOR_DF_SEARCH_METHODS(FORMS, float, s)});
}

}  // namespace
