// Integrals against Gauss's rule, and against values worked out by hand where the last bits are promised.
#include <cmath>
#include <random>

#include "support/data_fitting.hpp"
#include "support/missing_memory.hpp"
#include "support/threader.hpp"

namespace {

using test::Spline;
using test::Task;

// The left, right and inside callbacks share this signature: a count, the cells and places where
// the ranges start and end, the results, the caller's parameters and a reserved pointer.
template <class T>
using Callback = int32_t (*)(const int64_t*, const int64_t*, const T*, const int64_t*, const T*, T*, void*, void*);

template <class T>
using Search = std::conditional_t<sizeof(T) == 8, dDfSearchCallback, sDfSearchCallback>;

// Holds the arguments of one integration, with defaults for a plain serial call, so that a test
// names only what it changes. The object can be run again after changing a field; r then holds the
// results of the last run alone.
template <class T>
struct Call {
  std::vector<T> left, right;
  int64_t left_hint = 0, right_hint = 0;
  const T *left_data = nullptr, *right_data = nullptr;
  int64_t layout = DfResultsByFunction;
  Callback<T> left_cb = nullptr, right_cb = nullptr, inside_cb = nullptr;
  void* parameters = nullptr;
  Search<T> search_cb = nullptr;
  const ThreaderTable* threading = &test::serial;
  // A negative count stands for the size of left. Limits given as a grid need it, because left
  // then holds just the two ends.
  int64_t count = -1;  // of pairs, where limits are given by their ends
  std::vector<T> r = {};

  // Calls the function of the right precision, keeps the results in r and returns the status
  // unchecked, so that tests can expect failures too.
  int run(DfTask* task) {
    const int64_t n = count < 0 ? int64_t(left.size()) : count;
    // One element more than the results need is filled with -77 and must still hold it after the
    // call, which catches a write past the end. A task without functions is given room for one.
    r.assign(std::max<int64_t>(task->ny, 1) * n + 1, T(-77));
    // The two functions have different types, so the choice must be made while compiling; if
    // constexpr leaves one return in each instance.
    const auto integrate = [&] {
      if constexpr (sizeof(T) == 8) {
        return qor_df_kernel_dDFIntegrate1D;
      } else {
        return qor_df_kernel_sDFIntegrate1D;
      }
    }();
    // One pointer serves as the parameters of all three integration callbacks, while the search
    // callback gets null.
    const int status =
        integrate(task, 0, n, left.data(), left_hint, right.data(), right_hint, left_data, right_data, r.data(), layout,
                  left_cb, parameters, right_cb, parameters, inside_cb, parameters, search_cb, nullptr, threading);
    EXPECT_EQ(r.back(), T(-77));
    r.pop_back();
    return status;
  }
};

// Integrates the spline whose address it gets.
template <class T>
int32_t by_definition(const int64_t* n, const int64_t*, const T* from, const int64_t*, const T* to, T* r,
                      void* parameters, void* reserved) {
  // These are the terms on which callbacks are asked: one range at a time, a null reserved
  // pointer, and limits in rising order even if the pair runs backwards.
  EXPECT_EQ(*n, 1);
  EXPECT_EQ(reserved, nullptr);
  EXPECT_LE(*from, *to);
  const auto& spline = *static_cast<const Spline<T>*>(parameters);
  for (int j = 0; j < spline.task->ny; ++j) r[j] = T(spline.integral(*from, *to, j));
  return 0;
}

template <class T>
class Integration : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Integration, Precisions);

