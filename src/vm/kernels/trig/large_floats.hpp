// Sine and cosine of large floats. The sum in single precision that Steps<float> gives decides their bits. A sum in
// double precision has the same ones at half the cost, unless it lies so close to the middle between two floats that
// rounding may part the two. All floats up to `limit` were compared.
#pragma once
#include "vm/kernels/trig/radians.hpp"

namespace qor::vm {

// An angle of so many steps and a part of one.
template <int N>
class FloatInSteps {
 public:
  static constexpr float limit = 0x1p30f;

  QOR_INLINE explicit FloatInSteps(Vec<float, N> size) {
    // The steps in a radian: 29 digits, whose product with a float is exact, and the rest.
    const auto x = widen(size), first = x * 0x1.45f306dp5, more = x * 0x1.9391054a7f09dp-24;
    const auto number = (first + more) + integer_shifter<double>;
    step_ = as<std::int64_t>(number);
    part_ = (first - (number - integer_shifter<double>)) + more;
  }

  // Its sine, or that so many quarter turns further on. Returns the lanes that may round otherwise than they should.
  QOR_INLINE Vec<std::int64_t, 2 * N> sine(int quarters, Vec<float, N>& r) const {
    const auto index = (step_ + quarters * Steps<float>::per_turn / 4) & (Steps<float>::per_turn - 1);
    const auto [sine, cosine] = gather_rows(tables::sine_cosine_s, index);
    const auto z = part_ * part_, value = even(z) * sine + odd(part_, z) * cosine + sine;
    r = narrow(value);
    // The 29 digits that a float lacks, counted from the middle on. There the sum in single precision, which errs by
    // 2^-9 units more than it must, may round to the other side. Between two steps it may start from the other one.
    constexpr std::int64_t reach = 0x120000;
    const auto beside = (as<std::int64_t>(value) + reach) << 35;
    return (beside < INT64_MIN + (2 * reach << 35)) | (z > 0.25 - 0x1p-14);
  }

 private:
  // odd(r, r^2) ~ sin(pi r/128), |r| <= 1/2, relative error 2^-35
  QOR_INLINE static auto odd(auto r, auto z) { return (0.02454369260559042 - z * 2.464138921563535e-06) * r; }
  // cos(pi r/128) - 1 + (pi r/128)^4/6: the last term is what the sum in single precision adds, since it multiplies
  // sin r - r by the slope beside the step.
  QOR_INLINE static auto even(auto z) { return (z * 7.559940454395057e-08 - 0.0003011964233730883) * z; }

  Vec<std::int64_t, 2 * N> step_;
  Vec<double, 2 * N> part_;
};

// Each returns whether its results are right in all lanes. What it can't tell is left to Steps.
template <int N>
QOR_INLINE bool quick_sine(Vec<float, N> size, int quarters, Vec<float, N>& r) {
  return !any(above(size, FloatInSteps<N>::limit)) && !any(FloatInSteps(size).sine(quarters, r));
}
template <int N>
QOR_INLINE bool quick_sine_cosine(Vec<float, N> size, Vec<float, N>& sine, Vec<float, N>& cosine) {
  if (any(above(size, FloatInSteps<N>::limit))) return false;
  const FloatInSteps angle(size);
  return !any(angle.sine(0, sine) | angle.sine(1, cosine));
}
template <int N>
QOR_INLINE bool quick_sine(Vec<double, N>, int, Vec<double, N>&) {
  return false;
}
template <int N>
QOR_INLINE bool quick_sine_cosine(Vec<double, N>, Vec<double, N>&, Vec<double, N>&) {
  return false;
}

}  // namespace qor::vm
