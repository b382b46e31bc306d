// What a Basic computation leaves in its task for the next batch: the sums of the weights and of their squares, its
// moments in the results, and the means about which they were gathered.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>

#include "platform/buffer.hpp"
#include "vs/ss/basic_results.hpp"
#include "vs/ss/products.hpp"

namespace qor::vs::ss {

template <class T>
class Batches {
 public:
  Batches(SSTask& task, const Results& needed)
      : task_(task), needed_(needed), weights_(task.array<T>(SSParAccWeights)) {}

  bool have_begun() const { return weights_ && weights_[0] != 0; }

  // Memory for the means; false when there is none.
  bool reserve() { return !weights_ || earlier_means() || (room_ = Buffer<T>({p()})); }

  // Goes on from the last batch. Given means may be others than that one had.
  void resume(Moments<T>& all) const {
    if (!have_begun()) return;
    all.weight = weights_[0] * (1 / all.unit);
    all.squares = std::isnormal(weights_[1]) ? weights_[1] * (1 / all.unit) * (1 / all.unit)
                                             : T(task_.batch_squares) * (all.weight * all.weight);
    read_moments(task_, all);
    if (all.products) read_products(task_, needed_, all);
    const T* const earlier = all.finds_means() ? nullptr : earlier_means();
    if (earlier) move_from(earlier, all);
  }

  // The results that the next batch reads, asked for or not.
  void add_kept(Results& written, unsigned slots) const {
    for (int k = 0; weights_ && k < slot_count; ++k) {
      if (slots >> k & 1) written[kept_in(task_, k)] = true;
    }
  }

  // After a single observation given means give way to the observation itself, as results don't tell how far it lies
  // from them: its variance is infinite.
  void leave(const Moments<T>& all, const Observations<T>& x, const T* w) {
    if (!weights_) return;
    weights_[0] = all.weight * all.unit;
    weights_[1] = all.squares * all.unit * all.unit;
    task_.batch_squares = all.squares / (all.weight * all.weight);
    if (all.finds_means() || !is_single(all)) return keep_means(all.slot[mean], 1);
    const std::int64_t i = w ? std::find(w, w + x.n, all.weight) - w : 0;
    if (i < x.n) keep_means(&x(i, 0), x.by_variable);
  }

 private:
  // Whether one observation has all the weight.
  static bool is_single(const Moments<T>& m) { return m.weight * m.weight == m.squares; }

  // Moves central sums from the means of their observations to the given ones.
  static void move_from(const T* means, Moments<T>& m) {
    if (is_single(m)) m.clear(only(cent2, cent3, cent4));
    const auto distance = [&](std::int64_t j) { return means[j] - m.slot[mean][j]; };
    for (std::int64_t j = 0; j < m.p; ++j) {
      const T d = distance(j), square = m.weight * d * d, c2 = m.slot[cent2][j];
      if (m.has(cent4)) m.slot[cent4][j] += d * (4 * m.slot[cent3][j] + d * (6 * c2 + square));
      if (m.has(cent3)) m.slot[cent3][j] += d * (3 * c2 + square);
      m.slot[cent2][j] += square;
    }
    if (m.products) add_square(m.products, m.leading, m.p, m.weight, distance);
  }

  std::int64_t p() const { return task_.integer(SSParDimension); }
  std::int64_t bytes() const { return p() * std::int64_t(sizeof(T)); }
  const T* earlier_means() const {
    return task_.batch_means_bytes == bytes() ? static_cast<const T*>(task_.batch_means) : nullptr;
  }
  void keep_means(const T* means, std::int64_t step) {
    if (room_) {
      if (task_.batch_means) deallocate(task_.batch_means);
      task_.batch_means = room_.release();
      task_.batch_means_bytes = bytes();
    }
    for (std::int64_t j = 0; j < p(); ++j) static_cast<T*>(task_.batch_means)[j] = means[j * step];
  }

  SSTask& task_;
  const Results& needed_;
  T* const weights_;
  Buffer<T> room_;
};

}  // namespace qor::vs::ss
