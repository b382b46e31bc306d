// The square root: the processor's own, correctly rounded. Only the fastest level of float estimates it.
#include <cmath>
#include <limits>

#include "vm/frame/kernel.hpp"
#include "vm/kernels/roots/estimate.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Sqrt : Kernel<T> {
  QOR_INLINE static auto vector(auto x, auto& r) {
    // A subnormal number that counts as zero comes back whole.
    r = select(x == T(0), x, sqrt(x));
    return x < T(0);
  }
  static int lane(T x, T& r) {
    if (x < 0) {
      r = std::numeric_limits<T>::quiet_NaN();
      return ZEM_DOMAIN;
    }
    r = x == 0 ? x : std::sqrt(x);
    return ZEM_OK;
  }
};

// Half the time for half the digits.
struct SqrtEstimated : Sqrt<float> {
  static constexpr float ulp = 6144;
  QOR_INLINE static auto vector(auto x, auto& r) {
    r = x * inverse_root_estimate(x);
    return outside(x, std::numeric_limits<float>::min(), std::numeric_limits<float>::infinity());
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sSqrt, la, Sqrt<float>)
QOR_UNARY(sSqrt, ha, Sqrt<float>)
QOR_UNARY(sSqrt, ep, SqrtEstimated)
QOR_UNARY(dSqrt, la, Sqrt<double>)
QOR_UNARY(dSqrt, ha, Sqrt<double>)
QOR_UNARY(dSqrt, ep, Sqrt<double>)
