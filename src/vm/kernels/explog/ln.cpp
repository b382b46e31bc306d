// The natural logarithm.
#include "vm/kernels/explog/ln_by_division.hpp"
#include "vm/kernels/explog/log.hpp"
#include "vm/kernels/explog/near_one.hpp"

namespace qor::vm {
namespace {

struct LnDouble : Kernel<double> {
  static int lane(double x, double& r) { return ln_lane(x, r); }
};

// Random numbers are made by this level and the fastest, so they divide and take no estimate.
struct LnDoubleHigh : LnDouble {
  static constexpr float ulp = 1.1;
  static constexpr double worst = 0x1.ff819a930c7e4p-1;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = in_pairs(x, [](auto x) QOR_INLINE_LAMBDA {
      const Divided d(x);
      const auto u = product_less<26>(significand(x, 0x1p-10), d.r, 1.0), exponent = d.exponent_field();
      const auto [table_high, table_low] = gather_pairs(tables::ln_multiplier, d.row);
      // The high part of the exponent's share is exact, and what its sum with u loses is kept.
      const auto high = exponent * 0x1.62e42fefap-1 + table_high, low = exponent * 0x1.cf79abc9ep-40 + table_low;
      const auto sum = u + high, lost = (high - sum) + u;
      return ((lost + low) + ln_bend(u)) + sum;
    });
    return no_plain_positive(x);
  }
};

struct LnDoubleLow : LnDouble {
  static constexpr float ulp = 3.9;
  static constexpr double worst = 0x1.00f3ab589b205p+0;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto m = multiply<512, 26>(x, 0x1p-10, 1.0);
    r = short_ln(x, m, ln_bend(m.u) + m.u);
    return no_plain_positive(x);
  }
};

struct LnDoubleFast : LnDouble {
  static constexpr float ulp = 0x1p24;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = ln_by_division(x, [](auto u) QOR_INLINE_LAMBDA { return short_ln_bend(u) + u; });
    return no_plain_positive(x);
  }
};

// In float a polynomial does without a table: ln x = k ln 2 + ln(1 + f).
struct LnFloat : Kernel<float> {
  static int lane(float x, float& r) { return ln_lane(x, r); }
};

struct LnFloatHigh : LnFloat {
  static constexpr float ulp = 0.98;
  static constexpr double worst = 0x1.556f9p+0;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [k, m] = near_one(x);
    const auto f = m - 1.0f;
    // f + f^2 p ~ log(1 + f), |f| <= 1/3, relative error 2^-27
    const auto p = polynomial(f, -0.5f, 0.333332151f, -0.249997973f, 0.200104058f, -0.16680488f, 0.140058696f,
                              -0.121842608f, 0.139844373f, -0.12891686f);
    r = k * 0x1.62e4p-1f + (k * 0x1.7f7d1cp-20f + (p * f * f + f));
    return no_plain_positive(x);
  }
};
struct LnFloatLow : LnFloat {
  static constexpr float ulp = 4;
  static constexpr double worst = 0x1.c3fd74p-1;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [k, m] = near_one(x);
    const auto f = m - 1.0f;
    // f + f^2 p ~ log(1 + f), |f| <= 1/3, relative error 2^-22
    const auto p =
        polynomial(f, -0.5f, 0.333365649f, -0.250046641f, 0.198225036f, -0.164624572f, 0.169648811f, -0.151772052f);
    r = k * 0.693147182f + (p * f * f + f);
    return no_plain_positive(x);
  }
};
struct LnFloatFast : LnFloat {
  static constexpr float ulp = 1600;
  static constexpr double worst = 0x1.8ebf86p-1;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto [k, m] = near_one(x);
    const auto f = m - 1.0f;
    // f + f^2 polynomial ~ log(1 + f), |f| <= 1/3, relative error 2^-13
    r = k * 0.693147182f + (polynomial(f, -0.5f, 0.332896233f, -0.267402589f, 0.219883725f) * f * f + f);
    return no_plain_positive(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dLn, la, LnDoubleLow)
QOR_UNARY(dLn, ha, LnDoubleHigh)
QOR_UNARY(dLn, ep, LnDoubleFast)
QOR_UNARY(sLn, la, LnFloatLow)
QOR_UNARY(sLn, ha, LnFloatHigh)
QOR_UNARY(sLn, ep, LnFloatFast)
