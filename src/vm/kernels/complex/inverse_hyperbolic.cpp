// Complex Acosh, Asinh and Atanh.
#include "vm/kernels/complex/elementary.hpp"

using namespace qor::vm;
ELEMENTARY(Acosh)
ELEMENTARY(Asinh)
ELEMENTARY(Atanh)
