// The tangent beside a multiple a of a half turn / 128 (single precision) or / 256 (double), from the table's row of a;
// and beside a multiple of a quarter turn as a quotient of polynomials.
#pragma once
#include <array>

#include <tables/tangent.hpp>

#include "vm/frame/lanes.hpp"

namespace qor::vm {

inline constexpr auto& tangent_table(float) { return tables::tan_table_s; }
inline constexpr auto& tangent_table(double) { return tables::tan_table_d; }

// The row of each lane's step.
template <class T, int N>
QOR_INLINE auto tangent_rows(Vec<IntegerOf<T>, N> step) {
  constexpr auto& table = tangent_table(T());
  return gather_rows(table, step & IntegerOf<T>(std::size(table) - 1));
}

// c1 rest + c2 r + c3 r^2 + ...
template <int N>
QOR_INLINE Vec<float, N> tangent_slope(const std::array<Vec<float, N>, 12>& row, Vec<float, N> r) {
  return r * r * (row[9] * r + row[8]) + (row[7] * r + row[6]);
}
template <int N>
QOR_INLINE Vec<double, N> tangent_slope(const std::array<Vec<double, N>, 14>& row, Vec<double, N> r) {
  const auto z = r * r;
  return (row[12] * z + (row[11] * r + row[10])) * (z * z) + ((row[9] * r + row[8]) * z + (row[7] * r + row[6]));
}

// What refines an estimate y of 1/d, with e = 1 - d y, to y (1 + e) (1 + e^2). The last bits differ.
struct ByProduct {
  QOR_INLINE static auto refine(auto y, auto e) { return (e * e + 1) * (e * y + y); }
};
struct BySum {
  QOR_INLINE static auto refine(auto y, auto e) {
    const auto first = e * y + y;
    return e * e * first + first;
  }
};

// tan(a + r + low) to about half a unit in the last place.
template <class Reciprocal, class T, int N, std::size_t width>
QOR_INLINE Vec<T, N> tangent(const std::array<Vec<T, N>, width>& row, Vec<T, N> r, Vec<T, N> low) {
  const auto &pole_hi = row[0], &pole_lo = row[1], &pole_coef = row[2], &c0_hi = row[3], &c0_lo = row[4],
             &c1_head = row[5], &c1_tail = row[6];

  // 1/(pole_hi + pole_lo - r - low) = y + correction; the products of heads are exact.
  const auto d = pole_hi - r, d_high = head(d);
  const auto d_low = ((d - d_high) + pole_lo) + (((pole_hi - d) - r) - low);
  const auto y = head(reciprocal_estimate(d_high)), e = 1 - d_high * y, better = Reciprocal::refine(y, e);
  const auto change = d_low * better, correction = (change * change + (e - change)) * better;

  // The large terms in two parts.
  const auto linear = c1_head * r, first = c0_hi + linear, term_hi = y * pole_coef, sum = first + term_hi;
  const auto error = ((term_hi - sum) + first) + (((c0_hi - first) + linear) + correction * pole_coef);
  return (tangent_slope(row, r) * r + (((c1_tail + c1_head) * low + error) + c0_lo)) + sum;
}

template <class V>
struct TangentQuotient {
  V p, q;
};

// P/Q, or Q/P where the top bit of `odd` is set.
template <class V>
QOR_INLINE V divide(const TangentQuotient<V>& value, auto odd) {
  return select(odd, value.q, value.p) / select(odd, value.p, value.q);
}

}  // namespace qor::vm
