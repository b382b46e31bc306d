// Integrals between pairs of limits: blocks of pairs are searched and integrated, function by function, or pair by pair
// when callbacks of the caller take part.
#include "df/integrate/long_ranges.hpp"
#include "df/search/grid.hpp"
#include "df/search/search.hpp"
#include "df/task/scratch.hpp"
#include "df/task/site_blocks.hpp"
#include "df/task/threads.hpp"

namespace qor::df {
namespace {

template <class T>
using IntegCallback = std::conditional_t<std::is_same_v<T, double>, dDfIntegCallBack, sDfIntegCallBack>;

// The arguments of one call. Index 0 of the limits and hints is the left limit and index 1 the
// right one, whichever is larger. The count may come in negative; integrate raises it to zero
// before Integration sees it.
template <class T>
struct Request {
  std::int64_t count;
  const T* limits[2];
  std::int64_t hints[2];
  const T* data_hints[2];
  T* r;
  std::int64_t result_hint;
  IntegCallback<T> callback[3];  // by side
  void* parameters[3];
  SearchCallback<T> search_callback;
  void* search_parameters;
};

// A pair in ascending order, its limits with their cells and pieces.
template <class T>
struct Pair : Range<T> {
  // Cell 0 or less lies left of the partition, cell nx or more lies right of it, and the cells
  // between are inside.
  std::int64_t from_cell, to_cell;
  T sign;  // -1 when the limits were exchanged

  Pair() = default;
  // The order of limits is often random, so it is an index and nothing is predicted.
  Pair(const Pieces<T>& pieces, const T (&limit)[2], const std::int64_t (&cell)[2]) {
    // Limits 5 and 2 give lower = 1, so from = 2, to = 5 and sign = -1. Equal limits count as
    // ascending. A NaN fails the comparison, so it counts as exchanged.
    const int lower = !(limit[0] <= limit[1]), upper = 1 - lower;
    this->from = limit[lower], this->to = limit[upper];
    from_cell = cell[lower], to_cell = cell[upper];
    this->first = pieces.find(this->from, from_cell), this->last = pieces.find(this->to, to_cell);
    sign = T(1 - 2 * lower);
  }
};

// The integrals of all functions between pairs of limits, that of function j for pair i at r[j * by_function + i *
// by_pair].
template <class T>
void integrate_pairs(const Integrals<T>& integrals, const LongRanges<T>& ranges, const Pair<T>* pairs, int count, T* r,
                     std::int64_t by_function, std::int64_t by_pair) {
  for (std::int64_t j = 0; j < integrals.functions(); ++j, r += by_function) {
    // The switch over the kind of spline runs once for a function, outside the loop over pairs, so
    // the inner loop works with one concrete type.
    integrals.with(j, [&](const auto& integral) {
      for (int i = 0; i < count; ++i) {
        r[i * by_pair] = pairs[i].sign * ranges.integrate(integral, j, T(0), pairs[i]);
      }
    });
  }
}

// Carries one call with many pairs or with callbacks. The run method divides the pairs among
// threads, blocks finds the cells of both limits and makes ascending pairs, and these go to
// integrate_pairs, or to integrate_parts if a callback integrates some part. Threads share the
// object, so blocks changes only its own locals and the results of its pairs.
template <class T>
class Integration {
 public:
  // Members are initialized in the order of their declaration, so with_callbacks_ must be declared
  // before integrals_, and integrals_ before functions_ and ranges_, which are made from it.
  Integration(const DfTask& task, const Request<T>& request, Kind kind, const Search<T> (&search)[2])
      : q_(request),
        kind_(kind),
        search_{search[0], search[1]},
        with_callbacks_(q_.callback[Left] || q_.callback[Right] || q_.callback[Inside]),
        integrals_(task, kind, with_callbacks_),
        functions_(integrals_.functions()),
        ranges_(integrals_) {
    // With 100 pairs and 3 functions, function 2 of pair 5 goes to r[2 * 100 + 5] = r[205] when a
    // function's results lie together, and to r[2 + 5 * 3] = r[17] otherwise. A hint of zero takes
    // the second layout.
    const bool function_first = q_.result_hint == DfResultsByFunction || q_.result_hint == DfResultsSeparate;
    by_function_ = function_first ? q_.count : 1;
    by_pair_ = function_first ? 1 : functions_;
    for (Search<T>& s : search_) {
      if (needs_scale(s.method)) s.scalar = search_scale(integrals_.points());
    }
  }
  int run(const ThreaderTable* threading);

