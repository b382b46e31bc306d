// The polar form of two normal numbers (Box and Muller, 1958).
#pragma once
#include "vs/distributions/frame.hpp"

namespace qor::vs {

// From n uniform numbers each, in place: the radius sqrt(-2 ln u1) and the angle 2 pi u2.
template <class T>
void to_polar(std::int32_t n, T* radius, T* angle) {
  for (std::int32_t i = 0; i < n; ++i) angle[i] *= T(6.283185307179586);
  ln(n, radius, radius);
  for (std::int32_t i = 0; i < n; ++i) radius[i] *= -2;
  sqrt(n, radius, radius);
}

}  // namespace qor::vs
