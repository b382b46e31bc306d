// Means and covariances of groups of observations, and those pooled over all groups.
#include <limits>

#include "platform/buffer.hpp"
#include "platform/parallel.hpp"
#include "vs/ss/checks.hpp"
#include "vs/ss/order/sort.hpp"
#include "vs/ss/scatter.hpp"
#include "vs/ss/symmetric.hpp"

namespace qor::vs::ss {
namespace {

// An observation and its group.
struct Member {
  std::uint64_t group;
  std::int64_t observation;
};
std::uint64_t sorting_key(const Member& member) { return member.group; }

// The observations of each group that has any, one group after the other.
class Groups {
 public:
  std::int64_t count = 0;     // of groups with observations
  std::uint64_t numbers = 1;  // all group numbers are below

  std::int32_t find(const SSTask& task, std::int64_t n) {
    const Buffer<Member> room({n});
    members_ = Buffer<Member>({n});
    first_ = Buffer<std::int64_t>({n + 1});
    if (!room || !members_ || !first_) return SSErrorMemory;
    for (std::int64_t i = 0; i < n; ++i) {
      const std::int64_t group = task.integer(SSParGroupIndices, i);
      if (group < 0) return SSErrorGroupIndices;
      members_[i] = {std::uint64_t(group), i};
      numbers = std::max(numbers, std::uint64_t(group) + 1);
    }
    const Member* sorted = sort_keys(members_.get(), room.get(), n);
    if (sorted != members_.get()) std::copy_n(sorted, n, members_.get());
    for (std::int64_t i = 0; i < n; ++i) {
      if (i == 0 || members_[i].group != members_[i - 1].group) first_[count++] = i;
    }
    first_[count] = n;
    return SSOk;
  }
  // The first group of a thread, if the threads share the observations as evenly as the groups allow.
  std::int64_t share(std::int64_t thread, std::int64_t threads) const {
    return std::lower_bound(&first_[0], &first_[count], first_[count] * thread / threads) - &first_[0];
  }
  std::uint64_t number(std::int64_t g) const { return members_[first_[g]].group; }
  template <class F>
  void for_members(std::int64_t g, F f) const {
    for (std::int64_t i = first_[g]; i < first_[g + 1]; ++i) f(members_[i].observation);
  }

 private:
  Buffer<Member> members_;
  Buffer<std::int64_t> first_;
};

// What some groups give to the pooled estimates.
struct Totals {
  double &weight, &divisor;
  double *sums, *products;  // of the means, each times its group's weight, and the products of deviations from them

  static std::int64_t size(std::int64_t p, bool with_products) { return 2 + p + (with_products ? p * p : 0); }
  Totals(double* memory, std::int64_t p)
      : weight(memory[0]), divisor(memory[1]), sums(memory + 2), products(sums + p) {}

  template <class T>
  void add(const Scatter<T>& group, std::int64_t p, bool with_products) const {
    weight += group.weight;
    divisor += group.divisor();
    for (std::int64_t j = 0; j < p; ++j) sums[j] += group.mean()[j] * group.weight;
    if (!with_products) return;
    upper_triangle(p, [&](std::int64_t j, std::int64_t k) { products[j + k * p] += group.product(j, k); });
  }
};

// Where the selected variables' mean and covariance go. Packed matrices close up, full ones don't.
template <class T>
struct Estimates {
  T *mean, *covariance;  // the latter may be missing
  std::int64_t storage;

  template <class Mean, class Covariance>
  void write(const SSTask& task, std::int64_t p, Mean mean_of, Covariance covariance_of) const {
    std::int64_t next = 0;
    const bool full = Symmetric(storage, p).full(), upper = storage & 2;
    for (std::int64_t a = 0; a < p; ++a) {
      if (!task.selected(a)) continue;
      mean[a] = T(mean_of(a));
      const std::int64_t first = upper ? a : 0, last = upper ? p - 1 : a;
      for (std::int64_t b = first; covariance && b <= last; ++b) {
        if (!task.selected(b)) continue;
        const T value = T(covariance_of(std::min(a, b), std::max(a, b)));
        if (full) {
          covariance[a * p + b] = covariance[b * p + a] = value;
        } else {
          covariance[next++] = value;
        }
      }
    }
  }
};

// The results of single groups: those with a flag have some, one after the other.
template <class T>
class GroupResults {
 public:
  // They are there if a flag for every group is; covariances only if they are wanted.
  std::int32_t find(const SSTask& task, const Groups& groups, bool covariances) {
    slots_ = Buffer<std::int64_t>({groups.count});
    if (!slots_) return SSErrorMemory;
    std::fill_n(slots_.get(), groups.count, none);
    if (!task.has(SSParGroupSelection)) return SSOk;
    covariances_ = covariances ? task.array<T>(SSParGroupCov) : nullptr;
    storage_ = covariances ? task.integer(SSParGroupCovStorage) : 0;
    return for_flags(task, groups, [&](std::int64_t slot, std::int64_t g) {
      if (g != none) slots_[g] = slot;
    });
  }
  bool has(std::int64_t g) const { return slots_[g] != none; }
  Estimates<T> of(const SSTask& task, std::int64_t p, std::int64_t g) const { return at(task, p, slots_[g]); }

