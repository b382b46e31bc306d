// The frame of all vector-math kernels. A kernel is a small struct; the frame runs it over arrays:
//
//   struct Inverse : Kernel<double> {          // from doubles to doubles
//     static constexpr float ulp = 0.5;        // largest error in units of the last place, and an argument (or two)
//     static constexpr double worst = 3;       // that attains it; the accuracy test reads both
//
//     // Computes every lane and returns a mask of those that `lane` must finish; or returns nothing: there are none.
//     // QOR_INLINE brings it into the frame's loop, with all that it calls if that says the same.
//     QOR_INLINE static auto vector(auto x, auto& r) {
//       r = 1.0 / x;
//       return x == 0.0;
//     }
//     // Optional: computes flagged lanes by a longer formula, and returns the mask of those that remain.
//     static auto wide(auto flagged, auto x, auto& r);
//     // Optional: lanes that `vector` flags in any case. Registers full of them go to `wide` at once.
//     static auto unusual(auto x);
//     // Finishes one element; r holds what `vector` left. Returns its status (or nothing: it can't fail).
//     static int lane(double, double&) { return ZEM_SINGULARITY; }
//   };
//   QOR_UNARY(dInv, la_ha_ep, Inverse)         // defines zem_dInv_la_ha_ep and zem_dInvI_la_ha_ep, named vdInv in
//   reports
//
// x and r are Vec<In, N> and Vec<Out, N> for an N of the frame's choice, so `vector` is written for any N. Two
// arguments or two results are two parameters each. A kernel without `vector` is computed element by element by `lane`.
// Scalar arguments go to the kernel's constructor, and then `vector` and `lane` are ordinary members. Elements are
// reported by name, in ascending order, each at most once.
#pragma once
#include <qor/vector_math.h>

#include <algorithm>
#include <array>
#include <string_view>
#include <tuple>
#include <type_traits>

#include "vm/frame/claim.hpp"
#include "vm/frame/lanes.hpp"
#include "vm/frame/report.hpp"
#include "vm/frame/state.hpp"

namespace qor::vm {

// The floating-point environment that a kernel computes in. All exceptions are masked; the caller's environment is put
// back at the end, with the flags of the SSE unit raised meanwhile.
enum class X87 { callers, extended_precision };
enum class Sse {
  by_mode,  // to nearest; subnormal numbers count as zero if the thread's mode says so
  callers,  // the caller's rounding and treatment of subnormal numbers
  nearest,  // to nearest; the caller's treatment of subnormal numbers
  plain     // to nearest, subnormal numbers as they are
};
struct Environment {
  X87 x87 = X87::callers;
  Sse sse = Sse::by_mode;
};
inline constexpr Environment callers_environment{X87::callers, Sse::callers};

template <Environment environment>
class FloatingPoint {
 public:
  FloatingPoint() {
    constexpr std::uint16_t x87_masks = 0x3F;
    asm volatile("fnstcw %0" : "=m"(x87_));
    if constexpr (environment.x87 == X87::callers) {
      if ((x87_ & x87_masks) != x87_masks) load_x87(x87_ | x87_masks);
    } else {
      constexpr std::uint16_t precision_and_rounding = 0xF00, extended_to_nearest = 0x300;
      constexpr std::uint16_t wanted = extended_to_nearest | x87_masks, fields = precision_and_rounding | x87_masks;
      if ((x87_ & fields) != wanted) load_x87((x87_ & ~fields) | wanted);
    }
    constexpr std::uint32_t sse_masks = 0x1F80, flush = 0x8040, control = 0xFFC0;
    sse_ = _mm_getcsr();
    std::uint32_t wanted = sse_masks | (sse_ & control);
    if constexpr (environment.sse == Sse::nearest) {
      wanted = sse_masks | (sse_ & flush);
    } else if constexpr (environment.sse != Sse::callers) {
      const bool flushes = environment.sse == Sse::by_mode && (thread_mode() & ftzdaz_field) == ZEM_FTZDAZ_ON;
      wanted = sse_masks | (flushes ? flush : 0);
    }
    if ((sse_ & control) != wanted) {
      _mm_setcsr((sse_ & ~control) | wanted);
      sse_changed_ = true;
    }
  }
  ~FloatingPoint() {
    // A pending flag would stop a caller who has unmasked its exception.
    if (x87_changed_) asm volatile("fnclex\n\tfldcw %0" : : "m"(x87_));
    if (sse_changed_) _mm_setcsr(sse_ | (_mm_getcsr() & 0x3F));
  }
  FloatingPoint(const FloatingPoint&) = delete;

