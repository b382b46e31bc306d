// The natural logarithm in the 80-bit extended format, to half a unit in its last place. LGamma takes it.
#pragma once

namespace qor::vm {

// Stores ln(*x) in *result and returns result. Zeros give -inf, negative numbers a NaN; neither raises a flag. Computes
// at the caller's x87 precision and rounding.
long double* zem_ext_log(long double* result, const long double* x);

}  // namespace qor::vm
