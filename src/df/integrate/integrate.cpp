// Integrals between pairs of limits: blocks of pairs are searched and integrated, function by function, or pair by pair
// when callbacks of the caller take part.
#include "df/integrate/integrals.hpp"
#include "df/search/search.hpp"
#include "df/task/blocks.hpp"
#include "df/task/scratch.hpp"

namespace qor::df {
namespace {

template <class T>
using IntegCallback = std::conditional_t<std::is_same_v<T, double>, dDfIntegCallBack, sDfIntegCallBack>;

enum Side { Left, Right, Inside };  // the order in which the parts of a pair are added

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
struct Pair {
  T from, to;
  std::int64_t from_cell, to_cell;
  std::int64_t first, last;
  bool reversed;
};

template <class T>
class Integration {
 public:
  Integration(const DfTask& task, const Request<T>& request, Kind kind, const Search<T> (&search)[2])
      : task_(task),
        q_(request),
        kind_(kind),
        search_{search[0], search[1]},
        pieces_(task, kind),
        functions_(function_count(task)),
        with_callbacks_(q_.callback[Left] || q_.callback[Right] || q_.callback[Inside]) {
    for (const int side : {0, 1}) {
      if (needs_scale(search_[side].method)) search_[side].scalar = search_scale(pieces_.points());
      if (grid(side) && q_.count > 1) step_[side] = (q_.limits[side][1] - q_.limits[side][0]) / T(q_.count - 1);
    }
  }
  int run(const ThreaderTable* threading);

 private:
  bool grid(int side) const { return q_.hints[side] & DfSitesUniform; }
  T& result(std::int64_t function, std::int64_t pair) const {
    const bool by_function = q_.result_hint == DfResultsByFunction || q_.result_hint == DfResultsSeparate;
    return q_.r[by_function ? function * q_.count + pair : pair * functions_ + function];
  }
  Function<T> function(std::int64_t j) const {
    const bool pieces = has_coefficients(kind_) && task_.coeff.at;
    return {pieces_,         pieces ? coefficients<T>(task_, j) : nullptr,
            task_.order,     has_coefficients(kind_) ? Values<T>{} : values<T>(task_, j),
            with_callbacks_, peaks_known_};
  }

  Pair<T> pair(T left, T right, std::int64_t left_cell, std::int64_t right_cell) const;
  T integrate(const auto& sums, std::int64_t function, const Pair<T>& pair) const;
  int integrate_parts(const Pair<T>& pair, std::int64_t at, T* own, int status) const;
  int blocks(std::int64_t first, std::int64_t end, T* own) const;
  bool find_peaks();

  const DfTask& task_;
  const Request<T> q_;
  const Kind kind_;
  Search<T> search_[2];
  const Pieces<T> pieces_;
  const std::int64_t functions_;
  const bool with_callbacks_;
  T step_[2] = {};  // between limits that are given by their ends

