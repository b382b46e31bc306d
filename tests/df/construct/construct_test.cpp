// Linear and default cubic splines: coefficients worked out by hand, in every storage and on every partition.
#include <cmath>

#include "support/data_fitting.hpp"
#include "support/threader.hpp"

namespace {

using test::Task;

// Defines the same functions for each precision. The unnamed const T* is never read; its type
// alone picks the overload, so a typed test can call linear or default_cubic without knowing the
// letter in the library's names.
#define QOR_PRECISION(T, t)                                                                                \
  int linear(DfTask* task, const T*, int64_t method = 0, const ThreaderTable* threading = &test::serial) { \
    return qor_df_kernel_##t##DFLinearSpline1D(task, 0, method, threading);                                \
  }                                                                                                        \
  int default_cubic(DfTask* task, const T*) { return qor_df_kernel_##t##DFDefaultCubicSpline1D(task, 0, 0, nullptr); }
QOR_PRECISION(double, d)
QOR_PRECISION(float, s)

template <class T>
class Construct : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Construct, Precisions);

TYPED_TEST(Construct, LinearPiecesInBlocksAndOnThreads) {
  using T = TypeParam;
  // The sizes have 2, 15, 128 and 30726 stored values, so both sides of the limit of 127 used
  // below occur, 128 just beyond it.
  for (const auto& [nx, ny] : {std::pair{2, 1}, {5, 3}, {128, 1}, {5121, 6}}) {
    std::vector<T> x(nx), rows(nx * ny), columns(nx * ny);
    for (int i = 0; i < nx; ++i) {
      // Every interval has length 3, whose reciprocal is rounded in binary, so dividing by it and
      // multiplying by its reciprocal can give different last bits.
      x[i] = 3 * i;
      // Both layouts hold the same small whole numbers, whose differences are exact. Function j at
      // point i stands at j * nx + i in rows and at i * ny + j in columns.
      for (int j = 0; j < ny; ++j) rows[j * nx + i] = columns[i * ny + j] = (i * (j + 2)) % 17;
    }
    for (const bool uniform : {false, true}) {
      for (const int64_t storage : {0x10, 0x20}) {
        // A uniform partition is given by its two ends only, together with the hint 4.
        const Task<T> task(uniform ? std::vector<T>{0, x.back()} : x, nx, uniform ? 4 : 0,
                           storage == 0x20 ? columns : rows, ny, storage);
        // One element more than the pieces need; it must still be -1 at the end.
        std::vector<T> c(2 * (nx - 1) * ny + 1, -1);
        ASSERT_EQ(test::edit_spline(task, 2, 0, 0, (T*)nullptr, 0, (T*)nullptr, c.data(), 0), DfOk);
        ASSERT_EQ(linear(task, c.data(), 0, &test::threaded), DfOk);
        for (int j = 0; j < ny; ++j) {
          for (int k = 0; k < nx - 1; ++k) {
            // Results lie by function, then by interval, whatever the storage of the values. With
            // nx = 5, function 1 and interval 2 begin at 2 * (1 * 4 + 2) = 12.
            const T* piece = &c[2 * (j * (nx - 1) + k)];
            const T dy = rows[j * nx + k + 1] - rows[j * nx + k];
            ASSERT_EQ(piece[0], rows[j * nx + k]);
            // Few stored values: a true quotient; otherwise the rounded reciprocal of the length.
            ASSERT_EQ(piece[1], nx * ny <= 127 && !uniform ? dy / 3 : dy * (T(1) / 3)) << nx << ' ' << uniform;
          }
        }
        EXPECT_EQ(c.back(), -1);
      }
    }
  }
}

TYPED_TEST(Construct, LinearRefusesAndLeavesResultsAlone) {
  using T = TypeParam;
  // The first function begins and ends with 1, the second begins with 1 and ends with 2, so only
  // the second breaks periodicity.
  Task<T> task({0, 1, 2}, 3, 0, {1, 5, 1, 1, 5, 2}, 2);
  std::vector<T> c(8, -1);
  EXPECT_EQ(linear(nullptr, c.data()), DfNoTask);
  EXPECT_EQ(linear(task, c.data()), DfNoCoefficients);
  // Coefficients are still missing here, so the method must be checked before them.
  EXPECT_EQ(linear(task, c.data(), 1), DfBadMethod);
  test::edit_spline(task, 2, 0, DfBcPeriodic, (T*)nullptr, 0, (T*)nullptr, c.data(), 0);
  EXPECT_EQ(linear(task, c.data()), DfNotPeriodic);
  // Even the first function, which is periodic, has not been written: all functions are checked
  // before any result is stored.
  EXPECT_EQ(c, std::vector<T>(8, -1));
  // Now the second function ends where it begins. Changing the value is enough, and the task needs
  // no further edit.
  task.y()[5] = 1;
  EXPECT_EQ(linear(task, c.data()), DfOk);
  EXPECT_EQ(c, (std::vector<T>{1, 4, 5, -4, 1, 4, 5, -4}));
}

// Rows keep the distance that they were laid out with. What was asked for since may need longer ones.
TYPED_TEST(Construct, WritesNothingIntoRowsThatAreTooShort) {
  using T = TypeParam;
  // Two intervals at order 2 need 4 coefficients in a row. Laying out for order 1 leaves 2, which
  // is too few, and for order 4 leaves 8, which is enough. Four points need 6 coefficients, but
  // also 4 values where function rows are 3 apart, and that is reported first. Stored by columns
  // the values suffice, so the coefficients are what is missing.
  const struct {
    int order;  // when the rows were laid out, for 3 points
    std::vector<std::pair<int64_t, int64_t>> edits;
    int status;
  } cases[] = {
      {2, {}, DfOk},
      {3, {}, DfBadSplineOrder},
      {4, {}, DfBadSplineOrder},
      {0, {}, DfNoCoefficients},
      {1, {{DfFieldSplineOrder, 2}}, DfNoCoefficients},
      {4, {{DfFieldSplineOrder, 2}}, DfOk},
      {2, {{DfFieldPointCount, 4}}, DfNoFunctions},
      {2, {{DfFieldPointCount, 4}, {DfFieldFunctionStorage, DfStorageColumns}}, DfNoCoefficients},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.order << " expects " << c.status);
    const Task<T> task({0, 1, 2, 3}, 3, 0, {1, 2, 3, 4, 5, 6, 7, 8}, 2);
    std::vector<T> room(17, -1);
    test::edit_spline(task, c.order, 0, 0, (T*)nullptr, 0, (T*)nullptr, room.data(), 0);
    for (const auto& [field, value] : c.edits) qor_df_kernel_iEditVal(task, field, value);
    EXPECT_EQ(linear(task, room.data()), c.status);
    // Success writes 2 functions of 2 pieces with 2 coefficients, 8 of the 17 elements, none of
    // them -1. A refusal must leave all 17.
    EXPECT_EQ(std::count(room.begin(), room.end(), T(-1)), c.status == DfOk ? 9 : 17);
  }
  // Rows of the caller's own may lie anywhere.
  const Task<T> task({0, 1, 2, 3}, 4, 0, {1, 2, 3, 4, 5, 6, 7, 8}, 2);
  std::vector<T> room(13, -1);
  // Order 1 lays the rows 3 apart, while order 2 needs 6 for three intervals. Placing the second
  // row by itself at offset 6 makes room again, and element 12 stays as the guard.
  test::edit_spline(task, 1, 0, 0, (T*)nullptr, 0, (T*)nullptr, room.data(), 0);
  qor_df_kernel_iEditVal(task, DfFieldSplineOrder, 2);
  test::edit_row(task, DfFieldCoefficients, 1, room.data() + 6);
  EXPECT_EQ(linear(task, room.data()), DfOk);
  EXPECT_EQ(room, (std::vector<T>{1, 1, 2, 1, 3, 1, 5, 1, 6, 1, 7, 1, -1}));
}

