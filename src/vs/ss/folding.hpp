// How one thread folds observations into moments, tile by tile.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "vs/ss/moments.hpp"
#include "vs/ss/products.hpp"

namespace qor::vs::ss {

// Room for a tile each, and the factors of its observations.
template <class T>
struct Scratch {
  T *x, *deviations, *scaled;
  Factors<T> factors;
};

template <class T>
class Folding {
 public:
  const Observations<T> data;
  const T* const weights;  // null: all are 1
  const Kernel<T> kernel;
  const bool matrix;  // whether products are wanted
  const int tile;     // observations that a kernel gets at a time; of those read in place it may get more
  // Sums of powers become averages after each block, when the products are summed too.
  const std::int64_t block;
  // About these the products are summed; null: about the means that the method finds.
  const T* centre = nullptr;
  Order order = Order::sequential;

  Folding(const Observations<T>& data, const T* weights, const Kernel<T>& kernel, bool matrix)
      : data(data),
        weights(weights),
        kernel(kernel),
        matrix(matrix),
        // Observations read where they stand are read once for each group of variables, and should stay in the cache.
        tile(matrix || data.by_variable != 1 ? Factors<T>::most : std::clamp(rows_in(16384), 16, Factors<T>::most)),
        // 256 KiB of observations, or half as many beside their weighted copy, but no fewer than 64.
        block(std::max(64, rows_in(weights ? 131072 : 262144))),
        longest_(matrix || kernel.averages ? tile : std::clamp(rows_in(16384), 16, 1024)),
        readable_(readable(data)) {}

  // Adds observations [first, end) to the moments.
  void operator()(Scratch<T>& scratch, Moments<T>& to, std::int64_t first, std::int64_t end) const {
    if (kernel.averages) return fold_tiles(scratch, to, first, end);
    if (!to.products) return fold_block(scratch, to, first, end);
    // sum of w (x - m) (x - m)' = sum of w x x' - W m m'
    const auto add_mean_products = [&](T factor) {
      if (!centre) add_square(to.products, to.leading, to.p, factor, [&](std::int64_t j) { return to.slot[mean][j]; });
    };
    add_mean_products(to.weight);
    for (std::int64_t stop; first < end; first = stop) {
      stop = std::min(first + block, end);
      fold_block(scratch, to, first, stop);
    }
    add_mean_products(-to.weight);
  }

  // Finds the moments of observations that the cache can hold in two readings, the means first. Running means would be
  // slower, and less exact; but they don't leave the range of T where sums do. Then it returns false.
  bool read_twice(Scratch<T>& scratch, Moments<T>& found, std::int64_t first, std::int64_t end) const {
    const auto [means, powers, all_powers] = in_two_readings<T>(kernel.slots, weights);
    Moments<T> step = found;  // the same arrays
    step.products = nullptr;
    const auto read = [&](const Kernel<T>& reading, std::int64_t from, std::int64_t to) {
      step.slots = reading.slots;
      step.clear();
      Folding folding(data, weights, reading, false);
      folding.order = order;
      folding(scratch, step, from, to);
    };
    const bool derives = powers.slots != all_powers.slots;
    if (means.slots == only(mean)) {
      read(means, first, end);
    } else {
      const auto move_means = [&](std::int64_t from, std::int64_t to) {
        read(means, from, to);
        for (std::int64_t j = 0; j < found.p; ++j) {
          const T before = found.slot[mean][j], distance = found.slot[cent2][j] / step.weight;
          const T after = found.slot[mean][j] = before + distance;
          if (derives) found.slot[raw2][j] = distance - (after - before);  // what rounding took
        }
      };
      // Sums of short distances are the most exact. So they begin at the mean of the part before; or, if a single
      // observation outweighs that, at the mean of a few with the heaviest: what weighs little may lie far away.
      const std::int64_t heaviest = weights ? std::max_element(weights + first, weights + end) - weights : first;
      if (found.weight <= (weights ? weights[heaviest] : 0)) {
        start_means(found, copy(data, heaviest, 1, scratch.x));
        move_means(heaviest, std::min(heaviest + 32, end));
      }
      start_means(found, packed(found.slot[mean], 1));
      move_means(first, end);
    }
    if (found.has(cent2)) read(powers, first, end);
    found.weight = step.weight;
    found.squares = step.squares;
    if (found.has_infinite_means()) return false;
    if (derives) found.derive_averages();
    if (derives && hides_average(found, first, end)) read(all_powers, first, end);
    if (!found.products) return true;
    Folding products(*this);
    products.centre = found.slot[mean];
    std::fill_n(found.products, found.leading * found.p, T(0));
    products.add_columns(scratch, found.products, found.leading, first, end, 0, found.p);
    return true;
  }

