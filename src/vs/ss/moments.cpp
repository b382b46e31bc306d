// The formulas by which the methods fold observations into moments. Each is compiled for every number of registers that
// it can fill.
#include "vs/ss/moments.hpp"

#include <bit>

namespace qor::vs::ss {
namespace {

// Adds an observation of weight w to averages and central sums: West's (1979) update of a variance, and Pébay's (2008)
// of what is above it. With W the weight before it and N = W + w:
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
  static constexpr bool averages = true;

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

// Adds w x to w x^highest.
template <class T, int highest, bool weighted>
struct RawPowers {
  using Element = T;
  static constexpr unsigned slots = (1u << highest) - 1, given = 0;
  static constexpr bool averages = false;

  template <class V>
  QOR_INLINE static void fold(const Tile<T>& tile, int i, int, V x, V* s) {
    V q = weighted ? V(tile.weight[i]) * x : x;
    s[mean] += q;
    if constexpr (highest > 1) s[raw2] += q *= x;
    if constexpr (highest > 2) s[raw3] += q *= x;
    if constexpr (highest > 3) s[raw4] += q *= x;
  }
};

// Adds w (x - mean) about means that stay as they are. The sums stand where those of the squares will.
template <class T, bool weighted>
struct Distances {
  using Element = T;
  static constexpr unsigned slots = only(cent2), given = only(mean);
  static constexpr bool averages = false;

  template <class V>
  QOR_INLINE static void fold(const Tile<T>& tile, int i, int, V x, V* s) {
    const V d = x - s[mean];
    s[cent2] += weighted ? V(tile.weight[i]) * d : d;
  }
};

// Adds w (x - mean)^2 to w (x - mean)^highest about means that stay as they are, and if `raw` also w x^2 to w
// x^highest.
template <class T, int highest, bool raw, bool weighted>
struct CentralPowers {
  using Element = T;
  static constexpr unsigned powers = (1u << (highest - 1)) - 1;
  static constexpr unsigned slots = powers << cent2 | (raw ? powers << raw2 : 0);
  static constexpr unsigned given = only(mean);
  static constexpr bool averages = false;

