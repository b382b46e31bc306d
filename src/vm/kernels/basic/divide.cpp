// Inv, Div and LinearFrac.
//
// In double, and in float at high accuracy, these divide. The other float levels multiply by the processor's estimate
// of the reciprocal: as it is (EP, 11 bits) or after a Newton step (LA, 22 bits).
#include "vm/frame/kernel.hpp"

namespace qor::vm {
namespace {

// Lanes of d whose reciprocal the estimate cannot give: from 2^126 (1 - 1.5 * 2^-12) on it may come out as zero.
template <int N>
auto beyond_estimate(Vec<float, N> d) {
  return outside(abs(d), std::numeric_limits<float>::min(), 0x1.ffd002p125f);
}

// y (2 - d y), one Newton step on from y = 1/d.
template <int N>
Vec<float, N> newton(Vec<float, N> d, Vec<float, N> y) {
  return (y + y) - (d * y) * y;
}

template <bool refined, int N>
Vec<float, N> reciprocal(Vec<float, N> d) {
  const auto estimate = reciprocal_estimate(d);
  if constexpr (refined)
    return newton(d, estimate);
  else
    return estimate;
}

constexpr float estimated_ulp = 6200, refined_ulp = 4;  // 1.5 * 2^-12 of the value, and what the step leaves of it

struct InvFloat : Kernel<float> {};
template <bool refined>
struct InvEstimated : InvFloat {
  static constexpr float ulp = refined ? refined_ulp : estimated_ulp;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = reciprocal<refined>(x);
    return beyond_estimate(x);
  }
  static int lane(float x, float& r) {
    r = 1 / x;
    return x == 0 ? ZEM_SINGULARITY : ZEM_OK;
  }
};
// In the caller's environment only true zeros are reported, never subnormal numbers that count as zero.
struct InvExactFloat : InvFloat {
  static constexpr Environment environment = callers_environment;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = 1.0f / x;
    return as<std::int32_t>(abs(x)) == 0;
  }
  static int lane(float, float&) { return ZEM_SINGULARITY; }
};
template <class T>
struct InvExact : Kernel<T> {
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = T(1) / x;
    return x == T(0);
  }
  static int lane(T, T&) { return ZEM_SINGULARITY; }
};

struct DivFloat : Kernel<float> {};
template <bool refined>
struct DivEstimated : DivFloat {
  static constexpr float ulp = refined ? refined_ulp + 1 : estimated_ulp;
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    r = a * reciprocal<refined>(b);
    return beyond_estimate(b);
  }
  static int lane(float a, float b, float& r) {
    r = a / b;
    return b == 0 ? ZEM_SINGULARITY : ZEM_OK;
  }
};
// As InvExactFloat; an infinite or undefined a is no error either.
struct DivExactFloat : DivFloat {
  static constexpr Environment environment = callers_environment;
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    r = a / b;
    return (as<std::int32_t>(abs(b)) == 0) & ~not_finite(a);
  }
  static int lane(float, float, float&) { return ZEM_SINGULARITY; }
};
template <class T>
struct DivExact : Kernel<T> {
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    r = a / b;
    return b == T(0);
  }
  static int lane(T, T, T&) { return ZEM_SINGULARITY; }
};

// The reciprocals that LinearFrac multiplies by. A zero d gives NaN in float and an infinity of its sign in double.
template <int N>
Vec<float, N> fraction_reciprocal(Vec<float, N> d) {
  return reciprocal<true>(d);
}
template <int N>
Vec<double, N> fraction_reciprocal(Vec<double, N> d) {
  // y = 1/d to 11 bits, then y (1 + e + e^2) with e = 1 - d y to 33.
  const auto y = wide_reciprocal_estimate(d);
  const auto e = 1.0 - d * y;
  return (e * e + e) * y + y;
}
// Lanes whose reciprocal must come from a division; a zero d keeps what the formula gives.
template <int N>
auto beyond_fraction_reciprocal(Vec<float, N> d) {
  return beyond_estimate(d);
}
template <int N>
auto beyond_fraction_reciprocal(Vec<double, N> d) {
  return outside(abs(d), std::numeric_limits<double>::min(), 0x1p1022);
}