TYPED_TEST(Integration, AgreesWithGauss) {
  using T = TypeParam;
  // A fixed seed makes the random choices below the same in every run. Adding or moving a draw
  // changes all the cases after it.
  std::mt19937 random(3);
  const std::pair<int, int> kinds[] = {{2, 0}, {3, 0}, {3, 1}, {4, 0}, {5, 1}, {9, 0}, {0, 7}, {0, 8}};
  for (const auto& [order, type] : kinds) {
    for (const int nx : {2, 3, 12, 60}) {
      for (const bool uniform : {false, true}) {
        const int ny = 1 + int(random() % 3);
        const Spline<T> spline(order, type, nx, uniform, ny, random() % 2, random);
        const double first = spline.x.front(), last = spline.x.back();
        for (const int count : {1, 128, 700}) {
          Call<T> call;
          // Limits are drawn independently, so ranges run in both directions. About three in four
          // lie between 64/4096 of the width left of the partition and 4031/4096 of the way
          // through it. The others fall exactly on a point, the last one included.
          for (int i = 0; i < 2 * count; ++i) {
            const T place = random() % 4 ? T(first + (int(random() % 4096) - 64) / 4096. * (last - first))
                                         : spline.x[random() % nx];
            (i % 2 ? call.left : call.right).push_back(place);
          }
          call.threading = random() % 2 ? &test::serial : &test::threaded;
          call.layout = random() % 2 ? DfResultsByFunction : 0;
          // Peaks at both ends, where the limits may or may not gather.
          const T low[] = {0, 1, 0, 0, T(nx / 6)}, high[] = {0, 1, 0, 0, T(nx - nx / 6)};
          if (random() % 2) call.left_data = low, call.right_data = high;
          ASSERT_EQ(call.run(spline.task), DfOk);
          // With callbacks for one side or more, the same, pair by pair.
          Call<T> parts = call;
          // The cast only fits the spline into a void pointer; by_definition reads it as const
          // again.
          parts.parameters = const_cast<Spline<T>*>(&spline);
          // The bits of which choose the callbacks: 1 for the left, 2 for the inside, 4 for the
          // right. It runs from 1 to 7, so at least one is set; 5 sets left and right.
          const int which = 1 + int(random() % 7);
          if (which & 1) parts.left_cb = by_definition<T>;
          if (which & 2) parts.inside_cb = by_definition<T>;
          // Without its callback, the last step of a function from the right is continued in double precision.
          if (which & 4 || type == 7) parts.right_cb = by_definition<T>;
          ASSERT_EQ(parts.run(spline.task), DfOk);

          for (int j = 0; j < ny; ++j) {
            for (int i = 0; i < count; ++i) {
              const double expected = spline.integral(call.left[i], call.right[i], j);
              // The tolerance grows with the integral and the number of points. For order 4, nx =
              // 12 and an integral of 3 it is 4 * 12 * 256 = 12288 epsilons. Orders above 4 get a
              // far wider factor.
              const double size = (1 + std::abs(expected)) * nx * (order > 4 ? 1e5 : 256);
              // By function, the pairs of one function are adjacent; otherwise the functions of
              // one pair are. With count = 128 and ny = 3, pair 5 of function 2 is at 261 or at
              // 17.
              const int at = call.layout ? j * count + i : i * ny + j;
              for (const T value : {call.r[at], parts.r[at]}) {
                ASSERT_NEAR(value, expected, size * std::numeric_limits<T>::epsilon())
                    << "order " << order << " type " << type << " nx " << nx << " uniform " << uniform << " from "
                    << call.left[i] << " to " << call.right[i] << " callbacks " << which << " peaks "
                    << !!call.left_data;
              }
            }
          }
        }
      }
    }
  }
}

