// Remainder and Fmod: x - n y, without an error, for the whole number n nearest to x / y, or next to it towards zero.
#include <algorithm>
#include <cmath>
#include <compare>
#include <limits>

#include "vm/frame/kernel.hpp"

namespace qor::vm {
namespace {

// The size of a number: digits, an integer of T's precision, times 2^power times the smallest subnormal number.
template <class T>
struct Size {
  using Bits = std::make_unsigned_t<IntegerOf<T>>;
  static constexpr int fraction_bits = std::numeric_limits<T>::digits - 1;
  static constexpr std::uint64_t hidden_bit = std::uint64_t(1) << fraction_bits;

  int power;
  std::uint64_t digits;

  static Size of(T x) {
    const std::uint64_t bits = std::bit_cast<Bits>(x) & std::numeric_limits<IntegerOf<T>>::max();
    if (bits < hidden_bit) return {0, bits};
    return {int(bits >> fraction_bits) - 1, (bits & (hidden_bit - 1)) | hidden_bit};
  }
  T value() const {
    if (digits == 0) return 0;
    const int shift = std::min(power, std::countl_zero(digits) - std::countl_zero(hidden_bit));
    return std::bit_cast<T>(Bits((digits << shift) + (std::uint64_t(power - shift) << fraction_bits)));
  }
  auto operator<=>(const Size&) const = default;
};

// a 2^shift modulo b.
std::uint64_t modulo(std::uint64_t a, int shift, std::uint64_t b) {
  a %= b;
  for (; shift > 64; shift -= 64) a = std::uint64_t(((unsigned __int128)a << 64) % b);
  return std::uint64_t(((unsigned __int128)a << shift) % b);
}

template <class T, bool nearest>
struct Remainder : Kernel<T, 2> {
  static constexpr float ulp = 0;

  QOR_INLINE static auto vector(auto x, auto y, auto& r) {
    const auto divisor = abs(y);
    auto flagged = beyond(divisor);
    r = reduce<nearest>(abs(x), divisor, flagged) ^ sign_of(x);
    return flagged;
  }

  // Takes off multiples of larger divisors first.
  static auto wide(auto wanted, auto x, auto y, auto& r) {
    const auto divisor = abs(y);
    auto flagged = beyond(divisor) | beyond(divisor * (limit * limit));
    auto rest = reduce<false>(abs(x), divisor * (limit * limit), flagged);
    rest = reduce<false>(rest, divisor * limit, flagged);
    r = select(wanted, reduce<nearest>(rest, divisor, flagged) ^ sign_of(x), r);
    return wanted & flagged;
  }

  // Subnormal numbers count here whatever the mode.
  static int lane(T x, T y, T& r) {
    constexpr T infinity = std::numeric_limits<T>::infinity(), no_number = std::numeric_limits<T>::quiet_NaN();
    const Size<T> a = Size<T>::of(x), b = Size<T>::of(y);
    if (std::isnan(x) || std::isnan(y)) {
      r = std::isnan(x) ? x + x : y + y;
    } else if (b.digits == 0 || std::fabs(x) == infinity) {
      r = nearest && sizeof(T) == 8 ? -no_number : no_number;
      if (!nearest) return ZEM_SINGULARITY;
      if (b.digits == 0) return ZEM_DOMAIN;
    } else if (std::fabs(y) == infinity || (nearest ? a.power + 1 < b.power : a < b)) {
      r = x;
    } else if (nearest) {
      r = std::signbit(x) ? -to_nearest(a, b) : to_nearest(a, b);
    } else {
      T size = Size<T>{b.power, modulo(a.digits, a.power - b.power, b.digits)}.value();
      if (sizeof(T) == 4) size += 0;  // a subnormal float follows the mode after all
      r = std::copysign(size, x);
    }
    return ZEM_OK;
  }

 private:
  static T to_nearest(Size<T> a, Size<T> b) {
    if (a.power < b.power) b = {b.power - 1, 2 * b.digits};
    // What remains of two divisors tells whether the quotient is odd.
    std::uint64_t rest = modulo(a.digits, a.power - b.power, 2 * b.digits);
    const bool odd = rest >= b.digits;
    if (odd) rest -= b.digits;
    const bool up = 2 * rest > b.digits || (2 * rest == b.digits && odd);
    return up ? -Size<T>{b.power, b.digits - rest}.value() : Size<T>{b.power, rest}.value();
  }

  // The largest quotient, and the part of the divisor whose product with it is exact.
  static constexpr T limit = sizeof(T) == 4 ? T(0x1p12) : T(0x1p26);
  static constexpr auto leading = IntegerOf<T>(-1) << (sizeof(T) == 4 ? 12 : 27);

  // Divisors whose parts could be flushed to zero, or whose multiples could overflow.
  QOR_INLINE static auto beyond(auto y) {
    if constexpr (sizeof(T) == 4)
      return outside(y, 0x1p-102f, 0x1p116f);
    else
      return outside(y, 0x1p-969, 0x1p998);
  }

  // Of x >= 0 by y > 0. Flags the lanes whose quotient is too large, or none.
  template <bool to_nearest>
  QOR_INLINE static auto reduce(auto x, auto y, auto& flagged) {
    const auto quotient = x / y;
    flagged |= above(quotient, limit);
    constexpr int rounding = to_nearest ? _MM_FROUND_NINT : _MM_FROUND_TRUNC;
    const auto n = round_to_integral<rounding>(quotient);
    const auto y_high = as<T>(as<IntegerOf<T>>(y) & leading);
    const auto r = (x - y_high * n) - n * (y - y_high);
    // The rounding of the quotient may have led to the next n.
    if constexpr (to_nearest)
      return select(abs(r) > T(0.5) * y, r - copysign(y, r), r);
    else
      return select(r < T(0), r + y, r);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
using RemainderDouble = Remainder<double, true>;
using RemainderFloat = Remainder<float, true>;
using FmodDouble = Remainder<double, false>;
using FmodFloat = Remainder<float, false>;
QOR_BINARY(dRemainder, la_ha_ep, RemainderDouble)
QOR_BINARY(sRemainder, la_ha_ep, RemainderFloat)
QOR_BINARY(dFmod, la_ha_ep, FmodDouble)
QOR_BINARY(sFmod, la_ha_ep, FmodFloat)
