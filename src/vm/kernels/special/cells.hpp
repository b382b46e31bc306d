// Functions in vectors, by small pieces of the axis: J0, J1, Y0, Y1 and the logarithm of the gamma function. The number
// of such a cell follows from x alone, so each lane looks up its own row:
//   centre c, rest of c2, c0 and its rest, c1 of 26 digits and its rest, c2, c3, ... for c0 + c1 (x - c) + ...
#pragma once
#include "vm/kernels/shared/double_double.hpp"
#include "vm/kernels/special/pieces.hpp"

namespace qor::vm {

// c2 + c3 z + ... of the lanes' rows. Pairs of coefficients side by side give the even and the odd terms of a lane.
template <std::size_t cells, std::size_t width, int N>
QOR_INLINE Vec<double, N> bend(const double (&rows)[cells][width], Vec<std::int64_t, N> cell, Vec<double, N> z) {
  const auto z2 = z * z;
  Vec<double, N> even, odd;
  repeat<N>([&](auto i) {
    const auto of_lane = [&](int lane, __m128d square) QOR_INLINE_LAMBDA {
      const double* row = rows[cell.v[i][lane]];
      const auto pair = [row](int k) { return Vec<double>(Processor<double>::aligned(row + k)); };
      Vec<double> sum = pair(width - 2);
      repeat<int(width) / 2 - 4>([&](auto k) { sum = sum * Vec<double>(square) + pair(width - 4 - 2 * k); });
      return sum.v[0];
    };
    const auto first = of_lane(0, _mm_unpacklo_pd(z2.v[i], z2.v[i]));
    const auto second = of_lane(1, _mm_unpackhi_pd(z2.v[i], z2.v[i]));
    even.v[i] = _mm_unpacklo_pd(first, second), odd.v[i] = _mm_unpackhi_pd(first, second);
  });
  return even + z * odd;
}

// The function at x as a number and what it lacks. Rounding errors of the first `exact` products and sums are made
// good: none for floats, otherwise one, or two where the function bends so much beside a zero that those of the second
// show.
template <int exact, std::size_t cells, std::size_t width, int N>
QOR_INLINE Pair<Vec<double, N>> parts_by_cells(const double (&rows)[cells][width], Vec<std::int64_t, N> cell,
                                               Vec<double, N> x) {
  using V = Vec<double, N>;
  const V z = x - gather(rows, cell, 0), c2 = bend(rows, cell, z);
  const auto [c0, c0_rest] = gather_pairs(rows, cell, 2);
  const auto [c1, c1_rest] = gather_pairs(rows, cell, 4);
  if constexpr (exact == 0) return {c0, c0_rest + z * (c1 + (c1_rest + z * c2))};

  // z (high + low), for a `high` with half of the digits.
  const V z_head = head(z), z_tail = z - z_head;
  const auto times_z = [&](V high, V low) QOR_INLINE_LAMBDA { return Pair<V>{z_head * high, z * low + z_tail * high}; };
  V slope = c1, slope_rest;
  if constexpr (exact == 1) {
    slope_rest = c1_rest + z * c2;
  } else {
    const V c2_head = head(c2);
    const Pair<V> more = times_z(c2_head, (c2 - c2_head) + gather(rows, cell, 1)), sum = ordered_sum(c1, more.high);
    const V rest = sum.low + (more.low + c1_rest);
    slope = head(sum.high + rest), slope_rest = (sum.high - slope) + rest;
  }
  const Pair<V> rise = times_z(slope, slope_rest), sum = ordered_sum(c0, rise.high);
  return {sum.high, sum.low + (c0_rest + rise.low)};
}
// The same in one number, for results of type T.
template <class T, int exact, std::size_t cells, std::size_t width, int N>
QOR_INLINE Vec<double, N> by_cells(const double (&rows)[cells][width], Vec<std::int64_t, N> cell, Vec<double, N> x) {
  const auto [high, low] = parts_by_cells<(sizeof(T) == 4 ? 0 : exact)>(rows, cell, x);
  return high + low;
}

}  // namespace qor::vm
