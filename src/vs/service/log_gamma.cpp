// The logarithm of the gamma function: that of the C library in 80 bits, rounded once.
#include <qor/random.h>

#include <cmath>

double __kaddLGamma(double x) {
  int sign;
  return double(lgammal_r(x, &sign));
}
