// Absolute deviations of each variable: their median from the median, and their mean from the mean or from a value that
// the caller gives.
#include "vs/ss/order/variables.hpp"

namespace qor::vs::ss {
namespace {

// Puts |x - centre| in place of every x.
template <class T>
void take_deviations(const Sample<T>& x, T centre) {
  x.take([&](std::int64_t i) { return std::abs(x[i] - centre); });
}

// The centre is an argument, so the median of the values is known before the first key is
// overwritten; the second median then ranks the deviations in the same sample. For 1, 2, 3 and 10
// the centre is 2.5, the deviations are 1.5, 0.5, 0.5 and 7.5, and the result is 1.
template <class T>
std::int32_t median_deviations(const SSTask& task, const Observations<T>& x, const ThreaderTable* threading) {
  return for_selected_variables(task, x, threading, [&](std::int64_t, std::int64_t j, const Sample<T>& sample) {
    take_deviations(sample, sample.median());
    task.array<T>(SSParMedianAbsDev)[j] = sample.median();
  });
}

template <class T>
std::int32_t mean_deviations(const SSTask& task, const Observations<T>& x, const T* centres,
                             const ThreaderTable* threading) {
  const T* weights = task.array<const T>(SSParWeights);
  return for_selected_variables(task, x, threading, [&](std::int64_t, std::int64_t j, const Sample<T>& sample) {
    // Runs on the deviations, and before that on the values unless centres are given. Deviation i
    // takes the place of value i, so weights[i] still belongs to it. Values 1, 2, 6 with weights
    // 1, 1, 2 have the mean 3.75; their deviations 2.75, 1.75, 2.25 have the mean 2.25.
    const auto mean = [&] {
      double sum = 0, weight = 0;
      for (std::int64_t i = 0; i < x.n; ++i) {
        const double w = weights ? weights[i] : 1;
        if (w == 0 && weight == 0) continue;  // what stands before the first weight may be a NaN
        sum += w * sample[i];
        weight += w;
      }
      // Weights that add up to nothing leave the sum undivided, which is 0 if all of them are 0.
      return T(weight > 0 ? sum * (1 / weight) : sum);
    };
    take_deviations(sample, centres ? centres[j] : mean());
    task.array<T>(SSParMeanAbsDev)[j] = mean();
  });
}

template <class T>
std::int32_t absolute_deviations(SSTask* task, std::uint64_t estimates, std::uint64_t method,
                                 const ThreaderTable* threading) {
  Checks check(task);
  check.count(SSParDimension);
  check.count(SSParObsCount);
  const Observations<T> x = check.observations<T>(check.rows_exactly(SSParObsStorage));
  if (check.status) return check.status;

  std::int32_t first = SSOk;  // the mean is computed though the median can't be
  if (estimates & SSEstMedianAbsDev) {
    if (!task->has(SSParMedianAbsDev)) return SSErrorMedianAbsDev;
    first = method & SSMethodFast ? median_deviations(*task, x, threading) : std::int32_t(SSErrorMethod);
  }
  if (!(estimates & SSEstMeanAbsDev)) return first;
  if (!task->has(SSParMeanAbsDev)) return SSErrorMeanAbsDev;
  // The median accepts only SSMethodFast, the mean either method, and the caller's means win if
  // both are set. An error from here on leaves medians that are already written.
  if (!(method & (SSMethodFast | SSMethodUserMean))) return SSErrorMethod;
  const bool given = method & SSMethodUserMean;
  if (given && !task->has(SSParMeans)) return SSErrorMeans;
  const T* centres = given ? task->array<const T>(SSParMeans) : nullptr;
  const std::int32_t second = mean_deviations(*task, x, centres, threading);
  // With both estimates and SSMethodUserMean alone, the means are written and the median's
  // SSErrorMethod is still returned.
  return first ? first : second;
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSMAD(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::absolute_deviations<double>(task, estimates, method, threading);
}
int32_t _kadsSSMAD(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::absolute_deviations<float>(task, estimates, method, threading);
}
