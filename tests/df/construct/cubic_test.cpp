// Splines built from slopes and quadratic splines: pieces meet as smoothly as promised, and the ends are as asked for.
#include <cmath>
#include <random>

#include "support/data_fitting.hpp"
#include "support/threader.hpp"

namespace {

using test::Task;

// Failure messages print a kind as its number, counted from 0 in this order.
enum Kind { Natural, Akima, Bessel, Hyman, Hermite, Quadratic };

// One overload for each precision. The unnamed pointer only selects between them and is never
// read, so callers pass whatever pointer to T they have at hand. Quadratic is the default branch,
// which also gives every path a return value.
#define QOR_PRECISION(T, t)                                                                          \
  int construct(Kind kind, DfTask* task, const T*, const ThreaderTable* threading = &test::serial) { \
    switch (kind) {                                                                                  \
      case Natural:                                                                                  \
        return qor_df_kernel_##t##DFNaturalCubicSpline1D(task, 0, 0, threading);                     \
      case Akima:                                                                                    \
        return qor_df_kernel_##t##DFAkimaCubicSpline1D(task, 0, 0, threading);                       \
      case Bessel:                                                                                   \
        return qor_df_kernel_##t##DFBesselCubicSpline1D(task, 0, 0, threading);                      \
      case Hyman:                                                                                    \
        return qor_df_kernel_##t##DFHymanCubicSpline1D(task, 0, 0, threading);                       \
      case Hermite:                                                                                  \
        return qor_df_kernel_##t##DFHermiteCubicSpline1D(task, 0, 0, threading);                     \
      default:                                                                                       \
        return qor_df_kernel_##t##DFQuadraticSpline1D(task, 0, 0, threading);                        \
    }                                                                                                \
  }
QOR_PRECISION(double, d)
QOR_PRECISION(float, s)

template <class T>
class Cubic : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Cubic, Precisions);

// Derivative k of a piece at the distance t from its beginning.
template <class T>
double derivative(const T* c, int k, double t) {
  // The distance and the literals are double, so float coefficients are widened first and the
  // check adds no single-precision rounding of its own. For 1 + 2t^2 + 3t^3 at t = 2 the first
  // derivative is (9 * 2 + 4) * 2 + 0 = 44.
  if (k == 0) return ((c[3] * t + c[2]) * t + c[1]) * t + c[0];
  if (k == 1) return (3. * c[3] * t + 2. * c[2]) * t + c[1];
  return k == 2 ? 6. * c[3] * t + 2. * c[2] : 6. * c[3];
}

struct Sizes {
  int nx, ny;
  bool equal;  // distances, or 1, 2 and 1/2 in turns
};

