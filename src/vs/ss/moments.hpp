// Moments of observations, and the kernels that gather them. For each variable the sums take the observations one by
// one in their order, every step one rounded operation, so the results don't depend on how many variables are handled
// at a time.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <limits>

#include "vs/ss/estimates.hpp"
#include "vs/ss/observations.hpp"
#include "vs/ss/symmetric.hpp"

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

// The moments of some observations.
template <class T>
struct Moments {
  unsigned slots;  // those in use; without `mean` the means are given, and stay as they are
  std::int64_t p;
  std::int64_t leading;       // p in whole registers: as long are the arrays, and the columns of the matrix
  T weight = 0, squares = 0;  // sums of the weights and of their squares
  T unit = 1;                 // in which these weights are counted
  T* slot[slot_count] = {};
  T* products = nullptr;  // the upper triangle of the sums of w (x_j - mean_j) (x_k - mean_k), if they are wanted

  bool has(auto... slot) const { return ((slots >> slot & 1) && ...); }
  bool finds_means() const { return has(mean); }

  void clear() {
    weight = squares = 0;
    clear(slots);
  }
  // Some slots, and the products.
  void clear(unsigned some) {
    for (int k = 0; k < slot_count; ++k) {
      if (slots & some & 1u << k) std::fill_n(slot[k], leading, T(0));
    }
    if (products) std::fill_n(products, leading * p, T(0));
  }

  // The moments of variable j if all its observations have the same value. About given means its spread stays as it is.
  void set_constant(std::int64_t j, T value) {
    T power = 1;
    for (int k = mean; k <= raw4; ++k) {
      power *= value;
      if (has(k)) slot[k][j] = power;
    }
    if (!finds_means()) return;
    for (int k = cent2; k <= cent4; ++k) {
      if (has(k)) slot[k][j] = 0;
    }
    for (std::int64_t k = 0; products && k < p; ++k) {
      const T other = slot[mean][k];
      products[std::min(j, k) + std::max(j, k) * leading] = other - other;  // 0, or NaN beside a NaN
    }
  }
  bool has_infinite_means() const {
    return std::any_of(slot[mean], slot[mean] + p, [](T x) { return std::isinf(x); });
  }

  // Finds the averages of x^2 to x^4 from the central sums. Those were taken about rounded means, and what rounding
  // took from each stands in the slot of x^2: by that the third and fourth sums are moved.
  void derive_averages() {
    const T r = 1 / weight;
    for (std::int64_t j = 0; j < p; ++j) {
      const T m = slot[mean][j], rest = slot[raw2][j], c2 = slot[cent2][j] * r;
      slot[raw2][j] = m * m + (2 * m * rest + c2);
      if (has(raw4)) {
        const T c3 = slot[cent3][j] * r, c4 = slot[cent4][j] * r;
        slot[raw3][j] = m * (m * m + 3 * (m * rest + c2)) + c3;
        slot[raw4][j] = m * (m * (m * m + (4 * m * rest + 6 * c2)) + 4 * c3) + c4;
        slot[cent4][j] -= 4 * rest * slot[cent3][j];
        slot[cent3][j] -= 3 * rest * slot[cent2][j];
      }
    }
  }

  template <class U>
  void assign(const Moments<U>& from) {
    weight = T(from.weight);
    squares = T(from.squares);
    const auto convert = [](U x) { return T(x); };
    for (int k = 0; k < slot_count; ++k) {
      if (has(k)) std::transform(from.slot[k], from.slot[k] + p, slot[k], convert);
    }
    if (products) std::transform(from.products, from.products + leading * p, products, convert);
  }

