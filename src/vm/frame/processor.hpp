// What a register holds and what the processor does with it: all that the vectors of lanes.hpp know of SSE, but for the
// conversions and shuffles there.
#pragma once
#include <immintrin.h>

// Formulas are put together in the frame's loop. Sanitizers make that code so long that the compiler takes minutes, so
// their builds call the pieces.
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
#define QOR_INLINE inline
#define QOR_INLINE_LAMBDA
#define QOR_FLATTEN
#else
// always_inline holds even at low optimization levels, so the small wrappers below leave no calls
// inside the frame's loop.
#define QOR_INLINE [[gnu::always_inline]] inline
#define QOR_INLINE_LAMBDA __attribute__((always_inline))
// Only the attribute's name, without brackets: it has to stand inside [[ ]], which is still valid
// when a sanitizer build leaves the macro empty.
#define QOR_FLATTEN gnu::flatten
#endif

namespace qor::vm {

inline constexpr int register_bytes = 16;

// Declared but not defined, so an element type other than the two below fails to compile.
template <class T>
struct Processor;
template <>
struct Processor<float> {
  using Register = __m128;
  QOR_INLINE static Register load(const float* from) { return _mm_loadu_ps(from); }
  // The address must be a multiple of 16, or the processor faults; `load` takes any address.
  QOR_INLINE static Register aligned(const float* from) { return _mm_load_ps(from); }
  QOR_INLINE static void store(float* to, Register x) { return _mm_storeu_ps(to, x); }
  QOR_INLINE static Register bit_and(Register a, Register b) { return _mm_and_ps(a, b); }
  QOR_INLINE static Register bit_or(Register a, Register b) { return _mm_or_ps(a, b); }
  QOR_INLINE static Register bit_xor(Register a, Register b) { return _mm_xor_ps(a, b); }
  // The complement is taken of the first operand: ~a & b. With only the sign bits set in `a`, the
  // result is the absolute value of `b`.
  QOR_INLINE static Register and_not(Register a, Register b) { return _mm_andnot_ps(a, b); }
  // Takes `a` where the mask's sign bit is set and `b` elsewhere. The instruction wants them the
  // other way round, hence the swap. The mask's other bits do not count.
  QOR_INLINE static Register select(Register mask, Register a, Register b) { return _mm_blendv_ps(b, a, mask); }
  // "Not less or equal" instead of "greater": a lane with a NaN on either side also comes out
  // true.
  QOR_INLINE static Register above(Register a, Register b) { return _mm_cmpnle_ps(a, b); }
  QOR_INLINE static Register unordered(Register a, Register b) { return _mm_cmpunord_ps(a, b); }
  // With a NaN in either operand the second one is returned: max(NaN, 1) is 1, but max(1, NaN) is
  // NaN. The order of operands therefore matters, and `min` behaves alike.
  QOR_INLINE static Register max(Register a, Register b) { return _mm_max_ps(a, b); }
  QOR_INLINE static Register min(Register a, Register b) { return _mm_min_ps(a, b); }
  QOR_INLINE static Register sqrt(Register x) { return _mm_sqrt_ps(x); }
  // Bit i is the sign of lane i, so four lanes give 0 to 15. Negative zero counts as set.
  QOR_INLINE static int signs(Register x) { return _mm_movemask_ps(x); }
  // The rounding mode is encoded in the instruction itself and must be known at compile time,
  // hence a template parameter.
  template <int control>
  QOR_INLINE static Register round(Register x) {
    return _mm_round_ps(x, control);
  }
};
template <>
struct Processor<double> {
  using Register = __m128d;
  QOR_INLINE static Register load(const double* from) { return _mm_loadu_pd(from); }
  QOR_INLINE static Register aligned(const double* from) { return _mm_load_pd(from); }
  QOR_INLINE static void store(double* to, Register x) { return _mm_storeu_pd(to, x); }
  QOR_INLINE static Register bit_and(Register a, Register b) { return _mm_and_pd(a, b); }
  QOR_INLINE static Register bit_or(Register a, Register b) { return _mm_or_pd(a, b); }
  QOR_INLINE static Register bit_xor(Register a, Register b) { return _mm_xor_pd(a, b); }
  QOR_INLINE static Register and_not(Register a, Register b) { return _mm_andnot_pd(a, b); }
  QOR_INLINE static Register select(Register mask, Register a, Register b) { return _mm_blendv_pd(b, a, mask); }
  QOR_INLINE static Register above(Register a, Register b) { return _mm_cmpnle_pd(a, b); }
  QOR_INLINE static Register unordered(Register a, Register b) { return _mm_cmpunord_pd(a, b); }
  QOR_INLINE static Register max(Register a, Register b) { return _mm_max_pd(a, b); }
  QOR_INLINE static Register min(Register a, Register b) { return _mm_min_pd(a, b); }
  QOR_INLINE static Register sqrt(Register x) { return _mm_sqrt_pd(x); }
  // Two lanes give 0 to 3: {-1.0, 2.0}, lowest lane first, gives 1.
  QOR_INLINE static int signs(Register x) { return _mm_movemask_pd(x); }
  template <int control>
  QOR_INLINE static Register round(Register x) {
    return _mm_round_pd(x, control);
  }
};

}  // namespace qor::vm
