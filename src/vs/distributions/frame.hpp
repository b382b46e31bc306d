// What the distributions share. Each turns the uniform numbers of a stream, in their order, into its own; nothing else
// decides its results, so that one long call gives the numbers of many short ones.
//
//   template <class T>
//   std::int32_t gumbel(std::int32_t, StreamState& stream, std::int32_t n, T* r, T a, T beta) {
//     const ExceptionsMasked masked;
//     const ErrorsTo errors(finite_result<T>);
//     return run([&] {
//       draw_exponential(stream, n, r);          draws throw what goes wrong, and run returns it
//       ln(n, r, r);                             vector math over the whole array
//       shift_and_scale(n, r, a, beta);
//     });
//   }
//   QOR_DISTRIBUTION(Gumbel, gumbel, 2)          the entries for float and double, with two parameters
//
// A new one also gets its declaration and its law in random.h, and a row each in laws_test.cpp, known_test.cpp and
// bench/bits.cpp. What it may compute with is said below, at the vector math.
#pragma once
#include <immintrin.h>
#include <qor/random.h>
#include <qor/vector_math.h>

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>

#include "vm/frame/lanes.hpp"
#include "vm/frame/state.hpp"
#include "vs/rng/chunks.hpp"
#include "vs/rng/generator.hpp"

namespace qor::vs {

// A negative status on its way to `run`.
struct Failed {
  std::int32_t status;
};
inline void check(std::int32_t status) {
  if (status < 0) throw Failed{status};
}

// An entry puts the next two around `run` when good parameters can make its steps fail: Gamma's powers vanish for small
// shapes, Geometric's numbers outgrow an integer. Its caller shall neither trap nor hear of it. Others do without, and
// let the caller hear that a Lognormal number overflows.

// The exceptions of the SSE unit are masked while this lives; the flags that they raise are dropped. Control words are
// loaded only where that changes them: it takes as long as drawing a number.
class ExceptionsMasked {
 public:
  ExceptionsMasked() {
    if ((before_ & _MM_MASK_MASK) != _MM_MASK_MASK) _mm_setcsr(before_ | _MM_MASK_MASK);
  }
  ~ExceptionsMasked() {
    if (_mm_getcsr() != before_) _mm_setcsr(before_);
  }
  ExceptionsMasked(const ExceptionsMasked&) = delete;

 private:
  const std::uint32_t before_ = _mm_getcsr();
};

// Errors of vector math go to this callback alone while it lives.
class ErrorsTo {
 public:
  explicit ErrorsTo(ZemErrorCallBack callback)
      : mode_(ZEM_ERRMODE_CALLBACK), before_(std::exchange(vm::zem_thread_state().callback, callback)) {}
  ~ErrorsTo() { vm::zem_thread_state().callback = before_; }
  ErrorsTo(const ErrorsTo&) = delete;

