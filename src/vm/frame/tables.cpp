// The exported dispatch tables and entry points of all vector-math functions, made from the list of functions. Macros
// put the names together, so that no search finds them whole. The way of a call:
//
//   _zemdExp(n, a, r)            ENTRY below: calls what stands in
//   qor_zem_kernel_dExp_ttab[1]  TABLE below: the slot of high accuracy, which holds
//   zem_dExp_ha(n, a, r)         QOR_UNARY(dExp, ha, ExpDoubleHigh) at the end of kernels/explog/exp.cpp
//   call, run                    kernel.hpp: the floating-point environment, and the loop over the arrays with
//   ExpDoubleHigh::vector        the formula. Lanes that it flags go on in SlowPath, to
//   ExpDoubleHigh::wide, lane    and those that fail to handle_failure in report.cpp
//
// The tables lie back to back in the order of the list, first all unit forms, then all strided ones: 48 bytes each, the
// three kernels and right behind them the three cost figures.
#include <qor/vector_math.h>

extern "C" {

#define KERNEL(function, level, parameters) [[gnu::visibility("hidden")]] void zem_##function##_##level parameters;
#define KERNELS_la_ha_ep(function, parameters) KERNEL(function, la_ha_ep, parameters)
#define KERNELS_la_ha(function, parameters) KERNEL(function, la_ha, parameters) KERNEL(function, ep, parameters)
#define KERNELS_la_ep(function, parameters) KERNEL(function, la_ep, parameters) KERNEL(function, ha, parameters)
#define KERNELS_each(function, parameters) \
  KERNEL(function, la, parameters) KERNEL(function, ha, parameters) KERNEL(function, ep, parameters)

#define SLOTS_la_ha_ep(function) zem_##function##_la_ha_ep, zem_##function##_la_ha_ep, zem_##function##_la_ha_ep
#define SLOTS_la_ha(function) zem_##function##_la_ha, zem_##function##_la_ha, zem_##function##_ep
#define SLOTS_la_ep(function) zem_##function##_la_ep, zem_##function##_ha, zem_##function##_la_ep
#define SLOTS_each(function) zem_##function##_la, zem_##function##_ha, zem_##function##_ep

// The exception of the list, sCospi: a shared kernel whose strided form is three.
#define UNIT_LEVELS_la_ha_ep la_ha_ep
#define UNIT_LEVELS_la_ha la_ha
#define UNIT_LEVELS_la_ep la_ep
#define UNIT_LEVELS_each each
#define UNIT_LEVELS_la_ep_strided_each la_ep
#define STRIDED_LEVELS_la_ha_ep la_ha_ep
#define STRIDED_LEVELS_la_ha la_ha
#define STRIDED_LEVELS_la_ep la_ep
#define STRIDED_LEVELS_each each
#define STRIDED_LEVELS_la_ep_strided_each each
#define JOIN_(a, b) a##b
#define JOIN(a, b) JOIN_(a, b)

#define PLACED [[gnu::visibility("default"), gnu::no_reorder, gnu::section(".data.zem")]]
#define TABLE(function, parameters, levels, la, ha, ep)                                \
  JOIN(KERNELS_, levels)                                                               \
  (function, parameters) PLACED alignas(16) void(*qor_zem_kernel_##function##_ttab[3]) \
      parameters = {JOIN(SLOTS_, levels)(function)};                                   \
  PLACED alignas(4) float qor_zem_kernel_##function##_ctab[3] = {la, ha, ep};

#define QOR_FUNCTION(t, F, form, levels, la, ha, ep) \
  TABLE(t##F, QOR_FORM_##form(QOR_TYPE_##t, QOR_REAL_##t), UNIT_LEVELS_##levels, la, ha, ep)
#define QOR_PACK(t, F, form) TABLE(t##F, QOR_KERNEL_##form(QOR_TYPE_##t), la_ha_ep, 1111.0f, 1111.0f, 1111.0f)
#include <qor/vector_math_functions.def>
#undef QOR_FUNCTION
#undef QOR_PACK

#define QOR_FUNCTION(t, F, form, levels, la, ha, ep) \
  TABLE(t##F##I, QOR_FORMI_##form(QOR_TYPE_##t, QOR_REAL_##t), STRIDED_LEVELS_##levels, la, ha, ep)
#define QOR_PACK(t, F, form)
#include <qor/vector_math_functions.def>
#undef QOR_FUNCTION
#undef QOR_PACK

// An entry point enters the kernel that stands in its slot when it is called.
#define ARGUMENTS_unary (n, a, r)
#define ARGUMENTS_to_real (n, a, r)
#define ARGUMENTS_from_real (n, a, r)
#define ARGUMENTS_binary (n, a, b, r)
#define ARGUMENTS_scalar (n, a, b, r)
#define ARGUMENTS_two_results (n, a, r1, r2)
#define ARGUMENTS_linear_fraction (n, a, b, scalea, shifta, scaleb, shiftb, r)
#define ARGUMENTSI_unary (n, a, inca, r, incr)
#define ARGUMENTSI_to_real (n, a, inca, r, incr)
#define ARGUMENTSI_from_real (n, a, inca, r, incr)
#define ARGUMENTSI_binary (n, a, inca, b, incb, r, incr)
#define ARGUMENTSI_scalar (n, a, inca, b, r, incr)
#define ARGUMENTSI_two_results (n, a, inca, r1, inc1, r2, inc2)
#define ARGUMENTSI_linear_fraction (n, a, inca, b, incb, scalea, shifta, scaleb, shiftb, r, incr)
#define ARGUMENTS_pack_increment (n, a, inca, y, 1)
#define ARGUMENTS_pack_mask (n, a, mask, y, 1)
#define ARGUMENTS_pack_index (n, a, index, y, 1)
#define ARGUMENTS_unpack_increment (n, a, y, incy, 1)
#define ARGUMENTS_unpack_mask (n, a, y, mask, 1)
#define ARGUMENTS_unpack_index (n, a, y, index, 1)

#define ENTRY(name, function, slot, parameters, arguments) \
  [[gnu::visibility("default")]] void name parameters { qor_zem_kernel_##function##_ttab[slot] arguments; }
#define ENTRIES(t, function, parameters, arguments)                       \
  ENTRY(QOR_LOW_##t(_zem##function), function, 0, parameters, arguments)  \
  ENTRY(_zem##function, function, 1, parameters, arguments)               \
  ENTRY(QOR_FAST_##t(_zem##function), function, 2, parameters, arguments) \
  [[gnu::visibility("default"), gnu::alias("_zem" #function)]] void _zem##function##_HA parameters;

#define QOR_FUNCTION(t, F, form, levels, la, ha, ep)                              \
  ENTRIES(t, t##F, QOR_FORM_##form(QOR_TYPE_##t, QOR_REAL_##t), ARGUMENTS_##form) \
  ENTRIES(t, t##F##I, QOR_FORMI_##form(QOR_TYPE_##t, QOR_REAL_##t), ARGUMENTSI_##form)
#define QOR_PACK(t, F, form) ENTRIES(t, t##F, QOR_FORM_##form(QOR_TYPE_##t, QOR_REAL_##t), ARGUMENTS_##form)
#include <qor/vector_math_functions.def>

}  // extern "C"
