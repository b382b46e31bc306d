// Mean and covariance that outliers don't spoil: observations are weighted by their distance from the centre, again and
// again until the weights settle. The start comes from medians alone, in the way of Ricardo Maronna and Ruben Zamar
// ("Robust estimates of location and dispersion for high-dimensional datasets", 2002).
#include "platform/linear_algebra.hpp"
#include "vs/ss/checks.hpp"
#include "vs/ss/order/quantile.hpp"
#include "vs/ss/robust/biweight.hpp"
#include "vs/ss/robust/cloud.hpp"
#include "vs/ss/symmetric.hpp"

namespace qor::vs::ss {
namespace {

struct RobustParameters {
  double breakdown, alpha = 0.001, accuracy = 0.001;
  std::int64_t most_rounds = 100;
};

template <class T>
RobustParameters read_parameters(const SSTask& task, double p, double n) {
  RobustParameters read;
  const double most = 0.5 * (n - p) / n;
  read.breakdown = most;
  if (!task.has(SSParRobustParamCount) || !task.has(SSParRobustParams)) return read;
  if (task.integer(SSParRobustParamCount) != 4) return read;
  const T* given = task.array<const T>(SSParRobustParams);
  if (!(given[0] > most)) read.breakdown = given[0];
  if (given[1] > 0 && given[1] < 1) read.alpha = given[1];
  if (given[2] > 0) read.accuracy = given[2];
  if (given[3] > -1 && double(given[3]) < 0x1p63) read.most_rounds = std::int64_t(given[3]);
  return read;
}

// Where the middle of some values lies, and how far they spread around it.
struct Location {
  double centre, scale;
  double inverse() const { return scale > 0 ? 1 / scale : 0; }
};

// The centre is a mean that gives far values less weight, and the scale the root of the mean square distance from it,
// where far values count as if they were 3 deviations off. The sample is used on the way.
template <class T>
Location locate(const T* values, const Sample<T>& sample) {
  constexpr double far = 4.5, limit = 3;  // the paper's c1 and c2
  const std::int64_t n = sample.n;
  const T middle = sample.take([&](std::int64_t i) { return values[i]; }).median();
  const T deviation = sample.take([&](std::int64_t i) { return std::abs(values[i] - middle); }).median();
  const double inverse = deviation > 0 ? 1 / double(deviation) : 0;
  double weights = 0, sum = 0, squares = 0;
  for (std::int64_t i = 0; i < n; ++i) {
    const double u = (double(values[i]) - middle) * inverse / far, w = u * u <= 1 ? (1 - u * u) * (1 - u * u) : 0;
    weights += w;
    sum += w * (double(values[i]) - middle);
  }
  const double centre = middle + sum / weights;
  for (std::int64_t i = 0; i < n; ++i) {
    const double t = (values[i] - centre) * inverse;
    squares += std::min(t * t, limit * limit);
  }
  return {centre, deviation * std::sqrt(squares / double(n))};
}

template <class T>
class RobustEstimate {
 public:
  RobustEstimate(const Observations<T>& x, T* mean, const ThreaderTable* threading)
      : x_(x),
        mean_(mean),
        threading_(threading),
        // Samples take no more than 10 MB, if one fits.
        threads_(
            std::min(thread_limit(threading), std::max<std::int64_t>(10000000 / std::int64_t(3 * sizeof(T)) / x.n, 1))),
        cloud_(x, threading),
        covariance_({x.p, x.p}),
        inverse_({x.p, x.p}),
        weights_({2, x.n}),
        values_({threads_, x.n}),
        keys_({threads_, 2, x.n}) {}
  explicit operator bool() const { return cloud_ && covariance_ && inverse_ && weights_ && values_ && keys_; }
  T covariance(std::int64_t a, std::int64_t b) const { return covariance_[a + b * x_.p]; }

  // From the scales of sums and differences of every two variables comes a first matrix; along its eigenvectors the
  // observations have distances, and the nearer ones give the start.
  std::int32_t start() {
    const std::int64_t p = x_.p, n = x_.n;
    const Buffer<double> by_scale({p}), vectors({p, p}), eigenvalues({p}), work({3, p}), distances({n});
    const Buffer<Location> locations({p});
    if (!by_scale || !vectors || !eigenvalues || !work || !distances || !locations) return SSErrorMemory;
    for_items(p, [&](std::int64_t j, auto locate) {
      by_scale[j] = locate([&](std::int64_t i) { return x_(i, j); }).inverse();
    });
    // 4 cov(a, b) = var(a + b) - var(a - b)
    for_items(p * p, [&](std::int64_t item, auto locate) {
      const std::int64_t a = item % p, b = item / p;
      if (a >= b) return;
      double variance[2];
      for (const int sign : {1, -1}) {
        const double scale =
            locate([&](std::int64_t i) { return x_(i, a) * by_scale[a] + sign * x_(i, b) * by_scale[b]; }).scale;
        variance[sign < 0] = scale * scale;
      }
      vectors[a + b * p] = (variance[0] - variance[1]) / 4;
    });
    for (std::int64_t j = 0; j < p; ++j) vectors[j + j * p] = 1;
    if (linalg::syev('V', 'U', p, vectors.get(), p, eigenvalues.get(), work.get(), 3 * p) != 0) {
      return SSErrorRobustEigenvalues;
    }

    const auto project = [&](std::int64_t i, std::int64_t direction) {
      double sum = 0;
      for (std::int64_t j = 0; j < p; ++j) sum += vectors[j + direction * p] * by_scale[j] * x_(i, j);
      return sum;
    };
    for_items(
        p, [&](std::int64_t k, auto locate) { locations[k] = locate([&](std::int64_t i) { return project(i, k); }); });
    for (std::int64_t i = 0; i < n; ++i) {
      distances[i] = 0;
      for (std::int64_t k = 0; k < p; ++k) {
        const double off = (project(i, k) - locations[k].centre) * locations[k].inverse();
        distances[i] += off * off;
      }
    }
    const double middle = sample(0).take([&](std::int64_t i) { return distances[i]; }).median();
    const double end = __kaddChi2ICDF(double(p), 0.9) * middle / __kaddChi2ICDF(double(p), 0.5);
    if (!(end > 0)) return SSErrorNoResult;
    for (std::int64_t i = 0; i < n; ++i) weights_[i] = distances[i] < end;
    const Scatter<T> scatter = cloud_.gather(weights_.get());
    scatter.write(mean_, covariance_.get(), scatter.weight);
    return SSOk;
  }

