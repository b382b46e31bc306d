// Powers of two for the exponentials, and logarithms of reciprocals for the logarithms.
#include "rule.hpp"

namespace {

Real power(int j, int steps) { return exp2(Real(j) / steps); }

Real nearest_multiple(const Real& value, int exponent) {
  const Real unit = exp2(Real(exponent));
  return round_even(value / unit) * unit;
}
int exponent_of(const Real& value) { return int(mpfr_get_exp(value.v)) - 1; }

// The value as high + low: the high part given, the low one rounded.
template <class T>
std::array<T, 2> split(const Real& high, const Real& value) {
  return {high.to<T>(), (value - high).to<T>()};
}

// Logarithms to one base for the kernels that multiply the significand of x by an integer R near c/m. The entry for R
// is -bias log 2 + log(last/R), with log 2 in two parts as the kernel multiplies them by the exponent field: the entry of
// the last R belongs to the exponent `bias`, that of the first R, half as large, to the one below.
template <class T>
auto by_multiplier(Real log(const Real&), int first, int bias, const Real& log2_high, const Real& log2_low, int unit) {
  return [=](int j) -> std::array<T, 2> {
    if (j == 0) return {(-(log2_high * (bias - 1))).to<T>(), (-(log2_low * (bias - 1))).to<T>()};
    const Real value = log(Real(2 * first) / (first + j)), high = nearest_multiple(value, unit);
    return {(high - log2_high * bias).to<T>(), ((value - high) - log2_low * bias).to<T>()};
  };
}

// Row j: factor r, and -log r with a high part that is a multiple of 2^unit, or of 2^(unit - e) where its exponent is e.
template <class T>
void lane_rows(const char* name, Real log(const Real&), int r_bits, int unit, double factor = 1, bool by_exponent = true) {
  rows<T, 3>(name, 65, [=](int j) -> std::array<T, 3> {
    const Real r = nearest_multiple(Real(64) / (64 + j), -r_bits), value = -log(r);
    const int step = by_exponent && value > 0 ? unit - exponent_of(value) : unit;
    const auto [high, low] = split<T>(nearest_multiple(value, step), value);
    // A product half-way between two floats is rounded up.
    return {(r * factor * (1 + Real(0x1p-60))).to<T>(), high, low};
  });
}

}  // namespace

int main() {
  // 2^(j/N) as a sum of two numbers, and alone.
  rows<double, 2>("exp2_pairs_64", 64, [](int j) { return high_low<double>(power(j, 64)); });
  rows<double, 2>("exp2_pairs_128", 128, [](int j) { return high_low<double>(power(j, 128)); });
  rows<double, 2>("exp2_pairs_256", 256, [](int j) { return high_low<double>(power(j, 256)); });
  rows<float, 2>("exp2f_pairs_64", 64, [](int j) { return high_low<float>(power(j, 64)); });
  rows<float, 2>("exp2f_pairs_128", 128, [](int j) { return high_low<float>(power(j, 128)); });
  table<double>("exp2_128", 128, [](int j) { return power(j, 128); });
  table<double>("exp2_1024", 1024, [](int j) { return power(j, 1024); });
  // high (1 + low)
  rows<double, 2>("exp2_relative_64", 64, [](int j) {
    const Real value = power(j, 64), high = value.to<double>();
    return std::array{high.to<double>(), ((value - high) / high).to<double>()};
  });
  // The high parts leave room for exact products.
  rows<double, 2>("expm1_centred_128", 128, [](int k) {
    const Real value = power(k - 64, 128);
    return split<double>(value.bits(32, MPFR_RNDZ), value);
  });
  rows<double, 2>("expm1_128", 128, [](int j) { return high_low<double>(power(j, 128), 26); });
  rows<float, 2>("expm1f_64", 64, [](int j) { return high_low<float>(power(j, 64), 12); });

  const Real ln2 = Real::ln2(), lg2 = log10(Real(2));
  {
    const Real high = nearest_multiple(ln2, -36), low = (ln2 - high).bits(36);
    rows<double, 2>("ln_multiplier", 513, by_multiplier<double>(log, 512, 1023, high, low, -40));
  }
  {
    const Real high = nearest_multiple(lg2, -38), low = nearest_multiple(lg2 - high, -74);
    rows<double, 2>("log10_multiplier", 223, by_multiplier<double>(log10, 222, 1023, high, low, -40));
  }
  rows<double, 2>("log2_multiplier", 370, by_multiplier<double>(log2, 369, 1023, 1, 0, -40));
  rows<float, 2>("log2f_multiplier", 93, by_multiplier<float>(log2, 92, 127, 1, 0, -14));
  rows<float, 2>("lnf_multiplier", 129,
                 by_multiplier<float>(log, 128, 127, Real(0x1.62e4p-1), Real(0x1.7f7cp-20), -14));
  rows<float, 2>("log10f_multiplier", 112,
                 by_multiplier<float>(log10, 111, 127, Real(0x1.3442p-2), Real(-0x1.95ecp-19), -14));

  // ln and log10 of 1024/R, or of 512/R for R up to 724, so that they stay near zero.
  const auto folded = [](int j) { return Real(j + 512 > 724 ? 1024 : 512) / (j + 512); };
  table<double>("ln_folded", 513, [=](int j) { return log(folded(j)); });
  table<double>("log10_folded", 513, [=](int j) { return log10(folded(j)); });

  // For elements that are finished one by one: a reciprocal r of 1 + j/64, perhaps times a factor, and -log r in two parts.
  lane_rows<double>("ln_64", log, 11, -43);
  lane_rows<double>("log10_64", log10, 7, -44, 0.43359375);
  lane_rows<float>("lnf_64", log, 7, -19);
  lane_rows<float>("log10f_64", log10, 7, -18, 111.1796875, false);
  lane_rows<float>("log2f_64", log2, 11, -16, 369.330078125, false);

  // The 256 reciprocals that the extended-precision logarithm uses too, and -log of them, low part first; the high parts
  // have 21 bits.
  const auto reciprocal = [](int j) { return (Real(512) / (2 * j + 513)).bits(11); };
  table<double>("reciprocal_256", 256, reciprocal);
  const auto low_first = [=](Real log(const Real&)) {
    return [=](int j) {
      const Real value = -log(reciprocal(j));
      const auto [high, low] = split<double>(value.bits(21, MPFR_RNDZ), value);
      return std::array{low, high};
    };
  };
  rows<double, 2>("ln_256", 256, low_first(log));
  rows<double, 2>("log2_256", 256, low_first(log2));
}
