// Systems with a tridiagonal matrix A, whose diagonals are dl (below, n - 1 elements), d (n) and du (above, n - 1).
// Rows are not exchanged, so A should be dominated by its diagonal.
//
// A = L U, where L has the pivots in its diagonal and U ones. In place of A stay what the solution multiplies by: in d
// the reciprocal pivots, in du the elements of U, in dl those of L over the pivot of their row.
#include <cmath>

#include "core/exports.hpp"

namespace {

// 0, or the number of the row whose pivot is zero.
template <class T>
std::int64_t factor(std::int64_t n, T* dl, T* d, T* du) {
  T above = 0;  // the element of U in the row before
  for (std::int64_t i = 0; i < n; ++i) {
    const T pivot = i == 0 ? d[0] : d[i] - dl[i - 1] * above;
    d[i] = 1 / pivot;
    if (std::isinf(d[i])) return i + 1;
    if (i > 0) dl[i - 1] *= d[i];
    if (i + 1 < n) above = du[i] /= pivot;
  }
  return 0;
}

// Several columns side by side, since each element waits for the one before.
template <int columns, class T>
void solve(std::int64_t n, const T* dl, const T* d, const T* du, T* b, std::int64_t ldb) {
  T x[columns];
  for (int c = 0; c < columns; ++c) x[c] = b[c * ldb] *= d[0];
  for (std::int64_t i = 1; i < n; ++i) {
    for (int c = 0; c < columns; ++c) x[c] = b[c * ldb + i] = b[c * ldb + i] * d[i] - dl[i - 1] * x[c];
  }
  for (std::int64_t i = n - 2; i >= 0; --i) {
    for (int c = 0; c < columns; ++c) x[c] = b[c * ldb + i] -= du[i] * x[c];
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
