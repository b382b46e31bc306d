#include "vm/kernels/special/ext_log.hpp"

#include <cstdint>
#include <cstring>
#include <tables/ext_log.hpp>

namespace qor::vm {
namespace {

struct Extended {
  std::uint64_t significand;  // with its leading 1
  std::uint16_t sign_exponent;

  explicit Extended(long double x) {
    std::memcpy(&significand, &x, 8);
    std::memcpy(&sign_exponent, reinterpret_cast<const char*>(&x) + 8, 2);
  }
  Extended(std::uint16_t sign_exponent, std::uint64_t significand)
      : significand(significand), sign_exponent(sign_exponent) {}
  long double value() const {
    long double x = 0;
    std::memcpy(&x, &significand, 8);
    std::memcpy(reinterpret_cast<char*>(&x) + 8, &sign_exponent, 2);
    return x;
  }
};

constexpr float minus_infinity = -__builtin_inff();

// Negative numbers, infinities and NaNs.
long double special(long double x, Extended bits) {
  const bool negative = bits.sign_exponent >> 15, top = (bits.sign_exponent & 0x7FFF) == 0x7FFF;
  if (!negative || (top && bits.significand != 0x8000000000000000)) return x;  // +inf or a NaN
  if (!top && bits.sign_exponent == 0x8000 && bits.significand == 0) return minus_infinity;
  return Extended(0x7FFF, 0xC000000000000000).value();
}

// |x - 1| below about 2^-15: t - t^2/2 + t^3/3 - ...
long double very_near_one(long double t) {
  // t - t^2/2 + c3 t^3 + c4 t^4 + c5 t^5 ~ log(1 + t), |t| <= 2^-15, relative error 2^-76
  constexpr long double c3 = 0xAAAAAAAAAAAC1552p-65L, c4 = -0xFFFFFFFFC004AE8Ap-66L, c5 = 0xCCCACCD25F7EF9AAp-66L;
  const long double t2 = t * t;
  return t + ((c4 * t2 - 0.5L) * t2 + ((c5 * t2 + c3) * t2) * t);
}

// x from 0.97 to 1.06. The series up to t^15, with t split into 12 leading bits and the rest so that its first terms
// t - t^2/2 + g t^3 are summed without loss.
long double near_one(long double t) {
  constexpr long double g = 1365.0L / 4096, half = -0.5L, split = 0x1.8p52L;
  const long double high = (t + t * split) - t * split, low = t - high;
  const long double rest = t * low + high * low, square = high * high, w = rest + square;  // w = t^2
  // t - t^2/2 + g t^3 + t^2 even(t^2) + t^3 odd(t^2) ~ log(1 + t), -0.03 <= t <= 0.06, relative error 2^-80
  constexpr long double odd[] = {0xAAAAAAAAAAAAADC6p-77L, 0xCCCCCCCCCCCCC236p-66L, 0x9249249249A4A0C4p-66L,
                                 0xE38E38DDBC1754F0p-67L, 0xBA2E9A1CE811D305p-67L, 0x9D86222D7A648AC4p-67L,
                                 0xDA3EB73F2509BDB7p-68L};
  constexpr long double even[] = {-0x9F28EA2D2DF7E646p-138L, -0xFFFFFFFFFFFFFFEAp-66L, -0xAAAAAAAAAAAB8F55p-66L,
                                  -0xFFFFFFFFFF0A3715p-67L,  -0xCCCCCC8103D7E06Ep-67L, -0xAAAC2BCE12338B18p-67L,
                                  -0x9033450A5189D630p-67L};
  long double a = odd[6], b = even[6];
  for (int i = 5; i >= 0; --i) a = a * w + odd[i], b = b * w + even[i];
  const long double series = t * b + w * a;
  const long double leading = g * square + half * high;
  const long double small = (series + g * rest) + half * low;
  const long double correction = ((leading + small) * low + small * high) + low;
  const long double product = leading * high, sum = high + product;
  return sum + (correction + ((high - sum) + product));
}

// x = 2^k m with m in [1, 2): ln x = k ln 2 - ln r + ln(1 + u), where r is near 1/m and u = m r - 1.
long double by_table(long double x, Extended bits) {
  int k = -16383;
  if ((bits.sign_exponent & 0x7FFF) == 0) {
    x *= 0x1p75f;
    if (x == 0) return minus_infinity;
    bits = Extended(x);
    k -= 75;
  }
  k += bits.sign_exponent;
  const int j = int(bits.significand >> 55 & 0xFF);
  const long double m = Extended(0x3FFF, bits.significand).value();
  constexpr float shifter = 0x1.8p32f;
  const long double high = (m + shifter) - shifter, low = m - high;  // high has 32 bits
  const float r = tables::ext_log_reciprocal[j];
  const long double u_high = high * r - 1, u_low = low * r, u = u_high + u_low, w = u * u;
  // u + series ~ log(1 + u), |u| <= 1/256, error 2^-68
  constexpr long double q2 = -0x8000000000000041p-64L, p3 = 0xAAAAAAAAAAAAABEAp-65L, q4 = -0xFFFFFFFFEFE6E52Ep-66L,
                        p5 = 0xCCCCCCCCB4796149p-66L, q6 = -0xAAAAFBDE6BC3DEDDp-66L, p7 = 0x92497ECBBF12A224p-66L;
  const long double series = w * ((q6 * w + q4) * w + q2) + u * (w * ((p7 * w + p5) * w + p3));
  constexpr double ln2_high = 0x1.62e42ffp-1, ln2_low = -0x1.718432a1b0e26p-35;
  const double* value = tables::ext_log_value[j];
  return ((k * static_cast<long double>(ln2_high) + value[0]) + u_high) +
         ((series + u_low) + (k * static_cast<long double>(ln2_low) + value[1]));
}

}  // namespace

long double* zem_ext_log(long double* result, const long double* x) {
  const Extended bits(*x);
  const std::uint32_t key = std::uint32_t{bits.sign_exponent} << 16 | std::uint32_t(bits.significand >> 48);
  if (key > 0x7FFF7FFF) {
    *result = special(*x, bits);
  } else if (key >= 0x3FFEFFFF && key <= 0x3FFF8000) {
    *result = *x == 1 ? 0 : very_near_one(*x - 1);
  } else if (key - 0x3FFEF800 <= 0x9000) {
    *result = near_one(*x - 1);
  } else {
    *result = by_table(*x, bits);
  }
  return result;
}

}  // namespace qor::vm
