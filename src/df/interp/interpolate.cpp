// Interpolation: blocks of sites are searched, and evaluated function by function.
#include "df/interp/evaluate.hpp"
#include "df/search/grid.hpp"
#include "df/search/search.hpp"
#include "df/task/scratch.hpp"
#include "df/task/site_blocks.hpp"
#include "df/task/threads.hpp"

namespace qor::df {
namespace {

template <class T>
using InterpCallback = std::conditional_t<std::is_same_v<T, double>, dDfInterpCallBack, sDfInterpCallBack>;

// The arguments of one call. The callbacks and their parameters stand in the order Left, Inside,
// Right, so that a Side can index both arrays.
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

  bool grid() const { return site_hint & DfSitesUniform; }
  // Only the exact request means that cells are given, while the wish for cells is one bit that
  // may come along with others.
  bool cells_given() const { return request == DfRequestAtCells; }
  bool cells_wanted() const { return request & DfRequestCells; }
};

// An integer of the caller's, in the task's width.
std::int64_t integer(const DfTask& task, const void* array, std::int64_t i) {
  // A width of 0 means 32-bit integers, any other 64-bit ones. Orders and given cells are both
  // read through here, and store_cells makes the same choice when it writes.
  return task.int_width ? static_cast<const std::int64_t*>(array)[i] : static_cast<const std::int32_t*>(array)[i];
}

// One call for many sites. run() shares the sites out among threads, blocks() walks through a
// range of them, and block() finds cells and results for at most 64 at a time. With a callback on
// some side, block() leaves the work to groups(), which collects results in scratch memory and
// then spreads them out. The search is a copy, since its scale is set here.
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
    // Entry k stands for the derivative of order k, and any nonzero entry asks for it: {1, 0, 1}
    // gives two results, the value and the second derivative.
    for (std::int64_t k = 0; k < q_.ndorder; ++k) orders_ += integer(task, q_.dorder, k) != 0;
    value_only_ = orders_ == 0;
    // Without any nonzero entry the value alone is written, which still takes one slot.
    orders_ = std::max<std::int64_t>(orders_, 1);
    if (needs_scale(search_.method)) search_.scalar = search_scale(evaluator_.points());
    const std::int64_t n = q_.count, of_site = functions_ * orders_;
    // The strides are by function, by place and by slot. With 10 sites, 2 functions and 3 orders,
    // the result of function 1 at site 4 in slot 1 stands at 30 + 4 + 10 = 44 by order, at 3 + 24
    // + 1 = 28 by site, at 1 + 24 + 2 = 27 by site and order, and at 30 + 12 + 1 = 43 by function.
    r_ = q_.result_hint == DfResultsByOrder          ? Results<T>{q_.r, n * orders_, 1, n}
         : q_.result_hint == DfResultsBySite         ? Results<T>{q_.r, orders_, of_site, 1}
         : q_.result_hint == DfResultsBySiteAndOrder ? Results<T>{q_.r, 1, of_site, functions_}
                                                     : Results<T>{q_.r, n * orders_, orders_, 1};
  }

  int run(const ThreaderTable* threading);

 private:
  // The results of a block whose sites aren't treated alike, before each goes to its place.
  std::int64_t scratch() const {
    // This is the need of one thread. The groups of a block are handled one after the other and
    // none is larger than the block, so they can share it. Other calls write straight to the
    // caller's results and need none.
    return grouped_ ? functions_ * orders_ * std::min<std::int64_t>(q_.count, block_sites) : 0;
  }

  // The order is compared with ndorder before the entry is read, so asking for an order past the
  // array's end is harmless.
  bool wanted(std::int64_t order) const {
    return value_only_ ? order == 0 : order < q_.ndorder && integer(task_, q_.dorder, order) != 0;
  }

  // Sites of a block that are treated alike, and their positions in it.
  struct Group {
    int count = 0;
    T site[block_sites];
    std::int64_t cell[block_sites];
    int position[block_sites];
  };

  // The cursor is handed to the search and kept from one block to the next of the same range. A
  // negative status stops the range.
  int block(std::int64_t first, int count, T* scratch, std::int64_t& cursor) const;
  int blocks(std::int64_t first, std::int64_t end, T* scratch) const;
  void split(const T* site, int count, std::int64_t first, Group (&groups)[3]) const;
  int groups(const T* site, int count, std::int64_t first, T* scratch, std::int64_t& cursor) const;
  DfStatus evaluate(const Places<T>& places, int count, const Results<T>& r) const;
  int call(const Group& group, Side side, T* results) const;
  void store_cells(const std::int64_t* cell, int count, const int* position, std::int64_t first) const;

  const DfTask& task_;
  const Request<T> q_;
  const Kind kind_;
  Search<T> search_;
  const Evaluator<T> evaluator_;
  const std::int64_t functions_;
  bool grouped_;             // a callback stands for some of the sites
  std::int64_t orders_ = 0;  // results for each site and function
  // No entry of dorder is nonzero, or there are no entries.
  bool value_only_;
  Results<T> r_;
};

