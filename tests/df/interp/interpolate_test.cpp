// Interpolation against the spline's definition: kinds, layouts, widths, hints, callbacks and threads.
#include <algorithm>
#include <cmath>
#include <random>

#include "support/data_fitting.hpp"
#include "support/threader.hpp"

namespace {

using test::Spline;
using test::Task;

// The arguments run count, pieces, sites, results to fill, the caller's parameters and a reserved
// pointer, which is the order that record below reads them in.
template <class T>
using Callback = int32_t (*)(const int64_t*, const int64_t*, const T*, T*, void*, void*);

// The arguments of a call, with what most calls pass.
template <class T>
struct Call {
  int64_t request = DfRequestValues;
  std::vector<T> sites;
  int64_t site_hint = 0;
  // Entry k asks for derivative k, where 0 is the value itself, so {1} is the value alone and {0,
  // 1} the first derivative alone.
  std::vector<int> orders = {1};
  const T* data_hint = nullptr;
  int64_t layout = DfResultsByFunction;
  // Output of a DfRequestCells call and input of a DfRequestAtCells one, which is why run keeps
  // what is already here.
  std::vector<int64_t> cells = {};
  Callback<T> left = nullptr, inside = nullptr, right = nullptr;
  // One pointer serves the three callbacks and the search alike.
  void* parameters = nullptr;
  int32_t (*search)(int64_t*, const T*, int64_t*, uint32_t*, void*, int32_t*) = nullptr;
  const ThreaderTable* threading = &test::serial;
  // A negative count stands for sites.size().
  int64_t count = -1;  // of sites, where they are given by their ends
  std::vector<T> r = {};

