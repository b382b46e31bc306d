// Roots of products of variances, which leave the range of their type long before the data do.
#pragma once
#include <emmintrin.h>

#include <cmath>

namespace qor::vs::ss {

// A square root that reports nothing.
inline double square_root(double x) { return _mm_cvtsd_f64(_mm_sqrt_sd(_mm_setzero_pd(), _mm_set_sd(x))); }

// Of the product as T rounds it, else as double does, else root by root: the first that has such a number.
template <class T>
double root_of_product(T first, auto... others) {
  const T product = (first * ... * others);
  if (std::isnormal(product)) return square_root(product);
  const double wide = (double(first) * ... * others);
  return std::isnormal(wide) ? square_root(wide) : (square_root(first) * ... * square_root(others));
}

}  // namespace qor::vs::ss
