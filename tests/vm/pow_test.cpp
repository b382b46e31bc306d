// Powers.
#include <cfenv>
#include <vector>

#include "support/vector_math.hpp"
#include "vm/kernels/pow/scalar.hpp"

using namespace test;

TEST(Powers, AreAsAccurateAsTheyClaim) {
  for (const Range b : {Range{-10, 10}, Range{0, 1}}) {
    ACCURACY2(dPow, pow(x, y), {0.001, 100}, b);
    ACCURACY2(sPow, pow(x, y), {0.01, 20}, b);
    ACCURACY2(dPowr, pow(x, y), {0.001, 100}, b);
    ACCURACY2(sPowr, pow(x, y), {0.01, 20}, b);
    ACCURACY2(dPowx, pow(x, y), {0.001, 100}, b);
    ACCURACY2(sPowx, pow(x, y), {0.01, 20}, b);
  }
  ACCURACY2(dPow, pow(x, y), {1e-300, 1e300}, {-1.1, 1.1});
  // The exponent multiplies an error in the logarithm by up to 9000: ln 1.01 is only about
  // 0.00995, yet 1.01^9000 is near 8e38.
  ACCURACY2(dPow, pow(x, y), {0.99, 1.01}, {-9000, 9000});
  // These bases are themselves subnormal.
  ACCURACY2(dPow, pow(x, y), {1e-310, 2e-308}, {0.1, 1});
  ACCURACY2(dPow, pow(x, y), {2, 10}, {-310, -300});
}

// Down to the least normal numbers no step gives subnormal ones, which would be lost.
TEST(Powers, KeepTheirDigitsWhereSubnormalNumbersAreFlushed) {
  const FlushToZero on;
  // The ranges stop just short of the subnormal numbers: 2.01^-1014 is about 2^-1021.3, above
  // 2^-1022. For float, 2.01^-125 is about 2^-125.9, above 2^-126.
  ACCURACY2(dPow, pow(x, y), {2, 2.01}, {-1014, -1000});
  ACCURACY2(dPowr, pow(x, y), {2, 2.01}, {-1014, -1000});
  ACCURACY2(dPowx, pow(x, y), {2, 2.01}, {-1014, -1000});
  ACCURACY2(sPow, pow(x, y), {2, 2.01}, {-125, -110});
  ACCURACY2(sPowr, pow(x, y), {2, 2.01}, {-125, -110});
  ACCURACY2(sPowx, pow(x, y), {2, 2.01}, {-125, -110});
}

TEST(Powers, FollowTheRulesOfTheStandard) {
  // An exponent of 0 or a base of 1 gives 1 even beside a NaN. A negative base needs an integral
  // exponent: 2^60 counts as even, while 1.0 / 3 is no integer, so -8 has no cube root here.
  SPECIAL2_SD(Pow, {1, qnan, 1}, {qnan, 0.0, 1}, {-0.0, -3, -inf, ZEM_DOMAIN}, {-0.0, -2, inf, ZEM_DOMAIN},
              {-0.0, 3, -0.0}, {-0.0, 0.5, 0.0}, {-1, inf, 1}, {-1, 0x1p60, 1}, {-1, -5, -1},
              {-1, 0.5, qnan, ZEM_DOMAIN}, {-inf, -3, -0.0}, {-inf, 3, -inf}, {-inf, 2.5, inf},
              {-8, 1.0 / 3, qnan, ZEM_DOMAIN}, {0.5, -inf, inf}, {2, -inf, 0.0}, {-0.5, inf, 0.0}, {qnan, 1, qnan},
              {-2, 3, -8}, {0.5, -10, 1024});
  // Powr refuses negative bases even with integral exponents and gives NaN for 1^NaN and inf^0,
  // where Pow has a value or may have one. Zero to a negative power is infinite without an error,
  // unlike in Pow.
  SPECIAL2_SD(Powr, {1, qnan, qnan}, {qnan, 0.0, qnan}, {-0.0, qnan, qnan, ZEM_DOMAIN}, {0.0, qnan, qnan},
              {-2, 0.0, qnan, ZEM_DOMAIN}, {0.0, -1, inf}, {inf, 0.0, qnan}, {-2, 3, qnan, ZEM_DOMAIN}, {0.0, 2, 0.0},
              {2, inf, inf}, {1, 5, 1});
  // An odd exponent keeps the sign of a negative base even when the result vanishes, as in
  // (-3)^-1075.
  SPECIAL2(dPow, {2, 1024, inf, ZEM_OVERFLOW}, {2, -1074, 0x1p-1074}, {2, -1080, 0.0}, {-3, -1075, -0.0},
           {-2, 0x1p60, inf, ZEM_OVERFLOW}, {0x1p-1070, 0.5, 0x1p-535}, {1 + 0x1p-52, 0x1p-20, 1}, {2, 999, 0x1p999});
  // Unlike Pow, Powr reports underflow, at 2^-1074 and below; 2^-1030 is subnormal too but passes
  // without it.
  SPECIAL2(dPowr, {2, 1024, inf, ZEM_OVERFLOW}, {2, -1074, 0x1p-1074, ZEM_UNDERFLOW}, {2, -1030, 0x1p-1030},
           {2, -1080, 0.0, ZEM_UNDERFLOW});
  SPECIAL2(sPow, {2, 128, inf, ZEM_OVERFLOW}, {2, 151, inf, ZEM_OVERFLOW}, {2, -149, 0x1p-149});
  SPECIAL2(sPowr, {2, 128, inf, ZEM_OVERFLOW}, {3, 90, inf, ZEM_OVERFLOW}, {0.5, -135, inf, ZEM_OVERFLOW});
  // The mode is set by a call here, not by an object, so it must be switched back below or it
  // would last into later tests. With it 1e-310 counts as zero, hence the infinity and error for
  // the exponent -1.
  _zemSetMode(ZEM_FTZDAZ_ON);
  SPECIAL2(dPow, {1e-310, 0.5, 0.0}, {1e-310, -1, inf, ZEM_DOMAIN});
  SPECIAL2(sPowr, {1e-40f, 0.5, 0.0});
  _zemSetMode(ZEM_FTZDAZ_OFF);
}

