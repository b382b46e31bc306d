/*
 * Turns sites into cell numbers by the method that the hints select. choose_search fills a Search,
 * to which the caller adds the scale where one is needed; find_cells then hands a block to the
 * matching finder, while find_block also serves the callback methods. The uniform finder computes
 * cells from the scale alone; the quasi-uniform and peak finders only guess and let locate correct
 * them, so a poor guess costs time but not the result. Sorted search alone carries state between
 * calls, its cursor, so its blocks must come in order.
 */
#include "df/search/hybrid.hpp"

namespace qor::df {
namespace {

// Positions that 32 bits can hold are found without branches, several at a time.
template <class T, class Cell>
void find_uniform(const Search<T>& search, const T* site, std::int64_t count, Cell* cell) {
  // A uniform partition is stored as its two ends, so x[1] is the last point and nothing beyond it
  // may be read.
  const T first = search.x[0], last = search.x[1], scale = search.scalar;
  // Equals 2^31 - 128, which a float holds exactly. The largest 32-bit integer would round up to
  // 2^31 as a float and overflow in the conversion below.
  constexpr std::int32_t most = 0x7fffff80;  // a number of both precisions
  if (search.nx > most) {
    for (std::int64_t i = 0; i < count; ++i) cell[i] = uniform_cell(first, last, search.nx, scale, site[i]);
    return;
  }
  const auto end = static_cast<std::int32_t>(search.nx - 1);
  for (std::int64_t i = 0; i < count; ++i) {
    const T s = site[i];
    T position = (s - first) * scale;
    // This also turns a NaN into 0, so that the conversion is defined.
    position = position > 0 ? position : 0;
    position = position < T(most) ? position : T(most);
    // With points 0 to 4 at steps of 1, site 2.5 gives 2 + 1 = 3, and site 9 is held to 4 + 1 = 5,
    // the cell right of the last point.
    std::int32_t found = std::min(static_cast<std::int32_t>(position), end) + 1;
    found = s >= first ? found : 0;
    // Set apart from the scale, since the last point belongs to cell nx - 1 and not to nx.
    cell[i] = s == last ? end : found;
  }
}

template <class T, class Cell>
void find_quasi_uniform(const Search<T>& search, const T* site, std::int64_t count, Cell* cell) {
  const T* x = search.x;
  const std::int64_t nx = search.nx;
  for (std::int64_t i = 0; i < count; ++i) {
    const T s = site[i];
    // Keeps both x[guess - 1] and x[guess] inside the partition, which needs at least two points.
    const std::int64_t guess = std::clamp<std::int64_t>(truncate((s - x[0]) * search.scalar, nx) + 1, 1, nx - 1);
    // For points 0, 1, 2.5, 3, 4 and scale 1, site 2.2 is guessed in cell 3; as x[2] = 2.5 lies
    // above it, the guess moves to 2, which is right.
    const std::int64_t better = guess + (x[guess] <= s) - (x[guess - 1] > s);  // mostly right, and without a branch
    cell[i] = locate(x, nx, s, better);
  }
}

template <class T, class Cell>
void find_peak(const Search<T>& search, const T* site, std::int64_t count, Cell* cell) {
  // The hint was compared with nx rounded to T, which can exceed nx: 16777219 becomes 16777220 as
  // a float. Truncating to nx keeps the guess valid for locate.
  const std::int64_t peak = truncate(search.scalar, search.nx);
  for (std::int64_t i = 0; i < count; ++i) cell[i] = locate(search.x, search.nx, site[i], peak);
}

// Sites are taken as ascending: one that is smaller than its predecessor gets the predecessor's cell. A NaN gets nx,
// and the others don't notice it.
template <class T, class Cell>
void find_sorted(const Search<T>& search, const T* site, std::int64_t count, Cell* cell, std::int64_t& cursor) {
  const T* x = search.x;
  const std::int64_t nx = search.nx;
  const T last = x[nx - 1];
  std::int64_t at = std::clamp<std::int64_t>(cursor, 0, nx);
  // Places one site. The last point and a NaN get their fixed cells and leave `at` alone, so
  // neither affects the sites after them; find runs only for the rest.
  const auto place = [&](std::int64_t i, auto find) {
    if (site[i] == last) {
      cell[i] = nx - 1;
    } else if (site[i] == site[i]) {
      cell[i] = at = find();
    } else {
      cell[i] = nx;
    }
  };
  // Among many points each site is better looked up by itself.
  if (const std::int64_t far = at + 4 * count; count > 0 && far < nx && !(site[count - 1] < x[far])) {
    // Reached when the last site lies at least four points per site beyond the cursor, or is a
    // NaN.
    find_hybrid(search, site, count, cell);
    // The maximum restores the ascending rule: from cursor 6, found cells 7, 5, 9 become 7, 7, 9.
    for (std::int64_t i = 0; i < count; ++i) place(i, [&] { return std::max<std::int64_t>(at, cell[i]); });
    cursor = at;
    return;
  }
  constexpr int group = SiteGroup<T>::size;
  for (std::int64_t i = 0; i < count;) {
    const std::int64_t end = std::min(i + group, count), far = std::min<std::int64_t>(at + 8 * group, nx - 1);
    // A close group is full and ends below x[far]. As far is at most nx - 1, no site in it can be
    // the last point or beyond.
    bool close = end == i + group && at < nx && site[end - 1] < x[far];
    // Any NaN fails these comparisons, so it too sends the group to the slower way.
    for (int k = 1; k < group && close; ++k) close &= site[i + k - 1] <= site[i + k];
    if (!close) {
      for (; i < end; ++i) place(i, [&] { return first_above(x, nx, site[i], at); });
    } else if (site[end - 1] < x[at]) {
      // No site reaches x[at], so all stay in the cursor's cell.
      std::fill_n(cell + i, group, at);
      i = end;
    } else {  // compares all with each point up to the last site
      SiteGroup<T> sites(site + i);
      const std::int64_t first = at;
      // Stops at x[far] at the latest. Each site's cell is `first` plus the points it has passed:
      // from first = 3 with x[3] = 1 and x[4] = 2, site 1.5 passes one and gets 4.
      for (; x[at] <= site[end - 1]; ++at) sites.compare(x[at]);
      for (int k = 0; k < group; ++k) cell[i++] = static_cast<Cell>(first + sites.count(k));
    }
  }
  cursor = at;
}

}  // namespace

template <class T>
DfStatus choose_search(const DfTask& task, std::int64_t site_hint, const T* data_hint, SearchCallback<T> callback,
                       void* parameters, Search<T>& search) {
  search = {
      .method = Method::Hybrid, .nx = task.nx, .x = points<T>(task), .callback = callback, .parameters = parameters};
  // A callback outranks every hint, and a partition hint outranks the data hint.
  if (callback) {
    search.method = task.partition_hint == DfPartitionUniform ? Method::UniUserDef : Method::UserDef;
  } else if (task.partition_hint == DfPartitionQuasiUniform) {
    search.method = Method::QuasiUniform;
  } else if (task.partition_hint == DfPartitionUniform) {
    search.method = Method::Uniform;
  } else if (site_hint != DfSitesSorted && data_hint && data_hint[1] != 0) {
    // A NaN as peak cell fails both comparisons and is refused.
    const bool peak = data_hint[1] == 1 && data_hint[4] >= 0 && data_hint[4] <= T(task.nx);
    if (!peak) return DfBadDataHint;
    search.method = Method::Peak;
    search.scalar = data_hint[4];
  } else {
    if (site_hint == DfSitesSorted) search.method = Method::Sorted;
    search.nbins = task.nbins;
    search.bins = task.bins;
    search.scalar = bin_scale<T>(task);
  }
  return DfOk;
}

template <class T, class Cell>
void find_cells(const Search<T>& search, const T* site, std::int64_t count, Cell* cell, std::int64_t& cursor) {
  switch (search.method) {
    case Method::Uniform:
      return find_uniform(search, site, count, cell);
    case Method::QuasiUniform:
      return find_quasi_uniform(search, site, count, cell);
    case Method::Sorted:
      return find_sorted(search, site, count, cell, cursor);
    case Method::Peak:
      return find_peak(search, site, count, cell);
    // Callback methods would also end here, so kernel and find_block divert them beforehand.
    default:
      return find_hybrid(search, site, count, cell);
  }
}

template <class T>
std::int64_t find_cell(const Search<T>& search, T site) {
  std::int64_t cell, cursor = 0;
  if (search.method != Method::Hybrid && search.method != Method::Sorted) {
    find_cells(search, &site, 1, &cell, cursor);
    return cell;
  }
  const Halving<T> halving(search);
  std::int64_t low, length;
  // Each step keeps the site between x[low] and x[low + length]; a length of 10 shrinks to 5, 3,
  // 2, 1.
  for (halving.begin(site, low, length); length > 1;) halving.halve(site, low, length);
  return halving.cell(site, low);
}

template <class T>
int find_cells_by_callback(const Search<T>& search, const T* site, std::int64_t count, std::int64_t* cell,
                           std::uint32_t* site_done) {
  std::int64_t own_count = count;  // the callback may write it
  const int status = search.callback(&own_count, site, cell, site_done, search.parameters, search.limit_side);
  if (status < 0) return status;
  if (status == 1000) return DfOk;
  const T* x = search.x;
  const std::int64_t nx = search.nx;
  for (std::int64_t i = 0; i < count; ++i) {
    if (site_done[i]) continue;
    // The callback's cell serves as a guess, clamped because locate indexes with it. A uniform
    // partition has only its ends to look at, so there the cell is computed anew.
    cell[i] = search.method == Method::UniUserDef ? uniform_cell(x[0], x[1], nx, search.scalar, site[i])
                                                  : locate(x, nx, site[i], std::clamp<std::int64_t>(cell[i], 0, nx));
  }
  return status;
}

template <class T>
int find_block(const Search<T>& search, const T* site, int count, std::int64_t* cell, std::int64_t& cursor) {
  if (!by_callback(search.method)) {
    find_cells(search, site, count, cell, cursor);
    return DfOk;
  }
  std::uint32_t site_done[max_block] = {};
  // Sites that the callback neither marks nor writes are then searched from cell 0.
  std::fill_n(cell, count, 0);
  return find_cells_by_callback(search, site, count, cell, site_done);
}

#define QOR_PRECISION(T)                                                                                        \
  template DfStatus choose_search(const DfTask&, std::int64_t, const T*, SearchCallback<T>, void*, Search<T>&); \
  template class Guide<T>;                                                                                      \
  template std::int64_t find_cell(const Search<T>&, T);                                                         \
  template void find_cells(const Search<T>&, const T*, std::int64_t, std::int32_t*, std::int64_t&);             \
  template void find_cells(const Search<T>&, const T*, std::int64_t, std::int64_t*, std::int64_t&);             \
  template int find_cells_by_callback(const Search<T>&, const T*, std::int64_t, std::int64_t*, std::uint32_t*); \
  template int find_block(const Search<T>&, const T*, int, std::int64_t*, std::int64_t&);
QOR_PRECISION(double)
QOR_PRECISION(float)

}  // namespace qor::df
