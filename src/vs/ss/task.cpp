// Creation, editing and deletion of summary-statistics tasks.
#include "vs/ss/task.hpp"

#include <cstddef>
#include <new>

#include "platform/core_library.hpp"

namespace {

using qor::vs::ss::missing;

// The parameter table holds plain void* for inputs and outputs alike, so constness is dropped
// here, in one place. Nothing in this file writes through such an address.
void* address(const void* p) { return const_cast<void*>(p); }

// Fills a table on the stack, checks it, and only then allocates, so a failed check leaves nothing
// to free and *task as it was. The task keeps the caller's addresses, not the values behind them:
// the checks hold for what stands there now, and a value changed later is not checked again here.
std::int32_t new_task(SSTask** task, const void* p, const void* n, const void* storage, const void* x,
                      const void* weights, const void* selection, std::uint32_t wide_integers) {
  SSTask made;
  // Has to be set before the first call of integer() below: the integers arrive as void*, and only
  // the task can tell how wide they are. Any value but 0 means wide.
  made.wide_integers = wide_integers != 0;
  // Null addresses may go in as they are; the checks below look at the pointer before they read
  // through it.
  made.parameter[SSParDimension] = address(p);
  made.parameter[SSParObsCount] = address(n);
  made.parameter[SSParObsStorage] = address(storage);
  made.parameter[SSParObservations] = address(x);
  made.parameter[SSParWeights] = address(weights);
  made.parameter[SSParVarSelection] = address(selection);

  // The order of the checks decides which status a caller sees when several things are wrong: the
  // handle comes first, then dimension, storage, storage code and number of observations.
  if (!task) return SSErrorTask;
  // The dimension is required even without observations. The null test stands first because
  // integer() reads through the stored address. A dimension of 1 passes, 0 and negative ones
  // don't.
  if (!p || made.integer(SSParDimension) < 1) return SSErrorDimension;
  // Observations are optional at creation. Without them neither storage nor count is looked at,
  // even if given, and all three can be set later by the edit functions, which don't check the
  // values.
  if (x) {
    if (!storage) return SSErrorObsStorage;
    const std::int64_t code = made.integer(SSParObsStorage);
    // The whole code is compared, not single bits, so a code that has further bits set besides
    // SSRows is refused.
    if (code != SSRows && code != SSColumns) return SSErrorStorageCode;
    // One observation is enough here. Methods that need more check for themselves, as the robust
    // covariance does with (n - 1) / 2 >= p.
    if (!n || made.integer(SSParObsCount) < 1) return SSErrorObsCount;
  }
  *task = static_cast<SSTask*>(qor::allocate(sizeof(SSTask)));
  // By now *task has been overwritten, so after this failure the caller's handle is null, whereas
  // the earlier errors leave it alone.
  if (!*task) return SSErrorMemory;
  // The memory from allocate is raw, so the checked task is copy-constructed into it.
  // __kadSSDeleteTask gives it back with the matching deallocate.
  new (*task) SSTask(made);
  return SSOk;
}

// By which door an address came in: integer for __kadiSSEditTask, array for the edit functions
// typed by precision. edit_one compares this with the kind listed for the parameter.
enum Kind { integer, array };

// Sets one parameter, whose number is known only at run time, so number and kind are checked
// first. Unlike in edit_several, a null address is an error here and the old address stays.
std::int32_t edit_one(SSTask* task, std::int64_t parameter, Kind kind, const void* value) {
  if (!task) return SSErrorTask;
  // Each entry of the parameter list becomes a case, so a number listed twice would not compile.
  // An integer parameter handed in as an array, or the reverse, ends with SSErrorParameter. The
  // entry's status plays no part in this expansion.
  switch (parameter) {
#define QOR_PARAMETER(number, name, its_kind, status) \
  case number:                                        \
    if (its_kind != kind) return SSErrorParameter;    \
    break;
#include <qor/summary_statistics_parameters.def>
    // Negative, too large and unlisted numbers all end here, which keeps the write below inside
    // the table.
    default:
      return SSErrorParameter;
  }
  // Comes after the switch, so the number is known to be a listed one and missing() can choose the
  // status that belongs to it. An unknown number with a null address therefore gives
  // SSErrorParameter.
  if (!value) return missing(SSParameter(parameter));
  // Only the address is stored, replacing any earlier one. The caller's memory has to outlive
  // every computation that uses it.
  task->parameter[parameter] = address(value);
  return SSOk;
}

// A null address leaves its parameter as it was.
template <std::size_t count>
std::int32_t edit_several(SSTask* task, const SSParameter (&parameters)[count], const void* const (&values)[count]) {
  // Tested before the loop, so either no address is written or all that aren't null. The count is
  // deduced from both lists, and lists of unequal length don't compile.
  if (!task) return SSErrorTask;
  for (std::size_t i = 0; i < count; ++i) {
    // Given means and raw3 but null for raw2, an edit sets two addresses and keeps the earlier
    // raw2. An address can thus be replaced but not removed. Number and kind need no check, as the
    // callers below name their parameters themselves.
    if (values[i]) task->parameter[parameters[i]] = address(values[i]);
  }
  // Also the result when all addresses were null and nothing changed.
  return SSOk;
}

}  // namespace