TYPED_TEST(Integration, GivesValuesWorkedOutByHand) {
  using T = TypeParam;
  // In the first case the pieces are 1 + 4 t^3 from 0 and 2 + t from 1. From 0.5 to 2 the first
  // gives 0.5 + 0.9375 and the second 2 + 0.5, together 3.9375. Outside, the end pieces continue:
  // from 3 to 4, t runs from 2 to 3 and gives 2 + 2.5 = 4.5. For type 8 a step has the value of
  // its right point, so 0.5 to 5 is 0.5 * 20 + 2 * 30 + 2 * 40 = 150; for type 7 it has that of
  // its left point.
  const struct {
    int order, type;
    std::vector<T> x, y, c, limits, integrals;  // limits in pairs
  } cases[] = {
      {4,
       0,
       {0, 1, 3},
       {0, 0, 0},
       {1, 0, 0, 4, 2, 1, 0, 0},
       {0.5, 2, 2, 0.5, -1, -0.5, 3, 4, -1, 4, 1, 1},
       {3.9375, -3.9375, -0.4375, 4.5, 12.5, 0}},
      {0,
       8,
       {0, 1, 3, 6},
       {10, 20, 30, 40},
       {},
       {0.5, 5, 5, 0.5, 1, 3, 3, 3, -1, 0, 6, 8, -1, 8},
       {150, -150, 60, 0, 10, 80, 290}},
      {0, 7, {0, 1, 3}, {2, 5, 7}, {}, {-1, 4, 4, -1, 1, 3, 3, 3, -1, 0, 3.5, 4}, {21, -21, 10, 0, 2, 3.5}},
      // The second piece is 5 t^2: at the end of a range an order above 4 uses the rounded reciprocal of 3.
      {5, 0, {0, 1, 3}, {0, 0, 0}, {0, 0, 0, 0, 0, 0, 0, 5, 0, 0}, {0, 2, 1, 2}, {5 * (T(1) / 3), T(5) / 3}},
  };
  for (auto c : cases) {
    SCOPED_TRACE(testing::Message() << c.order << ' ' << c.type);
    const Task<T> task(c.x, int64_t(c.x.size()), 0, c.y, 1);
    test::edit_spline(task, c.order, c.type, 0, (T*)nullptr, 0, (T*)nullptr, c.c.data(), 0);
    Call<T> call;
    for (std::size_t i = 0; i < c.limits.size(); i += 2) {
      call.left.push_back(c.limits[i]);
      call.right.push_back(c.limits[i + 1]);
    }
    ASSERT_EQ(call.run(task), DfOk);
    // The comparison is exact, so the order of operations counts as well as the value.
    EXPECT_EQ(call.r, c.integrals);
  }
  // With another callback, a step function from the right keeps its last step's value in double precision alone.
  const Task<T> task({0, 1, 3}, 3, 0, {2, 5, 7}, 1);
  test::edit_spline(task, 0, 7, 0, (T*)nullptr, 0, (T*)nullptr, (T*)nullptr, 0);
  // The range lies right of the last point, so the left callback is set but must not be called;
  // its parameters are null. Half a unit times the last step's 5 is 2.5 in double precision, times
  // the last point's 7 it is 3.5 in floats.
  Call<T> call = {.left = {3.5}, .right = {4}, .left_cb = by_definition<T>};
  ASSERT_EQ(call.run(task), DfOk);
  EXPECT_EQ(call.r[0], sizeof(T) == 8 ? T(2.5) : T(3.5));
}

