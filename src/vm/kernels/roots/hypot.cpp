/*
 * Registers one kernel per type and level, and at ha a second for strided calls.
 */
#include "vm/kernels/roots/hypot.hpp"

using namespace qor::vm::hypot;
// True keeps two more series terms: 2.2 ulp instead of 1.1e6.
QOR_BINARY(dHypot, la, Double<true>)
QOR_BINARY(dHypot, ep, Double<false>)
QOR_BINARY_UNIT(dHypot, ha, HighDouble)
QOR_BINARY_STRIDED(dHypot, ha, HighStrided<double>)
QOR_BINARY(sHypot, la, LowFloat)
QOR_BINARY(sHypot, ep, FastFloat)
QOR_BINARY_UNIT(sHypot, ha, HighFloat)
QOR_BINARY_STRIDED(sHypot, ha, HighStrided<float>)