  // Adds the products of observations about the centre, for columns [from, to) of the matrix.
  void add_columns(Scratch<T>& scratch, T* products, std::int64_t leading, std::int64_t first, std::int64_t end,
                   std::int64_t from, std::int64_t to) const {
    for (; first < end; first += tile) {
      const Tile<T> part = read_tile(scratch, first, end, true);
      add_products_about_centre(part, products, leading, from, to);
    }
  }

 private:
  // How many observations fill so many bytes.
  int rows_in(int bytes) const {
    const std::int64_t row = data.p * std::int64_t(sizeof(T));
    return row <= bytes ? bytes / int(row) : 0;
  }

  // All but the last few observations can be read where they stand: the registers of these reach beyond the data.
  static std::int64_t readable(const Observations<T>& x) {
    if (x.by_variable != 1 && x.p != 1) return 0;
    return std::max<std::int64_t>(x.n - (x.registers() * lanes<T> - 1) / x.p, 0);
  }

  void fold_block(Scratch<T>& scratch, Moments<T>& to, std::int64_t first, std::int64_t end) const {
    const auto scale_averages = [&](T factor) {
      for (int k = mean; k <= raw4; ++k) {
        for (std::int64_t j = 0; kernel.slots >> k & 1 && j < data.p; ++j) to.slot[k][j] *= factor;
      }
    };
    if (to.weight > 0) scale_averages(to.weight);
    if (!weights) {
      to.weight += T(end - first);
      to.squares += T(end - first);
    }
    fold_tiles(scratch, to, first, end);
    if (to.weight > 0) scale_averages(1 / to.weight);
  }

  // Whether infinite terms of both signs hide a derived average: it is a NaN though no observation is.
  bool hides_average(const Moments<T>& found, std::int64_t first, std::int64_t end) const {
    const T* const highest = found.slot[found.has(raw4) ? raw4 : raw2];
    for (std::int64_t j = 0; j < data.p; ++j) {
      if (!std::isnan(highest[j])) continue;
      std::int64_t i = first;
      while (i < end && !std::isnan(data(i, j))) ++i;
      if (i == end) return true;
    }
    return false;
  }

  // Lets means begin at the first row of x, but at 0 where that isn't finite: an infinity has no distance from another.
  // Powers of an observation's distance from 0 may leave the range.
  void start_means(Moments<T>& to, const Registers<T>& x) const {
    for (int r = 0; r < data.registers(); ++r) {
      const vm::Vec<T> row(vm::load(x.at(0, r))), zero = row - row;
      vm::store(to.slot[mean] + r * lanes<T>, vm::zero_where(vm::unordered(zero, zero), row).v[0]);
    }
  }

  void fold_tiles(Scratch<T>& scratch, Moments<T>& to, std::int64_t first, std::int64_t end) const {
    while (weights && first < end && weights[first] == 0) ++first;
    for (int count; first < end; first += count) {
      // Long rows of observations get into each other's way in the cache when many of them are multiplied.
      const Tile<T> part = read_tile(scratch, first, end, to.products && data.p > 64);
      count = part.count;
      if (kernel.averages) {
        if (to.weight == 0 && to.has(cent2)) start_means(to, part.x);
        const bool all_powers = kernel.slots >> cent3 & 1;
        scratch.factors.form(part.weight, part.count, weights, all_powers, to.weight, to.squares);
      } else if (weights) {
        add_weights(part.weight, part.count, to);
      }
      kernel.fold[int(order)](part, to.slot);
      if (!to.products) continue;
      if (kernel.averages) {
        add_products<Order::sequential>(to.products, to.leading, packed(part.scaled, part.count),
                                        packed(part.deviations, part.count), part.count, 0, data.p);
      } else {
        add_products_about_centre(part, to.products, to.leading, 0, data.p);
      }
    }
  }

