// e^x - 1, accurate near 0 too. Contiguous arrays are computed in double; other increments take a formula in the
// precision of the arrays, which is less exact.
#include "vm/kernels/explog/exp.hpp"

namespace qor::vm {
namespace {

// beyond_linear(x, x^2) ~ exp(x) - 1 - x, |x| <= 1/256, error 2^-69
QOR_INLINE auto beyond_linear(auto x, auto z) {
  return ((z * 0.0013888892980155269 + 0.041666666666664499) * z +
          (z * 0.0083333358788653042 + 0.16666666666665733) * x) *
             z +
         z * 0.5;
}

// e^x = (head + tail) power = high + low
template <class V>
struct Power {
  V head, tail, power, high, low;
  Vec<std::int64_t, V::registers> small;
  V bend;  // e^x - 1 - x where x is small

  QOR_INLINE explicit Power(V x) {
    // x = (128 m + j) ln2/128 + r with j from -64 to 63, and e^r = h + w where h is 1 + r to 20 digits
    const V shifted = x * 184.66496523378731 + integer_shifter<double>, n = shifted - integer_shifter<double>;
    const V first = x - n * 0x1.62e42p-8, second = n * 0x1.fdf473de6af28p-29;
    const V r_high = first - second, r_low = (first - r_high) - second;
    small = abs(x) < 0x1p-8;
    const V r = select(small, x, r_high + r_low);
    bend = beyond_linear(r, r * r);
    const V h = (r_high + (0x1p32 + 1)) - 0x1p32, w = bend + ((r_high - (h - 1.0)) + r_low);
    const auto row = as<std::uint64_t>(shifted) + 64;
    const auto [table_high, table_low] = gather_pairs(tables::expm1_centred_128, row & 127);
    head = h * table_high;
    tail = w * table_high + (h + w) * table_low;
    power = as<double>((row >> 7 << 52) + 0x3FF0000000000000);
    high = head * power, low = tail * power;
  }
  QOR_INLINE V less_one() const {
    const V difference = high - 1.0;
    return difference + (low - ((difference + 1.0) - high));
  }
};

template <class T>
struct Expm1 : Kernel<T> {
  static constexpr float ulp = 0.52;
  static constexpr double worst = 0x1.46603d24899c6p+5;
  static constexpr Environment environment = callers_environment;

  QOR_INLINE static auto vector(auto x, auto& r) {
    // Arrays may hold many zeros, or nothing else.
    const auto nonzero = as<IntegerOf<T>>(x) != 0;
    if (!any(nonzero)) [[unlikely]] {
      r = x;
      return nonzero ^ nonzero;  // nothing is flagged, as the compiler sees
    }
    r = in_double(x, [](auto y) QOR_INLINE_LAMBDA { return usual(y); });
    return outside(abs(x), 0x1p-57, 0x1.2388ep5) & nonzero;
  }
  // Flagged numbers but for those that only `lane` knows.
  static constexpr int wide_registers = 4;
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    r = select(flagged, in_double(x, [](auto y) QOR_INLINE_LAMBDA { return far(y); }), r);
    return flagged & ~((x == T(0)) | ((abs(x) > T(1)) & (x <= largest) & (x > -infinity<T>)));
  }
  static int lane(T x, T& r) {
    if (std::isnan(x)) {
      r = x + x;
    } else if (std::isinf(x)) {
      r = x > 0 ? x : -1;
    } else if (x <= 1) {
      const volatile double tiny = rest;
      r = T(x + tiny * tiny);
    } else {
      const volatile double huge = sizeof(T) == 8 ? 0x1p1000 : infinity<double>;  // raises the flags of an overflow
      r = T(huge * huge);
      return ZEM_OVERFLOW;
    }
    return ZEM_OK;
  }

 private:
  static constexpr T largest = sizeof(T) == 4 ? T(88.7228317f) : T(709.782712893384);
  // What rounding sees beside a result in double: it is exact in float, and doubles round as the caller does.
  static constexpr double rest = sizeof(T) == 8 ? 0x1p-1000 : 0;