// However they come about: most are computed in vectors, beside zeros and positive numbers.
template <class T, auto& pow, auto& powx>
void expect_scalar_powers() {
  using namespace qor::vm;
  const int n = 30000;
  const std::vector<T> sizes = sample<T>({1e-3, 1e3}, n), near_one = sample<T>({0.99, 1.01}, n);
  std::vector<T> a, b, r(n);
  for (int i = 0; i < n; ++i) {
    // Every third base lies near 1 and gets an exponent of up to 999 in size; the others get at
    // most 20. Both lines test i % 3, and must agree, or large bases would meet large exponents.
    const T size = i % 3 ? sizes[i] : near_one[i];
    // Of sixteen neighbours one is zero, one positive and fourteen negative, so the special cases
    // fall among ordinary ones.
    a.push_back(i % 16 == 5 ? T(0) : i % 16 == 9 ? size : -size);
    b.push_back(T(i % 3 ? i % 41 - 20 : i % 1999 - 999));
  }
  const auto check = [&](Rules rules, T x, T y, T result, int slot) {
    T wanted;
    // The rules are a template argument of power_lane, so a value known only at run time has to
    // choose between two calls.
    rules == Rules::pow ? power_lane<Rules::pow>(x, y, wanted) : power_lane<Rules::powx>(x, y, wanted);
    EXPECT_TRUE(same(result, wanted)) << x << "^" << y << " " << level_name(slot) << " gives " << result;
  };
  for (int slot = 0; slot < 3; ++slot) {
    pow[slot](n, a.data(), b.data(), r.data());
    for (int i = 0; i < n; ++i) {
      // Positive bases are only there as neighbours; their results are not held to the scalar
      // function.
      if (a[i] <= 0) check(Rules::pow, a[i], b[i], r[i], slot);
    }
    // One odd and one even exponent: 11 keeps the sign of the base and takes zero to zero, -12
    // drops the sign and takes zero to infinity.
    for (T exponent : {11, -12}) {
      powx[slot](n, a.data(), exponent, r.data());
      for (int i = 0; i < n; ++i) {
        if (a[i] <= 0) check(Rules::powx, a[i], exponent, r[i], slot);
      }
    }
  }
}
TEST(Powers, OfNegativeNumbersAreTheScalarPowers) {
  expect_scalar_powers<double, qor_zem_kernel_dPow_ttab, qor_zem_kernel_dPowx_ttab>();
  expect_scalar_powers<float, qor_zem_kernel_sPow_ttab, qor_zem_kernel_sPowx_ttab>();
}

TEST(Powers, RaiseInvalidOnlyWhereTheyAreUndefined) {
  const double a[] = {2, 0.5, 1e-310, inf, 0}, b[] = {1000, 1010, 0.5, 2, 3};
  double r;
  for (int i = 0; i < 5; ++i) {
    // The flags are sticky, so what earlier work raised has to go before each call.
    std::feclearexcept(FE_ALL_EXCEPT);
    _zemdPowr(1, &a[i], &b[i], &r);
    EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << a[i] << "^" << b[i];
  }
  // Element 4 is zero, so this is 0^0, which Powr leaves undefined. The flag was found clear after
  // the last round, so this call must be what raises it.
  _zemdPowr(1, &a[4], &a[4], &r);
  EXPECT_TRUE(std::isnan(r) && std::fetestexcept(FE_INVALID));
}

