#include "support/vector_math.hpp"

using namespace test;

namespace {

constexpr double smallest = 0x1p-1074, largest = std::numeric_limits<double>::max();
constexpr double smallest_float = 0x1p-149, largest_float = std::numeric_limits<float>::max();

}  // namespace

TEST(Sqrt, IsAccurate) {
  ACCURACY(dSqrt, sqrt(x), {1, 4}, {smallest, 1e-300}, {1e-10, largest});
  ACCURACY(sSqrt, sqrt(x), {1, 4}, {smallest_float, 1e-37}, {1e-10, largest_float});
}
TEST(Sqrt, SpecialValues) {
  SPECIAL(dSqrt, {0, 0}, {-0.0, -0.0}, {inf, inf}, {-1, qnan, ZEM_DOMAIN}, {-smallest, qnan, ZEM_DOMAIN},
          {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sSqrt, {0, 0}, {-0.0, -0.0}, {inf, inf}, {-1, qnan, ZEM_DOMAIN}, {-smallest_float, qnan, ZEM_DOMAIN},
          {-inf, qnan, ZEM_DOMAIN}, {smallest_float * 2, 0x1p-74});
  SAME_BITS(dSqrt, {0xFFF0000000000005, 0xFFF8000000000005}, {0xFFF0000000000000, 0x7FF8000000000000});
  SAME_BITS(sSqrt, {0xFF800005, 0xFFC00005}, {0xFF800000, 0x7FC00000});
  const FlushToZero mode;
  SPECIAL(dSqrt, {smallest, smallest}, {-smallest, -smallest}, {0x1p-1022, 0x1p-511});
  SPECIAL(sSqrt, {smallest_float, smallest_float}, {-smallest_float, -smallest_float});
}

TEST(InvSqrt, IsAccurate) {
  ACCURACY(dInvSqrt, Real(1) / sqrt(x), {1, 4}, {smallest, 1e-290}, {1e-10, largest});
  ACCURACY(sInvSqrt, Real(1) / sqrt(x), {1, 4}, {smallest_float, 1e-37}, {1e-10, largest_float});
}
TEST(InvSqrt, SpecialValues) {
  SPECIAL(dInvSqrt, {0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {inf, 0}, {-1, qnan, ZEM_DOMAIN},
          {smallest, 0x1p537}, {0x1p1022, 0x1p-511}, {-smallest, qnan, ZEM_DOMAIN});
  SPECIAL(sInvSqrt, {0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {inf, 0}, {-1, qnan, ZEM_DOMAIN},
          {smallest_float * 2, 0x1p74}, {0x1p-126 - smallest_float, 0x1.000002p63},
          {-smallest_float, qnan, ZEM_DOMAIN});
  SAME_BITS(dInvSqrt, {0xFFF0000000000005, 0xFFF8000000000005}, {0xFFF0000000000000, 0xFFF8000000000000},
            {0xBFF0000000000000, 0x7FF8000000000000});
  SAME_BITS(sInvSqrt, {0xFF800005, 0xFFC00005}, {0xFF800000, 0xFFC00000}, {0xBF800000, 0x7FC00000});
  const FlushToZero mode;
  SPECIAL(dInvSqrt, {smallest, inf, ZEM_SINGULARITY}, {-smallest, -inf, ZEM_SINGULARITY});
  SPECIAL(sInvSqrt, {smallest_float, inf, ZEM_SINGULARITY}, {-smallest_float, -inf, ZEM_SINGULARITY});
  ACCURACY(sInvSqrt, Real(1) / sqrt(x), {1e37, largest_float});
}

TEST(Cbrt, IsAccurate) {
  ACCURACY(dCbrt, cbrt(x), {1, 8}, {-1e-300, 1e-300}, {-largest, largest});
  ACCURACY(sCbrt, cbrt(x), {1, 8}, {-1e-37, 1e-37}, {-largest_float, largest_float});
}
TEST(Cbrt, SpecialValues) {
  SPECIAL(dCbrt, {0, 0}, {-0.0, -0.0}, {inf, inf}, {-inf, -inf}, {-27, -3}, {1000, 10}, {0.001, 0.1},
          {smallest, 0x1p-358}, {-1e-310, -4.641588833612774e-104}, {largest, 5.643803094122362e+102});
  SPECIAL(sCbrt, {0, 0}, {-0.0, -0.0}, {inf, inf}, {-inf, -inf}, {-27, -3}, {1000, 10}, {0x1p-126, 0x1p-42},
          {-smallest_float * 4, -0x1p-49}, {0x1p-126 - smallest_float, 0x1.fffffep-43});
  SAME_BITS(dCbrt, {0xFFF0000000000005, 0xFFF8000000000005});
  SAME_BITS(sCbrt, {0xFF800005, 0xFFC00005});
  const FlushToZero mode;
  SPECIAL(dCbrt, {smallest, 0}, {-smallest, -0.0});
  SPECIAL(sCbrt, {smallest_float, smallest_float}, {-smallest_float, -smallest_float});
}

TEST(InvCbrt, IsAccurate) {
  ACCURACY(dInvCbrt, Real(1) / cbrt(x), {1, 8}, {smallest, 1e-300}, {-largest, -1});
  ACCURACY(sInvCbrt, Real(1) / cbrt(x), {1, 8}, {smallest_float, 1e-37}, {-largest_float, -1});
}
TEST(InvCbrt, SpecialValues) {
  SPECIAL(dInvCbrt, {0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {inf, 0}, {-inf, -0.0}, {-8, -0.5},
          {27, 1 / 3.0}, {-smallest, -0x1p358});
  SPECIAL(sInvCbrt, {0, inf, ZEM_SINGULARITY}, {-0.0, -inf, ZEM_SINGULARITY}, {inf, 0}, {-inf, -0.0}, {-8, -0.5},
          {27, 1 / 3.0}, {-smallest_float * 4, -0x1p49});
  SAME_BITS(dInvCbrt, {0xFFF0000000000005, 0xFFF8000000000005});
  SAME_BITS(sInvCbrt, {0xFF800005, 0xFFC00005});
  const FlushToZero mode;
  SPECIAL(dInvCbrt, {-smallest, -inf, ZEM_SINGULARITY});
  SPECIAL(sInvCbrt, {smallest_float, inf, ZEM_SINGULARITY});
}
