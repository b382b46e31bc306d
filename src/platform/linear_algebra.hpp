// Linear algebra of the core library as overloads for float and double, with arguments by value. Matrices are stored by
// columns. The forms whose names begin with x are for workers of a parallel run.
#pragma once
#include "platform/core_library.hpp"

namespace qor::linalg {

using std::int64_t;

#define QOR_OVERLOADS(T, p)                                                                                           \
  /* a += alpha x x', one triangle of a */                                                                            \
  inline void syr(char uplo, int64_t n, T alpha, const T* x, int64_t incx, T* a, int64_t lda) {                       \
    core().qor_blas_##p##syr(&uplo, &n, &alpha, x, &incx, a, &lda);                                                   \
  }                                                                                                                   \
  inline void xsyr(char uplo, int64_t n, T alpha, const T* x, int64_t incx, T* a, int64_t lda) {                      \
    core().qor_blas_x##p##syr(&uplo, &n, &alpha, x, &incx, a, &lda);                                                  \
  }                                                                                                                   \
  /* c = alpha a a' + beta c (a' a for trans T), one triangle of c */                                                 \
  inline void syrk(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, T beta, T* c,       \
                   int64_t ldc) {                                                                                     \
    core().qor_blas_##p##syrk(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, c, &ldc);                                \
  }                                                                                                                   \
  inline void xsyrk(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, T beta, T* c,      \
                    int64_t ldc) {                                                                                    \
    core().qor_blas_x##p##syrk(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, c, &ldc);                               \
  }                                                                                                                   \
  /* c = alpha op(a) op(b) + beta c */                                                                                \
  inline void gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,       \
                   const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {                                              \
    core().qor_blas_##p##gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);                \
  }                                                                                                                   \
  inline void xgemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,      \
                    const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {                                             \
    core().qor_blas_x##p##gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);               \
  }                                                                                                                   \
  /* y = alpha op(a) x + beta y */                                                                                    \
  inline void gemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx,      \
                   T beta, T* y, int64_t incy) {                                                                      \
    core().qor_blas_##p##gemv(&trans, &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);                            \
  }                                                                                                                   \
  /* c = alpha a b + beta c with a symmetric */                                                                       \
  inline void xsymm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,         \
                    int64_t ldb, T beta, T* c, int64_t ldc) {                                                         \
    core().qor_blas_x##p##symm(&side, &uplo, &m, &n, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);                       \
  }                                                                                                                   \
  /* b = alpha op(a) b with a triangular */                                                                           \
  inline void trmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,           \
                   int64_t lda, T* b, int64_t ldb) {                                                                  \
    core().qor_blas_##p##trmm(&side, &uplo, &transa, &diag, &m, &n, &alpha, a, &lda, b, &ldb);                        \
  }                                                                                                                   \
  /* The rest returns info: 0 when all went well. Cholesky factor, and the inverse from it. */                        \
  [[nodiscard]] inline int64_t potrf(char uplo, int64_t n, T* a, int64_t lda) {                                       \
    int64_t info;                                                                                                     \
    core().qor_lapack_##p##potrf(&uplo, &n, a, &lda, &info);                                                          \
    return info;                                                                                                      \
  }                                                                                                                   \
  [[nodiscard]] inline int64_t potri(char uplo, int64_t n, T* a, int64_t lda) {                                       \
    int64_t info;                                                                                                     \
    core().qor_lapack_##p##potri(&uplo, &n, a, &lda, &info);                                                          \
    return info;                                                                                                      \
  }                                                                                                                   \
  /* Inverse of a triangle. */                                                                                        \
  [[nodiscard]] inline int64_t trtri(char uplo, char diag, int64_t n, T* a, int64_t lda) {                            \
    int64_t info;                                                                                                     \
    core().qor_lapack_##p##trtri(&uplo, &diag, &n, a, &lda, &info);                                                   \
    return info;                                                                                                      \
  }                                                                                                                   \
  /* Eigenvalues w, and eigenvectors for jobz V, of a full and of a packed symmetric matrix. */                       \
  [[nodiscard]] inline int64_t syev(char jobz, char uplo, int64_t n, T* a, int64_t lda, T* w, T* work,                \
                                    int64_t lwork) {                                                                  \
    int64_t info;                                                                                                     \
    core().qor_lapack_##p##syev(&jobz, &uplo, &n, a, &lda, w, work, &lwork, &info);                                   \
    return info;                                                                                                      \
  }                                                                                                                   \
  [[nodiscard]] inline int64_t spevd(char jobz, char uplo, int64_t n, T* ap, T* w, T* z, int64_t ldz, T* work,        \
                                     int64_t lwork, int64_t* iwork, int64_t liwork) {                                 \
    int64_t info;                                                                                                     \
    core().qor_lapack_##p##spevd(&jobz, &uplo, &n, ap, w, z, &ldz, work, &lwork, iwork, &liwork, &info);              \
    return info;                                                                                                      \
  }                                                                                                                   \
  /* Tridiagonal systems without exchange of rows: factor in place, solve with the factors, both at once. */          \
  [[nodiscard]] inline int64_t tridiagonal_factor(int64_t n, T* dl, T* d, T* du) {                                    \
    int64_t info;                                                                                                     \
    core().p##dttrfb_4dfl(&n, dl, d, du, &info);                                                                      \
    return info;                                                                                                      \
  }                                                                                                                   \
  [[nodiscard]] inline int64_t tridiagonal_solve(int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, T* b, \
                                                 int64_t ldb) {                                                       \
    int64_t info;                                                                                                     \
    core().p##dttrsb_4dfl("N", &n, &nrhs, dl, d, du, b, &ldb, &info);                                                 \
    return info;                                                                                                      \
  }                                                                                                                   \
  [[nodiscard]] inline int64_t tridiagonal_factor_solve(int64_t n, int64_t nrhs, T* dl, T* d, T* du, T* b,            \
                                                        int64_t ldb) {                                                \
    int64_t info;                                                                                                     \
    core().p##dtsvb_4dfl(&n, &nrhs, dl, d, du, b, &ldb, &info);                                                       \
    return info;                                                                                                      \
  }
// The two expansions give the same function names, told apart by the type of the array pointers; a
// double literal for alpha or beta beside float arrays therefore still picks the float form and is
// converted. For d the tridiagonal calls become ddttrfb_4dfl, ddttrsb_4dfl and ddtsvb_4dfl, for s
// they begin with s. A routine added to the macro needs both its d and its s name in
// core/functions.def, as the members of CoreLibrary come from there, and load() ends the process
// if the library lacks either. The expansions are whole function definitions, so no semicolon
// follows.
QOR_OVERLOADS(double, d)
QOR_OVERLOADS(float, s)
#undef QOR_OVERLOADS

}  // namespace qor::linalg
