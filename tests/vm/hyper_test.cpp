/*
 * Checks the hyperbolic functions and their inverses in both precisions. For each function, one
 * test measures the error over ranges of arguments and another compares special values. The tests
 * at the end cover what the functions share: the bits of NaNs, flushing of subnormal numbers,
 * directions of rounding, exception flags and the name in a report. They change the rounding
 * direction, the flags and the error callback, which outlast a call, so the direction is put back
 * before results are judged and the callback is removed at the end.
 */
#include <cfenv>

#include "support/vector_math.hpp"

using test::inf;
using test::qnan;

TEST(Cosh, IsAccurate) {
  // The last range lies where exp(x) alone overflows, from about 709.8 on, while half of it still
  // fits. A kernel can't form exp(x) first and halve it afterwards.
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
  // The errors near 0 matter here: the two exponentials nearly cancel, and their plain difference
  // would lose most digits of a result as small as x.
  ACCURACY(dSinh, sinh(x), {1e-300, 1e-3}, {-3, 3}, {-669, 669}, {669, 710.4758});
  ACCURACY(sSinh, sinh(x), {1e-30, 1e-3}, {-3, 3}, {-87, 87}, {87, 89.4159});
}

TEST(Sinh, SpecialValues) {
  // Tiny arguments come back unchanged, sign included, because x^3 / 6 is too small to count. On
  // overflow the infinity takes the sign of the argument.
  SPECIAL(dSinh, {0.0, 0.0}, {-0.0, -0.0}, {-4e-320, -4e-320}, {inf, inf}, {-inf, -inf}, {qnan, qnan},
          {-710.47586007394386, -1.7976931348621744e+308}, {710.47586007394398, inf, ZEM_OVERFLOW},
          {-1e308, -inf, ZEM_OVERFLOW});
  SPECIAL(sSinh, {0.0, 0.0}, {-0.0, -0.0}, {-1e-45, -1e-45}, {inf, inf}, {-inf, -inf}, {qnan, qnan},
          {-89.41598510742188, -0x1.ffffd8p127}, {89.4159927368164, inf, ZEM_OVERFLOW}, {-1e38, -inf, ZEM_OVERFLOW});
}

TEST(Tanh, IsAccurate) {
  // The last range goes past the point where the result rounds to 1, at about 19 for doubles and 9
  // for floats.
  ACCURACY(dTanh, tanh(x), {1e-300, 1e-3}, {-0.3, 0.3}, {0.3, 3}, {-23, 23});
  ACCURACY(sTanh, tanh(x), {1e-30, 1e-3}, {-0.3, 0.3}, {0.3, 3}, {-12, 12});
}

TEST(Tanh, SpecialValues) {
  SPECIAL(dTanh, {0.0, 0.0}, {-0.0, -0.0}, {-4e-320, -4e-320}, {1e-200, 1e-200}, {20, 1.0}, {-1.7e308, -1.0},
          {inf, 1.0}, {-inf, -1.0}, {qnan, qnan});
  // The distance from 1 is about 2 * exp(-2x). At 9 that is 3.05e-8, just over half the spacing of
  // floats below 1, so the result is the float before 1. At 9.5 it is 1.1e-8 and rounds to 1.
  SPECIAL(sTanh, {0.0, 0.0}, {-0.0, -0.0}, {-1e-45, -1e-45}, {9, 0.9999999403953552}, {9.5, 1.0}, {-3e38, -1.0},
          {inf, 1.0}, {-inf, -1.0}, {qnan, qnan});
}

TEST(Asinh, IsAccurate) {
  // In the last range x squared overflows, from about 1.3e154 on for doubles, so the textbook
  // formula with sqrt(x * x + 1) fails there.
  ACCURACY(dAsinh, asinh(x), {1e-300, 1e-3}, {-0.3, 0.3}, {0.3, 3}, {-1e10, 1e10}, {1e10, 1.7e308});
  ACCURACY(sAsinh, asinh(x), {1e-30, 1e-3}, {-0.3, 0.3}, {0.3, 3}, {-1e10, 1e10}, {1e10, 3e38});
}