  std::int32_t refine(const Biweight& biweight, const RobustParameters& parameters) {
    const std::int64_t p = x_.p, n = x_.n, middle = (n + p + 1) / 2;
    const double expected = std::sqrt(__kaddChi2ICDF(double(p), double(middle) / double(n + 1)));
    const double settled = parameters.accuracy * parameters.accuracy;
    if (!(2 * settled > settled)) return SSOk;
    T *const weights = weights_.get(), *const distances = weights + n, *const inverse = inverse_.get();
    std::fill_n(weights, n, T(1));
    // A variable may be constant among the observations that count. Then all of them tell its unit.
    const Buffer<T> variances({p});
    if (!variances) return SSErrorMemory;
    const Scatter<T> all = cloud_.gather(weights);
    for (std::int64_t j = 0; j < p; ++j) variances[j] = T(all.product(j, j) / double(n));
    for (std::int64_t round = 0; round < parameters.most_rounds; ++round) {
      std::copy_n(covariance_.get(), p * p, inverse);
      if (const std::int32_t status = invert(p, inverse, variances.get())) return status;
      cloud_.measure(mean_, inverse, distances);
      // The middle distance becomes what it is for clean data.
      const double factor = expected / sample(0).take([&](std::int64_t i) { return distances[i]; }).at_rank(middle - 1);
      double sum = 0, squares = 0, change = 0;
      for (std::int64_t i = 0; i < n; ++i) {
        const double d = distances[i] * factor, weight = biweight.weight(d), off = weight - weights[i];
        sum += weight;
        if (weight > 0) squares += weight * d * d;
        change += off * off;
        weights[i] = T(weight);
      }
      if (!(sum > 0 && squares > 0)) return SSErrorNoResult;
      cloud_.gather(weights).write(mean_, covariance_.get(), squares / double(p));
      if (!(change > settled)) break;
    }
    return SSOk;
  }

 private:
  Sample<T> sample(std::int64_t thread) const {
    Key<T>* const keys = keys_.get() + thread * 2 * x_.n;
    return {keys, keys + x_.n, x_.n};
  }
  // Calls body(item, locate) for every item; locate(value) says where value(0) to value(n - 1) lie.
  template <class Body>
  void for_items(std::int64_t items, Body body) const {
    const double steps = 64. * double(items) * double(x_.n);
    parallel_for(threading_, items, threads_, steps, [&](std::int64_t item, std::int64_t thread) {
      T* const values = values_.get() + thread * x_.n;
      body(item, [&](auto value) {
        for (std::int64_t i = 0; i < x_.n; ++i) values[i] = T(value(i));
        return locate(values, sample(thread));
      });
    });
  }

  Observations<T> x_;
  T* mean_;
  const ThreaderTable* threading_;
  std::int64_t threads_;
  Cloud<T> cloud_;
  Buffer<T> covariance_, inverse_, weights_, values_;
  Buffer<Key<T>> keys_;
};

template <class T>
std::int32_t robust_covariance(SSTask* task, std::uint64_t method, const ThreaderTable* threading) {
  Checks check(task);
  const std::int64_t p = check.count(SSParDimension), n = check.integer(SSParObsCount);
  check.that((n - 1) / 2 >= p, SSErrorObsCount);
  const bool rows = check.rows_exactly(SSParObsStorage);
  check.needs({SSParRobustMean, SSParRobustCov});
  const std::int64_t form = check.matrix_storage(SSParRobustCovStorage);
  check.that(method & SSMethodRobust, SSErrorMethod);
  const Observations<T> x = check.observations<T>(rows);
  if (check.status) return check.status;

  const RobustParameters parameters = read_parameters<T>(*task, double(p), double(n));
  RobustEstimate<T> estimate(x, task->array<T>(SSParRobustMean), threading);
  if (!estimate) return SSErrorMemory;
  if (const std::int32_t status = estimate.start()) return status;
  const Biweight biweight = find_biweight(double(p), parameters.breakdown, parameters.alpha);
  if (const std::int32_t status = estimate.refine(biweight, parameters)) return status;
  Symmetric(form, p).write(task->array<T>(SSParRobustCov),
                           [&](std::int64_t a, std::int64_t b) { return estimate.covariance(a, b); });
  return SSOk;
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSRobustCovariance(SSTask* task, uint64_t, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::robust_covariance<double>(task, method, threading);
}
int32_t _kadsSSRobustCovariance(SSTask* task, uint64_t, uint64_t method, const ThreaderTable* threading) {
  return qor::vs::ss::robust_covariance<float>(task, method, threading);
}
