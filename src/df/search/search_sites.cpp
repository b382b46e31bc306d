// The cells of an array of sites in a task's partition.
#include "df/search/grid.hpp"
#include "df/search/search.hpp"
#include "df/task/threads.hpp"

namespace qor::df {
namespace {

// The buffers for sites and found cells have this length, so no stretch written from a grid may be
// longer.
constexpr std::int64_t block = max_block;

// The caller's sites, or a grid given by its ends that is written out block by block.
template <class T>
struct Sites {
  const T* site;
  std::optional<Grid<T>> grid;

  Sites(const T* site, std::int64_t count, std::int64_t hint) : site(site) {
    if (hint == DfSitesUniform) grid.emplace(Grid<T>::Search, site, count);
  }
  // Stored sites come back as a pointer into the caller's array and leave the buffer alone. Grid
  // sites are written into the buffer, which must hold count of them and is overwritten by the
  // next stretch.
  const T* get(std::int64_t first, std::int64_t count, T* buffer) const {
    if (!grid) return site + first;
    grid->write(first, count, buffer);
    return buffer;
  }
};

// How many items the sites are cut into, and the sites of each; the caller's thread takes what is left over.
struct Cut {
  // Both are 0 when the caller's thread is to do everything.
  std::int64_t items, sites;
};
// With 1003 sites in a uniform partition and 4 threads, this gives 4 items of 250 sites and leaves
// 3 over.
template <class T>
Cut cut_for_threads(Method method, std::int64_t sites, std::int64_t points, std::int64_t threads) {
  bool worthwhile = false;
  switch (method) {
    case Method::Uniform:
      worthwhile = sites > 1000;
      break;
    case Method::Sorted:
      worthwhile = sites > 3000;
      break;
    case Method::Peak:
      worthwhile = sites > 1200 || points > 1200;
      break;
    case Method::QuasiUniform:
      worthwhile = sites > 300 || (sites > 150 && (points >= 600 || (threads >= 4 && points >= 40)));
      break;
    case Method::Hybrid: {
      constexpr std::int64_t few_points = std::is_same_v<T, double> ? 8 : 32;
      constexpr std::int64_t chunk = std::is_same_v<T, double> ? 128 : 32;
      worthwhile =
          points > few_points && (sites > 1200 || (sites > 600 && threads <= 4) || (sites > 300 && threads == 2));
      // Items are whole chunks. In double, 1300 sites make 10 chunks, so 4 threads get 2 chunks
      // each, 4 items of 256 sites, and 276 sites are left over.
      if (worthwhile && threads > 1) return {std::min(threads, sites / chunk), sites / chunk / threads * chunk};
      break;
    }
    default:
      break;
  }
  if (threads < 2 || !worthwhile) return {0, 0};
  return {threads, sites / threads};
}

template <class T, class Cell>
int find_by_callback(const Search<T>& search, const Sites<T>& sites, std::int64_t count, Cell* cell) {
  T buffer[block];
  std::int64_t found[block];
  // The last call takes what is left, even if that is nothing; its status is the answer.
  for (std::int64_t first = 0;; first += block) {
    const std::int64_t n = std::min(count - first, block);
    std::int64_t cursor = 0;
    const int status = find_block(search, sites.get(first, n, buffer), int(n), found, cursor);
    if (status < 0) return status;
    // Callbacks write 64-bit cells, which are converted here to the caller's width. A block that
    // failed has returned already and leaves its cells unwritten.
    std::copy_n(found, n, cell + first);
    if (n < block) return status;
  }
}

template <class T, class Cell>
int find_all(const Search<T>& search, const Sites<T>& sites, std::int64_t count, Cell* cell,
             const ThreaderTable* threading) {
  if (by_callback(search.method)) return find_by_callback(search, sites, count, cell);
  // Each call has its own buffer and cursor, so threads share neither, and the stretches of cell
  // they write do not overlap.
  const auto range = [&](std::int64_t first, std::int64_t end) {
    T buffer[block];
    // Stored sites go through in one call; those of a grid must fit the buffer.
    const std::int64_t most = sites.grid ? block : end - first;
    std::int64_t cursor = 0;
    for (std::int64_t n; first < end; first += n) {
      n = std::min(end - first, most);
      find_cells(search, sites.get(first, n, buffer), n, cell + first, cursor);
    }
  };
  Cut cut = {0, 0};
  // Below 32 sites the cut stays {0, 0}, and the last call of range covers everything from 0 to
  // count.
  if (count >= 32) cut = cut_for_threads<T>(search.method, count, search.nx, thread_limit(threading));
  if (cut.items > 0) {
    const double nanoseconds = 4 * double(count);
    parallel_for(threading, cut.items, threads_worth(cut.items, nanoseconds),
                 [&](std::int64_t item, std::int64_t) { range(item * cut.sites, (item + 1) * cut.sites); });
  }
  range(cut.items * cut.sites, count);
  return DfOk;
}

template <class T>
int search_cells(const DfTask* task, std::int64_t count, const T* site, std::int64_t site_hint, const T* data_hint,
                 void* cell, SearchCallback<T> callback, void* parameters, const ThreaderTable* threading) {
  if (!is_task_of<T>(task)) return DfNoTask;
  Search<T> search;
  if (const DfStatus status = choose_search(*task, site_hint, data_hint, callback, parameters, search)) return status;
  count = std::max<std::int64_t>(count, 0);
  // With a callback, even an empty call goes on to the search.
  if (count == 0 && !callback) return DfOk;
  if (needs_scale(search.method)) {
    // A uniform partition stores its two ends alone, so its last point is x[1].
    const T width = search.x[is_uniform(*task) ? 1 : search.nx - 1] - search.x[0];
    // Many sites in a uniform partition: the quotient is rounded once.
    search.scalar = search.method == Method::Uniform && count >= 32 ? T(double(search.nx - 1) / double(width))
                                                                    : T(search.nx - 1) / width;
  }
  const Guide<T> guide({&search}, count);
  const Sites<T> sites(site, count, site_hint);
  // The task's integer width says whether the caller's cells have 64 or 32 bits.
  return task->int_width ? find_all(search, sites, count, static_cast<std::int64_t*>(cell), threading)
                         : find_all(search, sites, count, static_cast<std::int32_t*>(cell), threading);
}

}  // namespace
}  // namespace qor::df

// T is the type of the sites and t the letter in the entry point's name. The unnamed integer
// argument is ignored.
#define QOR_PRECISION(T, t)                                                                                     \
  int32_t qor_df_kernel_##t##DFSearch1D(DfTask* task, int64_t, int64_t nsite, const T* site, int64_t site_hint, \
                                        const T* data_hint, void* cell, t##DfSearchCallback search_cb,          \
                                        void* search_params, const ThreaderTable* threading) {                  \
    return qor::df::search_cells<T>(task, nsite, site, site_hint, data_hint, cell, search_cb, search_params,    \
                                    threading);                                                                 \
  }
QOR_PRECISION(double, d)
QOR_PRECISION(float, s)
