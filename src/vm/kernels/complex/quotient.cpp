// Div. Complex floats are divided in double. Complex doubles take the numerator's sums and the divisor's square in two
// parts each; the contiguous kernel alone rounds by way of the 80-bit format, which shows in one part of 2,000.
#include "vm/frame/kernel.hpp"
#include "vm/kernels/complex/exact.hpp"

namespace qor::vm {
namespace {

template <Form form>
struct DivFloat : Kernel<std::complex<float>> {
  static constexpr float ulp = 0.501f;
  static constexpr Environment environment = {.sse = form == Form::contiguous ? Sse::callers : Sse::by_mode};

  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    const auto x = widen(a.re), y = widen(a.im), u = widen(b.re), v = widen(b.im);
    const auto inverse = 1.0 / (u * u + v * v);
    r.re = narrow((x * u + y * v) * inverse);
    r.im = narrow((y * u - x * v) * inverse);
    return not_finite(r);
  }
  static int lane(In a, In b, In& r) {
    if (!is_finite(a) || !is_finite(b) || (b.real() == 0 && b.imag() == 0)) {
      r = quotient_by_direction(a, b);
      return ZEM_OK;
    }
    return form == Form::contiguous && (has_zero(a) || has_zero(b)) ? ZEM_OK : ZEM_OVERFLOW;
  }
};

template <Form form>
struct DivDouble : Kernel<std::complex<double>> {
  static constexpr float ulp = 0.502f;
  // Of the 80-bit format: two roundings in the sum of products, one in the divisor's squares, one in their sum, one
  // each in its inverse and in the quotient.
  static constexpr double extended_error = 6 * 0x1p-64;
  static constexpr Environment environment =
      form == Form::contiguous ? Environment{X87::extended_precision, Sse::plain} : Environment{};

  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    using V = decltype(a.re);
    const auto beyond = [](V size) { return outside(size, 0x1p-459, 0x1.306fep471); };
    if (are_real(a, b)) [[unlikely]] {
      const V x = a.re, u = b.re, quotient = x / u;
      r.re = quotient;
      r.im = a.im * u - x * b.im;
      const auto unusual = beyond(abs(x)) | beyond(abs(u));
      if constexpr (form != Form::contiguous) return unusual;
      const V product = quotient * u, rest = ((x - product) - product_error(quotient, u, product)) / u;
      return unusual | doubtful({quotient, rest}, abs(quotient) * extended_error, r.re);
    }
    const Aligned<V> above(a.re, a.im), below(b.re, b.im);

    // 1/|b|^2 = inverse + inverse_low
    const V square = below.re_head * below.re_head + below.im_head * below.im_head;
    const V lower = below.re_low * (below.re + below.re_head) + below.im_low * (below.im + below.im_head);
    const V divisor = head(square), divisor_low = (square - divisor) + lower;
    const V inverse = head(1.0 / divisor), e = (1.0 - divisor * inverse) - divisor_low * inverse;
    const V inverse_low = (e + e * e) * inverse;

    const V error = above.size * below.size * inverse * 0x1p-72;
    const auto round = [&](Pair<V> n, V& part) {
      const V high = head(n.high), low = (n.high - high) + n.low, first = high * inverse;
      const V second = low * inverse + (high + low) * inverse_low;
      return doubtful({first, second}, form == Form::contiguous ? abs(first) * extended_error + error : error, part);
    };
    return (beyond(above.size) | beyond(below.size)) |
           (round(real_product(above, below, true), r.re) | round(imaginary_product(above, below, true), r.im));
  }
  static auto wide(auto flagged, auto a, auto b, auto& r) { return by_thorough<DivDouble>(flagged, a, b, r); }

  // Right next to the middle between two numbers too, and where the products of a part cancel.
  QOR_INLINE static auto thorough(auto a, auto b, auto& r) {
    using V = decltype(a.re);
    const Factor<V> x(a.re), y(a.im), u(b.re), v(b.im);
    // Zero parts are no trouble, a divisor of zero is.
    const auto beyond = [](V part) { return outside(abs(part), 0x1p-459, 0x1.306fep471) & (part != 0.0); };
    auto flagged = (beyond(a.re) | beyond(a.im)) | (beyond(b.re) | beyond(b.im)) | ((b.re == 0.0) & (b.im == 0.0));

    // 1 / (u^2 + v^2) as high + low.
    const V u2 = u.high * u.high, v2 = v.high * v.high, s = u2 + v2, s_rest = u2 - s;
    const V rest = (u2 - (s + s_rest)) + (s_rest + v2);
    const V lower = v.low * (v.whole + v.high) + u.low * (u.whole + u.high);
    const V square = split(s).high, square_low = (rest + lower) + (s - square);
    const V high = split(1.0 / square).high, e = (1.0 - square * high) - square_low * high, low = (e + 1.0) * e * high;

    const auto divide = [&](const Dot<V>& d) {
      const V n = split(d.high).high, n_low = (d.high - n) + d.low;
      const V head = n * high, tail = n_low * high + (low * n + low * n_low), result = head + tail;
      if constexpr (form == Form::contiguous) {
        flagged |= result + ((head - result) + tail) * (1 + 0x1p-7) != result;
      }
      flagged |= (abs(result) < 0x1p-960) & (d.high != 0.0);  // digits of the tail may be lost
      return select(d.high == 0.0, d.plain, result);          // which has the sign of a zero
    };
    r.re = divide(dot(x, u, y, v));
    r.im = divide(dot(y, u, -x, v));
    return flagged;
  }

  static int lane(In a, In b, In& r) {
    if (!is_finite(a) || !is_finite(b) || (b.real() == 0 && b.imag() == 0)) {
      r = quotient_by_direction(a, b);
      return ZEM_OK;
    }
    const double x = a.real(), y = a.imag(), u = b.real(), v = b.imag();
    if constexpr (form == Form::contiguous) {
      const long double U = u, V = v, inverse = 1 / (V * V + U * U);
      r = {double(extended_dot(x, u, y, v) * inverse), double(extended_dot(y, u, -x, v) * inverse)};
      return is_infinite(r) && !has_zero(a) && !has_zero(b) ? ZEM_OVERFLOW : ZEM_OK;
    } else {
      const __float128 X = treated(x), Y = treated(y), U = treated(u), V = treated(v), square = U * U + V * V;
      r = {treated(double((X * U + Y * V) / square)), treated(double((Y * U - X * V) / square))};
      return is_infinite(r) && form == Form::strided ? ZEM_OVERFLOW : ZEM_OK;
    }
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_BINARY_UNIT(cDiv, la_ha_ep, DivFloat<Form::contiguous>)
QOR_BINARY_STRIDED(cDiv, la_ha_ep, DivFloat<Form::strided>)
QOR_BINARY_UNIT(zDiv, la_ha, DivDouble<Form::contiguous>)
QOR_BINARY_STRIDED(zDiv, la_ha, DivDouble<Form::strided>)
QOR_BINARY(zDiv, ep, DivDouble<Form::fast>)
