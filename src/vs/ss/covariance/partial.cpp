// Covariance and correlation of some variables without the linear influence of others:
//
//   P = S_kk - S_km S_mm^-1 S_mk
//
// for the kept variables k and the conditioning ones m.
#include <algorithm>
#include <cmath>

#include "platform/buffer.hpp"
#include "platform/linear_algebra.hpp"
#include "vs/ss/checks.hpp"
#include "vs/ss/root_of_product.hpp"
#include "vs/ss/symmetric.hpp"

namespace qor::vs::ss {
namespace {

// The covariances of a task, given as such or by a correlation matrix with the variances on its diagonal.
template <class T>
struct Covariances {
  // Borrowed from the task, never written here.
  const T* matrix;
  std::int64_t p;
  Symmetric form;
  // True when elements off the diagonal are correlations; the diagonal holds variances either way.
  bool correlations;

  // Takes the indices in either order. A full matrix is read in one triangle only: with p = 3,
  // both at(0, 2) and at(2, 0) read element 0 * 3 + 2 = 2.
  T at(std::int64_t a, std::int64_t b) const {
    const std::int64_t low = std::min(a, b), high = std::max(a, b);
    return matrix[form.full() ? low * p + high : form.at(low, high)];
  }
  T deviation(std::int64_t a) const { return T(std::sqrt(double(at(a, a)))); }
  T operator()(std::int64_t a, std::int64_t b) const {
    // The diagonal is a variance already and must not be scaled. Variances 4 and 9 with a
    // correlation of 0.5 give 0.5 * 2 * 3 = 3.
    return correlations && a != b ? at(a, b) * deviation(a) * deviation(b) : at(a, b);
  }
};

// Both estimates come from the one matrix `partial`, and nothing is written to the task's results
// before the last failure is ruled out, so an error leaves them as they were.
template <class T>
std::int32_t partial_covariance(SSTask* task, std::uint64_t estimates, std::uint64_t method) {
  const bool cov = estimates & SSEstPartialCov, cor = estimates & SSEstPartialCor;
  Checks check(task);
  // Covariances win when the task has both matrices. When it has neither, the status is
  // SSErrorCov.
  const bool correlations = !check.has(SSParCov);
  const SSParameter storage = correlations ? SSParCorStorage : SSParCovStorage;
  if (correlations) check.needs(SSParCor, SSErrorCov);
  check.needs({storage, SSParPartialIndices});
  if (cov) check.needs({SSParPartialCov, SSParPartialCovStorage});
  if (cor) check.needs({SSParPartialCor, SSParPartialCorStorage});
  check.that(method & SSMethodFast, SSErrorMethod);
  if (check.status) return check.status;

  // A missing dimension counts as 0, so it is reported as a fault of the sets and not by a status
  // of its own.
  const std::int64_t p = task->has(SSParDimension) ? task->integer(SSParDimension) : 0;
  if (p < 1) return SSErrorPartialSets;
  const Buffer<std::int64_t> kept({p}), others({p});
  if (!kept || !others) return SSErrorMemory;
  std::int64_t k = 0, m = 0;
  for (std::int64_t j = 0; j < p; ++j) {
    // Any value but 1 and -1 leaves the variable out altogether: 1, 0, -1, 1 gives kept = {0, 3}
    // and others = {2}.
    const std::int64_t set = task->integer(SSParPartialIndices, j);
    if (set == 1) kept[k++] = j;
    if (set == -1) others[m++] = j;
  }
  if (k == 0 || m == 0) return SSErrorPartialSets;

  const Buffer<T> inverse({m, m}), cross({m, k}), product({k, m}), partial({k, k});
  if (!inverse || !cross || !product || !partial) return SSErrorMemory;
  const Covariances<T> from{task->array<const T>(correlations ? SSParCor : SSParCov), p,
                            Symmetric(task->integer(storage), p), correlations};
  for (std::int64_t b = 0; b < m; ++b) {
    // The smaller index goes first because the product with the deviations may round differently
    // when they change places; mirrored elements are thus equal to the last bit.
    for (std::int64_t a = 0; a < m; ++a) inverse[a + b * m] = from(others[std::min(a, b)], others[std::max(a, b)]);
  }
  for (std::int64_t b = 0; b < k; ++b) {
    for (std::int64_t a = 0; a < m; ++a) cross[a + b * m] = from(others[a], kept[b]);
    for (std::int64_t a = 0; a < k; ++a) partial[a + b * k] = from(kept[std::min(a, b)], kept[std::max(a, b)]);
  }
  // The factorization fails when S_mm is not positive definite, for instance when a conditioning
  // variable is constant.
  if (linalg::potrf('U', m, inverse.get(), m) != 0) return SSErrorNotPositive;
  if (linalg::potri('U', m, inverse.get(), m) != 0) return SSErrorNoInverse;
  // potri leaves the inverse in the upper triangle only, while gemm reads the whole matrix;
  // without this copy it would take old covariances from the lower one.
  upper_triangle(m, [&](std::int64_t a, std::int64_t b) { inverse[b + a * m] = inverse[a + b * m]; });
  linalg::gemm('T', 'N', k, m, m, T(1), cross.get(), m, inverse.get(), m, T(0), product.get(), k);
  // With single variables and S_kk = 4, S_km = 2, S_mm = 2, product is 2 * 0.5 = 1, and partial
  // becomes 4 - 1 * 2 = 2.
  linalg::gemm('N', 'N', k, k, m, T(-1), product.get(), k, cross.get(), m, T(1), partial.get(), k);

  // The results have order k, not p, and their indices are positions in `kept`.
  const auto write = [&](SSParameter matrix, SSParameter its_storage, auto value) {
    Symmetric(task->integer(its_storage), k).write(task->array<T>(matrix), value);
  };
  const auto covariance = [&](std::int64_t a, std::int64_t b) { return partial[a + b * k]; };
  if (cov) write(SSParPartialCov, SSParPartialCovStorage, covariance);
  if (cor) {
    write(SSParPartialCor, SSParPartialCorStorage, [&](std::int64_t a, std::int64_t b) {
      // The diagonal keeps the partial variances instead of ones, the same layout that Covariances
      // reads.
      return a == b ? covariance(a, a)
                    : T(double(covariance(a, b)) / root_of_product(covariance(a, a), covariance(b, b)));
    });
  }
  return SSOk;
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSPartialCovariance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable*) {
  return qor::vs::ss::partial_covariance<double>(task, estimates, method);
}
int32_t _kadsSSPartialCovariance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable*) {
  return qor::vs::ss::partial_covariance<float>(task, estimates, method);
}
