// Mul and MulByConj. Complex floats are multiplied in double. Complex doubles get the nearest sum of both products; the
// contiguous kernel alone rounds by way of the 80-bit format, which shows in one part of 2,000.
#include "vm/frame/kernel.hpp"
#include "vm/kernels/complex/exact.hpp"

namespace qor::vm {
namespace {

template <class T, bool by_conj, Form form>
struct ProductBase {
  using In = std::complex<T>;
  using Out = In;
  static constexpr float ulp = 0.501f;
  // An overflow counts unless an operand was infinite or no number; the contiguous kernel passes over zeros too.
  static int status(In a, In b, In r) {
    if (!is_infinite(r)) return ZEM_OK;
    return form == Form::contiguous && (has_zero(a) || has_zero(b)) ? ZEM_OK : ZEM_OVERFLOW;
  }
};

template <bool by_conj, Form form>
struct ProductFloat : ProductBase<float, by_conj, form> {
  using Complex = std::complex<float>;
  static constexpr Environment environment = {.sse = form == Form::contiguous ? Sse::callers : Sse::by_mode};

  QOR_INLINE static auto thorough(auto a, auto b, auto& r) { return vector(a, b, r); }
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    const auto x = widen(a.re), y = widen(a.im), u = widen(b.re), v = widen(by_conj ? -b.im : b.im);
    r.re = narrow(x * u - y * v);
    r.im = narrow(x * v + y * u);
    return not_finite(r);
  }
  static int lane(Complex a, Complex b, Complex& r) {
    if (is_finite(a) && is_finite(b)) return ProductFloat::status(a, b, r);
    r = product_by_direction<by_conj>(a, b);
    return ZEM_OK;
  }
};

template <bool by_conj, Form form>
struct ProductDouble : ProductBase<double, by_conj, form> {
  using Complex = std::complex<double>;
  static constexpr Environment environment =
      form == Form::contiguous ? Environment{X87::extended_precision, Sse::plain} : Environment{};

  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    using V = decltype(a.re);
    const auto beyond = [](V size) { return outside(size, 0x1p-459, 0x1p509); };
    if (are_real(a, b)) [[unlikely]] {
      const V v = by_conj ? -b.im : b.im;
      r.re = a.re * b.re - a.im * v;
      r.im = a.re * v + a.im * b.re;
      return (beyond(abs(a.re)) & (a.re != 0.0)) | (beyond(abs(b.re)) & (b.re != 0.0));
    }
    const Aligned<V> first(a.re, a.im), second(b.re, b.im);
    const V error = first.size * second.size * 0x1p-74;
    const auto round = [&](Pair<V> sum, V& part) {
      // The 80-bit format rounds twice.
      return doubtful(sum, form == Form::contiguous ? abs(sum.high) * 0x1p-63 + error : error, part);
    };
    return (beyond(first.size) | beyond(second.size)) |
           (round(real_product(first, second, by_conj), r.re) | round(imaginary_product(first, second, by_conj), r.im));
  }
  static auto wide(auto flagged, auto a, auto b, auto& r) { return by_thorough<ProductDouble>(flagged, a, b, r); }

  // Right next to the middle between two numbers too, and where the two products cancel.
  QOR_INLINE static auto thorough(auto a, auto b, auto& r) {
    using V = decltype(a.re);
    const Factor<V> x(a.re), y(a.im), u(b.re), v(by_conj ? -b.im : b.im);
    // Zero parts are no trouble, but the sums' low parts would take the sign of a zero away.
    const auto beyond = [](V part) { return outside(abs(part), 0x1p-459, 0x1.6a09ep510) & ~(part == 0.0); };
    auto flagged = (beyond(a.re) | beyond(a.im)) | (beyond(b.re) | beyond(b.im));
    const auto round = [&](const Dot<V>& d) {
      const V result = d.low + d.high;
      if constexpr (form == Form::contiguous) {
        const V rest = (d.high - result) + d.low;
        flagged |= result + rest * (1 + 0x1p-9) != result;  // too close to the middle between two numbers
      }
      return select(result == 0.0, d.plain, result);
    };
    r.re = round(dot(x, u, -y, v));
    r.im = round(dot(x, v, y, u));
    return flagged;
  }

  static int lane(Complex a, Complex b, Complex& r) {
    if (!is_finite(a) || !is_finite(b)) {
      r = product_by_direction<by_conj>(a, b);
      return ZEM_OK;
    }
    const double x = a.real(), y = a.imag(), u = b.real(), v = by_conj ? -b.imag() : b.imag();
    if constexpr (form == Form::contiguous) {
      if (!has_zero(a) && !has_zero(b)) {
        r = {double(extended_dot(x, u, -y, v)), double(extended_dot(y, u, x, v))};
        return ProductDouble::status(a, b, r);
      }
    }
    // Products of two doubles are exact in 113 bits.
    const __float128 X = treated(x), Y = treated(y), U = treated(u), V = treated(v);
    r = {treated(double(X * U - Y * V)), treated(double(Y * U + X * V))};
    return ProductDouble::status(a, b, r);
  }
};

// The plain formula, and the better one where the two products nearly cancel.
template <class T, bool by_conj>
struct FastProduct : ProductBase<T, by_conj, Form::fast> {
  using Complex = std::complex<T>;
  // How little of the products may be left; rounding them costs the more units.
  static constexpr T small = sizeof(T) == 4 ? T(0x1p-10) : T(0x1p-20);
  static constexpr float ulp = 1.1f / float(small);
  using Exact =
      std::conditional_t<sizeof(T) == 4, ProductFloat<by_conj, Form::fast>, ProductDouble<by_conj, Form::fast>>;

  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    using V = decltype(a.re);
    const V v = by_conj ? -b.im : b.im, p = a.im * v, q = a.re * v;
    r.re = a.re * b.re - p;
    r.im = a.im * b.re + q;
    return ~(small * abs(p) < abs(r.re)) | ~(small * abs(q) < abs(r.im));
  }
  static auto wide(auto flagged, auto a, auto b, auto& r) { return by_thorough<Exact>(flagged, a, b, r); }
  static void lane(Complex a, Complex b, Complex& r) { Exact::lane(a, b, r); }
};

template <Form form>
using CMul = ProductFloat<false, form>;
template <Form form>
using CMulByConj = ProductFloat<true, form>;
template <Form form>
using ZMul = ProductDouble<false, form>;
template <Form form>
using ZMulByConj = ProductDouble<true, form>;
template <class T>
using FastMul = FastProduct<T, false>;
template <class T>
using FastMulByConj = FastProduct<T, true>;

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
#define PRODUCT(function, K, fast)                      \
  QOR_BINARY_UNIT(function, la_ha, K<Form::contiguous>) \
  QOR_BINARY_STRIDED(function, la_ha, K<Form::strided>) \
  QOR_BINARY(function, ep, fast)
PRODUCT(cMul, CMul, FastMul<float>)
PRODUCT(cMulByConj, CMulByConj, FastMulByConj<float>)
PRODUCT(zMul, ZMul, FastMul<double>)
PRODUCT(zMulByConj, ZMulByConj, FastMulByConj<double>)
