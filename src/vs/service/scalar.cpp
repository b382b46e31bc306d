// Floor, square root and logarithm of one number.
#include <immintrin.h>
#include <qor/random.h>

#include <bit>
#include <cmath>
#include <cstdint>
#include <tables/scalar_log.hpp>

namespace {

constexpr double log_of_zero = -744.4400719213812;  // of the smallest subnormal number

// ln(2^k m) = k ln 2 - ln r + ln(m r), where r is a reciprocal near 1/m from the table and m r = 1 + u.
double logarithm(double x, int k) {
  constexpr std::uint64_t significand = 0xFFFFFFFFFFFFF, high_bits = 0x7FFFFFFFFFE00000;
  const auto bits = std::bit_cast<std::uint64_t>(x);
  k += int(bits >> 52) - 1023;
  const double m = std::bit_cast<double>((bits & significand) | std::bit_cast<std::uint64_t>(1.0));
  // The nearest multiple of 1/1024 to m - 2033/2048 stands in the last bits of this sum.
  const auto j = std::bit_cast<std::uint64_t>(m + 4398046511103.0073) >> 4 & 0x7F;
  const auto [r, value_high, value_low] = qor::tables::scalar_log[j];

  const double m_high = std::bit_cast<double>(std::bit_cast<std::uint64_t>(m) & high_bits);
  const double u_high = m_high * r - 1, u_low = (m - m_high) * r, u = u_low + u_high, u2 = u * u;
  const double first = ((-0.24999999959276006 * u + 0.33333333333333787) * u - 0.5000000000000031) * u2;
  const double last = ((0.1428709072311373 * u - 0.1666800146149218) * u + 0.1999999994995557) * (u2 * u2 * u);

  constexpr double ln2_high = 0.6931471805598903, ln2_low = 5.497923018708371e-14;
  double high = (value_high + u_high) + k * ln2_high, low = value_low + k * ln2_low;
  // Near 1 the high parts vanish.
  const bool near_one = (j == 0 && k == 0) || (j == 64 && k == -1);
  (near_one ? high : low) += u_low;
  return ((last + first) + low) + high;
}

}  // namespace

double __kaddFloor(double x) { return _mm_cvtsd_f64(_mm_floor_sd(_mm_set_sd(x), _mm_set_sd(x))); }
double __kaddSqrt(double x) { return _mm_cvtsd_f64(_mm_sqrt_sd(_mm_set_sd(x), _mm_set_sd(x))); }

double __kaddLn(double x) {
  constexpr double least = 0x1p-1022;
  if (x >= least && x <= 0x1.fffffffffffffp1023) return logarithm(x, 0);
  if (x == 0) return log_of_zero;
  return x > 0 && x < least ? logarithm(x * 0x1p52, -52) : std::log(x);
}
float __kadsLn(float x) { return float(__kaddLn(x)); }
