// a^b for an array and one exponent. Many exponents have a function of their own, which then does the work.
#include "vm/kernels/pow/signs.hpp"

namespace qor::vm {
namespace {

// Raises an array to one exponent, looking for a cheaper way first. The functions made by POWX
// pack their arguments into Arrays, and `powx` offers them to `simple_exponent`, which may fill
// the results with products, copies or the kernels of other functions. Only when that returns
// false does the general kernel run, with the exponent held in PowerOfArray. The slot carries the
// accuracy level along, since it decides which shortcuts are allowed.
template <class Formula>
struct PowerOfArray : AnySign<Rules::powx, Formula> {
  using In = typename Formula::In;
  using Base = AnySign<Rules::powx, Formula>;
  In exponent;

  explicit PowerOfArray(In exponent) : exponent(exponent) {}
  QOR_INLINE auto vector(auto a, auto& r) const { return Formula::value(a, decltype(a)(exponent), r); }
  // AnySign looks at the bases alone, so `a` merely fills the place of the exponents.
  QOR_INLINE static auto unusual(const auto& a) { return Base::unusual(a, a); }
  QOR_INLINE auto wide(const auto& flagged, const auto& a, auto& r) const {
    return Base::wide(flagged, a, std::remove_cvref_t<decltype(a)>(exponent), r);
  }
  int lane(In a, In& r) const { return power_lane<Rules::powx>(a, exponent, r); }
};

// a^0 is 1 for every a, NaN and zero included, as in C's pow, so the input plays no part.
template <class T>
struct Ones : Kernel<T> {
  QOR_INLINE static void vector(auto, auto& r) { r = T(1); }
};
template <class T>
struct Copy : Kernel<T> {
  QOR_INLINE static void vector(auto a, auto& r) { r = a; }
};
// a a ... a, multiplied from the left.
template <class T>
struct Product : Kernel<T> {
  int factors;
  explicit Product(int factors) : factors(factors) {}
  // Needs at least 2 factors, since it starts from a square: 2 skip the loop, and 5 run it for i =
  // 2, 3, 4.
  QOR_INLINE void vector(auto a, auto& r) const {
    auto product = a * a;
    for (int i = 2; i < factors; ++i) product *= a;
    r = product;
  }
};

// The arrays of a call. A contiguous call goes to contiguous kernels.
template <class T>
struct Arrays {
  // POWX and `simple_exponent` fill these fields by position, so their order matters.
  int n;
  const T* a;
  int inca;
  T* r;
  int incr;
  bool contiguous;

