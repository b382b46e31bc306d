// Reduction to a quadrant, then to a step of pi/32; there Taylor polynomials and a table of sines and cosines.
#include "vm/kernels/shared/scalar_sincos.hpp"

#include <bit>
#include <cmath>
#include <cstdint>

#include "vm/kernels/shared/turns.hpp"

namespace qor::vm {
namespace {

// A sum that gathers the rounding errors of its additions.
struct Sum {
  double value, error = 0;

  void add(double x) {
    const double sum = value + x;
    error = ((value - sum) + x) + error;
    value = sum;
  }
  void add_error() {
    const double sum = value + error;
    error = (value - sum) + error;
    value = sum;
  }
};

double clear_low_bits(double x, int count) {
  return std::bit_cast<double>(std::bit_cast<std::uint64_t>(x) & ~std::uint64_t(0) << count);
}

// For x from 2^17 up to 2^30: x - n pi/4, n even, with pi/4 in parts whose products with n are exact.
QuadrantRest subtract_quadrants(double x) {
  const auto octants = std::int64_t(x * 1.2732395447351628);
  const auto quadrants = int((octants + 1) / 2);
  const double n = 2.0 * quadrants;
  if (x < 0x1p23) {
    Sum rest{x - n * 0x1.921fb54p-1};
    rest.add(-(n * 0x1.10b4612p-31));
    rest.add(n * 0x1.676733cp-61);
    return {quadrants % 4, rest.value, rest.error - n * 0x1.1701b839a252p-89};
  }
  Sum rest{x - n * 0x1.921fap-1};
  rest.add(-(n * 0x1.54443p-21));
  rest.add(n * 0x1.73dcap-44);
  rest.add_error();
  rest.add(n * 0x1.3b39ap-64);
  return {quadrants % 4, rest.value, rest.error - n * 0x1.45c06e0e68948p-87};
}

// For x from 2^30 up: the fraction of x 4/pi beside the nearest even number, from the pieces of 4/pi that neither give
// whole turns alone nor vanish beside the rest.
QuadrantRest multiply_by_digits(double x) {
  const int exponent = int(std::bit_cast<std::uint64_t>(x) >> 52) - 1053;
  const double* piece = tables::two_over_pi_pieces_d + exponent / 25;
  const double scaled = x * 0x1p-200, high = clear_low_bits(scaled, 27), low = scaled - high;

  Sum rest{piece[0] * low};
  rest.add(piece[1] * high);
  rest.value -= clear_low_bits(rest.value, 37 - exponent % 25);  // whole turns
  rest.add(piece[1] * low);
  rest.add(piece[2] * high);

  const auto octants = std::int64_t(((rest.value + rest.error) + piece[2] * low) + piece[3] * high);
  rest.value -= double(octants);
  rest.add_error();
  if (octants % 2 != 0) rest.value -= 1;

  rest.add(piece[2] * low);
  rest.add(piece[3] * high);
  rest.add(piece[3] * low);
  rest.add(piece[4] * high);
  rest.add(piece[4] * low);
  rest.add(piece[5] * high);
  rest.add(piece[5] * low + piece[6] * high);
  rest.add(piece[6] * low + piece[7] * high);
  const double last = piece[7] * low + piece[8] * high, sum = rest.value + last;

  // Times pi/4, in two parts.
  const double head = (sum + sum * 0x1.8p26) - sum * 0x1.8p26, tail = ((rest.value - head) + last) + rest.error;
  const double product = head * 0x1.921fb4p-1, more = tail * 0x1.921fb4p-1 + (head + tail) * 0x1.4442d18469899p-25;
  return {int((octants + 1) / 2 % 4), product, more};
}

}  // namespace

QuadrantRest reduce_to_quadrant(double x) {
  const double size = std::fabs(x);
  const QuadrantRest rest = size < 0x1p30 ? subtract_quadrants(size) : multiply_by_digits(size);
  const double high = rest.high + rest.low, low = (rest.high - high) + rest.low;
  return x < 0 ? QuadrantRest{-rest.quadrant, -high, -low} : QuadrantRest{rest.quadrant, high, low};
}

LongSinCos long_sincos(double x) {
  const QuadrantRest rest = std::fabs(x) < 0x1p17 ? QuadrantRest{0, x, 0} : reduce_to_quadrant(x);

  // high + low = n pi/32 + r + r_low
  const double shifted = rest.high * 10.185916357881302 + integer_shifter<double>,
               n = shifted - integer_shifter<double>;
  const double first = rest.high - n * 0x1.921fb544p-4, second = n * 0x1.0b4611a6p-38, r = first - second;
  const double r_low = (((first - r) - second) - n * 0x1.3198a2e037073p-73) + rest.low;

  const double z = r * r;
  const double odd = ((((z * (1 / 362880.) - 1 / 5040.) * z + 1 / 120.) * z - 1 / 6.) * z) * r;
  const double even = (((z * (1 / 40320.) - 1 / 720.) * z + 1 / 24.) * z - 0.5) * z;
  const auto sine = [&](int step, double& sum, double& rest) {
    const double* row = tables::sincos_table_pi32_d[step & 63];
    const auto t = sine_terms<double>({row[0], row[1], row[2], row[3]}, r, r_low, odd, even);
    sum = t.sum;
    rest = (((t.error_head + t.linear) + t.error_rest) + t.cosine * t.odd) + t.even;
  };
  const int step = int(std::bit_cast<std::uint64_t>(shifted)) + 16 * rest.quadrant;
  LongSinCos result;
  sine(step, result.sin, result.sin_rest);
  sine(step + 16, result.cos, result.cos_rest);
  return result;
}

SinCos scalar_sincos(double x) {
  const double size = std::fabs(x);
  if (size < 0x1p-252) return {x, 1 - size};
  if (!(size < __builtin_inf())) {
    const double nan = size > 0 ? x * 0 : x * x;
    return {nan, nan};
  }
  const LongSinCos parts = long_sincos(x);
  return {parts.sin_rest + parts.sin, parts.cos_rest + parts.cos};
}

}  // namespace qor::vm
