// BLAS, LAPACK and tridiagonal systems of the core library.
#include "platform/linear_algebra.hpp"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>
#include <vector>

using namespace qor;

namespace {

// Small integers, so that products are exact; columns are longer than the order, and what lies between stays 0.
constexpr int n = 3, ld = 5;

// A matrix stored by columns in 15 numbers, of which each column uses the first 3 of 5. Comparing
// two as vectors therefore also finds a write between the columns.
template <class T>
struct Matrix : std::vector<T> {
  Matrix() : std::vector<T>(n * ld) {}
  // Takes a function of row and column; the two numbers after each column keep the 0 from the
  // other constructor.
  explicit Matrix(auto element) : Matrix() {
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < n; ++i) (*this)(i, j) = T(element(i, j));
    }
  }
  T& operator()(int i, int j) { return (*this)[i + j * ld]; }
  T operator()(int i, int j) const { return (*this)[i + j * ld]; }

  Matrix transposed() const {
    return Matrix([&](int i, int j) { return (*this)(j, i); });
  }
  // The upper triangle of this matrix, and the rest of another.
  Matrix above(const Matrix& rest) const {
    // The diagonal comes from this matrix. With c as the rest, the result is what a routine for
    // the upper triangle should leave in c.
    return Matrix([&](int i, int j) { return i <= j ? (*this)(i, j) : rest(i, j); });
  }
  friend Matrix operator+(const Matrix& a, const Matrix& b) {
    return Matrix([&](int i, int j) { return a(i, j) + b(i, j); });
  }
  friend Matrix operator*(const Matrix& a, const Matrix& b) {
    // Written out for the order 3, so it has to change along with n.
    return Matrix([&](int i, int j) { return a(i, 0) * b(0, j) + a(i, 1) * b(1, j) + a(i, 2) * b(2, j); });
  }
};

template <class T>
class LinearAlgebra : public testing::Test {
 protected:
  // None of these is symmetric, so a mixed-up transposition or triangle changes the result. The
  // rows of a are (1, -1, -3), (4, 3, 2) and (7, 7, 7).
  const Matrix<T> zero, a{[](int i, int j) { return 3 * i - 2 * j + i * j + 1; }},
      b{[](int i, int j) { return 5 - i * i + j; }}, c{[](int i, int j) { return i + 7 * j - 4; }};
  // Twice the identity: multiplying by it stands for the factor 2 that the calls get.
  const Matrix<T> twice{[](int i, int j) { return i == j ? 2 : 0; }};
  // The diagonal 6, 7, 8 exceeds the sums 3, 4, 5 of the other elements in its rows, which makes
  // this symmetric matrix positive definite.
  const Matrix<T> positive{[](int i, int j) { return i == j ? 6 + i : i + j; }};
  static constexpr T eps = std::numeric_limits<T>::epsilon();

