// Pack gathers elements of an array into a dense one, Unpack scatters them back: by increment, mask or index.
//
// Elements move as they are, whatever the floating-point environment. The last argument tells how wide the count, the
// increment, the mask words and the indices are: 32 bits when it is 1, else 64.
#include <qor/vector_math.h>

#include <cstdint>

namespace {

// Calls step(i, control value i) for all elements, with the controls' width given by the flag.
template <class Step>
void for_each_control(std::int64_t n, const void* controls, int flag, Step step) {
  const auto walk = [&](auto count, const auto* control) {
    for (std::int64_t i = 0; i < count; ++i) step(i, std::int64_t(control[i]));
  };
  if (flag == 1)
    walk(std::int32_t(n), static_cast<const std::int32_t*>(controls));
  else
    walk(n, static_cast<const std::int64_t*>(controls));
}

// Calls step(i, i * increment) for all elements.
template <class Step>
void for_each_step(std::int64_t n, std::int64_t increment, int flag, Step step) {
  if (flag == 1) n = std::int32_t(n), increment = std::int32_t(increment);
  for (std::int64_t i = 0; i < n; ++i) step(i, i * increment);
}

}  // namespace

#define PACK_KERNELS(t, T)                                                                        \
  extern "C" {                                                                                    \
  void zem_##t##PackI_la_ha_ep(std::int64_t n, const T* a, std::int64_t inca, T* y, int flag) {   \
    for_each_step(n, inca, flag, [=](std::int64_t i, std::int64_t at) { y[i] = a[at]; });         \
  }                                                                                               \
  void zem_##t##PackM_la_ha_ep(std::int64_t n, const T* a, const void* mask, T* y, int flag) {    \
    for_each_control(n, mask, flag, [=](std::int64_t i, std::int64_t set) mutable {               \
      if (set) *y++ = a[i];                                                                       \
    });                                                                                           \
  }                                                                                               \
  void zem_##t##PackV_la_ha_ep(std::int64_t n, const T* a, const void* index, T* y, int flag) {   \
    for_each_control(n, index, flag, [=](std::int64_t i, std::int64_t at) { y[i] = a[at]; });     \
  }                                                                                               \
  void zem_##t##UnpackI_la_ha_ep(std::int64_t n, const T* a, T* y, std::int64_t incy, int flag) { \
    for_each_step(n, incy, flag, [=](std::int64_t i, std::int64_t at) { y[at] = a[i]; });         \
  }                                                                                               \
  void zem_##t##UnpackM_la_ha_ep(std::int64_t n, const T* a, T* y, const void* mask, int flag) {  \
    for_each_control(n, mask, flag, [=](std::int64_t i, std::int64_t set) mutable {               \
      if (set) y[i] = *a++;                                                                       \
    });                                                                                           \
  }                                                                                               \
  void zem_##t##UnpackV_la_ha_ep(std::int64_t n, const T* a, T* y, const void* index, int flag) { \
    for_each_control(n, index, flag, [=](std::int64_t i, std::int64_t at) { y[at] = a[i]; });     \
  }                                                                                               \
  }
PACK_KERNELS(s, float)
PACK_KERNELS(d, double)
PACK_KERNELS(c, ZemComplexFloat)
PACK_KERNELS(z, ZemComplexDouble)