// Runs each kind with each end condition and size, first comparing the variants of storage,
// partition and threading with one another, and then checking the mathematical properties on one
// of the results. The properties need no table of expected coefficients, so random data will do.
TYPED_TEST(Cubic, PiecesMeetAndEndsAreAsAskedFor) {
  using T = TypeParam;
  // A fixed seed, so a failure comes back with the same data.
  std::mt19937 random(8);
  const T bc[] = {T(0.75), T(-1.5)};
  for (const Kind kind : {Natural, Akima, Bessel, Hyman, Hermite}) {
    std::vector<int> types = {DfBcNotAKnot, DfBcFreeEnd, DfBcPeriodic};
    types.insert(types.end(), std::begin(test::derivatives_at_ends), std::end(test::derivatives_at_ends));
    for (const int type : types) {
      for (const Sizes size : {Sizes{2, 1, true},
                               {3, 1, true},
                               {3, 2, false},
                               {4, 3, true},
                               {5, 2, true},
                               {6, 1, false},
                               {40, 1, true},
                               {700, 11, true}}) {
        // The fewest points that each kind accepts. Natural needs 2, but 3 with not-a-knot ends,
        // since the comparison adds 1. Smaller sizes are skipped here; their refusal is tested
        // further down.
        const int least = kind == Akima ? 5 : kind == Bessel || kind == Hyman ? 4 : kind == Hermite ? 3 : 2;
        if (size.nx < least + (kind == Natural && type == DfBcNotAKnot)) continue;
        const auto [nx, ny, equal] = size;
        std::vector<T> x(nx), rows(nx * ny), columns(nx * ny), ic(nx);
        for (int i = 0; i < nx; ++i) {
          // Unequal distances run 1, 2, 1/2 and start over, which gives x = 0, 1, 3, 3.5, 4.5,
          // 6.5. All of these are exact in both precisions.
          x[i] = i == 0 ? T(0) : x[i - 1] + (equal || i % 3 == 1 ? T(1) : i % 3 == 2 ? T(2) : T(0.5));
          ic[i] = T(int(random() % 9) - 4);
          // Quarters from -4 to 4. The remainder is made an int before 16 is taken away, because
          // the generator's numbers are unsigned and would wrap round below 0.
          for (int j = 0; j < ny; ++j) rows[j * nx + i] = T(int(random() % 33) - 16) / 4;
        }
        // Periodic ends demand equal first and last values. This has to be done before columns is
        // filled from rows, or the two layouts would hold different functions.
        for (int j = 0; type == DfBcPeriodic && j < ny; ++j) rows[j * nx + nx - 1] = rows[j * nx];
        // Transposes: i % nx is the point and i / nx the function. With nx = 4 and ny = 3, element
        // 6 is point 2 of function 1 and goes to 2 * 3 + 1 = 7.
        for (int i = 0; i < nx * ny; ++i) columns[i % nx * ny + i / nx] = rows[i];

        std::vector<T> first_result;
        // Variants 0 to 2 use the stored partition and 3 to 5 the uniform one; within each three
        // the second has columns and the third has threads. Variant 0 sets the result that 1 and 2
        // must equal exactly. Variant 3 may differ from it by rounding and then takes its place
        // for 4 and 5.
        for (const int variant : {0, 1, 2, 3, 4, 5}) {  // stored or uniform; rows or columns; on threads
          const bool uniform = variant >= 3;
          // A partition with unequal distances can't be given by its ends, and all remaining
          // variants are uniform.
          if (uniform && !equal) break;
          SCOPED_TRACE(testing::Message()
                       << "kind " << kind << " type " << type << " nx " << nx << " variant " << variant);
          // Equal distances are 1, so the last point is nx - 1.
          const Task<T> task(uniform ? std::vector<T>{0, T(nx - 1)} : x, nx, uniform ? 4 : 0,
                             variant % 3 == 1 ? columns : rows, ny, variant % 3 == 1 ? 0x20 : 0x10);
          std::vector<T> c(4 * (nx - 1) * ny + 1, -77);
          ASSERT_EQ(test::edit_spline(task, 4, 0, type, bc, 1, ic.data(), c.data(), 0), DfOk);
          ASSERT_EQ(construct(kind, task, bc, variant % 3 == 2 ? &test::threaded : &test::serial), DfOk);
          // The element behind the last coefficient must keep its filling.
          ASSERT_EQ(c.back(), -77);
          // Storage and threads change no bit; a uniform partition some last ones.
          if (variant % 3 == 0) {
            if (uniform) {
              for (std::size_t k = 0; k < c.size(); ++k) {
                ASSERT_NEAR(c[k], first_result[k], 1e3 * std::numeric_limits<T>::epsilon());
              }
            }
            first_result = c;
          } else {
            ASSERT_EQ(c, first_result);
          }
        }

        // The arguments are evaluated even where the check doesn't apply, so calls below must
        // guard any index that could leave the array.
        const auto expect = [&](bool applies, double value, double expected) {
          if (applies) {
            EXPECT_NEAR(value, expected, 2000 * std::numeric_limits<T>::epsilon());
          }
        };
        for (int j = 0; j < ny; ++j) {
          const T* c = &first_result[4 * (nx - 1) * j];
          SCOPED_TRACE(testing::Message() << "kind " << kind << " type " << type << " nx " << nx << " function " << j);
          for (int i = 0; i < nx - 1; ++i, c += 4) {
            const bool inner = i < nx - 2;
            const double h = x[i + 1] - x[i];
            expect(true, c[0], rows[j * nx + i]);
            expect(true, derivative(c, 0, h), rows[j * nx + i + 1]);
            // c[5] is the slope at which the next piece starts. The last piece of the last
            // function has no successor, and reading it would go beyond the array.
            expect(inner, derivative(c, 1, h), inner ? c[5] : 0);
            // Only the natural kind is asked for a continuous second derivative; the others
            // promise no more than a continuous slope. 2 * c[6] is the second derivative at the
            // start of the next piece.
            expect(inner && kind == Natural && !(nx == 3 && type == DfBcNotAKnot), derivative(c, 2, h),
                   inner ? 2 * c[6] : 0);
            // Piece i starts at inner point i, whose prescribed slope is entry i - 1. The maximum
            // only keeps the index valid for i = 0, where the check is off.
            expect(kind == Hermite && i > 0, c[1], ic[std::max(i - 1, 0)]);
          }
          // The loop has moved c just past this function's last piece, so c - 4 is that piece.
          const T *left = &first_result[4 * (nx - 1) * j], *right = c - 4;
          const double h = x[nx - 1] - x[nx - 2];
          expect(type & DfBcLeftFirst, left[1], bc[0]);
          expect(type & DfBcLeftSecond, derivative(left, 2, 0), bc[0]);
          expect(type & DfBcRightFirst, derivative(right, 1, h), bc[1]);
          expect(type & DfBcRightSecond, derivative(right, 2, h), bc[1]);
          expect(type == DfBcFreeEnd, derivative(left, 2, 0), 0);
          expect(type == DfBcFreeEnd, derivative(right, 2, h), 0);
          expect(type == DfBcPeriodic, left[1], derivative(right, 1, h));
          expect(type == DfBcPeriodic && kind == Natural, 2 * left[2], derivative(right, 2, h));
          // Not-a-knot means that the first two pieces are one cubic, and so are the last two, so
          // their third coefficients agree. right[-1] is the one of the piece before the last.
          // Three points follow another rule, which has a test of its own.
          if (type == DfBcNotAKnot && kind == Natural && nx > 3) {
            expect(true, left[3], left[7]);
            expect(true, right[3], right[-1]);
          }
        }
      }
    }
  }
}

