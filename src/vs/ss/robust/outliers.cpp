// Outlier detection: a small subset near the centre of the data grows, pass by pass, to all observations that are not
// far from it. The method is that of Nedret Billor, Ali Hadi and Paul Velleman ("BACON: blocked adaptive
// computationally efficient outlier nominators", 2000).
#include <qor/random.h>

#include "vs/ss/checks.hpp"
#include "vs/ss/order/quantile.hpp"
#include "vs/ss/order/weighted_quantile.hpp"
#include "vs/ss/robust/cloud.hpp"

namespace qor::vs::ss {
namespace {

struct OutlierParameters {
  bool from_mean = false;  // else the search begins at the median
  double alpha = 0.05;     // the part of clean data that may be marked
  double stop = 0.005;     // the relative change of the subset at which the passes end
};

template <class T>
OutlierParameters read_parameters(const SSTask& task) {
  OutlierParameters read;
  if (!task.has(SSParOutlierParamCount) || !task.has(SSParOutlierParams)) return read;
  if (task.integer(SSParOutlierParamCount) != 3) return read;
  const T* given = task.array<const T>(SSParOutlierParams);
  read.from_mean = given[0] >= 1 && given[0] < 2;
  if (given[1] >= 0 && given[1] <= 1) read.alpha = given[1];
  if (given[2] > 0) read.stop = given[2];
  return read;
}

template <class T>
class OutlierSearch {
 public:
  OutlierSearch(const Observations<T>& x, const T* weights, T* result, const ThreaderTable* threading)
      : x_(x),
        weights_(weights),
        result_(result),
        cloud_(x, threading),
        distances_({2, x.n}),
        centre_({x.p}),
        inverse_({x.p, x.p}),
        variances_({x.p}),
        keys_({2, x.n}),
        pairs_(weights ? Buffer<Weighed<T>>({2, x.n}) : Buffer<Weighed<T>>()) {}
  explicit operator bool() const {
    return cloud_ && distances_ && centre_ && inverse_ && variances_ && keys_ && (!weights_ || pairs_);
  }

  std::int32_t run(const OutlierParameters& parameters) {
    const double p = double(x_.p), n = double(x_.n);
    variances_.clear();
    // Only the ratios of weights count, so the greatest one is scaled to about 1 as long as the search goes on.
    const T greatest = weights_ ? *std::max_element(weights_, weights_ + x_.n) : T(1);
    scale_ = std::isnormal(greatest) ? std::ldexp(T(1), -std::ilogb(greatest)) : T(1);
    if (const std::int32_t status = first_distances(parameters.from_mean)) return status;
    // The paper's h, c_np and, below, c_hr: small subsets and small samples lie closer than a normal law says.
    const double chi = std::sqrt(__kaddChi2ICDF(p, 1 - parameters.alpha));
    const double half = 0.5 * (n + p) + 0.5, correction = 1 + (p + 1) / (n - p) + 2 / (n - 1 - 3 * p);

    // A few observations may agree by chance, or be alike, if only in one variable. Then the search goes on from the
    // nearer half of all.
    const auto begin_anew = [&] {
      began_anew_ = true;
      return take_nearest(std::int64_t(half));
    };
    std::int64_t size = take_nearest(5 * x_.p);
    for (int pass = 0; pass < 100; ++pass) {  // a handful is usual, but two subsets can take turns
      if (const std::int32_t status = fit(result_)) {
        if (began_anew_ || status == SSErrorMemory) return status;
        size = begin_anew();
        continue;
      }
      cloud_.measure(centre_.get(), inverse_.get(), distances());
      const double threshold = (correction + std::max(0., (half - double(size)) / (half + double(size)))) * chi;
      std::int64_t inside = 0;
      for (std::int64_t i = 0; i < x_.n; ++i) {
        const bool is_inside = distances()[i] < threshold;
        inside += is_inside;
        result_[i] = is_inside ? weight(i) : T(0);
      }
      const double change = std::abs(double(inside - size)) / double(size);
      size = inside;
      if (inside >= x_.n) break;
      if (change >= parameters.stop) continue;
      if (double(inside) >= std::floor(half) || began_anew_) break;
      size = begin_anew();
    }
    for (std::int64_t i = 0; i < x_.n; ++i) result_[i] /= scale_;
    return size > 4 * x_.p ? SSOk : SSErrorNoResult;
  }

 private:
  T weight(std::int64_t i) const { return weights_ ? weights_[i] * scale_ : T(1); }
  Sample<T> sample() const { return {keys_.get(), keys_.get() + x_.n, x_.n}; }
  T* first() const { return distances_.get(); }  // from where the search began
  T* distances() const { return distances_.get() + x_.n; }

