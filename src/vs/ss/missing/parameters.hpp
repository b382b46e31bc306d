// Mean m and covariance C of a normal model in one symmetric matrix, which can be swept on variables (James Goodnight,
// "A tutorial on the sweep operator", 1979):
//
//   -1  m'
//    m  C
//
// Swept on some variables it holds the regression of the others on them: intercepts in row 0, coefficients in the rows
// of the swept ones, and the covariance of what remains. The diagonal element of a swept variable is negative.
#pragma once
#include <cstdint>

namespace qor::vs::ss {

class Parameters {
 public:
  Parameters(double* matrix, std::int64_t p) : a_(matrix), size_(p + 1) {}

  // Row and column 0 stand for the constant, j + 1 for variable j.
  double& operator()(std::int64_t i, std::int64_t j) const { return a_[i * size_ + j]; }
  std::int64_t size() const { return size_; }

  // Sweeps on a row that isn't swept, or takes that back.
  void sweep(std::int64_t k, bool back) const {
    const double r = 1 / (*this)(k, k);
    const double* pivot = &(*this)(k, 0);
    for (std::int64_t i = 0; i < size_; ++i) {
      double* row = &(*this)(i, 0);
      if (i == k) continue;
      const double own = row[k];
      for (std::int64_t j = 0; j < size_; ++j) row[j] -= own * pivot[j] * r;
      row[k] = back ? -own * r : own * r;
    }
    for (std::int64_t j = 0; j < size_; ++j) (*this)(k, j) = (*this)(j, k);
    (*this)(k, k) = -r;
  }

  // Sweeps on exactly the variables for which swept(j) holds. One without variance stays as it is.
  template <class Swept>
  void sweep_to(Swept swept) const {
    for (std::int64_t k = 1; k < size_; ++k) {
      const double variance = (*this)(k, k);
      if (swept(k - 1) ? variance > 0 : variance < 0) sweep(k, variance < 0);
    }
  }

 private:
  double* a_;
  std::int64_t size_;
};

}  // namespace qor::vs::ss