// Over thousands of pieces, whose integrals are small numbers, so that no sum is rounded: one pair, and many, for which
// sums are kept when there is memory.
TYPED_TEST(Integration, AddsUpManyPieces) {
  using T = TypeParam;
  constexpr int nx = 9000, count = 300;
  std::vector<T> x(nx), y(nx), c(4 * nx);
  for (int i = 0; i < nx; ++i) x[i] = T(i), y[i] = T(i % 7);
  for (const auto& [order, type] : {std::pair{2, 0}, {4, 0}, {0, int(DfTypeStepLeft)}, {0, int(DfTypeStepRight)}}) {
    // The coefficients move with the order, so those of the previous kind must be cleared first.
    std::fill(c.begin(), c.end(), T(0));
    // With coefficients every piece is y + 4 t, whose integral is y + 2.
    for (int i = 0; order && i < nx; ++i) c[order * i] = y[i], c[order * i + 1] = 4;
    // An expected integral is the difference of two of these sums. With y = 0, 1, 2, 3 the sum up
    // to point 3 is 0 + 1 + 2 = 3 for steps from the right, 1 + 2 + 3 = 6 for steps from the left,
    // and 2 + 3 + 4 = 9 with coefficients. All sums are whole numbers that a float holds exactly.
    std::vector<T> up_to(nx);  // from the first point
    for (int i = 1; i < nx; ++i)
      up_to[i] = up_to[i - 1] + (order ? y[i - 1] + 2 : y[type == DfTypeStepLeft ? i : i - 1]);
    const Task<T> task(x, nx, 0, y, 1);
    test::edit_spline(task, order, type, 0, (T*)nullptr, 0, (T*)nullptr, c.data(), 0);
    std::mt19937 random(7);
    Call<T> call;
    std::vector<T> expected;
    for (int i = 0; i < count; ++i) {
      // Every third pair spans at most 199 pieces rightwards, cut off at the last point. The
      // others go anywhere and in either direction.
      const int from = int(random() % nx),
                to = i % 3 ? int(random() % nx) : std::min(from + int(random() % 200), nx - 1);
      call.left.push_back(T(from));
      call.right.push_back(T(to));
      expected.push_back(up_to[to] - up_to[from]);
    }
    ASSERT_EQ(call.run(task), DfOk);
    EXPECT_EQ(call.r, expected) << order << ' ' << type;
    {
      // The first allocation is refused, yet the call must succeed with the same results, and must
      // have tried only once. The run above has left r with enough capacity, so filling it again
      // takes no memory of its own. Refusal is switched off before anything is expected.
      test::CountedMemory memory;
      memory.allocations = 0;
      memory.refused = 1;
      ASSERT_EQ(call.run(task), DfOk);
      memory.refused = 0;
      EXPECT_EQ(memory.allocations, 1);
      EXPECT_EQ(call.r, expected) << order << ' ' << type;
    }
    // The same pairs are now run one by one, and must give the results they gave together.
    for (int i = 0; i < 20; ++i) {
      Call<T> one = {.left = {call.left[i]}, .right = {call.right[i]}};
      ASSERT_EQ(one.run(task), DfOk);
      EXPECT_EQ(one.r[0], expected[i]);
    }
  }
}

// Up to 4,096 pieces are added in floats, one after the other. Over a million pieces that would lose most digits.
TEST(IntegrationOfFloats, KeepsItsDigitsOverManyPieces) {
  constexpr int nx = 1000001;
  std::vector<float> x(nx);
  for (int i = 0; i < nx; ++i) x[i] = float(i);
  // The sum is rounded after every addition, just as the step function from 0 to 4095 must be, so
  // the two can be compared bit by bit.
  float in_a_row = 0;
  for (int i = 0; i < 4095; ++i) in_a_row += 0.1f;
  for (const auto& [order, type] : {std::pair{0, 7}, {2, 0}, {3, 0}, {3, 1}, {4, 0}, {5, 0}}) {
    std::vector<float> constant(nx * order);
    for (int i = 0; order && i < nx; ++i) constant[order * i] = 0.1f;
    for (const bool uniform : {false, true}) {
      const Task<float> task(uniform ? std::vector<float>{0, nx - 1} : x, nx, uniform ? DfPartitionUniform : 0,
                             std::vector<float>(nx, 0.1f), 1);
      test::edit_spline(task, order, type, 0, (float*)nullptr, 0, (float*)nullptr, constant.data(), 0);
      // The ranges cover 4095 pieces, the full million, a million less half a piece at either end,
      // and 999998 pieces backwards. At 0.1 a piece the last three give 100000, 99999.9 and
      // -99999.8.
      Call<float> call = {.left = {0, 0, 0.5f, nx - 2}, .right = {4095, nx - 1, nx - 1.5f, 1}};
      ASSERT_EQ(call.run(task), DfOk);
      // Only the step function is held to the plain sum; the first result of the other orders is
      // left unchecked.
      EXPECT_TRUE(order || call.r[0] == in_a_row);
      // EXPECT_FLOAT_EQ allows 4 units in the last place, about 0.03 at this size.
      EXPECT_FLOAT_EQ(call.r[1], 100000) << order << ' ' << type;
      EXPECT_FLOAT_EQ(call.r[2], 99999.9f) << order << ' ' << type;
      EXPECT_FLOAT_EQ(call.r[3], -99999.8f) << order << ' ' << type;
    }
  }
}