  // Adds moments of other observations of the same variables, as Chan, Golub and LeVeque (1979) merge variances and
  // Pébay (2008) what is above them.
  template <class U>
  void merge(const Moments<U>& b) {
    if (b.weight == 0) return;
    if (weight == 0) return assign(b);
    const T wa = weight, wb = b.weight, w = wa + wb, r = 1 / w;
    T *const ma = slot[mean], *const ca2 = slot[cent2], *const ca3 = slot[cent3], *const ca4 = slot[cent4];
    const U *const mb = b.slot[mean], *const cb2 = b.slot[cent2], *const cb3 = b.slot[cent3],
                   *const cb4 = b.slot[cent4];
    if (products) {
      const T f = wa * wb / w;
      upper_triangle(p, [&](std::int64_t j, std::int64_t k) {
        T& sum = products[j + k * leading];
        sum += b.products[j + k * leading];
        if (finds_means()) sum = f * (ma[j] * (ma[k] - mb[k]) + mb[j] * (mb[k] - ma[k])) + sum;
      });
    }
    const T g = ((wa * wa + wb * wb) - wa * wb) * (wa * wb) * r;
    for (std::int64_t j = 0; has(cent2) && j < p; ++j) {
      const T d = finds_means() ? mb[j] - ma[j] : 0, d2 = d * d, dr = d * r;
      if (has(cent4)) {
        ca4[j] = ((cb4[j] + ca4[j]) + (d * (r * 4)) * (wa * cb3[j] - wb * ca3[j])) +
                 (d2 * (r * r)) * (6 * ((wa * wa) * cb2[j] + (wb * wb) * ca2[j]) + g * d2);
      }
      if (has(cent3)) {
        ca3[j] = (cb3[j] + ca3[j]) + d * ((wa * cb2[j] - wb * ca2[j]) * (r * 3) + (dr * dr) * ((wa * wb) * (wa - wb)));
      }
      ca2[j] = d2 * ((wa * wb) * r) + (cb2[j] + ca2[j]);
    }
    for (int k = mean; k <= raw4; ++k) {
      for (std::int64_t j = 0; has(k) && j < p; ++j) slot[k][j] = (slot[k][j] * wa + b.slot[k][j] * wb) * r;
    }
    weight = w;
    squares += b.squares;
  }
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

  // Whether a tile of ones can be added without rounding.
  static bool counts_exactly(T sum) { return sum < T(1) / std::numeric_limits<T>::epsilon() && sum == std::trunc(sum); }

  // Adds the weights and their squares to the sums so far.
  void form(const T* w, int count, bool weighted, bool third, T& weight, T& squares) {
    Array before;
    if (!weighted && counts_exactly(weight) && counts_exactly(squares)) {  // then no sum waits for the one before it
      for (int i = 0; i < count; ++i) before[i] = weight + T(i);
      weight += T(count);
      squares += T(count);
    } else {
      for (int i = 0; i < count; ++i) {
        before[i] = weight;
        weight += w[i];
        squares += w[i] * w[i];
      }
    }
    for (int i = 0; i < count; ++i) {
      const T W = before[i];
      fresh[i] = 1 / (W + w[i]);
      kept[i] = fresh[i] * W;
      c2[i] = kept[i] * w[i];
    }
    if (weighted && fresh[0] > T(sizeof(T) == 8 ? 0x1p320 : 0x1p34)) return form_of_tiny(w, before, count);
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

 private:
  // The powers of tiny weights leave the range of T, though the factors don't. Where 1/N does, the mean stays.
  void form_of_tiny(const T* w, const Array& before, int count) {
    for (int i = 0; i < count; ++i) {
      const long double W = before[i], u = w[i], r = 1 / (W + u), a = W * r, b = u * r;
      const bool stays = r > std::numeric_limits<T>::max();
      fresh[i] = stays ? T(0) : T(r);
      kept[i] = stays ? T(1) : T(a);
      c2[i] = T(W * b);
      c3[i] = T(W * b * (a - b));
      c4[i] = T(W * b * (a * a - a * b + b * b));
      k3[i] = T(-3 * b);
      k4[i] = T(-4 * b);
      k6[i] = T(6 * b * b);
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
  void (*fold[2])(const Tile<T>& tile, T* const* slot);  // by Order; averages are sequential in both
  unsigned slots;
  bool averages;  // slots hold averages after every observation; else sums of powers
};

inline bool needs_matrix(const Results& needed) {
  return needed[SSParCov] || needed[SSParCor] || needed[SSParCrossProduct];
}

// The kernel of a method that gives all the results needed, at the least cost.
template <class T>
Kernel<T> choose_kernel(const Results& needed, std::uint64_t method, bool weighted);

// What gives the slots of a one-pass kernel in two readings: the means, and then the powers about them. Where the means
// would be less exact than running ones, the first reading sums distances from what stands in their slot, into that of
// the squares. Then the second one leaves out powers of x, whose averages Moments::derive_averages() finds.
template <class T>
struct TwoReadings {
  Kernel<T> means, powers, all_powers;
};
template <class T>
TwoReadings<T> in_two_readings(unsigned slots, bool weighted);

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

}  // namespace qor::vs::ss
