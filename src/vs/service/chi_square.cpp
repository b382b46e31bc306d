// The chi-square distribution by the incomplete gamma functions.
#include <qor/random.h>

#include <cmath>
#include <limits>
#include <numbers>

#include "vm/frame/state.hpp"

namespace {

// Nearly 1e-15, 5e-15, 2^52 and 2^-52. Other numbers would end some of the sums a step earlier or later.
constexpr double tolerance = 9.999999999999999e-16, interval_tolerance = 4.999999999999999e-15;
constexpr double big = 4503599627185248.0, small = 2.2204460491251566e-16;
constexpr double least_exponent = -709.7827129;
constexpr double infinity = std::numeric_limits<double>::infinity();

// One number through a vector-math kernel of high accuracy.
template <class Kernel>
double call(Kernel* const (&table)[3], double x) {
  const qor::vm::ScopedMode mode(ZEM_FTZDAZ_OFF);
  table[1](1, &x, &x);
  return x;
}
double natural_log(double x) { return call(qor_zem_kernel_dLn_ttab, x); }
double exponential(double x) { return call(qor_zem_kernel_dExp_ttab, x); }

// The number of steps of the series and of the fraction below grows with the root of a, and their first factor loses
// digits. From here on the cube root of a gamma variable is closer to a normal one than that.
constexpr double nearly_normal = 0x1p27;
double normal_tail(double a, double x) {
  const double root = std::expm1(std::log1p((x - a) / a) / 3);  // (x/a)^(1/3) - 1
  return std::erfc((root + 1 / (9 * a)) * std::sqrt(4.5 * a)) / 2;
}

// x^a e^-x / gamma(a), or 0 when that is tiny.
double common_factor(double a, double x, double ln_gamma) {
  const double exponent = a * natural_log(x) - (ln_gamma + x);
  return least_exponent > exponent ? 0 : exponential(exponent);
}

double IncompleteGammaQ(double a, double x);

// The share of the gamma integral up to x: a power series.
double IncompleteGammaP(double a, double x) {
  if (x <= 0 || a <= 0) return 0;
  if ((x > 1 && x > a) || a > nearly_normal) return 1 - IncompleteGammaQ(a, x);
  const double factor = common_factor(a, x, __kaddLGamma(a));
  if (factor == 0) return 0;
  double r = a, term = 1, sum = 1;
  do {
    r += 1;
    term = term * x / r;
    sum += term;
  } while (term / sum > tolerance);
  return sum * factor / a;
}

// The share from x on: a continued fraction p/q.
double IncompleteGammaQ(double a, double x) {
  if (x <= 0 || a <= 0) return 1;
  if (x == infinity) return 0;
  if (a > nearly_normal) return normal_tail(a, x);
  if (x < 1 || x < a) return 1 - IncompleteGammaP(a, x);
  const double factor = common_factor(a, x, __kaddLGamma(a));
  if (factor == 0) return 0;
  double y = 1 - a, z = x + y + 1, count = 0;
  double p2 = 1, q2 = x, p1 = x + 1, q1 = z * x, value = p1 / q1, change;
  do {
    count += 1;
    y += 1;
    z += 2;
    const double p = p1 * z - p2 * (y * count), q = q1 * z - q2 * (y * count);
    change = 1;
    if (q != 0) {
      const double next = p / q;
      change = std::abs((value - next) / next);
      value = next;
    }
    p2 = p1, p1 = p;
    q2 = q1, q1 = q;
    if (std::abs(p) > big) p2 *= small, p1 *= small, q2 *= small, q1 *= small;
  } while (change > tolerance);
  return value * factor;
}

// Solves Q(a, x) = y0. The solution lies between low, where Q is q_low, and high, where it is q_high.
class Inverse {
 public:
  Inverse(double a, double y0) : a_(a), y0_(y0) {}

  double solve() {
    // The cube root of a gamma variable is nearly normal.
    const double variance = 0.2222222222222222 / (2 * a_), z = call(qor_zem_kernel_dErfInv_ttab, y0_);
    const double root = 1 - (call(qor_zem_kernel_dSqrt_ttab, variance) * z + variance);
    x_ = root * root * (a_ * root);
    if (newton()) return x_;
    if (high_ == big) find_upper_bound();
    bisect();
    return x_;
  }

 private:
  // False if it leaves the interval or doesn't converge.
  bool newton() {
    const double ln_gamma = __kaddLGamma(a_);
    for (int i = 0; i < 10; ++i) {
      if (!(x_ >= low_ && x_ <= high_)) return false;
      const double y = IncompleteGammaQ(a_, x_);
      if (y < q_high_ || y > q_low_) return false;
      narrow(y);
      const double density = common_factor(a_ - 1, x_, ln_gamma);
      if (density == 0) return false;
      const double step = (y0_ - y) / density;
      if (std::abs(step / x_) < tolerance) return true;
      x_ -= step;
    }
    return false;
  }

  void find_upper_bound() {
    if (!(x_ > 0)) x_ = 1;
    for (double d = 0.0625;; d += d) {
      x_ *= 1 + d;
      const double y = IncompleteGammaQ(a_, x_);
      if (y < y0_) return narrow(y);
    }
  }

  // Halves the interval, or divides it in the proportion of the values at its ends.
  void bisect() {
    const double relative = 1 / y0_;
    double d = 0.5;
    int direction = 0;
    for (int i = 0; i < 400; ++i) {
      x_ = low_ + d * (high_ - low_);
      const double y = IncompleteGammaQ(a_, x_);
      if (std::abs((high_ - low_) / (low_ + high_)) < interval_tolerance ||
          std::abs((y - y0_) * relative) < interval_tolerance || x_ <= 0) {
        return;
      }
      narrow(y);
      if (y >= y0_) {
        d = direction < 0 ? 0.5 : direction > 1 ? 0.5 * d + 0.5 : (y0_ - q_high_) / (q_low_ - q_high_);
        direction = direction < 0 ? 1 : direction + 1;
      } else {
        d = direction > 0 ? 0.5 : direction < -1 ? 0.5 * d : (y0_ - q_high_) / (q_low_ - q_high_);
        direction = direction > 0 ? -1 : direction - 1;
      }
    }
  }

  void narrow(double y) {
    if (y < y0_) {
      high_ = x_, q_high_ = y;
    } else {
      low_ = x_, q_low_ = y;
    }
  }

  double a_, y0_, x_ = 0;
  double high_ = big, low_ = 0, q_high_ = 0, q_low_ = 1;
};

}  // namespace

double __kaddChi2CDF(double k, double x) { return IncompleteGammaP(0.5 * k, 0.5 * x); }

double __kaddChi2PDF(double k, double x) {
  constexpr double minus_half_ln2 = -std::numbers::ln2 / 2;
  if (!(x > 0 && x < infinity)) return 0;
  const double h = 0.5 * k;
  return exponential(k * minus_half_ln2 + x * -0.5 - __kaddLGamma(h) + (h - 1) * natural_log(x));
}

double __kaddChi2ICDF(double k, double p) {
  if (!(k > 0 && p >= 0 && p <= 1)) return std::numeric_limits<double>::quiet_NaN();
  if (p == 1) return infinity;
  return 2 * Inverse(0.5 * k, 1 - p).solve();
}
