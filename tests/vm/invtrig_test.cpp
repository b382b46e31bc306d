#include "support/vector_math.hpp"
#include "vm/kernels/shared/scalar_atan2.hpp"

using namespace test;

namespace {

constexpr double smallest = 0x1p-1074, largest = std::numeric_limits<double>::max();
const double pi = Real::pi().to<double>();

}  // namespace

TEST(ScalarAtan2, IsAccurateAtAnyDistanceOfTheExponents) {
  for (int distance : {-1073, -1022, -80, -54, -53, -30, -3, -2, -1, 0, 1, 2, 30, 53, 54, 73, 74, 1000}) {
    for (double x : sample<double>({-2, 2}, 500)) {
      const double y = std::ldexp(1.3 + x / 4, distance);
      const Real angle = atan2(Real(y), Real(x)), half_turns = angle / Real::pi();
      EXPECT_LE(ulps(qor::vm::scalar_atan2(y, x), angle), 0.51) << std::hexfloat << y << ", " << x;
      EXPECT_LE(ulps(qor::vm::scalar_atan2pi(y, x), half_turns), 0.76) << std::hexfloat << y << ", " << x;
    }
  }
  for (double size : {smallest, 0x1.fffffp-1023, largest}) {
    EXPECT_EQ(qor::vm::scalar_atan2(size, -size), 0.75 * pi);
    EXPECT_EQ(qor::vm::scalar_atan2pi(size, -size), 0.75);
  }
}
