// Cube roots of normal doubles, whose signs play no part.
#pragma once
#include "vm/kernels/roots/cells.hpp"
#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm {

template <int N>
QOR_INLINE Vec<double, N> cube_root(Vec<double, N> x) {
  const auto cell = find_cell<1, 3>(x, tables::double_cells_1_3);
  return cell.power(polynomial(cell.t, 1 / 3.0, -1 / 9.0, 5 / 81.0, -10 / 243.0, 22 / 729.0, -154 / 6561.0,
                               374 / 19683.0, -935 / 59049.0));
}

// The root to about twice the precision of a double.
//
// With a seed r of eight bits, close to m^(-1/3), and t = 1 - m r^3: the root of m is m r^2 (1 - t)^(-2/3). All factors
// are kept as two numbers whose products with each other are exact as far as they matter.
template <int N>
struct PreciseCbrt {
  using V = Vec<double, N>;
  Reduced<3, double, N> reduced;
  V high, low;  // the root of 2^rest m

  QOR_INLINE explicit PreciseCbrt(V x) : reduced(x) {
    constexpr double c1 = 2 / 3.0, c1_low = c1 * 0x1p-54;
    const V m = reduced.m, r = gather(tables::precise_cbrt, reduced.row, 2);

    // m r^2 = u + v, and t as two numbers.
    const V scaled = (0x1p43 + 1) * m, m_high = scaled - (scaled - m);
    const V r2 = r * r, u = m_high * r2, v = r2 * (m - m_high);
    Pair<V> t = split(1.0 - u * r);
    t.low -= r * v;

    // (1 - t)^(-2/3) = 1 + t Q.
    const V t_sum = t.high + t.low;
    const V series =
        polynomial(t_sum, 5 / 9.0, 40 / 81.0, 110 / 243.0, 308 / 729.0, 2618 / 6561.0, 7480 / 19683.0, 21505 / 59049.0,
                   559130 / 1594323.0, 1621477 / 4782969.0, 4717024 / 14348907.0, 41273960 / 129140163.0) *
        t_sum;
    const Pair<V> sum = exact_sum(series, V(c1));
    Pair<V> q = split(sum.high);
    q.low += sum.low + c1_low;

    // z = t Q, then the root (u + v) (1 + z) of m.
    Pair<V> z = split(t.high * q.high);
    z.low += q.low * t.high + (t.low * q.low + q.high * t.low);
    const Pair<V> product = exact_sum(u, u * z.high);
    Pair<V> y = split(product.high);
    y.low = ((product.low + y.low) + (z.low * u + (z.high * v + v * z.low))) + v;

    const auto [root_high, root_low] = gather_pairs(tables::precise_cbrt, reduced.row);
    high = y.high * root_high;
    low = y.low * root_high + (root_low * y.low + y.high * root_low);
  }
};

}  // namespace qor::vm
