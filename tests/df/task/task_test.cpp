// Creation, editors and queries of data-fitting tasks.
#include "df/task/task.hpp"

#include "df/search/bins.hpp"
#include "df/task/pieces.hpp"
#include "support/data_fitting.hpp"
#include "support/missing_memory.hpp"

namespace {

using test::Task;

// Each row but the last also has a fault in a later argument, so the expected status fixes the
// order of the checks: point count, partition, partition hint, function count, functions, storage.
// In the first row one point is reported although the partition is null, the hint is 9 and the
// function count is 0.
TEST(DfTask, RefusesWhatItCannotHold) {
  const double x[] = {0, 1}, y[] = {5, 6};
  // A made-up address that is only compared, never followed: a refused creation must leave the
  // caller's pointer as it was, neither cleared nor set.
  DfTask* const untouched = reinterpret_cast<DfTask*>(8);
  const struct {
    int64_t nx;
    const double* x;
    int64_t hint, ny;
    const double* y;
    int64_t y_hint;
    int status;
  } cases[] = {
      {1, nullptr, 9, 0, y, 1, DfBadPointCount},   {2, nullptr, 9, 0, y, 1, DfNoPartition},
      {2, x, 3, 0, y, 1, DfBadPartitionHint},      {2, x, 5, 0, y, 1, DfBadPartitionHint},
      {2, x, -1, 0, y, 1, DfBadPartitionHint},     {2, x, 0, 0, y, 1, DfBadFunctionCount},
      {2, x, 0, -1, y, 1, DfBadFunctionCount},     {2, x, 0, 1, nullptr, 1, DfNoFunctions},
      {2, x, 0, 1, y, 0x30, DfBadFunctionStorage},
  };
  for (const auto& c : cases) {
    DfTask* task = untouched;
    EXPECT_EQ(qor_df_kernel_dNewTask1D(&task, c.nx, c.x, c.hint, c.ny, c.y, c.y_hint, 0), c.status);
    EXPECT_EQ(task, untouched);
  }
  DfTask* none = nullptr;
  EXPECT_EQ(qor_df_kernel_DeleteTask(&none), DfNoTask);
}

TEST(DfTask, FindsEveryFunctionInItsStorage) {
  // The data are chosen so that value i of function j is 10 * j + i, which makes a wrong stride or
  // a wrong start show at once. In columns, function 1 starts at index 1 and steps by 2, giving
  // 10, 11, 12.
  const auto expect_values = [](DfTask* task) {
    ASSERT_EQ(qor::df::check_functions(*task), DfOk);
    for (int j = 0; j < 2; ++j) {
      const auto y = qor::df::values<float>(*task, j);
      for (int i = 0; i < 3; ++i) EXPECT_EQ(y[i], 10 * j + i);
    }
  };
  // The temporary task lives until the end of the full expression, so the pointer it converts to
  // stays valid throughout the call.
  expect_values(Task<float>({0, 1, 2}, 3, 0, {0, 1, 2, 10, 11, 12}, 2, DfStorageRows));
  expect_values(Task<float>({0, 1, 2}, 3, 0, {0, 10, 1, 11, 2, 12}, 2, DfStorageColumns));

  // With separate storage the array given at creation serves function 0 alone. Function 1 has no
  // row until the indexed editor sets it, so the check fails before that and passes afterwards.
  Task<float> separate({0, 1, 2}, 3, 0, {0, 1, 2}, 2, DfStorageSeparate);
  EXPECT_EQ(qor::df::check_functions(*separate), DfNoFunctions);
  float second[] = {10, 11, 12}, *row = nullptr;
  EXPECT_EQ(qor_df_kernel_sEditIdxPtr(separate, DfFieldFunctions, 1, second), DfOk);
  EXPECT_EQ(qor_df_kernel_sQueryIdxPtr(separate, DfFieldFunctions, 1, &row), DfOk);
  EXPECT_EQ(row, second);
  expect_values(separate);

  // More functions than there are rows, until the values are set again.
  qor_df_kernel_iEditVal(separate, DfFieldFunctionStorage, DfStorageRows);
  // Only two rows are known, so raising the count to 3 leaves function 2 without values. The
  // indexed editor refuses to fill the gap, and only setting the whole array makes the task
  // complete again.
  qor_df_kernel_iEditVal(separate, DfFieldFunctionCount, 3);
  EXPECT_EQ(qor::df::check_functions(*separate), DfNoFunctions);
  EXPECT_EQ(qor_df_kernel_sEditIdxPtr(separate, DfFieldFunctions, 2, second), DfNoFunctions);
  // The elements are never set, because the test is about where the functions lie and not about
  // their values.
  float nine[9];
  EXPECT_EQ(test::edit_array(separate, DfFieldFunctions, nine), DfOk);
  EXPECT_EQ(qor::df::check_functions(*separate), DfOk);

  // Values that arrive after creation.
  Task<float> late({0, 1, 2}, 3);
  EXPECT_EQ(qor::df::check_functions(*late), DfNoFunctions);
  EXPECT_EQ(test::edit_array(late, DfFieldFunctions, nine), DfOk);
  EXPECT_EQ(qor::df::values<float>(*late, 0).first, nine);
}

TEST(DfTask, LaysOutCoefficientsByOrderAndType) {
  double c[100], bc[2] = {}, *row;
  Task<double> task({0, 1, 2, 3}, 4, 0, {1, 2, 3, 4, 5, 6, 7, 8}, 2);
  // Row 1 starts after all pieces of function 0. Four points make 3 pieces of order 4, hence c +
  // 12, while type 1 has one piece more, hence c + 16. With hint 0x80 the array gives no place for
  // row 1, so the answer is null.
  for (const auto& [type, hint, second] : {std::tuple{0, 0, c + 12}, {1, 0x20, c + 16}, {0, 0x80, (double*)nullptr}}) {
    EXPECT_EQ(test::edit_spline(task, 4, type, DfBcPeriodic, nullptr, 0, nullptr, c, hint), DfOk);
    EXPECT_EQ(qor_df_kernel_dQueryIdxPtr(task, DfFieldCoefficients, 1, &row), DfOk);
    EXPECT_EQ(row, second);
  }
  // The last pass of the loop left row 1 null, and that alone makes the coefficients incomplete.
  EXPECT_EQ(qor::df::check_coefficients(*task, 4, 3), DfNoCoefficients);

  // What comes before the first fault is stored.
  EXPECT_EQ(test::edit_spline(task, 3, -1, 0, nullptr, 0, nullptr, c, 0), DfBadSplineType);
  // Type 7 is stored before the missing boundary array is noticed, but boundary type 4 is not, so
  // the periodic type from the loop above is still there. The next call supplies the array, stores
  // 4 and stops at the internal conditions.
  EXPECT_EQ(test::edit_spline(task, 3, 7, 4, nullptr, 0, nullptr, c, 0), DfNoBoundaryConditions);
  EXPECT_EQ(task->type, 7);
  EXPECT_EQ(task->bc_type, DfBcPeriodic);
  EXPECT_EQ(test::edit_spline(task, 3, 7, 4, bc, 1, nullptr, c, 0), DfNoInternalConditions);
  EXPECT_EQ(task->bc_type, 4);
  // An internal array without an internal type is refused, just as a type without its array is.
  EXPECT_EQ(test::edit_spline(task, 3, 7, 4, bc, 0, bc, c, 0), DfBadInternalType);
  EXPECT_EQ(test::edit_spline(task, 3, 7, 4, bc, 0, nullptr, (double*)nullptr, 0x10), DfOk);
  EXPECT_EQ(task->coeff_hint, 0x10);
  // The spline needs functions to belong to, and this task was created with none.
  EXPECT_EQ(test::edit_spline(Task<double>({0, 1}, 2), 2, 0, 0, nullptr, 0, nullptr, c, 0), DfBadFunctionCount);
}

// Knots are given with the partition's ends, without them, as the first and the last of even ones, or not at all.
TEST(DfTask, FindsTheKnotsHoweverTheyAreGiven) {
  // There is one inner knot for each interval. Even knots 0.5 and 4.5 over three intervals are
  // (4.5 - 0.5) / 2 = 2 apart, so the middle one is 2.5; with no knots given, the midpoints 0.5, 2
  // and 5 are taken.
  const struct {
    std::vector<double> x, given;
    int64_t type;
    std::vector<double> knots;
  } cases[] = {
      {{0, 1, 3, 7}, {0, 0.25, 2, 6, 7}, DfIcKnots, {0.25, 2, 6}},
      {{0, 1, 3, 7}, {0.25, 2, 6}, DfIcKnots, {0.25, 2, 6}},
      {{0, 1, 3, 7}, {0.5, 4.5}, DfIcEvenKnots, {0.5, 2.5, 4.5}},
      {{0, 1, 3, 7}, {}, DfIcNone, {0.5, 2, 5}},
      {{0, 1}, {0, 0.25, 1}, DfIcKnots, {0.25}},
      {{0, 1}, {0.25}, DfIcKnots, {0.25}},
  };
  for (const auto& c : cases) {
    const Task<double> task(c.x, int64_t(c.x.size()));
    test::edit_spline(task, 3, DfTypeKnots, 0, nullptr, c.type, c.given.empty() ? nullptr : c.given.data(),
                      (double*)nullptr, 0);
    const qor::df::Knots<double> knots(*task, qor::df::Points<double>(*task));
    // Inner knots start at index 1. The numbers are exact in binary, so plain equality is enough.
    for (std::size_t k = 0; k < c.knots.size(); ++k) EXPECT_EQ(knots[k + 1], c.knots[k]) << c.given.size();
  }
}

TEST(DfTask, EditsAndAnswersEveryField) {
  const struct {
    int64_t field;
    std::vector<int64_t> good, bad;
    int status;
  } fields[] = {
      {DfFieldPointCount, {3, 2}, {1, -1}, DfBadPointCount},
      {DfFieldPartitionHint, {4, 0, 2, 1}, {3, 5, -1}, DfBadPartitionHint},
      {DfFieldFunctionCount, {2, 1}, {0, -1}, DfBadFunctionCount},
      {DfFieldFunctionStorage, {0x10, 0x20, 0x80, 0}, {0x30, 1}, DfBadFunctionStorage},
      {DfFieldSplineOrder, {0, 7}, {-1}, DfBadSplineOrder},
      {DfFieldSplineType, {5, 9, 0}, {6, 8, 10, -1}, DfBadSplineType},
      {DfFieldInternalType, {2, 8, 9, -8}, {3, 4, -9}, DfBadInternalType},
      {DfFieldBoundaryType, {0, 64, 1000}, {-1}, DfBadBoundaryType},
      {DfFieldCoefficientStorage, {0x80, 0x20, 0}, {0x40}, DfBadCoefficientStorage},
      {DfFieldCheckFlag, {1, 0}, {2, -1}, DfBadCheckFlag},
  };
  // Width 0 makes queries write 32 bits and width 2 makes them write 64, so every field is tried
  // both ways.
  for (const uint32_t wide : {0u, 2u}) {
    Task<double> task({0, 1, 2}, 3, 0, {1, 2, 3}, 1, 0, wide);
    for (const auto& f : fields) {
      int64_t answer;
      for (const int64_t value : f.good) {
        // Setting all bits first shows how much the query writes. In a narrow task the value 3
        // must come back as 0xffffffff00000003, its upper half untouched.
        answer = -1;
        EXPECT_EQ(qor_df_kernel_iEditVal(task, f.field, value), DfOk) << f.field;
        EXPECT_EQ(qor_df_kernel_iQueryVal(task, f.field, &answer), DfOk);
        EXPECT_EQ(answer, wide ? value : int64_t(0xffffffff00000000 | uint32_t(value))) << f.field;
      }
      for (const int64_t value : f.bad) EXPECT_EQ(qor_df_kernel_iEditVal(task, f.field, value), f.status) << value;
      int64_t after = -1;
      qor_df_kernel_iQueryVal(task, f.field, &after);
      // After the refused values the field must still hold the last good one, which is what answer
      // kept from the loop above.
      EXPECT_EQ(after, answer);
    }
    EXPECT_EQ(qor_df_kernel_iEditVal(task, 13, 0), DfBadParameter);
    EXPECT_EQ(qor_df_kernel_iQueryVal(task, 14, nullptr), DfNoOutput);
    // A missing task is reported ahead of a missing output.
    EXPECT_EQ(qor_df_kernel_iQueryVal(nullptr, 14, nullptr), DfNoTask);
    double a[2], *found;
    for (const auto& [field, missing] : {std::pair{1, DfNoPartition},
                                         {2, DfNoFunctions},
                                         {3, DfNoInternalConditions},
                                         {4, DfNoBoundaryConditions},
                                         {5, DfNoCoefficients}}) {
      // The cast picks the overload, since a bare nullptr would fit both the double and the float
      // version.
      EXPECT_EQ(test::edit_array(task, field, (double*)nullptr), missing);
      EXPECT_EQ(test::edit_array(task, field, a), DfOk);
      EXPECT_EQ(test::query_array(task, field, &found), DfOk);
      EXPECT_EQ(found, a);
    }
    // The loop over the fields left the function count at 1, so 0 is the only valid row.
    EXPECT_EQ(qor_df_kernel_dEditIdxPtr(task, DfFieldCoefficients, 1, a), DfBadRow);
    EXPECT_EQ(qor_df_kernel_dQueryIdxPtr(task, DfFieldCoefficients, -1, &found), DfBadRow);
    // In columns the values of one function are not adjacent, so no pointer to a row can be set or
    // given.
    qor_df_kernel_iEditVal(task, DfFieldFunctionStorage, DfStorageColumns);
    EXPECT_EQ(qor_df_kernel_dEditIdxPtr(task, DfFieldFunctions, 0, a), DfBadFunctionStorage);
    EXPECT_EQ(qor_df_kernel_dQueryIdxPtr(task, DfFieldFunctions, 0, &found), DfBadFunctionStorage);
  }
}

// Creation that ends without memory leaves a task to delete, whose editors do nothing.
TEST(DfTask, IsInertWhenItCameWithoutMemory) {
  double x[] = {0, 1}, y[] = {1, 2, 3, 4}, *found = y;
  DfTask* task = nullptr;
  test::CountedMemory memory;
  memory.allocations = 0;
  memory.refused = 2;
  EXPECT_EQ(qor_df_kernel_dNewTask1D(&task, 2, x, 0, 2, y, 0, 1), DfNoMemory);
  memory.refused = 0;
  ASSERT_NE(task, nullptr);
  // A working task would answer DfBadPointCount to -1; here the value is not even judged.
  EXPECT_EQ(qor_df_kernel_iEditVal(task, DfFieldPointCount, -1), DfOk);
  EXPECT_EQ(test::edit_array(task, DfFieldInternalConditions, y), DfOk);
  EXPECT_EQ(test::query_array(task, DfFieldInternalConditions, &found), DfOk);
  EXPECT_EQ(found, y);
  // found held y from the start, so the line above shows that the query wrote nothing, and the
  // null field shows that the editor stored nothing.
  EXPECT_EQ(task->ic, nullptr);
  EXPECT_EQ(qor_df_kernel_DeleteTask(&task), DfOk);
}

// Every site of a bin lies between the bin's two points.
TEST(DfTask, BinsEncloseTheirSites) {
  Task<double> five({0, 1, 2, 3, 4}, 5);
  ASSERT_EQ(five->nbins, 16);
  EXPECT_EQ(five->bin_scale.d, 4);
  // Sixteen bins over a width of 4 are 0.25 wide, and a 17th entry serves a site at the right end.
  // Bin 4 starts exactly at point 1 and therefore reaches back to point 0 and on to point 2, while
  // bin 5 lies inside one interval.
  const int expected[17][2] = {{0, 1}, {0, 1}, {0, 1}, {0, 1}, {0, 2}, {1, 2}, {1, 2}, {1, 2}, {1, 3},
                               {2, 3}, {2, 3}, {2, 3}, {2, 4}, {3, 4}, {3, 4}, {3, 4}, {3, 4}};
  for (int b = 0; b < 17; ++b) {
    EXPECT_EQ(five->bins[b].lo, expected[b][0]) << b;
    EXPECT_EQ(five->bins[b].hi, expected[b][1]) << b;
  }
  EXPECT_EQ(qor::df::bin_count(271), 16);
  EXPECT_EQ(qor::df::bin_count(272), 17);
  EXPECT_EQ(qor::df::bin_count(1 << 20), 1024);

  Task<float> flat({1, 1, 1}, 3);  // no width: every bin holds the whole partition
  for (int b = 0; b < 17; ++b) EXPECT_EQ(flat->bins[b].hi - flat->bins[b].lo, 2);

  // A uniform partition gives only its two ends for all 100 points, and no bins are built for it.
  Task<float> uniform({0, 1}, 100, DfPartitionUniform);
  EXPECT_EQ(uniform->bins, nullptr);
  EXPECT_EQ(uniform->nbins, 0);
}

}  // namespace
