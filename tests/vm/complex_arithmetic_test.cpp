// Complex sums, products and quotients: special values, reports, and rounding against exact arithmetic.
#include <bit>
#include <random>

#include "support/vector_math.hpp"

namespace {

using test::inf;
using test::qnan;
constexpr double nan_part = test::qnan;

// The operands by parts, the wanted result, and the statuses. These are two because the forms
// report differently: 1e30 * 1e30 in floats overflows silently in the contiguous form and with a
// report in the strided one.
struct Case {
  double ar, ai, br, bi, re, im;
  int unit_status = ZEM_OK, strided_status = ZEM_OK;  // of LA and HA
};

template <class T>
void check(const char* name, void (*const* unit)(int, const std::complex<T>*, const std::complex<T>*, std::complex<T>*),
           void (*const* strided)(int, const std::complex<T>*, int, const std::complex<T>*, int, std::complex<T>*, int),
           std::initializer_list<Case> cases, bool fast_reports = false) {
  using Complex = std::complex<T>;
  for (const Case& c : cases) {
    for (int slot = 0; slot < 3; ++slot) {
      for (const bool contiguous : {true, false}) {
        const Complex a(T(c.ar), T(c.ai)), b(T(c.br), T(c.bi));
        Complex r;
        _zemClearErrStatus();
        contiguous ? unit[slot](1, &a, &b, &r) : strided[slot](1, &a, 2, &b, 3, &r, 2);
        const bool right = test::same(r.real(), T(c.re)) && test::same(r.imag(), T(c.im));
        EXPECT_TRUE(right) << name << " " << test::level_name(slot) << (contiguous ? "" : " strided") << " of " << a
                           << " and " << b << " is " << r << ", not " << c.re << ", " << c.im;
        // Slot 2 is expected to stay silent about overflows unless the caller sets fast_reports,
        // as it does for cDiv.
        const int status = slot == 2 && !fast_reports ? ZEM_OK : contiguous ? c.unit_status : c.strided_status;
        EXPECT_EQ(_zemGetErrStatus(), status) << name << " " << test::level_name(slot) << a << b << contiguous;
      }
    }
  }
}
#define CHECK(function, ...) \
  check(#function, qor_zem_kernel_##function##_ttab, qor_zem_kernel_##function##I_ttab, __VA_ARGS__)

constexpr int over = ZEM_OVERFLOW;

TEST(ComplexSum, OverflowsButCarriesInfinities) {
  // 3e38 + 3e38 exceeds the largest float, about 3.4e38. The same overflow goes unreported when
  // the other part is infinite already, but a NaN there does not silence it.
  CHECK(cAdd, {{3e38, 1, 3e38, 2, inf, 3, over, over},
               {inf, 3e38, 0, 3e38, inf, inf},
               {nan_part, 3e38, 1, 3e38, qnan, inf, over, over}});
  CHECK(zSub, {{-1e308, 0, 1e308, 0, -inf, 0, over, over}, {inf, 0, inf, 0, qnan, 0}, {-0.0, 0, 0, 0, -0.0, 0}});
  const std::complex<double> a[] = {{1, 2}, {-0.0, inf}};
  std::complex<double> r[2];
  _zemzConj(2, a, r);
  EXPECT_EQ(r[0], std::complex<double>(1, -2));
  EXPECT_EQ(r[1].imag(), -inf);
}

// Products where only the directions of infinite operands count.
const std::initializer_list<Case> products = {
    {1, 2, 3, 4, -5, 10},         {-0.0, -0.0, 3, 4, 0, -0.0},  {0, 0, inf, 1, qnan, qnan},
    {inf, 0, 0, 0, qnan, qnan},   {inf, qnan, 1, 0, inf, qnan}, {1, 1, inf, qnan, inf, inf},
    {inf, inf, 1, -1, inf, qnan}, {1, 2, inf, -inf, inf, inf},  {inf, 0, qnan, 1, qnan, qnan},
    {1, 2, qnan, 1, qnan, qnan},  {qnan, inf, 1, 1, -inf, inf},
};
// An infinite operand counts as its direction, with 1 for an infinite part and 0 for a finite one
// or a NaN beside it. For (inf, inf) * (1, -1) this is (1 + i)(1 - i) = 2 + 0i: the 2 becomes inf
// and the 0, times infinity, a NaN.
TEST(ComplexProduct, SpecialValues) {
  CHECK(cMul, products);
  CHECK(zMul, products);
  // The third case needs products wider than float: (1 + 2^-23)(1 - 2^-23) - 1 = -2^-46, whereas a
  // first product rounded to float would be 1 and leave 0.
  CHECK(cMul, {{1e30, 0, 1e30, 0, inf, 0, ZEM_OK, over},
               {1e-30, 1e-30, 1e-30, 0, 0, 0},
               {1 + 0x1p-23, 1, 1 - 0x1p-23, 1, -0x1p-46, 2}});
  CHECK(cMulByConj, {{1, 2, 3, 4, 11, 2}, {-0.0, -0.0, 3, 4, -0.0, 0}});
  // Both products of the first real part pass the range of double, yet 1e310 - 1e310 has to give 0
  // and not a NaN. In these lists a contiguous product or quotient that overflows with a zero part
  // in an operand goes unreported, while the strided form reports it. In the last case the exact
  // product ends in 2^-53 + 2^-64, and 2^-53 is half a last place, so the tiny 2^-64 decides that
  // it goes up.
  CHECK(zMul, {{1e300, 1e300, 1e10, 1e10, 0, inf, over, over},
               {1e300, 0, 1e10, 1e10, inf, inf, ZEM_OK, over},
               {1e-300, 1e-300, 1e-300, 1e-300, 0, 0},
               {0x1p600, 0x1p600, 0x1p-100, 0x1p-100, 0, 0x1p501},
               {1 + 0x1p-30, 1, 1 - 0x1p-30, 1, -0x1p-60, 2},
               {3e-160, 1e-170, 1e-160, 1e-170, 3e-320, 0},
               {-0.0, 0, 1, 0, -0.0, 0},
               {1e300, 0, 1e300, 0, inf, 0, ZEM_OK, over},
               // The product of the real parts lies just above the middle between two numbers.
               {1 + 0x1p-39, 0, 1 + 0x1p-14 + 0x1p-25, 1, 0x1.0004008002001p0, 1 + 0x1p-39}});
  // (-0.0, 0) by the conjugate of (1, 0) adds 0 * 0 to -0.0, which gives +0; zMul subtracts it and
  // keeps -0.0.
  CHECK(zMulByConj, {{1, 2, 3, 4, 11, 2}, {1e300, 1e300, 1e10, 1e10, inf, 0, over, over}, {-0.0, 0, 1, 0, 0, 0}});
}

// A NaN passes with its sign and digits.
TEST(ComplexProduct, KeepsNans) {
  const auto check = [](const char* name, auto& unit, auto& strided, auto nan) {
    using T = decltype(nan);
    const auto bits = [](T x) { return std::bit_cast<test::Bits<T>>(x); };
    for (int slot = 0; slot < 3; ++slot) {
      for (const T part : {nan, -nan}) {
        // The NaN is the imaginary part of b, so both parts of the product depend on it. It must
        // keep its sign even where that product is subtracted or b is conjugated: flipping the
        // sign bit would show here.
        const std::complex<T> a(1, 2), b(3, part);
        std::complex<T> r[2];
        unit[slot](1, &a, &b, &r[0]);
        strided[slot](1, &a, 2, &b, 2, &r[1], 2);
        for (const std::complex<T> z : r) {
          EXPECT_TRUE(bits(z.real()) == bits(part) && bits(z.imag()) == bits(part))
              << name << " " << test::level_name(slot) << b << z;
        }
      }
    }
  };
#define CHECK_NANS(function, nan) \
  check(#function, qor_zem_kernel_##function##_ttab, qor_zem_kernel_##function##I_ttab, nan)
  CHECK_NANS(cMul, std::nanf("5")), CHECK_NANS(cMulByConj, std::nanf("5"));
  CHECK_NANS(zMul, std::nan("5")), CHECK_NANS(zMulByConj, std::nan("5"));
}

TEST(ComplexQuotient, SpecialValues) {
  // None of these is reported, division by zero included. The sign of a zero divisor carries over:
  // 2 + 3i over -0.0 gives two negative infinities. Infinite operands count by direction again:
  // (1, 2) / (inf, -inf) has the signs of (1 + 2i)(1 + i) = -1 + 3i, hence -0.0 and 0.
  const std::initializer_list<Case> quotients = {
      {2, 3, 0, 0, inf, inf},       {2, 3, -0.0, 0, -inf, -inf},  {1, 0, 0, 0, inf, qnan},
      {0, 0, 0, 0, qnan, qnan},     {inf, 0, 0, 0, inf, qnan},    {qnan, 1, 0, 0, qnan, qnan},
      {0, 0, inf, 1, 0, 0},         {1, 1, inf, qnan, 0, 0},      {1, 2, inf, -inf, -0.0, 0},
      {3e38, 3e38, inf, inf, 0, 0}, {inf, qnan, 1, 0, inf, qnan}, {inf, 1, 1, 1, inf, -inf},
      {inf, inf, 1, -1, qnan, inf}, {inf, 2, inf, 1, qnan, qnan}, {inf, 0, qnan, 1, qnan, qnan},
      {1, 2, qnan, 1, qnan, qnan},  {-0.0, -0.0, 3, 4, -0.0, 0},  {-0.0, 0, 3, -4, -0.0, 0},
      {1, 0, 1, 0, 1, 0},           {inf, qnan, 0, 0, inf, qnan},
  };
  CHECK(cDiv, quotients, true);
  CHECK(zDiv, quotients);
  CHECK(cDiv, {{3e38, 3e38, 1e-30, 1e-30, inf, 0, over, over}, {3e38, 0, 1e-30, 0, inf, 0, ZEM_OK, over}}, true);
  CHECK(zDiv, {{1e300, 1e300, 1e-10, 1e-10, inf, 0, over, over},
               {1e300, 0, 1e-10, 0, inf, 0, ZEM_OK, over},
               {1e-300, 1e-300, 1e300, 1e300, 0, 0},
               {1, 2, 1e-310, 1e-310, inf, inf, over, over},
               {1.7e308, 1.7e308, inf, inf, 0, 0},
               {2, 5e-324, 0, -inf, -0.0, 0},
               {1e-300, 1e-300, 1, 1 + 0x1p-30, 0x1.56e1fc2ce1719p-997, -4.656612868740564e-310},
               {0, 1, -0.0, 0x1p-1000, 0x1p1000, -0.0},
               {-5e-324, 2, inf, 0, -0.0, 0}});
}

// Contiguous kernels of complex doubles round to 64 bits first, which shows beside the middle between two numbers.
TEST(ComplexArithmetic, RoundsContiguousResultsTwice) {
  // The first real part is exactly 1 + 2^-53 + 2^-80, just above the middle between 1 and 1 +
  // 2^-52. Rounding to 64 bits drops 2^-80, and the tie then goes to the even 1; a single rounding
  // gives 1 + 2^-52. The last case does the same with 3 / (1 + 2^-52), which lies barely less than
  // 1.5 last places below 3.
  const struct {
    decltype(_zemzMul)* unit;
    decltype(_zemzMulI)* strided;
    std::complex<double> a, b;
    double twice, once;  // real parts
  } cases[] = {
      {_zemzMul, _zemzMulI, {1 + 0x1p-52, 0x1p-80}, {1 - 0x1p-53, -(1 + 0x1p-25)}, 1, 1 + 0x1p-52},
      {_zemzMul,
       _zemzMulI,
       {0x1.ec9e0c95f7ef6p1, 0x1.3a82933a2ae68p0},
       {-0x1.3a82933a2ae68p0, 0x1.ec9e0c95f7efcp1},
       -0x1.2e9a8f8082ed2p3,
       -0x1.2e9a8f8082ed1p+3},
      {_zemzDiv,
       _zemzDivI,
       {-4.581587993141797, -4.5815879931418015},
       {-0.15250429914113486, -0.15250429914113486},
       30.042353028367913,
       30.042353028367916},
      {_zemzDiv, _zemzDivI, {3, 0}, {1 + 0x1p-52, 0}, 3 - 0x1p-50, 3 - 0x1p-51},
  };
  for (const auto& c : cases) {
    std::complex<double> unit, strided;
    c.unit(1, &c.a, &c.b, &unit);
    c.strided(1, &c.a, 2, &c.b, 2, &strided, 2);
    EXPECT_EQ(unit.real(), c.twice) << c.a << c.b;
    EXPECT_EQ(strided.real(), c.once) << c.a << c.b;
  }
}

// Subnormal parts and results count as zero where the thread's mode says so: in strided kernels and at EP. Contiguous
// floats follow the caller.
TEST(ComplexArithmetic, FlushesByMode) {
  // Works until the end of the test. 1e-310 * 0x1p1000 would add about 1e-9 to the first real part
  // but is missing from the wanted -1, and 0.25 * 2^-1022 becomes 0. The last quotient has a part
  // of 2^-1020 + 2^-1050, which is still normal and so has to survive.
  const test::FlushToZero flushing;
  const struct {
    decltype(_zemzMulI)* function;
    std::complex<double> a, b, r;
  } cases[] = {
      {_zemzMulI, {1e-310, 1}, {0x1p1000, 1}, {-1, 0x1p1000}},
      {_zemzMulI, {0x1p-1022, 0x1p-1022}, {0.75, 0.5}, {0, 0x1.4p-1022}},
      {_zemzDivI, {1e-310, 1e-310}, {1e-300, 1e-300}, {0, 0}},
      {_zemzDivI, {0x1p-1022, 0x1p-1022}, {2, 1}, {0, 0}},
      {_zemzDivI, {0, 0x1p-80}, {1 + 0x1p-30, 0x1p470}, {0x1p-550, 0x1p-1020 + 0x1p-1050}},
  };
  for (const auto& c : cases) {
    std::complex<double> r;
    c.function(1, &c.a, 2, &c.b, 2, &r, 2);
    EXPECT_EQ(r, c.r) << c.a << c.b;
  }
  const std::complex<float> a(1, 2), b(1e-40f, 1e-40f);
  std::complex<float> r;
  _zemcDivI(1, &a, 2, &b, 2, &r, 2);
  EXPECT_EQ(r, std::complex<float>(inf, inf));
  // (1 + i)(1 + i) * 2^-140 = 2^-139 i is subnormal as a float, and the contiguous product keeps
  // it although the guard is active.
  const std::complex<float> one(1, 1), tiny(0x1p-140f, 0x1p-140f);
  _zemcMul(1, &one, &tiny, &r);
  EXPECT_EQ(r, std::complex<float>(0, 0x1p-139f));
  _zemcDiv(1, &tiny, &one, &r);
  EXPECT_EQ(r, std::complex<float>(0x1p-140f, 0));
}

struct PolarCase {
  double re, im, r;
};
template <class T>
void check_polar(const char* name, void (*const* unit)(int, const std::complex<T>*, T*),
                 void (*const* strided)(int, const std::complex<T>*, int, T*, int),
                 std::initializer_list<PolarCase> cases) {
  for (const PolarCase& c : cases) {
    for (int slot = 0; slot < 3; ++slot) {
      const std::complex<T> a(T(c.re), T(c.im));
      T one, other;
      unit[slot](1, &a, &one);
      strided[slot](1, &a, 2, &other, 2);
      // Ordinary values within the level's accuracy, others to the bit.
      const double near = std::isfinite(c.r) && c.r != 0 ? std::abs(c.r) * (slot == 2 ? 3e-4 : 4e-7) : 0;
      // For a wanted zero, infinity or NaN near is 0, so the second condition cannot hold and
      // test::same alone decides.
      for (const T r : {one, other}) {
        EXPECT_TRUE(test::same(r, T(c.r)) || std::abs(r - T(c.r)) < near)
            << name << " " << test::level_name(slot) << a << " is " << r << ", not " << c.r;
      }
    }
  }
}
#define POLAR(function, ...) \
  check_polar(#function, qor_zem_kernel_##function##_ttab, qor_zem_kernel_##function##I_ttab, {__VA_ARGS__})

TEST(ComplexPolar, SpecialValues) {
  constexpr double pi = 3.141592653589793;
#define MODULI {3, 4, 5}, {-0.0, -0.0, 0}, {inf, qnan, inf}, {qnan, -inf, inf}, {1, qnan, qnan}, {1e10, 0, 1e10}
  POLAR(cAbs, MODULI, {3e38, 3e38, inf}, {1e-45, 0, 0x1p-149});
  POLAR(zAbs, MODULI, {1e200, 1e200, 1.414213562373095e200}, {1.7e308, 1.7e308, inf},
        {1e-310, 3e-310, 3.1622776601684e-310});
// The signs of zeros choose the angle as in atan2: (-0.0, 0) gives pi, (-0.0, -0.0) gives -pi, and
// (0, -0.0) gives -0.0.
#define ANGLES                                                                                                  \
  {1, 1, pi / 4}, {-1, 0.5, 2.677945044588987}, {0, 0, 0}, {-0.0, 0, pi}, {0, -0.0, -0.0}, {-0.0, -0.0, -pi},   \
      {0, 5, pi / 2}, {2, -0.0, -0.0}, {inf, 1, 0}, {-inf, -1, -pi}, {1, inf, pi / 2}, {-inf, inf, 3 * pi / 4}, \
      {0, qnan, qnan}
  POLAR(cArg, ANGLES, {1e38, 1e-38, 0}, {1, 1e-45, 0x1p-149});
  POLAR(zArg, ANGLES, {1, 1e-300, 1e-300}, {1e300, 1, 1e-300}, {1, 0x1p-1074, 0x1p-1074});
}

// Every part against the exact value, over all magnitudes and with cancellation.
template <class T, class Kernel>
void rounds_well(const char* name, Kernel* const* table, auto exact) {
  std::mt19937_64 random(9);
  constexpr int count = 20000;
  std::vector<std::complex<T>> a(count), b(count), r(count);
  const auto part = [&] {
    const double fraction = 1 + double(random() % (1 << 30)) / (1 << 30) + double(random() % (1 << 22)) * 0x1p-52;
    // The reach keeps products and squared divisors in range, 2^20 for floats and 2^200 for
    // doubles. About half of the powers are 0 to 2 instead, which brings parts of like size
    // together.
    const int reach = sizeof(T) == 4 ? 20 : 200, power = int(random() % (2 * reach)) - reach;
    return T(std::ldexp(random() % 2 ? fraction : -fraction, random() % 2 ? power : int(random() % 3)));
  };
  // Every fourth b is (y(1 + 2^-20), x or -x) for a = (x, y). With x the real part of the product
  // is xy(1 + 2^-20) - yx, about xy * 2^-20. With -x, for i divisible by 8, the same happens in
  // the product by the conjugate.
  for (int i = 0; i < count; ++i) {
    a[i] = {part(), part()}, b[i] = {part(), part()};
    // Parts nearly cancel, in products or in those by the conjugate.
    if (i % 4 == 0) b[i] = {a[i].imag() * (1 + T(0x1p-20)), i % 8 ? a[i].real() : -a[i].real()};
  }
  for (int slot = 0; slot < 3; ++slot) {
    const double allowed = test::claims(name).level[slot].ulp;
    table[slot](count, a.data(), b.data(), r.data());
    for (int i = 0; i < count; ++i) {
      const auto [re, im] = exact(a[i], b[i]);
      ASSERT_LE(test::ulps(r[i].real(), re), allowed) << name << slot << std::hexfloat << a[i] << b[i] << r[i];
      ASSERT_LE(test::ulps(r[i].imag(), im), allowed) << name << slot << std::hexfloat << a[i] << b[i] << r[i];
    }
  }
}

TEST(ComplexArithmetic, RoundsEveryPart) {
  const auto product = [](auto a, auto b) {
    const Real x(a.real()), y(a.imag()), u(b.real()), v(b.imag());
    return std::pair(x * u - y * v, y * u + x * v);
  };
  const auto by_conj = [&](auto a, auto b) { return product(a, std::conj(b)); };
  const auto quotient = [](auto a, auto b) {
    const Real x(a.real()), y(a.imag()), u(b.real()), v(b.imag()), square = u * u + v * v;
    return std::pair((x * u + y * v) / square, (y * u - x * v) / square);
  };
  rounds_well<float>("cMul", qor_zem_kernel_cMul_ttab, product);
  rounds_well<double>("zMul", qor_zem_kernel_zMul_ttab, product);
  rounds_well<float>("cMulByConj", qor_zem_kernel_cMulByConj_ttab, by_conj);
  rounds_well<double>("zMulByConj", qor_zem_kernel_zMulByConj_ttab, by_conj);
  rounds_well<float>("cDiv", qor_zem_kernel_cDiv_ttab, quotient);
  rounds_well<double>("zDiv", qor_zem_kernel_zDiv_ttab, quotient);
}

// The modulus over all magnitudes, and where its last bit is hard to decide.
TEST(ComplexPolar, RoundsModuli) {
  std::mt19937_64 random(10);
  constexpr int count = 20000;
  std::vector<std::complex<double>> a(count);
  std::vector<double> r(count);
  for (auto& z : a) {
    const int power = int(random() % 1800) - 900;
    // Whole numbers below 2^53 scaled by 2^-900 to 2^899, so that squares can leave the range of
    // double both ways. The imaginary part is shifted by up to 8 binary places more.
    z = {std::ldexp(double(random() % (1ull << 53)), power),
         std::ldexp(double(random() % (1ull << 53)), power + int(random() % 9))};
  }
  qor_zem_kernel_zAbs_ttab[1](count, a.data(), r.data());
  for (int i = 0; i < count; ++i) {
    const Real x(a[i].real()), y(a[i].imag());
    // Correct rounding errs by at most 0.5, so 0.501 lets a wrong last bit through only when the
    // exact value is almost in the middle.
    ASSERT_LE(test::ulps(r[i], sqrt(x * x + y * y)), 0.501) << std::hexfloat << a[i];
  }
}

}  // namespace
