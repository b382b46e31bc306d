// Interpolation: blocks of sites are searched, evaluated and laid out.
#include "df/interp/evaluate.hpp"
#include "df/search/search.hpp"
#include "df/task/blocks.hpp"
#include "df/task/scratch.hpp"

namespace qor::df {
namespace {

template <class T>
using InterpCallback = std::conditional_t<std::is_same_v<T, double>, dDfInterpCallBack, sDfInterpCallBack>;

enum Side { Left, Inside, Right };

template <class T>
struct Request {
  std::int64_t request, count;
  const T* site;
  std::int64_t site_hint, ndorder;
  const void* dorder;
  const T* data_hint;
  T* r;
  std::int64_t result_hint;
  void* cell;
  InterpCallback<T> callback[3];  // by side
  void* parameters[3];
  SearchCallback<T> search_callback;
  void* search_parameters;
};

template <class T>
class Interpolation {
 public:
  Interpolation(const DfTask& task, const Request<T>& request, Kind kind, const Search<T>& search)
      : task_(task),
        q_(request),
        kind_(kind),
        search_(search),
        evaluator_(task, kind),
        functions_(function_count(task)) {
    grouped_ = q_.callback[Left] || q_.callback[Inside] || q_.callback[Right];
    for (std::int64_t k = 0; k < q_.ndorder; ++k) orders_ += integer(q_.dorder, k) != 0;
    value_only_ = orders_ == 0;
    orders_ = std::max<std::int64_t>(orders_, 1);
    if (needs_scale(search_.method)) search_.scalar = search_scale(evaluator_.points());
    if (grid()) step_ = q_.count > 1 ? (q_.site[1] - q_.site[0]) / T(q_.count - 1) : 0;
  }

  int run(const ThreaderTable* threading);
  int one_site();

 private:
  bool grid() const { return q_.site_hint & DfSitesUniform; }
  bool cells_given() const { return q_.request == DfRequestAtCells; }
  bool cells_wanted() const { return q_.request & DfRequestCells; }
  bool direct() const { return q_.result_hint == DfResultsByFunction; }
  // A block's results where they can't be written to their place at once: those to be laid out otherwise, and what a
  // callback writes.
  std::int64_t results() const { return functions_ * orders_ * std::min<std::int64_t>(q_.count, block_sites); }
  std::int64_t staged() const { return direct() ? 0 : results(); }
  std::int64_t scratch() const { return staged() + (grouped_ ? results() : 0); }

  std::int64_t integer(const void* array, std::int64_t i) const {
    return task_.int_width ? static_cast<const std::int64_t*>(array)[i] : static_cast<const std::int32_t*>(array)[i];
  }
  bool wanted(std::int64_t order) const {
    return value_only_ ? order == 0 : order < q_.ndorder && integer(q_.dorder, order) != 0;
  }

  // Where a block's results go: function j, site i and slot m at values[j * stride + i * orders + m].
  struct Target {
    T* values;
    std::int64_t stride;
  };
  // Sites of a block that are treated alike, and their positions in it.
  struct Group {
    int count = 0;
    T site[block_sites];
    std::int64_t cell[block_sites];
    int position[block_sites];
  };

  int block(std::int64_t first, int count, T* scratch, std::int64_t& cursor) const;
  int blocks(std::int64_t first, std::int64_t end, T* scratch) const;
  void split(const T* site, int count, std::int64_t first, Group (&groups)[3]) const;
  int evaluate(const T* site, const std::int64_t* cell, int count, const int* position, Side side, Target target) const;
  int call(const Group& group, Side side, const Places<T>& places, T* results, Target target) const;
  void store_cells(const std::int64_t* cell, int count, const int* position, std::int64_t first) const;
  void lay_out(std::int64_t first, int count, const T* staging) const;