TEST(Asinh, SpecialValues) {
  SPECIAL(dAsinh, {0.0, 0.0}, {-0.0, -0.0}, {-4e-320, -4e-320}, {inf, inf}, {-inf, -inf}, {qnan, qnan});
  SPECIAL(sAsinh, {0.0, 0.0}, {-0.0, -0.0}, {-1e-45, -1e-45}, {inf, inf}, {-inf, -inf}, {qnan, qnan});
}

TEST(Acosh, IsAccurate) {
  // Several ranges start at 1, where the result behaves like sqrt(2 * (x - 1)): 1.0001 gives about
  // 0.0141. An error in x - 1 would show up in full.
  ACCURACY(dAcosh, acosh(x), {1, 1.0001}, {1, 1.1}, {1, 10}, {10, 1e10}, {1e10, 1.7e308}, {1, 1.7e308});
  ACCURACY(sAcosh, acosh(x), {1, 1.0001}, {1, 1.1}, {1, 10}, {10, 1e10}, {1e10, 3e38});
}

TEST(Acosh, SpecialValues) {
  // 0.9999999999999999 is the double just below 1, so the domain must end exactly at 1. Positive
  // infinity belongs to it and brings no error.
  SPECIAL(dAcosh, {1, 0.0}, {inf, inf}, {qnan, qnan}, {0.9999999999999999, qnan, ZEM_DOMAIN}, {0, qnan, ZEM_DOMAIN},
          {-0.0, qnan, ZEM_DOMAIN}, {-5, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
  SPECIAL(sAcosh, {1, 0.0}, {inf, inf}, {qnan, qnan}, {0.9999999, qnan, ZEM_DOMAIN}, {0, qnan, ZEM_DOMAIN},
          {-0.0, qnan, ZEM_DOMAIN}, {-5, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN});
}

TEST(Atanh, IsAccurate) {
  // The ends are the doubles next to 1 and -1, where the result is still only about 18.7 in size.
  ACCURACY(dAtanh, atanh(x), {1e-300, 1e-3}, {-0.3, 0.3}, {0.3, 0.9999999}, {-0.9999999999999999, 0.9999999999999999});
  ACCURACY(sAtanh, atanh(x), {1e-30, 1e-3}, {-0.3, 0.3}, {0.3, 0.99999}, {-0.9999999, 0.9999999});
}

TEST(Atanh, SpecialValues) {
  // At 1 and -1 the function has poles, reported as singularities with an infinite result. Beyond
  // them, from the next double on, it is a domain error with a NaN.
  SPECIAL(dAtanh, {0.0, 0.0}, {-0.0, -0.0}, {-4e-320, -4e-320}, {1, inf, ZEM_SINGULARITY}, {-1, -inf, ZEM_SINGULARITY},
          {1.0000000000000002, qnan, ZEM_DOMAIN}, {-3, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN},
          {-inf, qnan, ZEM_DOMAIN}, {qnan, qnan});
  SPECIAL(sAtanh, {0.0, 0.0}, {-0.0, -0.0}, {-1e-45, -1e-45}, {1, inf, ZEM_SINGULARITY}, {-1, -inf, ZEM_SINGULARITY},
          {1.0000001, qnan, ZEM_DOMAIN}, {-3, qnan, ZEM_DOMAIN}, {inf, qnan, ZEM_DOMAIN}, {-inf, qnan, ZEM_DOMAIN},
          {qnan, qnan});
}

// A NaN comes back quiet, with its sign and payload. That of a domain error has a sign in some kernels.
TEST(Hyperbolic, BitsOfNaNs) {
  SAME_BITS(dCosh, {0xFFF0000000000123, 0xFFF8000000000123});
  SAME_BITS(dSinh, {0xFFF0000000000123, 0xFFF8000000000123});
  SAME_BITS(dTanh, {0xFFF0000000000123, 0xFFF8000000000123});
  SAME_BITS(dAsinh, {0xFFF0000000000123, 0xFFF8000000000123});
  SAME_BITS(dAcosh, {0xFFF0000000000123, 0xFFF8000000000123}, {0, 0x7FF8000000000000});
  SAME_BITS(dAtanh, {0xFFF0000000000123, 0xFFF8000000000123}, {0xC000000000000000, 0x7FF8000000000000});
  SAME_BITS(sCosh, {0xFF800123, 0xFFC00123});
  SAME_BITS(sSinh, {0xFF800123, 0xFFC00123});
  SAME_BITS(sTanh, {0xFF800123, 0xFFC00123});
  SAME_BITS(sAsinh, {0xFF800123, 0xFFC00123});
  SAME_BITS(sAcosh, {0xFF800123, 0xFFC00123}, {0, 0x7FC00000});
  // 0x40000000 is 2 and 0x7F800000 is infinity. Both are outside the domain and give a negative
  // NaN, whereas the double kernel gives a positive one for -2.
  SAME_BITS(sAtanh, {0xFF800123, 0xFFC00123}, {0x40000000, 0xFFC00000}, {0x7F800000, 0xFFC00000});

  const float zero = 0;
  float r = 0;
  // The strided kernel gives a negative NaN for 0, the contiguous one above a positive one.
  // Callers who compare bits would notice if the two were made alike.
  qor_zem_kernel_sAcoshI_ttab[1](1, &zero, 2, &r, 2);
  EXPECT_TRUE(std::isnan(r) && std::signbit(r));
}

TEST(Hyperbolic, SubnormalNumbersAreZeroWhenTheModeSaysSo) {
  const test::FlushToZero mode;
  SPECIAL(dSinh, {-4e-320, -0.0});
  // 3e-308 is above the smallest normal double, 2.2e-308, so it must pass through unharmed.
  SPECIAL(dTanh, {-4e-320, -0.0}, {3e-308, 3e-308});
  SPECIAL(dAsinh, {-4e-320, -0.0});
  SPECIAL(dAtanh, {-4e-320, -0.0});
  SPECIAL(sSinh, {-1e-45, -0.0});
  SPECIAL(sTanh, {-1e-45, -0.0});
  SPECIAL(sAtanh, {-1e-45, -0.0});

  // Contiguous elements are computed in the caller's environment.
  const float tiny = -1e-45f;
  float r = 0;
  qor_zem_kernel_sAsinh_ttab[1](1, &tiny, &r);
  EXPECT_EQ(r, tiny);
  qor_zem_kernel_sAsinhI_ttab[1](1, &tiny, 2, &r, 2);
  // A minus zero equals 0, so its sign has to be checked separately.
  EXPECT_TRUE(r == 0 && std::signbit(r));
}

// So they are rounded as the caller rounds, and the steps that choose a table's row must bear it.
TEST(Hyperbolic, ServesEveryDirectionOfRounding) {
  const auto check = [](auto& table, auto from) {
    using T = decltype(from);
    std::vector<T> a, nearest(1000), r(1000);
    // Adds 0 to 9 times a power of two from 2^-60 to 2^39. Every tenth argument is the start
    // itself, and for acosh the smallest steps vanish in 1.
    for (int i = 0; i < 1000; ++i) a.push_back(from + T(std::ldexp(i % 10, i / 10 - 60)));
    table[1](1000, a.data(), nearest.data());
    for (int direction : {FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO}) {
      std::fesetround(direction);
      table[1](1000, a.data(), r.data());
      // Back to nearest before the checks, whose own arithmetic would otherwise be rounded in the
      // direction under test.
      std::fesetround(FE_TONEAREST);
      for (int i = 0; i < 1000; ++i) {
        // The tolerance scales with the result, so where that is 0 the others must be exactly 0.
        EXPECT_NEAR(r[i], nearest[i], 2 * std::numeric_limits<T>::epsilon() * nearest[i]) << a[i];
        // Rounding downward turns x - x into a minus zero. A kernel that subtracts in this way
        // would return -0.0 at the start of the range.
        EXPECT_FALSE(std::signbit(r[i]));
      }
    }
  };
  check(qor_zem_kernel_dAcosh_ttab, 1.0);
  check(qor_zem_kernel_sAcosh_ttab, 1.0f);
  check(qor_zem_kernel_sAsinh_ttab, 0.0f);

  // Negative results too lie on the side that the direction names.
  for (float x : test::sample<float>({-10, 10}, 1000)) {
    float nearest, down, up;
    _zemsAsinh(1, &x, &nearest);
    std::fesetround(FE_DOWNWARD);
    _zemsAsinh(1, &x, &down);
    std::fesetround(FE_UPWARD);
    _zemsAsinh(1, &x, &up);
    std::fesetround(FE_TONEAREST);
    EXPECT_TRUE(down <= nearest && nearest <= up) << x;
  }
}

TEST(Hyperbolic, InversesRaiseNoFlagThatTheirArgumentDoesntDeserve) {
  const auto check = [](auto& unit, auto& strided, auto... arguments) {
    for (auto x : {arguments...}) {
      // Short lengths reach the code for incomplete vectors. With stride 2, (n + 1) / 2 elements
      // end at index 2 at most, inside the arrays of three.
      for (int n = 1; n <= 3; ++n) {
        const decltype(x) a[] = {x, x, x};
        decltype(x) r[3];
        std::feclearexcept(FE_ALL_EXCEPT);
        unit[1](n, a, r);
        strided[1]((n + 1) / 2, a, 2, r, 2);
        // Inexact and underflow are not tested, since ordinary arguments may raise them. Infinity
        // is among the arguments, as it has a proper result.
        EXPECT_FALSE(std::fetestexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW)) << n << " times " << x;
      }
    }
  };
  check(qor_zem_kernel_dAcosh_ttab, qor_zem_kernel_dAcoshI_ttab, 1.0, 1.01, 2.0, 1e10, 1e160, 1e308, inf);
  check(qor_zem_kernel_sAcosh_ttab, qor_zem_kernel_sAcoshI_ttab, 1.0f, 1.01f, 2.0f, 1e10f, 1e30f, 3e38f, float(inf));
  check(qor_zem_kernel_dAsinh_ttab, qor_zem_kernel_dAsinhI_ttab, 0.0, 1e-5, -2.0, 1e10, 1e160, -1e308, -inf);
  check(qor_zem_kernel_sAsinh_ttab, qor_zem_kernel_sAsinhI_ttab, 0.0f, 1e-5f, -2.0f, 1e10f, 1e30f, -3e38f, float(-inf));
}

TEST(Hyperbolic, ReportsTheFunctionsName) {
  static std::string name;
  _zemSetErrorCallBack([](ZemErrorContext* context) -> int32_t {
    name = context->name;
    return 0;
  });
  // Needs an argument that fails, because the callback runs only for failing elements: 1e3
  // overflows, 1 is a pole of atanh, and 0 is outside the domain of acosh.
  const auto expect = [](const char* unit_name, const char* strided_name, auto& unit, auto& strided, auto x) {
    for (int slot = 0; slot < 3; ++slot) {
      auto r = x;
      unit[slot](1, &x, &r);
      EXPECT_EQ(name, unit_name);
      strided[slot](1, &x, 2, &r, 1);
      EXPECT_EQ(name, strided_name);
    }
  };
  expect("vdCosh", "vdCosh", qor_zem_kernel_dCosh_ttab, qor_zem_kernel_dCoshI_ttab, 1e3);
  expect("vsCosh", "vsCosh", qor_zem_kernel_sCosh_ttab, qor_zem_kernel_sCoshI_ttab, 1e3f);
  expect("vdSinh", "vdSinh", qor_zem_kernel_dSinh_ttab, qor_zem_kernel_dSinhI_ttab, 1e3);
  expect("vsSinh", "vsSinh", qor_zem_kernel_sSinh_ttab, qor_zem_kernel_sSinhI_ttab, 1e3f);
  expect("vdAtanh", "vdAtanh", qor_zem_kernel_dAtanh_ttab, qor_zem_kernel_dAtanhI_ttab, 1.0);
  expect("vsAtanh", "vsAtanh", qor_zem_kernel_sAtanh_ttab, qor_zem_kernel_sAtanhI_ttab, 1.0f);
  // The strided kernels of acosh report a name of their own, ending in I, while those above use
  // the contiguous name.
  expect("vdAcosh", "vdAcoshI", qor_zem_kernel_dAcosh_ttab, qor_zem_kernel_dAcoshI_ttab, 0.0);
  expect("vsAcosh", "vsAcoshI", qor_zem_kernel_sAcosh_ttab, qor_zem_kernel_sAcoshI_ttab, 0.0f);
  // Without this the callback would stay registered for tests that run later on this thread.
  _zemClearErrorCallBack();
}
