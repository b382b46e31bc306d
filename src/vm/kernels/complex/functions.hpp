// The elementary functions of z = x + iy, by real functions of x and y. Each has two formulas:
//
//   of    for whole vectors, which take parts that are 0 or of a size from 2^-240 to 2^240, and any finite float, but
//         nothing that is `outside` for this function. Functions with a `far` form have one for larger parts too. What
//         remains, and what gives NaN, goes to
//   one   for a single number of any kind. The C library meets no argument there that makes it set errno.
//
// R is what they compute with, so that every part of a result is rounded once: in vectors plain doubles for complex
// floats and sums of two doubles for complex doubles; for one number, double and long double (which holds the squares).
#pragma once
#include <algorithm>

#include "vm/kernels/complex/infinite_operands.hpp"
#include "vm/kernels/complex/real_functions.hpp"

namespace qor::vm::complex {

template <class R>
struct Parts {
  R re, im;
  VectorOf<R> growth = 1.0;  // a power of two by which both are to be multiplied once they are rounded
};

// Whether F has a form for large parts.
template <class F>
constexpr bool has_far = requires {
  F::template of<double, Range::far>(Vec<double>(), Vec<double>());
};

// The NaN x with its sign and digits, or another where x is none.
template <class R>
R nan_of(R x, R other = std::numeric_limits<R>::quiet_NaN()) {
  return std::isnan(x) ? x : other;
}

// Functions that take any size. Where they are infinite, or a step divides zero by zero, `one` has the answer.
struct ButAtZero {
  QOR_INLINE static auto outside(auto x, auto y) { return (x == 0.0) & (y == 0.0); }
};
struct ButAtOne {
  QOR_INLINE static auto outside(auto x, auto y) { return (abs(x) == 1.0) & (y == 0.0); }
};

// sinh x and cosh x. Beyond +-far their products overflow in every result, though not yet in R.
template <class R>
struct SinhCosh {
  R sine, cosine;

  explicit SinhCosh(R x) {
    constexpr R far = sizeof(R) == 8 ? 300 : 5000;
    const R size = std::min(std::abs(x), far);
    if (size < R(0.35)) {
      const R m = std::expm1(size), q = m / (m + 1);
      sine = (m + q) / 2;
      cosine = 1 + m * q / 2;
    } else {
      const R power = std::exp(size), inverse = 1 / power;
      sine = (power - inverse) / 2;
      cosine = (power + inverse) / 2;
    }
    sine = std::copysign(sine, x);
  }
};

struct Cosh {
  static constexpr bool reports = true;

  template <class R, Range range = Range::near, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const auto c = sine_cosine<R, range>(y);
    const auto h = hyperbolic<R, range>(x);
    return {c.cosine * h.cosine, c.sine * h.sine, growth<range>(abs(x))};
  }
  QOR_INLINE static auto outside(auto x, auto y) { return above(abs(x), 511) | above(abs(y), largest_near); }

  template <class R>
  static Parts<R> one(R x, R y) {
    if (std::isnan(x)) return {x, y == 0 ? y : nan_of(y, x)};
    if (!std::isfinite(y)) {
      const R re = std::isinf(x) ? infinity<R> : nan_of(y);
      if (x != 0) return {re, nan_of(y)};
      return {re, std::isnan(y) ? -x : x * std::copysign(R(1), y)};
    }
    const SinhCosh<R> h(x);
    return {std::cos(y) * h.cosine, std::sin(y) * h.sine};
  }
};

struct Sinh {
  static constexpr bool reports = true;

  template <class R, Range range = Range::near, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const auto c = sine_cosine<R, range>(y);
    const auto h = hyperbolic<R, range>(x);
    return {c.cosine * h.sine, c.sine * h.cosine, growth<range>(abs(x))};
  }
  QOR_INLINE static auto outside(auto x, auto y) { return Cosh::outside(x, y); }

  template <class R>
  static Parts<R> one(R x, R y) {
    if (std::isnan(x)) return {x, y == 0 ? y : nan_of(y, x)};
    if (!std::isfinite(y)) return {x == 0 || std::isinf(x) ? x : nan_of(y), nan_of(y)};
    const SinhCosh<R> h(x);
    return {std::cos(y) * h.sine, std::sin(y) * h.cosine};
  }
};