// Frees the task and what it owns, but not the arrays in its parameter table, which belong to the
// caller. The handle is set to null, so a second call with it returns SSErrorTask; other copies of
// the handle are not reset.
int32_t __kadSSDeleteTask(SSTask** task) {
  if (!task || !*task) return SSErrorTask;
  if ((*task)->batch_means) qor::deallocate((*task)->batch_means);
  // Gets the task itself, so it has to run before the task's memory is given back. The batch means
  // are already freed at this point.
  if ((*task)->cleanup) (*task)->cleanup(*task);
  qor::deallocate(*task);
  *task = nullptr;
  return SSOk;
}

// One function serves both precisions, since integers don't depend on T. Their width was fixed
// when the task was created.
int32_t __kadiSSEditTask(SSTask* task, int64_t parameter, const void* integers) {
  return edit_one(task, parameter, integer, integers);
}

// t becomes part of the function names and T the type of the arrays; const void* arguments are
// mostly integers. In the edit functions position alone ties values to parameters: the compiler
// compares the lengths of the two lists, not their order, so swapping central2 and central3 in one
// of them would still compile. Some parameters are set by several functions, SSParMeans by those
// for moments, covariance and cross product, SSParCor by three as well; the last address that
// isn't null wins.
#define FOR_PRECISION(t, T)                                                                                            \
  int32_t __kad##t##SSNewTask(SSTask** task, const void* p, const void* n, const void* x_storage, const T* x,          \
                              const T* weights, const void* selection, uint32_t wide_integers) {                       \
    return new_task(task, p, n, x_storage, x, weights, selection, wide_integers);                                      \
  }                                                                                                                    \
  int32_t __kad##t##SSEditTask(SSTask* task, int64_t parameter, const T* value) {                                      \
    return edit_one(task, parameter, array, value);                                                                    \
  }                                                                                                                    \
  int32_t __kad##t##SSEditMoments(SSTask* task, T* means, T* raw2, T* raw3, T* raw4, T* central2, T* central3,         \
                                  T* central4) {                                                                       \
    return edit_several(task,                                                                                          \
                        {SSParMeans, SSParRawMoment2, SSParRawMoment3, SSParRawMoment4, SSParCentralMoment2,           \
                         SSParCentralMoment3, SSParCentralMoment4},                                                    \
                        {means, raw2, raw3, raw4, central2, central3, central4});                                      \
  }                                                                                                                    \
  int32_t __kad##t##SSEditSums(SSTask* task, T* sums, T* raw2, T* raw3, T* raw4, T* central2, T* central3,             \
                               T* central4) {                                                                          \
    return edit_several(                                                                                               \
        task,                                                                                                          \
        {SSParSums, SSParRawSum2, SSParRawSum3, SSParRawSum4, SSParCentralSum2, SSParCentralSum3, SSParCentralSum4},   \
        {sums, raw2, raw3, raw4, central2, central3, central4});                                                       \
  }                                                                                                                    \
  int32_t __kad##t##SSEditCovCor(SSTask* task, T* means, T* cov, const void* cov_storage, T* cor,                      \
                                 const void* cor_storage) {                                                            \
    return edit_several(task, {SSParMeans, SSParCov, SSParCovStorage, SSParCor, SSParCorStorage},                      \
                        {means, cov, cov_storage, cor, cor_storage});                                                  \
  }                                                                                                                    \
  int32_t __kad##t##SSEditCP(SSTask* task, T* means, T* sums, T* cross_product, const void* storage) {                 \
    return edit_several(task, {SSParMeans, SSParSums, SSParCrossProduct, SSParCrossProductStorage},                    \
                        {means, sums, cross_product, storage});                                                        \
  }                                                                                                                    \
  int32_t __kad##t##SSEditPartialCovCor(                                                                               \
      SSTask* task, const void* indices, const T* cov, const void* cov_storage, const T* cor, const void* cor_storage, \
      T* partial_cov, const void* partial_cov_storage, T* partial_cor, const void* partial_cor_storage) {              \
    return edit_several(task,                                                                                          \
                        {SSParPartialIndices, SSParCov, SSParCovStorage, SSParCor, SSParCorStorage, SSParPartialCov,   \
                         SSParPartialCovStorage, SSParPartialCor, SSParPartialCorStorage},                             \
                        {indices, cov, cov_storage, cor, cor_storage, partial_cov, partial_cov_storage, partial_cor,   \
                         partial_cor_storage});                                                                        \
  }                                                                                                                    \
  int32_t __kad##t##SSEditQuantiles(SSTask* task, const void* order_count, const T* orders, T* quantiles,              \
                                    T* order_stats, const void* order_stats_storage) {                                 \
    return edit_several(                                                                                               \
        task, {SSParQuantileOrderCount, SSParQuantileOrders, SSParQuantiles, SSParOrderStats, SSParOrderStatsStorage}, \
        {order_count, orders, quantiles, order_stats, order_stats_storage});                                           \
  }                                                                                                                    \
  int32_t __kad##t##SSEditStreamQuantiles(SSTask* task, const void* order_count, const T* orders, T* quantiles,        \
                                          const void* param_count, const T* params) {                                  \
    return edit_several(task,                                                                                          \
                        {SSParStreamQuantileOrderCount, SSParStreamQuantileOrders, SSParStreamQuantiles,               \
                         SSParStreamParamCount, SSParStreamParams},                                                    \
                        {order_count, orders, quantiles, param_count, params});                                        \
  }                                                                                                                    \
  int32_t __kad##t##SSEditPooledCovariance(SSTask* task, const void* group_indices, T* pooled_mean, T* pooled_cov,     \
                                           const void* group_selection, T* group_means, T* group_cov) {                \
    return edit_several(                                                                                               \
        task,                                                                                                          \
        {SSParGroupIndices, SSParPooledMean, SSParPooledCov, SSParGroupSelection, SSParGroupMeans, SSParGroupCov},     \
        {group_indices, pooled_mean, pooled_cov, group_selection, group_means, group_cov});                            \
  }                                                                                                                    \
  int32_t __kad##t##SSEditRCov(SSTask* task, const void* cov_storage, const void* param_count, const T* params,        \
                               T* robust_mean, T* robust_cov) {                                                        \
    return edit_several(                                                                                               \
        task, {SSParRobustCovStorage, SSParRobustParamCount, SSParRobustParams, SSParRobustMean, SSParRobustCov},      \
        {cov_storage, param_count, params, robust_mean, robust_cov});                                                  \
  }                                                                                                                    \
  int32_t __kad##t##SSEditOutDetect(SSTask* task, const void* param_count, const T* params, T* weights) {              \
    return edit_several(task, {SSParOutlierParamCount, SSParOutlierParams, SSParOutlierWeights},                       \
                        {param_count, params, weights});                                                               \
  }                                                                                                                    \
  int32_t __kad##t##SSEditMissingVals(SSTask* task, const void* param_count, const T* params, const void* count_a,     \
                                      T* array_a, const void* count_b, T* array_b, const void* count_c, T* array_c,    \
                                      const void* count_d, T* array_d) {                                               \
    return edit_several(                                                                                               \
        task,                                                                                                          \
        {SSParMvParamCount, SSParMvParams, SSParMvCountA, SSParMvArrayA, SSParMvCountB, SSParMvArrayB, SSParMvCountC,  \
         SSParMvArrayC, SSParMvCountD, SSParMvArrayD},                                                                 \
        {param_count, params, count_a, array_a, count_b, array_b, count_c, array_c, count_d, array_d});                \
  }                                                                                                                    \
  int32_t __kad##t##SSEditMtxParametrz(SSTask* task, const T* cor, const void* cor_storage, T* param_cor,              \
                                       const void* param_cor_storage) {                                                \
    return edit_several(task, {SSParCor, SSParCorStorage, SSParParamCor, SSParParamCorStorage},                        \
                        {cor, cor_storage, param_cor, param_cor_storage});                                             \
  }
// Makes __kaddSSNewTask and its siblings for double, then the __kads ones for float. new_task
// isn't told T, so the precision isn't recorded: a task filled through one family has to be
// computed by functions of the same precision, which read its arrays as their own T.
FOR_PRECISION(d, double)
FOR_PRECISION(s, float)
