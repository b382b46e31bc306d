// Missing values: the likeliest parameters of the normal model, then imputations drawn from it.
#include <qor/random.h>

#include <bit>
#include <optional>

#include "vs/ss/missing/default_scale.hpp"
#include "vs/ss/missing/normal_model.hpp"
#include "vs/ss/order/variables.hpp"

namespace qor::vs::ss {
namespace {

// A gap is a quiet NaN with its sign bit set.
template <class T>
bool is_missing(T x) {
  // Any payload counts, as the test is on the order of the bits. Negative infinity,
  // 0xFFF0000000000000 in double, lies below the bound and stays a value, as does a NaN with a
  // clear sign bit.
  constexpr Key<T> least = sizeof(T) == 8 ? Key<T>(0xFFF8000000000000) : Key<T>(0xFFC00000);
  return std::bit_cast<Key<T>>(x) >= least;
}

// Whole numbers come among the others; one that isn't there, or is out of range, is the least.
template <class T>
std::int64_t whole(T value) {
  // A NaN fails the comparison and so becomes the least number too. Converting it, or anything
  // beyond the range, would be undefined. Fractions are cut off: 2.9 gives 2.
  return std::abs(double(value)) < 0x1p63 ? std::int64_t(value) : INT64_MIN;
}

// Owns the random stream that the model calls as normals(r, count). One object serves all draws of
// a task, so values and parameters take successive numbers from the same sequence. The seed is
// fixed: each task starts that sequence afresh.
class Normals {
 public:
  Normals() {
    const std::uint32_t seed[] = {1, 0x40000};  // odd, or the generator would repeat soon
    status = __kadNewStreamEx(&stream_, BrngMCG59, 2, seed);
  }
  // A copy would delete the same stream a second time.
  Normals(const Normals&) = delete;
  ~Normals() {
    if (stream_) __kadDeleteStream(&stream_);
  }
  // The count must fit 32 bits; the model asks for at most p or 1024 numbers at a time. The model
  // turns false into its own error status.
  bool operator()(double* r, std::int64_t count) const {
    return _kaddRngGaussian(2, stream_, std::int32_t(count), r, 0, 1) >= 0;
  }
  std::int32_t status;

 private:
  StreamState* stream_ = nullptr;
};

// Read from five numbers in the order rounds, draws, accuracy, imputations, gaps. The first three
// keep their defaults where the given number is too small or a NaN. The last two have none, and
// read_request refuses them below 1.
struct ImputationParameters {
  std::int64_t most_rounds = 50, draws = 30;  // of the search, and for each imputation
  double accuracy = 0.001;
  std::int64_t imputations, gaps;

  template <class T>
  explicit ImputationParameters(const T* given) : imputations(whole(given[3])), gaps(whole(given[4])) {
    if (whole(given[0]) >= 1) most_rounds = whole(given[0]);
    if (whole(given[1]) >= 1) draws = whole(given[1]);
    if (given[2] > 0) accuracy = given[2];
  }
};

// An estimate: the means, then the upper triangle of the covariance, row by row.
template <class T>
struct Estimate {
  T* first;
  std::int64_t p;
  T& mean(std::int64_t a) const { return first[a]; }
  // Row a begins after the p means and the shorter rows above it. With p = 3, element (1, 2) is at
  // 3 + 3 - 0 + 2 - 1 = 7, and the last one, (2, 2), at 8.
  T& covariance(std::int64_t a, std::int64_t b) const { return first[p + a * p - a * (a - 1) / 2 + b - a]; }  // a <= b