// The integral over a hair is its width times the value there: on a piece, across a point and outside.
TYPED_TEST(Integration, KeepsTheDigitsOfNarrowRanges) {
  using T = TypeParam;
  constexpr int nx = 9;
  constexpr T epsilon = std::numeric_limits<T>::epsilon();
  const std::vector<T> ends = {T(5.3), T(7.4)};
  const T step = (ends[1] - ends[0]) / (nx - 1);
  std::vector<T> x(nx);
  for (int i = 0; i < nx; ++i) x[i] = T(i) * step + ends[0];
  for (const auto& [order, type] : {std::pair{2, 0}, {3, 0}, {3, 1}, {4, 0}, {6, 0}, {0, 7}, {0, 8}}) {
    for (const bool uniform : {false, true}) {
      const Task<T> task(uniform ? ends : x, nx, uniform ? DfPartitionUniform : 0, std::vector<T>(nx, 2), 1);
      std::vector<T> c(nx * order);  // of 2 + x
      // Each piece starts with its value at x[i] and has slope 1, so together they form one
      // straight line, also beyond the ends. Order 0 takes the 2 from the functions instead.
      for (int i = 0; order && i < nx; ++i) c[order * i] = 2 + x[i], c[order * i + 1] = 1;
      test::edit_spline(task, order, type, 0, (T*)nullptr, 0, (T*)nullptr, c.data(), 0);
      // The places are left of the partition, on the first point, on inner points, within a piece,
      // on the last point and right of it.
      for (const T place : {T(4), x[0], x[3], x[3] + step / 3, x[3] + step / 2, x[4], x[8], T(9)}) {
        // The range reaches over place by unequal amounts, so that errors on its two sides cannot
        // cancel by symmetry. It is about 10 epsilons wide relative to place.
        const T from = place * (1 - 4 * epsilon), to = place * (1 + 6 * epsilon), value = order ? 2 + place : 2;
        Call<T> call = {.left = {from, to}, .right = {to, from}};
        ASSERT_EQ(call.run(task), DfOk);
        // Subtracting two such close numbers is exact, so the width carries no error. Computing
        // the integral as a difference of two large ones would lose nearly all digits here.
        const T expected = (to - from) * value;
        EXPECT_NEAR(call.r[0], expected, 8 * epsilon * expected)
            << order << ' ' << type << ' ' << uniform << ' ' << place;
        // Swapping the limits must change the sign and nothing else.
        EXPECT_EQ(call.r[1], -call.r[0]);
      }
    }
  }
}