 private:
  void load_x87(std::uint16_t word) {
    asm volatile("fnclex\n\tfldcw %0" : : "m"(word));
    x87_changed_ = true;
  }
  std::uint16_t x87_;
  std::uint32_t sse_;
  bool x87_changed_ = false, sse_changed_ = false;
};

// How many registers a step takes side by side, if a kernel says nothing else: while one chain of operations waits, the
// others advance.
template <class T>
constexpr int usual_registers = std::is_floating_point_v<T> ? 4 : 2;  // a complex vector has two

// What most kernels begin with: the elements of arguments and results have one type. Others say In and Out themselves.
template <class T, int side_by_side = usual_registers<T>>
struct Kernel {
  using In = T;
  using Out = T;
  static constexpr int registers = side_by_side;
};

// The name that a function reports failing elements by.
template <std::size_t size>
struct Name {
  char text[size];
  consteval Name(const char (&literal)[size]) { std::copy_n(literal, size, text); }
};

namespace detail {

// An array whose elements lie `increment` apart: One for contiguous ones.
struct One {
  constexpr operator std::ptrdiff_t() const { return 1; }
};

template <class T, class Increment>
struct Array {
  using Element = std::remove_const_t<T>;
  T* base;
  [[no_unique_address]] Increment increment;

  T& operator[](std::int64_t i) const { return base[i * std::ptrdiff_t(increment)]; }
  operator Array<T, std::ptrdiff_t>() const requires std::is_same_v<Increment, One> { return {base, 1}; }

  // Elements i, i+1, ... in all lanes. Lanes behind `last` repeat it, in strided arrays.
  template <int N>
  QOR_INLINE void load(std::int64_t i, Vec<Element, N>& x, std::int64_t last = INT64_MAX) const {
    const auto at = [=](std::int64_t j) { return std::min(j, last); };
    if constexpr (std::is_same_v<Element, float> || std::is_same_v<Element, double>) {
      using Register = typename Vec<Element>::Register;
      constexpr int per = Vec<Element>::lanes;
      repeat<N>([&](auto k) {
        const std::int64_t j = i + k * per;
        if constexpr (std::is_same_v<Increment, One>) {
          x.v[k] = vm::load(base + j);
        } else {
          const auto element = [&](int l) { return (*this)[at(j + l)]; };
          if constexpr (per == 4)
            x.v[k] = Register{element(0), element(1), element(2), element(3)};
          else
            x.v[k] = Register{element(0), element(1)};
        }
      });
    } else {  // complex: split into real and imaginary parts
      using Real = typename Element::value_type;
      repeat<N>([&](auto k) {
        if constexpr (sizeof(Real) == 4) {
          const std::int64_t j = i + k * 4;
          const __m128 low = pair(at(j), at(j + 1)), high = pair(at(j + 2), at(j + 3));
          x.re.v[k] = _mm_shuffle_ps(low, high, _MM_SHUFFLE(2, 0, 2, 0));
          x.im.v[k] = _mm_shuffle_ps(low, high, _MM_SHUFFLE(3, 1, 3, 1));
        } else {
          const std::int64_t j = i + k * 2;
          const __m128d first = _mm_loadu_pd(parts(at(j))), second = _mm_loadu_pd(parts(at(j + 1)));
          x.re.v[k] = _mm_unpacklo_pd(first, second);
          x.im.v[k] = _mm_unpackhi_pd(first, second);
        }
      });
    }
  }

