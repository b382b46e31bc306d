// Complex elementary functions: either part of a result against exact arithmetic, special values, and reports.
#include <pmmintrin.h>

#include <bit>
#include <cerrno>
#include <cfenv>
#include <random>

#include "support/vector_math.hpp"

namespace {

using test::inf;
using test::qnan;

// A complex number to many bits, and the principal functions by their definitions.
struct Exact {
  Real re, im;

  friend Exact operator+(const Exact& a, const Exact& b) { return {a.re + b.re, a.im + b.im}; }
  friend Exact operator-(const Exact& a, const Exact& b) { return {a.re - b.re, a.im - b.im}; }
  friend Exact operator*(const Exact& a, const Exact& b) {
    return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
  }
  friend Exact operator/(const Exact& a, const Exact& b) {
    const Real norm = b.re * b.re + b.im * b.im;
    return {(a.re * b.re + a.im * b.im) / norm, (a.im * b.re - a.re * b.im) / norm};
  }
};
const Exact one{1, 0}, i{0, 1};
Exact exp(const Exact& z) { return {exp(z.re) * cos(z.im), exp(z.re) * sin(z.im)}; }
Exact cosh(const Exact& z) { return {cosh(z.re) * cos(z.im), sinh(z.re) * sin(z.im)}; }
Exact sinh(const Exact& z) { return {sinh(z.re) * cos(z.im), cosh(z.re) * sin(z.im)}; }
// Without the difference of huge numbers that sinh z / cosh z has.
Exact tanh(const Exact& z) {
  // c * c + s * s equals |cosh z|^2, since cosh^2 x = 1 + sinh^2 x. Both parts share it as
  // divisor, and nothing is subtracted.
  const Real s = sinh(z.re), c = cos(z.im), norm = c * c + s * s;
  return {s * cosh(z.re) / norm, c * sin(z.im) / norm};
}
Exact ln(const Exact& z) { return {log(hypot(z.re, z.im)), atan2(z.im, z.re)}; }
Exact sqrt(const Exact& z) {
  // Adds magnitudes rather than subtracting them, so neither part loses digits. For -3 - 4i: large
  // = sqrt((5 + 3) / 2) = 2 and small = 4 / 4 = 1; the negative real part swaps them, and the sign
  // of the imaginary part gives 1 - 2i. z must not be 0, since small divides by large.
  const Real large = sqrt((hypot(z.re, z.im) + abs(z.re)) / 2), small = abs(z.im) / (large * 2);
  const Real &re = z.re < 0 ? small : large, &im = z.re < 0 ? large : small;
  return {re, z.im < 0 ? -im : im};
}
Exact asinh(const Exact& z) { return ln(z + sqrt(z * z + one)); }
Exact atanh(const Exact& z) { return (ln(one + z) - ln(one - z)) / Exact{2, 0}; }
// Two roots, because sqrt(z * z - 1) would take the wrong sign left of the imaginary axis. At -2 +
// 0i the roots multiply to -1.732, and ln(-3.732) = 1.317 + pi i; the single root 1.732 would give
// the real part -1.317.
Exact acosh(const Exact& z) { return ln(z + sqrt(z + one) * sqrt(z - one)); }

// Either part of each result beside the exact one, over arguments whose parts have sizes from 2^-scale to 2^scale.
template <class T>
void accuracy(const std::string& name, void (*const* unit)(int, const std::complex<T>*, std::complex<T>*),
              void (*const* strided)(int, const std::complex<T>*, int, std::complex<T>*, int),
              Exact (*exact)(const Exact&), int scale) {
  std::mt19937_64 random(7);
  std::uniform_real_distribution<double> fraction(1, 2), exponent(-scale, scale);
  const auto part = [&] { return T(std::ldexp(fraction(random), int(exponent(random))) * (random() % 2 ? 1 : -1)); };
  std::vector<std::complex<T>> a(test::detail::samples(4000));
  for (auto& z : a) z = {part(), part()};
  for (const qor::vm::Claim& claim : test::detail::known_worst(name)) a.push_back({T(claim.at[0]), T(claim.at[1])});
  std::vector<Real> wanted;
  for (const auto& z : a) {
    const Exact r = exact({z.real(), z.imag()});
    wanted.push_back(r.re), wanted.push_back(r.im);
  }
  const int n = int(a.size());
  // compare works on plain numbers, two per argument with the real part first, as wanted is laid
  // out. The cast relies on std::complex being stored as an array of two such numbers.
  test::detail::compare<T>(
      name, name + "I", wanted, [&](int slot, T* r) { unit[slot](n, a.data(), reinterpret_cast<std::complex<T>*>(r)); },
      [&](int slot, T* r) {
        // Results are written two apart, then spread so that number j of wanted stands at r[2 *
        // j]: the real part of argument k is j = 2k and goes to r[4 * k], the imaginary part to
        // r[4 * k + 2]. r must have room for that.
        std::vector<std::complex<T>> apart(2 * n);
        strided[slot](n, a.data(), 1, apart.data(), 2);
        for (int k = 0; k < n; ++k) r[4 * k] = apart[2 * k].real(), r[4 * k + 2] = apart[2 * k].imag();
      },
      [&](std::size_t k) {
        return test::detail::hexadecimal(a[k / 2].real()) + ", " + test::detail::hexadecimal(a[k / 2].imag());
      });
}
// Defines one test for the kernels of both formats. The formula sees the argument as z and may use
// the constants one and i, but no locals: the lambda captures nothing, so that it converts to a
// function pointer.
#define ACCURATE(F, scale, formula)                                                          \
  TEST(ComplexAccuracy, F) {                                                                 \
    const auto exact = [](const Exact& z) -> Exact { return formula; };                      \
    accuracy("c" #F, qor_zem_kernel_c##F##_ttab, qor_zem_kernel_c##F##I_ttab, exact, scale); \
    accuracy("z" #F, qor_zem_kernel_z##F##_ttab, qor_zem_kernel_z##F##I_ttab, exact, scale); \
  }
// The scale bounds the arguments by about 2^20 here, far beyond where exp overflows, so some exact
// values lie outside both formats. The circular functions come from the hyperbolic ones by sin z =
// sinh(iz) / i and the like.
ACCURATE(Exp, 20, exp(z))
ACCURATE(Cosh, 20, cosh(z))
ACCURATE(Sinh, 20, sinh(z))
ACCURATE(Tanh, 20, tanh(z))
ACCURATE(Cos, 20, cosh(i* z))
ACCURATE(Sin, 20, sinh(i* z) / i)
ACCURATE(Tan, 20, tanh(i* z) / i)
ACCURATE(Asinh, 10, asinh(z))
ACCURATE(Atanh, 10, atanh(z))
ACCURATE(Acosh, 10, acosh(z))
ACCURATE(Asin, 10, asinh(i* z) / i)
ACCURATE(Atan, 10, atanh(i* z) / i)
ACCURATE(Acos, 10, (Exact{Real::pi() / 2, 0} - asinh(i * z) / i))
ACCURATE(Ln, 30, ln(z))
ACCURATE(Log10, 30, (ln(z) / Exact{log(Real(10)), 0}))
ACCURATE(Sqrt, 30, sqrt(z))

// Argument and result, and the status that the thread then has.
struct Case {
  double x, y, re, im;
  int status = ZEM_OK;
};

// Ordinary values to the last bit or the one beside, special ones exactly; errno stays as it was.
template <class T>
void special(const char* name, void (*const* unit)(int, const std::complex<T>*, std::complex<T>*),
             void (*const* strided)(int, const std::complex<T>*, int, std::complex<T>*, int),
             std::initializer_list<Case> cases) {
  const auto close = [](T r, T wanted) {
    if (test::same(r, wanted)) return true;
    // Without the first two conditions a finite result would pass for a wanted infinity, as inf <=
    // epsilon * inf holds, and -0.0 would pass for 0.
    return std::isfinite(wanted) && wanted != 0 &&
           std::abs(r - wanted) <= std::numeric_limits<T>::epsilon() * std::abs(wanted);
  };
  for (const Case& c : cases) {
    const std::complex<T> a(T(c.x), T(c.y));
    for (int slot = 0; slot < 3; ++slot) {
      for (const bool contiguous : {true, false}) {
        std::complex<T> r;
        _zemClearErrStatus();
        errno = 0;
        contiguous ? unit[slot](1, &a, &r) : strided[slot](1, &a, 2, &r, 2);
        EXPECT_TRUE(close(r.real(), T(c.re)) && close(r.imag(), T(c.im)))
            << name << " " << test::level_name(slot) << a << " is " << r << ", not " << c.re << ", " << c.im;
        EXPECT_EQ(_zemClearErrStatus(), c.status) << name << " " << test::level_name(slot) << a;
        EXPECT_TRUE(errno == 0 || c.status != ZEM_OK) << name << a;
      }
    }
  }
}
#define SPECIAL_C(F, ...) special("c" #F, qor_zem_kernel_c##F##_ttab, qor_zem_kernel_c##F##I_ttab, {__VA_ARGS__})
#define SPECIAL_Z(F, ...) special("z" #F, qor_zem_kernel_z##F##_ttab, qor_zem_kernel_z##F##I_ttab, {__VA_ARGS__})
// A list for both formats may hold only results that agree after narrowing, which is why 3000
// stands for overflow: it is far beyond both. The macro makes two statements and needs braces
// under an if or a loop.
#define SPECIAL_BOTH(F, ...) \
  SPECIAL_C(F, __VA_ARGS__); \
  SPECIAL_Z(F, __VA_ARGS__)

constexpr int over = ZEM_OVERFLOW;
constexpr double pi = 3.141592653589793, half = pi / 2, quarter = pi / 4;

TEST(ComplexFunctions, HyperbolicAndCircularSpecialValues) {
  // Signs of zeros follow the formula: the imaginary part is sinh x sin y, so -0.0 * 0 gives -0.0.
  // An overflow is reported for 3000 + i but not for 3000 + 0i, though both have an infinite real
  // part.
  SPECIAL_BOTH(Cosh, {0, 0, 1, 0}, {-0.0, 0, 1, -0.0}, {-inf, 0, inf, -0.0}, {0, inf, qnan, 0}, {-0.0, inf, qnan, -0.0},
               {0, qnan, qnan, -0.0}, {inf, qnan, inf, qnan}, {inf, inf, inf, qnan}, {qnan, 0, qnan, 0},
               {qnan, 1, qnan, qnan}, {1, inf, qnan, qnan}, {inf, 0.5, inf, inf}, {inf, 2, -inf, inf},
               {3000, 1, inf, inf, over}, {3000, 0, inf, 0});
  SPECIAL_BOTH(Sinh, {inf, 0, inf, 0}, {0, inf, 0, qnan}, {1, inf, qnan, qnan}, {qnan, 0, qnan, 0}, {-0.0, 0, -0.0, 0},
               {inf, qnan, inf, qnan}, {-3000, 2, inf, inf, over});
  // For large arguments the imaginary part vanishes but keeps the sign of sin y cos y: positive
  // for y = -2, negative for y = 2.
  SPECIAL_BOTH(Tanh, {0, 0, 0, 0}, {-0.0, 0, -0.0, 0}, {0, 1, 0, 1.5574077246549023}, {1000, 1, 1, 0},
               {-1000, -2, -1, 0}, {inf, qnan, 1, 0}, {inf, 2, 1, -0.0}, {-inf, -inf, -1, -0.0}, {qnan, 0, qnan, 0},
               {qnan, 1, qnan, qnan}, {1, qnan, qnan, qnan}, {0, inf, qnan, qnan}, {1000, 1e-30, 1, 0});
  SPECIAL_BOTH(Cos, {0, 1000, inf, -0.0}, {1, 1000, inf, -inf, over}, {qnan, 1, qnan, qnan}, {inf, 0, qnan, -0.0});
  SPECIAL_BOTH(Sin, {1, 1000, inf, inf, over}, {0, 1000, 0, inf}, {-0.0, 0, -0.0, 0});
  SPECIAL_BOTH(Tan, {0, 1000, 0, 1}, {1, 0, 1.5574077246549023, 0}, {inf, 1, qnan, qnan}, {1, inf, 0, 1});
  SPECIAL_C(Cos, {1, 100, inf, -inf, over}, {0, 100, inf, -0.0});
  // sinh 711 exceeds the largest double, but times sin(1e-300) it is about 3.04e8, so the factors
  // have to be combined before the exponential is formed in full. The infinite real part is still
  // reported.
  SPECIAL_Z(Cosh, {711, 1e-300, inf, 303631368.88649964, over}, {710, 0, 1.1169973830808557e308, 0},
            {838, 1e-72, inf, 4.3425601156774065e291, over}, {-1440, 1e-45, inf, -inf, over});
  SPECIAL_Z(Sinh, {-838.05, 1e-72, -inf, 4.5652079338867734e291, over});
  SPECIAL_Z(Cos, {1e-72, 838, inf, -4.3425601156774065e291, over});
  SPECIAL_Z(Sin, {1e-310, 0, 1e-310, 0}, {1e-72, 838, 4.3425601156774065e291, inf, over});
  SPECIAL_Z(Tan, {half, 0, 1.633123935319537e16, 0});
}

TEST(ComplexFunctions, ExponentialSpecialValues) {
  // e^-inf is 0 whatever the angle, even for an infinite or NaN one, and a finite angle gives it
  // signs: cos 2 is negative, hence -0.0 for (-inf, 2).
  SPECIAL_BOTH(Exp, {0, 0, 1, 0}, {-0.0, -0.0, 1, -0.0}, {qnan, 0, qnan, 0}, {inf, 0, inf, 0}, {-inf, -0.0, 0, -0.0},
               {3000, 1, inf, inf, over}, {3000, 2, -inf, inf, over}, {-3000, 2, -0.0, 0}, {1, inf, qnan, qnan},
               {inf, inf, inf, qnan}, {-inf, inf, 0, 0}, {-inf, -inf, 0, -0.0}, {-inf, qnan, 0, 0}, {inf, 2, -inf, inf},
               {-inf, 2, -0.0, 0}, {0, qnan, qnan, qnan}, {qnan, 1, qnan, qnan}, {3000, 0, inf, 0});
  SPECIAL_C(Exp, {100, 1, inf, inf, over}, {100, 20000, inf, inf, over}, {100, 0, inf, 0});
  // e^1000 is about 2e434, and 1e-320 brings it back to 2e114. At the other end e^-730 is
  // subnormal, and both parts keep what digits are left.
  SPECIAL_Z(Exp, {1000, 1e-320, inf, 1.970049181575233e114, over}, {0, 1e-310, 1, 1e-310},
            {838, 1e-72, inf, 8.685120231354813e291, over}, {4.8e150, 3.5e-51, inf, inf, over},
            {-730, 1, 4.9849988501267173e-318, 7.763673448902472e-318}, {-745, 1e-5, 5e-324, 0});
}

TEST(ComplexFunctions, InverseSpecialValues) {
  // On the cuts the sign of a zero imaginary part tells the side: -2 + 0i and -2 - 0i give
  // conjugate results. Infinite arguments give the limits of the angle, such as 3/4 pi for (-inf,
  // inf).
  SPECIAL_BOTH(Acos, {0, 0, half, -0.0}, {0, -0.0, half, 0}, {1, 0, 0, -0.0}, {-1, 0, pi, -0.0},
               {-2, 0, pi, -1.3169578969248168}, {-2, -0.0, pi, 1.3169578969248168}, {0.5, 0, 1.0471975511965979, -0.0},
               {0, 1, half, -0.881373587019543}, {-inf, 2, pi, -inf}, {inf, -2, 0, inf}, {inf, inf, quarter, -inf},
               {-inf, inf, 3 * quarter, -inf}, {qnan, inf, qnan, -inf}, {inf, qnan, qnan, inf}, {2, qnan, qnan, qnan},
               {0, qnan, half, qnan}, {qnan, 0, qnan, qnan}, {1, inf, half, -inf});
  SPECIAL_BOTH(Acosh, {0, 0, 0, half}, {0, -0.0, 0, -half}, {1, 0, 0, 0}, {-1, 0, 0, pi},
               {-2, -0.0, 1.3169578969248168, -pi}, {0, 2, 1.4436354751788103, half}, {-inf, 2, inf, pi},
               {qnan, inf, inf, qnan}, {0, qnan, qnan, qnan}, {inf, qnan, inf, qnan});
  SPECIAL_BOTH(Asinh, {0, 0, 0, 0}, {-0.0, -0.0, -0.0, -0.0}, {1, 0, 0.881373587019543, 0},
               {0, 0.5, 0, 0.5235987755982989}, {0, 2, 1.3169578969248168, half}, {-0.0, 2, -1.3169578969248168, half},
               {qnan, 0, qnan, 0}, {inf, 1, inf, 0}, {-inf, -1, -inf, -0.0}, {inf, inf, inf, quarter},
               {1, inf, inf, half}, {qnan, inf, inf, qnan}, {1, qnan, qnan, qnan}, {inf, qnan, inf, qnan});
  SPECIAL_BOTH(Asin, {2, 0, half, 1.3169578969248168}, {2, -0.0, half, -1.3169578969248168},
               {0.5, 0, 0.5235987755982989, 0}, {0, qnan, 0, qnan}, {inf, qnan, qnan, -inf}, {qnan, -inf, qnan, -inf});
  SPECIAL_BOTH(Atanh, {0, 0, 0, 0}, {-0.0, -0.0, -0.0, -0.0}, {0, 1, 0, quarter}, {0.5, 0, 0.5493061443340549, 0},
               {2, 0, 0.5493061443340549, half}, {-2, -0.0, -0.5493061443340549, -half}, {1, 0, inf, 0},
               {-1, -0.0, -inf, -0.0}, {inf, 1, 0, half}, {-inf, -1, -0.0, -half}, {1, inf, 0, half},
               {qnan, inf, 0, half}, {0, qnan, 0, qnan}, {1, qnan, qnan, qnan}, {qnan, 1, qnan, qnan},
               {qnan, 0, qnan, qnan});
  SPECIAL_BOTH(Atan, {0, 1, 0, inf}, {0, 2, half, 0.5493061443340549}, {-0.0, -2, -half, -0.5493061443340549},
               {1, 0, quarter, 0}, {qnan, 0, qnan, 0}, {0, qnan, qnan, qnan}, {-inf, 1, -half, 0});
  // Tiny parts must not vanish beside large ones: for 2 + 1e-300i the real part is 1e-300 / sqrt(2
  // * 2 - 1) = 5.77e-301.
  SPECIAL_Z(Acos, {2, 1e-300, 5.773502691896258e-301, -1.3169578969248168}, {1e300, 1e300, quarter, -691.8152486690536},
            {0.5, 1e-310, 1.0471975511965979, -1.15470053837925e-310});
  SPECIAL_Z(Asinh, {1e-300, 0.95, 3.202563076101741e-300, 1.2532358975033751});
  SPECIAL_Z(Atanh, {1e-20, 1, 5e-21, quarter});
}

TEST(ComplexFunctions, LogarithmAndRootSpecialValues) {
  // A zero gives -inf with the angle that its signs choose, and no status. In the list for doubles
  // alone, 1 + 1e-160i has the modulus 1 + 5e-321, so the real part comes from half the square of
  // the imaginary one.
  SPECIAL_BOTH(Ln, {1, 0, 0, 0}, {-1, 0, 0, pi}, {-1, -0.0, 0, -pi}, {0, 0, -inf, 0}, {-0.0, -0.0, -inf, -pi},
               {1, inf, inf, half}, {-inf, 1, inf, pi}, {-inf, -inf, inf, -3 * quarter}, {inf, 1, inf, 0},
               {qnan, inf, inf, qnan}, {inf, qnan, inf, qnan}, {qnan, 1, qnan, qnan}, {1, qnan, qnan, qnan},
               {3, 4, 1.6094379124341003, 0.9272952180016122});
  // Beside the unit circle all bits of |z|^2 - 1 count.
  SPECIAL_Z(Ln, {0.6, 0.8, 2.2204460492503132e-17, 0.9272952180016123}, {1e308, 1e308, 709.542782232446, quarter},
            {5e-324, 0, -744.4400719213812, 0}, {1, 1e-160, 5e-321, 1e-160},
            {0x1.ffffffffffffcp-1, 0x1.fffffffffffffp-26, 5.473822126268817e-48, 2.9802322387695312e-08});
  SPECIAL_BOTH(Log10, {0, 0, -inf, 0}, {-0.0, 0, -inf, 1.3643763538418414}, {0, -0.0, -inf, -0.0}, {100, 0, 2, 0},
               {-10, 0, 1, 1.3643763538418414}, {-inf, inf, inf, 1.0232822653813811}, {inf, 1, inf, 0});
  SPECIAL_BOTH(Sqrt, {4, 0, 2, 0}, {-4, 0, 0, 2}, {-4, -0.0, 0, -2}, {0, 2, 1, 1}, {-0.0, -0.0, 0, -0.0}, {3, 4, 2, 1},
               {-3, -4, 1, -2}, {qnan, inf, inf, inf}, {1, -inf, inf, -inf}, {-inf, -1, 0, -inf}, {inf, -1, inf, -0.0},
               {-inf, qnan, qnan, inf}, {inf, qnan, inf, qnan}, {qnan, 1, qnan, qnan}, {1, qnan, qnan, qnan});
  // The modulus of the first argument, 4.2e38, does not fit a float though its root does. 1e-40 is
  // subnormal and gets rounded on narrowing, which is why the wanted root is not 1e-20.
  SPECIAL_C(Sqrt, {3e38, 3e38, 1.90297671e19, 7.88238761e18}, {-3.4e38, -1e38, 2.68336563e18, -1.86333155e19},
            {1, 1e-30, 1, 5e-31}, {1e-40, 0, 9.999973025467516e-21, 0});
}

// NaNs pass with their sign and digits.
TEST(ComplexFunctions, KeepNans) {
  // Two NaNs that differ in sign and digits show which of them reached a result. Where both parts
  // are NaN, each is expected back in its own place.
  const double nan = std::bit_cast<double>(0xFFF8000000000123), other = std::bit_cast<double>(0x7FF8000000000456);
  const auto same_bits = [](double a, double b) {
    return std::bit_cast<std::uint64_t>(a) == std::bit_cast<std::uint64_t>(b);
  };
  const auto check = [&](const char* name, auto function, double x, double y, double re, double im) {
    const std::complex<double> a(x, y);
    std::complex<double> r;
    function(1, &a, &r);
    EXPECT_TRUE(same_bits(r.real(), re) && same_bits(r.imag(), im)) << name << a << r;
  };
  check("cosh", _zemzCosh, 1, nan, nan, nan);
  check("sinh", _zemzSinh, other, nan, other, nan);
  check("tan", _zemzTan, nan, 1, nan, nan);
  check("tanh", _zemzTanh, 1, nan, nan, nan);
  check("exp", _zemzExp, 1, nan, nan, nan);
  check("acos", _zemzAcos, 2, nan, nan, nan);
  check("acosh", _zemzAcosh, 2, nan, nan, nan);
  check("asinh", _zemzAsinh, other, nan, other, nan);
  check("atanh", _zemzAtanh, nan, other, nan, other);
  check("sqrt", _zemzSqrt, -test::inf, nan, nan, test::inf);
}

// A finite result is no reason for a flag of an invalid operation, a division by zero or an overflow.
template <class T>
void raises_no_flag(const char* name, void (*const* unit)(int, const std::complex<T>*, std::complex<T>*)) {
  for (const double x : {0.0, 1e-310, 0.3, 1.0, -1.0, 400.0, -1000.0, 1e5, 1e30, 1e300}) {
    for (const double y : {0.0, 1e-310, 0.3, 1.0, -1.0, 400.0, -1000.0, 1e5, 1e30, 1e300}) {
      const std::complex<T> a = {T(x), T(y)};
      if (std::isinf(a.real()) || std::isinf(a.imag())) continue;
      std::complex<T> r;
      // Cleared after the narrowing to T, which can raise an overflow itself.
      std::feclearexcept(FE_ALL_EXCEPT);
      unit[1](1, &a, &r);
      const int flags = std::fetestexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW);
      // A part that is not finite excuses these three flags. The second check is stricter: an
      // invalid operation needs a NaN, and an infinity is not enough.
      EXPECT_TRUE(!flags || !std::isfinite(r.real()) || !std::isfinite(r.imag())) << name << a << " raises " << flags;
      EXPECT_TRUE(!(flags & FE_INVALID) || std::isnan(r.real()) || std::isnan(r.imag())) << name << a << r;
    }
  }
}
#define NO_FLAG(F)                                    \
  raises_no_flag("c" #F, qor_zem_kernel_c##F##_ttab); \
  raises_no_flag("z" #F, qor_zem_kernel_z##F##_ttab)

TEST(ComplexFunctions, RaiseFlagsForInfiniteResultsOnly) {
  NO_FLAG(Cos), NO_FLAG(Sin), NO_FLAG(Tan), NO_FLAG(Cosh), NO_FLAG(Sinh), NO_FLAG(Tanh);
  NO_FLAG(Acos), NO_FLAG(Asin), NO_FLAG(Atan), NO_FLAG(Acosh), NO_FLAG(Asinh), NO_FLAG(Atanh);
  NO_FLAG(Exp), NO_FLAG(Ln), NO_FLAG(Log10), NO_FLAG(Sqrt);
}

// The formulas count on rounding to nearest, so the caller's direction must not reach them.
template <class T>
void rounds_to_nearest(const char* name, void (*const* unit)(int, const std::complex<T>*, std::complex<T>*)) {
  // Arguments where a small part stands beside a large one or, next to pi, the sine almost
  // vanishes, so that directed rounding would show.
  const std::complex<T> a[] = {{T(1.4e-30), T(-1.9e-17)}, {T(3e30), T(1e-35)}, {T(3.1415926535897927), T(2.6e-30)},
                               {T(-0.7), T(0.4)},         {T(1), T(1e-20)},    {T(1e-30), T(1)}};
  std::complex<T> wanted[6], r[6];
  unit[1](6, a, wanted);
  for (int direction : {FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO}) {
    fesetround(direction);
    unit[1](6, a, r);
    // Goes back to nearest before EXPECT_EQ, so that only the kernel runs in the other direction.
    fesetround(FE_TONEAREST);
    for (int k = 0; k < 6; ++k) EXPECT_EQ(r[k], wanted[k]) << name << a[k];
  }
}
#define TO_NEAREST(F)                                    \
  rounds_to_nearest("c" #F, qor_zem_kernel_c##F##_ttab); \
  rounds_to_nearest("z" #F, qor_zem_kernel_z##F##_ttab)

TEST(ComplexFunctions, RoundToNearestWhateverTheCallerDoes) {
  TO_NEAREST(Cos), TO_NEAREST(Sin), TO_NEAREST(Tan), TO_NEAREST(Cosh), TO_NEAREST(Sinh), TO_NEAREST(Tanh);
  TO_NEAREST(Acos), TO_NEAREST(Asin), TO_NEAREST(Atan), TO_NEAREST(Acosh), TO_NEAREST(Asinh), TO_NEAREST(Atanh);
  TO_NEAREST(Exp), TO_NEAREST(Ln), TO_NEAREST(Log10), TO_NEAREST(Sqrt);
}

TEST(ComplexFunctions, SomeStridedFormsFlushByMode) {
  const std::complex<double> a(5e-324, 0), low(-730, 1);
  std::complex<double> r;
  const test::FlushToZero flushing;
  _zemzExpI(1, &low, 2, &r, 2);
  EXPECT_EQ(r, std::complex<double>(0, 0));
  _zemzExp(1, &low, &r);
  EXPECT_EQ(r, std::complex<double>(4.984998850126717e-318, 7.763673448902472e-318));
  // Flushed, a is 0 and its logarithm -inf instead of about -744.4.
  _zemzLnI(1, &a, 2, &r, 2);
  EXPECT_EQ(r, std::complex<double>(-test::inf, 0));
  _zemzSqrtI(1, &a, 2, &r, 2);
  EXPECT_EQ(r, std::complex<double>(0, 0));
  // The contiguous form still sees 2^-1074 and returns its root, 2^-537.
  _zemzSqrt(1, &a, &r);
  EXPECT_EQ(r, std::complex<double>(0x1p-537, 0));
}

TEST(ComplexFunctions, OfFloatsFlushAsTheCallerDoes) {
  const std::complex<float> a(1e-40f, 1);
  std::complex<float> kept, flushed;
  _zemcSinh(1, &a, &kept);
  const unsigned before = _mm_getcsr();
  _mm_setcsr(before | _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON);
  _zemcSinh(1, &a, &flushed);
  // Restored before the comparisons: with denormals taken as zero, kept.real() > 0 would be false,
  // since kept is subnormal itself.
  _mm_setcsr(before);
  EXPECT_GT(kept.real(), 0);
  EXPECT_EQ(flushed.real(), 0);
}

// Other strided kernels enter the contiguous one through its table when all increments are 1.
TEST(ComplexFunctions, StridedCosineStandsForItself) {
  const std::complex<double> a(0, 0);
  std::complex<double> r;
  const auto kernel = qor_zem_kernel_zCos_ttab[1];
  // The replacement writes 77, so the strided call would give itself away if it went through this
  // table. The entry goes back before the result is checked.
  qor_zem_kernel_zCos_ttab[1] = [](int, const std::complex<double>*, std::complex<double>* r) { *r = 77; };
  _zemzCosI(1, &a, 1, &r, 1);
  qor_zem_kernel_zCos_ttab[1] = kernel;
  EXPECT_EQ(r, 1.0);
}

// At namespace scope because the callback is a plain function pointer, so its lambda cannot
// capture a local.
std::vector<ZemErrorContext> reports;

TEST(ComplexFunctions, ReportOverflowsOfOrdinaryArguments) {
  const ZemErrorCallBack old = _zemSetErrorCallBack([](ZemErrorContext* context) -> std::int32_t {
    reports.push_back(*context);
    return 0;
  });
  const std::complex<double> a[] = {{1, 1}, {3000, 1}, {3000, 0}, {-3000, 1}, {800, -1}};
  std::complex<double> r[5];
  reports.clear();
  _zemzExp(5, a, r);
  // Reads a[0] and a[4]. The report for the latter has index 1, the position in the sequence and
  // not in the array.
  _zemzExpI(2, a, 4, r, 2);
  // A power is reported by all four parts: never for a real exponent.
  _zemzPowx(5, a, {500, 1}, r);
  _zemzPowx(5, a, {500, 0}, r);
  const std::complex<double> b[] = {{500, 1}, {600, 1}};
  _zemzPow(2, a + 3, b, r);
  _zemSetErrorCallBack(old);
  // In the order of the calls. arg2 repeats the real part of the argument for vzExp and vzPowx and
  // holds the real part of the exponent for vzPow. The exponentials of (3000, 0) and (-3000, 1)
  // are absent: a real argument is not reported, nor is an underflow.
  const struct {
    int index;
    double arg1, arg1_im, arg2;
    const char* name;
  } wanted[] = {{1, 3000, 1, 3000, "vzExp"},  {4, 800, -1, 800, "vzExp"},     {1, 800, -1, 800, "vzExpI"},
                {1, 3000, 1, 3000, "vzPowx"}, {3, -3000, 1, -3000, "vzPowx"}, {4, 800, -1, 800, "vzPowx"},
                {0, -3000, 1, 500, "vzPow"},  {1, 800, -1, 600, "vzPow"}};
  // Stops here on a wrong count, since the loop uses the number of reports to index wanted.
  ASSERT_EQ(reports.size(), std::size(wanted));
  for (std::size_t k = 0; k < reports.size(); ++k) {
    EXPECT_EQ(reports[k].status, ZEM_OVERFLOW);
    EXPECT_EQ(reports[k].index, wanted[k].index);
    EXPECT_EQ(reports[k].arg1, wanted[k].arg1);
    EXPECT_EQ(reports[k].arg1_im, wanted[k].arg1_im);
    EXPECT_EQ(reports[k].arg2, wanted[k].arg2);
    EXPECT_STREQ(reports[k].name, wanted[k].name);
  }
}

TEST(ComplexFunctions, PowersComeFromExponentialAndLogarithm) {
  const std::complex<double> a[] = {{2, 0}, {0, 0}, {0, 1}, {3, 4}, {1, 2}},
                             b[] = {{10, 0}, {0, 0}, {0, 1}, {0.5, 0}, {2, -1}};
  std::complex<double> r[5], strided[10], one;
  std::complex<float> c[5], narrow_a[5], narrow_b[5];
  std::copy(a, a + 5, narrow_a), std::copy(b, b + 5, narrow_b);
  _zemzPow(5, a, b, r);
  _zemzPowI(5, a, 1, b, 1, strided, 2);
  _zemcPow(5, narrow_a, narrow_b, c);
  for (int k = 0; k < 5; ++k) {
    // 0 to the power 0 is a NaN here, because 0 * ln 0 is 0 * -inf.
    if (k == 1) {
      EXPECT_TRUE(std::isnan(r[k].real()) && std::isnan(c[k].imag()));
      continue;
    }
    const std::complex<double> wanted = std::pow(a[k], b[k]);
    EXPECT_LE(std::abs(r[k] - wanted), 4e-15 * std::abs(wanted)) << a[k] << b[k] << r[k];
    EXPECT_LE(std::abs(std::complex<double>(c[k]) - wanted), 1e-7 * std::abs(wanted)) << a[k] << b[k] << c[k];
    // The strided form and the one with a single exponent have to agree with the contiguous one
    // exactly, not within a tolerance.
    EXPECT_EQ(strided[2 * k], r[k]);
    _zemzPowx(1, a + k, b[k], &one);
    EXPECT_EQ(one, r[k]);
  }
}

TEST(ComplexFunctions, CisIsCosineAndSine) {
  for (const double x : {-0.0, 1.0, -3.0, 1e6, 1e300, inf}) {
    double sine, cosine;
    // All three slots are held to the sine and cosine of the HA form, also for the infinite
    // argument, which must not be reported.
    _zemdSinCos_HA(1, &x, &sine, &cosine);
    for (int slot = 0; slot < 3; ++slot) {
      std::complex<double> r;
      _zemClearErrStatus();
      qor_zem_kernel_zCIS_ttab[slot](1, &x, &r);
      EXPECT_TRUE(test::same(r.real(), cosine) && test::same(r.imag(), sine)) << x << r;
      EXPECT_EQ(_zemGetErrStatus(), ZEM_OK);
    }
  }
}

}  // namespace
