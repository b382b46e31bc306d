// What a Basic computation leaves in its task for the next batch: the sums of the weights and of their squares, its
// moments in the results, and the means about which they were gathered.
#pragma once
#include "platform/buffer.hpp"
#include "vs/ss/basic_results.hpp"
#include "vs/ss/folding.hpp"

namespace qor::vs::ss {

template <class T>
class Batches {
 public:
  Batches(SSTask& task, const Results& needed, unsigned slots)
      : task_(task), needed_(needed), slots_(slots), weights_(task.array<T>(SSParAccWeights)) {}

  bool are_wanted() const { return weights_; }
  bool have_begun() const { return weights_ && weights_[0] != 0; }

  // Memory for the means; false when there is none.
  bool reserve() { return !are_wanted() || earlier_means() || (room_ = Buffer<T>({p()})); }

  // Goes on from the last batch, in the moments of the first thread.
  void resume(const Folding<T>& folding) const {
    Moments<T>& all = folding.workers[0].moments;
    if (are_wanted()) all.weight = weights_[0], all.squares = weights_[1];
    if (!have_begun()) return;
    read_moments(task_, slots_, p(), all);
    if (T* products = folding.products()) {
      read_products(task_, needed_, p(), folding.leading, all.weight, all.squares, products);
    }
  }

  // The same about the caller's means, which may be others than the last batch had.
  void resume_about(const T* means, const Folding<T>& folding) const {
    resume(folding);
    const T* const earlier = have_begun() ? earlier_means() : nullptr;
    if (!earlier) return;
    Moments<T>& all = folding.workers[0].moments;
    T* const products = folding.products();
    if (is_single(all)) {
      for (std::int64_t j = 0; j < p(); ++j) {
        const T d = earlier[j] - means[j];
        all.slot[cent2][j] = all.weight * d * d;
      }
      if (products) std::fill_n(products, folding.leading * p(), T(0));
    }
    if (products) {
      add_square(products, folding.leading, p(), all.weight, earlier);
      add_square(products, folding.leading, p(), -all.weight, means);
    }
  }

  // The results that the next batch reads, asked for or not.
  void add_kept(Results& written) const {
    for (int k = 0; are_wanted() && k < slot_count; ++k) {
      if (slots_ >> k & 1) written[kept_in(task_, k)] = true;
    }
  }

  // After a single observation given means give way to the observation itself, as results don't tell how far it lies
  // from them: its variance is infinite.
  void leave(const Moments<T>& all, const Folding<T>& folding, bool given_means) {
    if (!are_wanted()) return;
    weights_[0] = all.weight;
    weights_[1] = all.squares;
    if (!given_means || !is_single(all)) return keep_means(all.slot[mean], 1);
    const Observations<T>& x = folding.data;
    const T* const w = folding.weights;
    const std::int64_t i = w ? std::find(w, w + x.n, all.weight) - w : 0;
    if (i < x.n) keep_means(x.x + i * x.by_observation, x.by_variable);
  }

 private:
  // Whether one observation has all the weight.
  static bool is_single(const Moments<T>& m) { return m.weight * m.weight == m.squares; }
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
  const unsigned slots_;
  T* const weights_;
  Buffer<T> room_;
};

}  // namespace qor::vs::ss