  // A group without observations has no mean.
  void write_empty(const SSTask& task, std::int64_t p, const Groups& groups) const {
    const auto nothing = [](auto...) { return std::numeric_limits<double>::quiet_NaN(); };
    for_flags(task, groups, [&](std::int64_t slot, std::int64_t g) {
      if (g == none) at(task, p, slot).write(task, p, nothing, nothing);
    });
  }

 private:
  static constexpr std::int64_t none = -1;

  // Calls f(slot, g) for the flags that are set; g is none for a group without observations.
  template <class F>
  static std::int32_t for_flags(const SSTask& task, const Groups& groups, F f) {
    std::int64_t slot = 0, g = 0;
    for (std::uint64_t number = 0; number < groups.numbers; ++number) {
      const bool present = groups.number(g) == number;
      const std::int64_t flag = task.integer(SSParGroupSelection, std::int64_t(number));
      if (flag != 0 && flag != 1) return SSErrorGroupSelection;
      if (flag) f(slot++, present ? g : none);
      g += present;
    }
    return SSOk;
  }
  Estimates<T> at(const SSTask& task, std::int64_t p, std::int64_t slot) const {
    const std::int64_t size = Symmetric(storage_, p).full() ? p * p : p * (p + 1) / 2;
    return {task.array<T>(SSParGroupMeans) + slot * p, covariances_ ? covariances_ + slot * size : nullptr, storage_};
  }

  Buffer<std::int64_t> slots_;
  T* covariances_ = nullptr;
  std::int64_t storage_ = 0;
};

template <class T>
std::int32_t pooled_covariance(SSTask* task, std::uint64_t estimates, std::uint64_t method,
                               const ThreaderTable* threading) {
  const bool pooled_cov = estimates & SSEstPooledCov, pooled_mean = pooled_cov || estimates & SSEstPooledMean;
  const bool group_cov = estimates & SSEstGroupCov, group_mean = group_cov || estimates & SSEstGroupMean;
  Checks check(task);
  const bool rows = check.rows(SSParObsStorage);
  check.needs(SSParGroupIndices, SSErrorNoGroups);
  if (pooled_mean) check.needs({SSParPooledMean});
  if (pooled_cov) check.needs({SSParPooledCovStorage, SSParPooledCov});
  if (group_mean) check.needs(SSParGroupSelection, SSErrorNoGroups);
  if (group_mean) check.needs({SSParGroupMeans});
  if (group_cov) check.needs({SSParGroupCovStorage, SSParGroupCov});
  check.that(method & SSMethodOnePass, SSErrorMethod);
  const Observations<T> x = check.observations<T>(rows);
  if (check.status) return check.status;

  const std::int64_t p = x.p;
  const T* weights = task->array<const T>(SSParWeights);
  Groups groups;
  if (const auto status = groups.find(*task, x.n)) return status;
  GroupResults<T> results;
  if (const auto status = results.find(*task, groups, group_cov)) return status;

  // Each thread takes its share of the groups, and these are added up in the order of the threads, so that equal calls
  // have equal results. For few variables threads aren't worth their sums.
  const std::int64_t threads = p > 10 ? std::min(thread_limit(threading), groups.count) : 1;
  const std::int64_t size = Scatter<T>::size(x), totals_size = Totals::size(p, pooled_cov);
  const Buffer<double> memory({threads, size});
  Buffer<double> totals({threads, totals_size});
  if (!memory || !totals) return SSErrorMemory;
  totals.clear();
  parallel_threads(threading, threads, Scatter<T>::steps(x), [&](std::int64_t thread, std::int64_t of) {
    Scatter<T> scatter(x, memory.get() + thread * size);
    const Totals total(totals.get() + thread * totals_size, p);
    for (std::int64_t g = groups.share(thread, of); g < groups.share(thread + 1, of); ++g) {
      scatter.gather(
          [&](auto f) { groups.for_members(g, [&](std::int64_t i) { f(i, weights ? weights[i] : T(1)); }); });
      if (group_mean && results.has(g)) {
        results.of(*task, p, g)
            .write(
                *task, p, [&](std::int64_t j) { return scatter.mean()[j]; },
                [&](std::int64_t j, std::int64_t k) { return scatter.product(j, k) / scatter.divisor(); });
      }
      if (pooled_mean && scatter.weight != 0) total.add(scatter, p, pooled_cov);
    }
  });
  if (group_mean) results.write_empty(*task, p, groups);
  if (!pooled_mean) return SSOk;

  for (std::int64_t k = totals_size; k < threads * totals_size; ++k) totals[k % totals_size] += totals[k];
  const Totals all(totals.get(), p);
  const Estimates<T> pooled{task->array<T>(SSParPooledMean), pooled_cov ? task->array<T>(SSParPooledCov) : nullptr,
                            pooled_cov ? task->integer(SSParPooledCovStorage) : 0};
  pooled.write(
      *task, p, [&](std::int64_t j) { return all.sums[j] / all.weight; },
      [&](std::int64_t j, std::int64_t k) { return all.products[j + k * p] / all.divisor; });
  return SSOk;
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSPooledCovariance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::pooled_covariance<double>(task, estimates, method, threading);
}
int32_t _kadsSSPooledCovariance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::pooled_covariance<float>(task, estimates, method, threading);
}
