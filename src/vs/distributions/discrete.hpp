// What the distributions of integers share: inversion of a table for small means, rejection for large ones.
#pragma once
#include <cmath>

#include "vs/distributions/frame.hpp"

namespace qor::vs {

// Fills r by inversion of cumulative probabilities cdf[0] to cdf[entries - 1], searched from the mode. Behind the table
// next(x, p) gives the probability of x when that of x - 1 is p; where the sum stands still, the walk ends.
// `takes_ties` says whether a number equal to an entry below the mode gives that entry or the next.
template <class Next>
void invert(StreamState& stream, std::int32_t n, std::int32_t* r, const double* cdf, std::int32_t entries,
            std::int32_t mode, bool takes_ties, Next next) {
  const auto find = [&](double u) {
    std::int32_t x = mode;
    if (u < cdf[x]) {
      while (x > 0 && (u < cdf[x - 1] || (takes_ties && u == cdf[x - 1]))) --x;
      return x;
    }
    while (++x < entries) {
      if (u < cdf[x]) return x;
    }
    double sum = cdf[entries - 1], p = entries > 1 ? sum - cdf[entries - 2] : 0;
    while (x < INT32_MAX) {
      p = next(x, p);
      if (!(sum + p > sum)) break;
      sum += p;
      if (u < sum) return x;
      ++x;
    }
    // No probability is left: the last number that has any.
    for (--x; x > 0 && x < entries && cdf[x - 1] == sum;) --x;
    return x;
  };
  double u[block];
  in_blocks(n, [&](std::int32_t first, std::int32_t count) {
    draw_uniform(stream, count, u);
    for (std::int32_t i = 0; i < count; ++i) r[first + i] = find(u[i]);
  });
}

// Probabilities of the numbers around the mode M over that of M itself: of M - 1, M - 2, ... and of M + 1, M + 2, ...
// law.step(x) is f(x) / f(x - 1).
template <class T, int room>
struct Ratios {
  T below[room], above[room];

  template <class Law>
  void fill(const Law& law, double mode) {
    double low = 1, high = 1;
    for (int j = 0; j < room; ++j) {
      below[j] = T(low *= 1 / law.step(mode - j));
      above[j] = T(high *= law.step(mode + j + 1));
    }
  }
  // Whether v <= f(x) / f(M). Beyond the tables the ratio goes on step by step, and v may not exceed any.
  template <class Law>
  bool reach(const Law& law, double mode, double v, double x) const {
    if (x == mode) return true;
    const T* ratios = x < mode ? below : above;
    const double steps = std::abs(x - mode);
    if (steps <= room) return v <= ratios[int(steps) - 1];
    double ratio = ratios[room - 1];
    for (double j = room; v <= ratio; ratio *= x < mode ? 1 / law.step(mode - j + 1) : law.step(mode + j)) {
      if (j++ == steps) return true;
    }
    return false;
  }
};

// Rejection from pairs (u, v) of Ts: attempt(u, v, ln v, x) sets x and tells whether it is taken.
template <class T = float, class Attempt>
void accept_integers(StreamState& stream, std::int32_t n, std::int32_t* r, Attempt attempt) {
  T pairs[2 * most_candidates], log_v[most_candidates];
  accept<T>(
      stream, n, r,
      [&](std::int32_t m, const T* u) {
        std::copy_n(u, 2 * m, pairs);
        for (std::int32_t i = 0; i < m; ++i) log_v[i] = u[2 * i + 1];
        ln(m, log_v, log_v);
      },
      [&](std::int32_t i, std::int32_t& result) {
        double x = 0;
        if (!attempt(pairs[2 * i], pairs[2 * i + 1], log_v[i], x)) return false;
        result = to_integer(x);
        return true;
      });
}

// What a pair proposes under the hat of Binomial and Poisson, whose middle is M + 1/2: a triangle up to p1,
// parallelograms to p2, the left tail to p3 and the right one to p4. In the triangle x is taken at once; elsewhere v is
// scaled for the test v <= f(x) / f(M).
enum class Proposal { taken, rejected, open };
template <class Hat>
Proposal propose(const Hat& hat, double middle, float u, double& v, double log_v, double& x) {
  const double point = double(u) * hat.p4;
  if (point <= hat.p1) {
    x = std::trunc(point + middle - v * hat.p1);
    return Proposal::taken;
  }
  if (point <= hat.p2) {
    x = (point - hat.p1) * hat.inverse_c + (middle - hat.p1);
    v = v * hat.c + 1 - std::abs(middle - x) * hat.inverse_p1;
    if (v > 1) return Proposal::rejected;
  } else if (point <= hat.p3) {
    x = (middle - hat.p1) + log_v * hat.inverse_left;
    v *= (point - hat.p2) * hat.lambda_left;
  } else {
    x = (middle + hat.p1) - log_v * hat.inverse_right;
    v *= (point - hat.p3) * hat.lambda_right;
  }
  x = std::trunc(x);
  return Proposal::open;
}
// The rate of a tail's exponential, from the relative slope a of f where it begins.
inline double tail_rate(double a) { return a * (1 + a / 2); }

// Stirling's series: ln x! = (x + 1/2) ln x - x + ln sqrt(2 pi) + series.
inline double stirling_series(double x) {
  const double y = 1 / (x * x);
  return (1 / 12. - (1 / 360. - y / 1260) * y) / x;
}

}  // namespace qor::vs