  template <int N>
  QOR_INLINE void store(std::int64_t i, const Vec<Element, N>& x) const {
    if constexpr (std::is_same_v<Element, float> || std::is_same_v<Element, double>) {
      constexpr int per = Vec<Element>::lanes;
      repeat<N>([&](auto k) {
        const std::int64_t j = i + k * per;
        if constexpr (std::is_same_v<Increment, One>) {
          vm::store(base + j, x.v[k]);
        } else {
          repeat<per>([&](auto l) { (*this)[j + l] = x.v[k][int(l)]; });
        }
      });
    } else {
      using Real = typename Element::value_type;
      repeat<N>([&](auto k) {
        if constexpr (sizeof(Real) == 4) {
          const std::int64_t j = i + k * 4;
          const __m128 low = _mm_unpacklo_ps(x.re.v[k], x.im.v[k]), high = _mm_unpackhi_ps(x.re.v[k], x.im.v[k]);
          if constexpr (std::is_same_v<Increment, One>) {
            _mm_storeu_ps(parts(j), low);
            _mm_storeu_ps(parts(j + 2), high);
          } else {
            _mm_storel_pi(reinterpret_cast<__m64*>(parts(j)), low);
            _mm_storeh_pi(reinterpret_cast<__m64*>(parts(j + 1)), low);
            _mm_storel_pi(reinterpret_cast<__m64*>(parts(j + 2)), high);
            _mm_storeh_pi(reinterpret_cast<__m64*>(parts(j + 3)), high);
          }
        } else {
          const std::int64_t j = i + k * 2;
          _mm_storeu_pd(parts(j), _mm_unpacklo_pd(x.re.v[k], x.im.v[k]));
          _mm_storeu_pd(parts(j + 1), _mm_unpackhi_pd(x.re.v[k], x.im.v[k]));
        }
      });
    }
  }