struct Tanh {
  template <class R, Range range = Range::near, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const auto c = sine_cosine<R, range>(y);
    const auto h = hyperbolic<R>(range == Range::near ? x : copysign(min(abs(x), large_exponent), x));
    const R divisor = c.cosine * c.cosine + h.sine * h.sine;
    const R re = h.sine * h.cosine / divisor, im = c.sine * c.cosine / divisor;
    if constexpr (range == Range::near) return {re, im};
    // From 380 on no double is as small as the imaginary part. Between, `one` finds it.
    const V between = select(above(abs(x), 380), V(0.0), std::numeric_limits<double>::quiet_NaN());
    return {re, im * select(above(abs(x), large_exponent), between, 1)};
  }
  QOR_INLINE static auto outside(auto x, auto y) { return above(abs(x), large_exponent) | above(abs(y), largest_near); }

  template <class R>
  static Parts<R> one(R x, R y) {
    if (std::isnan(x)) return {x, y == 0 ? y : nan_of(y, x)};
    if (!std::isfinite(y)) {
      if (!std::isinf(x)) return {nan_of(y), nan_of(y)};
      return {std::copysign(R(1), x), std::isnan(y) ? 0 : std::copysign(R(0), y)};
    }
    const SinhCosh<R> h(x);
    const R s = std::sin(y), c = std::cos(y), divisor = c * c + h.sine * h.sine;
    return {h.sine * h.cosine / divisor, s * c / divisor};
  }
};

struct Exp {
  static constexpr bool reports = true;

  template <class R, Range range = Range::near, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const R power = half_power<R, range>(x) * 2.0;
    if (range == Range::near && !any(y != 0.0)) return {power, number<R>(leading(power) * y)};
    const auto c = sine_cosine<R, range>(y);
    return {power * c.cosine, power * c.sine, growth<range>(x)};
  }
  QOR_INLINE static auto outside(auto x, auto y) { return Cosh::outside(x, y); }

  template <class R>
  static Parts<R> one(R x, R y) {
    if (std::isnan(x)) return {x, y == 0 ? y : x};
    if (!std::isfinite(y)) {
      if (!std::isinf(x)) return {nan_of(y), nan_of(y)};
      if (x > 0) return {x, nan_of(y)};
      return {0, std::isnan(y) ? 0 : std::copysign(R(0), y)};
    }
    constexpr R far = sizeof(R) == 8 ? 700 : 11000;
    const R power = std::exp(std::clamp(x, -far, far));
    return {power * std::cos(y), power * std::sin(y)};
  }
};

// The scalar form of Ellipse.
template <class R>
struct OneEllipse {
  R cosine, log;

  OneEllipse(R x, R y) {
    const R far = x + 1, near = x - 1, square = y * y;
    const R to_far = std::sqrt(far * far + square), to_near = std::sqrt(near * near + square);
    const R other = square / (to_far + far), side = x <= 1 ? to_near - near : square / (to_near + near);
    const R excess = (other + (x < 1 ? square / (to_near - near) : to_near + near)) / 2;
    cosine = std::sqrt(((to_far + to_near) / 2 + x) * (other + side) / 2);
    log = std::log1p(excess + std::sqrt(excess * (excess + 2)));
  }
};

struct Acos : ButAtOne {
  template <class R, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const auto e = ellipse<R>(abs(x), abs(y));
    return {reflected(angle(e.cosine, number<R>(abs(x))), x), change_sign(e.log, -y)};
  }

  template <class R>
  static Parts<R> one(R x, R y) {
    if (std::isnan(x)) return {x, std::isinf(y) ? -y : nan_of(y, x)};
    if (std::isnan(y) && x == 0) return {R(M_PI_2l), -y};
    if (std::isnan(y)) return {y, std::isinf(x) ? infinity<R> : y};
    if (std::isinf(x) || std::isinf(y)) return {std::atan2(std::abs(y), x), std::copysign(infinity<R>, -y)};
    const OneEllipse<R> e(std::abs(x), std::abs(y));
    const R angle = std::atan2(e.cosine, std::abs(x));
    return {x < 0 ? R(M_PIl) - angle : angle, std::copysign(e.log, -y)};
  }
};

