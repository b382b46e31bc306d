// The real functions that complex ones are made of, for whole vectors. R is what they compute with (see sums.hpp).
#pragma once
#include <tables/complex.hpp>
#include <tables/explog.hpp>

#include "vm/kernels/complex/sums.hpp"
#include "vm/kernels/shared/turns.hpp"

namespace qor::vm::complex {

// Formulas take parts of ordinary size quickly; some have a longer form for all others.
enum class Range { near, far };

// For |y| up to this, or any size.
inline constexpr double largest_near = 65536;
template <class R>
struct SineCosine {
  R sine, cosine;
};
template <class R, Range range = Range::near>
QOR_INLINE SineCosine<R> sine_cosine(VectorOf<R> y) {
  using V = VectorOf<R>;
  const auto angle = [&]() QOR_INLINE_LAMBDA {
    if constexpr (range == Range::near) {
      return reduce_near(abs(y));
    } else {
      const auto large = above(abs(y), largest_near);
      const auto near = reduce_near(min(abs(y), largest_near));
      if (!any(large)) return near;
      const auto far = reduce(y);
      // Next to a zero the reduction of large numbers has too few digits.
      const V r = select(abs(far.r) < 0x1p-20, V(std::numeric_limits<double>::quiet_NaN()), far.r);
      return decltype(near){select(large, far.step, near.step), select(large, r, near.r),
                            select(large, far.low, near.low)};
    }
  }();
  const auto value = [&](int quarters) QOR_INLINE_LAMBDA {
    const SineTerms<V> t = sine_terms(angle, quarters);
    const V rest = (t.even + (t.error_rest + (t.cosine * t.odd + t.linear))) + t.error_head;
    if constexpr (is_pair<R>)
      return ordered_sum(t.sum, rest);
    else
      return t.sum + rest;
  };
  return {change_sign(value(0), y), value(1)};
}

// e^x / 2 and e^-x / 2, for |x| < 512.
template <class R>
struct HalfPowers {
  R up, down;
};
template <class R>
QOR_INLINE HalfPowers<R> half_powers(VectorOf<R> x) {
  using V = VectorOf<R>;
  // x = n ln 2 / 256 + r + low
  constexpr double shifter = integer_shifter<double>;
  const V shifted = x * 0x1.71547652b82fep8 + shifter, n = shifted - shifter;
  const V first = x - n * 0x1.62e42fefap-9, second = n * 0x1.cf79abc9e3b3ap-48, r = first - second, z = r * r;
  const V even = z * (0.5 + z * (1 / 24.));
  V odd = r * z * (1 / 6. + z * (1 / 120.));
  if constexpr (is_pair<R>) odd += (first - r) - second;
  // 2^(step/256 - 1) (1 + p)
  const auto power = [&](auto step, V p) QOR_INLINE_LAMBDA -> R {
    const auto scale = as<double>(((step >> 8) + 1022) << 52);
    const auto [high, low] = gather_pairs(tables::exp2_pairs_256, step & 255);
    const V head = high * scale;
    if constexpr (is_pair<R>)
      return ordered_sum(head, head * p + low * scale);
    else
      return head + head * p;
  };
  const auto step = as<std::uint64_t>(shifted) - std::bit_cast<std::uint64_t>(shifter);
  return {power(step, r + (even + odd)), power(-step, (even - odd) - r)};
}

// e^x / 2 for |x| < 512, or any x. Beyond +-large_exponent it may leave the range of a double where its product with a
// small sine doesn't. So there it lacks a factor, which is the `growth` of the results.
inline constexpr double large_exponent = 300;
template <class R, Range range>
QOR_INLINE R half_power(VectorOf<R> x) {
  if constexpr (range == Range::near) {
    return half_powers<R>(x).up;
  } else {
    using V = VectorOf<R>;
    constexpr double last = 880;  // e^last overflows even times the smallest sine that comes here, 2^-240
    const auto is_large = above(abs(x), large_exponent);
    const auto if_large = [&](V size) QOR_INLINE_LAMBDA { return change_sign(as<double>(is_large) & size, x); };
    // 540 ln 2 in two parts
    const R power = half_powers<R>(copysign(min(abs(x), last), x) - if_large(0x1.764caa8ebe91ap8)).up;
    return power - power * if_large(0x1.29977713b52a1p-46);
  }
}
template <Range range, class V>
QOR_INLINE V growth(V x) {
  if constexpr (range == Range::near) return 1.0;
  return select(x > large_exponent, V(0x1p540), select(x < -large_exponent, V(0x1p-540), 1));
}

template <class R>
struct Hyperbolic {
  R sine, cosine;
};
template <class R, Range range = Range::near>
QOR_INLINE Hyperbolic<R> hyperbolic(VectorOf<R> x) {
  using V = VectorOf<R>;
  if constexpr (range == Range::far) {
    const auto is_large = above(abs(x), large_exponent);
    const Hyperbolic<R> near = hyperbolic<R>(copysign(min(abs(x), large_exponent), x));
    const R power = half_power<R, range>(abs(x));
    return {select(is_large, change_sign(power, x), near.sine), select(is_large, power, near.cosine)};
  }
  const V size = abs(x), z = size * size;
  const V rest = size * z * polynomial(z, 1 / 6., 1 / 120., 1 / 5040., 1 / 362880., 1 / 39916800., 1 / 6227020800.);
  const HalfPowers<R> power = half_powers<R>(size);
  R near_zero;
  if constexpr (is_pair<R>)
    near_zero = ordered_sum(size, rest);
  else
    near_zero = size + rest;
  return {change_sign(select(size < 0.125, near_zero, power.up - power.down), x), power.up + power.down};
}

// ln y, where y lacks `low`; in `tiny` lanes y is 1 + w, and w has better bits.
template <class R, class M>
QOR_INLINE R log(R y, VectorOf<R> low, M tiny, R w) {
  using V = VectorOf<R>;
  // y = 2^exponent m; r is close to 1/m.
  const auto bits = as<std::uint64_t>(leading(y)), exponent = bits >> 52;
  const V m = as<double>((bits & 0xFFFFFFFFFFFFF) | 0x3FF0000000000000);
  const V unscale = as<double>((0x7FE - exponent) << 52);
  const auto index = as<std::uint64_t>(m + (0x1p46 + 1)) & 127;
  const auto [r, table_high] = gather_pairs(tables::ln_64, index);
  const V table_low = gather(tables::ln_64, index, 2);
  const V twos = as<double>(exponent | 0x4330000000000000) - (0x1p52 + 1023);

  // u = m r - 1
  V w_low = 0.0;
  if constexpr (is_pair<R>) w_low = w.low;
  const V m_high = (m + 0x1p21) - 0x1p21;
  const V u_high = select(tiny, leading(w), m_high * r - 1.0);
  const V u_low = select(tiny, w_low, ((m - m_high) + low * unscale) * r), u = u_high + u_low, z = u * u;
  const V series = z * u * polynomial(u, 1 / 3., -1 / 4., 1 / 5., -1 / 6., 1 / 7., -1 / 8., 1 / 9.) - 0.5 * z;
  const Pair<V> sum = exact_sum(zero_where(tiny, table_high + twos * 0x1.62e42fefa38p-1), u_high);
  const V rest = ((u_low + zero_where(tiny, table_low + twos * 0x1.ef35793c7673p-45)) + sum.low) + series;
  if constexpr (is_pair<R>)
    return ordered_sum(sum.high, rest);
  else
    return sum.high + rest;
}
// What 1 + w lacks.
template <class R>
QOR_INLINE VectorOf<R> lost(R w, R one_more) {
  if constexpr (is_pair<R>)
    return one_more.low;
  else
    return w - (one_more - 1.0);
}
template <class R>
QOR_INLINE R log1p(R w) {
  const R y = w + number<R>(1.0);
  return log(y, lost(w, y), abs(leading(w)) < 1 / 128., w);
}

// A part of half a turn.
template <class R>
QOR_INLINE R half_turn(double part) {
  return number<R>(0x1.921fb54442d18p1 * part, 0x1.1a62633145c07p-53 * part);
}
// The angle of the point (x, y), whose coordinates aren't negative.
template <class R>
QOR_INLINE R angle(R y, R x) {
  using V = VectorOf<R>;
  const auto steep = leading(y) > leading(x);
  const R n = select(steep, x, y), d = select(steep, y, x);
  const V shifted = leading(n) / leading(d) * 64.0 + integer_shifter<double>;
  const R tangent = number<R>((shifted - integer_shifter<double>)*(1 / 64.)),
          rest = renewed((n - d * tangent) / (d + n * tangent));
  const V t = leading(rest), z = t * t, series = polynomial(z, -1 / 3., 1 / 5., -1 / 7., 1 / 9.) * z * t;
  const auto [high, low] = gather_pairs(tables::atan_64, as<std::uint64_t>(shifted) & 127);
  R result;
  if constexpr (is_pair<R>)
    result = Pair<V>{high, low} + ordered_sum(rest.high, rest.low + series);
  else
    result = high + (rest + series);
  return select(steep, half_turn<R>(0.5) - result, result);
}
// The same where x was taken as positive, though `sign` has the sign of the true one.
template <class R>
QOR_INLINE R reflected(R angle, VectorOf<R> sign) {
  return select(as<std::int64_t>(sign), half_turn<R>(1) - angle, angle);
}

// The ellipse through the point with the foci -1 and 1, for x and y that aren't negative: x and `cosine` are the sides
// of the angle that is the real arc cosine, and `log` is the real inverse hyperbolic cosine of its half axis. Nothing
// nearly equal is subtracted.
template <class R>
struct Ellipse {
  R cosine, log;
};
template <class R>
QOR_INLINE Ellipse<R> ellipse(VectorOf<R> x, VectorOf<R> y) {
  const R square = number<R>(y) * number<R>(y), far = number<R>(x, 1.0), near = number<R>(x, -1.0);
  const R to_far = sqrt(far * far + square), to_near = sqrt(near * near + square);
  const R sum = to_near + change_sign(near, leading(near)), difference = square / sum, other = square / (to_far + far);
  const auto inside = x <= 1.0;
  const R excess = (other + select(inside, difference, sum)) * 0.5;  // of the half axis over 1
  return {sqrt((excess + far) * (other + select(inside, sum, difference)) * 0.5),
          log1p<R>(excess + sqrt(excess * (excess + number<R>(2.0))))};
}
// a^2 + b^2 - 1 for a >= b >= 0, to all bits where that is small.
template <class R>
QOR_INLINE R norm_above_one(VectorOf<R> a, VectorOf<R> b) {
  using V = VectorOf<R>;
  if constexpr (is_pair<R>) {
    const V aa = a * a, bb = b * b;
    const Pair<V> first = exact_sum(aa, V(-1.0)), heads = exact_sum(first.high, bb);
    const Pair<V> errors = exact_sum(product_error(a, a, aa), product_error(b, b, bb));
    const Pair<V> rests = exact_sum(heads.low + first.low, errors.high), sum = exact_sum(heads.high, rests.high);
    return ordered_sum(sum.high, sum.low + (rests.low + errors.low));
  } else {
    return (a - 1.0) * (a + 1.0) + b * b;
  }
}
// ln x^2
template <class V>
QOR_INLINE Pair<V> log_square(V x) {
  const V square = x * x, low = product_error(x, x, square), above_one = square - 1.0;
  return log<Pair<V>>({square, low}, low, abs(above_one) < 1 / 128., {above_one, low});
}
// ln(x^2 + y^2) for x and y that aren't negative.
template <class R>
QOR_INLINE R log_norm(VectorOf<R> x, VectorOf<R> y) {
  const R above_one = norm_above_one<R>(max(x, y), min(x, y)), one_more = above_one + number<R>(1.0);
  const auto far = abs(leading(above_one)) > 0.5;
  const R norm = select(far, number<R>(x) * number<R>(x) + number<R>(y) * number<R>(y), one_more);
  VectorOf<R> low;
  if constexpr (is_pair<R>)
    low = norm.low;
  else
    low = zero_where(far, lost(above_one, one_more));
  return log(norm, low, abs(leading(above_one)) < 1 / 128., above_one);
}

}  // namespace qor::vm::complex