 private:
  QOR_INLINE auto* parts(std::int64_t i) const {
    using Real = typename Element::value_type;
    return reinterpret_cast<std::conditional_t<std::is_const_v<T>, const Real, Real>*>(&(*this)[i]);
  }
  // Two complex floats side by side.
  QOR_INLINE __m128 pair(std::int64_t i, std::int64_t j) const {
    if constexpr (std::is_same_v<Increment, One>) return _mm_loadu_ps(parts(i));
    const __m128 first = _mm_castsi128_ps(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(parts(i))));
    return _mm_loadh_pi(first, reinterpret_cast<const __m64*>(parts(j)));
  }
};

template <class T>
using Strided = Array<T, std::ptrdiff_t>;

template <class K>
constexpr int registers_of = [] {
  if constexpr (requires { K::registers; })
    return K::registers;
  else
    return usual_registers<typename K::In>;
}();
// How many registers `wide` takes side by side.
template <class K>
constexpr int wide_registers_of = [] {
  if constexpr (requires { K::wide_registers; })
    return K::wide_registers;
  else
    return 1;
}();
template <class K>
constexpr Environment environment_of = [] {
  if constexpr (requires { K::environment; })
    return K::environment;
  else
    return Environment{};
}();

template <std::size_t count>
using Indices = std::make_index_sequence<count>;

// Calls f(arguments..., results...) with the elements of two arrays.
template <class F, class X, std::size_t I, class Y, std::size_t O>
QOR_INLINE decltype(auto) spread(F&& f, const std::array<X, I>& x, std::array<Y, O>& y) {
  return [&]<std::size_t... i, std::size_t... o>(std::index_sequence<i...>, std::index_sequence<o...>)
      QOR_INLINE_LAMBDA->decltype(auto) {
    return f(x[i]..., y[o]...);
  }
  (Indices<I>{}, Indices<O>{});
}

// Whether K has `vector`, for I arguments and O results.
template <class K, std::size_t I, std::size_t O>
constexpr bool has_vector = requires(const K& k, Vec<typename K::In> x, Vec<typename K::Out> y) {
  requires(I + O != 2 || requires { k.vector(x, y); });
  requires(I != 2 || requires { k.vector(x, x, y); });
  requires(O != 2 || requires { k.vector(x, y, y); });
};

// Whether `unusual` tells what `vector` leaves to `wide`.
template <class K, std::size_t I, std::size_t O>
constexpr bool has_unusual = requires(const K& k, Vec<typename K::In> x, Vec<typename K::Out> y) {
  requires(I + O != 2 || requires { k.wide(k.unusual(x), x, y); });
  requires(I != 2 || requires { k.wide(k.unusual(x, x), x, x, y); });
  requires(O != 2 || requires { k.wide(k.unusual(x), x, y, y); });
};

template <class T, int N>
QOR_INLINE T get(const Vec<T, N>& x, int lane) {
  if constexpr (requires { x.re; })
    return {get(x.re, lane), get(x.im, lane)};
  else
    return x.v[lane / Vec<T>::lanes][lane % Vec<T>::lanes];
}
template <class T, int N>
QOR_INLINE void set(Vec<T, N>& x, int lane, std::type_identity_t<T> value) {
  if constexpr (requires { x.re; })
    set(x.re, lane, value.real()), set(x.im, lane, value.imag());
  else
    x.v[lane / Vec<T>::lanes][lane % Vec<T>::lanes] = value;
}

template <class T>
constexpr Array<T, One> dense(T* base) {
  return {base, {}};
}
template <class T>
constexpr Strided<T> strided(T* base, int increment) {
  return {base, increment};
}

// Lets `lane` finish element i and reports it if it failed; y ends as what belongs into the caller's array.
template <class K, Name name, std::size_t I, std::size_t O>
void finish(const K& k, std::int64_t i, const std::array<typename K::In, I>& x, std::array<typename K::Out, O>& y,
            const std::array<Strided<const typename K::In>, I>& a, const std::array<Strided<typename K::Out>, O>& r) {
  using Out = typename K::Out;
  const auto lane = [&](auto&&... all) { return k.lane(all...); };
  if constexpr (std::is_void_v<decltype(spread(lane, x, y))>) {
    spread(lane, x, y);
  } else {
    const int status = spread(lane, x, y);
    if (status == ZEM_OK) return;
    // A callback may look at the caller's array, and change it there.
    for (std::size_t o = 0; o < O; ++o) r[o][i] = y[o];
    FailedElement failed{status, i, a[0].base, sizeof(typename K::In), name.text, {x[0], x[I - 1]}, {y[0], y[O - 1]}};
    if (handle_failure(failed)) {
      for (std::size_t o = O; o-- > 0;) {
        if constexpr (std::is_floating_point_v<Out>)
          r[o][i] = Out(failed.results[o].real());
        else
          r[o][i] = Out(failed.results[o]);
      }
    }
    for (std::size_t o = 0; o < O; ++o) y[o] = r[o][i];
  }
}

// A step of some registers with all that the hot loop leaves out: flagged lanes, and with one register a partial group.
// Returns whether it met flagged lanes.
template <class K, Name name, int registers, std::size_t I, std::size_t O>
QOR_INLINE bool careful_step(const K& k, std::int64_t i, std::int64_t n,
                             const std::array<Strided<const typename K::In>, I>& a,
                             const std::array<Strided<typename K::Out>, O>& r) {
  using In = typename K::In;
  using Out = typename K::Out;
  constexpr int lanes = Vec<In, registers>::lanes;
  const int live = registers == 1 && n - i < lanes ? int(n - i) : lanes;
  std::array<Vec<In, registers>, I> x;
  std::array<Vec<Out, registers>, O> y{};
  // Elements that lie side by side move as registers. The hot loops know this beforehand.
  repeat<I>([&](auto j) {
    if (live == lanes && a[j].increment == 1)
      dense(a[j].base).load(i, x[j]);
    else
      a[j].load(i, x[j], n - 1);
  });
  bool flagged = false;
  const auto vector = [&](auto&&... all) QOR_INLINE_LAMBDA { return k.vector(all...); };
  if constexpr (std::is_void_v<decltype(spread(vector, x, y))>) {
    spread(vector, x, y);
  } else {
    const auto mask = [&] {
      if constexpr (has_unusual<K, I, O>) {
        const auto unusual = std::apply([&](const auto&... all) { return k.unusual(all...); }, x);
        if (all(unusual)) return unusual;
      }
      return spread(vector, x, y);
    }();
    flagged = any(mask);
    const auto wide = [&](auto&... all) {
      if constexpr (requires { k.wide(mask, all...); })
        return flagged ? k.wide(mask, all...) : mask;
      else
        return mask;
    };
    if (unsigned left = lane_bits(spread(wide, x, y)) & ((1u << live) - 1)) {
      const auto from = x;  // copies whose lanes can be picked, so that x and y needn't lie in memory
      auto to = y;
      for (; left; left &= left - 1) {
        const int l = __builtin_ctz(left);
        std::array<In, I> arguments;
        std::array<Out, O> results;
        for (std::size_t j = 0; j < I; ++j) arguments[j] = get(from[j], l);
        for (std::size_t j = 0; j < O; ++j) results[j] = get(to[j], l);
        finish<K, name, I, O>(k, i + l, arguments, results, a, r);
        for (std::size_t j = 0; j < O; ++j) set(to[j], l, results[j]);
      }
      y = to;
    }
  }
  if (live == lanes) {
    repeat<O>([&](auto j) {
      if (r[j].increment == 1)
        dense(r[j].base).store(i, y[j]);
      else
        r[j].store(i, y[j]);
    });
  } else {
    repeat<lanes>([&](auto l) {
      if (l < live) {
        for (std::size_t j = 0; j < O; ++j) r[j][i + l] = get(y[j], l);
      }
    });
  }
  return flagged;
}

// Elements [i, end) of n. Goes on while it meets flagged lanes, since they often come together, and returns where it
// stopped. The kernel comes by value, so that the hot loop's own can stay in registers.
template <class K, Name name, std::size_t I, std::size_t O>
[[gnu::noinline]] std::int64_t carefully(const K k, std::int64_t i, std::int64_t end, std::int64_t n,
                                         const std::array<Strided<const typename K::In>, I>& a,
                                         const std::array<Strided<typename K::Out>, O>& r) {
  constexpr int lanes = Vec<typename K::In>::lanes, registers = wide_registers_of<K>;
  for (bool more = false; i < end || (more && i < n);) {
    if (registers > 1 && n - i >= registers * lanes) {
      more = careful_step<K, name, registers, I, O>(k, i, n, a, r);
      i += registers * lanes;
    } else {
      more = careful_step<K, name, 1, I, O>(k, i, n, a, r);
      i += lanes;
    }
  }
  return i;
}

// All elements, inside the kernel's environment. Never inlined, so that no arithmetic moves out of it.
template <class K, Name name, class A, std::size_t I, class R, std::size_t O, class... Scalars>
[[gnu::noinline, QOR_FLATTEN]] void run(std::int64_t n, const std::array<A, I> a, const std::array<R, O> r,
                                        Scalars... scalars) {
  using In = typename K::In;
  using Out = typename K::Out;
  const K k = K(scalars...);
  std::array<Strided<const In>, I> any_a;
  std::array<Strided<Out>, O> any_r;
  for (std::size_t j = 0; j < I; ++j) any_a[j] = a[j];
  for (std::size_t j = 0; j < O; ++j) any_r[j] = r[j];

  if constexpr (has_vector<K, I, O>) {
    const auto vector = [&](auto&&... all) QOR_INLINE_LAMBDA { return k.vector(all...); };
    std::int64_t i = 0;
    const auto in_steps = [&](auto registers) QOR_INLINE_LAMBDA {
      constexpr int lanes = registers * Vec<In>::lanes;
      const std::int64_t last = n - lanes;
      while (i <= last) {
        bool flagged = false;
        // No call in this loop: the constants stay in registers.
        for (; i <= last; i += lanes) {
          std::array<Vec<In, registers>, I> x;
          std::array<Vec<Out, registers>, O> y;
          repeat<I>([&](auto j) { a[j].load(i, x[j]); });
          if constexpr (std::is_void_v<decltype(spread(vector, x, y))>) {
            spread(vector, x, y);
          } else if (any(spread(vector, x, y))) [[unlikely]] {
            flagged = true;
            break;
          }
          repeat<O>([&](auto j) { r[j].store(i, y[j]); });
        }
        if (flagged) i = carefully<K, name, I, O>(k, i, i + lanes, n, any_a, any_r);
      }
    };
    in_steps(std::integral_constant<int, registers_of<K>>());
    if constexpr (registers_of < K >> 1) in_steps(std::integral_constant<int, 1>());
    if (i < n) carefully<K, name, I, O>(k, i, n, n, any_a, any_r);
  } else {
    for (std::int64_t i = 0; i < n; ++i) {
      std::array<In, I> x;
      std::array<Out, O> y{};
      for (std::size_t j = 0; j < I; ++j) x[j] = a[j][i];
      finish<K, name, I, O>(k, i, x, y, any_a, any_r);
      for (std::size_t j = 0; j < O; ++j) r[j][i] = y[j];
    }
  }
}

// One call of K, from the setting of its environment to its end.
template <class K, Name name = "", class A, std::size_t I, class R, std::size_t O, class... Scalars>
void call(int n, const std::array<A, I>& a, const std::array<R, O>& r, Scalars... scalars) {
  const FloatingPoint<environment_of<K>> environment;
  run<K, name>(n, a, r, scalars...);
}

// K with one number in place of its first or second array.
template <class K, bool first>
struct WithNumber : K {
  typename K::In number;
  explicit WithNumber(typename K::In number) : number(number) {}
  QOR_INLINE void vector(auto x, auto& r) const {
    const decltype(x) same(number);
    first ? K::vector(same, x, r) : K::vector(x, same, r);
  }
};
// An array and a number that increment 0 repeats: for kernels that only compute, loads would take most of the time.
// Returns false where that isn't asked for.
template <class K>
bool call_with_number(int n, const typename K::In* a, int inca, const typename K::In* b, int incb, typename K::Out* r,
                      int incr) {
  constexpr bool computes_only = std::is_floating_point_v<typename K::In> && !requires { &K::lane; };
  if constexpr (computes_only) {
    if (n <= 0 || incr != 1) return false;
    if (inca == 1 && incb == 0)
      return call<WithNumber<K, false>>(n, std::array{dense(a)}, std::array{dense(r)}, *b), true;
    if (inca == 0 && incb == 1)
      return call<WithNumber<K, true>>(n, std::array{dense(b)}, std::array{dense(r)}, *a), true;
  }
  return false;
}

// The slot through which a strided kernel of these levels enters the unit kernel when all increments are 1.
constexpr int unit_slot(std::string_view levels) {
  if (levels == "la" || levels == "la_ep") return 0;
  return levels == "ep" ? 2 : 1;
}
template <class K>
constexpr Claim claim_of = [] {
  Claim claim;
  if constexpr (requires { K::ulp; }) claim.ulp = K::ulp;
  if constexpr (requires { K::worst[1]; })
    claim.at[0] = K::worst[0], claim.at[1] = K::worst[1];
  else if constexpr (requires { K::worst; })
    claim.at[0] = K::worst;
  return claim;
}();
// A kernel with a member `always_strided` never does.
template <class K>
constexpr bool enters_unit_kernel = !requires {
  K::always_strided;
};

}  // namespace detail
}  // namespace qor::vm

