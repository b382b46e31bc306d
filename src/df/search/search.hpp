// The seven ways to find the cells of many sites. They differ in where each site's search begins.
#pragma once
#include "df/search/bins.hpp"
#include "df/task/pieces.hpp"
#include "platform/buffer.hpp"

namespace qor::df {

enum class Method { Uniform, QuasiUniform, Sorted, Peak, Hybrid, UserDef, UniUserDef };

template <class T>
using SearchCallback = std::conditional_t<std::is_same_v<T, double>, dDfSearchCallback, sDfSearchCallback>;

template <class T>
struct Search {
  Method method;
  std::int64_t nx;
  const T* x;
  T scalar = 0;  // the scale of a uniform partition, the peak cell, or the scale of the bins
  std::int64_t nbins = 0;
  const DfCellBins* bins = nullptr;             // for Hybrid and Sorted; without them the whole partition is halved
  const std::int32_t* points_before = nullptr;  // see Guide
  SearchCallback<T> callback = nullptr;
  void* parameters = nullptr;
  std::int32_t* limit_side = nullptr;
};

// Chooses the method from the hints; the peak cell and the bins are ready afterwards, the scale of a uniform partition
// is left to the caller, see needs_scale.
template <class T>
DfStatus choose_search(const DfTask& task, std::int64_t site_hint, const T* data_hint, SearchCallback<T> callback,
                       void* parameters, Search<T>& search);

inline bool needs_scale(Method method) {
  return method == Method::Uniform || method == Method::QuasiUniform || method == Method::UniUserDef;
}

// Writes the cells of count sites, of 32 or 64 bits. Sorted search goes on from the cursor, which begins at 0.
template <class T, class Cell>
void find_cells(const Search<T>& search, const T* site, std::int64_t count, Cell* cell, std::int64_t& cursor);

// The cell of a single site.
template <class T>
std::int64_t find_cell(const Search<T>& search, T site);

// The scale with which interpolation and integration search a uniform or nearly uniform partition.
template <class T>
T search_scale(const Points<T>& points) {
  return points.uniform ? points.reciprocal_step : T(points.nx - 1) / (points.last() - points.first());
}

// The cells of many sites through the caller's callback, with a word for each site in which it marks its final cells.
// Returns its status; 0 when it declared all cells final.
template <class T>
int find_cells_by_callback(const Search<T>& search, const T* site, std::int64_t count, std::int64_t* cell,
                           std::uint32_t* site_done);

// By either way, for at most max_block sites. Only a callback can fail; its cells may be any.
constexpr int max_block = 128;
template <class T>
int find_block(const Search<T>& search, const T* site, int count, std::int64_t* cell, std::int64_t& cursor);

// A table for many sites, formed once a call: of bins so narrow that they hold half a point on average, how many points
// lie before each. It leaves two or three comparisons to a hybrid search. As long as it lives, the searches that it was
// made for use it. It isn't formed for fewer sites than points, nor where points crowd together.
template <class T>
class Guide {
 public:
  Guide(std::initializer_list<Search<T>*> searches, std::int64_t sites);

 private:
  Buffer<std::int32_t> points_before_;
};

inline bool by_callback(Method method) { return method == Method::UserDef || method == Method::UniUserDef; }

}  // namespace qor::df
