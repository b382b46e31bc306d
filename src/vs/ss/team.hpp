// The threads of a Basic computation. Each folds its share of the observations into moments of its own (worker.hpp);
// these are merged in the order of the threads. Where a matrix for each would outweigh the observations, they share
// one: when the means are known, each thread sums some of its columns over all observations.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "platform/buffer.hpp"
#include "platform/parallel.hpp"
#include "vs/ss/worker.hpp"

namespace qor::vs::ss {

template <class T>
class Team {
 public:
  Team(const Folding<T>& folding, const ThreaderTable* threading) : folding_(folding), threading_(threading) {
    const std::int64_t p = folding.data.p, n = folding.data.n;
    work_ = static_cast<__int128>(p) * n * (folding.matrix ? p : 1);
    threads_ =
        std::max<std::int64_t>(1, std::int64_t(std::min<__int128>({work_ >> 13, thread_limit(threading), n >> 4})));
  }

  // All memory of the computation: for all threads, or for one if there is too little. False if there isn't even that.
  bool reserve(bool resumed) {
    // No machine has room for a greater matrix.
    if (folding_.matrix && folding_.data.p > 1 << 24) return false;
    while (!reserve_for_threads(resumed)) {
      if (threads_ == 1) return false;
      threads_ = 1;
    }
    moments().clear();
    return true;
  }

  // What the first thread goes on from, and where everything ends up.
  Moments<T>& moments() const { return workers_[0].moments; }

  void run() {
    Moments<T>& all = moments();
    if (!all.finds_means()) {
      folding_.centre = all.slot[mean];
      for (std::int64_t t = 1; t < threads_; ++t) workers_[t].moments.slot[mean] = all.slot[mean];
    }
    if (!shares_matrix_) return fold_shares(double(work_));

    T* const products = std::exchange(all.products, nullptr);
    const T earlier_weight = all.weight;
    std::copy_n(all.slot[mean], all.p, earlier_means_);
    fold_shares(double(work_) / double(all.p));
    // Now the means are known, and no digits are lost to them. The products of earlier batches move there.
    if (earlier_weight != 0) {
      add_square(products, all.leading, all.p, earlier_weight,
                 [&](std::int64_t j) { return earlier_means_[j] - all.slot[mean][j]; });
    }
    folding_.centre = all.slot[mean];
    parallel_threads(threading_, threads_, double(work_),
                     [&](std::int64_t thread, std::int64_t) { add_columns(thread, products); });
    all.products = products;
  }

  // Room for p numbers, when all is done.
  T* scratch() const { return workers_[0].scratch.x; }

 private:
  // Cuts memory into arrays that begin at lines of the cache. Without memory it only counts the bytes.
  struct Cutter {
    std::uintptr_t memory;
    std::int64_t bytes = 0;

    template <class U>
    void cut(U*& array, std::int64_t count) {
      array = memory ? reinterpret_cast<U*>(memory + std::uintptr_t(bytes)) : nullptr;
      bytes += (count * std::int64_t(sizeof(U)) + 127) / 128 * 128;
    }
    template <class U>
    void cut(Moments<U>& m, const Folding<T>& folding, bool matrix) {
      m.slots = folding.kernel.slots;
      m.p = folding.data.p;
      m.leading = folding.data.registers() * lanes<T>;
      for (int k = 0; k < slot_count; ++k) {
        if (k == mean || m.slots >> k & 1) cut(m.slot[k], m.leading);
      }
      if (matrix) cut(m.products, m.leading * m.p);
    }
  };

  bool reserve_for_threads(bool resumed) {
    share_ = threads_ == 1 ? folding_.data.n : folding_.data.n / threads_;
    const bool whole = folding_.kernel.averages || folding_.weights;
    shares_matrix_ =
        folding_.matrix && threads_ > 1 && (whole ? share_ : std::min(folding_.block, share_)) < folding_.data.p;
    const bool merges = Worker<T>::merges(folding_, folding_.data.n, resumed);

    if (threads_ > 1 && !(several_ = Buffer<Worker<T>>({threads_}))) return false;
    workers_ = threads_ > 1 ? several_.get() : &alone_;
    const auto cut_all = [&](std::uintptr_t memory) {
      Cutter cutter{memory};
      for (std::int64_t t = 0; t < threads_; ++t) {
        Worker<T>& worker = *new (&workers_[t]) Worker<T>;
        cutter.cut(worker.moments, folding_, folding_.matrix && !(shares_matrix_ && t > 0));
        if (merges) cutter.cut(worker.merged, folding_, folding_.matrix && !shares_matrix_);
        const std::int64_t tile = folding_.tile * worker.moments.leading;
        for (T** room : {&worker.scratch.x, &worker.scratch.deviations, &worker.scratch.scaled}) {
          if (folding_.matrix || room == &worker.scratch.x) cutter.cut(*room, tile);
        }
      }
      if (shares_matrix_) cutter.cut(earlier_means_, moments().leading);
      return cutter.bytes;
    };
    memory_ = Buffer<char>({cut_all(0)});
    if (memory_) cut_all(reinterpret_cast<std::uintptr_t>(memory_.get()));
    return bool(memory_);
  }

  // Leaves the moments of all observations with the first thread.
  void fold_shares(double steps) {
    parallel_threads(threading_, threads_, steps, [&](std::int64_t thread, std::int64_t) {
      if (thread > 0) workers_[thread].moments.clear();
      const std::int64_t first = thread * share_;
      workers_[thread].fold(folding_, first, thread + 1 < threads_ ? first + share_ : folding_.data.n);
    });
    for (std::int64_t t = 1; t < threads_; ++t) moments().merge(workers_[t].moments);
  }

  // Adds all observations to the columns of a thread.
  void add_columns(std::int64_t thread, T* products) const {
    // Columns p sqrt(t / T) to p sqrt((t + 1) / T) of a triangle hold the same number of elements for each t.
    const auto column = [&](std::int64_t t) {
      return std::int64_t(double(folding_.data.p) * std::sqrt(double(t) / double(threads_)));
    };
    folding_.add_columns(workers_[thread].scratch, products, moments().leading, 0, folding_.data.n, column(thread),
                         column(thread + 1));
  }

  Folding<T> folding_;
  const ThreaderTable* const threading_;
  __int128 work_;  // steps, about
  std::int64_t threads_;
  std::int64_t share_ = 0;  // observations of a thread; the last one also takes what is left
  bool shares_matrix_ = false;
  Worker<T>* workers_ = nullptr;
  Worker<T> alone_;  // one thread needs no memory for its worker
  Buffer<Worker<T>> several_;
  Buffer<char> memory_;
  T* earlier_means_ = nullptr;
};

}  // namespace qor::vs::ss