// By place; sites that are said to be sorted are cut into three runs instead, of which a NaN joins the last.
template <class T>
void Interpolation<T>::split(const T* site, int count, std::int64_t first, Group (&groups)[3]) const {
  const T begin = evaluator_.points().first(), end = evaluator_.points().last();
  const bool sorted = search_.method == Method::Sorted && !q_.cells_given();
  int run = Left;
  for (int i = 0; i < count; ++i) {
    const T s = site[i];
    // Both ends of the partition count as inside. So does a NaN, for which both comparisons are
    // false.
    int side = begin > s ? Left : s > end ? Right : Inside;
    if (sorted) {
      // The run only moves forward, and both steps may happen at one site. With a partition from 0
      // to 10, the sites -1, 12, 5 go left, right and right: 5 is out of order and stays in the
      // run it is found in. A NaN doesn't move the run, so the sites after it are cut as if it
      // weren't there.
      if (run == Left && begin <= s) run = Inside;
      if (run == Inside && s > end) run = Right;
      side = s == s ? run : Right;
    }
    Group& group = groups[side];
    group.site[group.count] = s;
    group.position[group.count] = i;
    std::int64_t& cell = group.cell[group.count++];
    // Outside the partition the cell is known without a search, and a cell that the caller gave
    // there isn't read. Inside, nx only holds the place until the search or the next line
    // overwrites it.
    cell = side == Left ? 0 : task_.nx;
    if (side == Inside && q_.cells_given()) cell = integer(task_, q_.cell, first + i);
  }
}

template <class T>
void Interpolation<T>::store_cells(const std::int64_t* cell, int count, const int* position, std::int64_t first) const {
  for (int i = 0; i < count; ++i) {
    // A group's sites are scattered over the block, so its cells go back by position; without
    // positions they are in the block's order already.
    const std::int64_t at = first + (position ? position[i] : i);
    if (task_.int_width) {
      static_cast<std::int64_t*>(q_.cell)[at] = cell[i];
    } else {
      static_cast<std::int32_t*>(q_.cell)[at] = static_cast<std::int32_t>(cell[i]);
    }
  }
}

// Hands a group to its callback.
template <class T>
int Interpolation<T>::call(const Group& group, Side side, T* results) const {
  const std::int64_t count = group.count;
  std::int64_t piece[block_sites];
  for (int i = 0; i < count; ++i) {
    piece[i] = evaluator_.pieces().find_for_caller(group.site[i], group.cell[i], side);
  }
  // What the callback doesn't write comes out as 0. It is expected to write function by function,
  // in these site by site, and in these order by order, since groups() reads the scratch memory
  // that way.
  std::fill_n(results, functions_ * count * orders_, T(0));
  return q_.callback[side](&count, piece, group.site, results, q_.parameters[side], nullptr);
}

template <class T>
DfStatus Interpolation<T>::evaluate(const Places<T>& places, int count, const Results<T>& r) const {
  // The number of orders is looked at first: {1, 1} is refused as a derivative, while {0, 1} asks
  // for one result that isn't the value, and so for nothing that a look-up has.
  if (kind_ == Kind::LookUp) {
    if (orders_ != 1) return DfLookUpDerivative;
    if (!wanted(0)) return DfLookUpNothing;
  }
  // Just the orders 0 and 1 are wanted, so the values go to slot 0 and the slopes to slot 1.
  const bool with_slopes = orders_ == 2 && wanted(0) && wanted(1) && evaluator_.is_cubic();
  constexpr std::int64_t together = 8;  // their pieces stay in the cache until all orders are done
  for (std::int64_t j = 0, end; j < functions_; j = end) {
    end = std::min(j + together, functions_);
    if (with_slopes) {
      evaluator_.evaluate_with_slopes(places, count, j, end, r.from(j, 0, 0));
      continue;
    }
    // Slots are filled without gaps in rising order: for {1, 0, 1} order 0 goes to slot 0 and
    // order 2 to slot 1. The loop ends because orders_ counts exactly the orders that wanted()
    // accepts.
    for (std::int64_t order = 0, slot = 0; slot < orders_; ++order) {
      if (wanted(order)) evaluator_.evaluate(places, count, j, end, order, r.from(j, 0, slot++));
    }
  }
  return DfOk;
}

