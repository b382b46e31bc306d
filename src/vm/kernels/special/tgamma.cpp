// The gamma function.
#include "vm/kernels/special/gamma.hpp"

namespace qor::vm {
namespace {

template <class T>
struct TGamma : ExtendedPrecision, Kernel<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.501 : 0.55;
  static constexpr double worst = 0x1.0d7d925262a2ap+7;
  // Below this, all values but those next to the poles are too small for T.
  static constexpr T lowest = sizeof(T) == 4 ? -43 : -185;

  static int lane(T x, T& r) {
    if (x == 0) {
      r = std::copysign(infinity<T>, x);
      return ZEM_SINGULARITY;
    }
    if (x >= 172) {
      r = infinity<T>;
      return x == infinity<T> ? ZEM_OK : ZEM_OVERFLOW;
    }
    if (x < 0 && x == std::floor(x)) {  // -infinity too
      r = std::numeric_limits<T>::quiet_NaN();
      return ZEM_DOMAIN;
    }
    if (std::isnan(x)) {
      r = x + x;
      return ZEM_OK;
    }
    if (x < lowest) {
      r = std::fmod(std::floor(x), T(2)) == 0 ? T(0) : -T(0);
      return sizeof(T) == 4 ? ZEM_UNDERFLOW : ZEM_OK;
    }
    const auto [above, below] = gamma<Working<T>>(x);
    r = T(above / below);
    return std::isinf(r) ? ZEM_OVERFLOW : ZEM_OK;
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sTGamma, la_ha_ep, TGamma<float>)
QOR_UNARY(dTGamma, la_ha_ep, TGamma<double>)
