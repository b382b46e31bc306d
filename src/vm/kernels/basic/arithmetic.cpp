// Add, Sub, Mul, Sqr, Abs, Inv, Div and LinearFrac.
#include "vm/frame/kernel.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Plain {
  using In = T;
  using Out = T;
  static constexpr int registers = 2;
};

template <class T>
struct Add : Plain<T> {
  static void vector(auto a, auto b, auto& r) { r = a + b; }
};
template <class T>
struct Sub : Plain<T> {
  static void vector(auto a, auto b, auto& r) { r = a - b; }
};
template <class T>
struct Mul : Plain<T> {
  static void vector(auto a, auto b, auto& r) { r = a * b; }
};
template <class T>
struct Sqr : Plain<T> {
  static void vector(auto x, auto& r) { r = x * x; }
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