// The sites of a block by place, each group by its callback if there is one.
template <class T>
int Interpolation<T>::groups(const T* site, int count, std::int64_t first, T* scratch, std::int64_t& cursor) const {
  const Results<T> results = r_.from(0, first, 0);
  Group groups[3];
  split(site, count, first, groups);
  int status = DfOk;
  for (const Side side : {Left, Inside, Right}) {
    Group& group = groups[side];
    if (group.count == 0) continue;
    // Only sites inside are searched; split() has set the cells of the others to 0 or nx.
    if (side == Inside && !q_.cells_given()) {
      if (const int found = find_block(search_, group.site, group.count, group.cell, cursor); found < 0) return found;
    }
    // Cells are stored before they are clamped below, so the caller gets them as the search left
    // them.
    if (q_.cells_wanted()) store_cells(group.cell, group.count, group.position, first);
    if (!q_.r) continue;
    if (kind_ == Kind::LookUp && side != Inside) return DfNoSuchPoint;
    if (side == Inside) {  // a caller's cells, and that of a NaN, may be any
      for (int i = 0; i < group.count; ++i) group.cell[i] = std::clamp<std::int64_t>(group.cell[i], 1, task_.nx - 1);
    }
    Places<T> places;
    // This comes before the callback too, so a look-up at a site that is no point fails without
    // calling it.
    status = evaluator_.place(group.site, group.cell, group.count, places);
    if (status == DfOk && q_.callback[side]) {
      status = call(group, side, scratch);
    } else if (status == DfOk) {
      if (side == Right) evaluator_.continue_last_piece(group.site, group.count, places);
      // The same layout as a callback's, so that one loop can spread out both.
      status = evaluate(places, group.count, {scratch, group.count * orders_, orders_, 1});
    }
    if (status < 0) return status;
    // The scratch memory is read straight through, by function, site and slot, while the target
    // follows the caller's layout and the site's position in the block.
    const T* from = scratch;
    for (std::int64_t j = 0; j < functions_; ++j) {
      for (int i = 0; i < group.count; ++i) {
        const Results<T> to = results.from(j, group.position[i], 0);
        for (std::int64_t slot = 0; slot < orders_; ++slot) to.first[slot * to.by_slot] = *from++;
      }
    }
  }
  return status;
}

template <class T>
int Interpolation<T>::block(std::int64_t first, int count, T* scratch, std::int64_t& cursor) const {
  T generated[block_sites];
  const T* site = q_.site + first;
  if (q_.grid()) {
    // A uniform grid of sites is given by its description alone, so the sites of this block are
    // written out first.
    Grid<T>(Grid<T>::Interpolation, q_.site, q_.count).write(first, count, generated);
    site = generated;
  }
  const Results<T> results = r_.from(0, first, 0);
  int status = DfOk;
  if (grouped_) {
    status = groups(site, count, first, scratch, cursor);
  } else if (q_.r && search_.method == Method::Uniform && !q_.cells_wanted() && evaluator_.needs_no_cells()) {
    // On a uniform partition the pieces follow from arithmetic on the sites, and as nobody wants
    // the cells, the search is left out.
    Places<T> places;
    evaluator_.place(site, count, places);
    status = evaluate(places, count, results);
  } else {
    std::int64_t cell[block_sites];
    if (q_.cells_given()) {
      // Given cells may be any numbers, but the evaluator takes only those from 0 to nx.
      for (int i = 0; i < count; ++i)
        cell[i] = std::clamp<std::int64_t>(integer(task_, q_.cell, first + i), 0, task_.nx);
    } else {
      if (const int found = find_block(search_, site, count, cell, cursor); found < 0) return found;
      if (q_.cells_wanted()) store_cells(cell, count, nullptr, first);
    }
    // A call may ask for cells alone, without an array for results.
    if (q_.r) {
      Places<T> places;
      status = evaluator_.place(site, cell, count, places);
      if (status == DfOk) status = evaluate(places, count, results);
    }
  }
  return status;
}

