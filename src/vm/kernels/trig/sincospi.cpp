// SinCospi: sine and cosine of half turns, at every level the same. In double precision the large terms of the
// polynomial are sums of a high and a low part.
#include "vm/kernels/shared/double_double.hpp"
#include "vm/kernels/trig/sinpi.hpp"

namespace qor::vm {
namespace {

struct Float : Kernel<float, SineInDouble::registers> {
  static constexpr float ulp = 0.62f;
  static constexpr double worst = 0x1.682ce4p-14;
  QOR_INLINE static void vector(auto x, auto& sine, auto& cosine) {
    const NearestWhole whole(x);
    sine = whole.sine(SineInDouble::of_rest(whole.rest), x);
    cosine = whole.cosine(SineInDouble::of_complement(whole.rest));
  }
};

// a b and its rounding error.
template <class V>
QOR_INLINE Pair<V> exact_product(V a, V b) {
  const V product = a * b, a_high = head(a), a_low = a - a_high, b_high = head(b), b_low = b - b_high;
  return {product, a_low * b_low + (a_low * b_high + ((a_high * b_high - product) + a_high * b_low))};
}

// What is tiny stays a normal number until the last step: the coefficients are this many times as large.
constexpr double scale = 0x1p256;

// sin(pi v) / v at v^2 = z.high + z.low.
template <class V>
QOR_INLINE Pair<V> ratio(const Pair<V>& z) {
  constexpr double first = 3.141592653589793 * scale, first_low = 6.090806804084491e-17 * scale;
  constexpr double third = -5.167712780049969 * scale, third_low = -1.204951051286081e-16 * scale;
  constexpr double third_head = -0x1.4abbcep2 * scale, third_rest = -0x1.896f948p-24 * scale;

  // (first + first_low + z third + z higher)/scale ~ sin(pi v)/v with z = v^2, |v| <= 1/2, relative error 2^-55
  const V higher = polynomial(z.high, third_low, 2.5501640398773007 * scale, -0.5992645293189474 * scale,
                              0.0821458865731442 * scale, -0.007370430506269416 * scale, 0.00046629981785601993 * scale,
                              -2.1903501175879917e-05 * scale, 7.697867779764488e-07 * scale);
  const V z_head = head(z.high), z_rest = z.high - z_head, cubic = z.high * third;
  const V cubic_error =
      ((z_head * third_head - cubic) + z_rest * third_head) + z_head * third_rest + z_rest * third_rest;
  const V sum = cubic + first, error = (cubic - (sum - first)) + cubic_error;
  return {sum, higher * z.high + ((first_low + z.low * third) + (z.low * higher + error))};
}

struct Double : Kernel<double> {
  static constexpr float ulp = 0.96f;
  static constexpr double worst = 0x1.f2ad761afc7eap-2;
  static constexpr int registers = 3;

  template <class V>
  QOR_INLINE static void vector(V x, V& r_sine, V& r_cosine) {
    const NearestWhole whole(x);

    const V rest = whole.rest, scaled = rest * scale;
    const auto sine = ratio(exact_product(rest, rest));
    const auto product = exact_product(scaled, sine.high);
    const V value = ((scaled * sine.low + product.low) + product.high) * 0x1p-512;

    // 1/2 - |rest| = complement - excess
    const V size = abs(rest), complement = 0.5 - size, excess = (complement - 0.5) + size;
    auto square = exact_product(complement, complement);
    square.low -= (complement + complement) * excess;
    const auto cosine = ratio(square);
    const auto [high, low] = ordered_sum(cosine.high, cosine.low);
    const auto other = exact_product(complement, high);
    const V other_value = ((low * complement + (other.low - excess * high)) + other.high) * (1 / scale);

    // The parts of a NaN have lost some of its bits.
    r_sine = whole.sine(select(rest == rest, value, rest), x);
    r_cosine = whole.cosine(select(rest == rest, other_value, complement));
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_TWO_RESULTS(sSinCospi, la_ha_ep, Float)
QOR_TWO_RESULTS(dSinCospi, la_ha_ep, Double)
