// a^b for two arrays: Pow and Powr, which share their formulas and differ in what is left over.
#include "vm/kernels/pow/signs.hpp"

namespace qor::vm {
namespace {

// Pairs a vector formula with a scalar function for the lanes that the formula leaves over. Pow
// puts AnySign around the formula, so that one zero or negative base sends its whole batch to
// `with_signs`; Powr uses the formula as it is. Pow has a kernel for each accuracy level, while
// Powr serves all three with one.
template <class Formula, Rules rules>
struct Power : std::conditional_t<rules == Rules::pow, AnySign<rules, Formula>, Formula> {
  using In = typename Formula::In;
  QOR_INLINE static auto vector(auto a, auto b, auto& r) { return Formula::value(a, b, r); }
  static int lane(In a, In b, In& r) { return power_lane<rules>(a, b, r); }
};

// Exactly 1000 - 2^-11, so still less than 1000.
constexpr double below_1000 = 0x1.f3fffp9;

using PowDoubleLow = Power<PowerInPairs<false, below_1000>, Rules::pow>;
using PowDoubleHigh = Power<PowerInPairs<true, below_1000>, Rules::pow>;
using PowDoubleFast = Power<PowerFastDouble, Rules::pow>;
using PowFloatLow = Power<PowerLowFloat<false>, Rules::pow>;
using PowFloatHigh = Power<PowerHighFloat, Rules::pow>;
using PowFloatFast = Power<PowerFastFloat<false>, Rules::pow>;
using PowrDouble = Power<PowerInPairs<true, below_1000>, Rules::powr>;
using PowrFloat = Power<PowerHighFloat, Rules::powr>;

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_BINARY(dPow, la, PowDoubleLow)
QOR_BINARY(dPow, ha, PowDoubleHigh)
QOR_BINARY(dPow, ep, PowDoubleFast)
QOR_BINARY(sPow, la, PowFloatLow)
QOR_BINARY(sPow, ha, PowFloatHigh)
QOR_BINARY(sPow, ep, PowFloatFast)
QOR_BINARY(dPowr, la_ha_ep, PowrDouble)
QOR_BINARY(sPowr, la_ha_ep, PowrFloat)
