/*
 * Checks sums and squares over ranges, and products of zeros against fixed special results.
 */
#include "support/vector_math.hpp"

using namespace test;

TEST(Arithmetic, IsCorrectlyRounded) {
  ACCURACY2(dAdd, x + y, {-5, 5}, {-1e9, 1e9});
  ACCURACY2(sAdd, x + y, {-5, 5}, {-1e9, 1e9});
  ACCURACY(dSqr, x * x, {-5, 5});
}
TEST(Arithmetic, SpecialValues) { SPECIAL2(sMul, {0, inf, qnan}, {-0.0, 2, -0.0}); }
