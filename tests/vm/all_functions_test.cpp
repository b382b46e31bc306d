// What holds for every function of the list, whatever it computes: results don't depend on where an element stands, no
// call touches more than its elements, and the caller's floating-point environment is the same afterwards.
#include <fenv.h>
#include <sys/mman.h>
#include <unistd.h>
#include <xmmintrin.h>

#include <algorithm>
#include <array>

#include "support/vector_math.hpp"

namespace {

template <class T>
T number(double re, double im) {
  if constexpr (std::is_floating_point_v<T>)
    return T(re);
  else
    return T(typename T::value_type(re), typename T::value_type(im));
}

// Ordinary numbers, with what needs special care among them.
template <class T>
std::vector<T> arguments(int count, double step) {
  std::vector<T> a;
  for (int i = 0; i < count; ++i) a.push_back(number<T>(0.3 + step * i, 0.7 - step * i));
  a[3] = number<T>(test::inf, 1), a[6] = number<T>(0, 0), a[7] = number<T>(-0.0, 2), a[12] = number<T>(test::qnan, 0);
  a[13] = number<T>(-3.5, -test::inf), a[16] = number<T>(1e-310, 1e-40), a[18] = number<T>(1e300, -1e30);
  return a;
}

template <class T>
bool same(T a, T b) {
  if constexpr (std::is_floating_point_v<T>)
    return test::same(a, b);
  else
    return test::same(a.real(), b.real()) && test::same(a.imag(), b.imag());
}

// Memory behind whose end nothing can be read.
class Brink {
 public:
  Brink() { mprotect(pages_ + size_, size_, PROT_NONE); }
  ~Brink() { munmap(pages_, 2 * size_); }
  // The first n elements, moved there; one at least, since some functions take a single number.
  template <class T>
  const T* hold(const std::vector<T>& elements, int n) {
    n = std::max(n, 1);
    return std::copy_n(elements.begin(), n, reinterpret_cast<T*>(pages_ + size_) - n) - n;
  }

