// e^x.
#include "vm/kernels/explog/exp.hpp"

namespace qor::vm {
namespace {

// Computes e^x in double and single precision, with three accuracies for each. A `vector` kernel
// finds n, the nearest integer to x in steps of ln2/N, by adding a large shifter, and puts what
// remains of x into a short polynomial. The low bits of n pick 2^(j/N) from a table, where there
// is one, and the others are added to the exponent field. That works only for normal results, so
// `vector` also returns the mask from `unusual`, and `lane` computes a single number with its own
// branches for overflow, subnormal results, infinities and NaN.
struct ExpDouble : Kernel<double> {
  // Results up to 708.396 in size are normal numbers.
  static auto unusual(auto x) { return outside(abs(x), 0, 0x1.6232bp9); }
  // Where all results vanish, `vector` needn't run.
  QOR_INLINE static auto wide(auto flagged, auto, auto&) { return flagged; }
  static int lane(double x, double& r) { return exp_lane(x, r); }
};

struct ExpDoubleHigh : ExpDouble {
  static constexpr float ulp = 0.53;
  static constexpr double worst = -0x1.1aa47ece688bap-2;
  QOR_INLINE static auto vector(auto x, auto& r) {
    // r = x - n ln2/64
    const auto shifted = x * BaseE::steps + integer_shifter<double>, n = shifted - integer_shifter<double>;
    // n stays below 2^17 and `step_high` has 36 significant bits, so their product is exact and
    // the subtraction loses nothing that `step_low` could not restore. For x = 1, n = 92 gives m =
    // 1, j = 28 and a rest of about 0.0036.
    const auto rest = (x - n * BaseE::step_high) - n * BaseE::step_low;
    // rest + rest^2 q ~ exp(rest) - 1, |rest| <= ln2/128, error 2^-59
    const auto q =
        polynomial(rest, 0.49999999999947747, 0.16666666666677971, 0.041666723686623851, 0.0083333341644141103);
    // The polynomial leaves out the 1, so the large table value is added last and its rounding
    // dominates the error.
    r = from_pairs<6>(tables::exp2_pairs_64, q * (rest * rest) + rest, shifted);
    return unusual(x);
  }
};

struct ExpDoubleLow : ExpDouble {
  static constexpr float ulp = 3.3;
  static constexpr double worst = -0x1.89b64589dec9cp+8;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto scaled = x * 1477.3197218702985;  // 1024/ln 2
    // `shifted` holds the same integer as n, but in its low bits, where the table index and the
    // power are read.
    const auto n = round_to_integral<_MM_FROUND_TO_NEAREST_INT>(scaled), shifted = scaled + integer_shifter<double>;
    const auto rest = (x - n * 0x1.62e42fecp-11) - n * 0x1.d1cf79abc9e3bp-42;
    // p ~ exp(rest), |rest| <= ln2/2048, error 2^-52
    const auto p = polynomial(rest, 1.0, 1.0, 0.50000000357965391, 0.16666666666666669);
    r = times_power<10>(gather(tables::exp2_1024, table_index<10>(shifted)) * p, shifted);
    return unusual(x);
  }
};

struct ExpDoubleFast : ExpDouble {
  static constexpr float ulp = 0x1p25;
  static constexpr double worst = -0x1.62fa1154fe862p-9;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto shifted = x * 184.66496523378731 + integer_shifter<double>, n = shifted - integer_shifter<double>;
    // One constant is enough here: its error times n and the rounding of the product stay below
    // 2^-42, far under the polynomial's 2^-28.
    const auto rest = x - n * 0.0054152123481245725;  // ln2/128
    // p ~ exp(rest), |rest| <= ln2/256, error 2^-28
    const auto p = polynomial(rest, 1.0, 1.0, 0.49999908361121337);
    r = times_power<7>(gather(tables::exp2_128, table_index<7>(shifted)) * p, shifted);
    return unusual(x);
  }
};

// The logarithms of the largest float, of 2^-126 and of 2^-150. The last is half the smallest
// subnormal number, so anything below it rounds to 0.
constexpr float largest = 88.7228317f, least_normal = -87.3365402f, least = -103.972076f;
constexpr float log2_e = 1.44269502f, ln2_high = 0x1.62e4p-1f, ln2_low = 0x1.7f7d1cp-20f;