template <class T>
int Interpolation<T>::blocks(std::int64_t first, std::int64_t end, T* scratch) const {
  // Each range begins its search anew, whichever thread works on it.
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
  // With 32-bit integers and a request that has nothing to do with cells, a call for no sites goes
  // on and runs one empty block.
  if (q_.count == 0 && (task_.int_width || q_.cells_given() || q_.cells_wanted())) return DfOk;
  const std::int64_t threads = q_.count > 512 ? thread_limit(threading) : 1;
  const Scratch<T, 512> all({threads, scratch()});
  if (!all) return DfNoMemory;
  // Given cells leave nothing to search, so the guide is told of no sites.
  const Guide<T> guide({&search_}, q_.cells_given() ? 0 : q_.count);
  if (threads < 2) return blocks(0, q_.count, all.get());
  const bool by_caller = grouped_ || by_callback(search_.method);
  // A rough cost, by which threads are granted: 1000 sites, 2 functions and 1 order count as 1000
  // * (4 + 4) = 8000 ns. How long a caller's function takes can't be estimated from such counts.
  const double nanoseconds = by_caller ? any_time : double(q_.count) * double(4 + 2 * functions_ * orders_);
  return run_in_blocks(threading, q_.count, threads_worth(threads, nanoseconds),
                       {.size = block_sites, .in_an_item = 5, .enough = 1},
                       [&](std::int64_t first, std::int64_t end, std::int64_t thread) {
                         // Each thread has its own stretch of the scratch memory, so blocks that
                         // run at the same time don't overwrite each other's groups.
                         return blocks(first, end, all.get() + thread * scratch());
                       });
}

// Whether a call asks for one site alone, the commonest of all, and for no more than that of a few functions.
template <class T>
bool is_one_site(const DfTask& task, const Request<T>& q, Kind kind) {
  if (q.count != 1 || !on_intervals(kind) || kind == Kind::General || q.ndorder > 4 || q.cells_wanted() || q.grid() ||
      q.search_callback) {
    return false;
  }
  // For one site the layouts by function and by site are the same, with the orders of each
  // function together. With one function all the layouts agree, so the last line doesn't ask for
  // any of them.
  const bool plain = task.ny <= 8 && !is_uniform(task) && !q.callback[Left] && !q.callback[Inside] &&
                     !q.callback[Right] && (q.result_hint == DfResultsByFunction || q.result_hint == DfResultsBySite);
  return task.ny <= 1 || plain;
}

// The shortest way to it. An order counts here only when its entry is 1, a callback writes to the results itself, and
// their layout isn't looked at.
template <class T>
int interpolate_one_site(const DfTask& task, const Request<T>& q, Search<T>& search) {
  const T site = q.site[0];
  const Points<T> points(task);
  const Side side = site < points.first() ? Left : site > points.last() ? Right : Inside;
  // Sites outside continue the first or the last piece. A NaN compares false with both ends and is
  // handled as inside.
  std::int64_t piece = side == Left ? 0 : task.nx - 2;
  if (side == Inside) {
    if (needs_scale(search.method)) search.scalar = search_scale(points);
    const std::int64_t cell = q.cells_given() ? integer(task, q.cell, 0) : find_cell(search, site);
    // The cell is clamped before 1 is taken off. With 5 points the cells 0 to 5 lead to the pieces
    // 0, 0, 1, 2, 3, 3, so a given cell can't reach past the coefficients.
    piece = std::clamp<std::int64_t>(cell, 1, task.nx - 1) - 1;
  }
  if (q.callback[side]) {
    const std::int64_t one = 1;
    return q.callback[side](&one, &piece, &site, q.r, q.parameters[side], nullptr);
  }
  const T t = site - points[piece];
  T* r = q.r;
  for (std::int64_t j = 0; j < function_count(task); ++j) {
    // Each piece has task.order coefficients: piece 3 of a cubic begins at 12. `first` remembers
    // where this function's results begin.
    const T *const c = coefficients<T>(task, j) + task.order * piece, *const first = r;
    for (std::int64_t order = 0; order < q.ndorder; ++order) {
      // A derivative of as high an order as there are coefficients vanishes: the fourth of a cubic
      // is 0. polynomial() can't be asked for it, since it begins with the highest coefficient
      // whatever the order.
      if (integer(task, q.dorder, order) == 1) *r++ = order < task.order ? polynomial(c, task.order, order, t) : T(0);
    }
    // No order was counted, so the function gets its value alone, as in the longer way.
    if (r == first) *r++ = polynomial(c, task.order, 0, t);
  }
  return DfOk;
}