  // Mean and inverse covariance of the observations with a weight. At first it fails where these are alike in a
  // variable, so that all others would seem far off, and others aren't rare.
  std::int32_t fit(const T* weights) const {
    const Scatter<T> scatter = cloud_.gather(weights);
    scatter.write(centre_.get(), inverse_.get(), scatter.divisor() > 0 ? scatter.divisor() : 1);
    for (std::int64_t j = 0; j < x_.p; ++j) {
      const T variance = inverse_[j + j * x_.p];
      if (variance == 0 && variances_[j] > 0 && !began_anew_) {
        std::int64_t others = 0;
        for (std::int64_t i = 0; i < x_.n; ++i) others += x_(i, j) != centre_[j];
        if (others > x_.n / 4) return SSErrorNotDefinite;
      }
      if (variances_[j] == 0) variances_[j] = variance;
    }
    return invert(x_.p, inverse_.get(), variances_.get());
  }

  std::int32_t first_distances(bool from_mean) {
    const std::int64_t p = x_.p, n = x_.n;
    if (from_mean) {
      for (std::int64_t i = 0; i < n; ++i) result_[i] = weight(i);
      const std::int32_t status = fit(result_);
      if (status == SSOk) cloud_.measure(centre_.get(), inverse_.get(), first());
      return status;
    }
    // Distances from the medians, with the median deviation of each variable as 1: the units must not matter.
    const auto median = [&](auto value) {
      return weights_ ? weighted_quantile(value, weights_, n, T(0.5), pairs_.get()) : sample().take(value).median();
    };
    std::fill_n(inverse_.get(), p * p, T(0));
    for (std::int64_t j = 0; j < p; ++j) {
      centre_[j] = median([&](std::int64_t i) { return x_(i, j); });
      const auto off = [&](std::int64_t i) { return std::abs(x_(i, j) - centre_[j]); };
      T deviation = median(off);
      if (deviation == 0) {  // half of the values are equal: the median of the others' deviations
        std::int64_t equal = 0;
        for (std::int64_t i = 0; i < n; ++i) equal += off(i) == 0;
        deviation = sample().take(off).at_rank(std::min((equal + n) / 2, n - 1));
      }
      variances_[j] = deviation * deviation;
      inverse_[j + j * p] = deviation > 0 ? 1 / variances_[j] : T(1);
    }
    cloud_.measure(centre_.get(), inverse_.get(), first());
    return SSOk;
  }

  // Gives the observations that were nearest at first their weight, and the others none. Of equally far ones the
  // earlier are taken.
  std::int64_t take_nearest(std::int64_t count) {
    const T last = sample().take([&](std::int64_t i) { return first()[i]; }).at_rank(count - 1);
    std::int64_t equal = count - std::count_if(first(), first() + x_.n, [&](T distance) { return distance < last; });
    for (std::int64_t i = 0; i < x_.n; ++i) {
      const bool taken = first()[i] < last || (first()[i] == last && equal-- > 0);
      result_[i] = taken ? weight(i) : T(0);
    }
    return count;
  }

  Observations<T> x_;
  const T* weights_;
  T *result_, scale_ = 1;
  bool began_anew_ = false;
  Cloud<T> cloud_;
  Buffer<T> distances_, centre_, inverse_;
  Buffer<T> variances_;  // the first that the search knows: a variable may be constant in a subset
  Buffer<Key<T>> keys_;
  Buffer<Weighed<T>> pairs_;
};

template <class T>
std::int32_t outliers(SSTask* task, std::uint64_t method, const ThreaderTable* threading) {
  Checks check(task);
  const std::int64_t p = check.count(SSParDimension), n = check.integer(SSParObsCount);
  check.that(n / 5 >= p, SSErrorObsCount);
  check.needs(SSParObsStorage, SSErrorStorageCode);
  const bool rows = check.rows_exactly(SSParObsStorage);
  check.needs({SSParOutlierWeights});
  check.that(method & SSMethodOutliers, SSErrorMethod);
  const Observations<T> x = check.observations<T>(rows);
  if (check.status) return check.status;

  OutlierSearch<T> search(x, task->array<const T>(SSParWeights), task->array<T>(SSParOutlierWeights), threading);
  return search ? search.run(read_parameters<T>(*task)) : std::int32_t(SSErrorMemory);
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSOutliersDetection(SSTask* task, uint64_t, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::outliers<double>(task, method, threading);
}
int32_t _kadsSSOutliersDetection(SSTask* task, uint64_t, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::outliers<float>(task, method, threading);
}