  static void expect_near(const Matrix<T>& a, const Matrix<T>& b, T distance) {
    for (int k = 0; k < n * ld; ++k) EXPECT_NEAR(a[k], b[k], distance) << k % ld << ", " << k / ld;
  }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(LinearAlgebra, Precisions);

TYPED_TEST(LinearAlgebra, Multiplies) {
  using T = TypeParam;
  // The base class depends on the type parameter, so its members are only found through this; the
  // references give them short names.
  const Matrix<T>&a = this->a, &b = this->b, &c = this->c, &twice = this->twice, &zero = this->zero;
  const T *pa = a.data(), *pb = b.data();
  // Each call beside the formula of what it leaves in r, which begins as c.
  const auto leaves = [&](const char* name, const Matrix<T>& expected, auto call) {
    Matrix<T> r = c;
    call(r.data());
    // Exact comparison is right even for float, because small integers are multiplied and added
    // without rounding.
    EXPECT_EQ(r, expected) << name;
  };
  using namespace linalg;
  // The second formula keeps c below the diagonal, where syrk must not write.
  const Matrix<T> product = c + twice * a * b.transposed(), square = (c + twice * a * a.transposed()).above(c);
  leaves("gemm", product, [&](T* r) { gemm('N', 'T', n, n, n, T(2), pa, ld, pb, ld, T(1), r, ld); });
  leaves("xgemm", product, [&](T* r) { xgemm('N', 'T', n, n, n, T(2), pa, ld, pb, ld, T(1), r, ld); });
  leaves("syrk", square, [&](T* r) { syrk('U', 'N', n, n, T(2), pa, ld, T(1), r, ld); });
  leaves("xsyrk", square, [&](T* r) { xsyrk('U', 'N', n, n, T(2), pa, ld, T(1), r, ld); });
  // With a step of ld the vector is the first row of a, (1, -1, -3), rather than a column.
  const Matrix<T> outer = (c + Matrix<T>([&](int i, int j) { return 2 * a(0, i) * a(0, j); })).above(c);
  leaves("syr", outer, [&](T* r) { syr('U', n, T(2), pa, ld, r, ld); });
  leaves("xsyr", outer, [&](T* r) { xsyr('U', n, T(2), pa, ld, r, ld); });
  // Mirrors the upper triangle. The lower one of a holds other numbers, so the result is wrong if
  // xsymm reads them.
  const Matrix<T> symmetric = a.above(a.transposed());
  leaves("xsymm", c + twice * symmetric * b, [&](T* r) { xsymm('L', 'U', n, n, T(2), pa, ld, pb, ld, T(1), r, ld); });
  // The triangle stands on the right and r is both factor and result, so c isn't added as in the
  // other calls.
  leaves("trmm", twice * c * a.above(zero), [&](T* r) { trmm('R', 'U', 'N', 'N', n, n, T(2), pa, ld, r, ld); });
  // The vector is the first row of b, and a times it is the first column of a b^T. With a step of
  // 1 the result goes to the first column of r, and the others stay as in c.
  const Matrix<T> column = c + Matrix<T>([&](int i, int j) { return j == 0 ? 2 * (a * b.transposed())(i, 0) : 0; });
  leaves("gemv", column, [&](T* r) { gemv('N', n, n, T(2), pa, ld, pb, ld, T(1), r, 1); });
}

// The three products with a triangle that serve the random distributions, of one precision.
#define EXPECT_TRIANGLES(T, p)                                                                                       \
  {                                                                                                                  \
    const Matrix<T> lower = a.above(zero).transposed(), expected = lower * c;                                        \
    const T one = 1, packed[] = {lower(0, 0), lower(1, 0), lower(2, 0), lower(1, 1), lower(2, 1), lower(2, 2)};      \
    const std::int64_t order = n, length = ld;                                                                       \
    Matrix<T> r = c, x = c, s = c;                                                                                   \
    core().qor_blas4zem_##p##trmm("L", "U", "T", "N", &order, &order, &one, a.data(), &length, r.data(), &length);   \
    core().qor_blas_x##p##trmm_4zem("L", "U", "T", "N", &order, &order, &one, a.data(), &length, x.data(), &length); \
    core().qor_blas4zem_##p##ptrmm("L", "L", "N", "N", &order, &order, &one, packed, s.data(), &length);             \
    EXPECT_EQ(r, expected);                                                                                          \
    EXPECT_EQ(x, expected);                                                                                          \
    EXPECT_EQ(s, expected);                                                                                          \
    const std::int64_t none = 0;                                                                                     \
    core().qor_blas4zem_##p##ptrmm("L", "L", "N", "N", &none, &order, &one, packed, s.data(), &length);              \
    EXPECT_EQ(s, expected);                                                                                          \
  }
// Three ways to the same product: the upper triangle of a, transposed by two of the routines, and
// the same numbers packed by columns as a lower triangle, here 1, -1, -3, 3, 2, 7. A last call
// with no rows must leave its matrix as it is.
TYPED_TEST(LinearAlgebra, MultipliesForDistributions) {
  const auto &a = this->a, &c = this->c, &zero = this->zero;
  // The letter is pasted into the names of the functions, so the precision has to be chosen here
  // rather than by overloading.
  if constexpr (sizeof(TypeParam) == 8)
    EXPECT_TRIANGLES(double, d)
  else
    EXPECT_TRIANGLES(float, s)
}

TYPED_TEST(LinearAlgebra, FactorsAndInverts) {
  using T = TypeParam;
  const Matrix<T>&positive = this->positive, &zero = this->zero;
  const Matrix<T> identity([](int i, int j) { return i == j; });
  Matrix<T> r = positive;
  ASSERT_EQ(linalg::potrf('U', n, r.data(), ld), 0);
  // The factor fills only the upper triangle; what is below it doesn't belong to the result and is
  // cut off before multiplying.
  const Matrix<T> root = r.above(zero);
  this->expect_near(root.transposed() * root, positive, 20 * this->eps);
  Matrix<T> inverse = root;
  // Inverts in place, hence the copy: root is still needed for the check.
  ASSERT_EQ(linalg::trtri('U', 'N', n, inverse.data(), ld), 0);
  this->expect_near(inverse * root, identity, 20 * this->eps);
  // Starts from the factor that potrf left in r, so it has to come after that call. It writes one
  // triangle of the inverse, which the next line mirrors.
  ASSERT_EQ(linalg::potri('U', n, r.data(), ld), 0);
  this->expect_near(r.above(r.transposed()) * positive, identity, 20 * this->eps);

  Matrix<T> indefinite([](int i, int j) { return i == j ? 1 : 2; });
  // The leading 2 x 2 part has the determinant 1 - 4 = -3, so the factorization stops at the
  // second pivot.
  EXPECT_EQ(linalg::potrf('L', n, indefinite.data(), ld), 2);
}

// More than the system's libraries can count.
TYPED_TEST(LinearAlgebra, RefusesArraysBeyondTheSystems) {
  // One more than 32 bits can hold, so cutting it down would turn it into 0.
  const std::int64_t huge = std::int64_t{1} << 32;
  Matrix<TypeParam> r = this->positive;
  // In the manner of LAPACK, -4 says that the fourth argument, the distance between columns, is
  // unacceptable.
  EXPECT_EQ(linalg::potrf('L', n, r.data(), huge), -4);
  // There is no status to return here, so the process ends with a message. That happens in a child
  // process, and the test goes on.
  EXPECT_EXIT(linalg::syr('U', n, TypeParam(1), this->a.data(), 1, r.data(), huge), testing::ExitedWithCode(3),
              "cannot handle an array of this size");
  EXPECT_EQ(r, this->positive);
}

TYPED_TEST(LinearAlgebra, FindsEigenvalues) {
  using T = TypeParam;
  const Matrix<T>& positive = this->positive;
  Matrix<T> vectors = positive, packed_vectors;
  // The packed numbers are the lower triangle of the same matrix by columns. For order 3 with
  // vectors, spevd asks for 1 + 6 * 3 + 9 = 28 numbers and 3 + 5 * 3 = 18 integers of room.
  T values[n], packed_values[n], work[40], packed[] = {6, 1, 2, 7, 3, 8};
  std::int64_t integers[20];
  ASSERT_EQ(linalg::syev('V', 'U', n, vectors.data(), ld, values, work, 40), 0);
  ASSERT_EQ(linalg::spevd('V', 'L', n, packed, packed_values, packed_vectors.data(), ld, work, 40, integers, 20), 0);
  for (auto [v, w] : {std::pair{&vectors, values}, {&packed_vectors, packed_values}}) {
    EXPECT_TRUE(w[0] <= w[1] && w[1] <= w[2]);
    // Eigenvectors are fixed only up to their sign, so the two results aren't compared with each
    // other. Instead the matrix times each vector must be the vector times its eigenvalue.
    const Matrix<T> scaled([&](int i, int j) { return (*v)(i, j) * w[j]; });
    this->expect_near(positive * *v, scaled, 50 * this->eps);
  }
}

TYPED_TEST(LinearAlgebra, SolvesTridiagonalSystems) {
  using T = TypeParam;
  // Seeded by default, so each run gets the same numbers.
  std::mt19937 engine;
  std::uniform_real_distribution<double> part(-1, 1);
  for (int order : {1, 2, 3, 40}) {
    for (int columns : {1, 7}) {
      const int length = order + 2;
      // One element more than needed in both off-diagonals, and two more in each column of b,
      // stand guard against writes past the end.
      std::vector<T> dl(order), d(order), du(order), b(length * columns, 9);
      // The diagonal is at least 2 and the off-diagonals are at most 1 in size, so no pivot comes
      // near 0 and the error stays within a few roundings.
      for (int i = 0; i < order; ++i) dl[i] = T(part(engine)), du[i] = T(part(engine)), d[i] = T(3 + part(engine));
      std::vector<double> x(b.size());
      for (double& value : x) value = part(engine);
      for (int j = 0; j < columns; ++j) {
        for (int i = 0; i < order; ++i) {
          const double* at = &x[j * length + i];
          // The conditions keep the first and the last row from reaching outside their column;
          // with order 1 only the diagonal counts.
          b[j * length + i] = T((i > 0 ? dl[i - 1] * at[-1] : 0) + d[i] * at[0] + (i + 1 < order ? du[i] * at[1] : 0));
        }
      }
      const T below = dl[order - 1], above = du[order - 1];
      // Copied before the factorization overwrites them, for the single call below.
      std::vector<T> dl2 = dl, d2 = d, du2 = du, b2 = b;
      ASSERT_EQ(linalg::tridiagonal_factor(order, dl.data(), d.data(), du.data()), 0);
      ASSERT_EQ(linalg::tridiagonal_solve(order, columns, dl.data(), d.data(), du.data(), b.data(), length), 0);
      for (int j = 0; j < columns; ++j) {
        for (int i = 0; i < order; ++i) EXPECT_NEAR(b[j * length + i], x[j * length + i], 4 * this->eps);
        // Nothing beyond the system is touched.
        EXPECT_TRUE(b[j * length + order] == 9 && b[j * length + order + 1] == 9);
      }
      EXPECT_TRUE(dl[order - 1] == below && du[order - 1] == above);
      // In one call, the same bits.
      const auto both =
          linalg::tridiagonal_factor_solve(order, columns, dl2.data(), d2.data(), du2.data(), b2.data(), length);
      EXPECT_TRUE(both == 0 && b2 == b);
    }
  }
}

TYPED_TEST(LinearAlgebra, RefusesZeroPivots) {
  using T = TypeParam;
  for (int order = 1; order <= 5; ++order) {
    for (int zero = 0; zero < order; ++zero) {
      std::vector<T> dl(order), d(order, 2), du(order), b(order, 7);
      // With zeros beside the diagonal the pivots are the diagonal itself, so just this one fails.
      // For order 5 and index 4 the status is 5.
      d[zero] = 0;
      EXPECT_EQ(linalg::tridiagonal_factor_solve(order, 1, dl.data(), d.data(), du.data(), b.data(), order), zero + 1);
      // The right side stays whole even if the pivots before the zero one were good.
      EXPECT_EQ(b, std::vector<T>(order, 7));
    }
  }
}

}  // namespace