  const DfTask& task_;
  const Request<T> q_;
  const Kind kind_;
  Search<T> search_;
  const Evaluator<T> evaluator_;
  const std::int64_t functions_;
  bool grouped_;             // a callback stands for some of the sites
  std::int64_t orders_ = 0;  // results for each site and function
  bool value_only_;
  T step_ = 0;  // between sites that are given by their ends
};

// By place; sites that are said to be sorted are cut into three runs instead.
template <class T>
void Interpolation<T>::split(const T* site, int count, std::int64_t first, Group (&groups)[3]) const {
  const T begin = evaluator_.points().first(), end = evaluator_.points().last();
  const bool sorted = search_.method == Method::Sorted && !cells_given();
  int run = Left;
  for (int i = 0; i < count; ++i) {
    const T s = site[i];
    int side = begin > s ? Left : s > end ? Right : Inside;
    if (sorted) {
      if (run == Left && !(begin > s)) run = Inside;
      if (run == Inside && !(s <= end)) run = Right;
      side = run;
    }
    Group& group = groups[side];
    group.site[group.count] = s;
    group.position[group.count] = i;
    std::int64_t& cell = group.cell[group.count++];
    cell = side == Left ? 0 : task_.nx;
    if (side == Inside && cells_given()) cell = integer(q_.cell, first + i);
  }
}

template <class T>
void Interpolation<T>::store_cells(const std::int64_t* cell, int count, const int* position, std::int64_t first) const {
  for (int i = 0; i < count; ++i) {
    const std::int64_t at = first + (position ? position[i] : i);
    if (task_.int_width) {
      static_cast<std::int64_t*>(q_.cell)[at] = cell[i];
    } else {
      static_cast<std::int32_t*>(q_.cell)[at] = static_cast<std::int32_t>(cell[i]);
    }
  }
}

// Hands a group to its callback, which sees pieces; those of step functions and look-ups need a word of their own.
template <class T>
int Interpolation<T>::call(const Group& group, Side side, const Places<T>& places, T* results, Target target) const {
  const std::int64_t count = group.count;
  std::int64_t piece[block_sites];
  for (int i = 0; i < count; ++i) {
    piece[i] = kind_ == Kind::LookUp                      ? group.cell[i]
               : kind_ == Kind::StepLeft && side != Right ? std::max<std::int64_t>(group.cell[i] - 1, 0)
                                                          : places.index[i];
  }
  std::fill_n(results, functions_ * count * orders_, T(0));
  const int status = q_.callback[side](&count, piece, group.site, results, q_.parameters[side], nullptr);
  for (std::int64_t j = 0; j < functions_; ++j) {
    for (std::int64_t i = 0; i < count; ++i) {
      std::copy_n(results + (j * count + i) * orders_, orders_,
                  target.values + j * target.stride + group.position[i] * orders_);
    }
  }
  return status;
}

template <class T>
int Interpolation<T>::evaluate(const T* site, const std::int64_t* cell, int count, const int* position, Side side,
                               Target target) const {
  Places<T> places;
  if (const DfStatus status = evaluator_.place(site, cell, count, places)) return status;
  if (grouped_ && side == Right) evaluator_.continue_last_piece(site, count, places);
  if (kind_ == Kind::LookUp) {
    if (orders_ != 1) return DfLookUpDerivative;
    if (!wanted(0)) return DfLookUpNothing;
  }
  const std::int64_t known = std::max<std::int64_t>(value_only_ ? 1 : q_.ndorder, 1);
  for (std::int64_t j = 0; j < functions_; ++j) {
    T* values = target.values + j * target.stride;
    for (std::int64_t order = 0, slot = 0; order < known && slot < orders_; ++order) {
      if (!wanted(order)) continue;
      T result[block_sites];
      if (!evaluator_.evaluate(places, count, j, order, result)) break;
      for (int i = 0; i < count; ++i) values[(position ? position[i] : i) * orders_ + slot] = result[i];
      ++slot;
    }
  }
  return DfOk;
}

template <class T>
void Interpolation<T>::lay_out(std::int64_t first, int count, const T* staging) const {
  for (std::int64_t j = 0; j < functions_; ++j) {
    for (std::int64_t i = 0; i < count; ++i) {
      for (std::int64_t m = 0; m < orders_; ++m) {
        const std::int64_t site = first + i;
        const std::int64_t at = q_.result_hint == DfResultsByOrder  ? (j * orders_ + m) * q_.count + site
                                : q_.result_hint == DfResultsBySite ? (site * functions_ + j) * orders_ + m
                                                                    : (site * orders_ + m) * functions_ + j;
        q_.r[at] = *staging++;
      }
    }
  }
}

template <class T>
int Interpolation<T>::block(std::int64_t first, int count, T* scratch, std::int64_t& cursor) const {
  T generated[block_sites];
  const T* site = q_.site + first;
  if (grid()) {
    for (int i = 0; i < count; ++i) generated[i] = (T(i) + T(first)) * step_ + q_.site[0];
    site = generated;
  }
  Target target = {q_.r + first * orders_, q_.count * orders_};
  if (!direct()) target = {scratch, count * orders_};
  if (q_.r) {
    for (std::int64_t j = 0; j < functions_; ++j) std::fill_n(target.values + j * target.stride, count * orders_, T(0));
  }

  int status = DfOk;
  if (!grouped_) {
    std::int64_t cell[block_sites];
    if (cells_given()) {
      for (int i = 0; i < count; ++i) cell[i] = std::clamp<std::int64_t>(integer(q_.cell, first + i), 0, task_.nx);
    } else {
      if (const int found = find_block(search_, site, count, cell, cursor); found < 0) return found;
      if (cells_wanted()) store_cells(cell, count, nullptr, first);
    }
    if (q_.r) status = evaluate(site, cell, count, nullptr, Inside, target);
  } else {
    Group groups[3];
    split(site, count, first, groups);
    for (const Side side : {Left, Inside, Right}) {
      Group& group = groups[side];
      if (group.count == 0) continue;
      if (side == Inside && !cells_given()) {
        if (const int found = find_block(search_, group.site, group.count, group.cell, cursor); found < 0) return found;
      }
      if (cells_wanted()) store_cells(group.cell, group.count, group.position, first);
      if (!q_.r) continue;
      if (kind_ == Kind::LookUp && side != Inside) return DfNoSuchPoint;
      if (side == Inside) {  // a caller's cells, and that of a NaN, may be any
        for (int i = 0; i < group.count; ++i) group.cell[i] = std::clamp<std::int64_t>(group.cell[i], 1, task_.nx - 1);
      }
      if (q_.callback[side]) {
        Places<T> places;
        status = evaluator_.place(group.site, group.cell, group.count, places);
        if (status == DfOk) status = call(group, side, places, scratch + staged(), target);
      } else {
        status = evaluate(group.site, group.cell, group.count, group.position, side, target);
      }
      if (status < 0) return status;
    }
  }
  if (status >= 0 && q_.r && !direct()) lay_out(first, count, scratch);
  return status;
}

template <class T>
int Interpolation<T>::blocks(std::int64_t first, std::int64_t end, T* scratch) const {
  std::int64_t cursor = 0;
  int status = DfOk;
  do {  // a caller's search is asked even for no site
    const int count = static_cast<int>(std::min<std::int64_t>(end - first, block_sites));
    status = block(first, count, scratch, cursor);
    first += count;
  } while (status >= 0 && first < end);
  return status;
}

template <class T>
int Interpolation<T>::run(const ThreaderTable* threading) {
  if (q_.count == 0 && (task_.int_width || cells_given() || cells_wanted())) return DfOk;
  const std::int64_t threads = q_.count > 512 ? thread_limit(threading) : 1;
  const Scratch<T, 512> all({threads, scratch()});
  if (!all) return DfNoMemory;
  if (threads < 2) return blocks(0, q_.count, all.get());
  return run_in_blocks(threading, q_.count, threads, block_sites, 5, 1,
                       [&](std::int64_t first, std::int64_t end, std::int64_t thread) {
                         return blocks(first, end, all.get() + thread * scratch());
                       });
}

// One site of one function, the shortest way. An order counts here only when its entry is 1, and a callback writes to
// the results itself.
template <class T>
int Interpolation<T>::one_site() {
  const T site = q_.site[0];
  const Points<T>& points = evaluator_.points();
  const Side side = site < points.first() ? Left : site > points.last() ? Right : Inside;
  std::int64_t cell = side == Left ? 0 : task_.nx, cursor = 0;
  if (side == Inside) {
    if (cells_given()) {
      cell = integer(q_.cell, 0);
    } else {
      find_cells(search_, &site, 1, &cell, cursor);
    }
    cell = std::clamp<std::int64_t>(cell, 1, task_.nx - 1);
  }
  Places<T> places;
  evaluator_.place(&site, &cell, 1, places);
  if (q_.callback[side]) {
    const std::int64_t one = 1;
    return q_.callback[side](&one, places.index, &site, q_.r, q_.parameters[side], nullptr);
  }
  T* r = q_.r;
  for (std::int64_t order = 0; order < q_.ndorder; ++order) {
    if (integer(q_.dorder, order) != 1) continue;
    *r = 0;
    evaluator_.evaluate(places, 1, 0, order, r++);
  }
  if (r == q_.r) evaluator_.evaluate(places, 1, 0, 0, r);
  return DfOk;
}

template <class T>
int interpolate(const DfTask* task, Request<T> q, const ThreaderTable* threading) {
  if (!task) return DfNoTask;
  const bool all_callbacks = q.callback[Left] && q.callback[Inside] && q.callback[Right];
  Kind kind;
  if (const DfStatus status = find_kind(*task, all_callbacks, kind)) return status;
  Search<T> search = {.method = Method::Hybrid, .nx = task->nx, .x = points<T>(*task)};
  if (q.request != DfRequestAtCells) {
    const DfStatus status =
        choose_search(*task, q.site_hint, q.data_hint, q.search_callback, q.search_parameters, search);
    if (status) return status;
  }
  q.count = std::max<std::int64_t>(q.count, 0);
  const bool one_site = q.count == 1 && !(q.request & DfRequestCells) && !(q.site_hint & DfSitesUniform) &&
                        kind <= Kind::Cubic && q.ndorder <= 4 && task->ny <= 1 && !q.search_callback;
  if (!one_site) {
    if (q.result_hint == 0 || q.result_hint == DfResultsSeparate) q.result_hint = DfResultsByFunction;
    if (q.result_hint != DfResultsByFunction && q.result_hint != DfResultsByOrder && q.result_hint != DfResultsBySite &&
        q.result_hint != DfResultsBySiteAndOrder) {
      return DfBadResultLayout;
    }
  }
  if (!all_callbacks && (q.r || !(q.request & DfRequestCells))) {
    if (const DfStatus status = check_spline(*task, kind)) return status;
  }
  Interpolation<T> interpolation(*task, q, kind, search);
  return one_site ? interpolation.one_site() : interpolation.run(threading);
}

}  // namespace
}  // namespace qor::df

