// Vector math beside what a user would call otherwise: loops over the C and C++ libraries, and SLEEF. All rows take 50
// seconds; --benchmark_filter='dExp ' picks a function. A dash stands for a level that shares the kernel of the column
// before it, or for a rival that doesn't exist. Times include the reports of results that overflow or underflow, unless
// QOR_ZEM_MODE=ZEM_ERRMODE_NOERR is set.
#include "functions.hpp"

namespace {

// Splits x into its integral part, returned first, and the fraction. Packing both into one Two
// lets the Modf row hand a single expression to LOOP, as the SinCos rows do. Both parts carry the
// sign of x: -2.75 gives -2 and -0.75.
template <class T>
Two<T> split(T x) {
  T whole;
  // std::modf writes whole through the pointer, so it needs its own statement ahead of the return.
  // Inside the braces, whole would be read first, before it has a value.
  const T fraction = std::modf(x, &whole);
  return {whole, fraction};
}

// Arithmetic and rounding. Rows that look alike differ in their results: for 5 and 3, fmod gives 2
// but remainder -1; for 2.5, round gives 3 but rint, in the default rounding mode, 2. The
// comparisons for MaxMag and MinMag yield y when the magnitudes are equal or either operand is
// NaN.
void add_basic_rows() {
  // Divisors stay clear of zero: Div and Inv draw from 1 to 2, where the denominator 2 * y + 5 of
  // LinearFrac runs from 7 to 9. The constants are integers because a literal such as 3.0 would
  // turn a float loop into double arithmetic.
  BOTH(Add, on(-1, 1), LOOP(x + y))
  BOTH(Sub, on(-1, 1), LOOP(x - y))
  BOTH(Mul, on(-1, 1), LOOP(x * y))
  BOTH(Div, on(1, 2), LOOP(x / y))
  BOTH(AddI, on(-1, 1, 2), LOOP(x + y))
  BOTH(MulI, on(-1, 1, 2), LOOP(x * y))
  BOTH(LinearFrac, on(1, 2), LOOP((3 * x + 1) / (2 * y + 5)))
  BOTH(Sqr, on(-1, 1), LOOP(x * x))
  BOTH(Inv, on(1, 2), LOOP(1 / x))
  BOTH(Abs, on(-1, 1), LOOP(std::abs(x)), SLEEF(fabs, ))
  BOTH(CopySign, on(-1, 1), LOOP(std::copysign(x, y)), SLEEF(copysign, ))
  BOTH(NextAfter, on(-1, 1), LOOP(std::nextafter(x, y)), SLEEF(nextafter, ))
  BOTH(Fdim, on(-1, 1), LOOP(std::fdim(x, y)), SLEEF(fdim, ))
  BOTH(Fmax, on(-1, 1), LOOP(std::fmax(x, y)), SLEEF(fmax, ))
  BOTH(Fmin, on(-1, 1), LOOP(std::fmin(x, y)), SLEEF(fmin, ))
  BOTH(MaxMag, on(-1, 1), LOOP(std::abs(x) > std::abs(y) ? x : y))
  BOTH(MinMag, on(-1, 1), LOOP(std::abs(x) < std::abs(y) ? x : y))
  BOTH(Fmod, on(-9, 9), LOOP(std::fmod(x, y)), SLEEF(fmod, ))
  BOTH(Remainder, on(-9, 9), LOOP(std::remainder(x, y)), SLEEF(remainder, ))
  BOTH(Logb, on(-9, 9), LOOP(std::logb(x)))

  BOTH(Ceil, on(-9, 9), LOOP(std::ceil(x)), SLEEF(ceil, ))
  BOTH(Floor, on(-9, 9), LOOP(std::floor(x)), SLEEF(floor, ))
  BOTH(Trunc, on(-9, 9), LOOP(std::trunc(x)), SLEEF(trunc, ))
  BOTH(Round, on(-9, 9), LOOP(std::round(x)), SLEEF(round, ))
  BOTH(Rint, on(-9, 9), LOOP(std::rint(x)), SLEEF(rint, ))
  BOTH(NearbyInt, on(-9, 9), LOOP(std::nearbyint(x)))
  BOTH(Frac, on(-9, 9), LOOP(x - std::trunc(x)))
  BOTH(Modf, on(-9, 9), LOOP(split(x)), SLEEF(modf, ))
}

// Roots, powers, exponentials and logarithms. The extra Hypot ranges make a plain x * x + y * y
// fail: 1e200 squared overflows a double and 1e-200 squared vanishes, as do 1e25 and 1e-25 squared
// in floats, or nearly so. They need one ROW for each precision because 1e200 doesn't fit a float.
// Negative bases of Pow get whole exponents, since others give NaN. Expm1 stops at 80 because
// e^80, about 5.5e34, still fits a float, whose limit is near e^88.7.
void add_power_rows() {
  BOTH(Sqrt, on(0, 100), LOOP(std::sqrt(x)), SLEEF(sqrt, ))
  BOTH(InvSqrt, on(1, 100), LOOP(1 / std::sqrt(x)))
  BOTH(Cbrt, on(-100, 100), LOOP(std::cbrt(x)), SLEEF(cbrt, u10))
  BOTH(InvCbrt, on(-100, 100), LOOP(1 / std::cbrt(x)))
  BOTH(Pow2o3, on(0, 100), LOOP(std::cbrt(x * x)))
  BOTH(Pow3o2, on(0, 100), LOOP(x * std::sqrt(x)))
  BOTH(Hypot, on(-9, 9), LOOP(std::hypot(x, y)), SLEEF(hypot, u05))
  ROW(d, Hypot, on(1e-250, 1e-200), LOOP(std::hypot(x, y)), SLEEF(hypot, u05))
  ROW(d, Hypot, on(1e200, 1e250), LOOP(std::hypot(x, y)), SLEEF(hypot, u05))
  ROW(s, Hypot, on(1e-30, 1e-25), LOOP(std::hypot(x, y)), SLEEF(hypot, u05))
  ROW(s, Hypot, on(1e25, 1e30), LOOP(std::hypot(x, y)), SLEEF(hypot, u05))

  BOTH(Pow, on(0.01, 10), LOOP(std::pow(x, y)), SLEEF(pow, u10))
  BOTH(Pow, on(-10, 0, whole(-20, 20)), LOOP(std::pow(x, y)), SLEEF(pow, u10))
  BOTH(Pow, on(-10, 10, whole(-20, 20)), LOOP(std::pow(x, y)), SLEEF(pow, u10))
  BOTH(Powx, on(0.01, 10, 2.5), LOOP(std::pow(x, y)), SLEEF(pow, u10))
  BOTH(Powx, on(-10, 10, 3), LOOP(std::pow(x, y)), SLEEF(pow, u10))
  BOTH(Powr, on(0.01, 10), LOOP(std::pow(x, y)), SLEEF(pow, u10))

  BOTH(Exp, on(-20, 20), LOOP(std::exp(x)), SLEEF(exp, u10))
  BOTH(Exp2, on(-20, 20), LOOP(std::exp2(x)), SLEEF(exp2, u10))
  BOTH(Exp10, on(-20, 20), LOOP(std::pow(T(10), x)), SLEEF(exp10, u10))
  BOTH(Expm1, on(-1, 1), LOOP(std::expm1(x)), SLEEF(expm1, u10))
  BOTH(Expm1, on(0, 80), LOOP(std::expm1(x)), SLEEF(expm1, u10))
  BOTH(Ln, on(0.001, 1000), LOOP(std::log(x)), SLEEF(log, u10))
  BOTH(Log10, on(0.001, 1000), LOOP(std::log10(x)), SLEEF(log10, u10))
  BOTH(Log2, on(0.001, 1000), LOOP(std::log2(x)), SLEEF(log2, u10))
  BOTH(Log1p, on(-0.5, 10), LOOP(std::log1p(x)), SLEEF(log1p, u10))

  // Zeros, as sparse arrays have them, and results that vanish.
  BOTH(Pow2o3, on(0, 0), LOOP(std::cbrt(x * x)))
  BOTH(Pow3o2, on(0, 0), LOOP(x * std::sqrt(x)))
  BOTH(Hypot, on(0, 0), LOOP(std::hypot(x, y)), SLEEF(hypot, u05))
  BOTH(Pow, on(0, 0, {1, 3}), LOOP(std::pow(x, y)), SLEEF(pow, u10))
  BOTH(Powx, on(0, 0, 2.5), LOOP(std::pow(x, y)), SLEEF(pow, u10))
  BOTH(Expm1, on(0, 0), LOOP(std::expm1(x)), SLEEF(expm1, u10))
  BOTH(Exp, on(-2000, -1000), LOOP(std::exp(x)), SLEEF(exp, u10))
}

// Sines and their kin, with the same function over growing arguments, for which reduction by pi
// gets harder. T(M_PI) keeps float loops in floats, and M_PI / 180 is divided in double before it
// is rounded to T. The loops for Sinpi and its kin round x * pi first, so they are less exact than
// a true sinpi: at x = 1 the double loop gives about 1.2e-16, not 0. The inverse ones scale by 1 /
// pi afterwards, so asin(1) becomes 0.5.
void add_trigonometric_rows() {
  BOTH(Sin, on(-3, 3), LOOP(std::sin(x)), SLEEF(sin, u10))
  BOTH(Cos, on(-3, 3), LOOP(std::cos(x)), SLEEF(cos, u10))
  BOTH(Tan, on(-3, 3), LOOP(std::tan(x)), SLEEF(tan, u10))
  BOTH(SinCos, on(-3, 3), LOOP(Two(std::sin(x), std::cos(x))), SLEEF(sincos, u10))
  BOTH(Sin, on(-6e4, 6e4), LOOP(std::sin(x)), SLEEF(sin, u10))
  BOTH(Sin, on(2e5, 1e7), LOOP(std::sin(x)), SLEEF(sin, u10))
  BOTH(Cos, on(2e5, 1e7), LOOP(std::cos(x)), SLEEF(cos, u10))
  BOTH(Tan, on(2e5, 1e7), LOOP(std::tan(x)), SLEEF(tan, u10))
  BOTH(SinCos, on(2e5, 1e7), LOOP(Two(std::sin(x), std::cos(x))), SLEEF(sincos, u10))
  BOTH(Sin, on(3e9, 1e12), LOOP(std::sin(x)), SLEEF(sin, u10))

  BOTH(Sinpi, on(-3, 3), LOOP(std::sin(x * T(M_PI))), SLEEF(sinpi, u05))
  BOTH(Cospi, on(-3, 3), LOOP(std::cos(x * T(M_PI))), SLEEF(cospi, u05))
  BOTH(Tanpi, on(-3, 3), LOOP(std::tan(x * T(M_PI))))
  BOTH(SinCospi, on(-3, 3), LOOP(Two(std::sin(x * T(M_PI)), std::cos(x * T(M_PI)))), SLEEF(sincospi, u05))
  BOTH(Sind, on(-500, 500), LOOP(std::sin(x * T(M_PI / 180))))
  BOTH(Cosd, on(-500, 500), LOOP(std::cos(x * T(M_PI / 180))))
  BOTH(Tand, on(-500, 500), LOOP(std::tan(x * T(M_PI / 180))))
  BOTH(Sind, on(1e8, 1e12), LOOP(std::sin(x * T(M_PI / 180))))
  BOTH(Cosd, on(1e8, 1e12), LOOP(std::cos(x * T(M_PI / 180))))
  BOTH(Tand, on(1e8, 1e12), LOOP(std::tan(x * T(M_PI / 180))))

  BOTH(Asin, on(-1, 1), LOOP(std::asin(x)), SLEEF(asin, u10))
  BOTH(Acos, on(-1, 1), LOOP(std::acos(x)), SLEEF(acos, u10))
  BOTH(Atan, on(-9, 9), LOOP(std::atan(x)), SLEEF(atan, u10))
  BOTH(Atan2, on(-9, 9), LOOP(std::atan2(x, y)), SLEEF(atan2, u10))
  BOTH(Asinpi, on(-1, 1), LOOP(std::asin(x) * T(M_1_PI)))
  BOTH(Acospi, on(-1, 1), LOOP(std::acos(x) * T(M_1_PI)))
  BOTH(Atanpi, on(-9, 9), LOOP(std::atan(x) * T(M_1_PI)))
  BOTH(Atan2pi, on(-9, 9), LOOP(std::atan2(x, y) * T(M_1_PI)))
  BOTH(Asinpi, on(-1e-20, 1e-20), LOOP(std::asin(x) * T(M_1_PI)))
  BOTH(Acospi, on(-1e-20, 1e-20), LOOP(std::acos(x) * T(M_1_PI)))
}

// Hyperbolic functions and their inverses, in ranges where the results behave differently. From 20
// on, tanh differs from 1 by less than 1e-17 and rounds to 1 even in doubles. Acosh starts at 1,
// the lower end of its domain; near it the result goes as sqrt(2 * (x - 1)), while for large x it
// approaches log(2 * x). The last four rows have arguments whose result is 0, which for Acosh is
// 1.
void add_hyperbolic_rows() {
  BOTH(Sinh, on(-9, 9), LOOP(std::sinh(x)), SLEEF(sinh, u10))
  BOTH(Cosh, on(-9, 9), LOOP(std::cosh(x)), SLEEF(cosh, u10))
  BOTH(Tanh, on(-9, 9), LOOP(std::tanh(x)), SLEEF(tanh, u10))
  BOTH(Tanh, on(20, 80), LOOP(std::tanh(x)), SLEEF(tanh, u10))
  BOTH(Asinh, on(-9, 9), LOOP(std::asinh(x)), SLEEF(asinh, u10))
  BOTH(Acosh, on(1.1, 10), LOOP(std::acosh(x)), SLEEF(acosh, u10))
  BOTH(Acosh, on(1, 1.0625), LOOP(std::acosh(x)), SLEEF(acosh, u10))
  BOTH(Acosh, on(3e8, 1e12), LOOP(std::acosh(x)), SLEEF(acosh, u10))
  BOTH(Acosh, on(1e8, 1e9), LOOP(std::acosh(x)), SLEEF(acosh, u10))
  BOTH(Atanh, on(-1, 1), LOOP(std::atanh(x)), SLEEF(atanh, u10))
  BOTH(Tanh, on(0, 0), LOOP(std::tanh(x)), SLEEF(tanh, u10))
  BOTH(Asinh, on(0, 0), LOOP(std::asinh(x)), SLEEF(asinh, u10))
  BOTH(Acosh, on(1, 1), LOOP(std::acosh(x)), SLEEF(acosh, u10))
  BOTH(Atanh, on(0, 0), LOOP(std::atanh(x)), SLEEF(atanh, u10))
}

// Error, gamma and Bessel functions. Where the libraries lack a function, the loop uses an
// identity: E1(x) is -Ei(-x), and the normal distribution is erfc(-x / sqrt(2)) / 2, which gives
// 0.5 at 0. The Erfcx product holds up to 5, but at 10 exp(x * x) would overflow a float. The
// inverse functions have no LOOP, as the C++ library offers none. The tails, Erfc from 27 and
// CdfNorm below -38, give subnormal doubles or zero, so they have rows for doubles alone. ::jn and
// ::yn take an int order, hence int(y).
void add_special_rows() {
  BOTH(Erf, on(-3, 3), LOOP(std::erf(x)), SLEEF(erf, u10))
  BOTH(Erfc, on(-3, 5), LOOP(std::erfc(x)), SLEEF(erfc, u15))
  BOTH(Erfc, on(-1, 1), LOOP(std::erfc(x)), SLEEF(erfc, u15))
  ROW(d, Erfc, on(27, 40), LOOP(std::erfc(x)), SLEEF(erfc, u15))
  BOTH(Erfcx, on(1, 5), LOOP(std::exp(x * x) * std::erfc(x)))
  BOTH(Erfcx, on(-1, 1), LOOP(std::exp(x * x) * std::erfc(x)))
  BOTH(CdfNorm, on(-5, 5), LOOP(std::erfc(x * T(-M_SQRT1_2)) / 2))
  ROW(d, CdfNorm, on(-60, -38), LOOP(std::erfc(x * T(-M_SQRT1_2)) / 2))
  BOTH(ErfInv, on(-1, 1))
  BOTH(ErfcInv, on(0, 2))
  BOTH(CdfNormInv, on(0, 1))

  BOTH(TGamma, on(0.1, 30), LOOP(std::tgamma(x)), SLEEF(tgamma, u10))
  BOTH(LGamma, on(0.1, 100), LOOP(std::lgamma(x)), SLEEF(lgamma, u10))
  BOTH(LGamma, on(-15, 0), LOOP(std::lgamma(x)), SLEEF(lgamma, u10))
  BOTH(LGamma, on(-1, 0), LOOP(std::lgamma(x)), SLEEF(lgamma, u10))
  BOTH(LGamma, on(-1000, -100), LOOP(std::lgamma(x)), SLEEF(lgamma, u10))
  ROW(d, LGamma, on(0.0001, 0.06), LOOP(std::lgamma(x)), SLEEF(lgamma, u10))
  ROW(d, LGamma, on(2e6, 1e9), LOOP(std::lgamma(x)), SLEEF(lgamma, u10))
  BOTH(ExpInt1, on(0.01, 10), LOOP(-std::expint(-x)))

  BOTH(I0, on(0, 50), LOOP(std::cyl_bessel_i(0, x)))
  BOTH(I1, on(0, 50), LOOP(std::cyl_bessel_i(1, x)))
  BOTH(J0, on(0, 100), LOOP(::j0(x)))
  BOTH(J1, on(0, 100), LOOP(::j1(x)))
  BOTH(J0, on(0, 2), LOOP(::j0(x)))
  BOTH(J1, on(0, 2), LOOP(::j1(x)))
  BOTH(Y0, on(0.01, 100), LOOP(::y0(x)))
  BOTH(Y1, on(0.01, 100), LOOP(::y1(x)))
  BOTH(Y0, on(0, 2), LOOP(::y0(x)))
  BOTH(Y1, on(0, 2), LOOP(::y1(x)))
  BOTH(Jn, on(0.01, 100, 5), LOOP(::jn(int(y), x)))
  BOTH(Yn, on(0.01, 100, 5), LOOP(::yn(int(y), x)))
  BOTH(Yn, on(0.01, 100, 1), LOOP(::yn(int(y), x)))
  ROW(d, Jn, on(29000, 31000, 1000), LOOP(::jn(int(y), x)))
  ROW(d, Yn, on(29000, 31000, 1000), LOOP(::yn(int(y), x)))
  ROW(d, Jn, on(290000, 310000, 10000), LOOP(::jn(int(y), x)))
  ROW(d, Yn, on(290000, 310000, 10000), LOOP(::yn(int(y), x)))
}

// Fixes the order in which the groups are registered. A row of the table is printed once the next
// one begins, so calls for different rows must not be interleaved.
void add_rows() {
  add_basic_rows();
  add_power_rows();
  add_trigonometric_rows();
  add_hyperbolic_rows();
  add_special_rows();
}

}  // namespace

// Passes add_rows uncalled, so run has the command line before any row is registered. What run
// returns becomes the exit status.
int main(int argc, char** argv) { return run(argc, argv, add_rows); }
