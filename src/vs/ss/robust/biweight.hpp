// The translated biweight of David Rocke ("Robustness properties of S-estimators of multivariate location and shape in
// high dimension", 1996): distances up to M keep their full weight, which then falls to 0 over a width c. Both letters
// are the paper's.
#pragma once
#include <qor/random.h>

#include <algorithm>
#include <bit>
#include <cmath>

namespace qor::vs::ss {

struct Biweight {
  double c, m;

  double weight(double d) const {
    if (d < m) return 1;
    if (!(c > 0 && d <= m + c)) return 0;
    const double part = (d - m) / c;
    return (1 - part * part) * (1 - part * part);
  }

  // What the estimate limits is the mean of rho(d), where rho(d) = d^2/2 up to M and constant beyond M + c:
  double most_rho() const { return m * m / 2 + c * (5 * c + 16 * m) / 30; }

  // That mean for normal data of p variables, whose squared distances follow the chi-square law.
  double expected_rho(double p) const {
    // The mean of d^j over the distances from `low` to `high`.
    const auto moment = [&](int j, double low, double high) {
      const double ratio = std::exp(__kaddLGamma((p + j) / 2) - __kaddLGamma(p / 2));
      return std::exp2(j / 2.) * ratio * (__kaddChi2CDF(p + j, high * high) - __kaddChi2CDF(p + j, low * low));
    };
    const double end = m + std::max(c, 0.), beyond = 1 - __kaddChi2CDF(p, end * end);
    const double inner = moment(2, 0, m) / 2 + most_rho() * beyond;
    if (c <= 0) return inner;
    const double m2 = m * m, m4 = m2 * m2, c2 = c * c, c4 = c2 * c2;
    const double a0 = m2 / 2 - m2 * (m4 - 5 * m2 * c2 + 15 * c4) / (30 * c4);
    const double a2 = 0.5 + m4 / (2 * c4) - m2 / c2, a3 = 4 * m / (3 * c2) - 4 * m * m2 / (3 * c4);
    const double a4 = 3 * m2 / (2 * c4) - 1 / (2 * c2), a5 = -4 * m / (5 * c4), a6 = 1 / (6 * c4);
    return inner + a0 * moment(0, m, end) + a2 * moment(2, m, end) + a3 * moment(3, m, end) + a4 * moment(4, m, end) +
           a5 * moment(5, m, end) + a6 * moment(6, m, end);
  }
};

// The constants with which the estimate withstands the part `breakdown` of arbitrary data, and rejects the part alpha
// of clean ones. Where no pair does both, distances are cut off where alpha lies: c is 0.
inline Biweight find_biweight(double p, double breakdown, double alpha) {
  constexpr double near = 1e-4;
  // Newton's method for the radius at which a cut-off has that breakdown point.
  double x = 2 * p;
  for (int i = 0; i < 100; ++i) {
    const double x2 = x * x, s = (1 - __kaddChi2CDF(p, x2) - breakdown) * x;
    const double g = s * x + p * __kaddChi2CDF(p + 2, x2);
    const double slope = 2 * s + 2 * x * p * __kaddChi2PDF(p + 2, x2) - 2 * x * x2 * __kaddChi2PDF(p, x2);
    const double next = slope != 0 ? x - g / slope : -1;
    x = next < 0 ? x / 2 : next;
    if (!(std::abs(g) > near)) break;
  }
  const double end = std::sqrt(__kaddChi2ICDF(p, 1 - alpha));
  if (!(alpha < 1 - __kaddChi2CDF(p, x * x))) return {0, end};

  // And for M, with M + c fixed.
  double m = std::sqrt(p), earlier = m;
  for (int i = 0; i < 100; ++i) {
    constexpr double step = 1e-4;
    const Biweight now{end - m, m};
    const double h = now.expected_rho(p) - breakdown * now.most_rho();
    const double change = Biweight{now.c, m + step}.expected_rho(p) - Biweight{now.c + step, m}.expected_rho(p);
    const double slope = breakdown * (0.2 * now.c + 7. / 15 * m) - change / step;
    const double next = m + h / slope;
    m = next >= end || next <= 0 ? (m + end) / 2 : next;
    if (!(std::abs(h) > near)) return {end - m, m};
    if (std::abs(m - earlier) < 1e-6) break;  // where there is no M, the steps go round in a circle
    if (std::has_single_bit(unsigned(i))) earlier = m;
  }
  return {0, end};
}

}  // namespace qor::vs::ss
