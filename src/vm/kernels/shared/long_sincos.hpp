// Sine and cosine of any finite doubles, as sums of two numbers: reduction to a quadrant, then to a step of pi/32, and
// there Taylor polynomials and a table of sines and cosines. For the Bessel functions and the fast levels of Sin, Cos
// and SinCos.
#pragma once
#include <array>

#include "vm/kernels/shared/double_double.hpp"
#include "vm/kernels/shared/turns.hpp"

namespace qor::vm {

// x = quadrant pi/2 + high + low, modulo 2 pi; |high| is at most about pi/4. The quadrant is a whole number.
template <class V>
struct InQuadrant {
  V quadrant, high, low;
};

template <class V>
QOR_INLINE V truncated(V x) {
  return round_to_integral<_MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC>(x);
}

namespace detail {

// A sum that gathers the rounding errors of its additions.
template <class V>
struct Sum {
  V value, error = 0.0;

  QOR_INLINE void add(V x) {
    const V sum = value + x;
    error = ((value - sum) + x) + error;
    value = sum;
  }
  QOR_INLINE void add_error() {
    const V sum = value + error;
    error = (value - sum) + error;
    value = sum;
  }
};

// The number of the quadrant around an angle of so many eighths of a turn, counted from 0.
template <class V>
QOR_INLINE V quadrant_of(V octants) {
  return truncated((octants + 1.0) * 0.5);
}

// x - n pi/4 for the even n nearest to it, with pi/4 in parts whose products with n are exact: for x below 2^23 ...
template <class V>
QOR_INLINE InQuadrant<V> subtract_quadrants(V x) {
  const V quadrant = quadrant_of(truncated(x * 1.2732395447351628)), n = quadrant + quadrant;
  Sum<V> rest{x - n * 0x1.921fb54p-1};
  rest.add(-(n * 0x1.10b4612p-31));
  rest.add(n * 0x1.676733cp-61);
  return {quadrant, rest.value, rest.error - n * 0x1.1701b839a252p-89};
}
// ... and below 2^30.
template <class V>
QOR_INLINE InQuadrant<V> subtract_many_quadrants(V x) {
  const V quadrant = quadrant_of(truncated(x * 1.2732395447351628)), n = quadrant + quadrant;
  Sum<V> rest{x - n * 0x1.921fap-1};
  rest.add(-(n * 0x1.54443p-21));
  rest.add(n * 0x1.73dcap-44);
  rest.add_error();
  rest.add(n * 0x1.3b39ap-64);
  return {quadrant, rest.value, rest.error - n * 0x1.45c06e0e68948p-87};
}

// Where a product with the first pieces of 4/pi has whole turns: all but its last 37 - i digits.
inline constexpr auto whole_turn_digits = [] {
  std::array<std::uint64_t, 25> masks{};
  for (int i = 0; i < 25; ++i) masks[i] = ~std::uint64_t(0) << (37 - i);
  return masks;
}();

// For x from 2^30 up: the fraction of x 4/pi beside the nearest even number, from the pieces of 4/pi that neither give
// whole turns alone nor vanish beside the rest.
template <int N>
QOR_INLINE InQuadrant<Vec<double, N>> multiply_by_digits(Vec<double, N> x) {
  using V = Vec<double, N>;
  // Pieces have 25 digits. The quotient by 25 is that of this product for all exponents.
  const auto exponent = (as<std::uint64_t>(x) >> 52) - 1053;
  const auto first = multiply_halves(exponent, 5243) >> 17;
  const auto piece = [&](int i) QOR_INLINE_LAMBDA { return gather(tables::two_over_pi_pieces_d + i, first); };
  const V scaled = x * 0x1p-200, high = head(scaled), low = scaled - high;

  Sum<V> rest{piece(0) * low};
  rest.add(piece(1) * high);
  const auto digits = gather(whole_turn_digits.data(), exponent - multiply_halves(first, 25));
  rest.value -= rest.value & as<double>(digits);
  rest.add(piece(1) * low);
  rest.add(piece(2) * high);

  const V octants = truncated(((rest.value + rest.error) + piece(2) * low) + piece(3) * high), half = octants * 0.5;
  rest.value -= octants;
  rest.add_error();
  rest.value = select(truncated(half) != half, rest.value - 1.0, rest.value);

  rest.add(piece(2) * low);
  rest.add(piece(3) * high);
  rest.add(piece(3) * low);
  rest.add(piece(4) * high);
  rest.add(piece(4) * low);
  rest.add(piece(5) * high);
  rest.add(piece(5) * low + piece(6) * high);
  rest.add(piece(6) * low + piece(7) * high);
  const V last = piece(7) * low + piece(8) * high, sum = rest.value + last;

  // Times pi/4, in two parts.
  const V large = sum * 0x1.8p26, sum_high = (sum + large) - large,
          tail = ((rest.value - sum_high) + last) + rest.error;
  const V product = sum_high * 0x1.921fb4p-1;
  return {quadrant_of(octants), product, tail * 0x1.921fb4p-1 + (sum_high + tail) * 0x1.4442d18469899p-25};
}

}  // namespace detail

template <int N>
QOR_INLINE InQuadrant<Vec<double, N>> reduce_to_quadrant(Vec<double, N> x) {
  using V = Vec<double, N>;
  const V size = min(abs(x), std::numeric_limits<double>::max());
  InQuadrant<V> all{0.0, size, 0.0};
  const auto where = [&](auto lanes, auto reduced) QOR_INLINE_LAMBDA {
    if (!any(lanes)) return;
    const InQuadrant<V> some = reduced();
    const V high = some.high + some.low, low = (some.high - high) + some.low;
    all = {select(lanes, some.quadrant, all.quadrant), select(lanes, high, all.high), select(lanes, low, all.low)};
  };
  where((size >= 0x1p17) & (size < 0x1p23), [&] { return detail::subtract_quadrants(size); });
  where((size >= 0x1p23) & (size < 0x1p30), [&] { return detail::subtract_many_quadrants(size); });
  where(size >= 0x1p30, [&] { return detail::multiply_by_digits(max(size, 0x1p30)); });
  const V sign = sign_of(x);
  return {all.quadrant ^ sign, all.high ^ sign, all.low ^ sign};
}

// With errors below 2^-59.
template <class V>
struct LongSinCosOf {
  Pair<V> sin, cos;
};
template <int N>
QOR_INLINE LongSinCosOf<Vec<double, N>> long_sincos(Vec<double, N> x) {
  using V = Vec<double, N>;
  const InQuadrant<V> rest = reduce_to_quadrant(x);

  // high + low = n pi/32 + r + r_low
  const V shifted = rest.high * 10.185916357881302 + integer_shifter<double>, n = shifted - integer_shifter<double>;
  const V first = rest.high - n * 0x1.921fb544p-4, second = n * 0x1.0b4611a6p-38, r = first - second;
  const V r_low = (((first - r) - second) - n * 0x1.3198a2e037073p-73) + rest.low;

  const V z = r * r;
  const V odd = ((((z * (1 / 362880.) - 1 / 5040.) * z + 1 / 120.) * z - 1 / 6.) * z) * r;
  const V even = (((z * (1 / 40320.) - 1 / 720.) * z + 1 / 24.) * z - 0.5) * z;
  const auto step = as<std::int64_t>(shifted) + (as<std::int64_t>(rest.quadrant + integer_shifter<double>) << 4);
  const auto sine = [&](int ahead) QOR_INLINE_LAMBDA {
    const auto t = sine_terms<V>(gather_rows(tables::sincos_table_pi32_d, (step + ahead) & 63), r, r_low, odd, even);
    return Pair<V>{t.sum, (((t.error_head + t.linear) + t.error_rest) + t.cosine * t.odd) + t.even};
  };
  return {sine(0), sine(16)};
}

}  // namespace qor::vm
