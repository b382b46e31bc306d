// Beta numbers: five ways, by the two shapes.
#include <cmath>
#include <limits>

#include "vs/distributions/frame.hpp"

namespace qor::vs {
namespace {

// x = u1^(1/p) / (u1^(1/p) + u2^(1/q)), when that sum is at most 1 (Johnk, 1964). For two small shapes.
template <class T>
void johnk(StreamState& stream, std::int32_t n, T* r, T p, T q) {
  T log_u[2 * most_candidates], x[2 * most_candidates];
  const T inverse_p = 1 / p, inverse_q = 1 / q;
  accept<T>(
      stream, n, r,
      [&](std::int32_t m, const T* u) {
        ln(2 * m, u, log_u);
        for (std::int32_t i = 0; i < m; ++i) {
          x[2 * i] = log_u[2 * i] * inverse_p;
          x[2 * i + 1] = log_u[2 * i + 1] * inverse_q;
        }
        exp(2 * m, x, x);
      },
      [&](std::int32_t i, T& result) {
        const T sum = x[2 * i] + x[2 * i + 1];
        result = x[2 * i] / sum;
        // A power may be too small for a T where the quotient isn't.
        if (x[2 * i] < std::numeric_limits<T>::min()) {
          const double log_odds = (log_u[2 * i + 1] - log_u[2 * i] * (double(q) / p)) / q;  // of 1 - x
          // Where the exponential would leave the range, x is 0 or 1, and reporting that takes twice as long.
          result = std::abs(log_odds) > 710 ? T(log_odds < 0) : T(1 / (1 + exp<HA>(log_odds)));
        }
        return sum <= 1;
      });
}

// Atkinson and Whittaker's algorithm (1976): candidates below t come from the power of x alone, others from that of 1 -
// x. Small x keep all their digits, so that either shape may be large.
template <class T>
struct Envelope {
  T t, share;           // the share of candidates below t
  T ln_left, ln_right;  // of that share and of the rest
  T inverse_p, inverse_q;
  // What the density lacks on the left is (1 - x)^(q-1) over its value at t, or at 0; on the right x^(p-1) over that at
  // t.
  T left_slope, left_end, right_slope, right_end;

  // `odds` is the hat's area below t over that above.
  Envelope(double p, double q, double t, double odds)
      : t(T(t)),
        share(T(1 / (1 + 1 / odds))),
        ln_left(T(-ln_1p(1 / odds))),
        ln_right(T(-ln_1p(odds))),
        inverse_p(T(1 / p)),
        inverse_q(T(1 / q)),
        left_slope(T(1 - q)),
        left_end(q < 1 ? T(ln_1p(-t)) : 0),
        right_slope(T(1 - p)),
        right_end(T(__kaddLn(t))) {}