// Each defines the kernel zem_<function>_<levels> and its strided form zem_<function>I_<levels>, which report failing
// elements as v<function>. The macros that end in UNIT and STRIDED define one of them, for functions whose strided form
// computes otherwise; it then reports as v<function>I.
#define QOR_BOTH(form, function, levels, K) \
  form##_UNIT(function, levels, K) form##_AS("v" #function, function, levels, K)
#define QOR_UNARY_STRIDED(function, levels, K) QOR_UNARY_AS("v" #function "I", function, levels, K)
#define QOR_BINARY_STRIDED(function, levels, K) QOR_BINARY_AS("v" #function "I", function, levels, K)
#define QOR_UNARY(function, levels, K) QOR_BOTH(QOR_UNARY, function, levels, K)             /* (a, r) */
#define QOR_BINARY(function, levels, K) QOR_BOTH(QOR_BINARY, function, levels, K)           /* (a, b, r) */
#define QOR_TWO_RESULTS(function, levels, K) QOR_BOTH(QOR_TWO_RESULTS, function, levels, K) /* (a, r1, r2) */
#define QOR_SCALAR(function, levels, K) QOR_BOTH(QOR_SCALAR, function, levels, K)           /* (a, one number, r) */

#define QOR_ENTER_UNIT(function, levels, K, all_one, arguments)                                          \
  if constexpr (qor::vm::detail::enters_unit_kernel<K>) {                                                \
    if (all_one) return qor_zem_kernel_##function##_ttab[qor::vm::detail::unit_slot(#levels)] arguments; \
  }

