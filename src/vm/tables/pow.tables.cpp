// Reciprocals, logarithms and powers of two for the power functions.
#include "rule.hpp"

namespace {

Real cut(const Real& value, int exponent) {
  const Real unit = exp2(Real(exponent));
  return floor(value / unit) * unit;
}
Real truncated(const Real& value, int exponent) { return value < 0 ? -cut(-value, exponent) : cut(value, exponent); }

// One stage of the scalar power: reciprocals r of 1 + j/steps, for the later entries of half as much or so, and -log2 r.
// The products of all stages stay exact, and so do the sums of the high parts.
template <class T>
struct Stages {
  int log_unit;
  void stage(const char* reciprocals, const char* logarithms, int size, int bits, const Real& factor, int steps, int folded,
             int folded_numerator, int folded_offset, bool whole_turn) const {
    const auto r = [=](int j) {
      return ((j < folded ? Real(steps) / (steps + j) : Real(folded_numerator) / (folded_offset + j)) * factor).bits(bits);
    };
    table<T>(reciprocals, size, r);
    rows<T, 2>(logarithms, size, [=, this](int j) {
      const Real value = -log2(r(j) / factor) - (whole_turn && j >= folded ? 1 : 0), high = truncated(value, log_unit);
      return std::array{high.to<T>(), (value - high).template to<T>()};
    });
  }
};

}  // namespace

int main() {
  // log2 e with few digits, so that products with the reciprocals are exact.
  const Real log2_e = 0x1.7154740000000p0, log2f_e = 0x1.71p0;

  table<double>("pow_reciprocal", 1025, [=](int j) { return (log2_e / (1 + Real(j) / 1024)).bits(23); });
  rows<double, 2>("pow_log2", 1025, [=](int j) {
    const Real r = (log2_e / (1 + Real(j) / 1024)).bits(23), value = log2(log2_e / r) - (j >= 512 ? 1 : 0);
    const Real high = Real(value.to<double>()).bits(21, MPFR_RNDZ);
    return std::array{high.to<double>(), (value - high).to<double>()};
  });
  rows<double, 2>("pow_exp2", 128, [](int j) {
    const Real value = exp2(Real(j) / 128), high = value.to<double>();
    return std::array{high.to<double>(), (value - high).rounded<double>(MPFR_RNDZ)};
  });

  // 2^(j/2048), lowered a little so that a straight line to the next entry errs as much above as below.
  table<double>("pow_chord", 2048, [](int j) {
    const double power = exp2(Real(j) / 2048).to<double>(), lowered = power * 0.9999999928394805;
    return j == 0 ? 1.0 : j == 1242 ? std::nextafter(lowered, 2.0) : lowered;
  });

  // 1 + j/64 by a reciprocal of 8 digits: -ln r in two parts, r.
  rows<float, 4>("powf_ln", 65, [](int j) {
    const Real r = round_even(Real(16384) / (64 + j)) / 256, value = -log(r), high = cut(value, -14);
    return std::array{high.to<float>(), (value - high).to<float>(), r.to<float>(), 0.0f};
  });

  const Stages<double> d{-42};
  d.stage("pow_stage1", "pow_log_stage1", 33, 15, 1, 32, 16, 32, 32, true);
  d.stage("pow_stage2", "pow_log_stage2", 33, 15, 1, 512, 15, 1024, 992, false);
  d.stage("pow_stage3", "pow_log_stage3", 129, 23, log2_e, 32768, 61, 65536, 65408, false);
  const Stages<float> f{-17};
  f.stage("powf_stage1", "powf_log_stage1", 9, 7, 1, 8, 4, 8, 8, true);
  f.stage("powf_stage2", "powf_log_stage2", 9, 7, 1, 32, 3, 64, 56, false);
  f.stage("powf_stage3", "powf_log_stage3", 17, 10, log2f_e, 256, 5, 512, 496, false);
  rows<float, 2>("powf_exp2", 128, [](int j) {
    const Real value = exp2(Real(j) / 128), high = round_even(value * exp2(Real(22))) / exp2(Real(22));
    return std::array{high.to<float>(), (value - high).to<float>()};
  });
}
