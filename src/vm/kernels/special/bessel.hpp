// The Bessel functions J and Y of orders 0 and 1 for x > 0, from which those of the other orders follow.
#pragma once
#include <numbers>

#include "vm/kernels/shared/precise_ln.hpp"
#include "vm/kernels/shared/scalar_sincos.hpp"
#include "vm/kernels/shared/turns.hpp"
#include "vm/kernels/special/cells.hpp"

namespace qor::vm {

// Up to here they are known by pieces; from here on they need the sine and cosine of x, which two orders can share.
inline constexpr double bessel_far = 38;
inline LongSinCos far_angle(double x) { return x < bessel_far ? LongSinCos{} : long_sincos(x); }

template <class W>
struct BesselPair {
  W j, y;
};

// Hankel's expansion: with t = x - (2n + 1) pi/4,
//   J = sqrt(2/(pi x)) (P cos t - Q sin t)       P = a0 - a2/x^2 + a4/x^4 - ...
//   Y = sqrt(2/(pi x)) (P sin t + Q cos t)       Q = (a1 - a3/x^2 + ...)/x
// where a0 = 1 and a_k = a_(k-1) (4 n^2 - (2k - 1)^2)/(8k).
template <int n>
struct Hankel {
  static constexpr int terms = 7;
  double p[terms], q[terms + 1];  // p without a0

  constexpr Hankel() : p(), q() {
    double a = 1;
    for (int k = 1; k <= 2 * terms + 1; ++k) {
      a *= (4. * n * n - (2. * k - 1) * (2. * k - 1)) / (8. * k);
      (k % 2 ? q[k / 2] : p[k / 2 - 1]) = k / 2 % 2 ? -a : a;
    }
  }
};
template <int n>
inline constexpr Hankel<n> hankel{};

// sqrt 2 times the sine and cosine of t.
template <class W>
struct Phase {
  W sin, cos;

  QOR_INLINE Phase(const LongSinCos& x, unsigned n)
      : sin((W(x.sin) - x.cos) + (x.sin_rest - x.cos_rest)), cos((W(x.sin) + x.cos) + (x.sin_rest + x.cos_rest)) {
    if (n % 2 != 0) *this = {-cos, sin};
    if (n % 4 >= 2) *this = {-sin, -cos};
  }

 private:
  QOR_INLINE Phase(W sin, W cos) : sin(sin), cos(cos) {}
};

// For x >= bessel_far. The error is below 2^-58 times the height of the wave.
template <int n, class W>
QOR_INLINE BesselPair<W> bessel_waves(double x, const LongSinCos& angle) {
  const double s = 1 / x, w = s * s;
  const W p = 1 + W(w * series(hankel<n>.p, w)), q = s * series(hankel<n>.q, w);
  const Phase<W> t(angle, n);
  const W height = std::sqrt(1 / (std::numbers::pi_v<W> * x));
  return {height * (p * t.cos - q * t.sin), height * (p * t.sin + q * t.cos)};
}

// 2/pi, and what it lacks.
inline constexpr double two_over_pi = 2 / std::numbers::pi, two_over_pi_rest = -0x1.6b01ec5417056p-55;

// sqrt(2/(pi x)) as a number of 26 digits and the rest.
template <int N>
QOR_INLINE Pair<Vec<double, N>> wave_height(Vec<double, N> x) {
  constexpr double c = two_over_pi;
  const auto high = head(sqrt(c / x)), square = high * high;
  // 1 - high^2 x/c
  const auto x_head = head(x), square_head = head(square);
  const auto missing =
      (((c - x_head * square_head) - (x_head * (square - square_head) + (x - x_head) * square)) + two_over_pi_rest) *
      (1 / c);
  return {high, high * missing * (0.5 + missing * 0.375)};
}

// The same in vectors, for J or Y alone: the cosine is that of x less so many eighths of a turn. It and the height keep
// digits beyond a double's, since their product would add two rounding errors. Lanes out of range hold anything.
template <class T, int n, int N>
QOR_INLINE Vec<double, N> bessel_wave(Vec<double, N> lanes, int eighths) {
  using V = Vec<double, N>;
  const V x = min(max(lanes, bessel_far), std::numeric_limits<double>::max());
  StepAngle<double, N> angle = reduce_near(x);
  if (const auto far = above(x, near_turns); any(far)) {
    const auto reduced = reduce(x);
    angle = {select(far, reduced.step, angle.step), select(far, reduced.r, angle.r),
             select(far, reduced.low, angle.low)};
  }
  angle.step -= eighths * (Steps<double>::per_turn / 8);
  const V s = 1.0 / x, w = s * s, p = w * series(hankel<n>.p, w), q = s * series(hankel<n>.q, w);
  const auto cosine = sine_terms(angle, 1);
  const V beside = p * Steps<double>::alone(cosine) - q * Steps<double>::alone(sine_terms(angle));
  if constexpr (sizeof(T) == 4) return sqrt(two_over_pi * s) * (Steps<double>::alone(cosine) + beside);

  const V rest =
      ((cosine.even + (cosine.error_rest + (cosine.cosine * cosine.odd + cosine.linear))) + cosine.error_head) + beside;
  const V sum = cosine.sum + rest, sum_head = head(sum), sum_rest = (cosine.sum - sum_head) + rest;
  // Scaled, since squares of the height may be too small for normal numbers.
  const auto [height, height_rest] = wave_height(x * 0x1p-64);
  return (sum_head * height + (sum_rest * height + sum * height_rest)) * 0x1p-32;
}

// Debye's expansion for higher orders n: with q = sqrt(x^2 - n^2) and t = q - n acos(n/x) - pi/4,
//   J = sqrt(2/(pi q)) (P cos t + R sin t)       P = 1 - u2/q^2 + u4/q^4 - ...
//   Y = sqrt(2/(pi q)) (P sin t - R cos t)       R = u1/q - u3/q^3 + ...
// where u_k is a polynomial of degree k in c^2, c = n/q. These are their coefficients, by
//   c^(k+1) u_(k+1) = (c^2 + c^4)/2 (c^k u_k)' + 1/8 (the integral of (1 + 5 c^2) c^k u_k from 0)
struct Debye {
  static constexpr int terms = 12;
  double u[terms + 1][terms + 1];