// What the accuracy test reads.
#define QOR_ACCURACY(function, levels, K) \
  extern "C" const qor::vm::Claim zem_##function##_##levels##_claim = qor::vm::detail::claim_of<K>;

#define QOR_UNARY_UNIT(function, levels, K)                                     \
  QOR_ACCURACY(function, levels, K)                                             \
  extern "C" void zem_##function##_##levels(int n, const K::In* a, K::Out* r) { \
    using namespace qor::vm::detail;                                            \
    call<K, "v" #function>(n, std::array{dense(a)}, std::array{dense(r)});      \
  }
#define QOR_UNARY_AS(name, function, levels, K)                                                      \
  QOR_ACCURACY(function##I, levels, K)                                                               \
  extern "C" void zem_##function##I_##levels(int n, const K::In* a, int inca, K::Out* r, int incr) { \
    using namespace qor::vm::detail;                                                                 \
    QOR_ENTER_UNIT(function, levels, K, inca == 1 && incr == 1, (n, a, r))                           \
    call<K, name>(n, std::array{strided(a, inca)}, std::array{strided(r, incr)});                    \
  }
#define QOR_BINARY_UNIT(function, levels, K)                                                    \
  QOR_ACCURACY(function, levels, K)                                                             \
  extern "C" void zem_##function##_##levels(int n, const K::In* a, const K::In* b, K::Out* r) { \
    using namespace qor::vm::detail;                                                            \
    call<K, "v" #function>(n, std::array{dense(a), dense(b)}, std::array{dense(r)});            \
  }