// Not inlined, which would make calls for a few sites take 10 ns longer.
template <class T>
[[gnu::noinline]] int interpolate_sites(const DfTask& task, const Request<T>& q, Kind kind, const Search<T>& search,
                                        const ThreaderTable* threading) {
  return Interpolation<T>(task, q, kind, search).run(threading);
}

// Checks the arguments and picks the way. The task comes first, since all the rest reads it, and a
// nonzero status from a check ends the call before anything is evaluated.
template <class T>
int interpolate(const DfTask* task, Request<T>&& q, const ThreaderTable* threading) {
  if (!is_task_of<T>(task)) return DfNoTask;
  const bool all_callbacks = q.callback[Left] && q.callback[Inside] && q.callback[Right];
  Kind kind;
  if (const DfStatus status = find_kind(*task, all_callbacks, kind)) return status;
  // This method stands only when cells are given; otherwise choose_search() decides.
  Search<T> search = {.method = Method::Hybrid, .nx = task->nx, .x = points<T>(*task)};
  if (!q.cells_given()) {
    const DfStatus status =
        choose_search(*task, q.site_hint, q.data_hint, q.search_callback, q.search_parameters, search);
    if (status) return status;
  }
  // Has to come before is_one_site(), which compares the hint with the layouts by name.
  if (q.result_hint == 0 || q.result_hint == DfResultsSeparate) q.result_hint = DfResultsByFunction;
  const bool one_site = is_one_site(*task, q, kind);
  if (!one_site && q.result_hint != DfResultsByFunction && q.result_hint != DfResultsByOrder &&
      q.result_hint != DfResultsBySite && q.result_hint != DfResultsBySiteAndOrder) {
    return DfBadResultLayout;
  }
  // The spline itself isn't needed when callbacks answer for every side, or when only cells are
  // wanted; those calls work without this check.
  if (!all_callbacks && (q.r || !q.cells_wanted())) {
    if (const DfStatus status = check_spline(*task, kind)) return status;
  }
  if (one_site) return interpolate_one_site(*task, q, search);
  // A negative count is taken as no sites, which the sizes computed from it rely on.
  q.count = std::max<std::int64_t>(q.count, 0);
  return interpolate_sites(*task, q, kind, search, threading);
}

}  // namespace
}  // namespace qor::df

// The entry point for one precision: the letter picks the callback types that belong to T. The
// inside callback comes last among the arguments but goes in the middle of the arrays, where its
// Side looks for it.
#define QOR_PRECISION(T, t)                                                                                       \
  int32_t qor_df_kernel_##t##DFInterpolate1D(                                                                     \
      DfTask* task, int64_t request, int64_t, int64_t nsite, const T* site, int64_t site_hint, int64_t ndorder,   \
      const void* dorder, const T* data_hint, T* r, int64_t result_hint, void* cell, t##DfInterpCallBack left_cb, \
      void* left_params, t##DfInterpCallBack right_cb, void* right_params, t##DfInterpCallBack inside_cb,         \
      void* inside_params, t##DfSearchCallback search_cb, void* search_params, const ThreaderTable* threading) {  \
    return qor::df::interpolate<T>(task,                                                                          \
                                   {.request = request,                                                           \
                                    .count = nsite,                                                               \
                                    .site = site,                                                                 \
                                    .site_hint = site_hint,                                                       \
                                    .ndorder = ndorder,                                                           \
                                    .dorder = dorder,                                                             \
                                    .data_hint = data_hint,                                                       \
                                    .r = r,                                                                       \
                                    .result_hint = result_hint,                                                   \
                                    .cell = cell,                                                                 \
                                    .callback = {left_cb, inside_cb, right_cb},                                   \
                                    .parameters = {left_params, inside_params, right_params},                     \
                                    .search_callback = search_cb,                                                 \
                                    .search_parameters = search_params},                                          \
                                   threading);                                                                    \
  }
// The letter has to fit the type, because the callbacks are stored as InterpCallback<T>.
QOR_PRECISION(double, d)
QOR_PRECISION(float, s)