  void take(const NormalModel& model) const {
    for (std::int64_t a = 0; a < p; ++a) {
      mean(a) = T(model.mean(a));
      for (std::int64_t b = a; b < p; ++b) covariance(a, b) = T(model.covariance(a, b));
    }
  }
};

// What the task says of the parameters beforehand, or next to nothing. There is memory for p (p + 1) numbers.
template <class T>
Prior read_prior(const SSTask& task, std::int64_t p, double* memory) {
  Prior prior{memory, memory + p, 0, double(p)};
  // A scale that stays 0 is the sign for missing_values to work out a default one.
  std::fill_n(memory, p * (p + 1), 0.);
  const T* next = task.array<const T>(SSParMvArrayB);
  // The array holds p means, the weight, the freedom and the upper triangle of the scale: 3 + 1 +
  // 1 + 6 = 11 numbers for p = 3. A shorter one is passed over as a whole, without an error.
  if (!next || !task.has(SSParMvCountB) || task.integer(SSParMvCountB) < p * (p + 3) / 2 + 2) return prior;
  for (std::int64_t a = 0; a < p; ++a) prior.mean[a] = double(*next++);
  prior.weight = std::max(0., double(*next++));
  // With at least p degrees, each chi-square number in draw_parameters sums at least n + 1
  // squares, even for the last variable.
  prior.freedom = double(std::max(whole(*next++), p));
  for (std::int64_t a = 0; a < p; ++a) {
    for (std::int64_t b = a; b < p; ++b) prior.scale[a + b * p] = prior.scale[b + a * p] = double(*next++);
  }
  return prior;
}

// What a task asks for. The results are null where nobody wants them.
template <class T>
struct Request {
  std::int64_t p, n;
  T* x;
  bool rows;
  ImputationParameters parameters;
  T *values, *estimates;

