// BLAS and LAPACK over the system's Fortran libraries, and solvers for tridiagonal systems.
#include <cstdio>
#include <limits>
#include <vector>

#include "core/exports.hpp"

namespace {

// The system's libraries count in 32 bits.
class Int {
 public:
  Int(const std::int64_t* value) : value_(int(*value)) {
    if (*value != value_) {
      std::fprintf(stderr, "The system's linear algebra cannot handle a dimension of %lld\n", (long long)*value);
      qor_serv_exit(3);
    }
  }
  operator const int*() const { return &value_; }

 private:
  int value_;
};

// An info argument, brought back as 64 bits.
class Info {
 public:
  explicit Info(std::int64_t* info) : wide_(info) {}
  ~Info() { *wide_ = value_; }
  operator int*() { return &value_; }

 private:
  std::int64_t* wide_;
  int value_ = 0;
};

// b = alpha op(A) b for the triangle A with the packed columns ap.
template <class T>
void packed_triangle(const char* side, const char* uplo, const char* transa, const char* diag, std::int64_t m,
                     std::int64_t n, T alpha, const T* ap, T* b, std::int64_t ldb, auto trmm) {
  const bool left = *side == 'L' || *side == 'l', lower = *uplo == 'L' || *uplo == 'l';
  const std::int64_t k = left ? m : n;
  std::vector<T> full(std::size_t(k * k));
  for (std::int64_t j = 0; j < k; ++j) {
    for (std::int64_t i = lower ? j : 0; i < (lower ? k : j + 1); ++i) full[std::size_t(j * k + i)] = *ap++;
  }
  trmm(side, uplo, transa, diag, &m, &n, &alpha, full.data(), &k, b, &ldb);
}

// Tridiagonal matrices: dl, d, du are the diagonals below, on and above the main one, of n-1, n and n-1 elements. The
// factors L and U take their place; rows are never exchanged, so a zero on the way means that there are none.
template <class T>
std::int64_t factor(std::int64_t n, T* dl, T* d, const T* du) {
  if (n < 0) return -1;
  for (std::int64_t i = 0; i < n; ++i) {
    if (d[i] == 0) return i + 1;
    if (i + 1 < n) {
      dl[i] /= d[i];
      d[i + 1] -= dl[i] * du[i];
    }
  }
  return 0;
}

template <class T>
void solve(std::int64_t n, std::int64_t nrhs, const T* dl, const T* d, const T* du, T* b, std::int64_t ldb) {
  if (n <= 0) return;
  for (std::int64_t j = 0; j < nrhs; ++j, b += ldb) {
    for (std::int64_t i = 1; i < n; ++i) b[i] -= dl[i - 1] * b[i - 1];
    b[n - 1] /= d[n - 1];
    for (std::int64_t i = n - 2; i >= 0; --i) b[i] = (b[i] - du[i] * b[i + 1]) / d[i];
  }
}
// The transposed system: U' is lower, L' is upper.
template <class T>
void solve_transposed(std::int64_t n, std::int64_t nrhs, const T* dl, const T* d, const T* du, T* b, std::int64_t ldb) {
  if (n <= 0) return;
  for (std::int64_t j = 0; j < nrhs; ++j, b += ldb) {
    b[0] /= d[0];
    for (std::int64_t i = 1; i < n; ++i) b[i] = (b[i] - du[i - 1] * b[i - 1]) / d[i];
    for (std::int64_t i = n - 2; i >= 0; --i) b[i] -= dl[i] * b[i + 1];
  }
}

}  // namespace