 private:
  const std::size_t size_ = std::size_t(sysconf(_SC_PAGESIZE));
  char* const pages_ =
      static_cast<char*>(mmap(nullptr, 2 * size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
};

// Any function, called with two arguments and two results; it takes those that it has.
template <class In, class Out>
struct Function {
  const char* name;
  int results;
  void (*unit)(int slot, int n, const In* a, const In* b, Out* r1, Out* r2);
  void (*strided)(int slot, int n, const In* a, int inca, const In* b, int incb, Out* r1, int inc1, Out* r2, int inc2);
};

template <class In, class Out>
void behaves(const Function<In, Out>& f, int slot) {
  constexpr int count = 21;
  const std::vector<In> a = arguments<In>(count, 0.043), b = arguments<In>(count, 0.021);
  const Out untouched = number<Out>(-77, 78);
  using Results = std::vector<Out>;
  const auto expect = [&](const Results& r, int at, const Out& wanted, const char* what, int i) {
    EXPECT_TRUE(same(r[at], wanted)) << f.name << " " << test::level_name(slot) << " " << what << ", element " << i;
  };

  // Alone, contiguous and strided, is what all other forms must give.
  std::array<Results, 2> alone{Results(count, untouched), Results(count, untouched)}, strided = alone;
  for (int i = 0; i < count; ++i) {
    f.unit(slot, 1, &a[i], &b[0], &alone[0][i], &alone[1][i]);
    f.strided(slot, 1, &a[i], 2, &b[0], 2, &strided[0][i], 2, &strided[1][i], 2);
  }
  for (int n : {-1, 0, 1, 2, 3, 4, 5, 7, 8, 9, 16, 17, count - 1}) {
    std::array<Results, 2> r{Results(count, untouched), Results(count, untouched)};
    const std::vector<In> same_b(count, b[0]);
    static Brink brink_a, brink_b;
    f.unit(slot, n, brink_a.hold(a, n), brink_b.hold(same_b, n), r[0].data(), r[1].data());
    for (int i = 0; i < count; ++i) {
      for (int j = 0; j < f.results; ++j) expect(r[j], i, i < n ? alone[j][i] : untouched, "contiguous", i);
    }
  }
  const int n = 10;
  {
    std::array<Results, 2> r{Results(3 * count, untouched), Results(3 * count, untouched)};
    f.strided(slot, n, a.data(), 2, b.data(), 0, r[0].data(), 3, &r[1][2 * n], -2);
    for (int i = 0; i < n; ++i) {
      expect(r[0], 3 * i, strided[0][2 * i], "strided", i);
      expect(r[0], 3 * i + 1, untouched, "between the strides", i);
      if (f.results == 2) expect(r[1], 2 * (n - i), strided[1][2 * i], "strided backwards", i);
    }
  }
  {
    std::array<Results, 2> r{Results(count, untouched), Results(count, untouched)};
    f.strided(slot, n, a.data(), 1, b.data(), 0, r[0].data(), 0, r[1].data(), 1);
    expect(r[0], 0, strided[0][n - 1], "onto one element", n - 1);
    expect(r[0], 1, untouched, "beside one element", 1);
  }
  if constexpr (std::is_same_v<In, Out>) {
    std::vector<In> both = a, other(count);
    f.unit(slot, count, both.data(), std::vector<In>(count, b[0]).data(), both.data(), other.data());
    for (int i = 0; i < count; ++i) expect(both, i, alone[0][i], "in place", i);
    // One element goes with all others, as either argument, and the results overwrite it.
    for (const bool first : {true, false}) {
      const auto call = [&](const In* x, In* r) {
        f.strided(slot, count, first ? x + 1 : x, !first, first ? x : x + 1, first, r, 1, other.data(), 1);
      };
      Results apart(count);
      both = a;
      call(a.data(), apart.data());
      call(both.data(), both.data());
      for (int i = 0; i < count; ++i) expect(both, i, apart[i], "with one of its own elements, in place", i);
    }
  }
}

template <class In, class Out>
void restores_environment(const Function<In, Out>& f, int slot) {
  const std::vector<In> a = arguments<In>(21, 0.01);
  std::vector<Out> r1(21), r2(21);
  fenv_t before;
  fegetenv(&before);
  // Upwards, with overflow unmasked in both units and a flag raised.
  fesetround(FE_UPWARD);
  _mm_setcsr((_mm_getcsr() & ~0x400u) | 0x20);
  unsigned short control = 0xB77, after = 0;
  asm volatile("fldcw %0" : : "m"(control));
  const unsigned sse = _mm_getcsr();
  f.unit(slot, 21, a.data(), a.data(), r1.data(), r2.data());
  const unsigned sse_after = _mm_getcsr();
  asm volatile("fnstcw %0" : "=m"(after));
  asm volatile("fwait");  // a flag left pending would end the program here
  fesetenv(&before);
  EXPECT_EQ(sse_after & ~0x3Fu, sse & ~0x3Fu) << f.name;
  EXPECT_EQ(sse_after & 0x20, 0x20u) << f.name;
  EXPECT_EQ(after, control) << f.name;
}

template <class In, class Out>
void check(const Function<In, Out>& f) {
  for (int slot = 0; slot < 3; ++slot) {
    behaves(f, slot);
    restores_environment(f, slot);
  }
}

#define ADAPT(In, Out, count, unit_call, strided_call)                                            \
  Function<In, Out> {                                                                             \
    name, count,                                                                                  \
        []([[maybe_unused]] int slot, int n, const In* a, [[maybe_unused]] const In* b, Out* r1,  \
           [[maybe_unused]] Out* r2) { UNIT[slot] unit_call; },                                   \
        []([[maybe_unused]] int slot, int n, const In* a, int inca, [[maybe_unused]] const In* b, \
           [[maybe_unused]] int incb, Out* r1, int inc1, [[maybe_unused]] Out* r2,                \
           [[maybe_unused]] int inc2) { STRIDED[slot] strided_call; }                             \
  }

#define CHECK_unary(T, R) ADAPT(T, T, 1, (n, a, r1), (n, a, inca, r1, inc1))
#define CHECK_to_real(T, R) ADAPT(T, R, 1, (n, a, r1), (n, a, inca, r1, inc1))
#define CHECK_from_real(T, R) ADAPT(R, T, 1, (n, a, r1), (n, a, inca, r1, inc1))
#define CHECK_binary(T, R) ADAPT(T, T, 1, (n, a, b, r1), (n, a, inca, b, incb, r1, inc1))
#define CHECK_scalar(T, R) ADAPT(T, T, 1, (n, a, *b, r1), (n, a, inca, *b, r1, inc1))
#define CHECK_two_results(T, R) ADAPT(T, T, 2, (n, a, r1, r2), (n, a, inca, r1, inc1, r2, inc2))
#define CHECK_linear_fraction(T, R) \
  ADAPT(T, T, 1, (n, a, b, T(2), T(1), T(3), T(-1), r1), (n, a, inca, b, incb, T(2), T(1), T(3), T(-1), r1, inc1))

// A test for each function, so that a failure names it at once.
#define QOR_FUNCTION(t, F, form, levels, la, ha, ep)         \
  TEST(AllFunctions, t##F) {                                 \
    constexpr const char* name = #t #F;                      \
    constexpr auto& UNIT = qor_zem_kernel_##t##F##_ttab;     \
    constexpr auto& STRIDED = qor_zem_kernel_##t##F##I_ttab; \
    _zemSetMode(ZEM_ERRMODE_IGNORE);                         \
    check(CHECK_##form(QOR_TYPE_##t, QOR_REAL_##t));         \
    _zemSetMode(ZEM_ERRMODE_DEFAULT);                        \
  }
#define QOR_PACK(t, F, form)
#include <qor/vector_math_functions.def>
#undef QOR_FUNCTION

// The accuracy tests hold each kernel to its own claim, and this one holds the claims to the levels: it fails for a
// kernel that is registered for another level, and for a claim that was loosened to let a test pass.
TEST(Levels, ClaimWhatTheyPromise) {
  const auto check = [](const std::string& function) {
    const auto& [low, high, fast] = test::claims(function).level;
    const float half_the_digits = function[0] == 's' || function[0] == 'c' ? 0x1p13f : 0x1p26f;
    EXPECT_LE(high.ulp, function.substr(1, 10) == "LinearFrac" ? 3 : 1.25) << function;
    EXPECT_TRUE(high.ulp <= low.ulp && low.ulp <= 8) << function << " " << low.ulp;
    EXPECT_TRUE(low.ulp <= fast.ulp && fast.ulp <= half_the_digits) << function << " " << fast.ulp;
  };
#define QOR_FUNCTION(t, F, form, levels, la, ha, ep) check(#t #F), check(#t #F "I");
#include <qor/vector_math_functions.def>
}

}  // namespace