  template <class V>
  QOR_INLINE static V usual(V x) {
    const Power<V> p(x);
    return select(p.small, x + p.bend, p.less_one());
  }
  // Numbers so large that 1 or e^x counts little or not at all, and zeros. The power is that of `usual`: beside it this
  // takes a few operations only.
  template <class V>
  QOR_INLINE static V far(V x) {
    const volatile double tiny = rest;
    const Power<V> p(x);
    const V both = select(x > -0x1.586f2p5, (p.low - 1.0) + p.high, p.less_one());
    // The power may be 2^1024, so it is applied in two steps.
    const V part = as<double>(as<std::uint64_t>(p.power) - (std::uint64_t(512) << 52));
    const V up = select(x > 0x1.419ecffffffffp5, (p.head + p.tail) * part * 0x1p512, both);
    return select(x == 0.0, x, select(x <= -0x1.5a92dp6, V(-1.0) + V(tiny), up));
  }
};

struct Expm1Double {
  static constexpr double steps = 184.66496523378731, step_high = 0x1.62e42fef8p-8, step_low = 0x1.1cf79abc9e3b4p-43;
  static constexpr int bits = 7, cut = 27;
  static constexpr double largest = 707.70327135170407;
  static constexpr auto& table = tables::expm1_128;
  // beyond_linear(r) ~ exp(r) - 1 - r, |r| <= ln2/256, error 2^-64
  static auto beyond_linear(auto r) {
    const auto z = r * r;
    return ((r * 0.0083333358788305473 + 0.041666679394326687) * z + (r * 0.166666666666658 + 0.49999999999997669)) * z;
  }
};
struct Expm1Float {
  static constexpr float steps = 92.3324814f, step_high = 0x1.63p-7f, step_low = -0x1.bd0106p-19f;
  static constexpr int bits = 6, cut = 12;
  static constexpr float largest = 86.6433945f;
  static constexpr auto& table = tables::expm1f_64;
  // beyond_linear(r) ~ exp(r) - 1 - r, |r| <= ln2/128, error 2^-36
  static auto beyond_linear(auto r) { return (r * r) * (r * 0.16666697f + 0.500000894f); }
};

template <class T>
struct Expm1Strided : Kernel<T> {
  static constexpr float ulp = 0.62;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.e2f94cp-8 : -0x1.ca4392db62e39p-11;
  using Parts = std::conditional_t<sizeof(T) == 4, Expm1Float, Expm1Double>;

  QOR_INLINE static auto vector(auto x, auto& r) {
    using V = decltype(x);
    // e^rest = 1 + lead + q, where lead has few digits
    const auto shifted = x * Parts::steps + integer_shifter<T>, n = shifted - integer_shifter<T>;
    const auto first = x - n * Parts::step_high, second = n * Parts::step_low, rest = first - second;
    const auto cut = as<T>(as<IntegerOf<T>>(first) & (IntegerOf<T>(-1) << Parts::cut));
    const auto lead = select(first == x, first, cut);
    const auto q = Parts::beyond_linear(rest) + ((first - lead) - second);
    // high + low = 2^(n/N); the sum high + high lead - 1 loses nothing
    const auto [table_high, table_low] = gather_pairs(Parts::table, table_index<Parts::bits>(shifted));
    const auto high = times_power<Parts::bits>(table_high, shifted);
    const auto low = table_low * times_power<Parts::bits>(V(T(1)), shifted);
    const auto less_one = high - T(1), above_one = abs(high) > T(1);
    const auto lost = (select(above_one, high, T(-1)) - less_one) + select(above_one, V(T(-1)), high);
    const auto product = high * lead, sum = less_one + product;
    const auto correction = ((less_one - sum) + product) + q * high;
    r = ((((q + lead) * low + (lost + low)) + correction) + sum) | sign_of(x);
    return above(abs(x), Parts::largest);
  }
  static int lane(T x, T& r) {
    if (!(x < 0)) return exp_lane(x, r);
    r = -1;
    return ZEM_OK;
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY_UNIT(dExpm1, la_ha_ep, Expm1<double>)
QOR_UNARY_UNIT(sExpm1, la_ha_ep, Expm1<float>)
QOR_UNARY_STRIDED(dExpm1, la_ha_ep, Expm1Strided<double>)
QOR_UNARY_STRIDED(sExpm1, la_ha_ep, Expm1Strided<float>)