// From end to end of a uniform partition no rounding of its points remains, even if the caller's search takes the last
// one for a place right of it.
TYPED_TEST(Integration, KeepsTheDigitsFromEndToEnd) {
  using T = TypeParam;
  const auto search = [](int64_t* n, const T* site, int64_t* cell, uint32_t*, void*, int32_t*) {
    // The 31 points bound pieces 1 to 30, so 31 is the cell right of the partition. The last end
    // thus counts as outside, although it lies on the last point. The other limit used with this
    // search is the first point, in cell 1.
    for (int64_t i = 0; i < *n; ++i) cell[i] = site[i] == T(1001.3) ? 31 : 1;
    return 1000;  // all are final
  };
  for (const auto& [order, type] : {std::pair{2, 0}, {3, 0}, {3, 1}, {4, 0}, {6, 0}, {0, 7}, {0, 8}}) {
    const std::vector<T> ends = {T(1000.1), T(1001.3)};
    const Task<T> task(ends, 31, DfPartitionUniform, std::vector<T>(31, 1), 1);
    std::vector<T> c(31 * order);
    // With a constant of 1 the integral is the length of the range, whatever the order.
    for (int i = 0; order && i < 31; ++i) c[order * i] = 1;
    test::edit_spline(task, order, type, 0, (T*)nullptr, 0, (T*)nullptr, c.data(), 0);
    for (const bool by_caller : {false, true}) {
      Call<T> call = {.left = {ends[0]}, .right = {ends[1]}};
      if (by_caller) call.search_cb = search;
      ASSERT_EQ(call.run(task), DfOk);
      const T expected = ends[1] - ends[0];
      // Near 1000 neighbouring floats are about 6e-5 apart, while the tolerance for a length of
      // 1.2 is about 1e-6. One rounded inner point left in the sum would therefore fail.
      EXPECT_NEAR(call.r[0], expected, 8 * std::numeric_limits<T>::epsilon() * expected)
          << order << ' ' << type << ' ' << by_caller;
    }
    // Where a range leads from the last piece into the one before it, the rounding of the point between cancels.
    Call<T> call = {.left = {T(1001.25)}, .right = {ends[1]}};
    ASSERT_EQ(call.run(task), DfOk);
    const T expected = ends[1] - T(1001.25);
    EXPECT_NEAR(call.r[0], expected, 8 * std::numeric_limits<T>::epsilon() * expected) << order << ' ' << type;
  }
}

// Whole pieces of equal steps are added in blocks, the rest from the last one down.
TEST(IntegrationOrder, IsFixedOnEqualSteps) {
  // The sums below repeat the expected calculation operation by operation. Float addition is not
  // associative, so regrouping any of them changes the last bits that the test compares.
  std::vector<float> c(2 * 30);
  for (int i = 0; i < 60; ++i) c[i] = 1.f / float(i + 3);
  const Task<float> task({0, 3}, 31, 4, std::vector<float>(31), 1);
  test::edit_spline(task, 2, 0, 0, (float*)nullptr, 0, (float*)nullptr, c.data(), 0);
  Call<float> call = {.left = {0.01f}, .right = {1.23f}};
  ASSERT_EQ(call.run(task), DfOk);
  const float h = 3.f / 30, w = h * h * 0.5f;
  // Integral of piece i from its start to t, for c0 + c1 t.
  const auto part = [&](int i, float t) { return (t * (c[2 * i + 1] * 0.5f) + c[2 * i]) * t; };
  const float half = c[1] * 0.5f;
  // The first piece is cut at 0.01. The difference of the limits is taken out as a factor, (b - a)
  // * (c1 / 2 * b + (c1 / 2 * a + c0)), instead of subtracting two integrals.
  float sum = (h - 0.01f) * (half * h + (half * 0.01f + c[0]));
  // Whole pieces 1 to 11 lie between the limits. The first eight form a block, with the constant
  // parts in a and the linear parts in b.
  float a[8], b[8];
  for (int i = 0; i < 8; ++i) a[i] = c[2 * (i + 1)] * h, b[i] = c[2 * (i + 1) + 1] * w;
  // Adds eight numbers pairwise, as lanes of a vector are folded: those four apart first, then
  // two, then the odd and the even half.
  const auto tree = [](const float* v) { return ((v[5] + v[1]) + (v[7] + v[3])) + ((v[4] + v[0]) + (v[6] + v[2])); };
  sum += tree(b) + tree(a);
  // The three pieces that fill no block follow singly, 11 first and 9 last.
  for (int i = 11; i >= 9; --i) sum += c[2 * i + 1] * w + c[2 * i] * h;
  // The upper limit lies in piece 12, which begins at 12 h, and this part is added at the very
  // end.
  sum += part(12, 1.23f - 12 * h);
  EXPECT_EQ(call.r[0], sum);

  // The last part of a quadratic multiplies its length by a third before the coefficient.
  std::vector<float> square = {0, 0, 0, 0, 0, 0.375f};
  const Task<float> two({0, 2}, 3, 4, std::vector<float>(3), 1);
  test::edit_spline(two, 3, 0, 0, (float*)nullptr, 0, (float*)nullptr, square.data(), 0);
  call = {.left = {0}, .right = {1.109375f}};
  ASSERT_EQ(call.run(two), DfOk);
  const float t = 0.109375f, third = 1.f / 3;
  // Only the second piece is not zero, so the result is its last part alone, with t = 7/64.
  EXPECT_EQ(call.r[0], t * third * square[5] * t * t);
  // Shows that these numbers tell the two orders of multiplication apart; otherwise the line above
  // would prove nothing.
  EXPECT_NE(call.r[0], square[5] * third * t * t * t);
}

