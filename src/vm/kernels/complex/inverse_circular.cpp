// Complex Acos, Asin and Atan.
#include "vm/kernels/complex/elementary.hpp"

using namespace qor::vm;
ELEMENTARY(Acos)
ELEMENTARY(Asin)
ELEMENTARY(Atan)
