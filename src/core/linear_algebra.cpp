// BLAS and LAPACK over the system's Fortran libraries.
#include <cstdio>
#include <memory>
#include <new>

#include "core/exports.hpp"

namespace {

using Count = const std::int64_t*;

// Passes calls that count in 64 bits on to Fortran routines that count in 32, without copying
// arguments. The functions that BOTH generates hand theirs to blas or lapack, which test the
// integers with fits and then let call append the hidden character lengths. The two differ in how
// they refuse a number that is too large: blas has no status to return and ends the process, while
// lapack stores a negative position in info and returns. The packed product first spreads its
// triangle into a full square, then goes through the ordinary checked trmm.
[[noreturn]] void end(const char* reason) {
  std::fprintf(stderr, "%s\n", reason);
  // This runs std::exit, so the exit handlers and static destructors of the whole program run
  // before it ends with status 3.
  qor_serv_exit(3);
  // Callers carry on as if the test had passed, so control must not come back here: if
  // qor_serv_exit ever returned, the behaviour would be undefined.
  __builtin_unreachable();
}

// Whether the system's libraries, which count in 32 bits, can work with an argument.
bool fits(Count count) { return *count == int(*count); }
// Takes flags, matrices and scalars, which need no test. Overload resolution decides by pointer
// type alone: an integer array passed as std::int64_t* would land in the overload above and have
// its first element read as a count.
bool fits(const void*) { return true; }

// The low half of a number comes first in memory, so an integer of 64 bits that fits also serves as one of 32. Fortran
// gets the lengths of character arguments behind all others; a routine with fewer than four ignores the rest.
template <class... A>
void call(void (*routine)(), A... arguments) {
  using Length = std::size_t;
  // The routines are declared without parameters, so the cast builds the real signature from the
  // types of the arguments given. The compiler can't check these against the Fortran side; their
  // order and types must be right where blas or lapack is called. Each flag is one character long,
  // hence the ones; trmm, with side, uplo, transa and diag, needs all four.
  reinterpret_cast<void (*)(A..., Length, Length, Length, Length)>(routine)(arguments..., 1, 1, 1, 1);
}

template <class... A>
void blas(void (*routine)(), A... arguments) {
  // 2147483647 passes, but 2147483648 turns into -2147483648 as an int, differs and ends the
  // process before the routine has touched any output. A negative increment such as -1 passes,
  // since its low half is also -1.
  if (!(fits(arguments) && ...)) end("The system's linear algebra cannot handle an array of this size");
  call(routine, arguments...);
}

// A count that does not fit is refused as LAPACK refuses any argument: with its position, negative.
template <class... A>
void lapack(void (*routine)(), std::int64_t* info, A... arguments) {
  *info = 0;
  // Counts down as the fold goes through the arguments from left to right, and the first misfit is
  // kept. For potrf with n = 2147483648, uplo is -1 and fits, n is -2 and fails, so info becomes
  // -2. The zero stored above also clears the high half of info, as the routine writes only the
  // low one; the last line then extends the sign, turning 4294967294 back into -2.
  int position = 0;
  ((--position, *info = *info == 0 && !fits(arguments) ? position : *info), ...);
  if (*info != 0) return;
  call(routine, arguments..., info);
  *info = int(*info);
}

// b = alpha op(a) b or alpha b op(a), where the triangle a comes packed by columns.
template <class T>
void packed_trmm(auto trmm, const char* side, const char* uplo, const char* transa, const char* diag, Count m, Count n,
                 const T* alpha, const T* ap, T* b, Count ldb) {
  // An empty b leaves nothing to compute, and the square for the other dimension would be
  // allocated in vain.
  if (*m == 0 || *n == 0) return;
  // b is m by n, so a triangle on its left has order m and one on its right order n: with m = 3
  // and n = 5, 3 or 5.
  const std::int64_t order = *side == 'L' || *side == 'l' ? *m : *n;
  const bool lower = *uplo == 'L' || *uplo == 'l';
  // The elements start uninitialised, and the triangle that uplo doesn't name stays so, because
  // trmm doesn't read it. With nothrow a failure comes as null instead of an exception.
  const std::unique_ptr<T[]> a(new (std::nothrow) T[order * order]);
  if (!a) end("There is no memory for a product of matrices");
  // Reads order * (order + 1) / 2 elements in sequence. For order 3, a lower triangle fills a[0],
  // a[1], a[2], then a[4], a[5], then a[8]; an upper one fills a[0], then a[3], a[4], then a[6],
  // a[7], a[8].
  for (std::int64_t j = 0; j < order; ++j) {
    for (std::int64_t i = lower ? j : 0; i < (lower ? order : j + 1); ++i) a[j * order + i] = *ap++;
  }
  // The square has no gaps between columns, so its leading dimension is order. The trmm given here
  // is the exported one, which still tests m, n and ldb.
  trmm(side, uplo, transa, diag, m, n, alpha, a.get(), &order, b, ldb);
}

}  // namespace