  // With p = 3 and n = 10, value 1 of observation 2 is at 12 if variables lie in rows, else at 7.
  T& at(std::int64_t i, std::int64_t j) const { return x[rows ? j * n + i : i * p + j]; }
  std::int64_t estimate_size() const { return p * (p + 3) / 2; }
};

// The first fault of a task, in the order in which they are looked for, or its request.
template <class T>
std::int32_t read_request(SSTask* task, std::uint64_t method, std::optional<Request<T>>& request) {
  Checks check(task);
  const std::int64_t p = check.count(SSParDimension);
  check.needs(SSParObsStorage, SSErrorStorageCode);
  const bool rows = check.rows_exactly(SSParObsStorage);
  check.needs({SSParMvParams});
  check.that(check.integer(SSParMvParamCount) == 5, SSErrorMvParamValue);
  // Size and array of the imputed values must come together. For the estimates, one without the
  // other just means that they aren't wanted.
  if (check.has(SSParMvCountC)) check.needs({SSParMvArrayC});
  if (check.has(SSParMvArrayC)) check.needs({SSParMvCountC});
  const std::int64_t values_size = check.has(SSParMvCountC) ? check.integer(SSParMvCountC) : 0;
  const bool both = check.has(SSParMvCountD) && check.has(SSParMvArrayD);
  const std::int64_t estimates_size = both ? check.integer(SSParMvCountD) : 0;
  check.that(both || values_size != 0, SSErrorMvNoResults);
  check.that(method & SSMethodMissing, SSErrorMethod);
  check.needs({SSParObservations});
  // What follows reads through the task's pointers, so it has to wait for these checks.
  if (check.status) return check.status;

  const std::int64_t n = task->has(SSParObsCount) ? std::max<std::int64_t>(task->integer(SSParObsCount), 0) : 0;
  T* const x = task->array<T>(SSParObservations);
  const ImputationParameters parameters(task->array<const T>(SSParMvParams));
  request = {p,
             n,
             x,
             rows,
             parameters,
             task->array<T>(SSParMvArrayC),
             estimates_size != 0 ? task->array<T>(SSParMvArrayD) : nullptr};
  const std::int64_t imputations = parameters.imputations, gaps = parameters.gaps;
  if (std::count_if(x, x + n * p, is_missing<T>) != gaps) return SSErrorMvMissingCount;
  // As the count of gaps was found to be right, n is at least 1 from here on, and the model may
  // divide by it.
  if (imputations < 1 || gaps < 1) return SSErrorMvImputations;
  // Sizes must match exactly, and a product that overflows matches none. For p = 3, 5 imputations
  // of 30 draws need 5 * 30 * 9 = 1350 numbers for the estimates.
  const auto is_product = [](std::int64_t size, std::int64_t a, std::int64_t b, std::int64_t c) {
    std::int64_t product;
    return !__builtin_mul_overflow(a, b, &product) && !__builtin_mul_overflow(product, c, &product) && product == size;
  };
  if (request->values && !is_product(values_size, gaps, imputations, 1)) return SSErrorMvValuesSize;
  if (request->estimates && !is_product(estimates_size, imputations, parameters.draws, request->estimate_size())) {
    return SSErrorMvEstimatesSize;
  }
  return request->estimates || values_size != 0 ? SSOk : SSErrorMvNoResults;
}

// Draws values and parameters in turn. Observations and results get the last values of each imputation.
template <class T>
std::int32_t draw(const Request<T>& request, const Patterns& patterns, const std::int64_t* offsets, const Prior& prior,
                  NormalModel& model, const Normals& normals) {
  const auto& [most_rounds, draws, accuracy, imputations, gaps] = request.parameters;
  Estimate<T> estimate{request.estimates, request.p};
  for (std::int64_t k = 0; k < imputations; ++k) {
    // The chain runs on from one imputation to the next without a new start. Values come first in
    // each round, because draw_parameters uses the sums that draw_values leaves in the model.
    for (std::int64_t draw = 0; draw < draws; ++draw) {
      if (const auto status = model.draw_values(normals)) return status;
      for (std::int64_t pattern = 0; draw + 1 == draws && pattern < patterns.count; ++pattern) {
        patterns.for_observations(pattern, [&](std::int64_t i) {
          // Observations come pattern by pattern, not in their order, so each needs its own
          // offset.
          std::int64_t next = k * gaps + offsets[i];
          for (std::int64_t j = 0; j < request.p; ++j) {
            if (!patterns.missing(pattern, j)) continue;
            // This overwrites the gap in the caller's data. Later imputations still find it, since
            // they go by the patterns and the model's own copy.
            request.at(i, j) = T(model.value(i, j));
            if (request.values) request.values[next++] = request.at(i, j);
          }
        });
      }
      if (const auto status = model.draw_parameters(prior, normals)) return status;
      // Unlike the values, parameters are kept from every draw, not just the last of an
      // imputation.
      if (estimate.first) {
        estimate.take(model);
        estimate.first += request.estimate_size();
      }
    }
  }
  return SSOk;
}

template <class T>
std::int32_t missing_values(SSTask* task, std::uint64_t method) {
  std::optional<Request<T>> request;
  if (const std::int32_t status = read_request(task, method, request)) return status;
  const std::int64_t p = request->p, n = request->n;
  // Looks at the caller's data as they are now, so it holds only until draw fills the gaps.
  const auto is_gap = [&](std::int64_t i, std::int64_t j) { return is_missing(request->at(i, j)); };

  const Normals normals;
  if (normals.status < 0) return SSErrorMemory;  // nothing else can fail
  Patterns patterns;
  if (!patterns.find(p, n, is_gap)) return SSErrorMemory;
  // The model keeps a reference to the patterns, which must outlive it.
  NormalModel model(p, n, patterns);
  const Buffer<double> prior_memory({p + 1, p});
  // Where the values of each observation begin among those drawn.
  const Buffer<std::int64_t> offsets({n});
  if (!model || !prior_memory || !offsets) return SSErrorMemory;
  // Observations with 2, 0 and 1 gaps get the offsets 0, 2 and 2.
  for (std::int64_t i = 0, next = 0; i < n; ++i) {
    offsets[i] = next;
    for (std::int64_t j = 0; j < p; ++j) next += is_gap(i, j);
  }

  const auto x = [&](std::int64_t i, std::int64_t j) { return double(request->at(i, j)); };
  model.read(x);
  // Without a start from the caller, the search begins at the observed means and variances that
  // read has set. It must come after read, whose units set_parameters converts to.
  if (const Estimate<T> start{task->array<T>(SSParMvArrayA), p}; start.first) {
    model.set_parameters([&](std::int64_t a) { return double(start.mean(a)); },
                         [&](std::int64_t a, std::int64_t b) { return double(start.covariance(a, b)); });
  }
  model.maximise(request->parameters.most_rounds, request->parameters.accuracy);

  Prior prior = read_prior<T>(*task, p, prior_memory.get());
  // Scaling comes before the default scale, which is added in the model's units already.
  model.scale_prior(prior);
  const bool has_scale = std::any_of(prior.scale, prior.scale + p * p, [](double element) { return element != 0; });
  if (!has_scale && !add_default_scale(p, n, x, is_gap, model, prior)) return SSErrorMemory;
  return draw(*request, patterns, offsets.get(), prior, model, normals);
}

}  // namespace
}  // namespace qor::vs::ss

// Both entries differ only in the type of the caller's arrays; the model computes in double either
// way.
int32_t _kaddSSMissingValues(SSTask* task, uint64_t, uint64_t method) {
  return qor::vs::ss::missing_values<double>(task, method);
}
int32_t _kadsSSMissingValues(SSTask* task, uint64_t, uint64_t method) {
  return qor::vs::ss::missing_values<float>(task, method);
}
