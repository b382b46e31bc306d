// The arc tangents. Their formulas stand in a header, since the angles of complex numbers use them too.
#include "vm/kernels/invtrig/atan2.hpp"

using namespace qor::vm::angle;
QOR_UNARY(dAtan, la_ha_ep, Atan<double>)
QOR_UNARY(sAtan, la_ha, Atan<float>)
QOR_UNARY(sAtan, ep, FastAtan)
QOR_UNARY(dAtanpi, la_ha_ep, Atanpi<double>)
QOR_UNARY(sAtanpi, la_ha_ep, Atanpi<float>)
QOR_BINARY(dAtan2, ha, Atan2<double>)
QOR_BINARY(dAtan2, la, FastAtan2<FastDouble>)
QOR_BINARY(dAtan2, ep, FastAtan2<FastestDouble>)
QOR_BINARY(sAtan2, ha, Atan2<float>)
QOR_BINARY(sAtan2, la, FastAtan2<FastFloat>)
QOR_BINARY(sAtan2, ep, FastAtan2<FastestFloat>)
QOR_BINARY(dAtan2pi, la_ha_ep, Atan2pi<double>)
QOR_BINARY(sAtan2pi, la_ha_ep, Atan2pi<float>)
