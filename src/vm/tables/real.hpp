// Real numbers of 300 bits over MPFR, for the rules of constant tables and as the oracle of the accuracy tests.
#pragma once
#include <mpfr.h>

#include <concepts>
#include <utility>

using Quad = __float128;  // 113 bits: quick where they are enough

// Owns one MPFR number. Conversions from built-in numbers are implicit, so that 1 - x and x < 4
// work, but a literal such as 0.1 brings the value of the double; Real(1) / 10 is right to 300
// bits.
class Real {
 public:
  static constexpr mpfr_prec_t precision = 300;

  // mpfr_init2 leaves a NaN, hence the zero. The other constructors start from this one, because
  // MPFR may set or swap only initialised numbers.
  Real() { mpfr_init2(v, precision), mpfr_set_zero(v, 1); }
  // Goes through long, so x has to fit into one.
  Real(std::integral auto x) : Real() { mpfr_set_si(v, static_cast<long>(x), MPFR_RNDN); }
  Real(std::floating_point auto x) : Real() { mpfr_set_ld(v, x, MPFR_RNDN); }
  // A long double may hold fewer bits than a Quad, so what the first conversion loses is added
  // after it.
  Real(Quad x) : Real(static_cast<long double>(x)) {
    *this += static_cast<long double>(x - static_cast<long double>(x));
  }
  explicit Real(const char* digits) : Real() { mpfr_strtofr(v, digits, nullptr, 0, MPFR_RNDN); }
  Real(const Real& x) : Real() { mpfr_set(v, x.v, MPFR_RNDN); }
  // Swaps with a fresh zero, which leaves x a valid number for its destructor to clear.
  Real(Real&& x) noexcept : Real() { mpfr_swap(v, x.v); }
  // x is already a copy or moved in, so assigning a number to itself works, and the old value is
  // cleared with x.
  Real& operator=(Real x) { return mpfr_swap(v, x.v), *this; }
  ~Real() { mpfr_clear(v); }

  static Real pi() {
    return make([](auto r) { mpfr_const_pi(r, MPFR_RNDN); });
  }
  static Real ln2() {
    return make([](auto r) { mpfr_const_log2(r, MPFR_RNDN); });
  }

  // Calls f with the raw number of a new Real.
  template <class F>
  static Real make(F f) {
    Real r;
    // mpfr_t is an array type, so f receives a pointer and writes straight into r.
    f(r.v);
    return r;
  }

  // The nearest float, double or long double, subnormal ones rounded once.
  template <std::floating_point T>
  T to() const {
    return rounded<T>(MPFR_RNDN);
  }
  template <std::floating_point T>
  T rounded(mpfr_rnd_t mode) const {
    if constexpr (std::same_as<T, float>) return mpfr_get_flt(v, mode);
    if constexpr (std::same_as<T, double>) return mpfr_get_d(v, mode);
    if constexpr (std::same_as<T, long double>) return mpfr_get_ld(v, mode);
  }
  Quad quad() const {
    const long double high = to<long double>();
    // The second long double holds what the first one rounded away.
    return Quad(high) + (*this - high).to<long double>();
  }
  // The nearest number of so many bits.
  Real bits(int count, mpfr_rnd_t mode = MPFR_RNDN) const {
    mpfr_t cut;
    mpfr_init2(cut, count);
    mpfr_set(cut, v, mode);
    // Exact for a count of up to 300, so the value is rounded only once, in the line before.
    Real r = make([&](auto out) { mpfr_set(out, cut, MPFR_RNDN); });
    mpfr_clear(cut);
    return r;
  }

  friend Real operator-(const Real& a) {
    return make([&](auto r) { mpfr_neg(r, a.v, MPFR_RNDN); });
  }
// The compound forms compute a new Real before they assign, so x *= x works.
#define QOR_OPERATOR(sign, function)                                \
  friend Real operator sign(const Real& a, const Real& b) {         \
    return make([&](auto r) { function(r, a.v, b.v, MPFR_RNDN); }); \
  }                                                                 \
  Real& operator sign##=(const Real& b) { return *this = *this sign b; }
  QOR_OPERATOR(+, mpfr_add)
  QOR_OPERATOR(-, mpfr_sub)
  QOR_OPERATOR(*, mpfr_mul)
  QOR_OPERATOR(/, mpfr_div)
#undef QOR_OPERATOR
  friend bool operator<(const Real& a, const Real& b) { return mpfr_less_p(a.v, b.v); }
  // With a NaN on either side, <, > and == are all false.
  friend bool operator>(const Real& a, const Real& b) { return b < a; }
  friend bool operator==(const Real& a, const Real& b) { return mpfr_equal_p(a.v, b.v); }

  mpfr_t v;
};

#define QOR_MPFR(name, function)                                     \
  inline Real name(const Real& x) {                                  \
    return Real::make([&](auto r) { function(r, x.v, MPFR_RNDN); }); \
  }
