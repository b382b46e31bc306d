#include "support/vector_math.hpp"
#include "vm/kernels/shared/scalar_atan2.hpp"

using namespace test;

namespace {

constexpr double smallest = 0x1p-1074, largest = std::numeric_limits<double>::max();
const double pi = Real::pi().to<double>();

// Results of one level that no estimate of the processor has a say in.
template <class T>
void known(void (*kernel)(int, const T*, T*), std::initializer_list<std::pair<T, T>> cases) {
  for (const auto& [a, wanted] : cases) {
    T r;
    kernel(1, &a, &r);
    EXPECT_EQ(r, wanted) << "of " << std::hexfloat << a;
  }
}
enum Level { la, ha, ep };
#define KNOWN(function, level, ...) known(qor_zem_kernel_##function##_ttab[level], {__VA_ARGS__})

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

TEST(AsinAcos, AreAccurate) {
  // Near zero, around the ends of the series at 1/2, and near 1.
  const Range all = {-1, 1}, middle = {0.49, 0.51}, end = {1 - 0x1p-20, 1}, tiny = {-1e-30, 1e-30};
  ACCURACY(dAsin, asin(x), all, middle, end, tiny);
  ACCURACY(sAsin, asin(x), all, middle, end, tiny);
  ACCURACY(dAcos, acos(x), all, middle, end, tiny);
  ACCURACY(sAcos, acos(x), all, middle, end, tiny);
  ACCURACY(dAsinpi, asin(x) / Real::pi(), all, middle, end, {-1e-300, 1e-300}, {0, 1e-307});
  ACCURACY(sAsinpi, asin(x) / Real::pi(), all, middle, end, {-1e-35, 1e-35}, {0, 1e-37});
  ACCURACY(dAcospi, acos(x) / Real::pi(), all, middle, end, tiny);
  ACCURACY(sAcospi, acos(x) / Real::pi(), all, middle, end, tiny);
}

TEST(AsinAcos, SpecialValues) {
  constexpr double above = 1 + 0x1p-52, above_float = 1 + 0x1p-23;
  SPECIAL(dAsin, {0, 0}, {-0.0, -0.0}, {1, pi / 2}, {-1, -pi / 2}, {smallest, smallest}, {1e-300, 1e-300},
          {above, qnan, ZEM_DOMAIN}, {-2, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sAsin, {0, 0}, {-0.0, -0.0}, {1, pi / 2}, {-1, -pi / 2}, {0x1p-149, 0x1p-149},
          {above_float, qnan, ZEM_DOMAIN}, {-2, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(dAcos, {0, pi / 2}, {-0.0, pi / 2}, {1, 0}, {-1, pi}, {smallest, pi / 2}, {-above, qnan, ZEM_DOMAIN},
          {2, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sAcos, {0, pi / 2}, {-0.0, pi / 2}, {1, 0}, {-1, pi}, {0x1p-149, pi / 2}, {-above_float, qnan, ZEM_DOMAIN},
          {2, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(dAsinpi, {0, 0}, {-0.0, -0.0}, {1, 0.5}, {-1, -0.5}, {-above, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN});
  SPECIAL(sAsinpi, {0, 0}, {-0.0, -0.0}, {1, 0.5}, {-1, -0.5}, {0x1p-126, 3.74171493e-39},
          {-above_float, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN});
  SPECIAL(dAcospi, {0, 0.5}, {-0.0, 0.5}, {1, 0}, {-1, 1}, {above, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sAcospi, {0, 0.5}, {-0.0, 0.5}, {1, 0}, {-1, 1}, {above_float, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});

  // NaNs pass through, quiet; the others are the processor's own.
  SAME_BITS(dAsin, {0xFFF0000000000005, 0xFFF8000000000005}, {0x4000000000000000, 0xFFF8000000000000});
  SAME_BITS(sAsin, {0xFF800005, 0xFFC00005}, {0x7FC00005, 0x7FC00005}, {0x7F800000, 0xFFC00000});
  SAME_BITS(dAcos, {0xFFF0000000000005, 0xFFF8000000000005}, {0x7FF0000000000005, 0x7FF8000000000005});
  SAME_BITS(sAcos, {0xFF800005, 0xFFC00005}, {0x7FC00005, 0x7FC00005}, {0x40000000, 0xFFC00000});
  SAME_BITS(dAsinpi, {0xFFF4000000000000, 0xFFFC000000000000});
  SAME_BITS(sAsinpi, {0xFFA00000, 0xFFE00000});
  SAME_BITS(dAcospi, {0xFFF4000000000000, 0xFFFC000000000000});
  SAME_BITS(sAcospi, {0xFFA00000, 0xFFE00000});

  const FlushToZero mode;
  SPECIAL(dAsin, {smallest, 0}, {-smallest, -0.0}, {0x1p-1022, 0x1p-1022}, {1, pi / 2});
  SPECIAL(sAsinpi, {0x1p-126, 0}, {-0x1p-149, -0.0}, {0x1p-124, 0x1.45f306p-126});
  SPECIAL(dAcos, {-smallest, pi / 2}, {1, 0}, {-1, pi});
}

TEST(AsinAcos, KnownBits) {
  KNOWN(dAsin, ha, {0.5, 0.5235987755982989}, {0.49999999999999994, 0.5235987755982988});
  KNOWN(sAsin, la, {0.5f, 0.52359879f}, {0.49999997f, 0.523598731f});
  KNOWN(sAcos, la, {0.5f, 1.04719758f}, {-0.5f, 2.09439516f}, {0.25f, 1.31811619f}, {0.99999994f, 0.000345266977f});
  KNOWN(sAcos, ha, {0.25f, 1.31811607f}, {-0.25f, 1.82347655f});
  KNOWN(sAcos, ep, {0.5f, 1.04716575f}, {0.49999997f, 1.04721355f}, {-0.5f, 2.09442711f}, {0.25f, 1.31812406f},
        {0.99999994f, 0.000345277949f});
}
