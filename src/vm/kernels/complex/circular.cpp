// Complex Cos, Sin and Tan.
#include "vm/kernels/complex/elementary.hpp"

using namespace qor::vm;
ELEMENTARY(Cos)
ELEMENTARY(Sin)
ELEMENTARY(Tan)