struct Acosh : ButAtOne {
  template <class R, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const auto e = ellipse<R>(abs(x), abs(y));
    return {e.log, change_sign(reflected(angle(e.cosine, number<R>(abs(x))), x), y)};
  }

  template <class R>
  static Parts<R> one(R x, R y) {
    if (std::isnan(x)) return {std::isinf(y) ? infinity<R> : x, nan_of(y, x)};
    if (std::isnan(y)) return {std::isinf(x) ? infinity<R> : y, y};
    const Parts<R> acos = Acos::one(x, y);
    return {std::abs(acos.im), std::copysign(acos.re, y)};
  }
};

struct Asinh {
  template <class R, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const auto e = ellipse<R>(abs(y), abs(x));
    return {change_sign(e.log, x), change_sign(angle(number<R>(abs(y)), e.cosine), y)};
  }
  QOR_INLINE static auto outside(auto x, auto y) { return ButAtOne::outside(y, x); }

  template <class R>
  static Parts<R> one(R x, R y) {
    if (std::isnan(x)) return {std::isinf(y) ? infinity<R> : x, y == 0 ? y : nan_of(y, x)};
    if (std::isnan(y)) return {std::isinf(x) ? x : y, y};
    if (std::isinf(x) || std::isinf(y)) return {std::copysign(infinity<R>, x), std::atan2(y, std::abs(x))};
    const OneEllipse<R> e(std::abs(y), std::abs(x));
    return {std::copysign(e.log, x), std::copysign(std::atan2(std::abs(y), e.cosine), y)};
  }
};

struct Atanh : ButAtOne {
  template <class R, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const V size = abs(x);
    const R near = number<R>(1.0, -size), height = number<R>(abs(y)), square = height * height;
    const R side = near * number<R>(1.0, size) - square;
    const R log = log1p<R>(renewed(number<R>(size * 4.0) / (near * near + square))) * 0.25;
    const R turn = reflected(angle(height * 2.0, change_sign(side, leading(side))), leading(side)) * 0.5;
    return {change_sign(log, x), change_sign(turn, y)};
  }

  template <class R>
  static Parts<R> one(R x, R y) {
    const R quarter = std::copysign(R(M_PI_2l), y), zero = std::copysign(R(0), x);
    if (std::isnan(x)) return std::isinf(y) ? Parts<R>{0, quarter} : Parts<R>{x, nan_of(y, x)};
    if (std::isnan(y)) return {x == 0 || std::isinf(x) ? zero : y, y};
    if (std::isinf(x) || std::isinf(y)) return {zero, quarter};
    const R size = std::abs(x), near = 1 - size, square = y * y;
    return {std::copysign(std::log1p(4 * size / (near * near + square)) / 4, x),
            std::atan2(2 * y, near * (1 + size) - square) / 2};
  }
};

struct Ln : ButAtZero {
  template <class R, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    if constexpr (is_pair<R>) {
      if (!any(y != 0.0)) return {log_square(x) * 0.5, change_sign(reflected(number<R>(0.0), x), y)};
    }
    const V width = abs(x), height = abs(y);
    const R w = number<R>(width), h = number<R>(height);
    return {log_norm<R>(width, height) * 0.5, change_sign(reflected(angle(h, w), x), y)};
  }

  template <class R>
  static Parts<R> one(R x, R y) {
    if (std::isnan(x) || std::isnan(y)) {
      const R nan = std::isnan(x) ? x : y;
      return {std::isinf(x) || std::isinf(y) ? infinity<R> : nan, nan};
    }
    const R angle = std::atan2(y, x), norm = x * x + y * y;
    if (norm == 0) return {-infinity<R>, angle};
    if (norm <= R(0.5) || norm >= 2) return {std::log(norm) / 2, angle};
    // Products of doubles are exact in 113 bits, those of floats in double.
    using Wide = std::conditional_t<sizeof(R) == 8, double, __float128>;
    const Wide a = std::max(std::abs(x), std::abs(y)), b = std::min(std::abs(x), std::abs(y));
    return {std::log1p(R((a - 1) * (a + 1) + b * b)) / 2, angle};
  }
};