 private:
  vm::ScopedMode mode_;
  ZemErrorCallBack before_;
};

// A callback that leaves no infinity: the logarithm of a product too small for a T becomes that of the smallest number,
// and an inverse error function beyond its ends the value that it has beside them.
template <class T>
std::int32_t finite_result(ZemErrorContext* context) {
  constexpr double ln_smallest = sizeof(T) == 4 ? -103.2789306640625 : -744.4400719213812;
  constexpr double end = sizeof(T) == 4 ? 3.8325068950653076 : 5.8635847487551676;
  if (context->status != ZEM_DOMAIN && context->status != ZEM_SINGULARITY) return 0;
  const bool is_logarithm = context->status == ZEM_SINGULARITY && context->arg1 == 0;
  context->res1 = context->res2 = is_logarithm ? ln_smallest : context->arg1 < 0 ? -end : end;
  return 0;
}

// Runs the body and returns its status. It stays a function of its own, so that none of its arithmetic moves out of
// what an entry puts around it.
template <class Body>
[[gnu::noinline]] std::int32_t run(const Body& body) {
  try {
    body();
    return RngOk;
  } catch (const Failed& failed) {
    return failed.status;
  }
}

// Numbers from a stream, for the bodies of `run`: uniform ones from a to b, and normal ones by a method.
#define QOR_DRAWS(t, T)                                                                                           \
  inline void draw_uniform(StreamState& stream, std::int32_t n, T* r, T a = 0, T b = 1) {                         \
    check(_kad##t##RngUniform(0, &stream, n, r, a, b));                                                           \
  }                                                                                                               \
  inline void draw_normal(StreamState& stream, std::int32_t method, std::int32_t n, T* r, T a = 0, T sigma = 1) { \
    check(_kad##t##RngGaussian(method, &stream, n, r, a, sigma));                                                 \
  }
QOR_DRAWS(s, float)
QOR_DRAWS(d, double)
#undef QOR_DRAWS

// Several registers from memory and back.
template <class Lanes>
Lanes load(const typename Lanes::Element* from) {
  Lanes x;
  vm::repeat<Lanes::registers>([&](auto k) { x.v[k] = vm::load(from + k * (Lanes::lanes / Lanes::registers)); });
  return x;
}
template <class Lanes>
void store(typename Lanes::Element* to, const Lanes& x) {
  vm::repeat<Lanes::registers>([&](auto k) { vm::store(to + k * (Lanes::lanes / Lanes::registers), x.v[k]); });
}

// Uniform numbers strictly between a and b, for logarithms and powers. A number that was rounded to an end stands for a
// whole cell of the generator: a is replaced by the middle of that cell, b by the number before it.
template <class T>
void draw_inside(StreamState& stream, std::int32_t n, T* r, T a = 0, T b = 1) {
  constexpr T half_cell = sizeof(T) == 4 ? 0x1p-27 : 0x1p-33, before_one = 1 - std::numeric_limits<T>::epsilon() / 2;
  const T first = a + (b - a) * half_cell, last = b * before_one;
  draw_uniform(stream, n, r, a, b);
  // Ends are rare: whether there are any takes less time than a second writing.
  using Lanes = vm::Vec<T, 4>;
  Lanes low = b, high = a;
  std::int32_t i = 0;
  for (; i + Lanes::lanes <= n; i += Lanes::lanes) {
    const Lanes x = load<Lanes>(r + i);
    low = min(x, low);
    high = max(x, high);
  }
  if (any(low <= a) || any(high > last)) i = 0;
  for (; i < n; ++i) {
    if (r[i] == a) r[i] = first;
    if (r[i] > last) r[i] = last;
  }
}

// Vector math as the distributions use it: ln(n, a, r), or ln(x) for a single number. The usual level is low accuracy
// for floats, and for doubles the fastest, whose results have the bits of a float; ln<HA>(n, a, r) asks for another. A
// single logarithm of full accuracy costs least by __kaddLn.
//
// Equal seeds give equal numbers on every processor. So nothing here may begin with the processor's estimate of a
// reciprocal or a root, as ln<LA> of doubles and tan<HA> do, nor take a logarithm, an exponential or a power from
// <cmath>, which has other code for other processors. Tests on one machine don't notice that. To see it, compare what
// bench_bits prints for the distribution with what it prints under `qemu-x86_64 -cpu Nehalem`.
enum Level { LA, HA, EP, usual };
#define QOR_FUNCTION(name, F)                                                 \
  template <Level level = usual, class T, class... More>                      \
  void name(std::int32_t n, const T* a, More... more) {                       \
    if (n <= 0) return;                                                       \
    const vm::ScopedMode keep_subnormals(ZEM_FTZDAZ_OFF);                     \
    if constexpr (sizeof(T) == 4)                                             \
      qor_zem_kernel_s##F##_ttab[level == usual ? LA : level](n, a, more...); \
    else                                                                      \
      qor_zem_kernel_d##F##_ttab[level == usual ? EP : level](n, a, more...); \
  }                                                                           \
  template <Level level = usual, class T>                                     \
  T name(T x) {                                                               \
    name<level>(1, &x, &x);                                                   \
    return x;                                                                 \
  }
QOR_FUNCTION(ln, Ln)
QOR_FUNCTION(log1p, Log1p)
QOR_FUNCTION(exp, Exp)
QOR_FUNCTION(expm1, Expm1)
QOR_FUNCTION(sin, Sin)
QOR_FUNCTION(sin_cos, SinCos)
QOR_FUNCTION(tan, Tan)
QOR_FUNCTION(erf, Erf)
QOR_FUNCTION(erf_inv, ErfInv)
QOR_FUNCTION(powx, Powx)
#undef QOR_FUNCTION

// ln(1 + x) of a single finite number: what the sum lost in rounding is too small for more than a linear term.
inline double ln_1p(double x) {
  const double sum = 1 + x, gained = (sum - 1) - x;
  return __kaddLn(sum) - gained / sum;
}

// A root is one instruction, and takes less time than an entry of vector math.
template <class T>
void sqrt(std::int32_t n, const T* a, T* r) {
  using Lanes = vm::Vec<T>;
  std::int32_t i = 0;
  for (; i + Lanes::lanes <= n; i += Lanes::lanes) store(r + i, vm::sqrt(load<Lanes>(a + i)));
  for (; i < n; ++i) r[i] = vm::sqrt(Lanes(a[i])).v[0][0];
}

// Exponential numbers with mean 1.
template <class T>
void draw_exponential(StreamState& stream, std::int32_t n, T* r) {
  draw_inside(stream, n, r);
  ln(n, r, r);
  for (std::int32_t i = 0; i < n; ++i) r[i] = -r[i];
}

// The processor's conversion: what is no 32-bit integer becomes the smallest one.
inline std::int32_t to_integer(float x) { return _mm_cvttss_si32(_mm_set_ss(x)); }
inline std::int32_t to_integer(double x) { return _mm_cvttsd_si32(_mm_set_sd(x)); }

// Bit 30 of the method: results are kept within their bounds.
constexpr bool is_accurate(std::int32_t method) { return method & 0x40000000; }
template <class T>
T at_least(T bound, T x) {
  return x < bound ? bound : x;
}
// r = a + beta r, not below a if `accurate`.
template <class T>
void shift_and_scale(std::int32_t n, T* r, T a, T beta, bool accurate = false) {
  for (std::int32_t i = 0; i < n; ++i) r[i] = r[i] * beta + a;
  if (accurate) {
    for (std::int32_t i = 0; i < n; ++i) r[i] = at_least(a, r[i]);
  }
}

// Counts the candidates in a row that rejection didn't take. Random ones are never so many; a stream that is stuck
// would be asked for ever.
class Rejected {
 public:
  void count(std::int32_t candidates, std::int32_t taken) {
    in_a_row_ = taken > 0 ? 0 : in_a_row_ + candidates;
    if (in_a_row_ > 5000) throw Failed{RngErrorStuck};
  }

 private:
  std::int32_t in_a_row_ = 0;
};

// Rejection: every candidate is made of two uniform numbers. `prepare(m, u)` gets m pairs and computes what is best
// computed for many; `attempt(i, x)` then takes candidate i or not. There are never more candidates than numbers still
// missing, so that none is lost.
inline constexpr std::int32_t most_candidates = 512;
template <class T, class Prepare, class Attempt>
void accept(StreamState& stream, std::int32_t n, auto* r, Prepare prepare, Attempt attempt) {
  T u[2 * most_candidates];
  Rejected rejected;
  for (std::int32_t done = 0; done < n;) {
    const std::int32_t m = std::min(n - done, most_candidates), before = done;
    draw_inside(stream, 2 * m, u);
    prepare(m, u);
    for (std::int32_t i = 0; i < m; ++i) done += attempt(i, r[done]);
    rejected.count(m, done - before);
  }
}

// The chunk of the stream that holds a Record: `initial`, or else zeros, when there is none yet or when it came with
// another size.
void* chunk_data(StreamState& stream, std::uint32_t id, std::uint32_t size, const void* initial);
template <ChunkKind kind, class Record>
Record& chunk(StreamState& stream, const Record* initial = nullptr) {
  static_assert(sizeof(Record) == kind.size);
  return *static_cast<Record*>(chunk_data(stream, kind.id, kind.size, initial));
}

}  // namespace qor::vs

// Defines _kadsRngName and _kaddRngName, which call function(method, stream, n, r, parameters...).
#define QOR_DISTRIBUTION(Name, function, count)        \
  QOR_DISTRIBUTION_OF(s, float, Name, function, count) \
  QOR_DISTRIBUTION_OF(d, double, Name, function, count)
#define QOR_DISTRIBUTION_OF(t, T, Name, function, count)                                      \
  extern "C" int32_t _kad##t##Rng##Name(int32_t method, StreamState* stream, int32_t n, T* r, \
                                        QOR_PARAMETERS_##count(T)) {                          \
    return qor::vs::function(method, *stream, n, r, QOR_ARGUMENTS_##count);                   \
  }
#define QOR_PARAMETERS_2(T) T a, T b
#define QOR_PARAMETERS_3(T) T a, T b, T c
#define QOR_PARAMETERS_4(T) T a, T b, T c, T d
#define QOR_ARGUMENTS_2 a, b
#define QOR_ARGUMENTS_3 a, b, c
#define QOR_ARGUMENTS_4 a, b, c, d
