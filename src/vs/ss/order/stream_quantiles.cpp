// Approximate quantiles of observations that come in portions, from a summary that the task keeps: the algorithm of Qi
// Zhang and Wei Wang, "A fast algorithm for approximate quantiles in high speed data streams" (2007).
//
// The stream is cut into periods, each about twice as long as the one before, and a period into blocks. A full block is
// sorted, and every second value stays as a summary of level 1; two summaries of one level are merged and thinned out
// in the same way to one of the next level. So a period holds a summary of level l when bit l - 1 of its number of
// blocks is set. All variables get the same number of observations and are cut alike.
#include <qor/random.h>

#include <bit>
#include <new>

#include "vs/ss/order/quantile.hpp"
#include "vs/ss/order/variables.hpp"

namespace qor::vs::ss {
namespace {

// A value, and between which ranks it lies among all the observations that its summary stands for.
template <class T>
struct Entry {
  T value;
  std::int64_t least, largest;
};

template <class T>
std::int64_t merge(const Entry<T>* a, std::int64_t a_count, const Entry<T>* b, std::int64_t b_count, Entry<T>* to) {
  const Entry<T>*const a_end = a + a_count, *const b_end = b + b_count;
  Entry<T> last_a{}, last_b{};
  // An entry has the other summary's last one before it, and the next one behind it.
  const auto take = [&](const Entry<T>*& from, Entry<T>& last, const Entry<T>& before, const Entry<T>* next,
                        bool more) {
    last = *from++;
    *to++ = {last.value, last.least + before.least, last.largest + (more ? next->largest - 1 : before.largest)};
  };
  while (a != a_end || b != b_end) {
    if (b == b_end || (a != a_end && key(a->value) <= key(b->value))) {
      take(a, last_a, last_b, b, b != b_end);
    } else {
      take(b, last_b, last_a, a, a != a_end);
    }
  }
  return a_count + b_count;
}

template <class T>
struct Period {
  static constexpr int most_levels = 64;

  std::int64_t first, size, block;  // observations of each variable: before it, in it, and in each of its blocks
  std::int64_t room = 0;            // how many observations of a block `values` has room for
  Buffer<T> values;                 // of the unfinished block, variable after variable
  Buffer<Entry<T>> level[most_levels + 1];
  Period* before;

  // Period k holds about N = 2^(k+1) / epsilon observations, and a block log2(N epsilon) / epsilon.
  Period(int k, T epsilon, Period* before) : first(before ? before->end() : 0), before(before) {
    constexpr double log2_e = 1.4426950408889634;
    const T inverse = 1 / epsilon;
    const auto end = [&](int j) { return std::trunc((std::ldexp(T(1), j) - 1) * inverse); };
    const T observations = end(k + 2) - end(k + 1);
    size = std::int64_t(observations);
    block = std::int64_t(T(__kaddLn(double(observations) * epsilon) * log2_e) * inverse);
    block = std::max<std::int64_t>(block, 2);  // one value of two is kept
  }
  std::int64_t end() const { return first + size; }
  std::int64_t half() const { return block / 2; }  // entries of a summary

  // What it holds after so many observations in all.
  std::int64_t count(std::int64_t all) const { return std::clamp<std::int64_t>(all - first, 0, size); }
  std::int64_t blocks(std::int64_t all) const { return count(all) / block; }
  std::int64_t unfinished(std::int64_t all) const { return count(all) % block; }
  std::int64_t entries(std::int64_t all) const {
    return unfinished(all) + half() * std::popcount(std::uint64_t(blocks(all)));
  }
};

// Memory for the work of one call.
template <class T>
struct Workspace {
  std::int64_t threads = 1, keys_each = 0, entries_each = 0;  // of a thread that adds observations
  std::int64_t merged = 0;                                    // entries of a whole answer
  Buffer<Key<T>> keys;
  Buffer<Entry<T>> entries;
};

template <class T>
class Summary {
 public:
  Summary(const SSTask& task, T epsilon) : epsilon_(epsilon), p_(task.integer(SSParDimension)), active_({p_}) {
    for (std::int64_t j = 0; active_ && j < p_; ++j) {
      if (task.selected(j)) active_[variables_++] = j;
    }
  }
  ~Summary() {
    while (last_) {
      Period<T>* before = last_->before;
      last_->~Period<T>();
      deallocate(std::exchange(last_, before));
    }
  }
  explicit operator bool() const { return bool(active_); }
  std::int64_t dimension() const { return p_; }
  std::int64_t variables() const { return variables_; }

  // Whether all the variables that are selected now were so at first.
  bool holds_selected(const SSTask& task) const {
    std::int64_t i = 0;
    for (std::int64_t j = 0; j < p_; ++j) {
      const bool active = i < variables_ && active_[i] == j;
      i += active;
      if (!active && task.selected(j)) return false;
    }
    return true;
  }