template <class T>
struct LinearFraction : Kernel<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 6 : 1 << 20;
  static constexpr Environment environment{X87::callers, sizeof(T) == 4 ? Sse::by_mode : Sse::plain};
  T scalea, shifta, scaleb, shiftb;

  LinearFraction(T scalea, T shifta, T scaleb, T shiftb)
      : scalea(scalea), shifta(shifta), scaleb(scaleb), shiftb(shiftb) {}
};
template <class T>
struct FractionOfBoth : LinearFraction<T> {
  using LinearFraction<T>::LinearFraction;
  QOR_INLINE auto vector(auto a, auto b, auto& r) const {
    const auto d = b * this->scaleb + this->shiftb;
    r = (a * this->scalea + this->shifta) * fraction_reciprocal(d);
    return beyond_fraction_reciprocal(d);
  }
  void lane(T a, T b, T& r) const {
    const T d = b * this->scaleb + this->shiftb;
    if (d != 0) r = (a * this->scalea + this->shifta) / d;
  }
};
// For scaleb = 0: b is not read.
template <class T>
struct FractionOfA : LinearFraction<T> {
  T factor;
  FractionOfA(T scalea, T shifta, T scaleb, T shiftb)
      : LinearFraction<T>(scalea, shifta, scaleb, shiftb), factor(1 / shiftb) {}
  QOR_INLINE void vector(auto a, auto& r) const { r = (a * this->scalea + this->shifta) * factor; }
};
// For scalea = 0: a is not read.
template <class T>
struct FractionOfB : LinearFraction<T> {
  using LinearFraction<T>::LinearFraction;
  QOR_INLINE auto vector(auto b, auto& r) const {
    const auto d = b * this->scaleb + this->shiftb;
    r = fraction_reciprocal(d) * this->shifta;
    return beyond_fraction_reciprocal(d);
  }
  void lane(T b, T& r) const {
    const T d = b * this->scaleb + this->shiftb;
    if (d != 0) r = this->shifta / d;
  }
};

template <class T>
void linear_fraction(int n, const T* a, const T* b, T scalea, T shifta, T scaleb, T shiftb, T* r) {
  using namespace detail;
  const std::array results{dense(r)};
  if (scaleb == 0) {
    call<FractionOfA<T>>(n, std::array{dense(a)}, results, scalea, shifta, scaleb, shiftb);
  } else if (scalea == 0) {
    call<FractionOfB<T>>(n, std::array{dense(b)}, results, scalea, shifta, scaleb, shiftb);
  } else {
    call<FractionOfBoth<T>>(n, std::array{dense(a), dense(b)}, results, scalea, shifta, scaleb, shiftb);
  }
}

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sInv, la, InvEstimated<true>)
QOR_UNARY(sInv, ep, InvEstimated<false>)
QOR_UNARY_UNIT(sInv, ha, InvExactFloat)
QOR_UNARY_STRIDED(sInv, ha, InvExact<float>)
QOR_UNARY(dInv, la_ha_ep, InvExact<double>)

QOR_BINARY(sDiv, la, DivEstimated<true>)
QOR_BINARY(sDiv, ep, DivEstimated<false>)
QOR_BINARY_UNIT(sDiv, ha, DivExactFloat)
QOR_BINARY_STRIDED(sDiv, ha, DivExact<float>)
QOR_BINARY(dDiv, la_ha_ep, DivExact<double>)

#define LINEAR_FRACTION(function, T)                                                                                 \
  QOR_ACCURACY(function, la_ha_ep, LinearFraction<T>)                                                                \
  extern "C" void zem_##function##_la_ha_ep(int n, const T* a, const T* b, T scalea, T shifta, T scaleb, T shiftb,   \
                                            T* r) {                                                                  \
    linear_fraction(n, a, b, scalea, shifta, scaleb, shiftb, r);                                                     \
  }                                                                                                                  \
  extern "C" void zem_##function##I_la_ha_ep(int n, const T* a, int inca, const T* b, int incb, T scalea, T shifta,  \
                                             T scaleb, T shiftb, T* r, int incr) {                                   \
    using namespace qor::vm::detail;                                                                                 \
    QOR_ENTER_UNIT(function, la_ha_ep, LinearFraction<T>, inca == 1 && incb == 1 && incr == 1,                       \
                   (n, a, b, scalea, shifta, scaleb, shiftb, r))                                                     \
    call<FractionOfBoth<T>>(n, std::array{strided(a, inca), strided(b, incb)}, std::array{strided(r, incr)}, scalea, \
                            shifta, scaleb, shiftb);                                                                 \
  }
LINEAR_FRACTION(sLinearFrac, float)
LINEAR_FRACTION(dLinearFrac, double)
