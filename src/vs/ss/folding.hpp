// How the threads of a Basic computation fold their shares of the observations into moments.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "platform/parallel.hpp"
#include "vs/ss/moments.hpp"
#include "vs/ss/products.hpp"

namespace qor::vs::ss {

// A float sum keeps few right digits beyond this many observations; longer ones are merged from several.
template <class T>
inline constexpr std::int64_t longest_sum = sizeof(T) == 4 ? std::int64_t(1) << 20 : INT64_MAX;

template <class T>
struct Worker {
  Moments<T> moments;          // of the thread's share,
  Moments<T> part;             // and of a part of it, when that is longer than longest_sum
  T *x, *deviations, *scaled;  // room for a tile each
  Factors<T> factors;
};

template <class T>
struct Folding {
  Observations<T> data;
  const T* weights;  // null: all are 1
  Kernel<T> kernel;
  bool one_pass;         // else the method sums powers
  std::int64_t leading;  // of the matrices: p in whole registers
  int tile;              // observations that a kernel gets at a time
  // Sums of powers become averages after each block, when the products are summed too.
  std::int64_t block;
  Worker<T>* workers = nullptr;
  T* shared_products = nullptr;  // raw products, of which each thread sums some columns

  Folding(Observations<T> data, const T* weights, Kernel<T> kernel, bool one_pass, bool matrix)
      : data(data), weights(weights), kernel(kernel), one_pass(one_pass), leading(data.registers() * lanes<T>) {
    const std::int64_t row = data.p * std::int64_t(sizeof(T));
    // Observations read where they stand are read once for each group of variables, and should stay in the cache.
    tile = matrix || data.by_variable != 1 ? Factors<T>::most
                                           : int(std::clamp<std::int64_t>(16384 / row, 16, Factors<T>::most));
    // 256 KiB of observations, or half as many beside their weighted copy, but no fewer than 64.
    block = std::max<std::int64_t>(64, 262144 / (row * (weights ? 2 : 1)));
  }

  // Whether the matrix is wider than the blocks are long. Then the threads share one.
  bool shares_products(std::int64_t threads) const {
    return threads > 1 && !one_pass && !weights && std::min(block, data.n / threads) < data.p;
  }

  // The matrix that the products of all threads end up in; null if none is wanted.
  T* products() const { return shared_products ? shared_products : workers[0].moments.products; }

  // Uses the caller's means in every thread.
  void centre_on(const T* means, std::int64_t threads) const {
    T* const shared = workers[0].moments.slot[mean];
    std::copy_n(means, data.p, shared);
    for (std::int64_t t = 0; t < threads; ++t) workers[t].moments.slot[mean] = workers[t].part.slot[mean] = shared;
  }

  // Folds all observations into the moments of the first thread, and returns these.
  const Moments<T>& run(const ThreaderTable* threading, std::int64_t threads) const {
    Moments<T>& all = workers[0].moments;
    if (shared_products) add_square(shared_products, leading, data.p, all.weight, all.slot[mean]);
    parallel_threads(threading, threads, *this);
    for (std::int64_t t = 1; t < threads; ++t) merge(all, workers[t].moments, data.p, leading);
    if (shared_products) add_square(shared_products, leading, data.p, -all.weight, all.slot[mean]);
    all.products = products();
    return all;
  }

  // The work of one thread.
  void operator()(std::int64_t thread, std::int64_t threads) const {
    const std::int64_t share = data.n / threads, end = thread + 1 < threads ? (thread + 1) * share : data.n;
    Worker<T>& worker = workers[thread];
    Moments<T>& all = worker.moments;
    for (std::int64_t first = thread * share, stop; first < end; first = stop) {
      stop = end - first > longest_sum<T> ? first + longest_sum<T> : end;
      // The ratio is the number of observations, if their weights are equal.
      if (all.weight == 0 || double(all.weight) * all.weight / all.squares < double(longest_sum<T>)) {
        fold(worker, all, first, stop);
      } else {
        clear(worker.part);
        fold(worker, worker.part, first, stop);
        merge(all, worker.part, data.p, leading);
      }
    }
    if (shared_products) add_shared_products(worker, thread, threads);
  }

