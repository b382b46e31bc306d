// From task to integral with every construction: missing memory ends a call with its status and loses nothing, threads
// change no bit, and units no value.
#include <atomic>
#include <vector>

#include "support/data_fitting.hpp"
#include "support/missing_memory.hpp"
#include "support/threader.hpp"

namespace {

// A row holds a constructor and the four settings that fit passes to dEditPPSpline1D before
// calling it. The natural and quadratic constructors stand in two rows, so there only the settings
// tell the cases apart.
struct Spline {
  const char* name;
  decltype(qor_df_kernel_dDFLinearSpline1D)* construct;
  int64_t order, type, ends, inner;
};
// Both ends take a first derivative, so two end values are needed; fit supplies 1 and 2.
constexpr int64_t slopes = DfBcLeftFirst | DfBcRightFirst;
constexpr Spline splines[] = {
    {"linear", qor_df_kernel_dDFLinearSpline1D, 2, 0, DfBcNone, DfIcNone},
    {"natural", qor_df_kernel_dDFNaturalCubicSpline1D, 4, DfTypeCubic, slopes, DfIcNone},
    {"periodic", qor_df_kernel_dDFNaturalCubicSpline1D, 4, DfTypeCubic, DfBcPeriodic, DfIcNone},
    {"Akima", qor_df_kernel_dDFAkimaCubicSpline1D, 4, DfTypeCubic, slopes, DfIcNone},
    {"Bessel", qor_df_kernel_dDFBesselCubicSpline1D, 4, DfTypeCubic, slopes, DfIcNone},
    {"Hyman", qor_df_kernel_dDFHymanCubicSpline1D, 4, DfTypeCubic, slopes, DfIcNone},
    {"Hermite", qor_df_kernel_dDFHermiteCubicSpline1D, 4, DfTypeCubic, slopes, DfIcValues},
    {"default", qor_df_kernel_dDFDefaultCubicSpline1D, 4, DfTypeCubic, slopes, DfIcValues},
    {"quadratic", qor_df_kernel_dDFQuadraticSpline1D, 3, 0, DfBcMiddle, DfIcNone},
    {"between knots", qor_df_kernel_dDFQuadraticSpline1D, 3, DfTypeKnots, slopes, DfIcEvenKnots},
};

// Callbacks stand for what lies left of the partition.
int32_t value_on_the_left(const int64_t* n, const int64_t*, const double* site, double* r, void* ny, void*) {
  // The sites are repeated function after function, so the value at a site is the site itself for
  // every function. With 3 sites and 2 functions, k = 4 is the second function's value at site[1].
  // The count of functions comes through ny, which points to an int in fit.
  for (int64_t k = 0; k < *n * *static_cast<const int*>(ny); ++k) r[k] = site[k % *n];
  return 0;
}
int32_t integral_on_the_left(const int64_t*, const int64_t*, const double* from, const int64_t*, const double* to,
                             double* r, void* ny, void*) {
  // This is the integral of the constant 1 for every function. One range is read and one result
  // per function written, so the callback relies on getting a single range in a call.
  std::fill_n(r, *static_cast<const int*>(ny), *to - *from);
  return 0;
}

// Creates, edits, constructs, interpolates and integrates in that order, each step only after the
// one before succeeded, and returns the first status other than DfOk. Whatever the outcome,
// results receives the coefficients, the values and the integrals in a row, so that one comparison
// covers them all.
int fit(const Spline& spline, int nx, int ny, int sites, const ThreaderTable* threading, std::vector<double>& results) {
  std::vector<double> x(nx), y(nx * ny), inner(nx), site(sites), end(sites);
  for (int i = 0; i < nx; ++i) x[i] = i, inner[i] = i % 3;
  // The last point gets the value of the first because of the remainder by nx - 1: with nx = 200,
  // point 199 gives 199 % 199 = 0. The periodic spline depends on this. All functions share the
  // same values.
  for (int i = 0; i < nx * ny; ++i) y[i] = (i % nx) % (nx - 1) % 7;  // the first value again at the end
  // The sites begin left of the partition, so that the callbacks have work. With nx = 200 and 70
  // sites the first is -1 and its range ends at 0.5, which crosses the first point and needs both
  // the callback and the spline.
  for (int i = 0; i < sites; ++i) site[i] = i * 1.01 * nx / sites - 0.005 * nx, end[i] = site[i] + 1.5;
  // Here inner shrinks to two elements, the first and the last knot, instead of one value for
  // every point.
  if (spline.inner == DfIcEvenKnots) inner = {0.5, nx - 1.5};
  const double ends[] = {1, 2};
  // Four coefficients a piece are enough for the highest order in the table. The arrays start as
  // zeros, so whatever a failed run leaves unwritten is still defined when it is copied to
  // results.
  std::vector<double> c(4 * nx * ny), values(sites * ny), integrals(sites * ny);
  int functions = ny;

  // The null lets the check before DeleteTask tell whether there is a task to delete.
  DfTask* task = nullptr;
  int status = qor_df_kernel_dNewTask1D(&task, nx, x.data(), DfPartitionAny, ny, y.data(), DfStorageRows, 1);
  if (status == DfOk) {
    status = qor_df_kernel_dEditPPSpline1D(task, spline.order, spline.type, spline.ends, ends, spline.inner,
                                           spline.inner ? inner.data() : nullptr, c.data(), 0);
  }
  if (status == DfOk) status = spline.construct(task, 0, 0, threading);
  if (status == DfOk) {
    status = qor_df_kernel_dDFInterpolate1D(task, DfRequestValues, 0, sites, site.data(), 0, 0, nullptr, nullptr,
                                            values.data(), DfResultsBySite, nullptr, value_on_the_left, &functions,
                                            nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, threading);
  }
  if (status == DfOk) {
    status = qor_df_kernel_dDFIntegrate1D(task, 0, sites, site.data(), 0, end.data(), 0, nullptr, nullptr,
                                          integrals.data(), DfResultsByOrder, integral_on_the_left, &functions, nullptr,
                                          nullptr, nullptr, nullptr, nullptr, nullptr, threading);
  }
  // The task is deleted after a failure too, without touching status, so the caller still sees the
  // step that failed.
  if (task) qor_df_kernel_DeleteTask(&task);
  results = c;
  results.insert(results.end(), values.begin(), values.end());
  results.insert(results.end(), integrals.begin(), integrals.end());
  return status;
}

TEST(Fit, EndsWithItsStatusWhenMemoryRunsOut) {
  std::vector<double> results;
  for (const Spline& spline : splines) {
    SCOPED_TRACE(spline.name);
    // More functions than small calls have room for in their own frame.
    test::expect_status_without_memory(DfNoMemory, [&] { return fit(spline, 200, 200, 70, nullptr, results); });
  }
}

// The names differ in one letter, and the calls would run past the ends of the arrays.
TEST(Fit, RefusesTasksOfTheOtherPrecision) {
  const test::Task<float> floats({0, 1, 2, 3, 4}, 5, 0, {0, 1, 4, 9, 0}, 1);
  const test::Task<double> doubles({0, 1, 2, 3, 4}, 5, 0, {0, 1, 4, 9, 0}, 1);
  std::vector<float> single(40);
  std::vector<double> wide(40);
  // Both tasks get a full spline with room for its coefficients, so that the precision is what is
  // left to refuse.
  test::edit_spline(floats, 4, DfTypeCubic, DfBcFreeEnd, (float*)nullptr, 0, (float*)nullptr, single.data(), 0);
  test::edit_spline(doubles, 4, DfTypeCubic, DfBcFreeEnd, (double*)nullptr, 0, (double*)nullptr, wide.data(), 0);
// The letter t is pasted into the function names, which a template could not do. The last
// expectation has no semicolon because the line using the macro brings it. The room has the
// precision of the functions called, not that of the task.
#define QOR_EXPECT_REFUSAL(t, task, room)                                                                              \
  for (const auto construct : {qor_df_kernel_##t##DFLinearSpline1D, qor_df_kernel_##t##DFNaturalCubicSpline1D,         \
                               qor_df_kernel_##t##DFAkimaCubicSpline1D, qor_df_kernel_##t##DFBesselCubicSpline1D,      \
                               qor_df_kernel_##t##DFHymanCubicSpline1D, qor_df_kernel_##t##DFHermiteCubicSpline1D,     \
                               qor_df_kernel_##t##DFDefaultCubicSpline1D, qor_df_kernel_##t##DFQuadraticSpline1D}) {   \
    EXPECT_EQ(construct(task, 0, 0, nullptr), DfNoTask);                                                               \
  }                                                                                                                    \
  EXPECT_EQ(qor_df_kernel_##t##EditPtr(task, DfFieldCoefficients, room), DfNoTask);                                    \
  EXPECT_EQ(qor_df_kernel_##t##EditPPSpline1D(task, 4, 0, 2, nullptr, 0, nullptr, room, 0), DfNoTask);                 \
  EXPECT_EQ(qor_df_kernel_##t##DFSearch1D(task, 0, 1, room, 0, nullptr, room, nullptr, nullptr, nullptr), DfNoTask);   \
  EXPECT_EQ(qor_df_kernel_##t##DFInterpolate1D(task, DfRequestValues, 0, 1, room, 0, 0, nullptr, nullptr, room, 0,     \
                                               nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, \
                                               nullptr, nullptr),                                                      \
            DfNoTask);                                                                                                 \
  EXPECT_EQ(qor_df_kernel_##t##DFIntegrate1D(task, 0, 1, room, 0, room, 0, nullptr, nullptr, room, 0, nullptr,         \
                                             nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),  \
            DfNoTask)
  QOR_EXPECT_REFUSAL(d, floats, wide.data());
  QOR_EXPECT_REFUSAL(s, doubles, single.data());
#undef QOR_EXPECT_REFUSAL
}

TEST(Fit, GivesTheSameBitsOnThreads) {
  // A static variable can be used in the lambda below without a capture. It holds the largest
  // number of threads asked for since it was last reset.
  static std::atomic<int64_t> most;
  ThreaderTable table = test::threaded;
  table.threader_for = [](int64_t items, int64_t threads, void* context, ThreaderWorker worker) {
    if (threads > most) most = threads;
    // The work itself is passed on unchanged to the usual threader, so the wrapper only observes.
    test::threaded.threader_for(items, threads, context, worker);
  };
  for (const Spline& spline : splines) {
    SCOPED_TRACE(spline.name);
    std::vector<double> alone, together;
    ASSERT_EQ(fit(spline, 5000, 30, 5000, nullptr, alone), DfOk);
    // Without the reset, the threads of an earlier spline would count for this one.
    most = 0;
    ASSERT_EQ(fit(spline, 5000, 30, 5000, &table, together), DfOk);
    // Equal results would prove little if the second run had stayed on one thread, so the request
    // for four is checked as well.
    EXPECT_EQ(most, 4);
    // The comparison is exact and covers coefficients, values and integrals; a NaN in either run
    // would fail it.
    EXPECT_TRUE(alone == together);
  }
}

TEST(Fit, GivesTheSameInOtherUnits) {
  constexpr int nx = 12, sites = 5;
  // Slopes of zero are zero in any unit, so the end values need no scaling. The same holds for the
  // zeros in none below. Being static, the array can be passed on by the lambda without a capture.
  static constexpr double ends[2] = {};
  const auto fit = [](const Spline& spline, bool uniform, double unit_x, double unit_y) {
    const double values[nx] = {0, 1, 3, 4, 4, 2, 1, -2, -2, 0, 1, 0};
    std::vector<double> x(nx), y(nx), site(sites), end(sites), none(nx), c(4 * nx), r(2 * sites);
    for (int i = 0; i < nx; ++i) x[i] = i * unit_x, y[i] = values[i] * unit_y;
    for (int i = 0; i < sites; ++i) site[i] = (i + 0.25) * unit_x, end[i] = (nx - 1.75) * unit_x;
    // A uniform partition is given by its two ends in the first two elements, so the last point
    // moves to x[1].
    if (uniform) x[1] = x.back();
    if (spline.inner == DfIcEvenKnots) none = {0.5 * unit_x, (nx - 1.5) * unit_x};
    DfTask* task;
    qor_df_kernel_dNewTask1D(&task, nx, x.data(), uniform ? DfPartitionUniform : 0, 1, y.data(), 0, 1);
    qor_df_kernel_dEditPPSpline1D(task, spline.order, spline.type, spline.ends, ends, spline.inner,
                                  spline.inner ? none.data() : nullptr, c.data(), 0);
    EXPECT_EQ(spline.construct(task, 0, 0, nullptr), DfOk);
    qor_df_kernel_dDFInterpolate1D(task, DfRequestValues, 0, sites, site.data(), 0, 0, nullptr, nullptr, r.data(), 0,
                                   nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                   nullptr);
    qor_df_kernel_dDFIntegrate1D(task, 0, sites, site.data(), 0, end.data(), 0, nullptr, nullptr, &r[sites], 0, nullptr,
                                 nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    qor_df_kernel_DeleteTask(&task);
    // Values scale with the unit of y, integrals with the product of both units. Dividing by these
    // brings all results back to the usual units.
    for (int i = 0; i < 2 * sites; ++i) r[i] /= i < sites ? unit_y : unit_x * unit_y;
    return r;
  };
  for (const Spline& spline : splines) {
    for (const bool uniform : {false, true}) {
      const std::vector<double> usual = fit(spline, uniform, 1, 1);
      // Powers of two scale the input without rounding. The large exponents catch intermediate
      // products that leave the range of a double: the fourth power of 0x1p280 would be 2^1120 and
      // overflow, that of 0x1p-280 would vanish, and so would the square of 0x1p-600.
      for (const auto& [x, y] : {std::pair{0x1p40, 1.}, {0x1p-280, 1.}, {0x1p280, 1.}, {1., 0x1p-600}}) {
        SCOPED_TRACE(testing::Message() << spline.name << (uniform ? ", uniform, " : ", ") << x << ", " << y);
        const std::vector<double> other = fit(spline, uniform, x, y);
        for (int i = 0; i < 2 * sites; ++i) EXPECT_NEAR(other[i], usual[i], 1e-12);
      }
    }
  }
}

}  // namespace