 private:
  T& result(std::int64_t function, std::int64_t pair) const { return q_.r[function * by_function_ + pair * by_pair_]; }
  int integrate_parts(const Pair<T>& pair, std::int64_t at, T* own, int status) const;
  int blocks(std::int64_t first, std::int64_t end, T* own) const;

  const Request<T> q_;
  const Kind kind_;
  Search<T> search_[2];
  const bool with_callbacks_;
  const Integrals<T> integrals_;
  const std::int64_t functions_;
  const LongRanges<T> ranges_;
  std::int64_t by_function_, by_pair_;  // how far results lie apart
};

// The piece that goes on right of the partition. A step function from the right has the last point's value there; only
// beside callbacks doubles go on with its last step.
template <class T>
std::int64_t piece_on_the_right(Kind kind, std::int64_t nx) {
  if (kind == Kind::StepRight) return std::is_same_v<T, double> ? nx - 2 : nx - 1;
  // Steps from the left and pieces around points number one for each point, the others one for
  // each interval. With nx = 5 the last piece is 4 or 3.
  return kind == Kind::StepLeft || kind == Kind::Knots ? nx - 1 : nx - 2;
}

// All functions between one pair of limits: the parts left of the partition, right of it and inside it. `own` takes
// what a callback writes. Returns the status of the last callback, or the one given when none is called.
template <class T>
int Integration<T>::integrate_parts(const Pair<T>& pair, std::int64_t at, T* own, int status) const {
  const Points<T>& x = integrals_.points();
  const std::int64_t nx = x.nx;
  const T begin = x.first(), end = x[nx - 1];
  // Since the pair ascends, the lower cell alone decides about the left part and the upper cell
  // about the right. The entries are indexed by Side, so their order is left, inside, right, as in
  // Request::callback. With nx = 5, cells 0 and 5 take all three parts, cells 2 and 3 only the
  // inside.
  const bool taken[] = {pair.from_cell <= 0, pair.to_cell > 0 && pair.from_cell < nx, pair.to_cell >= nx};
  // The parts are added to the results, so these must begin at zero.
  for (std::int64_t j = 0; j < functions_; ++j) result(j, at) = 0;
  for (const Side side : {Left, Right, Inside}) {
    if (!taken[side]) continue;
    T from = pair.from, to = pair.to;
    // On a partition from 0 to 10, limits -1 and 12 are cut into -1 to 0, 10 to 12 and 0 to 10.
    // Where a cell and the comparison with an end disagree, the outer min and max on the right and
    // inside leave an empty part instead of a reversed one.
    if (side == Left) to = std::min(to, begin);
    if (side == Right) from = std::min(std::max(from, end), to);
    if (side == Inside) from = std::max(from, begin), to = std::max(std::min(to, end), from);
    if (q_.callback[side]) {
      const std::int64_t one = 1;
      const std::int64_t from_cell = side == Right ? nx : pair.from_cell, to_cell = side == Left ? 0 : pair.to_cell;
      // Cleared before each call, so that a function the callback leaves out adds nothing instead
      // of the previous part's value.
      std::fill_n(own, functions_, T(0));
      status = q_.callback[side](&one, &from_cell, &from, &to_cell, &to, own, q_.parameters[side], nullptr);
      // A negative status ends the pair at once, with its results partly summed and without their
      // sign. Other values let the work go on, and the next callback's status replaces them.
      if (status < 0) return status;
      for (std::int64_t j = 0; j < functions_; ++j) result(j, at) += own[j];
      continue;
    }
    // Outside the partition both ends belong to one piece, which is simply continued; inside, the
    // pieces found for the pair hold.
    Range<T> range = {from, to, pair.first, pair.last};
    if (side == Left) range.first = range.last = 0;
    if (side == Right) range.first = range.last = piece_on_the_right<T>(kind_, nx);
    if (side == Inside && kind_ == Kind::StepRight) {  // up to the last point, which has a value of its own
      range.first = std::min(range.first, nx - 2);
      range.last = std::min(range.last, nx - 2);
    }
    for (std::int64_t j = 0; j < functions_; ++j) {
      T& sum = result(j, at);
      // The sum so far goes in as the starting value, so the order of the parts also decides the
      // rounding.
      integrals_.with(j, [&](const auto& integral) { sum = ranges_.integrate(integral, j, sum, range); });
    }
  }
  // The sign comes last and covers the callbacks' parts too, since they were given ascending
  // limits.
  for (std::int64_t j = 0; j < functions_; ++j) result(j, at) *= pair.sign;
  return status;
}

template <class T>
int Integration<T>::blocks(std::int64_t first, std::int64_t end, T* own) const {
  // Kept from block to block, one for each side, and handed to every find_block of this call.
  std::int64_t cursor[2] = {};
  int status = DfOk;
  for (int count; first < end; first += count) {
    count = static_cast<int>(std::min<std::int64_t>(end - first, max_block));
    T generated[2][max_block];
    std::int64_t cell[2][max_block];
    const T* limit[2];
    for (const int side : {0, 1}) {
      limit[side] = q_.limits[side] + first;
      // The grid is set up over all limits of the call, and first only picks the place in it, so
      // the division into blocks doesn't change its definition.
      if (q_.hints[side] & DfSitesUniform) {
        Grid<T>(Grid<T>::Integration, q_.limits[side], q_.count).write(first, count, generated[side]);
        limit[side] = generated[side];
      }
      std::int32_t limit_side = side;
      // A copy, because other threads read search_ at the same time, and because limit_side points
      // to a local that ends with this turn of the loop.
      Search<T> search = search_[side];
      search.limit_side = &limit_side;
      const int found = find_block(search, limit[side], count, cell[side], cursor[side]);
      if (found < 0) return found;
    }
    Pair<T> pairs[max_block];
    // A pair from piece 2 to piece 7 adds 5, one within a single piece adds nothing.
    std::int64_t gone_over = 0;
    for (int i = 0; i < count; ++i) {
      pairs[i] = {integrals_.pieces(), {limit[0][i], limit[1][i]}, {cell[0][i], cell[1][i]}};
      gone_over += std::max<std::int64_t>(pairs[i].last - pairs[i].first, 0);
    }
    ranges_.expect(gone_over);

    if (with_callbacks_) {
      // Starts anew with each block, so without an error the caller gets the status left by the
      // last block. A pair that calls no callback passes on the status of the pair before it.
      status = DfOk;
      for (int i = 0; i < count; ++i) {
        status = integrate_parts(pairs[i], first + i, own, status);
        if (status < 0) return status;
      }
      continue;
    }
    // The pointer is moved to pair `first`, so pair i of the block lands at first + i in either
    // layout.
    integrate_pairs(integrals_, ranges_, pairs, count, &result(0, first), by_function_, by_pair_);
  }
  return status;
}

// How many pairs are shared out at all. Sorted limits are found so fast that threads pay later.
std::int64_t pairs_for_threads(Method method) {
  switch (method) {
    case Method::Uniform:
    case Method::Hybrid:
      return 256;
    case Method::QuasiUniform:
      return 384;
    case Method::Peak:
      return 512;
    default:
      return 640;
  }
}

template <class T>
int Integration<T>::run(const ThreaderTable* threading) {
  // The side that needs more pairs decides: with thresholds 256 and 640, a call with 639 pairs
  // stays on one thread.
  const std::int64_t worthwhile = std::max(pairs_for_threads(search_[0].method), pairs_for_threads(search_[1].method));
  const std::int64_t threads = q_.count < worthwhile ? 1 : thread_limit(threading);
  const Scratch<T, 128> own({threads, with_callbacks_ ? functions_ : 0});  // for each thread what a callback writes
  if (!own) return DfNoMemory;
  // Each pair has two limits to find, hence twice the count. The guide isn't named again but lives
  // until run returns, past the last search.
  const Guide<T> guide({&search_[0], &search_[1]}, 2 * q_.count);
  if (threads < 2) return blocks(0, q_.count, own.get());
  const bool by_caller = with_callbacks_ || by_callback(search_[0].method);
  // Without callbacks, 1000 pairs of 3 functions are estimated at 1000 * (10 + 60) = 70000
  // nanoseconds. The time of a caller's function can't be estimated this way.
  const double nanoseconds = by_caller ? any_time : double(q_.count) * double(10 + 20 * functions_);
  return run_in_blocks(threading, q_.count, threads_worth(threads, nanoseconds),
                       {.size = max_block, .in_an_item = 8, .enough = threads},
                       [&](std::int64_t first, std::int64_t end, std::int64_t thread) {
                         return blocks(first, end, own.get() + thread * functions_);
                       });
}

// One pair alone, the shortest way.
template <class T>
void integrate_one_pair(const DfTask& task, const Request<T>& q, Kind kind, Search<T> (&search)[2]) {
  const Integrals<T> integrals(task, kind, false);
  const T limit[] = {q.limits[0][0], q.limits[1][0]};
  std::int64_t cell[2];
  for (const int side : {0, 1}) {
    if (needs_scale(search[side].method)) search[side].scalar = search_scale(integrals.points());
    cell[side] = find_cell(search[side], limit[side]);
  }
  const Pair<T> pair(integrals.pieces(), limit, cell);
  // With a single pair both layouts put function j at r[j], so the result hint doesn't matter
  // here.
  integrate_pairs(integrals, LongRanges<T>(integrals), &pair, 1, q.r, 1, 1);
}

template <class T>
int integrate(const DfTask* task, Request<T> q, const ThreaderTable* threading) {
  if (!is_task_of<T>(task)) return DfNoTask;
  const bool all_callbacks = q.callback[Left] && q.callback[Right] && q.callback[Inside];
  Kind kind;
  if (const DfStatus status = find_kind(*task, all_callbacks, kind)) return status;
  if (kind == Kind::LookUp) return DfBadSplineType;
  Search<T> search[2];
  for (const int side : {0, 1}) {
    const DfStatus status =
        choose_search(*task, q.hints[side], q.data_hints[side], q.search_callback, q.search_parameters, search[side]);
    if (status) return status;
  }
  if (q.result_hint != 0 && q.result_hint != DfResultsByFunction && q.result_hint != DfResultsByOrder &&
      q.result_hint != DfResultsSeparate) {
    return DfBadIntegralLayout;
  }
  // When callbacks take all three parts, integrate_parts never reads coefficients, so a spline of
  // a kind that has them needn't be checked.
  if (!all_callbacks || !has_coefficients(kind)) {
    if (const DfStatus status = check_spline(*task, kind)) return status;
  }
  // A search callback also rules out the short way, which uses the result of find_cell without
  // testing it for a negative status.
  const bool callbacks = q.callback[Left] || q.callback[Right] || q.callback[Inside] || q.search_callback;
  if (q.count == 1 && !callbacks) return integrate_one_pair(*task, q, kind, search), DfOk;
  // A negative count becomes an empty call: the checks above still apply, but no result is
  // written.
  q.count = std::max<std::int64_t>(q.count, 0);
  return Integration<T>(*task, q, kind, search).run(threading);
}

}  // namespace
}  // namespace qor::df