// One function over x = 0, 1, 3, or a uniform partition given by its ends.
TYPED_TEST(Construct, DefaultCubicMeetsEveryEndCondition) {
  using T = TypeParam;
  // The tolerance below is relative, so an expected 0 allows no error at all. In the last case
  // single precision leaves a tiny remainder there, which has to be listed as it is.
  const bool wide = sizeof(T) == 8;
  // The inner values are second derivatives at the inner points, and ends are the values for the
  // end conditions. In the first case the piece 1, 11/12, 0, 1/12 reaches 1 + 11/12 + 1/12 = 2 at
  // x = 1, with the second derivative 6 / 12 = 0.5 that was given; the next piece starts with 2 *
  // 0.25 = 0.5 as well.
  const struct {
    int type;
    std::vector<T> x, y, inner, ends;
    std::vector<double> pieces;
  } cases[] = {
      {DfBcFreeEnd, {0, 1, 3}, {1, 2, 0}, {0.5}, {}, {1, 11. / 12, 0, 1. / 12, 2, -4. / 3, 0.25, -1. / 24}},
      {DfBcNotAKnot,
       {0, 1, 3, 4},
       {1, 2, 0, 1},
       {0.5, -1},
       {},
       {1, .5, .625, -.125, 2, -1, .25, -.125, 0, 1.625, -.5, -.125}},
      {DfBcNotAKnot, {0, 1, 3}, {1, 2, 0}, {0.5}, {}, {1, .75, .25, 0, 2, -1.5, .25, 0}},
      {DfBcLeftFirst | DfBcRightFirst, {0, 2, 3}, {0, 4, 3}, {-2}, {3, 0}, {0, 3, -.25, -.125, 4, -1, -1, 1}},
      {DfBcLeftFirst | DfBcRightSecond, {0, 1, 2}, {0, 1, 0}, {-2}, {1, 0}, {0, 1, .5, -.5, 1, -1. / 3, -1, 1. / 3}},
      {DfBcLeftSecond | DfBcRightFirst, {0, 1, 2}, {0, 1, 0}, {-2}, {0, -1}, {0, 4. / 3, 0, -1. / 3, 1, -.5, -1, .5}},
      {DfBcLeftSecond | DfBcRightSecond, {0, 1, 3}, {1, 2, 0}, {-1}, {2, 4}, {1, .5, 1, -.5, 2, -5. / 3, -.5, 5. / 12}},
      {DfBcLeftSecond | DfBcRightSecond, {0, 4}, {1, 3, -1}, {-1}, {2, 4}, {1, 0, 1, -.25, 3, -8. / 3, -.5, 5. / 12}},
      {DfBcPeriodic, {0, 1, 3}, {1, 2, 1}, {-1}, {2}, {1, .5, 1, -.5, 2, -.5, -.5, .25}},
      {DfBcPeriodic, {0, 4}, {1, 3, 1}, {-1}, {2}, {1, wide ? 0 : -0x1p-25, 1, -.25, 3, -1, -.5, .25}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.type);
    const int nx = int(c.y.size());
    // The function stands beside a second one, first by rows and then by columns.
    for (const int64_t storage : {0x10, 0x20}) {
      std::vector<T> y(2 * nx);
      // The tested function is the second of two and the first is all zeros, so a mistake in the
      // stride or the row shows up in the values.
      for (int i = 0; i < nx; ++i) (storage == 0x20 ? y[2 * i + 1] : y[nx + i]) = c.y[i];
      // Fewer points than values means that x holds only the ends of a uniform partition.
      const Task<T> task(c.x, nx, c.x.size() == c.y.size() ? 0 : 4, y, 2, storage);
      std::vector<T> pieces(8 * (nx - 1) + 1, -7);
      ASSERT_EQ(test::edit_spline(task, 4, 0, c.type, c.ends.data(), 1, c.inner.data(), pieces.data(), 0), DfOk);
      ASSERT_EQ(default_cubic(task, pieces.data()), DfOk);
      for (size_t k = 0; k < c.pieces.size(); ++k) {
        const T expected = T(c.pieces[k]);
        // The second function's pieces start after the 4 * (nx - 1) coefficients of the first.
        EXPECT_NEAR(pieces[4 * (nx - 1) + k], expected, std::abs(expected) * std::numeric_limits<T>::epsilon()) << k;
      }
      EXPECT_EQ(pieces.back(), -7);
    }
  }
}

