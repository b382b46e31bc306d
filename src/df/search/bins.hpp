// Bins of equal width over a partition. Bin b knows two points that enclose all its sites, so that a search begins
// between them.
#pragma once
#include <algorithm>
#include <cstdint>

// Point lo lies left of every site of the bin or is equal to it, point hi right of it.
struct DfCellBins {
  std::int64_t lo, hi;
};

namespace qor::df {

inline std::int64_t bin_count(std::int64_t nx) { return std::clamp<std::int64_t>(nx / 16, 16, 1024); }

// Fills bins[0..nbins+1]; returns the scale by which a site's distance from x[0] becomes its bin.
template <class T>
T fill_bins(DfCellBins* bins, std::int64_t nbins, const T* x, std::int64_t nx) {
  std::fill_n(bins, nbins + 2, DfCellBins{-1, -1});
  const T scale = T(nbins) / (x[nx - 1] - x[0]);
  bins[0].lo = 0;
  for (std::int64_t i = 1; i < nx; ++i) {
    const T position = (x[i] - x[0]) * scale;
    if (!(position >= 1 && position < T(nbins + 1))) continue;
    const auto bin = static_cast<std::int64_t>(position);
    if (bins[bin - 1].hi < 0) bins[bin - 1].hi = i;
    bins[bin + 1].lo = i;
  }
  bins[nbins - 1].hi = nx - 1;
  for (std::int64_t bin = 1; bin < nbins; ++bin) {
    if (bins[bin].lo < 0) bins[bin].lo = bins[bin - 1].lo;
  }
  for (std::int64_t bin = nbins - 2; bin >= 0; --bin) {
    if (bins[bin].hi < 0) bins[bin].hi = bins[bin + 1].hi;
  }
  bins[nbins] = bins[nbins - 1];  // for sites just below the last point that are rounded up
  return scale;
}

}  // namespace qor::df
