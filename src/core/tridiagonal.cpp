// Systems with a tridiagonal matrix A, whose diagonals are dl (below, n - 1 elements), d (n) and du (above, n - 1).
// Rows are not exchanged, so A should be dominated by its diagonal.
//
// Both ends are eliminated towards the row in the middle (Babuska 1972), so that two chains of divisions run side by
// side. In place of each row stay its reciprocal pivot and the elements beside it, divided by the pivot.
#include <cmath>

#include "core/exports.hpp"

namespace {

// 0, or the number of a row whose pivot is zero.
template <class T>
std::int64_t factor(std::int64_t n, T* dl, T* d, T* du) {
  // Takes the element on the outer side out of row i; the one on the inner side is left to the next row.
  const auto eliminate = [&](std::int64_t i, T& outer, T& inner, T& done) {
    const T pivot = d[i] - outer * done;
    d[i] = 1 / pivot;
    outer *= d[i];
    done = inner /= pivot;
    return !std::isinf(d[i]);
  };
  const std::int64_t middle = n / 2;
  T none = 0, above = 0, below = 0;
  for (std::int64_t i = 0, j = n - 1; i < middle; ++i, --j) {
    if (!eliminate(i, i > 0 ? dl[i - 1] : none, du[i], above)) return i + 1;
    if (j > middle && !eliminate(j, j < n - 1 ? du[j] : none, dl[j - 1], below)) return j + 1;
  }
  if (n < 1) return 0;
  T& upper = middle > 0 ? dl[middle - 1] : none;
  T& lower = middle < n - 1 ? du[middle] : none;
  d[middle] = 1 / ((d[middle] - upper * above) - lower * below);
  upper *= d[middle];
  lower *= d[middle];
  return std::isinf(d[middle]) ? middle + 1 : 0;
}

// Several columns side by side, since each element waits for the one before.
template <int columns, class T>
void solve(std::int64_t n, const T* dl, const T* d, const T* du, T* b, std::int64_t ldb) {
  const std::int64_t middle = n / 2;
  T x[columns] = {}, y[columns] = {};
  for (std::int64_t i = 0, j = n - 1; i < middle; ++i, --j) {
    const T above = i > 0 ? dl[i - 1] : T(0), below = j < n - 1 ? du[j] : T(0);
    for (int c = 0; c < columns; ++c) x[c] = b[c * ldb + i] = b[c * ldb + i] * d[i] - above * x[c];
    if (j == middle) break;
    for (int c = 0; c < columns; ++c) y[c] = b[c * ldb + j] = b[c * ldb + j] * d[j] - below * y[c];
  }
  const T above = middle > 0 ? dl[middle - 1] : T(0), below = middle < n - 1 ? du[middle] : T(0);
  for (int c = 0; c < columns; ++c) {
    T& solution = b[c * ldb + middle];
    x[c] = y[c] = solution = (solution * d[middle] - above * x[c]) - below * y[c];
  }
  for (std::int64_t i = middle - 1, j = middle + 1; i >= 0; --i, ++j) {
    for (int c = 0; c < columns; ++c) x[c] = b[c * ldb + i] -= du[i] * x[c];
    if (j == n) break;
    for (int c = 0; c < columns; ++c) y[c] = b[c * ldb + j] -= dl[j - 1] * y[c];
  }
}

template <class T>
void solve_all(std::int64_t n, std::int64_t nrhs, const T* dl, const T* d, const T* du, T* b, std::int64_t ldb) {
  if (n < 1) return;
  for (; nrhs >= 4; nrhs -= 4, b += 4 * ldb) solve<4>(n, dl, d, du, b, ldb);
  for (; nrhs >= 1; --nrhs, b += ldb) solve<1>(n, dl, d, du, b, ldb);
}

}  // namespace

#define BOTH(T, p)                                                                                                 \
  void p##dttrfb_4dfl(const std::int64_t* n, T* dl, T* d, T* du, std::int64_t* info) {                             \
    *info = factor(*n, dl, d, du);                                                                                 \
  }                                                                                                                \
  /* Only the system itself is solved, not the transposed one. */                                                  \
  void p##dttrsb_4dfl(const char* trans, const std::int64_t* n, const std::int64_t* nrhs, const T* dl, const T* d, \
                      const T* du, T* b, const std::int64_t* ldb, std::int64_t* info) {                            \
    *info = *trans == 'N' || *trans == 'n' ? 0 : -1;                                                               \
    if (*info == 0) solve_all(*n, *nrhs, dl, d, du, b, *ldb);                                                      \
  }                                                                                                                \
  void p##dtsvb_4dfl(const std::int64_t* n, const std::int64_t* nrhs, T* dl, T* d, T* du, T* b,                    \
                     const std::int64_t* ldb, std::int64_t* info) {                                                \
    *info = factor(*n, dl, d, du);                                                                                 \
    if (*info == 0) solve_all(*n, *nrhs, dl, d, du, b, *ldb);                                                      \
  }
BOTH(double, d)
BOTH(float, s)