  // Where both limits gather around a peak each, every function's integral between the peaks is formed once: from the
  // start of peak_[0] to that of peak_[1], and with the pieces on either side of these.
  bool peaks_known_ = false;
  std::int64_t peak_[2] = {};
  struct PeakSums {
    T inner, outer;
  };
  Buffer<PeakSums> peak_sums_;
};

template <class T>
Pair<T> Integration<T>::pair(T left, T right, std::int64_t left_cell, std::int64_t right_cell) const {
  const bool reversed = !(left <= right);
  if (reversed) std::swap(left, right), std::swap(left_cell, right_cell);
  return {left, right, left_cell, right_cell, pieces_.find(left, left_cell), pieces_.find(right, right_cell), reversed};
}

template <class T>
T Integration<T>::integrate(const auto& sums, std::int64_t function, const Pair<T>& pair) const {
  const std::int64_t p = pair.first, q = pair.last, a = peak_[0], b = peak_[1];
  if (p >= q) return sums.between(T(0), p, pair.from, pair.to);
  if (peaks_known_ && p < a - 1 && q > b) {
    const T outside = sums.run(sums.lower(T(0), p, pair.from), p + 1, a - 2);
    return sums.upper(sums.run(outside + peak_sums_[function].outer, b + 1, q - 1), q, pair.to);
  }
  if (peaks_known_ && ((p < a && q >= b) || std::abs(p - a) + std::abs(q - b) <= b - a)) {
    const T before = p < a ? sums.run(sums.lower(T(0), p, pair.from), p + 1, a - 1)
                           : -sums.run(sums.upper(T(0), p, pair.from), a, p - 1);
    const T sum = before + peak_sums_[function].inner;
    return q >= b ? sums.upper(sums.run(sum, b, q - 1), q, pair.to)
                  : sum - sums.run(sums.lower(T(0), q, pair.to), q + 1, b - 1);
  }
  return sums.upper(sums.run(sums.lower(T(0), p, pair.from), p + 1, q - 1), q, pair.to);
}

template <class T>
bool Integration<T>::find_peaks() {
  const T *left = q_.data_hints[0], *right = q_.data_hints[1];
  const std::int64_t nx = task_.nx;
  const bool useful = nx >= 6 && !with_callbacks_ && !is_uniform(task_) && left && right && left[1] == 1 &&
                      right[1] == 1 && std::abs(left[4] - right[4]) > 3 && std::min(left[4], right[4]) >= 0 &&
                      std::max(left[4], right[4]) <= T(nx) && kind_ != Kind::Knots && has_coefficients(kind_);
  if (!useful) return true;
  const T low = std::min(left[4], right[4]), high = std::max(left[4], right[4]);
  const std::int64_t a = low > 1 ? static_cast<std::int64_t>(low) : 2,
                     b = std::min(static_cast<std::int64_t>(high), nx - 2) - 1;
  if (b - a < 3) return true;
  peak_sums_ = Buffer<PeakSums>({functions_});
  if (!peak_sums_) return false;
  const T* x = points<T>(task_);
  for (std::int64_t j = 0; j < functions_; ++j) {
    with_integral(kind_, function(j), [&](const auto& sums) {
      const T inner = sums.run(sums.lower(T(0), a, x[a]), a + 1, b - 1);
      peak_sums_[j] = {inner, (inner + sums.lower(T(0), a - 1, x[a - 1])) + sums.lower(T(0), b, x[b])};
    });
  }
  peak_[0] = a;
  peak_[1] = b;
  peaks_known_ = true;
  return true;
}

// All functions between one pair of limits: the parts left of the partition, right of it and inside it. `own` takes
// what a callback writes. Returns the status of the last callback, or the one given when none is called.
template <class T>
int Integration<T>::integrate_parts(const Pair<T>& pair, std::int64_t at, T* own, int status) const {
  const Points<T>& x = pieces_.points();
  const std::int64_t nx = x.nx;
  const T begin = x.first(), end = x[nx - 1];
  const bool taken[] = {pair.from_cell <= 0, pair.to_cell >= nx, pair.to_cell > 0 && pair.from_cell < nx};
  for (std::int64_t j = 0; j < functions_; ++j) result(j, at) = 0;
  for (int side = Left; side <= Inside; ++side) {
    if (!taken[side]) continue;
    T from = pair.from, to = pair.to;
    if (side == Left) to = std::min(to, begin);
    if (side == Right) from = std::min(std::max(from, end), to);
    if (side == Inside) from = std::max(from, begin), to = std::max(std::min(to, end), from);
    if (q_.callback[side]) {
      const std::int64_t one = 1;
      const std::int64_t from_cell = side == Right ? nx : pair.from_cell, to_cell = side == Left ? 0 : pair.to_cell;
      std::fill_n(own, functions_, T(0));
      status = q_.callback[side](&one, &from_cell, &from, &to_cell, &to, own, q_.parameters[side], nullptr);
      if (status < 0) return status;
      for (std::int64_t j = 0; j < functions_; ++j) result(j, at) += own[j];
      continue;
    }
    const bool steps = kind_ == Kind::StepLeft || kind_ == Kind::StepRight;
    std::int64_t first = pair.first, last = pair.last;
    if (side == Left) last = first = 0;
    if (side == Right) {
      // Right of the partition a step function from the right goes on with its last step's value in double precision.
      const bool last_step = kind_ == Kind::StepRight && std::is_same_v<T, double>;
      last = first = (steps && !last_step) || kind_ == Kind::Knots ? nx - 1 : nx - 2;
    }
    if (side == Inside && kind_ == Kind::StepRight) first = std::min(first, nx - 2), last = std::min(last, nx - 2);
    for (std::int64_t j = 0; j < functions_; ++j) {
      T& sum = result(j, at);
      with_integral(kind_, function(j), [&](const auto& sums) {
        sum = first >= last ? sums.between(sum, first, from, to)
                            : sums.upper(sums.run(sums.lower(sum, first, from), first + 1, last - 1), last, to);
      });
    }
  }
  if (pair.reversed) {
    for (std::int64_t j = 0; j < functions_; ++j) result(j, at) = -result(j, at);
  }
  return status;
}

template <class T>
int Integration<T>::blocks(std::int64_t first, std::int64_t end, T* own) const {
  std::int64_t cursor[2] = {};
  int status = DfOk;
  for (int count; first < end; first += count) {
    count = static_cast<int>(std::min<std::int64_t>(end - first, max_block));
    T generated[2][max_block];
    std::int64_t cell[2][max_block];
    const T* limit[2];
    for (const int side : {0, 1}) {
      limit[side] = q_.limits[side] + first;
      if (grid(side)) {
        for (int i = 0; i < count; ++i) generated[side][i] = T(first + i) * step_[side] + q_.limits[side][0];
        limit[side] = generated[side];
      }
      std::int32_t limit_side = side;
      Search<T> search = search_[side];
      search.limit_side = &limit_side;
      const int found = find_block(search, limit[side], count, cell[side], cursor[side]);
      if (found < 0) return found;
    }
    Pair<T> pairs[max_block];
    for (int i = 0; i < count; ++i) pairs[i] = pair(limit[0][i], limit[1][i], cell[0][i], cell[1][i]);

    if (with_callbacks_) {
      status = DfOk;
      for (int i = 0; i < count; ++i) {
        status = integrate_parts(pairs[i], first + i, own, status);
        if (status < 0) return status;
      }
      continue;
    }
    for (std::int64_t j = 0; j < functions_; ++j) {
      with_integral(kind_, function(j), [&](const auto& sums) {
        for (int i = 0; i < count; ++i) {
          const T sum = integrate(sums, j, pairs[i]);
          result(j, first + i) = pairs[i].reversed ? -sum : sum;
        }
      });
    }
  }
  return status;
}

template <class T>
int Integration<T>::run(const ThreaderTable* threading) {
  if (!find_peaks()) return DfNoMemory;
  // By method; sorted limits are found so fast that threads pay later.
  constexpr std::int64_t least[] = {256, 384, 640, 512, 256, 640, 640};
  const std::int64_t worthwhile = std::max(least[int(search_[0].method)], least[int(search_[1].method)]);
  const std::int64_t threads = q_.count < worthwhile ? 1 : thread_limit(threading);
  const Scratch<T, 128> own({threads, with_callbacks_ ? functions_ : 0});  // for each thread what a callback writes
  if (!own) return DfNoMemory;
  if (threads < 2) return blocks(0, q_.count, own.get());
  return run_in_blocks(threading, q_.count, threads, max_block, 8, threads,
                       [&](std::int64_t first, std::int64_t end, std::int64_t thread) {
                         return blocks(first, end, own.get() + thread * functions_);
                       });
}

template <class T>
int integrate(const DfTask* task, Request<T> q, const ThreaderTable* threading) {
  if (!task) return DfNoTask;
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
  if (!all_callbacks || !has_coefficients(kind)) {
    if (const DfStatus status = check_spline(*task, kind)) return status;
  }
  q.count = std::max<std::int64_t>(q.count, 0);
  return Integration<T>(*task, q, kind, search).run(threading);
}

}  // namespace
}  // namespace qor::df

#define QOR_PRECISION(T, t)                                                                                      \
  int32_t qor_df_kernel_##t##DFIntegrate1D(                                                                      \
      DfTask* task, int64_t, int64_t nlim, const T* left, int64_t left_hint, const T* right, int64_t right_hint, \
      const T* left_data_hint, const T* right_data_hint, T* r, int64_t result_hint, t##DfIntegCallBack left_cb,  \
      void* left_params, t##DfIntegCallBack right_cb, void* right_params, t##DfIntegCallBack inside_cb,          \
      void* inside_params, t##DfSearchCallback search_cb, void* search_params, const ThreaderTable* threading) { \
    return qor::df::integrate<T>(task,                                                                           \
                                 {nlim,                                                                          \
                                  {left, right},                                                                 \
                                  {left_hint, right_hint},                                                       \
                                  {left_data_hint, right_data_hint},                                             \
                                  r,                                                                             \
                                  result_hint,                                                                   \
                                  {left_cb, right_cb, inside_cb},                                                \
                                  {left_params, right_params, inside_params},                                    \
                                  search_cb,                                                                     \
                                  search_params},                                                                \
                                 threading);                                                                     \
  }
QOR_PRECISION(double, d)
QOR_PRECISION(float, s)