TYPED_TEST(Construct, DefaultCubicRefuses) {
  using T = TypeParam;
  T bc[2] = {}, ic[1] = {};
  // The middle function, 1, 2, 3, is the only one that isn't periodic.
  Task<T> task({0, 1, 2}, 3, 0, {1, 2, 1, 1, 2, 3, 1, 2, 1}, 3);
  std::vector<T> c(24, -1);
  const auto construct = [&](int64_t bc_type, const T* ends, const T* inner, int64_t type = 0) {
    test::edit_spline(task, 4, type, 0, ends, inner != nullptr, inner, c.data(), 0);
    qor_df_kernel_iEditVal(task, DfFieldBoundaryType, bc_type);
    return default_cubic(task, c.data());
  };
  for (const int type : {0, 3, 65, int(DfBcMiddle)}) EXPECT_EQ(construct(type, bc, ic), DfBadBoundaryType);
  for (const int type : test::derivatives_at_ends)
    EXPECT_EQ(construct(type, nullptr, ic, DfTypeCubic), DfNoBoundaryConditions);
  EXPECT_EQ(construct(DfBcPeriodic, nullptr, ic, DfTypeCubic), DfNoBoundaryConditions);
  EXPECT_EQ(construct(1, nullptr, nullptr), DfNoInternalConditions);
  EXPECT_EQ(default_cubic(nullptr, c.data()), DfNoTask);
  EXPECT_EQ(c, std::vector<T>(24, -1));
  // The first function is finished before the second is found to have different ends.
  EXPECT_EQ(construct(DfBcPeriodic, bc, ic), DfNotPeriodic);
  // With second derivatives of 0 the first piece is the straight line from 1 to 2, so its slope is
  // 1. The third function would begin at 2 * 8 = 16 and is never reached.
  EXPECT_EQ(c[1], 1);
  EXPECT_EQ(c[16], -1);
  // Two points have no inner point, and this construction refuses them.
  qor_df_kernel_iEditVal(task, DfFieldPointCount, 2);
  EXPECT_EQ(default_cubic(task, c.data()), DfBadPointCount);
}

}  // namespace