// Results that the formulas fix to the bit.
TEST(Powers, GiveTheKnownBits) {
  struct {
    void (*function)(int, const double*, const double*, double*);
    double a, b, r;
  } doubles[] = {{_zemdPow, 10.3, -7.77, 0x1.cfc5a7ea55ca1p-27},
                 {_zemdPow_50, 10.3, -7.77, 0x1.cfc5a7ea55ca1p-27},
                 {_zemdPow, 1.7, 0.37, 0x1.3788d12165aaap0},
                 {_zemdPow_50, 1.7, 0.37, 0x1.3788d12165aabp0},
                 {_zemdPow_50, 2.5, -7.77, 0x1.a8348bfa62839p-11},
                 {_zemdPow, 3, 100, 5.153775207320113e+47},
                 {_zemdPow_50, 0x1.005f7e9092935p+0, 0x1.8914p+17, 0x1.b4d35844aef8p+422}};
  // Equality is meant to the last bit: _zemdPow and _zemdPow_50 agree on 10.3^-7.77 but differ by
  // one unit on 1.7^0.37. The float entries likewise fix results that are not the nearest, such as
  // 100.0087 for 10^2.
  for (const auto& c : doubles) {
    double r;
    c.function(1, &c.a, &c.b, &r);
    EXPECT_EQ(r, c.r) << c.a << "^" << c.b;
  }
  struct {
    void (*function)(int, const float*, const float*, float*);
    float a, b, r;
  } floats[] = {{_zemsPow_21, 3.7f, 2.3f, 0x1.4453ep4f},   {_zemsPow_21, 10, 0.5f, 3.1622776985168457f},
                {_zemsPow_21, 3, 1, 3.000000238418579f},   {_zemsPow_21, 0.9921875f, 2, 0.98443603515625f},
                {_zemsPow_11, 10, 2, 100.00871276855469f}, {_zemsPow_11, 10, 0.5f, 3.162564754486084f}};
  for (const auto& c : floats) {
    float r;
    c.function(1, &c.a, &c.b, &r);
    EXPECT_EQ(r, c.r) << c.a << "^" << c.b;
  }
  const float a[] = {27, 2, 0.9921875f, 1.015625f}, b[] = {1.0f / 3, 2.5f, 93, 93},
              wanted[] = {3.000000476837158f, 5.656853199005127f, 0x1.edc36ap-2f, 0x1.0ea2a8p2f};
  for (int i = 0; i < 4; ++i) {
    float r;
    _zemsPowx_21(1, &a[i], b[i], &r);
    EXPECT_EQ(r, wanted[i]) << a[i] << "^" << b[i];
  }
}

// Whatever way an exponent takes, the power is right; b = -5 and 10 take the general one at all levels.
TEST(Powers, OfOneExponentTakeItsShortestWay) {
  const double exponents[] = {0,  1,  -1, 2,  3,   4,    5,       6,        7,       8,   9,   10,
                              -2, -3, -4, -5, 0.5, -0.5, 1.0 / 3, -1.0 / 3, 2.0 / 3, 1.5, 0.3, 300};
  // The zeros lie where an increment of 2 skips them, so the strided calls read 0.3, 1, 2.7 and
  // 0.9.
  const double a[] = {0.3, 0, 1, 0, 2.7, 0, 0.9, 0};
  for (int slot = 0; slot < 3; ++slot) {
    for (double b : exponents) {
      double unit[8], strided[8] = {}, last = 0;
      qor_zem_kernel_dPowx_ttab[slot](8, a, b, unit);
      qor_zem_kernel_dPowxI_ttab[slot](4, a, 2, b, strided, 1);
      // With a result increment of 0 each power overwrites the one before, and the power of the
      // last base, 0.9, must remain.
      qor_zem_kernel_dPowxI_ttab[slot](4, a, 2, b, &last, 0);
      for (int i = 0; i < 4; ++i) {
        // The tolerance is relative, since 0.3^300 is about 1e-157 and an absolute one would
        // accept anything there. The last level gets 1e-7, the others 1e-14.
        const double wanted = std::pow(a[2 * i], b), tolerance = (slot == 2 ? 1e-7 : 1e-14) * wanted;
        EXPECT_NEAR(unit[2 * i], wanted, tolerance) << a[2 * i] << "^" << b << " " << level_name(slot);
        EXPECT_NEAR(strided[i], wanted, tolerance) << a[2 * i] << "^" << b << " " << level_name(slot);
      }
      EXPECT_NEAR(last, std::pow(0.9, b), 1e-7 * std::pow(0.9, b)) << b;
    }
  }
  // Random numbers are made by these, which must be the same on every processor: no estimate of a root has a part in
  // it.
  for (const float x : sample<float>({0.01, 100}, 100)) {
    const double wide = x;
    float r;
    double wide_r;
    _zemsPowx_21(1, &x, 1.5f, &r);
    _zemdPowx_26(1, &wide, 1.5, &wide_r);
    // Exact equality holds only if the kernel too rounds twice, once for the root and once for the
    // product, in the precision of its type.
    EXPECT_TRUE(r == x * std::sqrt(x) && wide_r == wide * std::sqrt(wide)) << x;
  }
  const float negative = -1, zero = 0;
  float r;
  // The call returns the status it clears. This one drops what is left over, and the next both
  // reads the error of (-1)^2.5 and makes room for that of 0^-2.5.
  _zemClearErrStatus();
  _zemsPowx(1, &negative, 2.5f, &r);
  EXPECT_EQ(_zemClearErrStatus(), ZEM_DOMAIN);
  _zemsPowx(1, &zero, -2.5f, &r);
  EXPECT_TRUE(r == inf && _zemClearErrStatus() == ZEM_DOMAIN);
}