// Slopes that follow from the rule of each kind, on points at unequal distances.
TYPED_TEST(Cubic, EstimatesSlopesByTheRuleOfItsKind) {
  using T = TypeParam;
  // The distances are 1, 2, 1, 2, 1, 1, so a rule that ignored them would give other slopes.
  const std::vector<T> x = {0, 1, 3, 4, 6, 7, 8};
  const auto slopes = [&](Kind kind, std::vector<T> y, int type = DfBcFreeEnd) {
    const Task<T> task(x, 7, 0, y, 1);
    std::vector<T> c(24), inner;
    test::edit_spline(task, 4, 0, type, (T*)nullptr, 0, (T*)nullptr, c.data(), 0);
    EXPECT_EQ(construct(kind, task, c.data()), DfOk);
    // A piece's second coefficient is the slope at its starting point. With end conditions only
    // the inner points count, which gives five slopes; with DfBcNone the left end is included as a
    // sixth.
    for (int i = type ? 1 : 0; i < 6; ++i) inner.push_back(c[4 * i + 1]);
    return inner;
  };
  std::vector<T> parabola, bent = {0, 2, 6, 8, 4, 2, 0};
  for (const T a : x) parabola.push_back(a * a);
  // A parabola through three neighbours is exact on x^2, so the slopes are 2x at 1, 3, 4, 6 and 7.
  EXPECT_EQ(slopes(Bessel, parabola), (std::vector<T>{2, 6, 8, 12, 14}));
  // The secants are 1, 0, 1, 10, 1, -1. Next to a flat interval, or where the sign changes, the
  // slope is 0. Elsewhere it is held to three times the smaller secant, so 1 beside 10 gives 3.
  EXPECT_EQ(slopes(Hyman, {0, 1, 1, 2, 22, 23, 22}), (std::vector<T>{0, 0, 3, 3, 0}));
  // Two straight pieces: the slopes of each, and their mean where they meet. Without conditions the ends go on.
  EXPECT_EQ(slopes(Akima, bent), (std::vector<T>{2, 2, 0, -2, -2}));
  EXPECT_EQ(slopes(Akima, bent, DfBcNone), (std::vector<T>{2, 2, 2, 0, -2, -2}));
  // A cubic is found again by every kind of end that knows it.
  std::vector<T> cubic;
  // The slope of x^3 / 8 is 3x^2 / 8, and found[i] belongs to x[i + 1].
  for (const T a : x) cubic.push_back(a * a * a / 8);
  const std::vector<T> found = slopes(Natural, cubic, DfBcNotAKnot);
  for (int i = 0; i < 5; ++i)
    EXPECT_NEAR(found[i], 3 * x[i + 1] * x[i + 1] / 8, 100 * std::numeric_limits<T>::epsilon());
}

