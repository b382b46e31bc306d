// Add, Sub and Conj. A sum fails when a part of it overflows.
#include "vm/frame/kernel.hpp"
#include "vm/kernels/complex/infinite_operands.hpp"

namespace qor::vm {
namespace {

// Adds and subtracts part by part, with one formula for both kinds of kernel. The fast kind stops
// there; the checking kind runs it, then returns a mask of lanes with a part that isn't finite,
// which `lane` judges singly.
template <class T, bool subtract>
struct FastSum : Kernel<std::complex<T>, 4> {
  static constexpr bool parts_alike = true;
  QOR_INLINE static void vector(auto a, auto b, auto& r) {
    r.re = subtract ? a.re - b.re : a.re + b.re;
    r.im = subtract ? a.im - b.im : a.im + b.im;
  }
};
template <class T, bool subtract>
struct Sum : FastSum<T, subtract> {
  QOR_INLINE static auto vector(auto a, auto b, auto& r) {
    FastSum<T, subtract>::vector(a, b, r);
    return not_finite(r);
  }
  // Leaves r alone and picks the status. Infinite operands excuse an infinite sum: in floats 3e38
  // + 3e38 reports an overflow, infinity + 1 doesn't, nor does infinity - infinity, a NaN.
  static int lane(std::complex<T> a, std::complex<T> b, std::complex<T>& r) {
    return is_infinite(r) && !is_infinite(a) && !is_infinite(b) ? ZEM_OVERFLOW : ZEM_OK;
  }
};

template <class T>
using FastAdd = FastSum<T, false>;
template <class T>
using FastSub = FastSum<T, true>;
template <class T>
using Add = Sum<T, false>;
template <class T>
using Sub = Sum<T, true>;

template <class T>
struct Conj : Kernel<std::complex<T>> {
  // Copying one part and flipping the other's sign rounds nothing, so the caller's rounding mode
  // can't alter the result.
  static constexpr Environment environment = callers_environment;
  static constexpr bool always_strided = true;
  QOR_INLINE static void vector(auto a, auto& r) { r.re = a.re, r.im = -a.im; }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_BINARY(cAdd, la_ha, Add<float>)
QOR_BINARY(cAdd, ep, FastAdd<float>)
QOR_BINARY(zAdd, la_ha, Add<double>)
QOR_BINARY(zAdd, ep, FastAdd<double>)
QOR_BINARY(cSub, la_ha, Sub<float>)
QOR_BINARY(cSub, ep, FastSub<float>)
QOR_BINARY(zSub, la_ha, Sub<double>)
QOR_BINARY(zSub, ep, FastSub<double>)
QOR_UNARY(cConj, la_ha_ep, Conj<float>)
QOR_UNARY(zConj, la_ha_ep, Conj<double>)
