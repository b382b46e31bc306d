// Complex inverse circular and hyperbolic functions.
#include "vm/kernels/complex/elementary.hpp"

using namespace qor::vm;
ELEMENTARY(Acos)
ELEMENTARY(Asin)
ELEMENTARY(Atan)
ELEMENTARY(Acosh)
ELEMENTARY(Asinh)
ELEMENTARY(Atanh)
