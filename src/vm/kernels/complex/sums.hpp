// Arithmetic with numbers kept as a sum of two doubles, to some 100 bits: what a complex double needs so that each part
// of a result is rounded once. The same formulas serve complex floats with plain doubles in place of the sums.
#pragma once
#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm {

// What a formula computes with: a vector of doubles, or a Pair of them.
template <class R>
struct PartsOf {
  using type = R;
};
template <class V>
struct PartsOf<Pair<V>> {
  using type = V;
};
template <class R>
using VectorOf = typename PartsOf<R>::type;
template <class R>
constexpr bool is_pair = !std::is_same_v<R, VectorOf<R>>;

// A number with its halves, whose products with other halves are exact.
template <class V>
struct Factor {
  V whole, high, low;

  QOR_INLINE explicit Factor(V x) : whole(x) {
    high = as<double>((as<std::int64_t>(x) + (std::int64_t(1) << 26)) & -(std::int64_t(1) << 27));
    low = x - high;
  }
  QOR_INLINE Factor operator-() const { return Factor(-whole, -high, -low); }

 private:
  QOR_INLINE Factor(V whole, V high, V low) : whole(whole), high(high), low(low) {}
};

// a b - product, where product is a b rounded.
template <class V>
QOR_INLINE V product_error(const Factor<V>& a, const Factor<V>& b, V product) {
  return ((a.high * b.high - product) + a.high * b.low + a.low * b.high) + a.low * b.low;
}
template <class V>
QOR_INLINE V product_error(V a, V b, V product) {
  return product_error(Factor<V>(a), Factor<V>(b), product);
}

template <class V>
QOR_INLINE Pair<V> operator-(Pair<V> a) {
  return {-a.high, -a.low};
}
template <class V>
QOR_INLINE Pair<V> operator+(Pair<V> a, Pair<V> b) {
  const Pair<V> sum = exact_sum(a.high, b.high);
  return ordered_sum(sum.high, sum.low + (a.low + b.low));
}
template <class V>
QOR_INLINE Pair<V> operator-(Pair<V> a, Pair<V> b) {
  return a + -b;
}
template <class V>
QOR_INLINE Pair<V> operator*(Pair<V> a, Pair<V> b) {
  const V product = a.high * b.high;
  return {product, product_error(a.high, b.high, product) + (a.high * b.low + a.low * b.high)};
}
// By a power of two, or by a number that needs few digits.
template <class V>
QOR_INLINE Pair<V> operator*(Pair<V> a, std::type_identity_t<V> factor) {
  return {a.high * factor, a.low * factor};
}
// The same sum, its high part being the sum rounded.
template <class V>
QOR_INLINE Pair<V> renewed(Pair<V> a) {
  return ordered_sum(a.high, a.low);
}
template <class V>
QOR_INLINE V renewed(V a) {
  return a;
}
// One division serves for the quotient and for what it lacks. The high part may be off by some units, which the low one
// makes up for; a quotient of zero keeps its sign.
template <class V>
QOR_INLINE Pair<V> operator/(Pair<V> a, Pair<V> b) {
  const V inverse = 1.0 / b.high, quotient = a.high * inverse, product = quotient * b.high;
  const V rest = ((a.high - product) - product_error(quotient, b.high, product)) + (a.low - quotient * b.low);
  return {quotient, rest * inverse};
}
template <class V>
QOR_INLINE Pair<V> sqrt(Pair<V> a) {
  const V root = sqrt(a.high), square = root * root;
  const V rest = ((a.high - square) - product_error(root, root, square)) + a.low;
  return ordered_sum(root, rest * (0.5 / (root + 0x1p-500)));  // a root of zero has no rest
}
template <class V>
QOR_INLINE Pair<V> change_sign(Pair<V> x, V sign) {
  return {change_sign(x.high, sign), change_sign(x.low, sign)};
}
template <class M, class V>
QOR_INLINE Pair<V> select(M mask, Pair<V> a, Pair<V> b) {
  return {select(mask, a.high, b.high), select(mask, a.low, b.low)};
}

template <class V>
QOR_INLINE V leading(V a) {
  return a;
}
template <class V>
QOR_INLINE V leading(Pair<V> a) {
  return a.high;
}
// The sum rounded to a double; a zero keeps its sign.
template <class V>
QOR_INLINE V rounded(V a) {
  return a;
}
template <class V>
QOR_INLINE V rounded(Pair<V> a) {
  return select(a.high == 0.0, a.high, a.high + a.low);
}
// a + b as an R.
template <class R>
QOR_INLINE R number(VectorOf<R> a, VectorOf<R> b) {
  if constexpr (is_pair<R>)
    return exact_sum(a, b);
  else
    return a + b;
}
template <class R>
QOR_INLINE R number(VectorOf<R> a) {
  if constexpr (is_pair<R>)
    return {a, 0};
  else
    return a;
}

}  // namespace qor::vm
