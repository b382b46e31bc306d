// Sums of two products of doubles, correct to the last bit or nearly so: what complex products and quotients are made
// of.
#pragma once
#include "vm/kernels/complex/infinite_operands.hpp"
#include "vm/kernels/complex/sums.hpp"

namespace qor::vm {

// The kernels of a product or quotient: the accurate one has two forms, since they report and round differently.
enum class Form { contiguous, strided, fast };

// a * b + c * d as a rounded sum and what is missing from it; `plain` is the sum as the processor forms it.
template <class V>
struct Dot {
  V high, low, plain;
};
template <class V>
QOR_INLINE Dot<V> dot(const Factor<V>& a, const Factor<V>& b, const Factor<V>& c, const Factor<V>& d) {
  const V p = a.whole * b.whole, q = c.whole * d.whole;
  const Pair<V> heads = exact_sum(p, q);
  const V errors = product_error(a, b, p) + product_error(c, d, q), sum = heads.high + errors;
  return {sum, heads.low + ((heads.high - sum) + errors), heads.high};
}

// The parts of a complex number, each as a head of 26 bits and the rest. All heads are multiples of one unit, so that
// sums of two products of heads are exact: with these, most results are known in half the steps that `dot` takes.
template <class V>
struct Aligned {
  V size, re, im, re_head, im_head, re_low, im_low;

  QOR_INLINE Aligned(V re, V im) : size(max(abs(re), abs(im))), re(re), im(im) {
    const V shifter = size * 0x1p28;
    re_head = (re + shifter) - shifter, re_low = re - re_head;
    im_head = (im + shifter) - shifter, im_low = im - im_head;
  }
};
// One part of a product: a sum, or a difference, of two products. Its error is below 2^-75 times the sizes' product.
template <class V>
QOR_INLINE Pair<V> real_product(const Aligned<V>& a, const Aligned<V>& b, bool by_conj) {
  const V p = a.re_head * b.re_head, q = a.im_head * b.im_head;
  const V p_low = a.re_head * b.re_low + a.re_low * b.re, q_low = a.im_head * b.im_low + a.im_low * b.im;
  if (by_conj) return {p + q, p_low + q_low};
  return {p - q, p_low - q_low};
}
template <class V>
QOR_INLINE Pair<V> imaginary_product(const Aligned<V>& a, const Aligned<V>& b, bool by_conj) {
  const V p = a.im_head * b.re_head, q = a.re_head * b.im_head;
  const V p_low = a.im_head * b.re_low + a.im_low * b.re, q_low = a.re_head * b.im_low + a.re_low * b.im;
  if (by_conj) return {p - q, p_low - q_low};
  return {p + q, p_low + q_low};
}

// Whether neither operand has an imaginary part in any lane: arrays of real numbers are multiplied and divided as such.
template <class V>
QOR_INLINE bool are_real(const V& a, const V& b) {
  return !any((a.im != 0.0) | (b.im != 0.0));
}

// Flagged lanes of a kernel's result by its `thorough` formula. Returns those that this one leaves, too.
template <class K, class M, class V>
QOR_INLINE M by_thorough(M flagged, const V& a, const V& b, V& r) {
  V better = r;
  const M left = K::thorough(a, b, better);
  r.re = select(flagged, better.re, r.re);
  r.im = select(flagged, better.im, r.im);
  return flagged & left;
}

// Rounds a sum whose error is below `error`. Returns the lanes in which that leaves a doubt.
template <class V>
QOR_INLINE auto doubtful(Pair<V> sum, V error, V& r) {
  r = sum.high + (sum.low - error);
  return ~(r == sum.high + (sum.low + error));
}

// a * b + c * d in the 80-bit format, as the processor's extended precision gives it when it is rounded to 64 bits
// first. A zero has the sign that the plain sum gives it.
inline long double extended_dot(double a, double b, double c, double d) {
  using Parts = Pair<long double>;
  const auto halves = [](long double x) -> Parts {
    const long double scaled = x * 0x1.00000001p33L, high = scaled - (scaled - x);
    return {high, x - high};
  };
  const auto product = [&](long double x, long double y) -> Parts {
    const Parts p = halves(x), q = halves(y);
    const long double head = p.high * q.high, middle = p.high * q.low + q.high * p.low, sum = head + middle;
    return {sum, p.low * q.low + ((head - sum) + middle)};
  };
  const Parts p = product(a, b), q = product(c, d), heads = exact_sum(p.high, q.high);
  const long double sum = (heads.high + (p.low + q.low)) + heads.low;
  return sum == 0 ? (long double)a * b + (long double)c * d : sum;
}

// A result that was formed elsewhere, as the thread's treatment of subnormal numbers leaves it.
inline double treated(double x) {
  double one = 1;
  asm("" : "+x"(one));
  return x * one;
}

}  // namespace qor::vm