struct ExpFloat : Kernel<float> {
  // The limit is the float just above -`least_normal` in size. Arguments from there up to
  // `largest` still have finite results, which `lane` delivers.
  static auto unusual(auto x) { return outside(abs(x), 0, 87.3365479f); }
  QOR_INLINE static auto wide(auto flagged, auto, auto&) { return flagged; }
};

struct ExpFloatHigh : ExpFloat {
  static constexpr float ulp = 0.57;
  static constexpr double worst = -0x1.057818p+5;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto shifted = x * 184.664963f + integer_shifter<float>, n = shifted - integer_shifter<float>;
    // 0x1.63p-8 is slightly more than ln2/128, hence the correction is added, not subtracted.
    const auto rest = (x - n * 0x1.63p-8f) + n * 0x1.bd0106p-20f;  // ln2/128
    // Two terms suffice: with |rest| <= ln2/256 the missing cube is below 2^-28.
    r = from_pairs<7>(tables::exp2f_pairs_128, (rest * rest) * 0.5f + rest, shifted);
    return unusual(x);
  }
  static int lane(float x, float& r) { return exp_lane(x, r); }
};

// The other two levels go without a table; what they can't take is computed in float as well.
struct ExpFloatPlain : ExpFloat {
  static int lane(float x, float& r) {
    if (!std::isfinite(x)) {
      // The square keeps NaN a NaN and +infinity infinite; only -infinity needs a case of its own.
      r = x == -std::numeric_limits<float>::infinity() ? 0 : x * x;
      return ZEM_OK;
    }
    if (x > largest) {
      r = std::numeric_limits<float>::infinity();
      return ZEM_OVERFLOW;
    }
    if (x < least) {
      r = 0;
      return ZEM_UNDERFLOW;
    }
    const float shifted = x * log2_e + integer_shifter<float>, n = shifted - integer_shifter<float>;
    const float rest = (x - n * ln2_high) - n * ln2_low;
    // p ~ exp(rest), |rest| <= ln2/2, error 2^-22
    const float p =
        polynomial(rest, 1.00000012f, 1.00000012f, 0.499988705f, 0.166663259f, 0.0419175252f, 0.00838111248f);
    // The low 16 bits are k in two's complement, so the cast restores its sign.
    const int k = std::int16_t(std::bit_cast<std::uint32_t>(shifted));
    if (x < least_normal) {
      // The first product is still normal, and only the last one rounds to a subnormal number. For
      // x = -100, k = -144 and the power is 2^-84.
      r = p * power_of_two<float>(k + 60) * 0x1p-60f;
      return ZEM_UNDERFLOW;
    }
    // k reaches 128 for x above about 88.38, yet 2^128 is no float. For x = 88.5, p is about 0.8
    // and the result finite, so the last doubling comes separately.
    r = k < 128 ? p * power_of_two<float>(k) : p * power_of_two<float>(127) * 2;
    return ZEM_OK;
  }
};

struct ExpFloatLow : ExpFloatPlain {
  static constexpr float ulp = 3;
  static constexpr double worst = -0x1.79109ap+2;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto shifted = x * log2_e + integer_shifter<float>, n = shifted - integer_shifter<float>;
    const auto rest = (x - n * ln2_high) - n * ln2_low;
    r = plain_exponential(rest, shifted);
    return unusual(x);
  }
};

struct ExpFloatFast : ExpFloatPlain {
  static constexpr float ulp = 3400;
  static constexpr double worst = 0x1.1c30fp+6;
  QOR_INLINE static auto vector(auto x, auto& r) {
    const auto scaled = x * log2_e, shifted = scaled + integer_shifter<float>;
    // The rest is in doublings, not in units of x, so ln 2 needn't be split. For x = 1 it is
    // 0.4427, the polynomial gives 1.3591, and n = 1 doubles that to 2.718.
    const auto rest = scaled - (shifted - integer_shifter<float>);
    // polynomial ~ exp2(rest), |rest| <= 1/2, error 2^-12
    r = times_power<0>(polynomial(rest, 1.0f, 0.693178296f, 0.242028862f, 0.0555040054f), shifted);
    return unusual(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(dExp, la, ExpDoubleLow)
QOR_UNARY(dExp, ha, ExpDoubleHigh)
QOR_UNARY(dExp, ep, ExpDoubleFast)
QOR_UNARY(sExp, la, ExpFloatLow)
QOR_UNARY(sExp, ha, ExpFloatHigh)
QOR_UNARY(sExp, ep, ExpFloatFast)
