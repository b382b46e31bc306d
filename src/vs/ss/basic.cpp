// The Basic computation: moments, sums and matrices of products, by a choice of methods, in one batch or many.
//
// Every thread folds its share of the observations into moments of its own; these are merged in the order of the
// threads. A later batch first turns the results of the earlier ones back into moments.
#include <algorithm>
#include <new>
#include <utility>

#include "platform/buffer.hpp"
#include "platform/parallel.hpp"
#include "vs/ss/basic_results.hpp"
#include "vs/ss/batches.hpp"
#include "vs/ss/estimates.hpp"
#include "vs/ss/folding.hpp"

namespace qor::vs::ss {
namespace {

constexpr std::uint64_t computing_methods = SSMethodFast | SSMethodOnePass | SSMethodUserMean;
constexpr std::uint64_t converting_methods = SSMethodConversion | 0x400;

bool needs_matrix(const Results& needed) { return needed[SSParCov] || needed[SSParCor] || needed[SSParCrossProduct]; }

// The lowest level of the method that gives all powers needed.
template <class T, bool weighted>
Kernel<T> choose_kernel(const Results& needed, std::uint64_t method) {
  const auto need = [&](auto... slots) { return ((needed[moment_of[slots]] || needed[sum_of[slots]]) || ...); };
  if (method & SSMethodFast) return fast<T, weighted>[need(raw4) ? 3 : need(raw3) ? 2 : need(raw2) ? 1 : 0];
  if (method & SSMethodUserMean) {
    return user_mean<T, weighted>[need(raw2, raw3, raw4) ? 3 : need(cent4) ? 2 : need(cent3) ? 1 : 0];
  }
  const int level = need(raw3, raw4, cent3, cent4) ? 3 : need(raw2) ? 2 : need(cent2) ? 1 : 0;
  return needs_matrix(needed) ? one_pass<T, true, weighted>[level] : one_pass<T, false, weighted>[level];
}

// How many threads pay, of those that the caller allows.
std::int64_t count_threads(std::int64_t p, std::int64_t n, bool matrix, const ThreaderTable* threader) {
  const auto work = static_cast<__int128>(p) * n * (matrix ? p : 1) >> 13;
  return std::max<std::int64_t>(1, std::int64_t(std::min<__int128>({work, thread_limit(threader), n >> 4})));
}

// The memory of a computation, all of it reserved before anything is written.
template <class T>
struct Memory {
  Buffer<Worker<T>> workers;
  Buffer<T> arrays, shared_products;

  // False when there is not enough.
  bool reserve(Folding<T>& folding, std::int64_t threads, bool matrix, bool resumed) {
    const std::int64_t p = folding.data.p, leading = folding.leading;
    if (matrix && p > INT32_MAX) return false;
    const bool shares_matrix = matrix && folding.shares_products(threads);
    const std::int64_t products = matrix && !shares_matrix ? leading * p : 0;
    const std::int64_t moments = slot_count * leading + products;
    const std::int64_t tile = folding.tile * leading, copies = matrix ? tile : 0;
    const bool parts = resumed || folding.data.n > longest_sum<T>;

    workers = Buffer<Worker<T>>({threads});
    // Whole lines of the cache for each thread.
    constexpr std::int64_t line = 128 / sizeof(T);
    const std::int64_t share = ((1 + parts) * moments + tile + 2 * copies + line - 1) / line * line;
    arrays = Buffer<T>({threads, share});
    if (shares_matrix) shared_products = Buffer<T>({leading, p});
    if (!workers || !arrays || (shares_matrix && !shared_products)) return false;
    arrays.clear();
    if (shares_matrix) shared_products.clear();

    for (std::int64_t t = 0; t < threads; ++t) {
      T* next = arrays.get() + t * share;
      const auto take = [&](std::int64_t count) { return count ? std::exchange(next, next + count) : nullptr; };
      Worker<T>& worker = *new (&workers[t]) Worker<T>;
      for (Moments<T>* m : {&worker.moments, &worker.part}) {
        if (m == &worker.part && !parts) break;
        for (T*& slot : m->slot) slot = take(leading);
        m->products = take(products);
      }
      worker.x = take(tile);
      worker.deviations = take(copies);
      worker.scaled = take(copies);
    }
    folding.workers = workers.get();
    folding.shared_products = shared_products.get();
    return true;
  }
};

// The means about which a batch has gathered its sums: the next one may be given others. After a single observation it
// is the observation itself, as results don't tell how far that lies from given means: its variance is infinite.
template <class T>
class KeptMeans {
 public:
  KeptMeans(SSTask& task, std::int64_t p) : task_(task), p_(p), bytes_(p * std::int64_t(sizeof(T))) {}

