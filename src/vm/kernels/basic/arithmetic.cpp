// Add, Sub, Mul, Sqr and Abs: one operation an element. Nothing here can fail.
#include "vm/frame/kernel.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Add : Kernel<T> {
  QOR_INLINE static void vector(auto a, auto b, auto& r) { r = a + b; }
};
template <class T>
struct Sub : Kernel<T> {
  QOR_INLINE static void vector(auto a, auto b, auto& r) { r = a - b; }
};
template <class T>
struct Mul : Kernel<T> {
  QOR_INLINE static void vector(auto a, auto b, auto& r) { r = a * b; }
};
template <class T>
struct Sqr : Kernel<T> {
  QOR_INLINE static void vector(auto x, auto& r) { r = x * x; }
};

template <class T>
struct Abs : Kernel<T> {
  QOR_INLINE static void vector(auto x, auto& r) { r = abs(x); }
};
struct AbsFloat : Abs<float> {
  static constexpr Environment environment = callers_environment;
};
// x times 1.0 with the sign of x: a NaN keeps its sign and becomes quiet.
struct AbsDouble : Kernel<double> {
  static constexpr Environment environment = callers_environment;
  QOR_INLINE static void vector(auto x, auto& r) { r = x * (sign_of(x) | 1.0); }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_BINARY(sAdd, la_ha_ep, Add<float>)
QOR_BINARY(dAdd, la_ha_ep, Add<double>)
QOR_BINARY(sSub, la_ha_ep, Sub<float>)
QOR_BINARY(dSub, la_ha_ep, Sub<double>)
QOR_BINARY(sMul, la_ha_ep, Mul<float>)
QOR_BINARY(dMul, la_ha_ep, Mul<double>)
QOR_UNARY(sSqr, la_ha_ep, Sqr<float>)
QOR_UNARY(dSqr, la_ha_ep, Sqr<double>)
QOR_UNARY_UNIT(sAbs, la_ha_ep, AbsFloat)
QOR_UNARY_UNIT(dAbs, la_ha_ep, AbsDouble)
QOR_UNARY_STRIDED(sAbs, la_ha_ep, Abs<float>)
QOR_UNARY_STRIDED(dAbs, la_ha_ep, Abs<double>)