// Log of the calls made to record, with the status that record is to return. Assigning a new
// status with braces clears the log as well.
struct Seen {
  std::vector<std::vector<double>> calls = {};  // cells and limits
  int status = 0;
};
template <class T>
int32_t record(const int64_t*, const int64_t* from_cell, const T* from, const int64_t* to_cell, const T* to, T* r,
               void* parameters, void*) {
  Seen& seen = *static_cast<Seen*>(parameters);
  seen.calls.push_back({double(*from_cell), *from, double(*to_cell), *to});
  // Adding the number of the call, rather than storing it, reveals both the order of the calls and
  // whether r was zero beforehand.
  r[0] += T(seen.calls.size());  // what an earlier call wrote is gone
  return seen.status;
}

TYPED_TEST(Integration, AsksCallbacksForTheirParts) {
  using T = TypeParam;
  std::mt19937 random(4);
  const Spline<T> spline(4, 0, 3, false, 1, true, random);
  const double first = spline.x[0], last = spline.x[2];
  Seen seen;
  Call<T> call = {.left = {T(last + 1), T(first - 2)},
                  .right = {T(first - 1), T(first - 1)},
                  .left_cb = record<T>,
                  .right_cb = record<T>,
                  .inside_cb = record<T>,
                  .parameters = &seen};
  ASSERT_EQ(call.run(spline.task), DfOk);
  // The first pair runs from right of the partition to left of it. Its parts are asked for as
  // left, right, inside, with rising limits; cell 0 is left of the 3 points and cell 3 right of
  // them.
  const std::vector<std::vector<double>> expected = {
      {0, first - 1, 0, first}, {3, last, 3, last + 1}, {0, first, 3, last}, {0, first - 2, 0, first - 1}};
  EXPECT_EQ(seen.calls, expected);
  // Calls 1, 2 and 3 add up to 6 for the first pair, negative because it runs backwards. The
  // second pair needs the fourth call alone.
  EXPECT_EQ(call.r, (std::vector<T>{-6, 4}));
  // A positive status is passed on to the caller; a negative one also ends the work, so the log
  // below holds a single call.
  seen = {.status = 5};
  EXPECT_EQ(call.run(spline.task), 5);
  seen = {.status = -5};
  EXPECT_EQ(call.run(spline.task), -5);
  EXPECT_EQ(seen.calls.size(), 1u);

  // The last callback's status stays although the next pair needs none.
  seen = {.status = 5};
  call = {.left = {T(first - 2), T(first)}, .right = {T(first), T(last)}, .left_cb = record<T>, .parameters = &seen};
  EXPECT_EQ(call.run(spline.task), 5);

  // One that fails on a thread, for a part of the pairs.
  call = {.left = std::vector<T>(1024, T(first)), .right = std::vector<T>(1024, T(last)), .threading = &test::threaded};
  // Fails only for an empty range. The first run has none and succeeds; the second has one at pair
  // 300, for which the callback must be asked although nothing is to be integrated.
  call.inside_cb = [](const int64_t*, const int64_t*, const T* from, const int64_t*, const T* to, T*, void*, void*) {
    return *from == *to ? -6 : 0;
  };
  EXPECT_EQ(call.run(spline.task), DfOk);
  call.left[300] = T(last);
  EXPECT_EQ(call.run(spline.task), -6);
}