  constexpr Debye() : u() {
    u[0][0] = 1;
    for (int k = 0; k < terms; ++k) {
      for (int j = 0; j <= k; ++j) {
        const double power = k + 2 * j;
        u[k + 1][j] += u[k][j] * (power / 2 + 1 / (8 * (power + 1)));
        u[k + 1][j + 1] += u[k][j] * (power / 2 + 5 / (8 * (power + 3)));
      }
    }
  }
};
inline constexpr Debye debye;

// Where these terms suffice, and the recurrence would take longer. The angle t is some n^2/(2 x) ahead of x, whose last
// digits are lost: beyond 512 the recurrence is more exact.
inline bool waves_serve(unsigned n, double x) {
  if (n < 32 || x <= n || double(n) * n > 1024 * x) return false;
  const double q = std::sqrt((x - n) * (x + n));
  return q - n * std::atan(q / n) > 56;
}
template <class W>
BesselPair<W> bessel_waves(unsigned n, double x) {
  const W order = n, q = std::sqrt((x - order) * (x + order));
  const double s = 1 / double(q), c = n * s;
  double p = 0, r = 0, power = 1, term = 1;
  for (int k = 1; k <= Debye::terms && term > 0x1p-60; ++k) {
    double u = 0;
    for (int j = k; j >= 0; --j) u = u * (c * c) + debye.u[k][j];
    term = u * (power *= s);
    (k % 2 ? r : p) += k % 4 >= 2 ? -term : term;
  }

  // t = x - (2 n + 1) pi/4 + ahead, and the last has more digits than a double.
  const W ahead = order * (std::atan2(order, q) - order / (x + q));
  const double near = double(ahead), rest = double(ahead - near);
  const LongSinCos turn = long_sincos(near);
  const W sin_ahead = turn.sin + (W(turn.sin_rest) + rest * turn.cos);
  const W cos_ahead = turn.cos + (W(turn.cos_rest) - rest * turn.sin);
  const Phase<W> t(long_sincos(x), n);
  const W sin = t.sin * cos_ahead + t.cos * sin_ahead, cos = t.cos * cos_ahead - t.sin * sin_ahead;

  const W height = std::sqrt(1 / (std::numbers::pi_v<W> * q));
  return {height * (cos + (p * cos + r * sin)), height * (sin + (p * sin - r * cos))};
}

// J for x <= bessel_far, by cells around the multiples of 1/4: in vectors for results of type T, and alone in W.
template <int n>
inline constexpr auto& bessel_j_cells = tables::bessel_j0;
template <>
inline constexpr auto& bessel_j_cells<1> = tables::bessel_j1;
template <int N>
QOR_INLINE Vec<std::int64_t, N> nearest_quarter(Vec<double, N> x) {
  constexpr double quarters = integer_shifter<double> / 4;
  return as<std::int64_t>(x + quarters) - std::bit_cast<std::int64_t>(quarters);
}
template <class T, int n, int N>
QOR_INLINE Vec<double, N> bessel_j_near(Vec<double, N> x) {
  return by_cells<T, 1>(bessel_j_cells<n>, nearest_quarter(x), x);
}
template <class W>
QOR_INLINE W by_cell(const auto& row, double x) {
  return row_value<2>(row, x - row[0], W(x) - row[0]);
}
template <int n, class W>
QOR_INLINE W bessel_j_near(double x) {
  return by_cell<W>(bessel_j_cells<n>[int(4 * x + 0.5)], x);
}

// Y from here to bessel_far likewise, but below 4 by cells around the numbers of five binary digits.
inline constexpr double bessel_y_begin = 0x1p-8;
template <int n>
inline constexpr auto& bessel_y_cells = tables::bessel_y0;
template <>
inline constexpr auto& bessel_y_cells<1> = tables::bessel_y1;
template <int N>
QOR_INLINE Vec<std::int64_t, N> bessel_y_cell(Vec<double, N> x) {
  constexpr std::int64_t begin = std::bit_cast<std::int64_t>(bessel_y_begin), half = std::int64_t(1) << 47;
  return select(x < 4, (as<std::int64_t>(x) - (begin - half)) >> 48, nearest_quarter(x) + 144);
}
template <class T, int n, int N>
QOR_INLINE Vec<double, N> bessel_y_near(Vec<double, N> lanes) {
  const auto x = min(max(lanes, bessel_y_begin), bessel_far);
  return by_cells<T, 1>(bessel_y_cells<n>, bessel_y_cell(x), x);
}
template <int n, class W>
QOR_INLINE W bessel_y_near(double x) {
  return by_cell<W>(bessel_y_cells<n>[bessel_y_cell(Vec<double>(x)).v[0][0]], x);
}

// For 0 < x < bessel_y_begin, with L = ln(x/2) + Euler's constant and H_k = 1 + 1/2 + ... + 1/k:
//   J = sum (-1)^k (x/2)^(2k+n)/(k! (k+n)!)
//   Y = (2 L J - sum (-1)^k (H_k + H_(k+n)) (x/2)^(2k+n)/(k! (k+n)!))/pi, less 2/(pi x) for n = 1
// These are the coefficients of x^2, x^4, ... in J/(x/2)^n, and of 1, x^2, ... in what Y/x^n has beside L J.
template <int n>
struct OriginSeries {
  static constexpr int terms = 4;
  double j[terms - 1], y[terms];