  // Reserves all memory that it takes to add n observations of each variable, and to answer then. False when there is
  // not enough; the summary is as good as before.
  bool reserve(std::int64_t n, bool answers, Workspace<T>& work) {
    const std::int64_t all = count_ + n;
    while ((last_ ? last_->end() : 0) < all) {
      if (!open()) return false;
    }
    std::int64_t longest_block = 0, longest_rest = 0;
    for (Period<T>* period = last_; period; period = period->before) {
      if (!reserve(*period, all)) return false;
      if (period->blocks(all) > period->blocks(count_)) longest_block = std::max(longest_block, period->block);
      longest_rest = std::max(longest_rest, period->unfinished(all));
      work.merged += period->entries(all);
    }
    work.keys_each = 2 * longest_block;
    work.entries_each = 3 * (longest_block / 2);
    work.keys = Buffer<Key<T>>({std::max(work.threads * work.keys_each, answers ? 2 * longest_rest : 0)});
    work.entries =
        Buffer<Entry<T>>({std::max(work.threads * work.entries_each, answers ? 2 * work.merged + longest_rest : 0)});
    return work.keys && work.entries;
  }

  void add(const Observations<T>& x, const ThreaderTable* threading, const Workspace<T>& work) {
    const double steps = 32. * double(variables_) * double(x.n);
    parallel_for(threading, variables_, work.threads, steps, [&](std::int64_t i, std::int64_t thread) {
      for (const Period<T>* period = last_; period; period = period->before) {
        const std::int64_t count = period->count(count_ + x.n) - period->count(count_);
        if (count == 0) continue;
        const std::int64_t first = std::max<std::int64_t>(period->first - count_, 0);
        const auto value = [&](std::int64_t k) { return x(first + k, active_[i]); };
        add(*period, i, value, count, work.keys.get() + thread * work.keys_each,
            work.entries.get() + thread * work.entries_each);
      }
    });
    count_ += x.n;
  }

  void answer(const T* orders, std::int64_t m, T* quantiles, const Workspace<T>& work) const {
    for (std::int64_t i = 0; i < variables_; ++i) {
      Entry<T>*all = work.entries.get(), *other = all + work.merged, *const sorted = other + work.merged;
      std::int64_t count = 0;
      const auto add = [&](const Entry<T>* some, std::int64_t some_count) {
        count = merge(some, some_count, all, count, other);
        std::swap(all, other);
      };
      for (const Period<T>* period = last_; period; period = period->before) {
        const std::int64_t rest = period->unfinished(count_);
        const T* values = period->values.get() + i * period->room;
        for (std::int64_t k = 0; k < rest; ++k) work.keys[k] = key(values[k]);
        const Key<T>* in_order = sort_keys(work.keys.get(), work.keys.get() + rest, rest);
        for (std::int64_t k = 0; k < rest; ++k) sorted[k] = {number<T>(in_order[k]), k + 1, k + 1};
        add(sorted, rest);
        for (int l = 1; period->blocks(count_) >> (l - 1) != 0; ++l) {
          if (period->blocks(count_) >> (l - 1) & 1) add(period->level[l].get() + i * period->half(), period->half());
        }
      }
      for (std::int64_t j = 0; j < m; ++j) {
        const double rank = orders[j] * T(count_);  // rounded: the order 0.7 of 10 values is the 7th in float too
        std::int64_t nearest = 2 * count_;
        for (std::int64_t k = 0; k < count; ++k) {
          const auto away = std::int64_t(std::abs(double(all[k].least + all[k].largest) * 0.5 - rank));
          if (away < nearest) {
            nearest = away;
            quantiles[i * m + j] = all[k].value;
          }
        }
      }
    }
  }

 private:
  bool open() {
    void* place = allocate(sizeof(Period<T>));
    if (place) last_ = new (place) Period<T>(periods_++, epsilon_, last_);
    return place;
  }
  // Makes room in a period for what it holds after so many observations in all.
  bool reserve(Period<T>& period, std::int64_t all) const {
    const std::int64_t rest = period.unfinished(count_), more = period.count(all) - period.count(count_);
    const std::int64_t needed = std::min(rest + more, period.block);
    if (needed > period.room) {
      const std::int64_t room = std::min(std::max(needed, 2 * period.room), period.block);
      Buffer<T> values({variables_, room});
      if (!values) return false;
      for (std::int64_t i = 0; i < variables_ && period.room > 0; ++i) {
        std::copy_n(&period.values[i * period.room], rest, &values[i * room]);
      }
      period.values = std::move(values);
      period.room = room;
    }
    for (int l = 1; period.blocks(all) >> (l - 1) != 0; ++l) {
      if (!period.level[l]) period.level[l] = Buffer<Entry<T>>({variables_, period.half()});
      if (!period.level[l]) return false;
    }
    return true;
  }