  const T* earlier() const {
    return task_.methodBufferBytes == bytes_ ? static_cast<const T*>(task_.methodBuffer) : nullptr;
  }
  bool reserve() { return earlier() || (room_ = Buffer<T>({p_})); }
  // Mean j is means[j * step].
  void keep(const T* means, std::int64_t step) {
    if (room_) {
      if (task_.methodBuffer) deallocate(task_.methodBuffer);
      task_.methodBuffer = room_.release();
      task_.methodBufferBytes = bytes_;
    }
    for (std::int64_t j = 0; j < p_; ++j) static_cast<T*>(task_.methodBuffer)[j] = means[j * step];
  }

 private:
  SSTask& task_;
  const std::int64_t p_, bytes_;
  Buffer<T> room_;
};

// Whether one observation has all the weight.
template <class T>
bool is_single(const Moments<T>& m) {
  return m.weight * m.weight == m.squares;
}

template <class T>
std::int32_t compute(SSTask& task, const Results& needed, std::uint64_t method, const ThreaderTable* threader) {
  const std::int64_t p = task.integer(SSParDimension), n = task.integer(SSParObsCount);
  std::int64_t elements;
  if (__builtin_mul_overflow(p, n, &elements)) return SSErrorMemory;
  const bool rows = p == 1 || task.integer(SSParObsStorage) & SSRows, matrix = needs_matrix(needed);
  T* const accumulated = task.array<T>(SSParAccWeights);
  const bool resumed = accumulated && accumulated[0] != 0;

  const T* const weights = task.array<const T>(SSParWeights);
  const Kernel<T> kernel = weights ? choose_kernel<T, true>(needed, method) : choose_kernel<T, false>(needed, method);
  Folding<T> folding({task.array<const T>(SSParObservations), p, n, rows}, weights, kernel, method & SSMethodOnePass,
                     matrix);
  std::int64_t threads = count_threads(p, n, matrix, threader);
  Memory<T> memory;
  while (!memory.reserve(folding, threads, matrix, resumed)) {
    if (threads == 1) return SSErrorMemory;
    threads = 1;
  }
  KeptMeans<T> kept_means(task, p);
  if (accumulated && !kept_means.reserve()) return SSErrorMemory;

  // The first thread's moments go on from those of earlier batches.
  Moments<T>& all = folding.workers[0].moments;
  T* const products = folding.shared_products ? folding.shared_products : all.products;
  const auto add_mean_products = [&](T weight, const T* means) {
    add_square(products, folding.leading, p, weight, means);
  };
  if (accumulated) {
    all.weight = accumulated[0];
    all.squares = accumulated[1];
  }
  if (resumed) {
    resume_moments(task, kernel.slots, p, all);
    if (matrix) resume_products(task, needed, p, folding.leading, all.weight, all.squares, products);
  }
  if (method & SSMethodUserMean) {
    std::copy_n(task.array<T>(SSParMeans), p, all.slot[mean]);
    for (std::int64_t t = 0; t < threads; ++t) {
      folding.workers[t].moments.slot[mean] = folding.workers[t].part.slot[mean] = all.slot[mean];
    }
    const T* const earlier = resumed ? kept_means.earlier() : nullptr;
    if (earlier && is_single(all)) {
      for (std::int64_t j = 0; j < p; ++j) {
        const T d = earlier[j] - all.slot[mean][j];
        all.slot[cent2][j] = all.weight * d * d;
      }
      if (matrix) std::fill_n(products, folding.leading * p, T(0));
    }
    if (earlier && matrix) {
      add_mean_products(all.weight, earlier);
      add_mean_products(-all.weight, all.slot[mean]);
    }
  }

  if (folding.shared_products) add_mean_products(all.weight, all.slot[mean]);
  parallel_threads(threader, threads, folding);
  for (std::int64_t t = 1; t < threads; ++t) merge(all, folding.workers[t].moments, p, folding.leading);
  if (folding.shared_products) add_mean_products(-all.weight, all.slot[mean]);
  all.products = products;

  Results written = needed;
  if (accumulated) {
    accumulated[0] = all.weight;
    accumulated[1] = all.squares;
    // The next batch needs what is kept of each slot, asked for or not.
    for (int k = 0; k < slot_count; ++k) {
      if (kernel.slots >> k & 1) written[kept_in(task, k)] = true;
    }
  }
  if (method & SSMethodUserMean) written[SSParMeans] = false;
  if (matrix) write_matrices(task, written, all, folding.leading, folding.workers[0].x);
  write_moments(task, written, all, method & SSMethodFast);
  if (accumulated && !(method & SSMethodUserMean && is_single(all))) {
    kept_means.keep(all.slot[mean], 1);
  } else if (accumulated) {
    const std::int64_t i = weights ? std::find(weights, weights + n, all.weight) - weights : 0;
    const Observations<T>& x = folding.data;
    if (i < n) kept_means.keep(x.x + i * x.by_observation, x.by_variable);
  }
  return SSOk;
}

// Reads no observation: turns sums and cross-products that the task holds into moments and matrices.
template <class T>
std::int32_t convert(const SSTask& task, Results needed, std::uint64_t method) {
  const std::int64_t p = task.integer(SSParDimension);
  const bool matrix = needs_matrix(needed);
  if (matrix && !task.has(SSParCrossProduct)) return SSErrorCrossProduct;
  if (matrix && !task.has(SSParCrossProductStorage)) return SSErrorCrossProductStorage;
  for (int k = cent2; k <= cent4; ++k) {
    if (method & SSMethodFast || !needed[moment_of[k]] || task.has(sum_of[k])) continue;
    if (method & computing_methods) return missing(sum_of[k]);
    needed[moment_of[k]] = false;  // what is made from it takes it as it is
  }
  Buffer<T> products, scratch;
  if (matrix && (!(products = Buffer<T>({p, p})) || !(scratch = Buffer<T>({p})))) return SSErrorMemory;

  Moments<T> m;
  if (const T* accumulated = task.array<T>(SSParAccWeights)) {
    m.weight = accumulated[0];
    m.squares = accumulated[1];
  } else {
    m.weight = m.squares = T(task.integer(SSParObsCount));
  }
  for (int k = mean; k <= raw4; ++k) {
    if (needed[moment_of[k]] && needed[sum_of[k]]) {
      const T *sum = task.array<T>(sum_of[k]), inverse = 1 / m.weight;
      for_selected<T>(task, moment_of[k], [&](T& to, std::int64_t j) { to = sum[j] * inverse; });
    }
    needed[moment_of[k]] = needed[sum_of[k]] = false;
    m.slot[k] = task.array<T>(moment_of[k]);
  }
  for (int k = cent2; k <= cent4; ++k) {
    needed[sum_of[k]] = false;
    m.slot[k] = task.array<T>(sum_of[k]);
  }
  if (matrix) {
    m.products = products.get();
    Results source{};
    source[SSParCrossProduct] = true;
    resume_products(task, source, p, p, m.weight, m.squares, m.products);
    write_matrices(task, needed, m, p, scratch.get());
  }
  write_moments(task, needed, m, method & SSMethodFast);
  return SSOk;
}

template <class T>
std::int32_t basic(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreaderTable* threader) {
  if (!task) return SSErrorTask;
  const std::uint64_t computing = method & computing_methods;
  if (computing & (computing - 1)) return SSErrorMethod;  // more than one
  if (!computing && !(method & converting_methods)) return SSErrorMethod;

  Results needed;
  const MethodKind kind = !computing                  ? MethodKind::conversion
                          : computing == SSMethodFast ? MethodKind::fast
                                                      : MethodKind::running;
  if (const std::int32_t status = check_estimates(*task, estimates, kind, needed)) return status;

  const auto positive = [&](SSParameter count) { return task->has(count) && task->integer(count) >= 1; };
  if (computing) {
    if (!positive(SSParObsCount)) return SSErrorObsCount;
    if (!task->has(SSParObservations)) return SSErrorObservations;
    if (!task->has(SSParObsStorage)) return SSErrorObsStorage;
    if (!(task->integer(SSParObsStorage) & (SSRows | SSColumns))) return SSErrorStorageCode;
    if (method & SSMethodUserMean && !(method & converting_methods) && !task->has(SSParMeans)) return SSErrorMeans;
  } else if (!task->has(SSParAccWeights)) {
    if (!task->has(SSParObsCount) || task->has(SSParWeights)) return SSErrorAccWeights;
    if (!positive(SSParObsCount)) return SSErrorObsCount;
  }
  if (!positive(SSParDimension)) return SSErrorDimension;
  for (const auto& m : matrices) {
    if (needed[m.matrix] && !task->has(m.storage)) return missing(m.storage);
  }
  return method & converting_methods ? convert<T>(*task, needed, method) : compute<T>(*task, needed, method, threader);
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSBasic(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threader) {
  return qor::vs::ss::basic<double>(task, estimates, method, threader);
}
int32_t _kadsSSBasic(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threader) {
  return qor::vs::ss::basic<float>(task, estimates, method, threader);
}