#define QOR_PRECISION(T, t)                                                                                       \
  int32_t qor_df_kernel_##t##DFInterpolate1D(                                                                     \
      DfTask* task, int64_t request, int64_t, int64_t nsite, const T* site, int64_t site_hint, int64_t ndorder,   \
      const void* dorder, const T* data_hint, T* r, int64_t result_hint, void* cell, t##DfInterpCallBack left_cb, \
      void* left_params, t##DfInterpCallBack right_cb, void* right_params, t##DfInterpCallBack inside_cb,         \
      void* inside_params, t##DfSearchCallback search_cb, void* search_params, const ThreaderTable* threading) {  \
    return qor::df::interpolate<T>(task,                                                                          \
                                   {request,                                                                      \
                                    nsite,                                                                        \
                                    site,                                                                         \
                                    site_hint,                                                                    \
                                    ndorder,                                                                      \
                                    dorder,                                                                       \
                                    data_hint,                                                                    \
                                    r,                                                                            \
                                    result_hint,                                                                  \
                                    cell,                                                                         \
                                    {left_cb, inside_cb, right_cb},                                               \
                                    {left_params, inside_params, right_params},                                   \
                                    search_cb,                                                                    \
                                    search_params},                                                               \
                                   threading);                                                                    \
  }
QOR_PRECISION(double, d)
QOR_PRECISION(float, s)