  // Makes the call in the task's precision and integer width and returns its status. One guard
  // element stands behind the results and one behind the cells, so writing past either end fails
  // the test.
  int run(DfTask* task) {
    const int64_t n = count < 0 ? int64_t(sites.size()) : count;
    // Each nonzero order takes one slot per site and function, and at least one slot is kept: {1,
    // 0, 1} gives 2, while {} and {0} give 1.
    const int64_t slots = std::max<int64_t>(std::count_if(orders.begin(), orders.end(), [](int k) { return k; }), 1);
    // Three functions, two sites and two slots make 12 results and the guard. A task without
    // functions still gets room as if it had one.
    r.assign(std::max<int64_t>(task->ny, 1) * n * slots + 1, T(-77));
    // Growing keeps the cells a caller has set and fills the rest with -1; the last element is the
    // guard.
    cells.resize(n + 1, -1);
    const std::vector<int64_t> wide(orders.begin(), orders.end());
    // Taken after the resize, so that given cells and the guard are carried over to the 32-bit
    // copy too.
    std::vector<int32_t> narrow(cells.begin(), cells.end());
    const void* dorder = task->int_width ? static_cast<const void*>(wide.data()) : orders.data();
    void* cell = task->int_width ? static_cast<void*>(cells.data()) : narrow.data();
    // The two entry points take different pointer types, so no conditional expression could choose
    // between them; if constexpr keeps just the one for T.
    const auto interpolate = [&] {
      if constexpr (sizeof(T) == 8) {
        return qor_df_kernel_dDFInterpolate1D;
      } else {
        return qor_df_kernel_sDFInterpolate1D;
      }
    }();
    // The kernel wants left, right and inside in this order, each followed by its parameters,
    // which differs from the order of the fields above.
    const int status = interpolate(task, request, 0, n, sites.data(), site_hint, int64_t(orders.size()), dorder,
                                   data_hint, r.data(), layout, cell, left, parameters, right, parameters, inside,
                                   parameters, search, parameters, threading);
    // The guard is copied back with the cells, so the check below holds for both widths.
    if (!task->int_width) std::copy(narrow.begin(), narrow.end(), cells.begin());
    EXPECT_EQ(r.back(), T(-77));
    EXPECT_EQ(cells.back(), -1);
    // Without their guards the vectors have the exact length, so tests can compare them whole, and
    // another run of the same Call appends new guards.
    r.pop_back();
    cells.pop_back();
    return status;
  }
};

template <class T>
class Interpolation : public testing::Test {};
using Precisions = testing::Types<double, float>;
// Each test of this suite runs once with double and once with float as its TypeParam.
TYPED_TEST_SUITE(Interpolation, Precisions);

// Walks through kinds, sizes and widths, draws the rest of each call at random, and holds each
// result against spline.at, which evaluates the definition.
TYPED_TEST(Interpolation, AgreesWithTheDefinition) {
  using T = TypeParam;
  // The fixed seed repeats the same draws on each run, so a failure can be reproduced.
  std::mt19937 random(5);
  const std::pair<int, int> kinds[] = {{2, 0}, {3, 0}, {3, 1}, {4, 0}, {4, 9}, {5, 1}, {7, 0}, {12, 0}, {0, 7}, {0, 8}};
  for (const auto& [order, type] : kinds) {
    for (const int nx : {2, 3, 9, 200}) {
      for (const bool uniform : {false, true}) {
        for (const bool wide : {false, true}) {
          const int ny = 1 + int(random() % 3);
          const Spline<T> spline(order, type, nx, uniform, ny, wide, random);
          for (const int count : {1, 2, 31, 64, 65, 1000}) {
            Call<T> call;
            // Three sites in four lie at a multiple of 1/4096 of the width, from -64/4096 to
            // 4031/4096: up to 1/64 of the width left of the first point, but never right of the
            // last. The fourth is a point itself.
            for (int i = 0; i < count; ++i) {
              // Inside and a little outside, on points and between them; none of these sums is rounded.
              call.sites.push_back(random() % 4 ? spline.x[0] + T(int(random() % 4096) - 64) / 4096 *
                                                                    (spline.x.back() - spline.x[0])
                                                : spline.x[random() % nx]);
            }
            // Entry 3 stays 0, so the fourth derivative can be asked for with a gap before it. All
            // five may be 0, which still yields the value.
            call.orders =
                std::vector<int>{int(random() % 2), int(random() % 2), int(random() % 2), 0, int(random() % 2)};
            if (random() % 2) call.orders = {1};
            // The hint is set only together with the sort, because it promises ascending sites.
            if (random() % 2) std::sort(call.sites.begin(), call.sites.end()), call.site_hint = DfSitesSorted;
            call.request = random() % 2 ? DfRequestValues : DfRequestCells;
            call.threading = random() % 2 ? &test::serial : &test::threaded;
            // The first, second and fourth of these are read below by the same formula: function,
            // then site, then order.
            const int64_t layouts[] = {0x10, 0, 0x20, 0x80, 0x100, 0x200};
            call.layout = layouts[random() % 6];
            ASSERT_EQ(call.run(spline.task), DfOk);

            // Turns the flags into derivative numbers: {1, 0, 1, 0, 0} becomes {0, 2}, so slot 1
            // holds the second derivative.
            std::vector<int> orders;
            for (int k = 0; k < int(call.orders.size()); ++k) {
              if (call.orders[k]) orders.push_back(k);
            }
            if (orders.empty()) orders = {0};
            const int slots = int(orders.size());
            for (int j = 0; j < ny; ++j) {
              for (int i = 0; i < count; ++i) {
                for (int m = 0; m < slots; ++m) {
                  // With ny = 3, count = 2 and slots = 2, the result for j = 1, i = 0, m = 1 is at
                  // 6 for 0x20, at 3 for 0x100, at 4 for 0x200 and at 5 otherwise.
                  const int at = call.layout == 0x20    ? (j * slots + m) * count + i
                                 : call.layout == 0x100 ? (i * ny + j) * slots + m
                                 : call.layout == 0x200 ? (i * slots + m) * ny + j
                                                        : (j * count + i) * slots + m;
                  const double expected = spline.at(call.sites[i], j, orders[m]);
                  // The tolerance is relative for results above 1 and absolute below. In double it
                  // starts at about 1.4e-14 up to order 4 and at 2.2e-12 for higher orders, where
                  // rounding errors grow with the powers.
                  const double size = std::max(1., std::abs(expected)) * (order > 4 ? 1e4 : 64);
                  ASSERT_NEAR(call.r[at], expected, size * std::numeric_limits<T>::epsilon())
                      << "order " << order << " type " << type << " nx " << nx << " uniform " << uniform << " site "
                      << call.sites[i] << " count " << count << " derivative " << orders[m];
                }
              }
            }
            if (order == 3 && type == DfTypeKnots) {  // the inner knots alone will do
              Call<T> inner = call;
              // The task now reads its conditions from the second entry on. Results must be
              // exactly equal, and the full array is put back because later counts use the same
              // spline.
              test::edit_array(spline.task, DfFieldInternalConditions, const_cast<T*>(&spline.ic[1]));
              ASSERT_EQ(inner.run(spline.task), DfOk);
              test::edit_array(spline.task, DfFieldInternalConditions, const_cast<T*>(&spline.ic[0]));
              ASSERT_EQ(inner.r, call.r);
            }
            if (call.request == DfRequestCells) {
              for (int i = 0; i < count; ++i) {
                const T s = call.sites[i];
                // A cell is the number of points not above the site, so 0 lies left of them and nx
                // right. The last point is the exception: for points 0, 1, 2 the site 2 is in cell
                // 2, where the upper bound alone would say 3.
                const int64_t cell = s == spline.x.back()
                                         ? nx - 1
                                         : std::upper_bound(spline.x.begin(), spline.x.end(), s) - spline.x.begin();
                ASSERT_EQ(call.cells[i], cell);
              }
              // The same cells, given, and with a callback for sites that there are none of.
              Call<T> given = call;
              // The copy carries the cells that were just found, and run hands them in as input.
              given.request = DfRequestAtCells;
              ASSERT_EQ(given.run(spline.task), DfOk);
              ASSERT_EQ(given.r, call.r);
            }
          }
        }
      }
    }
  }
}

// A single site goes a short way of its own, to the same results.
TYPED_TEST(Interpolation, OneSiteIsLikeMany) {
  using T = TypeParam;
  std::mt19937 random(9);
  for (const int order : {2, 3, 4}) {
    for (const int variant : {0, 1, 2, 3}) {  // stored or uniform points, one function or three
      // Odd variants have uniform points and the first two have one function; order 3 is the one
      // that runs with wide integers.
      const Spline<T> spline(order, 0, 9, variant % 2, variant < 2 ? 1 : 3, order == 3, random);
      // The first point, an inner one, the middle of a piece and the last point.
      for (const T site : {spline.x[0], spline.x[4], (spline.x[5] + spline.x[6]) / 2, spline.x[8]}) {
        for (const std::vector<int>& orders : {std::vector<int>{}, {1}, {0, 1}, {1, 0, 1}, {0, 0, 1, 1}}) {
          Call<T> one = {.sites = {site}, .orders = orders, .layout = DfResultsBySite}, two = one;
          // The same site twice: with results grouped by site, the first half of two.r must equal
          // one.r for all functions and orders.
          two.sites.push_back(site);
          ASSERT_EQ(one.run(spline.task), DfOk);
          ASSERT_EQ(two.run(spline.task), DfOk);
          const std::vector<T> half(two.r.begin(), two.r.begin() + long(two.r.size() / 2));
          EXPECT_EQ(one.r, half) << order << ' ' << site;
          // Cells that are given may be any, and name the piece.
          for (const int64_t cell : {-5, 0, 1, 3, 8, 9, 1000}) {
            // With nine points the cells of a search run from 0 to 9, so -5 and 1000 are beyond
            // both ends. The cells are set again before each pair of runs.
            one.request = two.request = DfRequestAtCells;
            one.cells = {cell}, two.cells = {cell, cell};
            ASSERT_EQ(one.run(spline.task), DfOk);
            ASSERT_EQ(two.run(spline.task), DfOk);
            EXPECT_EQ(one.r, std::vector<T>(two.r.begin(), two.r.begin() + long(two.r.size() / 2))) << cell;
          }
        }
      }
    }
  }
}

// Records what it is called with, and answers the site plus the number in its parameters.
struct Seen {
  std::vector<std::pair<double, int64_t>> sites = {};  // and their pieces
  // What record returns to the kernel.
  int status = 0;
};
// Appends to Seen rather than replacing, so the order of the calls can be checked and sites pile
// up over several runs.
template <class T>
int32_t record(const int64_t* n, const int64_t* cell, const T* site, T* r, void* parameters, void* reserved) {
  Seen& seen = *static_cast<Seen*>(parameters);
  EXPECT_EQ(reserved, nullptr);
  for (int64_t i = 0; i < *n; ++i) {
    // A float converts to double exactly, so comparing for equality is sound in both precisions.
    seen.sites.push_back({site[i], cell[i]});
    r[i] = site[i] + 100;
  }
  return seen.status;
}

// Checks which sites go to which callback, with which piece, and how the callbacks' statuses
// decide that of the call.
TYPED_TEST(Interpolation, HandsSitesToCallbacks) {
  using T = TypeParam;
  std::mt19937 random(6);
  for (const bool uniform : {false, true}) {
    const struct {
      int order, type;
      // Pieces count from 0. Four points make three for order 4, so the last point and whatever
      // lies right of it are in piece 2. For order 3 with type 1 the numbers reach 3, and the
      // middle of the first two points is already in piece 1.
      std::vector<int64_t> pieces;  // of the sites left, first, between, last, right
    } kinds[] = {{4, 0, {0, 0, 0, 2, 2}}, {3, 1, {0, 0, 1, 3, 3}}, {0, 7, {0, 0, 0, 3, 3}}, {0, 8, {0, 0, 0, 2, 3}}};
    for (const auto& kind : kinds) {
      const Spline<T> spline(kind.order, kind.type, 4, uniform, 1, false, random);
      const T first = spline.x[0], last = spline.x[3];
      // The sites ascend, so the same array also serves under DfSitesSorted.
      const std::vector<T> sites = {first - 1, first, (first + spline.x[1]) / 2, last, last + 1};
      Seen seen;
      Call<T> call = {.sites = sites, .left = record<T>, .inside = record<T>, .right = record<T>, .parameters = &seen};
      ASSERT_EQ(call.run(spline.task), DfOk);
      for (int i = 0; i < 5; ++i) {
        // Site i is the i-th one recorded only if the groups are called as left, inside, right.
        EXPECT_EQ(seen.sites[i], std::pair(double(sites[i]), kind.pieces[i])) << kind.order << ' ' << kind.type;
        EXPECT_EQ(call.r[i], sites[i] + 100);
      }
      // One callback alone: the others' sites are evaluated.
      for (const int64_t hint : {DfSitesAny, DfSitesSorted}) {
        Call<T> right = {.sites = sites, .site_hint = hint, .right = record<T>, .parameters = &seen};
        ASSERT_EQ(right.run(spline.task), DfOk);
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(right.r[i], spline.at(sites[i], 0, 0), 1e-4);
        EXPECT_EQ(right.r[4], sites[4] + 100);
        Call<T> inside = {.sites = sites, .site_hint = hint, .inside = record<T>, .parameters = &seen};
        ASSERT_EQ(inside.run(spline.task), DfOk);
        for (int i = 0; i < 5; ++i) {
          // Both ends of the partition count as inside; just the sites beyond them are left to the
          // spline here.
          const bool out = i == 0 || i == 4;
          EXPECT_NEAR(inside.r[i], out ? spline.at(sites[i], 0, 0) : sites[i] + 100, 1e-4) << i;
        }
      }
      // A single site.
      if (kind.order == 4) {
        // A lone site accepts layout 0x40, which the last test of this file sees refused for two
        // sites.
        Call<T> single = {.sites = {last + 1}, .layout = 0x40, .right = record<T>, .parameters = &seen};
        seen.status = -5;
        EXPECT_EQ(single.run(spline.task), -5);
        EXPECT_EQ(seen.sites.back(), std::pair(double(last + 1), int64_t{2}));
      }
    }
  }
  // Statuses: a negative one ends the call; a positive one comes back from the last group.
  const Spline<T> spline(2, 0, 4, false, 1, false, random);
  Seen seen = {.status = 3};
  // One site on each side makes two groups, left and then right, and none inside.
  const std::vector<T> outside = {spline.x[0] - 1, spline.x[3] + 1};
  Call<T> call = {.sites = outside, .left = record<T>, .right = record<T>, .parameters = &seen};
  EXPECT_EQ(call.run(spline.task), 3);
  call.right = nullptr;
  // The right site is now evaluated by the spline, and the 3 that the left callback still returns
  // does not survive as the status.
  EXPECT_EQ(call.run(spline.task), 0);
  seen = {.status = -4};
  call.right = record<T>;
  EXPECT_EQ(call.run(spline.task), -4);
  // The left callback's -4 ended the call before the right one was asked. Assigning seen anew has
  // also emptied its list, so this counts one run.
  EXPECT_EQ(seen.sites.size(), 1u);
  // Without an order a task has no pieces, but callbacks for every place will do.
  test::edit_spline(spline.task, 0, 5, 0, (T*)nullptr, 0, (T*)nullptr, (T*)nullptr, 0);
  // Both sites have their callbacks, but the missing inside one is enough for the call to be
  // refused.
  EXPECT_EQ(call.run(spline.task), DfBadSplineType);
  seen = {};
  call.inside = record<T>;
  EXPECT_EQ(call.run(spline.task), DfOk);
  EXPECT_EQ(call.r[1], outside[1] + 100);
}

// A gap in measured data spoils no other site, whoever evaluates them.
TYPED_TEST(Interpolation, SortedSitesMayHaveGaps) {
  using T = TypeParam;
  std::mt19937 random(8);
  const Spline<T> spline(4, 0, 60, false, 1, true, random);
  for (const bool by_callbacks : {false, true}) {
    for (const int count : {3, 1000}) {
      // Two orders give two results a site, which the comparison below relies on.
      Call<T> call = {.sites = {}, .orders = {1, 1}, .threading = &test::threaded};
      for (int i = 0; i < count; ++i) {
        // The first two of each fifty sites are gaps, so even the first site is one; of three
        // sites only the last is a number. The others climb from 1 before the first point towards
        // 1 past the last.
        call.sites.push_back(i % 50 < 2 ? T(NAN)
                                        : spline.x[0] - 1 + (spline.x[59] - spline.x[0] + 2) * T(i) / T(count));
      }
      if (by_callbacks) {
        call.left = call.right = [](const int64_t* n, const int64_t*, const T* site, T* r, void*, void*) {
          std::copy_n(site, *n, r);
          return 0;
        };
      }
      // The two calls differ in the hint alone, so the unsorted one serves as reference.
      Call<T> sorted = call;
      sorted.site_hint = DfSitesSorted;
      ASSERT_EQ(call.run(spline.task), DfOk);
      ASSERT_EQ(sorted.run(spline.task), DfOk);
      // Results 2k and 2k + 1 belong to site k. Sites that aren't numbers are exempt; the others
      // must agree exactly.
      for (int i = 0; i < 2 * count; ++i) {
        ASSERT_TRUE(std::isnan(call.sites[i / 2]) || sorted.r[i] == call.r[i]) << i << ' ' << by_callbacks;
      }
    }
  }
}

// A look-up task returns the value stored at a point and refuses sites that are no points.
TYPED_TEST(Interpolation, LooksUpPoints) {
  using T = TypeParam;
  // This is 2^11 rounding units at 1 in double and 2^10 in float, so 1 + tiny is distinct from 1
  // in both.
  const T tiny = sizeof(T) == 8 ? T(0x1p-41) : T(0x1p-13);
  for (const bool uniform : {false, true}) {
    // Both forms describe the points 0, 1 and 2 with the values 10, 20 and 30, the uniform one by
    // its ends.
    const Task<T> task(uniform ? std::vector<T>{0, 2} : std::vector<T>{0, 1, 2}, 3, uniform ? 4 : 0, {10, 20, 30}, 1);
    test::edit_spline(task, 0, DfTypeLookUp, 0, (T*)nullptr, 0, (T*)nullptr, (T*)nullptr, 0);
    Call<T> call = {.sites = {0, 2, 1}};
    EXPECT_EQ(call.run(task), DfOk);
    EXPECT_EQ(call.r, (std::vector<T>{10, 30, 20}));
    for (const T s : {T(0.5), T(-1), T(3), T(NAN)}) {
      // The first site is a point, so a single stray one is enough to fail the call.
      Call<T> off = {.sites = {1, s}};
      EXPECT_EQ(off.run(task), DfNoSuchPoint) << s;
    }
    Call<T> close = {.sites = {1 + tiny}};
    // Stored points must be met exactly, while uniform ones, whose positions are computed, allow a
    // small distance.
    EXPECT_EQ(close.run(task), uniform ? DfOk : DfNoSuchPoint);
    EXPECT_EQ((Call<T>{.sites = {1}, .orders = {1, 1}}.run(task)), DfLookUpDerivative);
    EXPECT_EQ((Call<T>{.sites = {1}, .orders = {0, 1}}.run(task)), DfLookUpNothing);
  }
  // A search that writes a cell far outside the partition.
  const Task<T> task({0, 1, 2}, 3, 0, {10, 20, 30}, 1);
  test::edit_spline(task, 0, DfTypeLookUp, 0, (T*)nullptr, 0, (T*)nullptr, (T*)nullptr, 0);
  const auto astray = [](int64_t*, const T*, int64_t* cell, uint32_t*, void*, int32_t*) {
    // Returning 1000 has the written cells taken as final, so 2^40 reaches the look-up, which has
    // to refuse it rather than read there.
    cell[0] = int64_t(1) << 40;
    return 1000;
  };
  EXPECT_EQ((Call<T>{.sites = {1}, .search = astray}.run(task)), DfNoSuchPoint);

  // Points closer than the tolerance: each finds its own value.
  std::vector<T> y(5001), sites(5001);
  // Each value is the number of its point, so the results tell which one was found. The points are
  // 0.0002 apart.
  for (int i = 0; i <= 5000; ++i) y[i] = T(i), sites[i] = T(i) * (T(1) / 5000);
  const Task<T> fine({0, 1}, 5001, 4, y, 1);
  test::edit_spline(fine, 0, DfTypeLookUp, 0, (T*)nullptr, 0, (T*)nullptr, (T*)nullptr, 0);
  Call<T> call = {.sites = sites};
  EXPECT_EQ(call.run(fine), DfOk);
  EXPECT_EQ(call.r, y);

  // The unit of the points doesn't matter.
  for (const T unit : {T(0x1p-60), T(0x1p60)}) {
    const Task<T> scaled({0, unit}, 11, 4, std::vector<T>(y.begin(), y.begin() + 11), 1);
    test::edit_spline(scaled, 0, DfTypeLookUp, 0, (T*)nullptr, 0, (T*)nullptr, (T*)nullptr, 0);
    // The points are a tenth of the unit apart: 0.3 and 0.7 are points 3 and 7, while 0.32 is a
    // fifth of a step off. The tolerance must follow the step for both units to pass.
    Call<T> point = {.sites = {unit * T(0.3), unit * T(0.7)}}, between = {.sites = {unit * T(0.32)}};
    EXPECT_EQ(point.run(scaled), DfOk) << unit;
    EXPECT_EQ(point.r, (std::vector<T>{3, 7})) << unit;
    EXPECT_EQ(between.run(scaled), DfNoSuchPoint) << unit;
  }
}

// Adds the sites plus 1000 for each call, so one number tells both how often it was asked and for
// how many sites. It writes no cell, and its 0 leaves the search to the kernel.
template <class T>
int32_t search_nothing(int64_t* n, const T*, int64_t*, uint32_t*, void* parameters, int32_t*) {
  *static_cast<int*>(parameters) += int(*n) + 1000;
  return 0;
}

TYPED_TEST(Interpolation, TakesGridsSearchesAndOddRequests) {
  using T = TypeParam;
  std::mt19937 random(7);
  const Spline<T> spline(4, 0, 20, false, 2, false, random);
  // Sites given by their ends, on threads or not.
  Call<T> grid = {.sites = {spline.x[0], spline.x[19]}, .site_hint = DfSitesUniform, .count = 2000};
  ASSERT_EQ(grid.run(spline.task), DfOk);
  // Copied after the run, but run fills r anew, so old results can't make the comparison pass.
  Call<T> threaded = grid;
  threaded.threading = &test::threaded;
  ASSERT_EQ(threaded.run(spline.task), DfOk);
  EXPECT_EQ(grid.r, threaded.r);

  // Five blocks an item first, then single blocks on no more threads than before.
  static std::vector<std::pair<int64_t, int64_t>> runs;  // items and threads
  // The vector is static so that lambdas without captures can reach it; it outlives the test and
  // has to be emptied.
  runs.clear();
  ThreaderTable table = test::serial;
  table.threader_get_num_threads_limit = [] { return int64_t(2); };
  // Notes the request and then passes the work on to the serial table, so the results are still
  // computed.
  table.threader_for = [](int64_t items, int64_t threads, void* context, ThreaderWorker worker) {
    runs.emplace_back(items, threads);
    test::serial.threader_for(items, threads, context, worker);
  };
  Call<T> barely = {.sites = std::vector<T>(513, 1), .threading = &table};
  EXPECT_EQ(barely.run(spline.task), DfOk);
  // These 513 sites make 8 blocks of about 64: one item of five, then three single blocks.
  EXPECT_EQ(runs, (std::vector<std::pair<int64_t, int64_t>>{{1, 1}, {3, 1}}));
  // Work of microseconds is worth one thread only, unless the time is the caller's own.
  runs.clear();
  Call<T> some = {.sites = std::vector<T>(960, 1), .threading = &table};
  EXPECT_EQ(some.run(spline.task), DfOk);
  Seen seen;
  // With a callback the same 960 sites are spread over two threads, as its cost is unknown to the
  // kernel.
  some.inside = record<T>, some.parameters = &seen;
  EXPECT_EQ(some.run(spline.task), DfOk);
  seen.status = -4;  // of a callback on a thread
  EXPECT_EQ(some.run(spline.task), -4);
  some.sites.resize(64000, 1);
  some.inside = nullptr;
  EXPECT_EQ(some.run(spline.task), DfOk);
  // The four runs in turn: 960 sites are 15 blocks, or three items of five, on one thread without
  // a callback and on two with one, also when it fails. The 64000 sites are 1000 blocks, or 200
  // items, enough for two threads without a callback.
  EXPECT_EQ(runs, (std::vector<std::pair<int64_t, int64_t>>{{3, 1}, {3, 2}, {3, 2}, {200, 2}}));
  // 2000 sites that include both ends have 1999 steps between them.
  const T step = (spline.x[19] - spline.x[0]) / 1999;
  EXPECT_NEAR(grid.r[1000], spline.at(T(1000) * step + spline.x[0], 0, 0), sizeof(T) == 8 ? 1e-12 : 1e-3);

  // The caller's search sees all sites of a block, and is asked even when there are none.
  int calls = 0;
  Call<T> searched = {.sites = {spline.x[3]}, .parameters = &calls, .search = search_nothing<T>};
  ASSERT_EQ(searched.run(spline.task), DfOk);
  // One call with one site.
  EXPECT_EQ(calls, 1001);
  // The site is the left end of piece 3, where the value is the piece's first coefficient; at four
  // a piece that is number 12.
  EXPECT_EQ(searched.r[0], spline.c[12]);
  searched.sites.clear();
  ASSERT_EQ(searched.run(spline.task), DfOk);
  EXPECT_EQ(calls, 2001);

  // Entries other than 0 and 1 ask for one result each.
  Call<T> odd = {.sites = {1, 2}, .orders = {2, -1}};
  ASSERT_EQ(odd.run(spline.task), DfOk);
  Call<T> plain = {.sites = {1, 2}, .orders = {1, 1}};
  ASSERT_EQ(plain.run(spline.task), DfOk);
  EXPECT_EQ(odd.r, plain.r);

  // Entry 1 is the kind of hint, and 0.5 is neither 0 nor 1.
  const T no_peak[] = {0, T(0.5), 0, 0, 0};
  EXPECT_EQ((Call<T>{.sites = {1, 2}, .data_hint = no_peak}.run(spline.task)), DfBadDataHint);
  EXPECT_EQ((Call<T>{.sites = {1, 2}, .layout = 0x40}.run(spline.task)), DfBadResultLayout);
  EXPECT_EQ((Call<T>{.sites = {1, 2}}.run(Task<T>({0, 1}, 2, 0, {1, 2}, 1))), DfBadSplineType);
  // An order is set but the coefficients are null, which has a status of its own, unlike the task
  // above that was never given a spline.
  const Task<T> bare({0, 1}, 2, 0, {1, 2}, 1);
  test::edit_spline(bare, 4, 0, 0, (T*)nullptr, 0, (T*)nullptr, (T*)nullptr, 0);
  EXPECT_EQ((Call<T>{.sites = {1, 2}}.run(bare)), DfNoCoefficients);
}

}  // namespace
