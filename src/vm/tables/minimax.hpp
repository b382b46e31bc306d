// Polynomials of least error, by Remez' exchange in numbers of 113 bits.
#pragma once
#include <cmath>
#include <utility>
#include <vector>

#include "real.hpp"

// The polynomial p, lowest coefficient first, with the least max |p - f|/unit on [-reach, reach]; f and unit are smooth
// enough that this error has the shape of a Chebyshev polynomial. Where unit has a pole, p is only nearly the best.
template <class F, class Unit>
std::vector<Real> minimax(F f, int degree, Quad reach, Unit unit, int rounds = 5) {
  const int count = degree + 2, grid = 8 * count;
  const Quad pi = acosf128(-1);
  const auto place = [&](int i, int n) { return -cosf128(pi * i / n); };  // denser toward the ends, from -1 to 1
  std::vector<Quad> p(count);  // in units of the reach, and the error's level
  std::vector<Quad> at(count), values(grid + 1), units(grid + 1);
  for (int i = 0; i < count; ++i) at[i] = place(i, count - 1);
  for (int i = 0; i <= grid; ++i) values[i] = f(place(i, grid) * reach), units[i] = unit(place(i, grid) * reach);
  const auto error = [&](Quad x, Quad value, Quad unit) {
    Quad sum = 0;
    for (int k = degree; k >= 0; --k) sum = sum * x + p[k];
    return sum / unit - value / unit;
  };

  for (int round = 0; round < rounds; ++round) {
    // Equal errors of alternate signs at the places: sum p_k x^k + (-1)^i level unit(x) = f(x).
    std::vector<std::vector<Quad>> a(count, std::vector<Quad>(count + 1));
    for (int i = 0; i < count; ++i) {
      const Quad scale = unit(at[i] * reach);
      a[i][count] = f(at[i] * reach);
      Quad power = 1;
      for (int k = 0; k < count - 1; ++k, power *= at[i]) a[i][k] = power;
      a[i][count - 1] = i % 2 ? -scale : scale;
    }
    for (int c = 0; c < count; ++c) {
      int pivot = c;
      for (int i = c; i < count; ++i) {
        if (fabsf128(a[i][c]) > fabsf128(a[pivot][c])) pivot = i;
      }
      std::swap(a[c], a[pivot]);
      for (int i = 0; i < count; ++i) {
        for (int k = count; i != c && k >= c; --k) a[i][k] -= a[i][c] / a[c][c] * a[c][k];
      }
    }
    for (int k = 0; k < count; ++k) p[k] = a[k][count] / a[k][k];

    // The next places are where the error is largest: in each run of one sign on the grid, then climbed by parabolas.
    for (int i = 0, n = 0; i <= grid && n < count; ++n) {
      int top = i;
      Quad largest = error(place(i, grid), values[i], units[i]), e = largest;
      while ((e > 0) == (largest > 0)) {
        if (fabsf128(e) > fabsf128(largest)) largest = e, top = i;
        if (++i > grid) break;
        e = error(place(i, grid), values[i], units[i]);
      }
      at[n] = place(top, grid);
      if (n == 0 || n == count - 1) continue;
      for (Quad d : {1e-2 / count, 1e-4 / count}) {
        const auto beside = [&](Quad x) { return error(x, f(x * reach), unit(x * reach)); };
        const Quad left = beside(at[n] - d), middle = beside(at[n]), right = beside(at[n] + d);
        at[n] += d * (left - right) / (left - 2 * middle + right) / 2;
      }
    }
  }
  std::vector<Real> result;
  Quad power = 1;
  for (int k = 0; k <= degree; ++k, power *= reach) result.push_back(p[k] / power);
  return result;
}
// With the least relative error, for an f without a zero there.
template <class F>
std::vector<Real> minimax(F f, int degree, Quad reach) {
  return minimax(f, degree, reach, f);
}
