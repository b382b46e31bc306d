/*
 * Holds the extended-precision logarithm kernel against the reference type Real on random
 * arguments from six ranges, then checks zeros, infinities, negative numbers and 1.
 */
#include "vm/kernels/special/ext_log.hpp"

#include <random>

#include "support/vector_math.hpp"

namespace {

long double ext_log(long double x) {
  long double r;
  return *qor::vm::zem_ext_log(&r, &x);
}

}  // namespace

TEST(ExtendedLogarithm, IsNearlyCorrectlyRounded) {
  std::mt19937_64 random(1);
  std::uniform_real_distribution<long double> part(0, 1);
  const std::pair<long double, long double> ranges[] = {{1e-4900L, 1e4900L},          {0.5L, 0.96875L},
                                                        {0.96875L, 0.9999L},          {1.0001L, 1.0625L},
                                                        {1 - 0x1p-16L, 1 + 0x1p-15L}, {0x1p-16440L, 0x1p-16385L}};
  for (auto [from, to] : ranges) {
    // Draws the binary logarithm of x evenly, not x itself. Otherwise nearly all arguments of a
    // range such as 1e-4900 to 1e4900 would lie at its upper end.
    const long double low = std::log2(from), width = std::log2(to) - low;
    for (int i = 0; i < 3000; ++i) {
      const long double x = std::exp2(low + width * part(random)), r = ext_log(x);
      const Real exact = log(Real(x));
      // One unit in the last of 64 significant bits: an exact value of 0.69 has exponent -1, so
      // the unit is 2^-64. Perfect rounding would stay within 0.5 of it.
      const long double unit = std::ldexp(1.0L, std::ilogb(exact.to<long double>()) - 63);
      EXPECT_LE((abs(Real(r) - exact) / unit).to<double>(), 0.501) << std::hexfloat << x;
    }
  }
}

TEST(ExtendedLogarithm, KnowsSpecialValues) {
  const long double infinity = std::numeric_limits<long double>::infinity();
  EXPECT_EQ(ext_log(0.0L), -infinity);
  EXPECT_EQ(ext_log(-0.0L), -infinity);
  EXPECT_EQ(ext_log(infinity), infinity);
  EXPECT_TRUE(std::isnan(ext_log(-1)) && std::isnan(ext_log(-infinity)) && !std::signbit(ext_log(-1)));
  EXPECT_TRUE(ext_log(1) == 0 && !std::signbit(ext_log(1)));
}