#define COUNT const std::int64_t*
// Fortran gets the length of each character argument behind all others.
#define BOTH(T, p)                                                                                                     \
  extern "C" {                                                                                                         \
  void p##syr_(const char*, const int*, const T*, const T*, const int*, T*, const int*, std::size_t);                  \
  void p##syrk_(const char*, const char*, const int*, const int*, const T*, const T*, const int*, const T*, T*,        \
                const int*, std::size_t, std::size_t);                                                                 \
  void p##gemm_(const char*, const char*, const int*, const int*, const int*, const T*, const T*, const int*,          \
                const T*, const int*, const T*, T*, const int*, std::size_t, std::size_t);                             \
  void p##gemv_(const char*, const int*, const int*, const T*, const T*, const int*, const T*, const int*, const T*,   \
                T*, const int*, std::size_t);                                                                          \
  void p##symm_(const char*, const char*, const int*, const int*, const T*, const T*, const int*, const T*,            \
                const int*, const T*, T*, const int*, std::size_t, std::size_t);                                       \
  void p##trmm_(const char*, const char*, const char*, const char*, const int*, const int*, const T*, const T*,        \
                const int*, T*, const int*, std::size_t, std::size_t, std::size_t, std::size_t);                       \
  void p##potrf_(const char*, const int*, T*, const int*, int*, std::size_t);                                          \
  void p##potri_(const char*, const int*, T*, const int*, int*, std::size_t);                                          \
  void p##trtri_(const char*, const char*, const int*, T*, const int*, int*, std::size_t, std::size_t);                \
  void p##syev_(const char*, const char*, const int*, T*, const int*, T*, T*, const int*, int*, std::size_t,           \
                std::size_t);                                                                                          \
  void p##spevd_(const char*, const char*, const int*, T*, T*, T*, const int*, T*, const int*, int*, const int*, int*, \
                 std::size_t, std::size_t);                                                                            \
  }                                                                                                                    \
  void qor_blas_##p##syr(const char* uplo, COUNT n, const T* alpha, const T* x, COUNT incx, T* a, COUNT lda) {         \
    p##syr_(uplo, Int(n), alpha, x, Int(incx), a, Int(lda), 1);                                                        \
  }                                                                                                                    \
  void qor_blas_##p##syrk(const char* uplo, const char* trans, COUNT n, COUNT k, const T* alpha, const T* a,           \
                          COUNT lda, const T* beta, T* c, COUNT ldc) {                                                 \
    p##syrk_(uplo, trans, Int(n), Int(k), alpha, a, Int(lda), beta, c, Int(ldc), 1, 1);                                \
  }                                                                                                                    \
  void qor_blas_##p##gemm(const char* transa, const char* transb, COUNT m, COUNT n, COUNT k, const T* alpha,           \
                          const T* a, COUNT lda, const T* b, COUNT ldb, const T* beta, T* c, COUNT ldc) {              \
    p##gemm_(transa, transb, Int(m), Int(n), Int(k), alpha, a, Int(lda), b, Int(ldb), beta, c, Int(ldc), 1, 1);        \
  }                                                                                                                    \
  void qor_blas_##p##gemv(const char* trans, COUNT m, COUNT n, const T* alpha, const T* a, COUNT lda, const T* x,      \
                          COUNT incx, const T* beta, T* y, COUNT incy) {                                               \
    p##gemv_(trans, Int(m), Int(n), alpha, a, Int(lda), x, Int(incx), beta, y, Int(incy), 1);                          \
  }                                                                                                                    \
  void qor_blas_x##p##symm(const char* side, const char* uplo, COUNT m, COUNT n, const T* alpha, const T* a,           \
                           COUNT lda, const T* b, COUNT ldb, const T* beta, T* c, COUNT ldc) {                         \
    p##symm_(side, uplo, Int(m), Int(n), alpha, a, Int(lda), b, Int(ldb), beta, c, Int(ldc), 1, 1);                    \
  }                                                                                                                    \
  void qor_blas_##p##trmm(const char* side, const char* uplo, const char* transa, const char* diag, COUNT m, COUNT n,  \
                          const T* alpha, const T* a, COUNT lda, T* b, COUNT ldb) {                                    \
    p##trmm_(side, uplo, transa, diag, Int(m), Int(n), alpha, a, Int(lda), b, Int(ldb), 1, 1, 1, 1);                   \
  }                                                                                                                    \
  /* The system's routines may be called from any thread, so the other forms are the same. */                          \
  [[gnu::alias("qor_blas_" #p "syr")]] decltype(qor_blas_##p##syr) qor_blas_x##p##syr;                                 \
  [[gnu::alias("qor_blas_" #p "syrk")]] decltype(qor_blas_##p##syrk) qor_blas_x##p##syrk;                              \
  [[gnu::alias("qor_blas_" #p "gemm")]] decltype(qor_blas_##p##gemm) qor_blas_x##p##gemm;                              \
  [[gnu::alias("qor_blas_" #p "trmm")]] decltype(qor_blas_##p##trmm) qor_blas4zem_##p##trmm;                           \
  [[gnu::alias("qor_blas_" #p "trmm")]] decltype(qor_blas_##p##trmm) qor_blas_x##p##trmm_4zem;                         \
  void qor_blas4zem_##p##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, COUNT m,      \
                               COUNT n, const T* alpha, const T* ap, T* b, COUNT ldb) {                                \
    packed_triangle(side, uplo, transa, diag, *m, *n, *alpha, ap, b, *ldb, qor_blas_##p##trmm);                        \
  }                                                                                                                    \
  void qor_lapack_##p##potrf(const char* uplo, COUNT n, T* a, COUNT lda, std::int64_t* info) {                         \
    p##potrf_(uplo, Int(n), a, Int(lda), Info(info), 1);                                                               \
  }                                                                                                                    \
  void qor_lapack_##p##potri(const char* uplo, COUNT n, T* a, COUNT lda, std::int64_t* info) {                         \
    p##potri_(uplo, Int(n), a, Int(lda), Info(info), 1);                                                               \
  }                                                                                                                    \
  void qor_lapack_##p##trtri(const char* uplo, const char* diag, COUNT n, T* a, COUNT lda, std::int64_t* info) {       \
    p##trtri_(uplo, diag, Int(n), a, Int(lda), Info(info), 1, 1);                                                      \
  }                                                                                                                    \
  void qor_lapack_##p##syev(const char* jobz, const char* uplo, COUNT n, T* a, COUNT lda, T* w, T* work, COUNT lwork,  \
                            std::int64_t* info) {                                                                      \
    p##syev_(jobz, uplo, Int(n), a, Int(lda), w, work, Int(lwork), Info(info), 1, 1);                                  \
  }                                                                                                                    \
  void qor_lapack_##p##spevd(const char* jobz, const char* uplo, COUNT n, T* ap, T* w, T* z, COUNT ldz, T* work,       \
                             COUNT lwork, std::int64_t* iwork, COUNT liwork, std::int64_t* info) {                     \
    /* Scratch of 64-bit integers has room for as many of 32. */                                                       \
    p##spevd_(jobz, uplo, Int(n), ap, w, z, Int(ldz), work, Int(lwork), reinterpret_cast<int*>(iwork), Int(liwork),    \
              Info(info), 1, 1);                                                                                       \
  }                                                                                                                    \
  void p##dttrfb_4dfl(COUNT n, T* dl, T* d, T* du, std::int64_t* info) { *info = factor(*n, dl, d, du); }              \
  void p##dttrsb_4dfl(const char* trans, COUNT n, COUNT nrhs, const T* dl, const T* d, const T* du, T* b, COUNT ldb,   \
                      std::int64_t* info) {                                                                            \
    const bool plain = *trans == 'N' || *trans == 'n';                                                                 \
    *info = *n < 0 ? -2 : *nrhs < 0 ? -3 : *ldb < *n ? -8 : 0;                                                         \
    if (*info == 0) (plain ? solve<T> : solve_transposed<T>)(*n, *nrhs, dl, d, du, b, *ldb);                           \
  }                                                                                                                    \
  void p##dtsvb_4dfl(COUNT n, COUNT nrhs, T* dl, T* d, T* du, T* b, COUNT ldb, std::int64_t* info) {                   \
    *info = factor(*n, dl, d, du);                                                                                     \
    if (*info == 0) solve(*n, *nrhs, dl, d, du, b, *ldb);                                                              \
  }
BOTH(double, d)
BOTH(float, s)
