// Arguments in half turns and in degrees, brought to the steps that the tables of sines and tangents have. Unlike an
// argument in radians, they leave an exact rest.
#pragma once
#include "vm/kernels/shared/double_double.hpp"
#include "vm/kernels/trig/radians.hpp"

namespace qor::vm {

// So many steps, modulo a turn, and a part of a unit.
template <class T, int N>
struct Place {
  Vec<IntegerOf<T>, N> step;
  Vec<T, N> part;
};

// One unit in radians: in full, and as a head of few digits with the rest.
template <class T>
struct UnitInRadians {
  T full, head, rest;
};
template <class T>
inline constexpr UnitInRadians<T> half_turn{};
template <>
inline constexpr UnitInRadians<float> half_turn<float>{0x1.921fb6p1f, 0x1.922p1f, -0x1.2aeef4p-17f};
template <>
inline constexpr UnitInRadians<double> half_turn<double>{0x1.921fb54442d18p1, 0x1.921fb58p1, -0x1.dde973dcb3b3ap-26};
template <class T>
inline constexpr UnitInRadians<T> degree{};
template <>
inline constexpr UnitInRadians<float> degree<float>{0x1.1df46ap-6f, 0x1.1ep-6f, -0x1.72bb5ap-19f};
template <>
inline constexpr UnitInRadians<double> degree<double>{0x1.1df46a2529d39p-6, 0x1.1df46ap-6, 0x1.294e9c8ae0ec6p-33};

// The part in radians, as a sum.
template <class T, int N>
QOR_INLINE StepAngle<T, N> in_radians(const Place<T, N>& place, const UnitInRadians<T>& unit) {
  constexpr int cut = sizeof(T) == 4 ? 12 : 26;
  const auto head = without_last<cut>(place.part);
  const auto first = head * unit.head, more = (place.part - head) * unit.full + head * unit.rest, r = first + more;
  return {place.step, r, (first - r) + more};
}

template <class T, int N>
QOR_INLINE Vec<T, N> nearest_whole(Vec<T, N> x) {
  return round_to_integral<_MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC>(x);
}

// Both units have
//   radians         the unit in radians
//   small           below it, a product with the parts of `radians` would lose digits
//   near            the largest argument that `place` takes
//   place(x)        the nearest step
//   modulo_turn(x)  an argument for `place` in the stead of any other

template <class T>
struct InHalfTurns {
  static constexpr auto& radians = half_turn<T>;
  static constexpr T small = sizeof(T) == 4 ? T(0x1p-103) : T(0x1p-970);
  static constexpr T near = sizeof(T) == 4 ? T(0x1p15) : T(0x1p43);

  template <int N>
  QOR_INLINE static Place<T, N> place(Vec<T, N> x) {
    constexpr T steps = 3 * near;  // sums with it are whole steps
    const auto number = x + steps;
    return {as<IntegerOf<T>>(number), x - (number - steps)};
  }
  static auto modulo_turn(auto x) { return x - nearest_whole(x * T(0.5)) * 2; }
};

template <class T>
struct InDegrees {
  static constexpr auto& radians = degree<T>;
  static constexpr T small = sizeof(T) == 4 ? T(0x1p-97) : T(0x1p-964);
  static constexpr T near = sizeof(T) == 4 ? T(0x1p18) : T(0x1p19);

  template <int N>
  QOR_INLINE static Place<T, N> place(Vec<T, N> x) {
    constexpr T step = T(360) / Steps<T>::per_turn;
    const auto number = x * (1 / step) + integer_shifter<T>, n = number - integer_shifter<T>;
    return {as<IntegerOf<T>>(number), x - n * step};
  }
  template <int N>
  static Vec<T, N> modulo_turn(Vec<T, N> x) {
    constexpr T coarse = sizeof(T) == 4 ? T(0x1.8p34) : T(0x1.8p64);  // sums with it are multiples of 2048 or 4096
    if (any(above(abs(x), foldable))) {
      repeat<N>([&](auto i) {
        for (int lane = 0; lane < Vec<T>::lanes; ++lane) x.v[i][lane] = fold(x.v[i][lane]);
      });
    }
    return x - ((x * (1 / T(360)) + coarse) - coarse) * 360;
  }

  static constexpr T foldable = sizeof(T) == 4 ? T(0x1p38) : T(0x1p67);
  // Powers of two modulo 360 repeat after 12, from 8 on. So the exponent of a number that is a multiple of 8 may fall
  // by twelves as long as it remains one.
  static T fold(T x) {
    using Word = typename detail::Turn<T>::Word;
    constexpr int point = std::numeric_limits<T>::digits - 1, exponents = 2 * std::numeric_limits<T>::max_exponent;
    constexpr int eights = exponents / 2 + point + 2;
    if (std::fabs(x) <= foldable) return x;
    const Word bits = std::bit_cast<Word>(x);
    const int exponent = int(bits >> point) & (exponents - 1);
    return std::bit_cast<T>(bits - (Word((exponent - eights) / 12 * 12) << point));
  }
};

// Lanes that are too small for the sums below. Zeros are not.
template <class Unit, class T, int N>
QOR_INLINE Vec<IntegerOf<T>, N> tiny_lanes(Vec<T, N> size) {
  return (size < Unit::small) & (size != 0);
}
// pi x for such x.
inline double tiny_half_turns(double x) {
  constexpr double head = 0x1.921fb5p1, rest = 0x1.110b4611a6263p-25;
  const auto [high, low] = split(x * 0x1p82);
  return (high * head + (low * head + (high * rest + low * rest))) * 0x1p-82;
}

// The sine of so many units to half a unit in the last place, or that so many quarter turns further on.
template <class Unit, int N>
QOR_INLINE Vec<double, N> sine_by_table(Vec<double, N> size, int quarters = 0) {
  return Steps<double>::alone(sine_terms(in_radians(Unit::place(size), Unit::radians), quarters));
}

template <class Unit>
struct SineByTable : Circular<double> {
  static constexpr float ulp = 0.51f;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), Unit::near) | tiny_lanes<Unit>(abs(x)); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = sine_by_table<Unit>(abs(x)) ^ sign_of(x);
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    const auto size = abs(x);
    r = select(flagged, sine_by_table<Unit>(Unit::modulo_turn(size)) ^ sign_of(x), r);
    return not_finite(x) | tiny_lanes<Unit>(size);
  }
};
template <class Unit>
struct CosineByTable : Circular<double> {
  static constexpr float ulp = 0.51f;
  QOR_INLINE static auto unusual(auto x) { return above(abs(x), Unit::near); }
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = sine_by_table<Unit>(abs(x), 1);
    return unusual(x);
  }
  QOR_INLINE static auto wide(auto flagged, auto x, auto& r) {
    r = select(flagged, sine_by_table<Unit>(Unit::modulo_turn(abs(x)), 1), r);
    return not_finite(x);
  }
};

}  // namespace qor::vm