  void draw(StreamState& stream, std::int32_t n, T* r) const {
    // Candidates from the left stand first, those from the right behind them.
    T x[most_candidates], test[most_candidates], log_u2[most_candidates];
    std::int32_t place[most_candidates];
    accept<T>(
        stream, n, r,
        [&](std::int32_t m, const T* u) {
          std::int32_t lefts = 0, end = m;
          for (std::int32_t i = 0; i < m; ++i) {
            const bool is_left = u[2 * i] <= share;
            const std::int32_t k = place[i] = is_left ? lefts++ : --end;
            x[k] = is_left ? u[2 * i] : 1 - u[2 * i];
            log_u2[k] = u[2 * i + 1];
          }
          const std::int32_t rights = m - lefts;
          ln(m, x, x);
          ln(m, log_u2, log_u2);

          // x = t (u1/share)^(1/p)
          for (std::int32_t k = 0; k < lefts; ++k) x[k] = std::min(T(0), (x[k] - ln_left) * inverse_p);
          exp(lefts, x, x);
          for (std::int32_t k = 0; k < lefts; ++k) test[k] = -(x[k] *= t);
          log1p(lefts, test, test);
          for (std::int32_t k = 0; k < lefts; ++k) test[k] = (test[k] - left_end) * left_slope + log_u2[k];

          // 1 - x = (1 - t) ((1 - u1)/(1 - share))^(1/q)
          for (std::int32_t k = lefts; k < m; ++k) x[k] = std::min(T(0), (x[k] - ln_right) * inverse_q);
          expm1(rights, x + lefts, x + lefts);
          for (std::int32_t k = lefts; k < m; ++k) x[k] = t - (1 - t) * x[k];
          ln(rights, x + lefts, test + lefts);
          for (std::int32_t k = lefts; k < m; ++k) test[k] = (test[k] - right_end) * right_slope + log_u2[k];
        },
        [&](std::int32_t i, T& result) {
          result = x[place[i]];
          return test[place[i]] <= 0;
        });
  }
};

template <class T>
Envelope<T> two_below_one(double p, double q) {
  const double root_p = __kaddSqrt((1 - p) * p), root_q = __kaddSqrt((1 - q) * q), t = root_p / (root_p + root_q);
  return Envelope<T>(p, q, t, t / (1 - t) * (q / p));
}

template <class T>
Envelope<T> one_below_one(double p, double q) {  // p < 1 < q
  const double t = (1 - p) / ((1 - p) + q);
  return Envelope<T>(p, q, t, t * q / (exp<HA>(ln_1p(-t) * q) * p));
}

// Cheng's algorithm BB (1978) for two shapes above 1, in double. Nothing large cancels in its test, which holds for
// shapes of any size.
template <class T>
void cheng(StreamState& stream, std::int32_t n, T* r, double p, double q) {
  const double sum = p + q, b = __kaddSqrt(double((sum - 2) / (2.0L * q * p - sum))), g = 1 / b + p;
  constexpr double ln_4 = 1.3862943611198906;
  double log_u[2 * most_candidates], v[most_candidates], odds[most_candidates], test[most_candidates];
  accept<T>(
      stream, n, r,
      [&](std::int32_t m, const T* u) {
        std::copy_n(u, 2 * m, log_u);
        for (std::int32_t i = 0; i < m; ++i) v[i] = 1 - log_u[2 * i];
        ln<HA>(m, v, v);
        ln<HA>(2 * m, log_u, log_u);
        for (std::int32_t i = 0; i < m; ++i) v[i] = (log_u[2 * i] - v[i]) * b;
        expm1<HA>(m, v, odds);
        for (std::int32_t i = 0; i < m; ++i) test[i] = odds[i] * p / sum;
        log1p<HA>(m, test, test);
        for (std::int32_t i = 0; i < m; ++i) {
          test[i] = (v[i] * g - test[i] * sum) - (2 * log_u[2 * i] + log_u[2 * i + 1]) - ln_4;
        }
      },
      [&](std::int32_t i, T& result) {
        const double x = (odds[i] + 1) * p;
        result = T(x / (x + q));
        return test[i] >= 0;
      });
}

// ln u^(1/p)
template <class T>
void draw_log_power(StreamState& stream, std::int32_t n, T* r, T p) {
  draw_inside(stream, n, r);
  ln(n, r, r);
  const T inverse = 1 / p;
  for (std::int32_t i = 0; i < n; ++i) r[i] *= inverse;
}

template <class T>
bool suits_johnk(T p, T q) {
  return (q + T(-0.9562409713408151)) + (p * p) * T(0.8522552176537243) <= 0;
}

template <class T>
std::int32_t beta(std::int32_t method, StreamState& stream, std::int32_t n, T* r, T p, T q, T a, T beta) {
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<T>);
  return run([&] {
    if (p <= 0 || q <= 0) {  // no such distribution
      std::fill_n(r, std::max(n, 0), std::numeric_limits<T>::quiet_NaN());
    } else if (std::isinf(std::max(p, q)) || std::min(p, q) > 1e40) {  // no number differs from the mean
      std::fill_n(r, std::max(n, 0), T(1 / (1 + double(q) / p)));
    } else if (p < 1 && q < 1) {
      if (suits_johnk(p, q))
        johnk(stream, n, r, p, q);
      else
        two_below_one<T>(p, q).draw(stream, n, r);
    } else if (p < 1 && q > 1) {
      one_below_one<T>(p, q).draw(stream, n, r);
    } else if (p > 1 && q < 1) {
      one_below_one<T>(q, p).draw(stream, n, r);
      for (std::int32_t i = 0; i < n; ++i) r[i] = 1 - r[i];
    } else if (p > 1 && q > 1) {
      cheng(stream, n, r, p, q);
    } else if (p == 1) {  // 1 - u^(1/q)
      draw_log_power(stream, n, r, q);
      expm1(n, r, r);
      for (std::int32_t i = 0; i < n; ++i) r[i] = -r[i];
    } else if (q == 1) {
      draw_log_power(stream, n, r, p);
      exp(n, r, r);
    } else {  // a shape that is no number
      draw_uniform(stream, n, r);
    }
    shift_and_scale(n, r, a, beta, is_accurate(method));
    if (is_accurate(method)) {
      const T end = a + beta;
      for (std::int32_t i = 0; i < n; ++i) r[i] = r[i] > end ? end : r[i];
    }
  });
}

}  // namespace
}  // namespace qor::vs

using namespace qor::vs;
QOR_DISTRIBUTION(Beta, beta, 4)
