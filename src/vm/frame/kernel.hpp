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
//     // Finishes one element; r holds what `vector` left. Returns its status (or nothing: it can't fail).
//     static int lane(double, double&) { return ZEM_SINGULARITY; }
//   };
//   QOR_UNARY(dInv, la_ha_ep, Inverse)         // defines zem_dInv_la_ha_ep and zem_dInvI_la_ha_ep; reports say "vdInv"
//
// x and r are Vec<In, N> and Vec<Out, N> for an N of the frame's choice, so `vector` is written for any N. Two
// arguments or two results are two parameters each. A kernel without `vector` is computed element by element by `lane`.
// Scalar arguments go to the kernel's constructor, and then `vector` and `lane` are ordinary members. Elements are
// reported by name, in ascending order, each at most once.
//
// A kernel may also have
//   wide(flagged, x, r)     computes flagged lanes by a longer formula, and returns the mask of those that remain
//   unusual(x)              lanes that `vector` flags in any case: registers full of them go to `wide` at once
//   registers               how many registers `vector` takes side by side, and
//   wide_registers          the same for `wide`
//   environment             of floating point, if it isn't the thread's mode that decides
//   parts_alike             true if `vector` treats both parts of complex numbers alike: the hot loop then leaves them
//                           as they lie in memory, so that x.re and x.im hold parts of either kind
//   always_strided          true if the strided form doesn't enter the unit form for increments of 1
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

  // Elements i, i+1, ... in all lanes. Those behind `last` repeat it; `store` leaves them out. The parts of complex
  // numbers are sorted into real and imaginary ones, or left as they lie.
  template <bool sorted = true, int N>
  QOR_INLINE void load(std::int64_t i, Vec<Element, N>& x, std::int64_t last = INT64_MAX) const {
    const auto at = [=](std::int64_t j) { return std::min(j, last); };
    if constexpr (std::is_same_v<Element, float> || std::is_same_v<Element, double>) {
      using Register = typename Vec<Element>::Register;
      constexpr int per = Vec<Element>::lanes;
      repeat<N>([&](auto k) {
        const std::int64_t j = i + k * per;
        const auto element = [&](int l) { return (*this)[at(j + l)]; };
        if (std::is_same_v<Increment, One> && j + per - 1 <= last)
          x.v[k] = vm::load(base + j);
        else if constexpr (per == 4)
          x.v[k] = Register{element(0), element(1), element(2), element(3)};
        else
          x.v[k] = Register{element(0), element(1)};
      });
    } else {
      using Real = typename Element::value_type;
      repeat<N>([&](auto k) {
        auto &low = x.re.v[k], &high = x.im.v[k];
        if constexpr (sizeof(Real) == 4) {
          const std::int64_t j = i + k * 4;
          low = pair(at(j), at(j + 1)), high = pair(at(j + 2), at(j + 3));
        } else {
          const std::int64_t j = i + k * 2;
          low = _mm_loadu_pd(parts(at(j))), high = _mm_loadu_pd(parts(at(j + 1)));
        }
        if constexpr (sorted) separate(low, high);
      });
    }
  }

  template <bool sorted = true, int N>
  QOR_INLINE void store(std::int64_t i, const Vec<Element, N>& x, std::int64_t last = INT64_MAX) const {
    if (constexpr int lanes = Vec<Element, N>::lanes; i + lanes - 1 > last) {
      repeat<lanes>([&](auto l) {
        if (i + l <= last) (*this)[i + l] = get(x, l);
      });
    } else if constexpr (std::is_same_v<Element, float> || std::is_same_v<Element, double>) {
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
        auto low = x.re.v[k], high = x.im.v[k];
        if constexpr (sorted) interleave(low, high);
        if constexpr (sizeof(Real) == 4) {
          const std::int64_t j = i + k * 4;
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
          _mm_storeu_pd(parts(j), low);
          _mm_storeu_pd(parts(j + 1), high);
        }
      });
    }
  }

 private:
  QOR_INLINE auto* parts(std::int64_t i) const {
    using Real = typename Element::value_type;
    return reinterpret_cast<std::conditional_t<std::is_const_v<T>, const Real, Real>*>(&(*this)[i]);
  }
  // Two complex floats.
  QOR_INLINE __m128 pair(std::int64_t i, std::int64_t j) const {
    if (std::is_same_v<Increment, One> && j == i + 1) return _mm_loadu_ps(parts(i));
    const __m128 first = _mm_castsi128_ps(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(parts(i))));
    return _mm_loadh_pi(first, reinterpret_cast<const __m64*>(parts(j)));
  }
};