// A gap among sorted limits spoils its own pair alone.
TYPED_TEST(Integration, SortedLimitsMayHaveGaps) {
  using T = TypeParam;
  std::mt19937 random(6);
  const Spline<T> spline(4, 0, 60, false, 1, true, random);
  Call<T> call = {.left = {}, .right = {}, .threading = &test::threaded};
  for (int i = 0; i < 1000; ++i) {
    // Left limits are missing in twos, right ones singly, and no pair lacks both. All others rise,
    // so the hint given below holds apart from the gaps. From i = 992 the right limits lie beyond
    // the last point.
    call.left.push_back(i % 50 < 2 ? T(NAN) : spline.x[59] * T(i) / 1000);
    call.right.push_back(i % 70 == 9 ? T(NAN) : spline.x[59] * T(i + 9) / 1000);
  }
  Call<T> sorted = call;
  sorted.left_hint = sorted.right_hint = DfSitesSorted;
  ASSERT_EQ(call.run(spline.task), DfOk);
  ASSERT_EQ(sorted.run(spline.task), DfOk);
  for (int i = 0; i < 1000; ++i) {
    const bool gap = std::isnan(call.left[i]) || std::isnan(call.right[i]);
    ASSERT_EQ(std::isnan(call.r[i]), gap) << i;
    // NaN is unequal to itself, so pairs with a gap are left out of the exact comparison.
    ASSERT_TRUE(gap || sorted.r[i] == call.r[i]) << i;
  }
}

TYPED_TEST(Integration, TakesGridsAndRefuses) {
  using T = TypeParam;
  std::mt19937 random(5);
  const Spline<T> spline(2, 0, 20, false, 1, true, random);
  // Both sides give only the ends of a grid of 5: the left limits are 1, 2, 3, 4, 5, the right
  // ones 2, 2.25, 2.5, 2.75, 3. From the third pair on the ranges run backwards.
  Call<T> grid = {
      .left = {1, 5}, .right = {2, 3}, .left_hint = DfSitesUniform, .right_hint = DfSitesUniform, .count = 5};
  ASSERT_EQ(grid.run(spline.task), DfOk);
  for (int i = 0; i < 5; ++i) EXPECT_NEAR(grid.r[i], spline.integral(1 + i, 2 + i / 4., 0), 1e-4);

  // The second element is 2, where the hints accepted above have 0 or 1.
  const T odd[] = {0, 2, 0, 0, 0};
  EXPECT_EQ((Call<T>{.left = {1}, .right = {2}, .right_data = odd}.run(spline.task)), DfBadDataHint);
  EXPECT_EQ((Call<T>{.left = {1}, .right = {2}, .layout = 0x100}.run(spline.task)), DfBadIntegralLayout);
  // This task has neither functions nor coefficients. An unfit order and type is reported first;
  // then a step function lacks its functions, and a cubic its coefficients.
  const Task<T> bare({0, 1}, 2);
  for (const auto& [order, type, status] : {std::tuple{0, 6, DfBadSplineType},
                                            {1, 0, DfBadSplineType},
                                            {3, 2, DfBadSplineType},
                                            {0, 7, DfNoFunctions},
                                            {4, 0, DfNoCoefficients}}) {
    test::edit_spline(bare, order, type, 0, (T*)nullptr, 0, (T*)nullptr, (T*)nullptr, 0);
    EXPECT_EQ((Call<T>{.left = {1}, .right = {2}}.run(bare)), status) << order << ' ' << type;
  }
}

}  // namespace
