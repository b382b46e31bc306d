// The repair of a correlation matrix that is not positive definite: its eigenvalues are raised to a small floor, and
// the result is scaled so that the diagonal is 1 again.
#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/buffer.hpp"
#include "platform/linear_algebra.hpp"
#include "vs/ss/checks.hpp"
#include "vs/ss/symmetric.hpp"

namespace qor::vs::ss {
namespace {

// Rounding moves eigenvalues by about p times the spacing of numbers around 1.
template <class T>
T least_eigenvalue(std::int64_t p) {
  return std::max(sizeof(T) == 8 ? T(1e-14) : T(1e-6), T(p) * std::numeric_limits<T>::epsilon());
}

template <class T>
std::int32_t repair(SSTask* task, std::uint64_t method) {
  Checks check(task);
  const std::int64_t p = check.count(SSParDimension);
  check.needs({SSParCor});
  const std::int64_t storage = check.matrix_storage(SSParCorStorage);
  check.needs({SSParParamCor});
  const std::int64_t new_storage = check.matrix_storage(SSParParamCorStorage);
  if (check.status) return check.status;
  const T* const from = task->array<const T>(SSParCor);
  T* const to = task->array<T>(SSParParamCor);
  if (from == to && new_storage == SSFull && storage != SSFull) return SSErrorStorageCode;
  if (!(method & SSMethodRepair)) return SSErrorMethod;

  const Buffer<T> correlations({p, p}), vectors({p, p}), eigenvalues({p}), diagonal({p}), work({50, p});
  if (!correlations || !vectors || !eigenvalues || !diagonal || !work) return SSErrorMemory;
  const Symmetric form(storage, p);
  bool has_nan = false;
  upper_triangle(p, [&](std::int64_t i, std::int64_t j) {
    const T value = i == j && storage != SSLower ? T(1) : from[form.at(i, j)];
    correlations[i + j * p] = vectors[i + j * p] = value;
    has_nan |= std::isnan(value);
  });
  if (has_nan) return SSErrorEigenvalues;
  if (linalg::syev('V', 'U', p, vectors.get(), p, eigenvalues.get(), work.get(), 50 * p) != 0) {
    return SSErrorEigenvalues;
  }
  const T least = least_eigenvalue<T>(p);
  const std::int64_t raised =
      std::count_if(&eigenvalues[0], &eigenvalues[0] + p, [&](T value) { return value < least; });
  if (raised == p) return SSErrorAllEigenvalues;
  if (raised == 0 && from == to && storage == new_storage) return SSWarningNothingToRepair;
  if (raised > 0) {
    // With V the eigenvectors and L the eigenvalues, V L V' has the diagonal d; each element is divided by the roots of
    // its two. That divides the least eigenvalue by d at most, and rounding moves it by a few times `least`. It is
    // raised by as much more, so that the result needs no further repair.
    const auto raise = [&](T floor) {
      std::fill_n(diagonal.get(), p, T(0));
      for (std::int64_t k = 0; k < p; ++k) {
        eigenvalues[k] = std::max(eigenvalues[k], floor);
        for (std::int64_t i = 0; i < p; ++i) diagonal[i] += vectors[i + k * p] * vectors[i + k * p] * eigenvalues[k];
      }
    };
    raise(least);
    raise(4 * least * *std::max_element(diagonal.get(), diagonal.get() + p));
    for (std::int64_t k = 0; k < p; ++k) {
      for (std::int64_t i = 0; i < p; ++i) {
        vectors[i + k * p] *= 1 / std::sqrt(diagonal[i]) * std::sqrt(eigenvalues[k]);
      }
    }
    linalg::syrk('U', 'N', p, p, T(1), vectors.get(), p, T(0), correlations.get(), p);
  }
  Symmetric(new_storage, p).write(to, [&](std::int64_t i, std::int64_t j) {
    return i == j ? T(1) : correlations[i + j * p];
  });
  return raised > 0 ? SSOk : SSWarningNothingToRepair;
}

}  // namespace
}  // namespace qor::vs::ss

int32_t _kaddSSCorParametrization(SSTask* task, uint64_t, uint64_t method) {
  return qor::vs::ss::repair<double>(task, method);
}
int32_t _kadsSSCorParametrization(SSTask* task, uint64_t, uint64_t method) {
  return qor::vs::ss::repair<float>(task, method);
}