template <class T>
using Strided = Array<T, std::ptrdiff_t>;

template <class T>
constexpr Array<T, One> dense(T* base) {
  return {base, {}};
}
template <class T>
constexpr Strided<T> strided(T* base, int increment) {
  return {base, increment};
}

// What a kernel may say, and what holds if it doesn't.
#define QOR_OPTION(type, name, member, otherwise) \
  template <class K>                              \
  constexpr type name = [] {                      \
    if constexpr (requires { K::member; })        \
      return K::member;                           \
    else                                          \
      return otherwise;                           \
  }();
QOR_OPTION(int, registers_of, registers, usual_registers<typename K::In>)
QOR_OPTION(int, wide_registers_of, wide_registers, 1)
QOR_OPTION(Environment, environment_of, environment, Environment{})
QOR_OPTION(bool, parts_alike, parts_alike, false)
QOR_OPTION(bool, always_strided, always_strided, false)
#undef QOR_OPTION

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

// What the hot loop leaves out: flagged lanes and the reports of those that fail.
template <class K, Name name, std::size_t I, std::size_t O>
struct SlowPath {
  using In = typename K::In;
  using Out = typename K::Out;
  std::array<Strided<const In>, I> a;
  std::array<Strided<Out>, O> r;
  std::int64_t n;
  const In* callers_a;  // where the caller's first argument begins, for reports
  Failures failures;

  SlowPath(std::int64_t n, const auto& arguments, const auto& results, const In* callers_a)
      : n(n), callers_a(callers_a) {
    std::copy(arguments.begin(), arguments.end(), a.begin());
    std::copy(results.begin(), results.end(), r.begin());
  }

  // Lets `lane` finish element i and reports it if it failed; y ends as what belongs into the caller's array.
  void finish(const K& k, std::int64_t i, const std::array<In, I>& x, std::array<Out, O>& y) {
    const auto lane = [&](auto&&... all) { return k.lane(all...); };
    if constexpr (std::is_void_v<decltype(spread(lane, x, y))>) {
      spread(lane, x, y);
    } else {
      const int status = spread(lane, x, y);
      if (status != ZEM_OK && failures.add(status)) tell(status, i, x, y);
    }
  }

  // Elements [i, end). Goes on while it meets flagged lanes, since they often come together, and returns where it
  // stopped. The kernel comes by value, so that the hot loop's own can stay in registers.
  [[gnu::noinline]] std::int64_t run(const K k, std::int64_t i, std::int64_t end) {
    constexpr int lanes = Vec<In>::lanes, registers = wide_registers_of<K>;
    for (bool more = false; i < n && (more || i < end);) {
      if (registers > 1 && n - i >= registers * lanes) {
        more = step<registers>(k, i);
        i += registers * lanes;
      } else {
        more = step<1>(k, i);
        i += lanes;
      }
    }
    return i;
  }

 private:
  // Returns whether it met flagged lanes.
  template <int registers>
  QOR_INLINE bool step(const K& k, std::int64_t i) {
    constexpr int lanes = Vec<In, registers>::lanes;
    const std::int64_t last = registers == 1 ? n - 1 : INT64_MAX;
    std::array<Vec<In, registers>, I> x;
    std::array<Vec<Out, registers>, O> y{};
    // Elements that lie side by side move as registers. The hot loops know this beforehand.
    repeat<I>([&](auto j) { a[j].increment == 1 ? dense(a[j].base).load(i, x[j], last) : a[j].load(i, x[j], last); });
    const auto vector = [&](auto&&... all) QOR_INLINE_LAMBDA { return k.vector(all...); };
    bool flagged = false;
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
      if (const unsigned left = lane_bits(spread(wide, x, y))) {
        const auto from = x, to = y;  // copies whose lanes can be picked, so that x and y needn't lie in memory
        for (int l = 0; l < lanes && i + l <= last; ++l) {
          std::array<In, I> arguments;
          std::array<Out, O> results;
          for (std::size_t j = 0; j < O; ++j) results[j] = get(to[j], l);
          if (left >> l & 1) {
            for (std::size_t j = 0; j < I; ++j) arguments[j] = get(from[j], l);
            finish(k, i + l, arguments, results);
          }
          for (std::size_t j = 0; j < O; ++j) r[j][i + l] = results[j];
        }
        return true;
      }
    }
    repeat<O>([&](auto j) { r[j].increment == 1 ? dense(r[j].base).store(i, y[j], last) : r[j].store(i, y[j], last); });
    return flagged;
  }

  // Reports element i. A callback may look at the caller's array, and change it there.
  [[gnu::noinline, gnu::cold]] void tell(int status, std::int64_t i, const std::array<In, I>& x,
                                         std::array<Out, O>& y) {
    for (std::size_t o = 0; o < O; ++o) r[o][i] = y[o];
    FailedElement failed{status, i, callers_a, sizeof(In), name.text, {x[0], x[I - 1]}, {y[0], y[O - 1]}};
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
};