// The callbacks arrive as left, right, inside but are stored as left, inside, right, in the order
// of Side; their parameters must follow the same order.
#define QOR_PRECISION(T, t)                                                                                      \
  int32_t qor_df_kernel_##t##DFIntegrate1D(                                                                      \
      DfTask* task, int64_t, int64_t nlim, const T* left, int64_t left_hint, const T* right, int64_t right_hint, \
      const T* left_data_hint, const T* right_data_hint, T* r, int64_t result_hint, t##DfIntegCallBack left_cb,  \
      void* left_params, t##DfIntegCallBack right_cb, void* right_params, t##DfIntegCallBack inside_cb,          \
      void* inside_params, t##DfSearchCallback search_cb, void* search_params, const ThreaderTable* threading) { \
    return qor::df::integrate<T>(task,                                                                           \
                                 {.count = nlim,                                                                 \
                                  .limits = {left, right},                                                       \
                                  .hints = {left_hint, right_hint},                                              \
                                  .data_hints = {left_data_hint, right_data_hint},                               \
                                  .r = r,                                                                        \
                                  .result_hint = result_hint,                                                    \
                                  .callback = {left_cb, inside_cb, right_cb},                                    \
                                  .parameters = {left_params, inside_params, right_params},                      \
                                  .search_callback = search_cb,                                                  \
                                  .search_parameters = search_params},                                           \
                                 threading);                                                                     \
  }
QOR_PRECISION(double, d)
QOR_PRECISION(float, s)