// A wave whose slopes are known, long enough to need more than one block of memory.
TYPED_TEST(Cubic, LongOnesKeepTheirSlopes) {
  using T = TypeParam;
  // A million intervals are 250000 whole waves, so the last value equals the first, as periodic
  // ends require.
  constexpr int nx = 1'000'001;
  // On unit steps the slopes m of a natural spline satisfy m[i-1] + 4 m[i] + m[i+1] = 3 (y[i+1] -
  // y[i-1]). Where the wave rises through 0 this reads 0 + 4 * 1.5 + 0 = 3 * (1 + 1), and at the
  // peak 1.5 + 0 - 1.5 = 0.
  const T wave[] = {0, 1, 0, -1}, slopes[] = {1.5, 0, -1.5, 0};
  std::vector<T> x(nx), y(nx), c(4 * (nx - 1));
  for (int i = 0; i < nx; ++i) x[i] = T(i), y[i] = wave[i % 4];
  const Task<T> task(x, nx, 0, y, 1);
  test::edit_spline(task, 4, DfTypeCubic, DfBcPeriodic, (T*)nullptr, 0, (T*)nullptr, c.data(), 0);
  ASSERT_EQ(construct(Natural, task, c.data()), DfOk);
  int wrong = 0;
  // The comparison is negated so that a result that is no number counts as wrong too.
  for (int i = 0; i < nx - 1; ++i) wrong += !(std::abs(c[4 * i + 1] - slopes[i % 4]) < 1e-6);
  EXPECT_EQ(wrong, 0);
}

TYPED_TEST(Cubic, ThreePointsMakeOneCubicThatIsFlatInTheMiddle) {
  using T = TypeParam;
  for (const bool uniform : {false, true}) {
    const Task<T> task(uniform ? std::vector<T>{0, 2} : std::vector<T>{0, 1, 2}, 3, uniform ? 4 : 0, {0, 1, 4}, 1);
    std::vector<T> c(8);
    test::edit_spline(task, 4, 0, DfBcNotAKnot, (T*)nullptr, 0, (T*)nullptr, c.data(), 0);
    EXPECT_EQ(construct(Natural, task, c.data()), DfOk);
    // The slope of 0 at x = 1 picks one of the many cubics through three points. The first piece
    // ends at 0 + 4 - 5 + 2 = 1 with slope 4 - 10 + 6 = 0, and the second has the same third
    // coefficient, 2.
    EXPECT_EQ(c, (std::vector<T>{0, 4, -5, 2, 1, 0, 1, 2}));
  }
}

// The slopes of x^2, whose values are exact.
TYPED_TEST(Cubic, FourPointsMakeOneCubicAlsoWhereTwoNearlyMeet) {
  using T = TypeParam;
  // Small, yet coarse enough for exact squares: in double (1 + near)^2 is 1 + 6 * 2^-26 + 9 *
  // 2^-52, whose last term still fits. A rounded value would be divided by the tiny distance, and
  // the error in the slope would be far beyond the tolerance.
  constexpr T near = std::is_same_v<T, double> ? T(0x3p-26) : T(0x3p-11);
  for (const std::vector<T>& x :
       {std::vector<T>{0, 1, 1 + near, 2}, {-2, -1 - near, -1, 5}, {0, near, 1, 2}, {0, 1, 2, 2 + 2 * near}}) {
    std::vector<T> y, c(12);
    for (const T a : x) y.push_back(a * a);
    const Task<T> task(x, 4, 0, y, 1);
    test::edit_spline(task, 4, 0, DfBcNotAKnot, (T*)nullptr, 0, (T*)nullptr, c.data(), 0);
    EXPECT_EQ(construct(Natural, task, c.data()), DfOk);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(c[4 * i + 1], 2 * x[i], 50 * std::numeric_limits<T>::epsilon()) << x[1];
  }
}

