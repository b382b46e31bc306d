// Complex logarithms: Ln and Log10.
#include "vm/kernels/complex/elementary.hpp"

using namespace qor::vm;
ELEMENTARY(Log10)

// The thread's mode decides on subnormal numbers in strided kernels, and in cLn but at low accuracy. (For kernels that
// are registered twice see exp.cpp.)
using cLn = Elementary<float, complex::Ln, Sse::by_mode>;
using cLnLow = Elementary<float, complex::Ln>;
QOR_UNARY_UNIT(cLn, la, cLnLow)
QOR_UNARY_STRIDED(cLn, la, cLn)
QOR_UNARY(cLn, ha, cLn)
QOR_UNARY(cLn, ep, cLn)
using zLn = Elementary<double, complex::Ln>;
using zLnI = Elementary<double, complex::Ln, Sse::by_mode>;
QOR_UNARY_UNIT(zLn, la_ha_ep, zLn)
QOR_UNARY_STRIDED(zLn, la_ha_ep, zLnI)
