// Complex Cosh, Sinh and Tanh.
#include "vm/kernels/complex/elementary.hpp"

using namespace qor::vm;
ELEMENTARY(Cosh)
ELEMENTARY(Sinh)
ELEMENTARY(Tanh)
