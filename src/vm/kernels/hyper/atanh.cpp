// The inverse hyperbolic tangent: atanh x = ln(1 + q)/2 with q = 2 |x| / (1 - |x|), and the sign of x.
#include "vm/kernels/hyper/inverse.hpp"

namespace qor::vm {
namespace {

// q as a leading product and the rest, without a division.
template <class T, int N>
QOR_INLINE Pair<Vec<T, N>> quotient(Vec<T, N> size) {
  const auto d = T(1) - size, d_head = without_last<12>(d), d_low = (d - d_head) + ((T(1) - d) - size);
  constexpr int cut_estimate = sizeof(T) == 4 ? 12 : 41;
  const auto inverse = without_last<cut_estimate>(reciprocal_estimate(d_head));
  const auto e = (T(1) - d_head * inverse) - d_low * inverse, e2 = e * e;
  // 1/(1 - e) - 1 to as many terms as count
  const auto series = sizeof(T) == 4 ? e2 + e : ((e2 * e + e) * (e2 + e)) + e;
  const auto twice = size + size, head = without_last<12>(twice);
  const auto leading = head * inverse, low = (twice - head) * inverse;
  return {leading, (low * series + low) + leading * series};
}

template <class T>
struct Atanh : Kernel<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.6f : 0.75f;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.e65688p-11 : 0x1.f6cc43a225d4dp-13;

  QOR_INLINE static auto vector(auto x, auto& r) {
    if (all_zero(x)) {
      r = sign_of(x);
      return x != T(0);
    }
    const auto [leading, rest] = quotient(abs(x));
    const auto q = ordered_sum(leading, rest);
    const auto sum = short_one_plus(q.high);
    return finish(x, ln_of_sum(sum, exponent_field(sum.high), q.low), r);
  }
  static int lane(T x, T& r) {
    r = x + x;
    if (x != x) return ZEM_OK;
    const bool one = std::abs(x) == 1;
    // The processor's own NaN has a sign.
    r = one ? x / T(0) : sizeof(T) == 4 ? (x - x) / (x - x) : std::numeric_limits<T>::quiet_NaN();
    return one ? ZEM_SINGULARITY : ZEM_DOMAIN;
  }

 protected:
  QOR_INLINE static auto finish(auto x, auto logarithm, auto& r) {
    const auto size = abs(x), sign = sign_of(x);
    constexpr T tiny = sizeof(T) == 4 ? T(0x1p-103) : T(0x1p-970);
    r = select(size < tiny, (x * x + x) | sign, (sign | decltype(x)(T(0.5))) * logarithm);
    return ~(size < T(1));
  }
};

// The faster levels: ln(sum) = k ln2 - ln R' + ln(1 + u) without low parts, where R' is R/512 or R/1024. `combine` gets
// u, -ln R' and k ln2.
template <class V, class Combine>
QOR_INLINE V short_ln_of_sum(Pair<V> sum, Combine combine) {
  const auto [u_high, row, r] = multiply<512, 0>(sum.high, 0x1p-10, 1.0);
  const V u = scaled_reciprocal(r, sum.high) * sum.low + u_high;
  return combine(u, gather(tables::ln_folded, row), folded_exponent(sum.high, r) * 0.6931471805599453);
}

struct AtanhDoubleLow : Atanh<double> {
  static constexpr float ulp = 3.7;
  static constexpr double worst = -0x1.fffdc2958b1d7p-13;
  QOR_INLINE static auto vector(auto x, auto& r) {
    if (all_zero(x)) {
      r = sign_of(x);
      return x != 0.0;
    }
    const auto [leading, rest] = quotient(abs(x));
    const auto logarithm = short_ln_of_sum(short_one_plus(leading + rest), [](auto u, auto minus_ln_r, auto k_ln2) {
      return ((LogOfSum<double>::series(u) + u) + minus_ln_r) + k_ln2;
    });
    return finish(x, logarithm, r);
  }
};

struct AtanhDoubleFast : Atanh<double> {
  static constexpr float ulp = 3e5;
  static constexpr double worst = 0x1.ffde14a4357ffp-13;
  QOR_INLINE static auto vector(auto x, auto& r) {
    if (all_zero(x)) {
      r = sign_of(x);
      return x != 0.0;
    }
    const auto [leading, rest] = quotient(abs(x));
    const auto logarithm = short_ln_of_sum(exact_one_plus(leading + rest), [](auto u, auto minus_ln_r, auto k_ln2) {
      return short_ln_bend(u) + ((minus_ln_r + u) + k_ln2);
    });
    return finish(x, logarithm, r);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dAtanh, la, AtanhDoubleLow)
QOR_UNARY(dAtanh, ha, Atanh<double>)
QOR_UNARY(dAtanh, ep, AtanhDoubleFast)
QOR_UNARY(sAtanh, la_ha_ep, Atanh<float>)
