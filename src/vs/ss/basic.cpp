// The Basic computation: moments, sums and matrices of products, by a choice of methods, in one batch or many.
//
// estimates.cpp says which results are needed, and moments.cpp has the formulas that gather them. team.hpp shares the
// observations out to threads and merges what comes of it. Each thread takes its share by worker.hpp, which cuts long
// ones into parts, and folding.hpp hands these to the formulas, tile by tile. basic_results.hpp turns moments into
// results, and back for the next batch, whose memory of the last one is batches.hpp. Variables that don't vary get
// their moments from constants.hpp. Shapes that the unit of the data has spoilt are computed again by shapes.hpp.
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "vs/ss/batches.hpp"
#include "vs/ss/estimates.hpp"
#include "vs/ss/shapes.hpp"
#include "vs/ss/team.hpp"

namespace qor::vs::ss {
namespace {

constexpr std::uint64_t computing_methods = SSMethodFast | SSMethodOnePass | SSMethodUserMean;
constexpr std::uint64_t other_conversion = 0x400;  // means the same as SSMethodConversion
constexpr std::uint64_t converting_methods = SSMethodConversion | other_conversion;

constexpr std::int64_t address_space = std::int64_t(1) << 47;  // bytes: no array is longer

// Whether the fourth power of a sum of weights has all its digits. Doubles keep far from their ends, for products of
// weights and large data.
template <class T>
bool is_ordinary(T weight) {
  constexpr bool wide = sizeof(T) == 8;
  return weight > T(wide ? 0x1p-64 : 0x1p-25) && weight < T(wide ? 0x1p64 : 0x1p31);
}

// `weights` are those of the task, in that unit.
template <class T>
std::int32_t compute(SSTask& task, const Results& needed, std::uint64_t method, const ThreaderTable* threading,
                     const T* weights, T unit) {
  const std::int64_t p = task.integer(SSParDimension), n = task.integer(SSParObsCount);
  if (__int128(p) * n > address_space) return SSErrorMemory;
  const bool rows = p == 1 || task.integer(SSParObsStorage) & SSRows, matrix = needs_matrix(needed);
  const Observations<T> x(task.array<const T>(SSParObservations), p, n, rows);
  const Kernel<T> kernel = choose_kernel<T>(needed, method, weights);

  Batches<T> batches(task, needed);
  Team<T> team({x, weights, kernel, matrix}, threading);
  if (!team.reserve(batches.have_begun()) || !batches.reserve()) return SSErrorMemory;

  Moments<T>& all = team.moments();
  all.unit = unit;
  if (!all.finds_means()) std::copy_n(task.array<const T>(SSParMeans), p, all.slot[mean]);
  batches.resume(all);
  team.run();
  // Only the ratios of weights count. So when powers of their sum leave the range, they are counted in another unit.
  if (weights && unit == 1 && all.weight > 0 && !is_ordinary(all.weight)) {
    constexpr int most = std::numeric_limits<T>::max_exponent - 2;
    const int exponent = std::isinf(all.weight) ? most : std::clamp(std::ilogb(all.weight), -most, most);
    const Buffer<T> scaled({n});
    if (!scaled) return SSErrorMemory;
    std::transform(weights, weights + n, scaled.get(), [&](T w) { return std::scalbn(w, -exponent); });
    return compute<T>(task, needed, method, threading, scaled.get(), std::scalbn(T(1), exponent));
  }
  Constants<T>(task).settle(all, needed, batches.have_begun(), team.scratch());

  Results written = needed;
  batches.add_kept(written, kernel.slots);
  if (!all.finds_means()) written[SSParMeans] = false;
  if (matrix) write_matrices(task, written, all, team.scratch());
  write_moments(task, written, all, method & SSMethodFast);
  batches.leave(all, x, weights);
  return SSOk;
}
template <class T>
std::int32_t compute(SSTask& task, const Results& needed, std::uint64_t method, const ThreaderTable* threading) {
  return compute<T>(task, needed, method, threading, task.array<const T>(SSParWeights), 1);
}

// Reads no observation: turns sums and cross-products that the task holds into moments and matrices.
template <class T>
std::int32_t convert(const SSTask& task, Results needed, std::uint64_t method) {
  const std::int64_t p = task.integer(SSParDimension);
  const bool matrix = needs_matrix(needed);
  Checks check(&task);
  if (matrix) check.needs({SSParCrossProduct, SSParCrossProductStorage});
  for (int k = cent2; k <= cent4; ++k) {
    if (method & SSMethodFast || !needed[moment_of[k]] || task.has(sum_of[k])) continue;
    if (method & computing_methods) check.needs({sum_of[k]});
    needed[moment_of[k]] = false;  // what is made from it takes it as it is
  }
  if (check.status) return check.status;
  Buffer<T> products, scratch;
  if (matrix && (!(products = Buffer<T>({p, p})) || !(scratch = Buffer<T>({p})))) return SSErrorMemory;

  Moments<T> m{0, p, p};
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
    read_products(task, source, m);
    write_matrices(task, needed, m, scratch.get());
  }
  write_moments(task, needed, m, method & SSMethodFast);
  return SSOk;
}

template <class T>
std::int32_t basic(SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreaderTable* threading) {
  const std::uint64_t computing = method & computing_methods;
  const bool converts = method & converting_methods;
  Checks check(task);
  check.that(std::has_single_bit(computing) || (!computing && converts), SSErrorMethod);
  const Results needed = check_estimates(check, estimates,
                                         !computing                  ? MethodKind::conversion
                                         : computing == SSMethodFast ? MethodKind::by_powers
                                                                     : MethodKind::by_deviations);
  if (computing) {
    check.count(SSParObsCount);
    check.needs({SSParObservations});
    check.rows(SSParObsStorage);
    if (method & SSMethodUserMean && !converts) check.needs({SSParMeans});
  } else if (!check.has(SSParAccWeights)) {
    check.needs(SSParObsCount, SSErrorAccWeights);
    check.that(!check.has(SSParWeights), SSErrorAccWeights);
    check.count(SSParObsCount);
  }
  check.count(SSParDimension);
  for (const auto& m : matrices) {
    if (needed[m.matrix]) check.needs({m.storage});
  }
  if (check.status) return check.status;
  if (converts) return convert<T>(*task, needed, method);
  const std::int32_t status = compute<T>(*task, needed, method, threading);
  if (status || task->has(SSParAccWeights)) return status;  // batches go on from the moments
  const Shapes<T> shapes(*task, needed);
  if (!shapes.are_lost()) return SSOk;
  return shapes.compute_again([&](SSTask& other) { return compute<T>(other, needed, method, threading); });
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSBasic(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::basic<double>(task, estimates, method, threading);
}
int32_t _kadsSSBasic(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::basic<float>(task, estimates, method, threading);
}
