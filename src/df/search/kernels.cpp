// The exported searches for a block of sites, in their four forms.
#include "df/search/search.hpp"

namespace qor::df {
namespace {

// Runs the callback methods for all forms. 64-bit cells are written in place; narrower ones pass
// through a buffer on the stack, 1024 at a time. A negative status ends the work at once, with the
// cells of earlier blocks already written; otherwise the last block's status is returned.
template <class T, class Cell>
int place(const Search<T>& search, const T* site, std::int64_t count, Cell* cell, std::uint32_t* site_done) {
  // A negative count becomes 0, since it serves below as a length.
  count = std::max<std::int64_t>(count, 0);
  if constexpr (std::is_same_v<Cell, std::int64_t>) {
    return find_cells_by_callback(search, site, count, cell, site_done);
  } else {
    std::int64_t wide[1024];
    int status;
    std::int64_t first = 0;
    // The body runs at least once, so that the callback is called even for no sites, as it is with
    // 64-bit cells. 2500 sites make blocks of 1024, 1024 and 452.
    do {
      const std::int64_t n = std::min<std::int64_t>(count - first, 1024);
      status = find_cells_by_callback(search, site + first, n, wide, site_done + first);
      if (status < 0) return status;
      std::copy_n(wide, n, cell + first);
      first += n;
    } while (first < count);
    return status;
  }
}

// Cell and Cursor are separate types because the form without a suffix keeps a 64-bit cursor even
// when it writes 32-bit cells.
template <class T, class Cell, class Cursor>
int kernel(const Search<T>& search, const T* site, std::int64_t count, void* cursor, void* cell,
           std::uint32_t* site_done) {
  Cell* cells = static_cast<Cell*>(cell);
  if (by_callback(search.method)) return place(search, site, count, cells, site_done);
  const bool sorted = search.method == Method::Sorted;
  // Only sorted search reads the cursor or writes it back; for other methods the pointer is never
  // followed.
  std::int64_t at = sorted ? *static_cast<Cursor*>(cursor) : 0;
  find_cells(search, site, count, cells, at);
  if (sorted) *static_cast<Cursor*>(cursor) = static_cast<Cursor>(at);
  return DfOk;
}

}  // namespace
}  // namespace qor::df

// Only the hybrid search takes its callers' bins.
#define SEARCH(name)                                                                                                \
  {                                                                                                                 \
    .method = qor::df::Method::name, .nx = nx, .x = x, .scalar = method_scalar, .nbins = nbins,                     \
    .bins = qor::df::Method::name == qor::df::Method::Hybrid ? reinterpret_cast<const DfCellBins*>(bins) : nullptr, \
    .callback = search_cb, .parameters = search_params, .limit_side = limit_side                                    \
  }
// The name fixes the width here, so flags have no say.
#define KERNEL(T, t, name, form, Cell, Cursor)                                             \
  int32_t qor_df_kernel_##t##DF##name##Search1D##form QOR_DF_SEARCH_ARGUMENTS(T, t) {      \
    (void)datahint, (void)flags;                                                           \
    const qor::df::Search<T> search = SEARCH(name);                                        \
    return qor::df::kernel<T, Cell, Cursor>(search, site, nsite, cursor, cell, site_done); \
  }
// In the form without a suffix the two lowest bits of flags choose the width: 2 gives 32-bit
// cells, 0, 1 and 3 give 64-bit ones. Flags of 6 also mean 32 bits, as 6 & 3 is 2.
#define KERNELS(T, t, name)                                                                             \
  KERNEL(T, t, name, 32, int32_t, int32_t)                                                              \
  KERNEL(T, t, name, 64, int64_t, int64_t)                                                              \
  KERNEL(T, t, name, 64Pack, int64_t, int64_t)                                                          \
  int32_t qor_df_kernel_##t##DF##name##Search1D QOR_DF_SEARCH_ARGUMENTS(T, t) {                         \
    const qor::df::Search<T> search = SEARCH(name);                                                     \
    (void)datahint;                                                                                     \
    const bool narrow = (flags & 3) == 2;                                                               \
    return narrow ? qor::df::kernel<T, int32_t, int64_t>(search, site, nsite, cursor, cell, site_done)  \
                  : qor::df::kernel<T, int64_t, int64_t>(search, site, nsite, cursor, cell, site_done); \
  }
QOR_DF_SEARCH_METHODS(KERNELS, double, d)
QOR_DF_SEARCH_METHODS(KERNELS, float, s)