 private:
  void clear(Moments<T>& m) const {
    m.weight = m.squares = 0;
    for (int k = 0; k < slot_count; ++k) {
      if (kernel.slots >> k & 1) std::fill_n(m.slot[k], leading, T(0));
    }
    if (m.products) std::fill_n(m.products, leading * data.p, T(0));
  }

  void fold(Worker<T>& worker, Moments<T>& to, std::int64_t first, std::int64_t end) const {
    if (one_pass) return fold_tiles(worker, to, first, end);
    if (!to.products) return fold_block(worker, to, first, end);
    // sum of w (x - m) (x - m)' = sum of w x x' - W m m'
    add_square(to.products, leading, data.p, to.weight, to.slot[mean]);
    for (std::int64_t stop; first < end; first = stop) {
      stop = std::min(first + block, end);
      fold_block(worker, to, first, stop);
    }
    add_square(to.products, leading, data.p, -to.weight, to.slot[mean]);
  }

  void fold_block(Worker<T>& worker, Moments<T>& to, std::int64_t first, std::int64_t end) const {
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
    fold_tiles(worker, to, first, end);
    if (to.weight > 0) scale_averages(1 / to.weight);
  }

  void fold_tiles(Worker<T>& worker, Moments<T>& to, std::int64_t first, std::int64_t end) const {
    static constexpr auto ones = [] {
      std::array<T, Factors<T>::most> w;
      w.fill(1);
      return w;
    }();
    while (weights && first < end && weights[first] == 0) ++first;
    for (; first < end; first += tile) {
      Tile<T> part;
      part.count = int(std::min<std::int64_t>(tile, end - first));
      part.registers = data.registers();
      // Long rows of observations get into each other's way in the cache when many of them are multiplied.
      const bool long_rows = to.products && data.p > 64;
      part.x = (long_rows ? copy<T> : view<T>)(data, first, part.count, worker.x);
      part.weight = weights ? weights + first : ones.data();
      part.factors = &worker.factors;
      part.deviations = worker.deviations;
      part.scaled = worker.scaled;
      if (one_pass) {
        const bool all_powers = kernel.slots >> cent3 & 1;
        worker.factors.form(part.weight, part.count, weights, all_powers, to.weight, to.squares);
      } else if (weights) {
        for (int i = 0; i < part.count; ++i) {
          to.weight += part.weight[i];
          to.squares += part.weight[i] * part.weight[i];
        }
      }
      kernel.fold(part, to.slot);
      if (to.products) add_tile(part, to.products);
    }
  }

  void add_tile(const Tile<T>& part, T* products) const {
    const Registers<T> scaled = packed(part.scaled, part.count);
    if (one_pass) {
      const Registers<T> deviations = packed(part.deviations, part.count);
      add_products<Order::sequential>(products, leading, scaled, deviations, part.count, 0, data.p);
    } else if (weights) {
      for (int r = 0; r < part.registers; ++r) {
        for (int i = 0; i < part.count; ++i) {
          const auto weight = vm::Vec<T>(part.weight[i]).v[0];
          vm::store(part.scaled + (r * part.count + i) * lanes<T>, vm::load(part.x.at(i, r)) * weight);
        }
      }
      add_products<Order::by_tile>(products, leading, scaled, part.x, part.count, 0, data.p);
    } else {
      add_products<Order::by_tile>(products, leading, part.x, part.x, part.count, 0, data.p);
    }
  }

  // Raw products of all observations, for the thread's columns of the shared matrix.
  void add_shared_products(Worker<T>& worker, std::int64_t thread, std::int64_t threads) const {
    // Columns p sqrt(t / T) to p sqrt((t + 1) / T) of a triangle hold the same number of elements for each t.
    const auto column = [&](std::int64_t t) {
      return std::int64_t(double(data.p) * std::sqrt(double(t) / double(threads)));
    };
    for (std::int64_t i = 0; i < data.n; i += tile) {
      const int count = int(std::min<std::int64_t>(tile, data.n - i));
      const Registers<T> x = copy(data, i, count, worker.x);
      add_products<Order::by_tile>(shared_products, leading, x, x, count, column(thread), column(thread + 1));
    }
  }
};

}  // namespace qor::vs::ss
