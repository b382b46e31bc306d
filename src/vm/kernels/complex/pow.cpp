// Complex powers.
#include "vm/kernels/complex/elementary.hpp"

namespace qor::vm {
namespace {

// a^b = exp(b ln a). The product is formed in plain double, so that an error grows with its size, and a part beside
// zero may lose all digits. So no largest error is claimed.
template <class T>
struct Power {
  using In = std::complex<T>;
  using Out = In;
  static constexpr Environment environment = {X87::extended_precision, exact_sums<T>};
  static constexpr bool always_strided = true;

  // The product of b and ln a, whose parts may be vectors or numbers.
  template <class V, class L>
  QOR_INLINE static complex::Parts<V> exponent(V x, V y, const complex::Parts<L>& ln) {
    const V u = V(ln.re), v = V(ln.im);
    return {x * u - y * v, x * v + y * u};
  }

  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    const auto x = as_doubles(a.re), y = as_doubles(a.im);
    using V = std::remove_const_t<decltype(x)>;
    using R = Wide<T, V>;
    const auto no_base = complex::Ln::outside(x, y) | beyond(a.re) | beyond(a.im);
    const complex::Parts<R> ln = complex::Ln::of<R>(ordinary(no_base, x), ordinary(no_base, y));
    const complex::Parts<V> w =
        exponent(as_doubles(b.re), as_doubles(b.im), complex::Parts<V>{rounded(ln.re), rounded(ln.im)});
    const auto unusual = no_base | complex::Exp::outside(w.re, w.im) | beyond(w.re) | beyond(w.im);
    return round_into(r, complex::Exp::of<R>(ordinary(unusual, w.re), ordinary(unusual, w.im)), unusual);
  }
  static int lane(In a, In b, In& r) {
    using R = WideNumber<T>;
    const auto w = exponent<double>(b.real(), b.imag(), complex::Ln::one<R>(a.real(), a.imag()));
    r = round_one<T>(complex::Exp::one<long double>(w.re, w.im));
    return status_of(r, a, b);
  }
};

template <class T>
struct Pow : Power<T> {};

template <class T>
struct Powx : Power<T> {
  using In = std::complex<T>;
  In b;

  explicit Powx(In b) : b(b) {}
  QOR_INLINE auto vector(auto a, auto& r) const { return Power<T>::vector(a, decltype(a){b.real(), b.imag()}, r); }
  int lane(In a, In& r) const { return Power<T>::lane(a, b, r); }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_BINARY(cPow, la_ha_ep, Pow<float>)
QOR_BINARY(zPow, la_ha_ep, Pow<double>)
QOR_SCALAR(cPowx, la_ha_ep, Powx<float>)
QOR_SCALAR(zPowx, la_ha_ep, Powx<double>)
