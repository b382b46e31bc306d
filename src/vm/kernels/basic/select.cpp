// CopySign, NextAfter, Fdim, Fmax, Fmin, MaxMag and MinMag: functions that pick, compare or step.
#include <bit>
#include <cmath>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/basic/no_number.hpp"

namespace qor::vm {
namespace {

template <class T>
struct CopySign : Kernel<T> {
  QOR_INLINE static void vector(auto a, auto b, auto& r) { r = copysign(a, b); }
};

// The number next to a on the way to b: its bit pattern one up or down.
template <class T>
struct NextAfter : Kernel<T, 2> {
  using Bits = IntegerOf<T>;
  static constexpr Bits sign = std::numeric_limits<Bits>::min();

  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    const auto from = as<Bits>(a), to = as<Bits>(b);
    const auto outwards = ((from ^ to) >= 0) & (as<Bits>(abs(b)) > as<Bits>(abs(a)));  // -1 where |r| > |a|
    const auto step = -(outwards + outwards) - 1;
    r = as<T>(from + (step & ~(from == to)));
    return not_normal(a) | not_normal(b) | not_normal(r);
  }

  static int lane(T a, T b, T& r) {
    if (std::isnan(a) || std::isnan(b)) {
      r = std::isnan(a) ? a + a : b + b;
      return ZEM_OK;
    }
    if (a == b) {
      r = b;
      return ZEM_OK;
    }
    const Bits from = std::bit_cast<Bits>(a), to = std::bit_cast<Bits>(b);
    // A subnormal float that counts as zero is one here; a double is stepped on from where it is.
    const bool from_zero = sizeof(T) == 4 ? a == 0 : (from & ~sign) == 0;
    if (from_zero) {
      r = std::bit_cast<T>(Bits((to & sign) | 1));
      return ZEM_UNDERFLOW;
    }
    const bool outwards = (from ^ to) >= 0 && (to & ~sign) > (from & ~sign);
    const Bits stepped = from + (outwards ? 1 : -1), size = stepped & ~sign;
    r = std::bit_cast<T>(stepped);
    if (size >= std::bit_cast<Bits>(std::numeric_limits<T>::infinity())) return ZEM_OVERFLOW;
    return size < std::bit_cast<Bits>(std::numeric_limits<T>::min()) ? ZEM_UNDERFLOW : ZEM_OK;
  }
};

// a - b where it is positive, else +0; a NaN stays one, b's before a's.
template <class T>
struct Fdim : Kernel<T> {
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    r = as<T>(b < a) & (a - b);
    return unordered(a, b);
  }
  static void lane(T a, T b, T& r) {
    if (std::isnan(b))
      r = b + b;
    else if (std::isnan(a))
      r = a + a;
  }
};

// The larger or smaller of two. A NaN gives way to a number; of two NaNs b's remains.
template <class T>
struct Extreme : Kernel<T> {
  static void lane(T a, T b, T& r) {
    // The product makes a signalling NaN quiet and, where subnormal numbers count as zero, a subnormal one zero.
    if (std::isnan(a))
      r = b * T(1);
    else if (std::isnan(b))
      r = a * T(1);
  }
};
template <class T>
struct Fmax : Extreme<T> {
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    r = max(a, b);
    return no_number(r);
  }
};
template <class T>
struct Fmin : Extreme<T> {
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    r = min(a, b);
    return no_number(r);
  }
};
// By magnitude; the greater (MaxMag) or lesser (MinMag) value of two as large, a when they compare equal.
// Where subnormal numbers count as zero, max and min give zero for them. MinMag keeps them beside other numbers, so it
// picks by magnitude where MaxMag compares the extremes.
template <class T>
struct MaxMag : Extreme<T> {
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    const auto greater = max(b, a), lesser = min(b, a);
    r = select(greater < -lesser, lesser, greater);
    return no_number(r);
  }
};
template <class T>
struct MinMag : Extreme<T> {
  static constexpr int registers = 2;
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    r = select(abs(a) == abs(b), min(b, a), select(abs(a) < abs(b), a, b));
    return unordered(a, b);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
#define BOTH_PRECISIONS(F)             \
  QOR_BINARY(s##F, la_ha_ep, F<float>) \
  QOR_BINARY(d##F, la_ha_ep, F<double>)
BOTH_PRECISIONS(CopySign)
BOTH_PRECISIONS(NextAfter)
BOTH_PRECISIONS(Fdim)
BOTH_PRECISIONS(Fmax)
BOTH_PRECISIONS(Fmin)
BOTH_PRECISIONS(MaxMag)
BOTH_PRECISIONS(MinMag)