#define QOR_BINARY_AS(name, function, levels, K)                                                                   \
  QOR_ACCURACY(function##I, levels, K)                                                                             \
  extern "C" void zem_##function##I_##levels(int n, const K::In* a, int inca, const K::In* b, int incb, K::Out* r, \
                                             int incr) {                                                           \
    using namespace qor::vm::detail;                                                                               \
    QOR_ENTER_UNIT(function, levels, K, inca == 1 && incb == 1 && incr == 1, (n, a, b, r))                         \
    if (call_with_number<K>(n, a, inca, b, incb, r, incr)) return;                                                 \
    call<K, name>(n, std::array{strided(a, inca), strided(b, incb)}, std::array{strided(r, incr)});                \
  }
#define QOR_TWO_RESULTS_UNIT(function, levels, K)                                            \
  QOR_ACCURACY(function, levels, K)                                                          \
  extern "C" void zem_##function##_##levels(int n, const K::In* a, K::Out* r1, K::Out* r2) { \
    using namespace qor::vm::detail;                                                         \
    call<K, "v" #function>(n, std::array{dense(a)}, std::array{dense(r1), dense(r2)});       \
  }
#define QOR_TWO_RESULTS_AS(name, function, levels, K)                                                           \
  extern "C" void zem_##function##I_##levels(int n, const K::In* a, int inca, K::Out* r1, int inc1, K::Out* r2, \
                                             int inc2) {                                                        \
    using namespace qor::vm::detail;                                                                            \
    QOR_ENTER_UNIT(function, levels, K, inca == 1 && inc1 == 1 && inc2 == 1, (n, a, r1, r2))                    \
    call<K, name>(n, std::array{strided(a, inca)}, std::array{strided(r1, inc1), strided(r2, inc2)});           \
  }
#define QOR_SCALAR_UNIT(function, levels, K)                                             \
  QOR_ACCURACY(function, levels, K)                                                      \
  extern "C" void zem_##function##_##levels(int n, const K::In* a, K::In b, K::Out* r) { \
    using namespace qor::vm::detail;                                                     \
    call<K, "v" #function>(n, std::array{dense(a)}, std::array{dense(r)}, b);            \
  }
#define QOR_SCALAR_AS(name, function, levels, K)                                                              \
  extern "C" void zem_##function##I_##levels(int n, const K::In* a, int inca, K::In b, K::Out* r, int incr) { \
    using namespace qor::vm::detail;                                                                          \
    QOR_ENTER_UNIT(function, levels, K, inca == 1 && incr == 1, (n, a, b, r))                                 \
    call<K, name>(n, std::array{strided(a, inca)}, std::array{strided(r, incr)}, b);                          \
  }
