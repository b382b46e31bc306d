#include "support/vector_math.hpp"

using test::inf;
using test::qnan;

TEST(Cosh, IsAccurate) {
  ACCURACY(dCosh, cosh(x), {-1e-3, 1e-3}, {-3, 3}, {-707, 707}, {707, 710.4758});
  ACCURACY(sCosh, cosh(x), {-1e-3, 1e-3}, {-3, 3}, {-87, 87}, {87, 89.4159});
}

TEST(Cosh, SpecialValues) {
  // The last cases are the largest argument with a finite result, and the next.
  SPECIAL(dCosh, {0.0, 1.0}, {-0.0, 1.0}, {-4e-320, 1.0}, {inf, inf}, {-inf, inf}, {qnan, qnan},
          {-710.47586007394386, 1.7976931348621744e+308}, {710.47586007394398, inf, ZEM_OVERFLOW},
          {-1e308, inf, ZEM_OVERFLOW});
  SPECIAL(sCosh, {0.0, 1.0}, {-0.0, 1.0}, {-1e-44, 1.0}, {inf, inf}, {-inf, inf}, {qnan, qnan},
          {-89.41598510742188, 0x1.ffffd8p127}, {89.4159927368164, inf, ZEM_OVERFLOW}, {-1e38, inf, ZEM_OVERFLOW});
}

TEST(Sinh, IsAccurate) {
  ACCURACY(dSinh, sinh(x), {1e-300, 1e-3}, {-3, 3}, {-669, 669}, {669, 710.4758});
  ACCURACY(sSinh, sinh(x), {1e-30, 1e-3}, {-3, 3}, {-87, 87}, {87, 89.4159});
}

TEST(Sinh, SpecialValues) {
  SPECIAL(dSinh, {0.0, 0.0}, {-0.0, -0.0}, {-4e-320, -4e-320}, {inf, inf}, {-inf, -inf}, {qnan, qnan},
          {-710.47586007394386, -1.7976931348621744e+308}, {710.47586007394398, inf, ZEM_OVERFLOW},
          {-1e308, -inf, ZEM_OVERFLOW});
  SPECIAL(sSinh, {0.0, 0.0}, {-0.0, -0.0}, {-1e-45, -1e-45}, {inf, inf}, {-inf, -inf}, {qnan, qnan},
          {-89.41598510742188, -0x1.ffffd8p127}, {89.4159927368164, inf, ZEM_OVERFLOW}, {-1e38, -inf, ZEM_OVERFLOW});
}

TEST(Tanh, IsAccurate) {
  ACCURACY(dTanh, tanh(x), {1e-300, 1e-3}, {-0.3, 0.3}, {0.3, 3}, {-23, 23});
  ACCURACY(sTanh, tanh(x), {1e-30, 1e-3}, {-0.3, 0.3}, {0.3, 3}, {-12, 12});
}

TEST(Tanh, SpecialValues) {
  SPECIAL(dTanh, {0.0, 0.0}, {-0.0, -0.0}, {-4e-320, -4e-320}, {1e-200, 1e-200}, {20, 1.0}, {-1.7e308, -1.0},
          {inf, 1.0}, {-inf, -1.0}, {qnan, qnan});
  SPECIAL(sTanh, {0.0, 0.0}, {-0.0, -0.0}, {-1e-45, -1e-45}, {9, 0.9999999403953552}, {9.5, 1.0}, {-3e38, -1.0},
          {inf, 1.0}, {-inf, -1.0}, {qnan, qnan});
}

TEST(Hyperbolic, KeepsTheBitsOfANaN) {
  SAME_BITS(dCosh, {0xFFF0000000000123, 0xFFF8000000000123});
  SAME_BITS(dSinh, {0xFFF0000000000123, 0xFFF8000000000123});
  SAME_BITS(dTanh, {0xFFF0000000000123, 0xFFF8000000000123});
  SAME_BITS(sCosh, {0xFF800123, 0xFFC00123});
  SAME_BITS(sSinh, {0xFF800123, 0xFFC00123});
  SAME_BITS(sTanh, {0xFF800123, 0xFFC00123});
}

TEST(Hyperbolic, SubnormalNumbersAreZeroWhenTheModeSaysSo) {
  const test::FlushToZero mode;
  SPECIAL(dSinh, {-4e-320, -0.0});
  SPECIAL(dTanh, {-4e-320, -0.0}, {3e-308, 3e-308});
  SPECIAL(sSinh, {-1e-45, -0.0});
  SPECIAL(sTanh, {-1e-45, -0.0});
}
