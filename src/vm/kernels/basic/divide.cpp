// Inv, Div and LinearFrac divide; only enhanced performance in float multiplies by the processor's estimate of the
// reciprocal, which has 11 bits.
#include "vm/frame/kernel.hpp"

namespace qor::vm {
namespace {

// Lanes of d whose reciprocal the estimate cannot give: from 2^126 (1 - 1.5 * 2^-12) on it may come out as zero.
template <int N>
auto beyond_estimate(Vec<float, N> d) {
  // Below the range the estimate takes a subnormal number for zero and gives infinity, although 1
  // / 2^-127 = 2^127 still fits a float. Infinities and NaNs lie outside as well.
  return outside(abs(d), std::numeric_limits<float>::min(), 0x1.ffd002p125f);
}
// An ulp is never less than 2^-24 of a normal value, so this error comes to at most 1.5 * 2^-12 *
// 2^24 = 6144 ulp. The margin up to 6200 also covers the rounding of the product in DivEstimated.
constexpr float estimated_ulp = 6200;  // 1.5 * 2^-12 of the value

struct InvEstimated : Kernel<float> {
  static constexpr float ulp = estimated_ulp;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = reciprocal_estimate(x);
    return beyond_estimate(x);
  }
  static int lane(float x, float& r) {
    r = 1 / x;
    // Flagged lanes are not all errors: huge, infinite, NaN and subnormal x come here just for the
    // true division. Where subnormal numbers count as zero, this comparison takes them for zero
    // too.
    return x == 0 ? ZEM_SINGULARITY : ZEM_OK;
  }
};
// In the caller's environment only true zeros are reported, never subnormal numbers that count as zero.
struct InvExactFloat : Kernel<float> {
  static constexpr Environment environment = callers_environment;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = 1.0f / x;
    // The bits are compared as integers, which no floating-point mode changes: 2^-149 has the
    // pattern 1 and is not flagged. abs drops the sign, so -0 is flagged like +0.
    return as<std::int32_t>(abs(x)) == 0;
  }
  // The division has already put an infinity with the sign of x into r, so only the status is left
  // to give.
  static int lane(float, float&) { return ZEM_SINGULARITY; }
};
template <class T>
struct InvExact : Kernel<T> {
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = T(1) / x;
    // A floating-point comparison, unlike that of InvExactFloat: it follows the mode for subnormal
    // numbers. A NaN is not equal to zero and passes without an error.
    return x == T(0);
  }
  static int lane(T, T&) { return ZEM_SINGULARITY; }
};

struct DivEstimated : Kernel<float> {
  static constexpr float ulp = estimated_ulp;
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    r = a * reciprocal_estimate(b);
    // Only b decides, since the estimate does not depend on a.
    return beyond_estimate(b);
  }
  static int lane(float a, float b, float& r) {
    r = a / b;
    // Whatever a is, a zero b is reported, so 0 / 0 and infinity / 0 give the same status as 1 /
    // 0.
    return b == 0 ? ZEM_SINGULARITY : ZEM_OK;
  }
};
// As InvExactFloat; an infinite or undefined a is no error either.
struct DivExactFloat : Kernel<float> {
  static constexpr Environment environment = callers_environment;
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    r = a / b;
    // Both comparisons give masks of whole lanes, so they combine bit by bit: 1 / 0 and 0 / 0 are
    // flagged, infinity / 0 and NaN / 0 are not.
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

// A quotient of LinearFrac. A zero d gives NaN in float, and in double what division gives.
template <class T, int N>
QOR_INLINE Vec<T, N> fraction(Vec<T, N> numerator, Vec<T, N> d) {
  const auto r = numerator / d;
  if constexpr (sizeof(T) == 8) return r;
  // Without this, 1 / 0 would stay an infinity. The division runs in all lanes first, and the
  // select then replaces those with a zero d.
  return select(d == T(0), Vec<T, N>(-std::numeric_limits<T>::quiet_NaN()), r);
}

template <class T>
struct LinearFraction : Kernel<T> {
  static constexpr float ulp = 3;  // where numerator and denominator lose no digits
  static constexpr Environment environment{X87::callers, sizeof(T) == 4 ? Sse::by_mode : Sse::plain};
  T scalea, shifta, scaleb, shiftb;

  // The parameters hide the members of the same names: in scalea(scalea) the outer name is the
  // member, the inner one the parameter.
  LinearFraction(T scalea, T shifta, T scaleb, T shiftb)
      : scalea(scalea), shifta(shifta), scaleb(scaleb), shiftb(shiftb) {}
};
template <class T>
struct FractionOfBoth : LinearFraction<T> {
  using LinearFraction<T>::LinearFraction;
  QOR_INLINE void vector(auto a, auto b, auto& r) const {
    r = fraction(a * this->scalea + this->shifta, b * this->scaleb + this->shiftb);
  }
};
// For scaleb = 0: b is not read.
template <class T>
struct FractionOfA : LinearFraction<T> {
  // Worked out once for each call, so that no element needs a division. Product and reciprocal are
  // rounded separately, so the last digit can differ from that of a true quotient. A zero shiftb
  // makes this an infinity, and the NaN of fraction does not come in.
  T factor;
  FractionOfA(T scalea, T shifta, T scaleb, T shiftb)
      : LinearFraction<T>(scalea, shifta, scaleb, shiftb), factor(1 / shiftb) {}
  QOR_INLINE void vector(auto a, auto& r) const { r = (a * this->scalea + this->shifta) * factor; }
};
// For scalea = 0: a is not read.
template <class T>
struct FractionOfB : LinearFraction<T> {
  using LinearFraction<T>::LinearFraction;
  QOR_INLINE void vector(auto b, auto& r) const {
    // The constant is spread over a whole register because fraction takes both arguments as
    // vectors of one type.
    r = fraction(decltype(b)(this->shifta), b * this->scaleb + this->shiftb);
  }
};

// Chooses the kernel by the factors that are zero. An array whose factor is zero is left out, so
// an infinity or NaN in it cannot turn the result into NaN, as 0 * infinity would.
template <class T>
void linear_fraction(int n, const T* a, const T* b, T scalea, T shifta, T scaleb, T shiftb, T* r) {
  using namespace detail;
  const std::array results{dense(r)};
  // This test comes first, so with both factors zero FractionOfA runs and a is still read. A
  // factor of -0 also counts as zero.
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
// Each level named here becomes part of a kernel's symbol and must agree with the names that the
// dispatch tables use, or linking fails. A kernel marked la_ha_ep fills all three slots.
QOR_UNARY(sInv, la, InvExact<float>)
QOR_UNARY(sInv, ep, InvEstimated)
QOR_UNARY_UNIT(sInv, ha, InvExactFloat)
QOR_UNARY_STRIDED(sInv, ha, InvExact<float>)
QOR_UNARY(dInv, la_ha_ep, InvExact<double>)

QOR_BINARY(sDiv, la, DivExact<float>)
QOR_BINARY(sDiv, ep, DivEstimated)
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