// All elements, inside the kernel's environment. Never inlined, so that no arithmetic moves out of it.
template <class K, Name name, class A, std::size_t I, class R, std::size_t O, class... Scalars>
[[gnu::noinline, QOR_FLATTEN]] void run(std::int64_t n, const std::array<A, I> a, const std::array<R, O> r,
                                        const typename K::In* callers_a, Scalars... scalars) {
  const K k = K(scalars...);
  SlowPath<K, name, I, O> slow_path(n, a, r, callers_a);

  if constexpr (has_vector<K, I, O>) {
    const auto vector = [&](auto&&... all) QOR_INLINE_LAMBDA { return k.vector(all...); };
    std::int64_t i = 0;
    // Whole steps, or with one register a partial one at the end too.
    const auto in_steps = [&](auto registers) QOR_INLINE_LAMBDA {
      constexpr int lanes = registers * Vec<typename K::In>::lanes;
      const std::int64_t end = registers == 1 ? n : n - lanes + 1, last = registers == 1 ? n - 1 : INT64_MAX;
      constexpr bool sorted = registers == 1 || !parts_alike<K>;  // a partial step stores lane by lane
      while (i < end) {
        bool flagged = false;
        // No call in this loop: the constants stay in registers.
        for (; i < end; i += lanes) {
          std::array<Vec<typename K::In, registers>, I> x;
          std::array<Vec<typename K::Out, registers>, O> y;
          repeat<I>([&](auto j) { a[j].template load<sorted>(i, x[j], last); });
          if constexpr (std::is_void_v<decltype(spread(vector, x, y))>) {
            spread(vector, x, y);
          } else if (any(spread(vector, x, y))) [[unlikely]] {
            flagged = true;
            break;
          }
          repeat<O>([&](auto j) { r[j].template store<sorted>(i, y[j], last); });
        }
        if (flagged) i = slow_path.run(k, i, i + lanes);
      }
    };
    if constexpr (registers_of<K> != 1) in_steps(std::integral_constant<int, registers_of<K>>());
    in_steps(std::integral_constant<int, 1>());
  } else {
    for (std::int64_t i = 0; i < n; ++i) {
      std::array<typename K::In, I> x;
      std::array<typename K::Out, O> y{};
      for (std::size_t j = 0; j < I; ++j) x[j] = a[j][i];
      slow_path.finish(k, i, x, y);
      for (std::size_t j = 0; j < O; ++j) r[j][i] = y[j];
    }
  }
  slow_path.failures.settle();
}

// Whether increment 0 repeats a number that lies among the results.
template <class In, std::size_t I, class Out, std::size_t O>
QOR_INLINE bool overwrites_number(std::int64_t n, const std::array<Strided<In>, I>& a,
                                  const std::array<Strided<Out>, O>& r) {
  const auto address = [](const void* p) { return reinterpret_cast<std::uintptr_t>(p); };
  for (std::size_t j = 0; j < I; ++j) {
    if (a[j].increment != 0 || n < 2) continue;
    for (std::size_t o = 0; o < O; ++o) {
      const auto first = address(&r[o][0]), last = address(&r[o][n - 1]);
      if (address(a[j].base + 1) > std::min(first, last) && address(a[j].base) < std::max(first, last) + sizeof(Out))
        return true;
    }
  }
  return false;
}

// One call of K, from the setting of its environment to its end.
template <class K, Name name = "", class A, std::size_t I, class R, std::size_t O, class... Scalars>
void call(int n, const std::array<A, I>& a, const std::array<R, O>& r, Scalars... scalars) {
  const FloatingPoint<environment_of<K>> environment;
  if constexpr (std::is_same_v<A, Strided<const typename K::In>>) {
    if (overwrites_number(n, a, r)) [[unlikely]] {
      auto copies = a;
      std::array<typename K::In, I> number;
      for (std::size_t j = 0; j < I; ++j) {
        if (a[j].increment == 0) number[j] = *a[j].base, copies[j].base = &number[j];
      }
      return run<K, name>(n, copies, r, a[0].base, scalars...);
    }
  }
  run<K, name>(n, a, r, a[0].base, scalars...);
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
  if constexpr (!qor::vm::detail::always_strided<K>) {                                                   \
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
