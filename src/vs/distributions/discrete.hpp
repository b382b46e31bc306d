// What the distributions of integers share: inversion of a table for small means, rejection for large ones.
#pragma once
#include <cmath>

#include "vs/distributions/frame.hpp"

namespace qor::vs {

// Fills r by inversion of cumulative probabilities cdf[0] to cdf[entries - 1], entries being at most 255. Behind the
// table next(x, p) gives the probability of x when that of x - 1 is p; where the sum stands still, the walk ends.
// `takes_ties` says whether a number equal to an entry below the mode gives that entry or the next.
template <class Next>
void invert(StreamState& stream, std::int32_t n, std::int32_t* r, const double* cdf, std::int32_t entries,
            std::int32_t mode, bool takes_ties, Next next) {
  const auto beyond = [&](double u) {
    std::int32_t x = entries;
    double sum = cdf[x - 1], p = x > 1 ? sum - cdf[x - 2] : 0;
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
  const auto find = [&](double u, std::int32_t x, bool may_be_lower) {  // x: where to begin
    while (u >= cdf[x]) {
      if (++x == entries) return beyond(u);
    }
    while (may_be_lower && x > 0 && u < cdf[x - 1]) --x;
    while (takes_ties && u == cdf[std::max(x, 1) - 1] && x > 0 && x <= mode) --x;
    return x;
  };

  // A guide table (Chen and Asau, 1974) tells where each 256th part of [0, 1] begins: mostly the answer, and never
  // above it. It takes as long to make as to find two numbers without it, from the mode on.
  constexpr std::int32_t parts = 256;
  std::uint8_t guide[parts + 1];
  const bool guided = n >= 4;
  if (guided) {
    std::int32_t part = 0;
    for (std::int32_t x = 0; part <= parts; ++x) {
      const std::int32_t end = x < entries - 1 ? to_integer(std::ceil(cdf[x] * parts)) : parts + 1;
      if (part < end) std::fill(guide + std::exchange(part, end), guide + end, std::uint8_t(x));
    }
  }
  double u[block];
  in_blocks(n, [&](std::int32_t first, std::int32_t count) {
    draw_uniform(stream, count, u);
    for (std::int32_t i = 0; i < count; ++i) {
      r[first + i] =
          guided ? find(u[i], guide[std::clamp(to_integer(u[i] * parts), 0, parts)], false) : find(u[i], mode, true);
    }
  });
}

// Probabilities of the numbers around the mode M over that of M itself: of M - 1, M - 2, ..., then of M + 1, M + 2, ...
// law.step(x) is f(x) / f(x - 1).
template <class T, int room>
struct Ratios {
  T ratio[2 * room];

  template <class Law>
  void fill(const Law& law, double mode) {
    double low = 1, high = 1;
    for (int j = 0; j < room; ++j) {
      ratio[j] = T(low = j < mode ? low * (1 / law.step(mode - j)) : 0);  // nothing lies below 0
      ratio[room + j] = T(high *= law.step(mode + j + 1));
    }
  }
  // Whether v <= f(M + k) / f(M), for k from -room to room; without a branch, since nobody could guess it.
  bool reach(double v, int k) const {
    const int is_below = k >> 31, place = (k ^ is_below) + (~is_below & (room - 1));  // -k - 1 or room + k - 1
    return (v <= ratio[place]) | ((k == 0) & (v <= 1));
  }
  // Whether v <= f(x) / f(M). Beyond the table the ratio goes on step by step, and v may not exceed any.
  template <class Law>
  bool reach(const Law& law, double mode, double v, double x) const {
    const double steps = std::abs(x - mode);
    if (steps <= room) return reach(v, int(x - mode));
    double last = ratio[x < mode ? room - 1 : 2 * room - 1];
    for (double j = room; v <= last; last *= x < mode ? 1 / law.step(mode - j + 1) : law.step(mode + j)) {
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

// What pairs (u, v) propose under the hat of Binomial and Poisson, whose middle is M + 1/2: x is taken if the height is
// at most f(x) / f(M). u chooses a point of the triangle up to p1, of the parallelograms up to p2, of the left tail up
// to p3 or of the right one up to p4. In the triangle every x is taken, and the height is 0. A Number is one double or
// several side by side.
inline double select(bool condition, double a, double b) { return condition ? a : b; }
inline double whole(double x) { return std::trunc(x); }
template <int N>
vm::Vec<double, N> whole(vm::Vec<double, N> x) {
  return vm::round_to_integral<_MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC>(x);
}
template <class Number>
struct Proposal {
  Number x, height;
};
template <class Hat, class Number>
QOR_INLINE Proposal<Number> propose(const Hat& hat, double middle, Number u, Number v, Number ln_v) {
  using std::abs;
  const Number point = u * hat.p4, p1 = hat.p1, left = middle - hat.p1, right = middle + hat.p1;
  const auto in_triangle = point <= p1, in_parallelograms = point <= Number(hat.p2), is_left = point <= Number(hat.p3);
  const Number x1 = point + middle - v * p1;
  const Number x2 = (point - p1) * hat.inverse_c + left;
  const Number height2 = v * hat.c + 1 - abs(middle - x2) * hat.inverse_p1;
  const Number x3 = left + ln_v * hat.inverse_left, height3 = v * ((point - hat.p2) * hat.lambda_left);
  const Number x4 = right - ln_v * hat.inverse_right, height4 = v * ((point - hat.p3) * hat.lambda_right);
  return {whole(select(in_triangle, x1, select(in_parallelograms, x2, select(is_left, x3, x4)))),
          select(in_triangle, Number(0.0), select(in_parallelograms, height2, select(is_left, height3, height4)))};
}

// Rejection under such a hat: reaches(height, x) tells whether f(x) / f(M) does.
template <class Hat, class Reaches>
void accept_under(const Hat& hat, double middle, StreamState& stream, std::int32_t n, std::int32_t* r,
                  Reaches reaches) {
  double x[most_candidates], height[most_candidates];
  accept<float>(
      stream, n, r,
      [&](std::int32_t m, const float* pairs) {
        using Floats = vm::Vec<float>;
        float u[most_candidates], v[most_candidates], ln_v[most_candidates];
        for (std::int32_t i = 0; i < m; ++i) {
          u[i] = pairs[2 * i];
          v[i] = pairs[2 * i + 1];
        }
        ln(m, v, ln_v);
        std::int32_t i = 0;
        for (; i + Floats::lanes <= m; i += Floats::lanes) {
          const auto four = [=](const float* from) { return widen(load<Floats>(from + i)); };
          const auto proposal = propose(hat, middle, four(u), four(v), four(ln_v));
          store(x + i, proposal.x);
          store(height + i, proposal.height);
        }
        for (; i < m; ++i) {
          const auto proposal = propose<Hat, double>(hat, middle, u[i], v[i], ln_v[i]);
          x[i] = proposal.x;
          height[i] = proposal.height;
        }
      },
      [&](std::int32_t i, std::int32_t& result) {
        result = to_integer(x[i]);
        return reaches(height[i], x[i]);
      });
}

// The rate of a tail's exponential, from the relative slope a of f where it begins.
inline double tail_rate(double a) { return a * (1 + a / 2); }

// Stirling's series: ln x! = (x + 1/2) ln x - x + ln sqrt(2 pi) + series.
inline double stirling_series(double x) {
  const double y = 1 / (x * x);
  return (1 / 12. - (1 / 360. - y / 1260) * y) / x;
}

}  // namespace qor::vs