  template <class V>
  QOR_INLINE static void fold(const Tile<T>& tile, int i, int, V x, V* s) {
    const V d = x - s[mean];
    V q = (weighted ? V(tile.weight[i]) * d : d) * d;
    s[cent2] += q;
    if constexpr (highest > 2) s[cent3] += q *= d;
    if constexpr (highest > 3) s[cent4] += q *= d;
    if constexpr (raw) {
      q = weighted ? V(tile.weight[i]) * x : x;
      s[raw2] += q *= x;
      if constexpr (highest > 2) s[raw3] += q *= x;
      if constexpr (highest > 3) s[raw4] += q *= x;
    }
  }
};

template <unsigned slots>
using Slots = std::integral_constant<unsigned, slots>;

// Registers [r, r + width) of a tile, with their sums in registers meanwhile.
template <class Formula, Order order, int width, class T = typename Formula::Element>
void fold_registers(const Tile<T> tile, T* const* slot, int r) {
  using V = vm::Vec<T, width>;
  V s[slot_count];
  const auto each = [&](auto slots, auto f) {
    vm::repeat<slot_count>([&](auto k) {
      if constexpr (slots >> k & 1) vm::repeat<width>([&](auto v) { f(s[k].v[v], slot[k] + (r + v) * lanes<T>); });
    });
  };
  each(Slots<Formula::given>{}, [](auto& given, const T* from) { given = vm::load(from); });
  // Each sum takes time at either end, so where there are many, more observations go into each.
  const int most = order == Order::sequential ? tile.count : 64 * std::popcount(Formula::slots);
  int i = 0;
  do {
    each(Slots<Formula::slots>{}, [](auto& sum, const T* from) {
      sum = order == Order::sequential ? vm::load(from) : decltype(vm::load(from)){};
    });
    for (const int end = std::min(i + most, tile.count); i < end; ++i) {
      V x;
      vm::repeat<width>([&](auto v) { x.v[v] = vm::load(tile.x.at(i, r + v)); });
      Formula::fold(tile, i, r, x, s);
    }
    each(Slots<Formula::slots>{},
         [](auto sum, T* to) { vm::store(to, order == Order::sequential ? sum : vm::load(to) + sum); });
  } while (order == Order::by_tile && i < tile.count);
}

template <class Formula, Order order, class T = typename Formula::Element>
void fold_tile(const Tile<T>& tile, T* const* slot) {
  // The sums take half of the processor's registers; the formula needs the rest, but less if means are given.
  constexpr int widest = std::clamp((Formula::given ? 10 : 8) / std::popcount(Formula::slots | Formula::given), 1, 6);
  // Groups of nearly the same width, so that none is left with a single chain of additions.
  int groups = (tile.registers + widest - 1) / widest;
  for (int r = 0; groups > 0; --groups) {
    const int width = (tile.registers - r + groups - 1) / groups;
    vm::repeat<widest>([&](auto w) {
      if (width == w + 1) fold_registers<Formula, order, w + 1>(tile, slot, r);
    });
    r += width;
  }
}

template <class Formula, class T = typename Formula::Element>
constexpr Kernel<T> fold_by = {
    {fold_tile<Formula, Order::sequential>, fold_tile<Formula, Formula::averages ? Order::sequential : Order::by_tile>},
    Formula::slots,
    Formula::averages};

// By moment level.
template <class T, bool products, bool weighted>
constexpr Kernel<T> one_pass[] = {
    fold_by<OnePass<T, 0, products, weighted>>, fold_by<OnePass<T, 1, products, weighted>>,
    fold_by<OnePass<T, 2, products, weighted>>, fold_by<OnePass<T, 3, products, weighted>>};
template <class T, bool weighted>
constexpr Kernel<T> fast[] = {fold_by<RawPowers<T, 1, weighted>>, fold_by<RawPowers<T, 2, weighted>>,
                              fold_by<RawPowers<T, 3, weighted>>, fold_by<RawPowers<T, 4, weighted>>};
template <class T, bool raw, bool weighted>
constexpr Kernel<T> given_means[] = {fold_by<CentralPowers<T, 2, raw, weighted>>,
                                     fold_by<CentralPowers<T, 3, raw, weighted>>,
                                     fold_by<CentralPowers<T, 4, raw, weighted>>};

// The lowest level of the method that gives all powers needed.
template <class T, bool weighted>
Kernel<T> choose(const Results& needed, std::uint64_t method) {
  const auto need = [&](auto... slots) { return ((needed[moment_of[slots]] || needed[sum_of[slots]]) || ...); };
  if (method & SSMethodFast) return fast<T, weighted>[need(raw4) ? 3 : need(raw3) ? 2 : need(raw2) ? 1 : 0];
  if (method & SSMethodUserMean) {
    const int level = need(raw4, cent4) ? 2 : need(raw3, cent3) ? 1 : 0;
    return need(raw2, raw3, raw4) ? given_means<T, true, weighted>[level] : given_means<T, false, weighted>[level];
  }
  const int level = need(raw3, raw4, cent3, cent4) ? 3 : need(raw2) ? 2 : need(cent2) ? 1 : 0;
  return needs_matrix(needed) ? one_pass<T, true, weighted>[level] : one_pass<T, false, weighted>[level];
}

template <class T, bool weighted>
TwoReadings<T> split(unsigned slots) {
  const int level = slots >> cent4 & 1 ? 2 : 0;
  const Kernel<T>& central = given_means<T, false, weighted>[level];
  const Kernel<T>& all = slots >> raw2 & 1 ? given_means<T, true, weighted>[level] : central;
  if constexpr (sizeof(T) == 8) {
    if (slots >> cent2 & 1) return {fold_by<Distances<T, weighted>>, central, all};
  }
  return {fast<T, weighted>[0], all, all};
}

}  // namespace

template <class T>
TwoReadings<T> in_two_readings(unsigned slots, bool weighted) {
  return weighted ? split<T, true>(slots) : split<T, false>(slots);
}
template TwoReadings<double> in_two_readings(unsigned, bool);
template TwoReadings<float> in_two_readings(unsigned, bool);

template <class T>
Kernel<T> choose_kernel(const Results& needed, std::uint64_t method, bool weighted) {
  return weighted ? choose<T, true>(needed, method) : choose<T, false>(needed, method);
}
template Kernel<double> choose_kernel(const Results&, std::uint64_t, bool);
template Kernel<float> choose_kernel(const Results&, std::uint64_t, bool);

}  // namespace qor::vs::ss