// The values are exact, but five times as large they wouldn't be.
TYPED_TEST(Cubic, LargeValuesOnEqualStepsCostNoSlope) {
  using T = TypeParam;
  // This is 2^51 in double, where neighbouring numbers are 1/2 apart, so adding small whole
  // numbers is exact. Five times as much lies above 2^53, where they are 2 apart. Values must
  // therefore be subtracted before they are multiplied.
  const T large = 1 / std::numeric_limits<T>::epsilon() / 2;
  std::vector<T> y(8), c(28);
  for (int i = 0; i < 8; ++i) y[i] = large + T(i * (i + 1) / 2);
  const Task<T> task({0, 7}, 8, 4, y, 1);
  test::edit_spline(task, 4, 0, DfBcNotAKnot, (T*)nullptr, 0, (T*)nullptr, c.data(), 0);
  EXPECT_EQ(construct(Natural, task, c.data()), DfOk);
  // The values are large + i(i + 1) / 2, a parabola with slope i + 1/2 at point i, which a cubic
  // with not-a-knot ends reproduces.
  for (int i = 0; i < 7; ++i) EXPECT_NEAR(c[4 * i + 1], i + 0.5, 50 * std::numeric_limits<T>::epsilon()) << i;
}

TYPED_TEST(Cubic, QuadraticsMeetAtPointsOrKnots) {
  using T = TypeParam;
  const double near = 100 * std::numeric_limits<T>::epsilon();
  const T bc[] = {1, T(-0.5)};
  constexpr int step = 3;
  for (const int nx : {2, 3, 8}) {
    for (const bool uniform : {false, true}) {
      std::vector<T> x(nx), y(2 * nx);
      // The unequal points are 0, 1, 2.5, 4.5 and so on, with distances that grow by 1/2.
      for (int i = 0; i < nx; ++i) x[i] = uniform ? T(step * i) : T(i * (i + 3)) / 4;
      for (int i = 0; i < 2 * nx; ++i) y[i] = T(i * i % 5);
      // Two ways to give knots: even holds just the first and the last of nx - 1 equally spaced
      // ones, while whole lists nx + 1, both ends of the partition included.
      std::vector<T> even = {T(0.5), T(step * (nx - 1) - 0.5)}, whole = x;
      // Each inner knot lies a quarter into its interval. For x = 0, 1, 2.5 the list becomes 0,
      // 0.25, 1.375, 2.5. The positions are taken from x because whole is being overwritten.
      for (int k = 1; k < nx; ++k) whole[k] = x[k - 1] + (x[k] - x[k - 1]) / 4;
      whole.push_back(x.back());
      const auto stored = uniform ? std::vector<T>{0, x.back()} : x;

      // On the intervals.
      const Task<T> task(stored, nx, uniform ? 4 : 0, y, 2);
      // Knots make nx pieces for each function, one more than intervals do, so this is enough for
      // both.
      std::vector<T> c(6 * nx);
      // With DfBcMiddle the first condition is the value in the middle of the first interval.
      test::edit_spline(task, 3, 0, DfBcMiddle, bc, 0, (T*)nullptr, c.data(), 0);
      ASSERT_EQ(construct(Quadratic, task, bc), DfOk);
      for (int j = 0; j < 2; ++j) {
        for (int i = 0; i < nx - 1; ++i) {
          const T *p = &c[3 * (j * (nx - 1) + i)], h = x[i + 1] - x[i];
          EXPECT_EQ(p[0], y[j * nx + i]);
          EXPECT_NEAR((p[2] * h + p[1]) * h + p[0], y[j * nx + i + 1], near * h);
          EXPECT_NEAR((p[2] * h / 2 + p[1]) * h / 2 + p[0], i ? (p[2] * h / 2 + p[1]) * h / 2 + p[0] : bc[0], near);
          EXPECT_NEAR(2 * p[2] * h + p[1], i < nx - 2 ? p[4] : 2 * p[2] * h + p[1], near * 10);
        }
      }

      // Between knots: in the middle, listed, or equally spaced.
      for (const int type : test::derivatives_at_ends) {
        for (const int layout : {0, 1, 2}) {
          // Equal spacing needs a uniform partition here, and two points have only one knot
          // between them, for which the spacing below would divide by nx - 2 = 0.
          if (layout == 2 && (!uniform || nx == 2)) continue;
          SCOPED_TRACE(testing::Message() << nx << " uniform " << uniform << " type " << type << " layout " << layout);
          T* ic = layout == 0 ? nullptr : layout == 1 ? whole.data() : even.data();
          test::edit_spline(task, 3, 1, type, bc, ic ? (layout == 2 ? DfIcEvenKnots : DfIcKnots) : DfIcNone, ic,
                            c.data(), 0);
          // Asks for knots without giving any, which puts them in the middle of the intervals.
          if (!ic) qor_df_kernel_iEditVal(task, DfFieldInternalType, DfIcKnots);
          ASSERT_EQ(construct(Quadratic, task, bc), DfOk);
          for (int j = 0; j < 2; ++j) {
            const T* p = &c[3 * nx * j];
            for (int i = 0; i < nx; ++i, p += 3) {
              EXPECT_EQ(p[0], y[j * nx + i]);
              // Piece i belongs to point i and runs from the knot before it to the knot after it.
              // The last one has no knot after it. Leaving here skips the increment, so p still
              // points to the last piece for the end conditions below.
              if (i == nx - 1) break;
              const double h = x[i + 1] - x[i];
              // The distance of the knot from point i. For 8 points the even knots are 20 / 6
              // apart, so the one after point 1 lies at 0.5 + 3.33 - 3 = 0.83.
              const double knot = layout == 0   ? h / 2
                                  : layout == 1 ? h / 4
                                                : 0.5 + i * (step * (nx - 1) - 1.) / (nx - 2) - step * i;
              // Negative: the next piece is written around its own point, which lies beyond the
              // knot.
              const double after = knot - h;
              EXPECT_NEAR((p[2] * knot + p[1]) * knot + p[0], (p[5] * after + p[4]) * after + p[3], near * 10);
              EXPECT_NEAR(2 * p[2] * knot + p[1], 2 * p[5] * after + p[4], near * 10);
            }
            const T* left = &c[3 * nx * j];
            // The outer pieces are centred on the first and the last point, so the end derivatives
            // can be read straight from their coefficients.
            EXPECT_NEAR(type & DfBcLeftFirst ? left[1] : 2 * left[2], bc[0], near * 10);
            EXPECT_NEAR(type & DfBcRightFirst ? p[1] : 2 * p[2], bc[1], near * 10);
          }
        }
      }
    }
  }
}

