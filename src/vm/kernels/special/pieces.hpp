// What the special functions share that are computed element by element: a float's in double, a double's in extended
// precision. This working format is W below.
#pragma once
#include <cmath>
#include <limits>
#include <numbers>
#include <tables/explog.hpp>
#include <tables/special.hpp>
#include <utility>

#include "vm/kernels/explog/log.hpp"

namespace qor::vm {

template <class T>
using Working = std::conditional_t<sizeof(T) == 4, double, long double>;

struct ExtendedPrecision {
  static constexpr Environment environment{.x87 = X87::extended_precision};
};

// A row's polynomial at z, whose nearest double is given too. The first terms, whose coefficients have two parts, are
// added in W. Four short chains give the others: even and odd powers side by side, each by every other of its terms.
template <int exact, class W, std::size_t width>
QOR_INLINE W row_value(const double (&row)[width], double near, W z) {
  constexpr int first = 2 + 2 * exact, pairs = (int(width) - first) / 2;
  static_assert(exact % 2 == 0 && width % 2 == 0);
  const auto pair = [&](int i) { return Vec<double>(load(row + first + 2 * i)); };
  const double near2 = near * near;
  Vec<double> ahead = pair(pairs - 1), sum = pair(pairs - 2);
  repeat<pairs - 2>([&](auto i) { ahead = std::exchange(sum, ahead * (near2 * near2) + pair(pairs - 3 - i)); });
  sum += ahead * near2;

  W value = sum.v[0][0] + near * sum.v[0][1];
  const W z2 = z * z;
  const auto c = [&](int k) { return W(row[2 + 2 * k]) + row[3 + 2 * k]; };
  repeat<exact / 2>([&](auto i) {
    constexpr int k = exact - 2 - 2 * i;
    value = (c(k) + z * c(k + 1)) + z2 * value;
  });
  return value;
}

// The value at x of a function that a table gives by pieces of the positive axis.
template <class W, std::size_t size, std::size_t pieces, std::size_t width>
QOR_INLINE W by_pieces(const double (&begins)[size], const double (&rows)[pieces][width], double x) {
  Vec<std::int64_t> begun = 0;
#pragma GCC unroll 16
  for (std::size_t i = 0; i < size; i += 2) begun -= Vec<double>(x) >= Vec<double>(load(begins + i));
  const auto& row = rows[begun.v[0][0] + begun.v[0][1] - 1];
  return row_value<4>(row, (x - row[0]) - row[1], (W(x) - row[0]) - row[1]);
}

// c[0] + c[1] x + ...
template <class W, class C, std::size_t count>
QOR_INLINE W series(const C (&c)[count], W x) {
  W sum = c[count - 1];
  repeat<int(count) - 1>([&](auto i) { sum = sum * x + c[count - 2 - i]; });
  return sum;
}

// exp x for |x| < 760.
template <class W>
QOR_INLINE W exponential(double x) {
  // x = k ln 2/64 + r
  constexpr double step_high = 0x1.62e42fefap-7, step_low = 0x1.cf79abc9e3b3ap-46;
  const double shifted = x * 92.332482616893657 + integer_shifter<double>, k = shifted - integer_shifter<double>;
  const W rest = (W(x) - k * step_high) - k * W(step_low);
  const double r = double(rest);
  const W less_one = rest + r * r * polynomial(r, 1 / 2., 1 / 6., 1 / 24., 1 / 120., 1 / 720.);

  const int steps = int(std::bit_cast<std::uint64_t>(shifted)), exponent = steps >> 6;
  const auto [high, low] = tables::exp2_pairs_64[steps & 63];
  // In two factors, since the power of two may lie outside the range of a double.
  const int half = exponent / 2;
  return (high + (low + high * less_one)) * power_of_two(half) * power_of_two(exponent - half);
}

}  // namespace qor::vm
