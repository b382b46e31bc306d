#include "support/vector_math.hpp"
#include "vm/kernels/shared/scalar_sincos.hpp"
#include "vm/kernels/shared/turns.hpp"

using namespace test;

template <class T>
void expect_reduction(Range range, double error) {
  for (T x : sample<T>(range, 2000)) {
    const auto [step, r, low] = qor::vm::reduce(x);
    const Real angle = Real::pi() * 2 * step / qor::vm::Steps<T>::per_turn + r + low, size = std::fabs(x);
    ASSERT_LE(abs(sin(angle) - sin(size)).to<double>(), error) << std::hexfloat << x;
    ASSERT_LE(abs(cos(angle) - cos(size)).to<double>(), error) << std::hexfloat << x;
    ASSERT_LE(std::fabs(r), 3.1416 / qor::vm::Steps<T>::per_turn * 1.0001) << std::hexfloat << x;
  }
}
TEST(Turns, ReduceArgumentsOfAnySize) {
  expect_reduction<float>({-3.4028234663852886e38, 3.4028234663852886e38}, 0x1p-42);
  expect_reduction<float>({1, 1e5}, 0x1p-42);
  expect_reduction<double>({-1.7976931348623157e308, 1.7976931348623157e308}, 0x1p-86);
  expect_reduction<double>({1, 1e30}, 0x1p-86);
}

TEST(ScalarSinCos, IsAccurateEverywhere) {
  for (Range range : {Range{-10, 10}, {-1.5e5, 1.5e5}, {-1e7, 1e7}, {-2e9, 2e9}, {1e300, 1e308}, {-1e-300, 1e-300}}) {
    for (double x : sample<double>(range, 3000)) {
      const auto [s, c] = qor::vm::scalar_sincos(x);
      ASSERT_LE(ulps(s, sin(Real(x))), 0.51) << std::hexfloat << x;
      ASSERT_LE(ulps(c, cos(Real(x))), 0.51) << std::hexfloat << x;
    }
  }
  EXPECT_TRUE(same(qor::vm::scalar_sincos(-0.0).sin, -0.0));
  EXPECT_TRUE(std::isnan(qor::vm::scalar_sincos(inf).cos));
  EXPECT_TRUE(std::isnan(qor::vm::scalar_sincos(qnan).sin));
}