struct Log10 : ButAtZero {
  template <class R, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const Parts<R> ln = Ln::of<R>(x, y);
    const R log10_e = number<R>(0x1.bcb7b1526e50ep-2, 0x1.95355baaafad3p-57);
    return {ln.re * log10_e, ln.im * log10_e};
  }
  template <class R>
  static Parts<R> one(R x, R y) {
    const Parts<R> ln = Ln::one(x, y);
    return {ln.re * R(M_LOG10El), ln.im * R(M_LOG10El)};
  }
};

struct Sqrt : ButAtZero {
  // For sums of two doubles alone: complex floats have a formula of their own.
  template <class R, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const auto left = x < 0.0;
    if (!any(y != 0.0)) {
      const V root = sqrt(abs(x)), none = 0.0;
      return {number<R>(select(left, none, root)), number<R>(change_sign(select(left, root, none), y))};
    }
    const V width = abs(x), height = abs(y);
    const auto square = [](V part) QOR_INLINE_LAMBDA -> R {
      const V product = part * part;
      return {product, product_error(part, part, product)};
    };
    const R half = (sqrt(square(width) + square(height)) + number<R>(width)) * 0.5;
    // Its root, and height / 2 over that, by one division.
    const V root = sqrt(half.high), inverse = 0.5 / root, quotient = height * inverse, product = quotient * root;
    const R rooted = square(root);
    const R large = {root, (((half.high - rooted.high) - rooted.low) + half.low) * inverse};
    const V rest = ((height * 0.5 - product) - product_error(quotient, root, product)) - quotient * large.low;
    const R small = {quotient, rest * (inverse * 2.0)};
    return {select(left, small, large), change_sign(select(left, large, small), y)};
  }

  template <class R>
  static Parts<R> one(R x, R y) {
    if (std::isinf(y)) return {infinity<R>, y};
    if (std::isnan(x)) return {x, x};
    if (std::isinf(x)) {
      const R large = std::isnan(y) ? infinity<R> : std::copysign(infinity<R>, y);
      const R small = std::isnan(y) ? y : std::copysign(R(0), y);
      return x > 0 ? Parts<R>{x, small} : Parts<R>{nan_of(y, R(0)), large};
    }
    if (std::isnan(y)) return {y, y};
    if (x == 0 && y == 0) return {0, y};
    const R large = std::sqrt((std::sqrt(x * x + y * y) + std::abs(x)) / 2), small = std::abs(y) / 2 / large;
    return {x < 0 ? small : large, std::copysign(x < 0 ? large : small, y)};
  }
};

// -i F(iz). NaNs keep their sign, or lose it.
template <class F, bool positive_nans = false>
struct Turned {
  template <class R, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    const Parts<R> f = F::template of<R>(-y, x);
    return {f.im, -f.re};
  }
  template <class R, Range range, class V>
  QOR_INLINE static Parts<R> of(V x, V y) requires has_far<F> {
    const Parts<R> f = F::template of<R, range>(-y, x);
    return {f.im, -f.re, f.growth};
  }
  QOR_INLINE static auto outside(auto x, auto y) { return F::outside(y, x); }

  template <class R>
  static R negative(R x) {
    if (std::isnan(x)) return positive_nans ? std::abs(x) : x;
    return -x;
  }
  template <class R>
  static Parts<R> one(R x, R y) {
    const Parts<R> f = F::one(negative(y), x);
    return {f.im, negative(f.re)};
  }
};
struct Sin : Turned<Sinh, true> {
  static constexpr bool reports = true;
};
using Tan = Turned<Tanh>;
using Asin = Turned<Asinh>;
using Atan = Turned<Atanh>;

struct Cos {
  static constexpr bool reports = true;

  template <class R, Range range = Range::near, class V>
  QOR_INLINE static Parts<R> of(V x, V y) {
    return Cosh::of<R, range>(-y, x);
  }
  QOR_INLINE static auto outside(auto x, auto y) { return Cosh::outside(y, x); }
  template <class R>
  static Parts<R> one(R x, R y) {
    return Cosh::one(Sin::negative(y), x);
  }
};

}  // namespace qor::vm::complex
