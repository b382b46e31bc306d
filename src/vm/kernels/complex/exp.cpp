// The complex exponential.
#include "vm/kernels/complex/elementary.hpp"

namespace qor::vm {
namespace {

// The strided kernel has a name of its own in this one case.
struct StridedExp : Elementary<double, complex::Exp, Sse::by_mode> {
  static constexpr const char* name = "vzExpI";
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
using cExp = Elementary<float, complex::Exp, Sse::by_mode>;
QOR_UNARY(cExp, la_ep, cExp)
QOR_UNARY(cExp, ha, cExp)
using zExp = Elementary<double, complex::Exp>;
QOR_UNARY_UNIT(zExp, la_ep, zExp)
QOR_UNARY_UNIT(zExp, ha, zExp)
QOR_UNARY_STRIDED(zExp, la_ep, StridedExp)
QOR_UNARY_STRIDED(zExp, ha, StridedExp)
