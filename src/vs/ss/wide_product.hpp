// Products of variances, which leave the range of float long before the data do.
#pragma once
#include <cmath>

namespace qor::vs::ss {

// The product as T rounds it, or as double does where T has no such number.
template <class T>
double wide_product(T first, auto... others) {
  const T product = (first * ... * others);
  return std::isnormal(product) ? double(product) : (double(first) * ... * others);
}

}  // namespace qor::vs::ss
