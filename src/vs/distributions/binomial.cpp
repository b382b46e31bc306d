// Binomial numbers: by inversion for means below 30, else by rejection from a triangle, parallelograms and exponential
// tails (BTPE by Kachitvichyanukul and Schmeiser, 1988, whose letters are M, p1 to p4, c and lambda for the tails).
// Both work with the smaller of p and 1 - p.
#include <cmath>

#include "vs/distributions/discrete.hpp"

namespace qor::vs {
namespace {

struct Trials {
  double n;
  double p;        // at most 1/2
  double q, odds;  // 1 - p and p/q

  Trials(double n, double p) : n(n), p(p < 0.5 ? p : 1 - p), q(p < 0.5 ? 1 - p : p), odds(this->p / q) {}
  // f(x) / f(x - 1)
  double step(double x) const { return (n + 1) * odds / x - odds; }
};

struct Table {
  double n, p, a, odds;
  double cdf[64];

  void fill(const Trials& t, std::int32_t entries) {
    a = (t.n + 1) * t.odds;
    odds = t.odds;
    double f[64];
    powx<HA>(1, &t.q, t.n, f);
    f[0] *= 1 + t.n * ((1 - t.q - t.p) / t.q);  // what rounding took from q
    for (std::int32_t k = 1; k < entries; ++k) f[k] = f[k - 1] * t.step(k);
    // Each entry is the whole less the tail behind it.
    double tail = 0;
    for (std::int32_t k = entries; k-- > 0;) {
      cdf[k] = tail;
      tail += f[k];
    }
    for (std::int32_t k = 0; k < entries; ++k) cdf[k] = tail - cdf[k];
  }
};

struct Hat {
  double n, p;
  float npq, fm, mode, p1, p2, p3, p4, share1, share2, share3, xm, xl, xr, lambda_left, lambda_right;
  float inverse_left, inverse_right, c, inverse_c, inverse_p1, inverse_npq, odds;
  Ratios<float, 32> ratios;

  void fill(const Trials& t) {
    const double mean = t.n * t.p, variance = mean * t.q;
    npq = float(variance);
    fm = float(mean + t.p);
    mode = std::trunc(fm);
    p1 = float(std::trunc(2.195 * std::sqrt(variance) - 4.6 * t.q) + 0.5);
    c = float(0.134 + 20.5 / (mode + 15.3));
    const double m = mode, left = m + 0.5 - p1, right = m + 0.5 + p1;
    lambda_left = float(tail_rate((mean + t.p - left) / (mean + t.p - left * t.p)));
    lambda_right = float(tail_rate((right - (mean + t.p)) / (right * t.q)));
    inverse_left = 1 / lambda_left;
    inverse_right = 1 / lambda_right;
    p2 = p1 * (1 + 2 * c);
    p3 = p2 + c * inverse_left;
    p4 = p3 + c * inverse_right;
    inverse_c = 1 / c;
    inverse_p1 = 1 / p1;
    ratios.fill(t, m);
    // Nobody reads these here; saved streams have them.
    inverse_npq = float(1 / variance);
    odds = float(t.odds);
    share1 = p1 / p4;
    share2 = p2 / p4;
    share3 = p3 / p4;
    xm = mode + 0.5f;
    xl = xm - p1;
    xr = xm + p1;
  }

  void draw(const Trials& t, StreamState& stream, std::int32_t count, std::int32_t* r) const {
    accept_under(*this, mode + 0.5, stream, count, r, [&](double height, double x) {
      if (!(x >= 0 && x <= t.n)) return false;
      const double k = x - mode;
      if (std::abs(k) <= 20) return ratios.reach(height, int(k));
      return height == 0 || (height <= 1 && is_below(t, height, x));
    });
  }

 private:
  // Whether v <= f(x) / f(M).
  bool is_below(const Trials& t, double v, double x) const {
    const double m = mode, k = std::abs(x - m), variance = npq;
    if (k >= variance * 0.5 - 1) return ratios.reach(t, m, v, x);
    // Bounds of the logarithm first.
    const double log_v = __kaddLn(v), rho = k / variance * ((k * (k / 3 + 0.625) + 1 / 6.) / variance + 0.5);
    const double normal = -k * k / (2 * variance);
    if (log_v < normal - rho) return true;
    if (log_v > normal + rho) return false;
    const double f1 = m + 1, x1 = x + 1, z = t.n + 1 - m, w = t.n - x + 1;
    return log_v <= (m + 0.5) * __kaddLn(f1 / x1) + (t.n - m + 0.5) * __kaddLn(z / w) +
                        (x - m) * __kaddLn(w / x1 * t.odds) + stirling_series(z) + stirling_series(f1) +
                        stirling_series(x1) + stirling_series(w);
  }
};

// The stream keeps the set-up of its last parameters; they decide which of the two it is.
union Setup {
  struct {
    double n, p;
  } key;
  Table table;
  Hat hat;
};
static_assert(offsetof(Hat, ratios) == 104);

void binomial(StreamState& stream, std::int32_t n, std::int32_t* r, std::int32_t trials, double p) {
  if (trials == 0) {
    std::fill_n(r, std::max(n, 0), 0);
    return;
  }
  if (trials < 0 || !(p >= 0 && p <= 1)) throw Failed{RngErrorArgument};
  Setup& setup = chunk<binomial_setup, Setup>(stream);
  const Trials t(trials, p);
  const bool is_known = setup.key.n == trials && setup.key.p == p;
  if (t.n * t.p >= 30) {
    if (!is_known) setup.hat.fill(t);
    setup.key = {double(trials), p};
    setup.hat.draw(t, stream, n, r);
  } else {
    const std::int32_t mode = std::clamp(to_integer(t.n * t.p), 0, 29), entries = mode + 32;
    Table& table = setup.table;
    if (!is_known) table.fill(t, entries);
    setup.key = {double(trials), p};
    invert(stream, n, r, table.cdf, entries, mode, false,
           [&](double x, double f) { return f * (table.a / x - table.odds); });
  }
  if (!(p < 0.5)) {
    for (std::int32_t i = 0; i < n; ++i) r[i] = trials - r[i];
  }
}

}  // namespace
}  // namespace qor::vs

extern "C" int32_t _kadiRngBinomial(int32_t, StreamState* stream, int32_t n, int32_t* r, int32_t ntrial, double p) {
  return qor::vs::run([=] { qor::vs::binomial(*stream, n, r, ntrial, p); });
}