  constexpr OriginSeries() : j(), y() {
    double factor = 1, harmonic = 0, further = n;
    for (int k = 0; k < terms; ++k) {
      if (k > 0) j[k - 1] = factor;
      y[k] = -factor / std::numbers::pi / (1 + n) * (harmonic + further);
      harmonic += 1. / (k + 1), further += 1. / (k + 1 + n);
      factor /= -4. * (k + 1) * (k + 1 + n);
    }
  }
};
template <int n>
inline constexpr OriginSeries<n> origin_series{};

template <int n, class W>
W bessel_y_origin(double x) {
  constexpr W c = 2 / std::numbers::pi_v<W>, constant = std::numbers::egamma_v<W> - std::numbers::ln2_v<W>;
  const W product = (ln_positive<W>(x) + constant) * bessel_j_near<n, W>(x);
  const double rest = series(origin_series<n>.y, x * x);
  return n == 0 ? c * product + rest : c * (product - 1 / W(x)) + x * rest;
}
// The same in vectors. Of still smaller numbers, the lower half may vanish.
inline constexpr double bessel_y_smallest = 0x1p-960;
template <int n, int N>
QOR_INLINE Vec<double, N> bessel_y_origin(Vec<double, N> lanes) {
  using V = Vec<double, N>;
  constexpr double c = two_over_pi, c_head = 0x1.45f3068p-1, c_tail = (c - c_head) + two_over_pi_rest;
  const V x = min(max(lanes, bessel_y_smallest), bessel_y_begin);
  // Smaller squares don't count, and could raise an underflow's flag.
  const V z = max(x, 0x1p-60), w = z * z;
  const V bend = w * series(origin_series<n>.j, w), rest = series(origin_series<n>.y, w);
  // Euler's constant less ln 2, with a high part of as many binary places as the logarithm's.
  const auto [log, log_rest] = ln_in_parts(x);
  const V l = log - 0x1.dadb014542p-4, l_rest = log_rest + 0x1.4df907da8be9p-48, l_sum = l + l_rest;
  const V x_head = head(x), l_head = head(l);
  if constexpr (n == 0)
    return l_head * c_head + (((l - l_head) * c_head + l * c_tail) + ((l_rest + l_sum * bend) * c + rest));

  // c/x and what it lacks, times x.
  const V quotient = c / x, q_head = head(quotient);
  const V lacking = ((c - q_head * x_head) - (q_head * (x - x_head) + (quotient - q_head) * x)) + two_over_pi_rest;
  return (z * ((l_sum + l_sum * bend) * (c / 2) + rest) - lacking * quotient * (1 / c)) - quotient;
}

template <int n, class W>
QOR_INLINE W bessel_j(double x, const LongSinCos& angle) {
  return x < bessel_far ? bessel_j_near<n, W>(x) : bessel_waves<n, W>(x, angle).j;
}

template <int n, class W>
QOR_INLINE W bessel_y(double x, const LongSinCos& angle) {
  if (x >= bessel_far) return bessel_waves<n, W>(x, angle).y;
  return x < bessel_y_begin ? bessel_y_origin<n, W>(x) : bessel_y_near<n, W>(x);
}

}  // namespace qor::vm