QOR_MPFR(abs, mpfr_abs)
QOR_MPFR(sqrt, mpfr_sqrt)
QOR_MPFR(cbrt, mpfr_cbrt)
QOR_MPFR(exp, mpfr_exp)
QOR_MPFR(exp2, mpfr_exp2)
QOR_MPFR(exp10, mpfr_exp10)
QOR_MPFR(expm1, mpfr_expm1)
QOR_MPFR(log, mpfr_log)
QOR_MPFR(log2, mpfr_log2)
QOR_MPFR(log10, mpfr_log10)
QOR_MPFR(log1p, mpfr_log1p)
QOR_MPFR(sin, mpfr_sin)
QOR_MPFR(cos, mpfr_cos)
QOR_MPFR(tan, mpfr_tan)
QOR_MPFR(sinpi, mpfr_sinpi)
QOR_MPFR(cospi, mpfr_cospi)
QOR_MPFR(tanpi, mpfr_tanpi)
QOR_MPFR(asin, mpfr_asin)
QOR_MPFR(acos, mpfr_acos)
QOR_MPFR(atan, mpfr_atan)
QOR_MPFR(sinh, mpfr_sinh)
QOR_MPFR(cosh, mpfr_cosh)
QOR_MPFR(tanh, mpfr_tanh)
QOR_MPFR(asinh, mpfr_asinh)
QOR_MPFR(acosh, mpfr_acosh)
QOR_MPFR(atanh, mpfr_atanh)
QOR_MPFR(erf, mpfr_erf)
QOR_MPFR(tgamma, mpfr_gamma)
QOR_MPFR(j0, mpfr_j0)
QOR_MPFR(j1, mpfr_j1)
QOR_MPFR(y0, mpfr_y0)
QOR_MPFR(y1, mpfr_y1)
#undef QOR_MPFR
#define QOR_OF_DEGREES(name, function)                                    \
  inline Real name(const Real& x) {                                       \
    return Real::make([&](auto r) { function(r, x.v, 360, MPFR_RNDN); }); \
  }
QOR_OF_DEGREES(sind, mpfr_sinu)
QOR_OF_DEGREES(cosd, mpfr_cosu)
QOR_OF_DEGREES(tand, mpfr_tanu)
#undef QOR_OF_DEGREES
inline Real lgamma(const Real& x) {
  return Real::make([&](auto r) {
    int sign;
    // Gives the logarithm of |gamma(x)|. The sign, which is -1 for x between -1 and 0, is dropped.
    mpfr_lgamma(r, &sign, x.v, MPFR_RNDN);
  });
}
// exp(x^2) erfc x. MPFR's erfc takes a millisecond where a continued fraction serves, which has 140 bits from 4 on.
inline Real erfcx(const Real& x) {
  if (x < 4) return exp(x * x) * Real::make([&](auto r) { mpfr_erfc(r, x.v, MPFR_RNDN); });
  Real fraction = x;
  // Works from the inside out on x + (1/2) / (x + (2/2) / (x + (3/2) / ...)), cut off after 100
  // levels. Real(k) keeps the halves that an integer division would lose.
  for (int k = 100; k > 0; --k) fraction = x + Real(k) / 2 / fraction;
  return 1 / (sqrt(Real::pi()) * fraction);
}
// From 4 on, the small result is a product of two accurate factors and so keeps its relative
// precision. Below 4 the factor exp(x^2) in erfcx cancels again.
inline Real erfc(const Real& x) { return exp(-x * x) * erfcx(x); }
inline Real floor(const Real& x) {
  return Real::make([&](auto r) { mpfr_floor(r, x.v); });
}
inline Real round_even(const Real& x) {
  // Ties go to the even integer: 2.5 gives 2 and 3.5 gives 4.
  return Real::make([&](auto r) { mpfr_rint(r, x.v, MPFR_RNDN); });
}
inline Real pow(const Real& x, const Real& y) {
  return Real::make([&](auto r) { mpfr_pow(r, x.v, y.v, MPFR_RNDN); });
}
inline Real atan2(const Real& y, const Real& x) {
  return Real::make([&](auto r) { mpfr_atan2(r, y.v, x.v, MPFR_RNDN); });
}
inline Real hypot(const Real& x, const Real& y) {
  return Real::make([&](auto r) { mpfr_hypot(r, x.v, y.v, MPFR_RNDN); });
}
inline Real jn(int order, const Real& x) {
  return Real::make([&](auto r) { mpfr_jn(r, order, x.v, MPFR_RNDN); });
}
inline Real yn(int order, const Real& x) {
  return Real::make([&](auto r) { mpfr_yn(r, order, x.v, MPFR_RNDN); });
}
// The modified Bessel function of the first kind, of order 0 or more, for x >= 0.
inline Real bessel_i(int order, const Real& x) {
  const Real square = x * x / 4, least = exp2(Real(-Real::precision));
  Real term = 1;
  // Builds the first term of the power series, (x/2)^order / order!. For order 2 that is x/2 times
  // x/4, or x^2 / 8.
  for (int k = 1; k <= order; ++k) term *= x / (2 * k);
  Real sum = term;
  // For x >= 0 no term is negative, so nothing cancels, and the sum ends once a term is at most
  // 2^-300 of it. For x = 0 this gives 1 for order 0 and 0 for higher orders.
  for (int k = 1; term > sum * least; ++k) sum += term *= square / (Real(k) * (k + order));
  return sum;
}
// The exponential integral E1, for x > 0.
inline Real expint1(const Real& x) {
  // Uses E1(x) = -Ei(-x), as MPFR provides Ei.
  return -Real::make([&](auto r) { mpfr_eint(r, (-x).v, MPFR_RNDN); });
}
