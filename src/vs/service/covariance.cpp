// Whether a covariance matrix is positive definite, and its inverse. Matrices are p x p, stored by columns.
#include <qor/random.h>
#include <qor/summary_statistics.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/buffer.hpp"
#include "platform/linear_algebra.hpp"

namespace {

using Index = std::int64_t;

// The least eigenvalue that a matrix may keep, and the least one that counts as positive.
template <class T>
constexpr T accepted = sizeof(T) == 8 ? T(1e-15) : T(1e-6f);
template <class T>
constexpr T positive = 1000 * std::numeric_limits<T>::denorm_min();

template <class T>
std::int32_t test_rank(Index p, T* a) {
  if (p < 1) return SSErrorDimension;
  if (p == 1) {
    if (a[0] > 0) return SSOk;
    if (!(a[0] >= -positive<T>)) return SSErrorNotDefinite;
    a[0] = positive<T>;
    return SSOk;
  }
  const qor::Buffer<T> eigenvalue({p}), diagonal({p}), work({3, p});
  if (!eigenvalue || !diagonal || !work) return SSErrorMemory;
  const auto on_diagonal = [=](Index i) -> T& { return a[i * (p + 1)]; };
  for (Index i = 0; i < p; ++i) diagonal[i] = on_diagonal(i);
  if (qor::linalg::syev('N', 'U', p, a, p, eigenvalue.get(), work.get(), 3 * p) != 0) return SSErrorRankEigenvalues;
  for (Index i = 0; i < p; ++i) on_diagonal(i) = diagonal[i];

  // The least one comes first. A hundredth of the next positive one is what the diagonal may be raised by.
  if (eigenvalue[0] > accepted<T>) return SSOk;
  const T* next = std::find_if(&eigenvalue[1], &eigenvalue[0] + p, [](T value) { return value >= positive<T>; });
  if (next == &eigenvalue[0] + p) return SSErrorNotDefinite;
  const T shift = T(0.01) * *next;
  if (!(eigenvalue[0] + shift >= positive<T>)) return SSErrorNotDefinite;
  for (Index i = 0; i < p; ++i) on_diagonal(i) += shift;
  return SSOk;
}

// Whether 1/determinant is of use: it is 0 when the determinant leaves the range of T.
template <class T>
bool is_inverse(T x) {
  return std::isfinite(x) && x != 0;
}

// The lower triangle of the adjugate by the determinant; elements above the diagonal stay.
template <class T>
std::int32_t invert_small(Index p, T* m) {
  if (p == 1) {
    const T inverse = 1 / m[0];
    if (!is_inverse(inverse)) return SSErrorCovFactor;
    m[0] = inverse;
  } else if (p == 2) {
    const T a = m[0], b = m[1], d = m[3], inverse = 1 / (d * a - b * b);
    if (!is_inverse(inverse)) return SSErrorCovFactor;
    m[0] = d * inverse;
    m[1] = -b * inverse;
    m[3] = a * inverse;
  } else {
    const T a = m[0], b = m[1], c = m[2], d = m[4], e = m[5], f = m[8];
    const T inverse = 1 / (((c + c) * (e * b) + f * (d * a)) - ((c * c) * d + ((e * e) * a + (b * b) * f)));
    if (!is_inverse(inverse)) return SSErrorCovFactor;
    m[0] = (f * d - e * e) * inverse;
    m[1] = (c * e - b * f) * inverse;
    m[2] = (e * b - c * d) * inverse;
    m[4] = (f * a - c * c) * inverse;
    m[5] = (c * b - a * e) * inverse;
    m[8] = (d * a - b * b) * inverse;
  }
  return SSOk;
}

template <class T>
std::int32_t invert(Index p, T* a) {
  if (p < 1) return SSErrorDimension;
  if (p <= 3) return invert_small(p, a);
  if (qor::linalg::potrf('L', p, a, p) != 0) return SSErrorCovFactor;
  return qor::linalg::potri('L', p, a, p) == 0 ? SSOk : SSErrorCovInverse;
}

}  // namespace

int32_t __kaddTestCovRank(int64_t p, double* a) { return test_rank(p, a); }
int32_t __kadsTestCovRank(int64_t p, float* a) { return test_rank(p, a); }
int32_t __kaddInvCov(int64_t p, double* a) { return invert(p, a); }
int32_t __kadsInvCov(int64_t p, float* a) { return invert(p, a); }
