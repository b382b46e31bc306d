// Approximate quantiles of observations that come in portions, from a summary that the task keeps.
//
// The stream is cut into chunks, each about twice as long as the one before, and a chunk into blocks. A full block is
// sorted, and every second value stays as a summary of level 1; two summaries of one level are merged and thinned out
// in the same way to one of the next level. So a chunk holds a summary of level l when bit l - 1 of its number of
// blocks is set. All variables get the same number of observations and are cut alike.
#include <qor/random.h>

#include <memory>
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
struct Chunk {
  static constexpr int most_levels = 64;

  std::int64_t size, block;  // observations of each variable, in all and of a block
  std::int64_t count = 0;    // so far
  std::int64_t room = 0;     // how many observations of a block `values` has room for
  Buffer<T> values;          // of the unfinished block, variable after variable
  Buffer<Entry<T>> level[most_levels + 1];
  Chunk* before;

  // Chunk k holds about N = 2^(k+1) / epsilon observations, and a block log2(N epsilon) / epsilon.
  Chunk(int k, T epsilon, Chunk* before) : before(before) {
    constexpr double log2_e = 1.4426950408889634;
    const T inverse = 1 / epsilon;
    const auto end = [&](int j) { return std::trunc((std::ldexp(T(1), j) - 1) * inverse); };
    const T observations = end(k + 2) - end(k + 1);
    size = std::int64_t(observations);
    block = std::int64_t(T(__kaddLn(double(observations) * epsilon) * log2_e) * inverse);
    block = std::max<std::int64_t>(block, 2);  // one value of two is kept
  }
  std::int64_t blocks() const { return count / block; }
  std::int64_t unfinished() const { return count % block; }
  std::int64_t half() const { return block / 2; }  // entries of a summary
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
      Chunk<T>* before = last_->before;
      last_->~Chunk<T>();
      deallocate(std::exchange(last_, before));
    }
  }
  explicit operator bool() const { return bool(active_); }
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

  // False when there is no memory; then nothing of a chunk has been added, or all of it.
  bool add(const T* x, bool rows, std::int64_t n, const ThreaderTable* threading) {
    for (std::int64_t first = 0, count; variables_ > 0 && first < n; first += count) {
      if ((!last_ || last_->count == last_->size) && !open()) return false;
      Chunk<T>& chunk = *last_;
      count = std::min(chunk.size - chunk.count, n - first);
      const std::int64_t threads = std::min(thread_limit(threading), variables_);
      const bool finishes = chunk.unfinished() + count >= chunk.block;
      Buffer<Key<T>> keys;
      Buffer<Entry<T>> entries;
      if (finishes) {
        keys = Buffer<Key<T>>({threads, 2, chunk.block});
        entries = Buffer<Entry<T>>({threads, 3, chunk.half()});
        if (!keys || !entries) return false;
      }
      if (!reserve(chunk, count)) return false;
      const auto one = [&](std::int64_t i, std::int64_t thread) {
        const Variable<const T> values = variable(x, rows, p_, n, active_[i]);
        add_variable(chunk, i, {&values[first], values.step}, count, keys.get() + thread * 2 * chunk.block,
                     entries.get() + thread * 3 * chunk.half());
      };
      parallel_for(threading, variables_, threads, one);
      chunk.count += count;
    }
    return true;
  }

  bool answer(const T* orders, std::int64_t m, T* quantiles) const {
    std::int64_t entries = 0, longest = 0, n = 0;
    for (const Chunk<T>* chunk = last_; chunk; chunk = chunk->before) {
      entries += chunk->unfinished() + chunk->half() * __builtin_popcountll(std::uint64_t(chunk->blocks()));
      longest = std::max(longest, chunk->unfinished());
      n += chunk->count;
    }
    if (n == 0) return true;
    const Buffer<Entry<T>> memory({2, entries}), sorted({longest});
    const Buffer<Key<T>> keys({2, longest});
    if (!memory || !sorted || !keys) return false;
    for (std::int64_t i = 0; i < variables_; ++i) {
      Entry<T>*all = memory.get(), *other = all + entries;
      std::int64_t count = 0;
      const auto add = [&](const Entry<T>* some, std::int64_t some_count) {
        count = merge(some, some_count, all, count, other);
        std::swap(all, other);
      };
      for (const Chunk<T>* chunk = last_; chunk; chunk = chunk->before) {
        const std::int64_t fill = chunk->unfinished();
        const T* values = chunk->values.get() + i * chunk->room;
        for (std::int64_t k = 0; k < fill; ++k) keys[k] = key(values[k]);
        const Key<T>* in_order = sort_keys(keys.get(), keys.get() + longest, fill);
        for (std::int64_t k = 0; k < fill; ++k) sorted[k] = {number<T>(in_order[k]), k + 1, k + 1};
        add(sorted.get(), fill);
        for (int l = 1; chunk->blocks() >> (l - 1) != 0; ++l) {
          if (chunk->blocks() >> (l - 1) & 1) add(chunk->level[l].get() + i * chunk->half(), chunk->half());
        }
      }
      for (std::int64_t j = 0; j < m; ++j) {
        const double rank = orders[j] * T(n);  // rounded: the order 0.7 of 10 values is the 7th in float too
        std::int64_t nearest = 2 * n;
        for (std::int64_t k = 0; k < count; ++k) {
          const auto away = std::int64_t(std::abs(double(all[k].least + all[k].largest) * 0.5 - rank));
          if (away < nearest) {
            nearest = away;
            quantiles[i * m + j] = all[k].value;
          }
        }
      }
    }
    return true;
  }

 private:
  bool open() {
    void* place = allocate(sizeof(Chunk<T>));
    if (place) last_ = new (place) Chunk<T>(chunks_++, epsilon_, last_);
    return place;
  }
  // Makes room for so many more observations of each variable.
  bool reserve(Chunk<T>& chunk, std::int64_t count) const {
    const std::int64_t needed = std::min(chunk.unfinished() + count, chunk.block);
    if (needed > chunk.room) {
      const std::int64_t room = std::min(std::max(needed, 2 * chunk.room), chunk.block);
      Buffer<T> values({variables_, room});
      if (!values) return false;
      for (std::int64_t i = 0; i < variables_ && chunk.room > 0; ++i) {
        std::copy_n(&chunk.values[i * chunk.room], chunk.unfinished(), &values[i * room]);
      }
      chunk.values = std::move(values);
      chunk.room = room;
    }
    const std::int64_t blocks = (chunk.count + count) / chunk.block;
    for (int l = 1; blocks >> (l - 1) != 0; ++l) {
      if (!chunk.level[l]) chunk.level[l] = Buffer<Entry<T>>({variables_, chunk.half()});
      if (!chunk.level[l]) return false;
    }
    return true;
  }

  // Adds observations of the i-th variable. There is memory for the keys of two blocks, and for three summaries.
  static void add_variable(const Chunk<T>& chunk, std::int64_t i, Variable<const T> x, std::int64_t count, Key<T>* keys,
                           Entry<T>* entries) {
    const std::int64_t half = chunk.half();
    std::int64_t fill = chunk.unfinished(), blocks = chunk.blocks();
    T* const values = chunk.values.get() + i * chunk.room;
    for (std::int64_t from = 0; from < count;) {
      for (; from < count && fill < chunk.block; ++from) values[fill++] = x[from];
      if (fill < chunk.block) return;
      fill = 0;
      for (std::int64_t k = 0; k < chunk.block; ++k) keys[k] = key(values[k]);
      const Key<T>* sorted = sort_keys(keys, keys + chunk.block, chunk.block);
      Entry<T>*const summary = entries, *const merged = entries + half;
      for (std::int64_t k = 0; k < half; ++k) summary[k] = {number<T>(sorted[2 * k]), 2 * k + 1, 2 * k + 1};
      int l = 1;
      for (; blocks >> (l - 1) & 1; ++l) {
        merge(chunk.level[l].get() + i * half, half, summary, half, merged);
        for (std::int64_t k = 0; k < half; ++k) summary[k] = merged[2 * k];
      }
      std::copy_n(summary, half, chunk.level[l].get() + i * half);
      ++blocks;
    }
  }

  T epsilon_;
  std::int64_t p_, variables_ = 0;
  Buffer<std::int64_t> active_;  // the variables that were selected at first
  Chunk<T>* last_ = nullptr;
  int chunks_ = 0;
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
  check.count(SSParDimension);
  if (check.status) return check.status;

  auto* summary = static_cast<Summary<T>*>(task->streamQuantileState);
  if (!summary) {
    void* place = allocate(sizeof(Summary<T>));
    if (!place) return SSErrorMemory;
    // A greater epsilon would leave blocks without a value.
    summary = new (place) Summary<T>(*task, std::min(epsilon, T(3. / 7)));
    task->streamQuantileState = summary;
    task->cleanup = [](SSTask* ended) {
      auto* kept = static_cast<Summary<T>*>(std::exchange(ended->streamQuantileState, nullptr));
      if (!kept) return;
      kept->~Summary<T>();
      deallocate(kept);
    };
    if (!*summary) return task->cleanup(task), SSErrorMemory;
  } else if (task->has(SSParVarSelection) && (summary->variables() == 0 || !summary->holds_selected(*task))) {
    return SSErrorVarSelection;
  }
  if (!summary->add(task->array<const T>(SSParObservations), rows, n, threading)) return SSErrorMemory;
  if (!(method & SSMethodStreamAnswer)) return SSOk;
  return summary->answer(orders, m, task->array<T>(SSParStreamQuantiles)) ? SSOk : SSErrorMemory;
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