// Defines the exported functions for one element type. lapack takes info first but passes it last,
// so positions match the routine's own argument list. The cast of iwork to void* keeps fits from
// reading a workspace that may hold nothing yet.
#define BOTH(T, p)                                                                                                    \
  extern "C" void p##syr_(), p##syrk_(), p##gemm_(), p##gemv_(), p##symm_(), p##trmm_(), p##potrf_(), p##potri_(),    \
      p##trtri_(), p##syev_(), p##spevd_();                                                                           \
                                                                                                                      \
  void qor_blas_##p##syr(const char* uplo, Count n, const T* alpha, const T* x, Count incx, T* a, Count lda) {        \
    blas(p##syr_, uplo, n, alpha, x, incx, a, lda);                                                                   \
  }                                                                                                                   \
  void qor_blas_##p##syrk(const char* uplo, const char* trans, Count n, Count k, const T* alpha, const T* a,          \
                          Count lda, const T* beta, T* c, Count ldc) {                                                \
    blas(p##syrk_, uplo, trans, n, k, alpha, a, lda, beta, c, ldc);                                                   \
  }                                                                                                                   \
  void qor_blas_##p##gemm(const char* transa, const char* transb, Count m, Count n, Count k, const T* alpha,          \
                          const T* a, Count lda, const T* b, Count ldb, const T* beta, T* c, Count ldc) {             \
    blas(p##gemm_, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                                     \
  }                                                                                                                   \
  void qor_blas_##p##gemv(const char* trans, Count m, Count n, const T* alpha, const T* a, Count lda, const T* x,     \
                          Count incx, const T* beta, T* y, Count incy) {                                              \
    blas(p##gemv_, trans, m, n, alpha, a, lda, x, incx, beta, y, incy);                                               \
  }                                                                                                                   \
  void qor_blas_x##p##symm(const char* side, const char* uplo, Count m, Count n, const T* alpha, const T* a,          \
                           Count lda, const T* b, Count ldb, const T* beta, T* c, Count ldc) {                        \
    blas(p##symm_, side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);                                            \
  }                                                                                                                   \
  void qor_blas_##p##trmm(const char* side, const char* uplo, const char* transa, const char* diag, Count m, Count n, \
                          const T* alpha, const T* a, Count lda, T* b, Count ldb) {                                   \
    blas(p##trmm_, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);                                            \
  }                                                                                                                   \
  void qor_blas4zem_##p##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, Count m,     \
                               Count n, const T* alpha, const T* ap, T* b, Count ldb) {                               \
    packed_trmm(qor_blas_##p##trmm, side, uplo, transa, diag, m, n, alpha, ap, b, ldb);                               \
  }                                                                                                                   \
                                                                                                                      \
  /* The system's routines can run on several threads at a time, so these forms are the same. */                      \
  [[gnu::alias("qor_blas_" #p "syr")]] decltype(qor_blas_##p##syr) qor_blas_x##p##syr;                                \
  [[gnu::alias("qor_blas_" #p "syrk")]] decltype(qor_blas_##p##syrk) qor_blas_x##p##syrk;                             \
  [[gnu::alias("qor_blas_" #p "gemm")]] decltype(qor_blas_##p##gemm) qor_blas_x##p##gemm;                             \
  [[gnu::alias("qor_blas_" #p "trmm")]] decltype(qor_blas_##p##trmm) qor_blas4zem_##p##trmm;                          \
  [[gnu::alias("qor_blas_" #p "trmm")]] decltype(qor_blas_##p##trmm) qor_blas_x##p##trmm_4zem;                        \
                                                                                                                      \
  void qor_lapack_##p##potrf(const char* uplo, Count n, T* a, Count lda, std::int64_t* info) {                        \
    lapack(p##potrf_, info, uplo, n, a, lda);                                                                         \
  }                                                                                                                   \
  void qor_lapack_##p##potri(const char* uplo, Count n, T* a, Count lda, std::int64_t* info) {                        \
    lapack(p##potri_, info, uplo, n, a, lda);                                                                         \
  }                                                                                                                   \
  void qor_lapack_##p##trtri(const char* uplo, const char* diag, Count n, T* a, Count lda, std::int64_t* info) {      \
    lapack(p##trtri_, info, uplo, diag, n, a, lda);                                                                   \
  }                                                                                                                   \
  void qor_lapack_##p##syev(const char* jobz, const char* uplo, Count n, T* a, Count lda, T* w, T* work, Count lwork, \
                            std::int64_t* info) {                                                                     \
    lapack(p##syev_, info, jobz, uplo, n, a, lda, w, work, lwork);                                                    \
  }                                                                                                                   \
  void qor_lapack_##p##spevd(const char* jobz, const char* uplo, Count n, T* ap, T* w, T* z, Count ldz, T* work,      \
                             Count lwork, std::int64_t* iwork, Count liwork, std::int64_t* info) {                    \
    lapack(p##spevd_, info, jobz, uplo, n, ap, w, z, ldz, work, lwork, static_cast<void*>(iwork), liwork);            \
  }
// T and p must belong together: the cast in call would let a float array reach a routine for
// doubles without an error.
BOTH(double, d)
BOTH(float, s)