  template <class K, class... Scalars>
  void run(Scalars... scalars) const {
    using namespace detail;
    constexpr Name name = sizeof(T) == 4 ? "vsPowx" : "vdPowx";
    if (contiguous)
      call<K, name>(n, std::array{dense(a)}, std::array{dense(r)}, scalars...);
    else
      call<K, name>(n, std::array{strided(a, inca)}, std::array{strided(r, incr)}, scalars...);
  }
  template <class Unit, class Strided>
  void hand_to(const Unit& unit, const Strided& strided, int slot) const {
    if (contiguous)
      unit[slot](n, a, r);
    else
      strided[slot](n, a, inca, r, incr);
  }
};

// Handles exponents that need no general power. LA and EP take more of them than HA, EP roots of third degree too.
template <class T>
bool simple_exponent(const Arrays<T>& arrays, T b, int slot) {
  const bool low = slot != 1, fast = slot == 2;
#define HAND_TO(F)                                                                   \
  [&] {                                                                              \
    if constexpr (sizeof(T) == 4) {                                                  \
      arrays.hand_to(qor_zem_kernel_s##F##_ttab, qor_zem_kernel_s##F##I_ttab, slot); \
    } else {                                                                         \
      arrays.hand_to(qor_zem_kernel_d##F##_ttab, qor_zem_kernel_d##F##I_ttab, slot); \
    }                                                                                \
  }()
  // A NaN exponent fails all these comparisons and is left to the general power.
  if (b == 0) {
    arrays.template run<Ones<T>>();
  } else if (b == 1) {
    arrays.template run<Copy<T>>();
  } else if (b == 2 || (low && b >= 3 && b <= 9 && b == int(b))) {
    // The range is tested before int(b), which would be undefined for a NaN or a huge b.
    arrays.template run<Product<T>>(int(b));
  } else if (b == -1) {
    HAND_TO(Inv);
  } else if (low && (b == -2 || b == -3 || b == -4)) {
    // For b = -3 this leaves a a a in the results, which are then inverted.
    arrays.template run<Product<T>>(int(-b));
    // In place on the results; a single result is inverted once.
    const bool single = !arrays.contiguous && arrays.incr == 0;
    // With a stride of 0 all results share one place, and inverting it n times could undo itself:
    // for n = 2 the product would come back. The minimum keeps an n of 0 as it is.
    const Arrays<T> products{
        single ? std::min(arrays.n, 1) : arrays.n, arrays.r, arrays.incr, arrays.r, arrays.incr, arrays.contiguous};
    // The exponent -1 has its own branch above, so this goes just one level deep.
    simple_exponent(products, T(-1), slot);
  } else if (b == T(0.5)) {
    HAND_TO(Sqrt);
  } else if (b == T(-0.5)) {
    HAND_TO(InvSqrt);
  } else if (b == T(1.5)) {
    HAND_TO(Pow3o2);
  } else if (fast && b == T(1) / 3) {
    HAND_TO(Cbrt);
  } else if (fast && b == -T(1) / 3) {
    HAND_TO(InvCbrt);
  } else if (fast && b == T(2) / 3) {
    HAND_TO(Pow2o3);
  } else {
    // Nothing has been written by now, so the caller can still run the general kernel.
    return false;
  }
#undef HAND_TO
  return true;
}

constexpr double below_1022 = 0x1.fefffp9;

using PowxDoubleLow = PowerOfArray<PowerInPairs<false, below_1022>>;
using PowxDoubleHigh = PowerOfArray<PowerInPairs<true, below_1022>>;
using PowxDoubleFast = PowerOfArray<PowerFastDouble>;
using PowxFloatLow = PowerOfArray<PowerLowFloat<true>>;
using PowxFloatHigh = PowerOfArray<PowerHighFloat>;
using PowxFloatFast = PowerOfArray<PowerFastFloat<true>>;

template <class K>
void powx(const Arrays<typename K::In>& arrays, typename K::In b, int slot) {
  if (!simple_exponent(arrays, b, slot)) arrays.template run<K>(b);
}

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
// Each use defines a contiguous function and a strided one, marked by I. The name of the level
// becomes the slot.
#define POWX(function, level, K)                                                                             \
  QOR_ACCURACY(function, level, K)                                                                           \
  extern "C" void zem_##function##_##level(int n, const K::In* a, K::In b, K::Out* r) {                      \
    powx<K>({n, a, 1, r, 1, true}, b, qor::vm::detail::unit_slot(#level));                                   \
  }                                                                                                          \
  extern "C" void zem_##function##I_##level(int n, const K::In* a, int inca, K::In b, K::Out* r, int incr) { \
    QOR_ENTER_UNIT(function, level, K, inca == 1 && incr == 1, (n, a, b, r))                                 \
    powx<K>({n, a, inca, r, incr, false}, b, qor::vm::detail::unit_slot(#level));                            \
  }
POWX(dPowx, la, PowxDoubleLow)
POWX(dPowx, ha, PowxDoubleHigh)
POWX(dPowx, ep, PowxDoubleFast)
POWX(sPowx, la, PowxFloatLow)
POWX(sPowx, ha, PowxFloatHigh)
POWX(sPowx, ep, PowxFloatFast)
