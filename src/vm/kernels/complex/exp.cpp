// The complex exponential. One formula serves all levels; there are two kernels since a strided one enters the
// contiguous kernel that stands in its own level's slot.
#include "vm/kernels/complex/elementary.hpp"

using namespace qor::vm;
using cExp = Elementary<float, complex::Exp, Sse::by_mode>;
QOR_UNARY(cExp, la_ep, cExp)
QOR_UNARY(cExp, ha, cExp)
using zExp = Elementary<double, complex::Exp>;
using zExpI = Elementary<double, complex::Exp, Sse::by_mode>;
QOR_UNARY_UNIT(zExp, la_ep, zExp)
QOR_UNARY_UNIT(zExp, ha, zExp)
QOR_UNARY_STRIDED(zExp, la_ep, zExpI)
QOR_UNARY_STRIDED(zExp, ha, zExpI)
