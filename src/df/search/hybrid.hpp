// The search for sites of which nothing is known: among few points by comparing with all, for many sites by a table,
// and otherwise by halving.
#pragma once
#include <limits>

#include "df/search/locate.hpp"
#include "df/search/search.hpp"

namespace qor::df {

// Finds a cell by halving a stretch of the partition: the site lies right of the point `low` or on it, and left of the
// point that is `length` further.
template <class T>
class Halving {
 public:
  explicit Halving(const Search<T>& search)
      : x_(search.x),
        end_(search.nx - 1),
        first_(x_[0]),
        last_(x_[end_]),
        scale_(search.scalar),
        nbins_(search.bins ? search.nbins : -1),
        bins_(search.bins) {}

  // Begins with the site's bin. A table that doesn't describe the partition is found out by it, and the whole partition
  // is taken instead. Sites outside need no search.
  void begin(T site, std::int64_t& low, std::int64_t& length) const {
    low = 0;
    length = 1;
    if (!(site >= first_ && site < last_)) return;
    length = end_;
    const T position = (site - first_) * scale_;
    if (!(position >= 0 && position < T(nbins_ + 1))) return;
    const DfCellBins bin = bins_[static_cast<std::int64_t>(position)];
    if (bin.lo >= 0 && bin.lo < bin.hi && bin.hi <= end_ && x_[bin.lo] <= site && site < x_[bin.hi]) {
      low = bin.lo;
      length = bin.hi - bin.lo;
    }
  }
  void halve(T site, std::int64_t& low, std::int64_t& length) const {
    const std::int64_t half = length / 2;
    low += half & -static_cast<std::int64_t>(x_[low + half] <= site);
    length -= half;
  }
  std::int64_t cell(T site, std::int64_t low) const {
    return site == last_ ? end_ : site > last_ ? end_ + 1 : site >= first_ ? low + 1 : 0;
  }

 private:
  const T* x_;
  std::int64_t end_;
  T first_, last_, scale_;
  std::int64_t nbins_;
  const DfCellBins* bins_;
};

// As many sites as stay in registers, and how many of the points that they were compared with don't lie right of each.
template <class T>
class SiteGroup {
 public:
  static constexpr int size = 64 / sizeof(T);

  explicit SiteGroup(const T* site, std::int64_t count = size) {
    __builtin_memcpy(site_, site, std::size_t(count) * sizeof(T));
  }
  void compare(T point) {
    for (int v = 0; v < vectors; ++v) above_[v] += point <= site_[v];
  }
  std::int64_t count(int k) const { return -above_[k / lanes][k % lanes]; }

 private:
  typedef T Sites [[gnu::vector_size(16)]];
  static constexpr int lanes = 16 / sizeof(T), vectors = size / lanes;
  Sites site_[vectors] = {};
  decltype(Sites{} < Sites{}) above_[vectors] = {};  // -1 for every point
};

// In a few points, a site's cell is found fastest by comparing it with all.
template <class T, class Cell>
void count_points(const Search<T>& search, const T* site, std::int64_t count, Cell* cell) {
  const T last = search.x[search.nx - 1];
  for (std::int64_t start = 0; start < count; start += SiteGroup<T>::size) {
    const auto n = std::min<std::int64_t>(SiteGroup<T>::size, count - start);
    SiteGroup<T> group(site + start, n);
    for (std::int64_t i = 0; i < search.nx; ++i) group.compare(search.x[i]);
    for (int k = 0; k < n; ++k) {
      cell[start + k] = static_cast<Cell>(site[start + k] == last ? search.nx - 1 : group.count(k));
    }
  }
}

constexpr std::int64_t guide_bins(std::int64_t nx) { return 2 * nx; }
template <class T>
T guide_scale(const Search<T>& search) {
  return T(guide_bins(search.nx)) / (search.x[search.nx - 1] - search.x[0]);
}

template <class T>
Guide<T>::Guide(std::initializer_list<Search<T>*> searches, std::int64_t sites) {
  const Search<T>* hybrid = nullptr;
  for (const Search<T>* search : searches) {
    if (search->method == Method::Hybrid) hybrid = search;
  }
  constexpr std::int64_t most = 1 << 24;  // a number of both precisions
  if (!hybrid || hybrid->nx <= 16 || hybrid->nx > most || sites < hybrid->nx) return;
  const std::int64_t nx = hybrid->nx, bins = guide_bins(nx);
  const T *x = hybrid->x, scale = guide_scale(*hybrid);
  if (!(scale > 0 && scale < std::numeric_limits<T>::infinity())) return;
  points_before_ = Buffer<std::int32_t>({bins + 2});
  if (!points_before_) return;
  points_before_.clear();
  for (std::int64_t i = 0; i < nx; ++i) {
    T position = (x[i] - x[0]) * scale;
    position = position > 0 ? position : 0;
    points_before_[static_cast<std::int32_t>(position < T(bins) ? position : T(bins)) + 1] = std::int32_t(i + 1);
  }
  std::int32_t before = 0;
  std::int64_t crowd = 0;  // the points that a site would meet in its bin, if sites lay like the points
  for (std::int64_t b = 0; b < bins + 2; ++b) {
    const std::int64_t in_bin = std::max(points_before_[b] - before, 0);
    crowd += in_bin * in_bin;
    points_before_[b] = before = std::max(points_before_[b], before);
  }
  if (crowd > 4 * nx) return;
  for (Search<T>* search : searches) search->points_before = points_before_.get();
}

template <class T, class Cell>
void find_guided(const Search<T>& search, const T* site, std::int64_t count, Cell* cell) {
  const T *x = search.x, scale = guide_scale(search);
  const std::int64_t end = search.nx - 1;
  const T first = x[0], last = x[end];
  const std::int32_t* before = search.points_before;
  for (std::int64_t i = 0; i < count; ++i) {
    const T s = site[i];
    std::int64_t found = s >= last ? end + (s > last) : 0;
    if (s >= first && s < last) {
      found = std::min<std::int64_t>(before[static_cast<std::int32_t>((s - first) * scale)], end);
      for (int k = 0; k < 3; ++k) found += x[found] <= s;
      if (x[found] <= s) found = first_above(x, search.nx, s, found + 1);
    }
    cell[i] = static_cast<Cell>(found);
  }
}

// A group of sites side by side, so that their loads overlap and nothing is predicted.
template <class T, class Cell>
void find_hybrid(const Search<T>& search, const T* site, std::int64_t count, Cell* cell) {
  if (search.nx <= 16) return count_points(search, site, count, cell);
  if (search.points_before) return find_guided(search, site, count, cell);
  constexpr int group = 16;
  const Halving<T> halving(search);
  std::int64_t low[group], length[group];
  for (std::int64_t start = 0; start < count; start += group) {
    const int n = static_cast<int>(std::min<std::int64_t>(group, count - start));
    std::int64_t longest = 1;
    for (int k = 0; k < n; ++k) {
      halving.begin(site[start + k], low[k], length[k]);
      longest = std::max(longest, length[k]);
    }
    for (; longest > 1; longest -= longest / 2) {
      for (int k = 0; k < n; ++k) halving.halve(site[start + k], low[k], length[k]);
    }
    for (int k = 0; k < n; ++k) cell[start + k] = static_cast<Cell>(halving.cell(site[start + k], low[k]));
  }
}

}  // namespace qor::df