  // Adds value(0) to value(count - 1) of the i-th variable. There is memory for the keys of two blocks, and for three
  // summaries.
  template <class Value>
  void add(const Period<T>& period, std::int64_t i, Value value, std::int64_t count, Key<T>* keys,
           Entry<T>* entries) const {
    const std::int64_t half = period.half();
    std::int64_t rest = period.unfinished(count_), blocks = period.blocks(count_);
    T* const values = period.values.get() + i * period.room;
    for (std::int64_t from = 0; from < count;) {
      for (; from < count && rest < period.block; ++from) values[rest++] = value(from);
      if (rest < period.block) return;
      rest = 0;
      for (std::int64_t k = 0; k < period.block; ++k) keys[k] = key(values[k]);
      const Key<T>* sorted = sort_keys(keys, keys + period.block, period.block);
      Entry<T>*const summary = entries, *const merged = entries + half;
      for (std::int64_t k = 0; k < half; ++k) summary[k] = {number<T>(sorted[2 * k]), 2 * k + 1, 2 * k + 1};
      int l = 1;
      for (; blocks >> (l - 1) & 1; ++l) {
        merge(period.level[l].get() + i * half, half, summary, half, merged);
        for (std::int64_t k = 0; k < half; ++k) summary[k] = merged[2 * k];
      }
      std::copy_n(summary, half, period.level[l].get() + i * half);
      ++blocks;
    }
  }

  T epsilon_;
  std::int64_t p_, variables_ = 0, count_ = 0;  // observations of each variable
  Buffer<std::int64_t> active_;                 // the variables that were selected at first
  Period<T>* last_ = nullptr;
  int periods_ = 0;
};

template <class T>
std::int32_t stream_quantiles(SSTask* task, std::uint64_t method, const ThreaderTable* threading) {
  Checks check(task);
  const std::int64_t n = check.count(SSParObsCount, 0);
  if (n > 0) check.needs({SSParObservations});
  const bool rows = n > 0 && check.rows(SSParObsStorage);
  check.needs({SSParStreamQuantiles});
  const T* const orders = check.array<T>(SSParStreamQuantileOrders);
  const std::int64_t m = check.count(SSParStreamQuantileOrderCount, 0);
  check.needs(SSParStreamParamCount, SSErrorNoStreamParamCount);
  check.that(check.integer(SSParStreamParamCount) == 1, SSErrorStreamParamCount);
  check.that(are_orders(orders, m), SSErrorStreamQuantileOrderCount);
  const T* const parameter = check.array<T>(SSParStreamParams);
  check.that(method & (SSMethodStreamAnswer | SSMethodStreamAdd), SSErrorMethod);
  const T epsilon = parameter ? *parameter : T(0);
  check.that(epsilon > 0 && epsilon <= 1, SSErrorStreamEpsilon);
  const std::int64_t p = check.count(SSParDimension);
  if (check.status) return check.status;

  auto* summary = static_cast<Summary<T>*>(task->quantile_summary);
  if (!summary) {
    void* place = allocate(sizeof(Summary<T>));
    if (!place) return SSErrorMemory;
    // A greater epsilon would leave blocks without a value, and a smaller one makes them longer than can be counted.
    summary = new (place) Summary<T>(*task, std::clamp(epsilon, T(0x1p-58), T(3. / 7)));
    task->quantile_summary = summary;
    task->cleanup = [](SSTask* ended) {
      auto* kept = static_cast<Summary<T>*>(std::exchange(ended->quantile_summary, nullptr));
      if (!kept) return;
      kept->~Summary<T>();
      deallocate(kept);
    };
    if (!*summary) return task->cleanup(task), SSErrorMemory;
  } else if (p != summary->dimension()) {
    return SSErrorDimension;
  } else if (task->has(SSParVarSelection) && (summary->variables() == 0 || !summary->holds_selected(*task))) {
    return SSErrorVarSelection;
  }
  if (summary->variables() == 0) return SSOk;
  const bool answers = method & SSMethodStreamAnswer;
  Workspace<T> work;
  work.threads = std::min(thread_limit(threading), summary->variables());
  if (!summary->reserve(n, answers, work)) return SSErrorMemory;
  if (n > 0) summary->add({task->array<const T>(SSParObservations), p, n, rows}, threading, work);
  if (answers) summary->answer(orders, m, task->array<T>(SSParStreamQuantiles), work);
  return SSOk;
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSStreamQuantiles(SSTask* task, uint64_t, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::stream_quantiles<double>(task, method, threading);
}
int32_t _kadsSSStreamQuantiles(SSTask* task, uint64_t, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::stream_quantiles<float>(task, method, threading);
}
void __kadSQuantilesFreeBuffers(SSTask* task) {
  if (task->cleanup) task->cleanup(task);
}