TYPED_TEST(Cubic, RefusesWithoutTouchingResults) {
  using T = TypeParam;
  const T bc[] = {0, 0};
  // All cases share c, and it is compared only once at the end, so a refusal that wrote anything
  // shows there.
  std::vector<T> ic = {0, 1, 2, 3, 4, 5, 6}, c(64, -1);
  const struct {
    Kind kind;
    int nx, type, bc_type;
    bool with_bc;
    int ic_type, status;
  } cases[] = {
      {Natural, 2, 0, DfBcNotAKnot, true, 0, DfBadPointCount},
      {Natural, 6, 0, DfBcNone, true, 0, DfBadBoundaryType},
      {Natural, 6, 0, DfBcPeriodic | DfBcNotAKnot, true, 0, DfBadBoundaryType},
      {Natural, 6, 0, DfBcPeriodic, false, 0, DfNoBoundaryConditions},
      {Natural, 6, DfTypeCubic, DfBcPeriodic, false, 0, DfNotPeriodic},
      {Akima, 4, 0, DfBcNotAKnot, true, 0, DfBadPointCount},
      {Akima, 6, 0, DfBcNotAKnot | DfBcFreeEnd, true, 0, DfBadBoundaryType},
      {Akima, 6, DfTypeCubic, DfBcPeriodic, false, 0, DfNotPeriodic},
      {Bessel, 3, 0, DfBcNotAKnot, true, 0, DfBadPointCount},
      {Bessel, 6, 0, DfBcNone, true, 0, DfBadBoundaryType},
      {Hyman, 6, 0, DfBcPeriodic, true, 0, DfNotPeriodic},
      {Hermite, 2, 0, DfBcNotAKnot, true, DfIcValues, DfBadPointCount},
      {Hermite, 6, DfTypeCubic, DfBcPeriodic, false, DfIcValues, DfNoBoundaryConditions},
      {Hermite, 6, 0, DfBcNotAKnot, true, 0, DfNoInternalConditions},
      {Quadratic, 6, 2, DfBcMiddle, true, 0, DfBadMethod},
      {Quadratic, 6, 0, DfBcLeftFirst | DfBcRightFirst, true, 0, DfBadBoundaryType},
      {Quadratic, 6, 0, DfBcMiddle, false, 0, DfNoBoundaryConditions},
      {Quadratic, 6, DfTypeKnots, DfBcNone, true, DfIcValues, DfBadInternalType},
      {Quadratic, 6, DfTypeKnots, DfBcPeriodic, true, DfIcKnots, DfBadBoundaryType},
      {Quadratic, 6, DfTypeKnots, DfBcLeftFirst | DfBcRightFirst, true, DfIcKnots, DfNoInternalConditions},
      {Quadratic, 6, DfTypeKnots, DfBcLeftFirst | DfBcRightFirst, true, DfIcEvenKnots, DfNoInternalConditions},
  };
  // The values rise from 1 to 6, so none of these functions is periodic. Missing conditions depend
  // on the spline's type as well: a natural periodic spline without them is refused for that under
  // type 0, but under DfTypeCubic it gets as far as the check of the values.
  for (const auto& k : cases) {
    SCOPED_TRACE(testing::Message() << k.kind << " expects " << k.status);
    const Task<T> task({0, 1, 2, 3, 4, 5}, k.nx, 0, {1, 2, 3, 4, 5, 6}, 1);
    test::edit_spline(task, k.kind == Quadratic ? 3 : 4, k.type, 0, k.with_bc ? bc : nullptr, k.ic_type,
                      k.ic_type ? ic.data() : nullptr, c.data(), 0);
    qor_df_kernel_iEditVal(task, DfFieldBoundaryType, k.bc_type);
    EXPECT_EQ(construct(k.kind, task, bc), k.status);
  }
  // Knots that are no numbers, or beyond their intervals: the first, the last, and an end that isn't the partition's.
  const Task<T> task({0, 1, 2}, 3, 0, {1, 2, 3}, 1);
  // Three points take four knots: the ends of the partition and one strictly inside each interval,
  // as in 0, 0.5, 1.5, 2. Every list breaks this in one place. NAN makes all ordered comparisons
  // false, so a test for being outside would let it pass.
  for (std::vector<T> knots : {std::vector<T>{0, NAN, T(1.5), 2},
                               {0, 0, T(1.5), 2},
                               {0, T(0.5), 2, 2},
                               {T(0.25), T(0.5), T(1.5), 2},
                               {0, T(0.5), T(1.5), T(1.75)}}) {
    test::edit_spline(task, 3, DfTypeKnots, DfBcLeftFirst | DfBcRightFirst, bc, DfIcKnots, knots.data(), c.data(), 0);
    EXPECT_EQ(construct(Quadratic, task, bc), DfNoInternalConditions) << knots[1];
  }
  // Has to come before the last case, which gets as far as solving and makes no promise about the
  // results.
  EXPECT_EQ(c, std::vector<T>(64, -1));
  // Points that coincide leave a natural spline without a solution.
  const Task<T> same({1, 1, 1, 1}, 4, 0, {1, 2, 3, 4}, 1);
  test::edit_spline(same, 4, 0, DfBcNotAKnot, bc, 0, (T*)nullptr, c.data(), 0);
  // All distances are 0. This is not found among the arguments but reported as a failure of the
  // solver.
  EXPECT_EQ(construct(Natural, same, bc), DfSolverFailed);
}

}  // namespace
