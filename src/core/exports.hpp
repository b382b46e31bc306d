// Declares every function of the core library as exported; a source that defines one includes this first.
#pragma once
#include <qor/threader.h>

#include <cstdint>

extern "C" {
#define QOR_CORE(result, name, parameters) [[gnu::visibility("default")]] result name parameters;
#include "core/functions.def"
}
