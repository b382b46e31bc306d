// The inverse error function.
#include <cmath>
#include <type_traits>

#include "vm/kernels/errors/inverse.hpp"

namespace qor::vm {
namespace {

// Computes the inverse error function as x times a polynomial in t, the place of 1 - |x| within
// one of the table's parts; the factor x gives the result its sign. `vector` fills r for a whole
// vector and returns the mask of elements that `lane` has to settle, one at a time and with a
// status.
template <class T>
struct ErfInv : Kernel<T> {
  // The long double product in `lane` needs the full 64-bit significand, or it would be rounded to
  // 53 bits first and again on becoming subnormal.
  static constexpr Environment environment = {.x87 = X87::extended_precision};

  // Tiny numbers and those from 1 on.
  static int lane(T x, T& r) {
    const T size = std::fabs(x), zero = 0;
    // Right for tiny x only, where the series' first term is enough: the next is about 2^-50 of it
    // at 2^-24. For x = 0.5 this would give 0.443 instead of 0.477.
    if (size < 1) {
      // A wider product is rounded only once, to subnormal results too.
      using Wide = std::conditional_t<sizeof(T) == 4, double, long double>;
      r = size == 0 ? std::copysign(zero, x) : T(Wide(x) * Wide(0.88622692545275801365L));  // sqrt(pi)/2
      return ZEM_OK;
    }
    if (size == 1) {
      // Infinity with the sign of x.
      r = x / zero;
      return ZEM_SINGULARITY;
    }
    if (size > 1) {
      r = sizeof(T) == 4 ? zero / zero : std::numeric_limits<T>::quiet_NaN();
      return ZEM_DOMAIN;
    }
    // Only a NaN fails all three comparisons; the sum makes it quiet.
    r = x + x;
    return ZEM_OK;
  }
};

struct ErfInvFloat : ErfInv<float> {
  static constexpr int parts = 8;
  static constexpr auto& exact_table = tables::erf_invf_exact_8;
  static auto unusual(auto x) { return outside(abs(x), 0x1p-24f, 1); }
};
struct ErfInvDouble : ErfInv<double> {
  static constexpr int parts = 4;
  static constexpr auto& exact_table = tables::erf_inv_exact_4;
  static auto unusual(auto x) { return outside(abs(x), 0x1.00001p-53, 1); }
};

struct ErfInvFloatFast : ErfInvFloat {
  static constexpr float ulp = 1070;
  static constexpr double worst = 0x1.ffffc2p-2;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [row, t] = part_of<16>(1 - abs(x));
    const auto [constant, linear] = gather_pairs(tables::erf_invf_16, row);
    r = (linear * t + constant) * x;
    return unusual(x);
  }
};

struct ErfInvFloatLow : ErfInvFloat {
  static constexpr float ulp = 3.2;
  static constexpr double worst = 0x1.fffd0ap-2;
  static constexpr int registers = 2;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [row, t] = part_of<8>(1 - abs(x));
    const auto [c0, c1, c2, c3] = gather_rows(tables::erf_invf_8, row);
    r = polynomial(t, c0, c1, c2, c3) * x;
    return unusual(x);
  }
};

struct ErfInvDoubleFast : ErfInv<double> {
  static constexpr float ulp = 6.3e7;
  static constexpr double worst = 0x1.ffffffffff471p-2;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto size = abs(x);
    const auto [row, t] = part_of<16>(1 - size);
    const auto [c0, c1, c2, c3] = gather_rows(tables::erf_inv_16, row);
    r = polynomial(t, c0, c1, c2, c3) * x;
    // Tiny numbers stay here, as the polynomial is accurate enough for this level. A NaN compares
    // false and reaches r through the factor x.
    return size >= 1;
  }
};

template <class Base>
struct ErfInvHigh : Base {
  static constexpr float ulp = 0.51;
  static constexpr double worst = sizeof(typename Base::In) == 4 ? 0x1.fc7742p-2 : 0x1.fd9099c02b024p-3;
  static constexpr int registers = sizeof(typename Base::In) == 4 ? 4 : 2;
  template <class T, int N>
  QOR_INLINE static auto vector(Vec<T, N> x, Vec<T, N>& r) {
    // 1 - |x| = y + rest without an error, and y scale is in [1, 2).
    constexpr auto one = std::bit_cast<IntegerOf<T>>(T(1));
    // For a float |x| = 2^-10 + 2^-33, y is 1 - 2^-10 and rest is -2^-33. From |x| = 1/2 on, rest
    // is 0.
    const auto size = abs(x), y = 1 - size, rest = (1 - y) - size;
    // The mask keeps y's exponent, and the subtraction negates it: y = 0.375 gives scale 4 and y
    // scale = 1.5. As t is measured in y scale, rest needs the same factor.
    const auto scale = as<T>(2 * one - (as<IntegerOf<T>>(y) & one));
    const auto part = part_of<Base::parts>(y);
    const auto x_high = head(x);
    r = exact_inverse(Base::exact_table, part, part.t + scale * rest, {x, x_high, x - x_high});
    return Base::unusual(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sErfInv, la, ErfInvFloatLow)
QOR_UNARY(sErfInv, ha, ErfInvHigh<ErfInvFloat>)
QOR_UNARY(sErfInv, ep, ErfInvFloatFast)
QOR_UNARY(dErfInv, la_ha, ErfInvHigh<ErfInvDouble>)
QOR_UNARY(dErfInv, ep, ErfInvDoubleFast)
