// Beta numbers: five ways, by the two shapes.
#include <cmath>
#include <limits>

#include "vs/distributions/frame.hpp"

namespace qor::vs {
namespace {

// x = u1^(1/p) / (u1^(1/p) + u2^(1/q)), when that sum is at most 1. For two small shapes.
template <class T>
void johnk(StreamState& stream, std::int32_t n, T* r, T p, T q) {
  T x[2 * most_candidates];
  const T inverse_p = 1 / p, inverse_q = 1 / q;
  accept<T>(
      stream, n, r,
      [&](std::int32_t m, const T* u) {
        ln(2 * m, u, x);
        for (std::int32_t i = 0; i < m; ++i) {
          x[2 * i] *= inverse_p;
          x[2 * i + 1] *= inverse_q;
        }
        exp(2 * m, x, x);
      },
      [&](std::int32_t i, T& result) {
        const T sum = x[2 * i] + x[2 * i + 1];
        result = x[2 * i] / sum;
        return sum <= 1 && sum > 0;
      });
}

// Atkinson and Whittaker's algorithm: candidates below t come from the power of x alone, others from that of 1 - x.
template <class T>
struct Envelope {
  T left;  // the share of candidates below t
  T inverse_p, inverse_q, left_factor, right_factor;
  // What the density lacks on the left is (1 - x)^(q-1) over its value at t, or at 0; on the right x^(p-1) over that at
  // t.
  T left_slope, left_end, right_slope, right_end;

  Envelope(T t, T left, T p, T q, T left_end, T right_end)
      : left(left),
        inverse_p(1 / p),
        inverse_q(1 / q),
        left_slope(1 - q),
        left_end(left_end),
        right_slope(1 - p),
        right_end(right_end) {
    T factor[2] = {left, 1 - left};
    ln<HA>(2, factor, factor);
    factor[0] *= -inverse_p;
    factor[1] *= -inverse_q;
    exp<HA>(2, factor, factor);
    left_factor = factor[0] * t;
    right_factor = factor[1] * (1 - t);
  }

  void draw(StreamState& stream, std::int32_t n, T* r) const {
    T x[most_candidates], test[most_candidates], log_u2[most_candidates];
    bool is_left[most_candidates];
    accept<T>(
        stream, n, r,
        [&](std::int32_t m, const T* u) {
          for (std::int32_t i = 0; i < m; ++i) {
            is_left[i] = u[2 * i] <= left;
            x[i] = is_left[i] ? u[2 * i] : 1 - u[2 * i];
            log_u2[i] = u[2 * i + 1];
          }
          ln(m, x, x);
          ln(m, log_u2, log_u2);
          for (std::int32_t i = 0; i < m; ++i) x[i] *= is_left[i] ? inverse_p : inverse_q;
          exp(m, x, x);
          for (std::int32_t i = 0; i < m; ++i) {
            x[i] = is_left[i] ? x[i] * left_factor : 1 - x[i] * right_factor;
            test[i] = is_left[i] ? 1 - x[i] : x[i];
          }
          ln(m, test, test);
          for (std::int32_t i = 0; i < m; ++i) {
            test[i] = is_left[i] ? (test[i] - left_end) * left_slope : (test[i] - right_end) * right_slope;
          }
        },
        [&](std::int32_t i, T& result) {
          result = x[i];
          return test[i] + log_u2[i] <= 0;
        });
  }
};

template <class T>
Envelope<T> two_below_one(T p, T q) {
  T root[2] = {(1 - p) * p, (1 - q) * q};
  sqrt<HA>(2, root, root);
  const T t = root[0] / (root[1] + root[0]), tq = t * q;
  const T left = T(double(tq) / ((1 - double(t)) * double(p) + double(tq)));
  T end[2] = {1 - t, t};
  ln(2, end, end);
  return Envelope<T>(t, left, p, q, end[0], end[1]);
}

template <class T>
Envelope<T> one_below_one(T p, T q) {  // p < 1 < q
  const T t = (1 - p) / ((1 - p) + q), power = exp_of<HA>(ln_of<HA>(1 - t) * q);
  return Envelope<T>(t, (t * q) / (power * p + t * q), p, q, 0, ln_of < sizeof(T) == 4 ? HA : EP > (t));
}

// Cheng's algorithm for two shapes above 1, in double. Nothing large cancels in its test, which holds for shapes of any
// size.
template <class T>
void cheng(StreamState& stream, std::int32_t n, T* r, double p, double q) {
  if (std::min(p, q) > 1e40) {  // no number differs from the mean
    std::fill_n(r, std::max(n, 0), T(1 / (1 + q / p)));
    return;
  }
  const double sum = p + q, b = __kaddSqrt((sum - 2) / (2 * q * p - sum)), g = 1 / b + p, ln_4 = 1.3862943611198906;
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

// u^(1/p)
template <class T>
void power(StreamState& stream, std::int32_t n, T* r, T p) {
  draw_uniform(stream, n, r);
  ln(n, r, r);
  const T inverse = 1 / p;
  for (std::int32_t i = 0; i < n; ++i) r[i] *= inverse;
  exp(n, r, r);
}

template <class T>
bool suits_johnk(T p, T q) {
  return (q + T(-0.9562409713408151)) + (p * p) * T(0.8522552176537243) <= 0;
}

template <class T>
std::int32_t beta(std::int32_t method, StreamState& stream, std::int32_t n, T* r, T p, T q, T a, T beta) {
  return run(singularity<T>, [&] {
    bool is_reflected = false;
    if (p <= 0 || q <= 0) {  // no such distribution
      std::fill_n(r, std::max(n, 0), std::numeric_limits<T>::quiet_NaN());
    } else if (p < 1 && q < 1) {
      if (suits_johnk(p, q))
        johnk(stream, n, r, p, q);
      else
        two_below_one(p, q).draw(stream, n, r);
    } else if (p < 1 && q > 1) {
      one_below_one(p, q).draw(stream, n, r);
    } else if (p > 1 && q < 1) {
      one_below_one(q, p).draw(stream, n, r);
      is_reflected = true;
    } else if (p > 1 && q > 1) {
      cheng(stream, n, r, p, q);
    } else if (p == 1) {
      power(stream, n, r, q);
      is_reflected = true;
    } else if (q == 1) {
      power(stream, n, r, p);
    } else {  // a shape that is no number
      draw_uniform(stream, n, r);
    }
    if (is_reflected) {
      for (std::int32_t i = 0; i < n; ++i) r[i] = 1 - r[i];
    }
    scale(n, r, beta, a, is_accurate(method));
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
