// Moments of observations, gathered in one reading. For each variable the sums take the observations one by one in
// their order, every step one rounded operation, so the results don't depend on how many variables are handled at a
// time.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#include "vs/ss/observations.hpp"

namespace qor::vs::ss {

// What is kept of each variable: weighted averages of x to x^4, and sums of w (x - mean)^2 to w (x - mean)^4.
enum Slot { mean, raw2, raw3, raw4, cent2, cent3, cent4, slot_count };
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

// Adds an observation of weight w to averages and central sums. With W the weight before it and N = W + w:
//   mean   = x w/N + mean W/N                         (raw2 to raw4 likewise)
//   cent2 += d^2 w W/N                                d = x - mean, with the mean before
//   cent3 += d^3 w W (W - w)/N^2 - 3 d cent2 w/N
//   cent4 += d^4 w W (W^2 - W w + w^2)/N^3 + 6 d^2 cent2 (w/N)^2 - 4 d cent3 w/N
template <class T, int level, bool products, bool weighted>
struct OnePass {
  using Element = T;
  static constexpr unsigned slots = level == 0   ? only(mean)
                                    : level == 1 ? only(mean, cent2)
                                    : level == 2 ? only(mean, raw2, cent2)
                                                 : only(mean, raw2, raw3, raw4, cent2, cent3, cent4);
  static constexpr unsigned given = 0;

  template <class V>
  QOR_INLINE static void fold(const Tile<T>& tile, int i, int r, V x, V* s) {
    const Factors<T>& f = *tile.factors;
    const V d = x - s[mean], fresh = f.fresh[i], kept = f.kept[i], c2 = f.c2[i];
    if constexpr (products) {
      const V scaled = c2 * d;
      vm::repeat<V::registers>([&](auto v) {
        const std::int64_t at = (std::int64_t(r + v) * tile.count + i) * lanes<T>;
        vm::store(tile.deviations + at, d.v[v]);
        vm::store(tile.scaled + at, scaled.v[v]);
      });
    }
    const V d2 = d * d;
    if constexpr (level == 3) {
      s[cent4] = ((s[cent4] + d2 * d2 * V(f.c4[i])) + d2 * s[cent2] * V(f.k6[i])) + d * s[cent3] * V(f.k4[i]);
      s[cent3] = (s[cent3] + d * d2 * V(f.c3[i])) + d * s[cent2] * V(f.k3[i]);
    }
    if constexpr (level >= 1) s[cent2] += d2 * c2;
    V q = weighted ? V(tile.weight[i]) * x : x;
    s[mean] = q * fresh + s[mean] * kept;
    if constexpr (level >= 2) {
      q *= x;
      s[raw2] = q * fresh + s[raw2] * kept;
    }
    if constexpr (level == 3) {
      q *= x;
      s[raw3] = q * fresh + s[raw3] * kept;
      q *= x;
      s[raw4] = q * fresh + s[raw4] * kept;
    }
  }
};

// Adds w x^k for k = low to high, and w (x - mean)^k for k = 2 to 1 + central about means that stay as they are.
template <class T, int low, int high, int central, bool weighted>
struct PowerSums {
  using Element = T;
  static constexpr unsigned slots = ((1u << high) - (1u << (low - 1))) | ((1u << central) - 1) << cent2;
  static constexpr unsigned given = central ? only(mean) : 0;

  template <class V>
  QOR_INLINE static void fold(const Tile<T>& tile, int i, int, V x, V* s) {
    if constexpr (central > 0) {
      const V d = x - s[mean];
      V q = (weighted ? V(tile.weight[i]) * d : d) * d;
      s[cent2] += q;
      if constexpr (central > 1) s[cent3] += q *= d;
      if constexpr (central > 2) s[cent4] += q *= d;
    }
    V q = weighted ? V(tile.weight[i]) * x : x;
    vm::repeat<high>([&](auto k) {
      if constexpr (k > 0) q *= x;
      if constexpr (k + 1 >= low) s[k] += q;
    });
  }
};

// Registers [r, r + width) of a tile, with their sums in registers meanwhile.
template <class Formula, int width, class T = typename Formula::Element>
void fold_registers(const Tile<T> tile, T* const* slot, int r) {
  using V = vm::Vec<T, width>;
  V s[slot_count];
  const auto each = [&](unsigned slots, auto f) {
    vm::repeat<slot_count>([&](auto k) {
      if (slots >> k & 1) vm::repeat<width>([&](auto v) { f(s[k].v[v], slot[k] + (r + v) * lanes<T>); });
    });
  };
  each(Formula::slots | Formula::given, [](auto& sum, const T* from) { sum = vm::load(from); });
  for (int i = 0; i < tile.count; ++i) {
    V x;
    vm::repeat<width>([&](auto v) { x.v[v] = vm::load(tile.x.at(i, r + v)); });
    Formula::fold(tile, i, r, x, s);
  }
  each(Formula::slots, [](auto& sum, T* to) { vm::store(to, sum); });
}

// How a method folds a tile into the arrays of its slots.
template <class T>
struct Kernel {
  void (*fold)(const Tile<T>& tile, T* const* slot);
  unsigned slots;
};
template <class Formula, class T = typename Formula::Element>
constexpr Kernel<T> fold_by = {[](const Tile<T>& tile, T* const* slot) {
                                 // The sums take half of the processor's registers; the formula needs the rest.
                                 constexpr int widest =
                                     std::clamp(8 / std::popcount(Formula::slots | Formula::given), 1, 6);
                                 // Groups of nearly the same width, so that none is left with a single chain of
                                 // additions.
                                 int groups = (tile.registers + widest - 1) / widest;
                                 for (int r = 0; groups > 0; --groups) {
                                   const int width = (tile.registers - r + groups - 1) / groups;
                                   vm::repeat<widest>([&](auto w) {
                                     if (width == w + 1) fold_registers<Formula, w + 1>(tile, slot, r);
                                   });
                                   r += width;
                                 }
                               },
                               Formula::slots};

// By moment level.
template <class T, bool products, bool weighted>
constexpr Kernel<T> one_pass[] = {
    fold_by<OnePass<T, 0, products, weighted>>, fold_by<OnePass<T, 1, products, weighted>>,
    fold_by<OnePass<T, 2, products, weighted>>, fold_by<OnePass<T, 3, products, weighted>>};
template <class T, bool weighted>
constexpr Kernel<T> fast[] = {fold_by<PowerSums<T, 1, 1, 0, weighted>>, fold_by<PowerSums<T, 1, 2, 0, weighted>>,
                              fold_by<PowerSums<T, 1, 3, 0, weighted>>, fold_by<PowerSums<T, 1, 4, 0, weighted>>};
template <class T, bool weighted>
constexpr Kernel<T> user_mean[] = {fold_by<PowerSums<T, 1, 0, 1, weighted>>, fold_by<PowerSums<T, 1, 0, 2, weighted>>,
                                   fold_by<PowerSums<T, 1, 0, 3, weighted>>, fold_by<PowerSums<T, 2, 4, 3, weighted>>};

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
