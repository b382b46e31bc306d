// Moments of observations, gathered in one reading. For each variable the sums take the observations one by one in
// their order, every step one rounded operation, so the results don't depend on how many variables are handled at a
// time.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>

#include "vs/ss/estimates.hpp"
#include "vs/ss/observations.hpp"

namespace qor::vs::ss {

// What is kept of each variable: weighted averages of x to x^4, and sums of w (x - mean)^2 to w (x - mean)^4.
enum Slot { mean, raw2, raw3, raw4, cent2, cent3, cent4, slot_count };
// And the results that show them.
inline constexpr SSParameter moment_of[slot_count] = {SSParMeans,         SSParRawMoment2,     SSParRawMoment3,
                                                      SSParRawMoment4,    SSParCentralMoment2, SSParCentralMoment3,
                                                      SSParCentralMoment4};
inline constexpr SSParameter sum_of[slot_count] = {SSParSums,        SSParRawSum2,     SSParRawSum3,    SSParRawSum4,
                                                   SSParCentralSum2, SSParCentralSum3, SSParCentralSum4};

constexpr unsigned only(auto... slots) { return (0u | ... | (1u << slots)); }

// The moments of some observations. Arrays have room for whole registers.
template <class T>
struct Moments {
  T weight = 0, squares = 0;  // sums of the weights and of their squares
  T* slot[slot_count];
  T* products = nullptr;  // the upper triangle of the sums of w (x_j - mean_j) (x_k - mean_k), if they are wanted
};

// The factors of the observations of a tile, the same for all variables. With W the weight before an observation of
// weight w and N = W + w:
template <class T>
struct Factors {
  static constexpr int most = 64;
  using Array = T[most];
  alignas(16) Array fresh;  // 1/N
  alignas(16) Array kept;   // W/N
  alignas(16) Array c2;     // w W/N
  alignas(16) Array c3;     // w W (W - w)/N^2
  alignas(16) Array c4;     // w W (W^2 - W w + w^2)/N^3
  alignas(16) Array k3;     // -3 w/N
  alignas(16) Array k4;     // -4 w/N
  alignas(16) Array k6;     // 6 (w/N)^2

  // Adds the weights and their squares to the sums so far.
  void form(const T* w, int count, bool weighted, bool third, T& weight, T& squares) {
    Array before;
    T sum = weight, sum2 = squares;
    for (int i = 0; i < count; ++i) {
      before[i] = sum;
      sum += w[i];
      sum2 += w[i] * w[i];
    }
    weight = sum;
    squares = sum2;
    for (int i = 0; i < count; ++i) {
      const T W = before[i];
      fresh[i] = 1 / (W + w[i]);
      kept[i] = fresh[i] * W;
      c2[i] = kept[i] * w[i];
    }
    if (!third) return;
    for (int i = 0; i < count; ++i) {
      const T W = before[i], u = w[i], r = fresh[i], a = kept[i], b = r * u;
      c2[i] = b * W;
      c3[i] = weighted ? (a * (W - u)) * b : ((W - 1) * W) * (r * r);
      c4[i] = weighted ? ((((W - u) * W + u * u) * W) * (r * r)) * b : ((W * W + (1 - W)) * a) * (r * r);
      k3[i] = b * -3;
      k4[i] = b * -4;
      k6[i] = (b * b) * 6;
    }
  }
};

// Some observations and what a kernel needs to fold them.
template <class T>
struct Tile {
  Registers<T> x;
  int count, registers;
  const T* weight;
  const Factors<T>* factors;
  T *deviations, *scaled;  // one-pass with products: where x - mean, and c2 times that, go
};

// How a method folds a tile into the arrays of its slots.
template <class T>
struct Kernel {
  void (*fold)(const Tile<T>& tile, T* const* slot);
  unsigned slots;
};

inline bool needs_matrix(const Results& needed) {
  return needed[SSParCov] || needed[SSParCor] || needed[SSParCrossProduct];
}

// The kernel of a method that gives all the results needed, at the least cost.
template <class T>
Kernel<T> choose_kernel(const Results& needed, std::uint64_t method, bool weighted);

// Central moments from averages of x, x^2, x^3 and x^4.
template <class T>
T central2(T m, T r2) {
  return r2 - m * m;
}
template <class T>
T central3(T m, T r2, T r3) {
  return ((m * m + m * m) + T(-3) * r2) * m + r3;
}
template <class T>
T central4(T m, T r2, T r3, T r4) {
  return ((T(-4) * r3) * m + r4) + (T(-3) * (m * m) + T(6) * r2) * (m * m);
}

// Adds the moments b of p variables to a. Where both use one array of means, these were given and stay.
template <class T>
void merge(Moments<T>& a, const Moments<T>& b, std::int64_t p, std::int64_t leading) {
  if (b.weight == 0) return;
  const T wa = a.weight, wb = b.weight, w = wa + wb, r = 1 / w;
  const auto [ma, a2, a3, a4, ca2, ca3, ca4] = std::to_array(a.slot);
  const auto [mb, b2, b3, b4, cb2, cb3, cb4] = std::to_array(b.slot);
  if (a.products && b.products) {
    const T f = wa == 0 ? 0 : wa * wb / w;
    for (std::int64_t k = 0; k < p; ++k) {
      T *to = a.products + k * leading, *from = b.products + k * leading;
      for (std::int64_t j = 0; j <= k; ++j) {
        to[j] = f * (ma[j] * (ma[k] - mb[k]) + mb[j] * (mb[k] - ma[k])) + (to[j] + from[j]);
      }
    }
  }
  const T g = ((wa * wa + wb * wb) - wa * wb) * (wa * wb) * r;
  for (std::int64_t j = 0; j < p; ++j) {
    const T d = mb[j] - ma[j], d2 = d * d, dr = d * r;
    ca4[j] = ((cb4[j] + ca4[j]) + (d * (r * 4)) * (wa * cb3[j] - wb * ca3[j])) +
             (d2 * (r * r)) * (6 * ((wa * wa) * cb2[j] + (wb * wb) * ca2[j]) + g * d2);
    ca3[j] = (cb3[j] + ca3[j]) + d * ((wa * cb2[j] - wb * ca2[j]) * (r * 3) + (dr * dr) * ((wa * wb) * (wa - wb)));
    ca2[j] = d2 * ((wa * wb) * r) + (cb2[j] + ca2[j]);
    a2[j] = (a2[j] * wa + b2[j] * wb) * r;
    a3[j] = (a3[j] * wa + b3[j] * wb) * r;
    a4[j] = (a4[j] * wa + b4[j] * wb) * r;
    if (ma != mb) ma[j] = (ma[j] * wa + mb[j] * wb) * r;
  }
  a.weight = w;
  a.squares += b.squares;
}

}  // namespace qor::vs::ss