  // Adds weights and their squares to their sums: those that add by the tile in double, four at a time. That is
  // quicker, and many equal weights lose digits in a single sum.
  void add_weights(const T* w, int count, Moments<T>& to) const {
    const auto add = [&](int i, auto weight, auto squares) {
      for (; i < count; ++i) {
        weight += w[i];
        squares += w[i] * w[i];
      }
      to.weight = T(weight);
      to.squares = T(squares);
    };
    if (order != Order::by_tile) return add(0, to.weight, to.squares);
    vm::Vec<double, 2> sums(0.), squares(0.);
    const int fours = count / 4 * 4;
    for (int i = 0; i < fours; i += 4) {
      vm::Vec<T, 4 / lanes<T>> four;
      vm::repeat<4 / lanes<T>>([&](auto v) { four.v[v] = vm::load(w + i + v * lanes<T>); });
      sums += vm::as_doubles(four);
      squares += vm::as_doubles(four * four);
    }
    const auto total = [](auto a) { return a.v[0][0] + a.v[0][1] + (a.v[1][0] + a.v[1][1]); };
    add(fours, to.weight + total(sums), to.squares + total(squares));
  }

  Tile<T> read_tile(Scratch<T>& scratch, std::int64_t first, std::int64_t end, bool copied) const {
    static constexpr auto ones = [] {
      std::array<T, Factors<T>::most> w;
      w.fill(1);
      return w;
    }();
    const std::int64_t left = end - first, ahead = readable_ - first;
    // Sums of products go by whole tiles.
    const bool in_place = !copied && ahead >= (matrix ? std::min<std::int64_t>(tile, left) : 1);
    const int count =
        int(in_place ? std::min({std::int64_t(longest_), left, ahead}) : std::min<std::int64_t>(tile, left));
    const Registers<T> x =
        in_place ? Registers<T>{data.x + first * data.p, data.p, lanes<T>} : copy(data, first, count, scratch.x);
    // Groups of variables read long rows with gaps, which the processor doesn't foresee: it gets the next tile told.
    if (in_place && data.registers() > 8) {
      constexpr std::int64_t line = 64 / sizeof(T);
      const T* next = x.first + count * data.p;
      const std::int64_t length = std::min<std::int64_t>(count, left - count) * data.p;
      for (std::int64_t k = 0; k < length; k += line) __builtin_prefetch(next + k);
    }
    return {x,
            count,
            data.registers(),
            weights ? weights + first : ones.data(),
            &scratch.factors,
            scratch.deviations,
            scratch.scaled};
  }

  void add_products_about_centre(const Tile<T>& part, T* products, std::int64_t leading, std::int64_t from,
                                 std::int64_t to) const {
    if (!centre && !weights) {
      return add_products<Order::by_tile>(products, leading, part.x, part.x, part.count, from, to);
    }
    for (int r = 0; r < part.registers; ++r) {
      const auto c = centre ? vm::load(centre + r * lanes<T>) : decltype(vm::load(centre)){};
      const std::int64_t first = std::int64_t(r) * part.count * lanes<T>;
      T *const deviations = part.deviations + first, *const scaled = weights ? part.scaled + first : nullptr;
      const T* x = part.x.at(0, r);
      for (int i = 0; i < part.count; ++i, x += part.x.by_observation) {
        const auto d = vm::load(x) - c;
        vm::store(deviations + i * lanes<T>, d);
        if (scaled) vm::store(scaled + i * lanes<T>, d * vm::Vec<T>(part.weight[i]).v[0]);
      }
    }
    const Registers<T> d = packed(part.deviations, part.count);
    add_products<Order::by_tile>(products, leading, weights ? packed(part.scaled, part.count) : d, d, part.count, from,
                                 to);
  }

  const int longest_;            // tile in place
  const std::int64_t readable_;  // observations in place, from the first one on
};

}  // namespace qor::vs::ss
