// Sine and cosine at the steps of a full turn, and the binary digits of 1/(2 pi) for exact reductions.
#include <cmath>

#include "rule.hpp"

namespace {

// The sine of j steps, n to a turn; exactly 0 where it vanishes.
Real sine(int j, int n) { return j % (n / 2) == 0 ? Real(0) : sin(Real::pi() * 2 * j / n); }

// A power of two near the cosine with its sign, so that products with it are exact.
Real nearest_by_distance(const Real& cosine) { return cosine.bits(1); }
Real nearest_by_logarithm(const Real& cosine) {
  if (cosine == 0) return 0;
  const Real exponent = floor(log2(abs(cosine)).bits(100) + 0.5);  // a tie at sqrt(1/2)
  return cosine < 0 ? -exp2(exponent) : exp2(exponent);
}

// The cosine as rest and head, the sine as high and low part.
template <class T>
std::array<T, 4> row(int j, int n, Real head(const Real&), mpfr_rnd_t low_rounding) {
  const Real s = sine(j, n), c = sine(j + n / 4, n), high = s.to<T>();
  return {(c - head(c)).to<T>(), head(c).to<T>(), high.to<T>(), (s - high).bits(24, low_rounding).template to<T>()};
}

// The `count` binary digits of 1/(2 pi) that end with digit `last` after the point.
unsigned long digits(int last, int count) {
  mpfr_t turn, whole;
  mpfr_inits2(1400, turn, whole, nullptr);
  mpfr_const_pi(turn, MPFR_RNDN);
  mpfr_ui_div(turn, 1, turn, MPFR_RNDN);
  mpfr_mul_2si(turn, turn, last - 1 - count, MPFR_RNDN);
  mpfr_floor(whole, turn);
  mpfr_sub(turn, turn, whole, MPFR_RNDN);
  mpfr_mul_2si(turn, turn, count, MPFR_RNDN);
  const unsigned long result = mpfr_get_ui(turn, MPFR_RNDZ);
  mpfr_clears(turn, whole, nullptr);
  return result;
}

}  // namespace

int main() {
  rows<float, 4>("sincos_table_s", 256, [](int j) { return row<float>(j, 256, nearest_by_logarithm, MPFR_RNDN); });
  // The same sines and cosines as doubles.
  rows<double, 2>("sine_cosine_s", 256, [](int j) {
    const auto [rest, head, high, low] = row<float>(j, 256, nearest_by_logarithm, MPFR_RNDN);
    return std::array{double(high) + low, double(head) + rest};
  });
  rows<double, 4>("sincos_table_d", 512, [](int j) { return row<double>(j, 512, nearest_by_distance, MPFR_RNDZ); });
  rows<double, 4>("sincos_table_pi32_d", 64, [](int j) { return row<double>(j, 64, nearest_by_distance, MPFR_RNDN); });

  // The digits of 1/(2 pi), the last 64 first, so that they read as one long number; the last word stands for those
  // before the point.
  table<unsigned long>("two_over_pi_bits", 20, [](int w) { return w == 19 ? 0 : digits(64 * (19 - w), 64); });
  // 2^200 * 4/pi in pieces of 25 digits; entry 0 stands for those before the first.
  table<double>("two_over_pi_pieces_d", 50,
                [](int k) { return k == 0 ? 0.0 : std::ldexp(double(digits(25 * k + 2, 25)), 201 - 25 * k); });
}
