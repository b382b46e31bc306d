// Vector math beside what a user would call otherwise: a loop over the C library, and SLEEF's SSE4 functions.
//
// Every contender runs over the same 1,000 arguments. The table shows nanoseconds an element, and how many times as
// fast as each rival the high-accuracy level is. Takes Google Benchmark's options; --benchmark_filter=dExp picks a
// function.
#include <qor/vector_math.h>
#include <sleef.h>

#include <cmath>
#include <random>

#include "table.hpp"

namespace {

constexpr int count = 1000;

template <class T>
struct Data {
  std::vector<T> a, b, r;
  Data(double from, double to) : a(count), b(count), r(count) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> number(from, to);
    for (int i = 0; i < count; ++i) a[i] = T(number(random)), b[i] = T(number(random));
  }
};

template <class T, class Vector, class Function>
void add_loop(const std::string& name, Data<T> data, Function function) {
  add_benchmark(name, count, [=]() mutable {
    if constexpr (std::is_same_v<Vector, void>) {
      for (int i = 0; i < count; ++i) data.r[i] = function(data.a[i], data.b[i]);
    } else {
      constexpr int lanes = 16 / sizeof(T);
      for (int i = 0; i < count; i += lanes) {
        const auto& a = reinterpret_cast<const Vector&>(data.a[i]);
        const auto& b = reinterpret_cast<const Vector&>(data.b[i]);
        reinterpret_cast<Vector&>(data.r[i]) = function(a, b);
      }
    }
  });
}

constexpr const char* levels[] = {"/LA", "/HA", "/EP"};

// The label follows the function's name, and tells one range from another. Further rivals come last.
#define LEVELS_AND_LIBM(label, t, T, F, from, to, libm, ...)                                                     \
  {                                                                                                              \
    const std::string name = #t #F label;                                                                        \
    Data<T> data(from, to);                                                                                      \
    for (int slot = 0; slot < 3; ++slot) {                                                                       \
      add_benchmark(name + levels[slot], count,                                                                  \
                    [=]() mutable { qor_zem_kernel_##t##F##_ttab[slot](count, data.a.data(), data.r.data()); }); \
    }                                                                                                            \
    add_loop<T, void>(name + "/libm", data, [](T x, T) { return T(libm); });                                     \
    __VA_ARGS__                                                                                                  \
  }
#define LABELLED(label, t, T, V, F, from, to, libm, sleef) \
  LEVELS_AND_LIBM(label, t, T, F, from, to, libm, add_loop<T, V>(name + "/SLEEF", data, [](V x, V) { return sleef; });)
#define ONE(t, T, V, F, from, to, libm, sleef) LABELLED("", t, T, V, F, from, to, libm, sleef)
#define TWO(t, T, V, F, from, to, libm, sleef)                                                  \
  {                                                                                             \
    Data<T> data(from, to);                                                                     \
    for (int slot = 0; slot < 3; ++slot) {                                                      \
      add_benchmark(#t #F + std::string(levels[slot]), count, [=]() mutable {                   \
        qor_zem_kernel_##t##F##_ttab[slot](count, data.a.data(), data.b.data(), data.r.data()); \
      });                                                                                       \
    }                                                                                           \
    add_loop<T, void>(#t #F "/libm", data, [](T x, T y) { return T(libm); });                   \
    add_loop<T, V>(#t #F "/SLEEF", data, [](V x, V y) { return sleef; });                       \
  }
// For functions that SLEEF lacks; the C++ library's special functions stand in where the C library has none.
#define BOTH_LIBM(F, from, to, libm)                  \
  LEVELS_AND_LIBM("", d, double, F, from, to, libm, ) \
  LEVELS_AND_LIBM("", s, float, F, from, to, libm, )
#define BOTH(form, F, from, to, libm, sleef)                                              \
  form(d, double, __m128d, F, from, to, libm, Sleef_##sleef##d2_u10sse4 ARGUMENTS_##form) \
      form(s, float, __m128, F, from, to, libm, Sleef_##sleef##f4_u10sse4 ARGUMENTS_##form)
// One argument, two results; SLEEF gives both in a struct.
#define TWO_RESULTS(t, T, V, F, from, to, sine, cosine, sleef)                                  \
  {                                                                                             \
    Data<T> data(from, to);                                                                     \
    for (int slot = 0; slot < 3; ++slot) {                                                      \
      add_benchmark(#t #F + std::string(levels[slot]), count, [=]() mutable {                   \
        qor_zem_kernel_##t##F##_ttab[slot](count, data.a.data(), data.b.data(), data.r.data()); \
      });                                                                                       \
    }                                                                                           \
    add_benchmark(#t #F "/libm", count, [=]() mutable {                                         \
      for (int i = 0; i < count; ++i) {                                                         \
        const T x = data.a[i];                                                                  \
        data.b[i] = sine, data.r[i] = cosine;                                                   \
      }                                                                                         \
    });                                                                                         \
    add_benchmark(#t #F "/SLEEF", count, [=]() mutable {                                        \
      for (int i = 0; i < count; i += int(sizeof(V) / sizeof(T))) {                             \
        const auto both = sleef(reinterpret_cast<const V&>(data.a[i]));                         \
        reinterpret_cast<V&>(data.b[i]) = both.x, reinterpret_cast<V&>(data.r[i]) = both.y;     \
      }                                                                                         \
    });                                                                                         \
  }
#define ARGUMENTS_ONE (x)
#define ARGUMENTS_TWO (x, y)

void add_all() {
  TWO(d, double, __m128d, Add, -1, 1, x + y, x + y)
  TWO(s, float, __m128, Mul, -1, 1, x* y, x* y)
  TWO(d, double, __m128d, Div, 1, 2, x / y, x / y)
  ONE(d, double, __m128d, Ceil, -9, 9, std::ceil(x), _mm_ceil_pd(x))
  BOTH(ONE, Exp, -20, 20, std::exp(x), exp)
  BOTH(ONE, Exp2, -20, 20, std::exp2(x), exp2)
  BOTH(ONE, Exp10, -20, 20, std::pow(decltype(x)(10), x), exp10)
  BOTH(ONE, Expm1, -1, 1, std::expm1(x), expm1)
  BOTH(ONE, Ln, 0.001, 1000, std::log(x), log)
  BOTH(ONE, Log10, 0.001, 1000, std::log10(x), log10)
  BOTH(ONE, Log2, 0.001, 1000, std::log2(x), log2)
  BOTH(ONE, Log1p, -0.5, 10, std::log1p(x), log1p)
  BOTH(ONE, Erf, -3, 3, std::erf(x), erf)
  ONE(d, double, __m128d, Erfc, -3, 5, std::erfc(x), Sleef_erfcd2_u15sse4(x))
  ONE(s, float, __m128, Erfc, -3, 5, std::erfc(x), Sleef_erfcf4_u15sse4(x))
  ONE(d, double, __m128d, CdfNorm, -5, 5, std::erfc(x * -M_SQRT1_2) / 2, Sleef_erfcd2_u15sse4(x * -M_SQRT1_2) / 2)
  BOTH(ONE, Sin, -3, 3, std::sin(x), sin)
  LABELLED(" 6e4", d, double, __m128d, Sin, -6e4, 6e4, std::sin(x), Sleef_sind2_u10sse4(x))
  BOTH(ONE, Cos, -3, 3, std::cos(x), cos)
  BOTH(ONE, Tan, -3, 3, std::tan(x), tan)
  constexpr double pi = M_PI, degree = M_PI / 180;
  constexpr float pi_f = M_PI, degree_f = M_PI / 180;
  ONE(d, double, __m128d, Sinpi, -3, 3, std::sin(x * pi), Sleef_sinpid2_u05sse4(x))
  ONE(s, float, __m128, Sinpi, -3, 3, std::sin(x * pi_f), Sleef_sinpif4_u05sse4(x))
  ONE(d, double, __m128d, Cospi, -3, 3, std::cos(x * pi), Sleef_cospid2_u05sse4(x))
  ONE(s, float, __m128, Cospi, -3, 3, std::cos(x * pi_f), Sleef_cospif4_u05sse4(x))
  TWO_RESULTS(d, double, __m128d, SinCospi, -3, 3, std::sin(x * pi), std::cos(x * pi), Sleef_sincospid2_u05sse4)
  TWO_RESULTS(s, float, __m128, SinCospi, -3, 3, std::sin(x * pi_f), std::cos(x * pi_f), Sleef_sincospif4_u05sse4)
  ONE(d, double, __m128d, Tanpi, -3, 3, std::tan(x * pi), Sleef_tand2_u10sse4(x * pi))
  ONE(s, float, __m128, Tanpi, -3, 3, std::tan(x * pi_f), Sleef_tanf4_u10sse4(x * pi_f))
  ONE(d, double, __m128d, Sind, -500, 500, std::sin(x * degree), Sleef_sind2_u10sse4(x * degree))
  ONE(s, float, __m128, Sind, -500, 500, std::sin(x * degree_f), Sleef_sinf4_u10sse4(x * degree_f))
  ONE(d, double, __m128d, Cosd, -500, 500, std::cos(x * degree), Sleef_cosd2_u10sse4(x * degree))
  ONE(s, float, __m128, Cosd, -500, 500, std::cos(x * degree_f), Sleef_cosf4_u10sse4(x * degree_f))
  ONE(d, double, __m128d, Tand, -500, 500, std::tan(x * degree), Sleef_tand2_u10sse4(x * degree))
  ONE(s, float, __m128, Tand, -500, 500, std::tan(x * degree_f), Sleef_tanf4_u10sse4(x * degree_f))
  BOTH(TWO, Pow, 0.01, 10, std::pow(x, y), pow)
  ONE(d, double, __m128d, Sqrt, 0, 100, std::sqrt(x), _mm_sqrt_pd(x))
  ONE(s, float, __m128, Sqrt, 0, 100, std::sqrt(x), _mm_sqrt_ps(x))
  ONE(d, double, __m128d, InvSqrt, 1, 100, 1 / std::sqrt(x), 1 / _mm_sqrt_pd(x))
  ONE(s, float, __m128, InvSqrt, 1, 100, 1 / std::sqrt(x), 1 / _mm_sqrt_ps(x))
  BOTH(ONE, Cbrt, -100, 100, std::cbrt(x), cbrt)
  ONE(d, double, __m128d, Pow2o3, 0, 100, std::pow(x, 2 / 3.0), Sleef_powd2_u10sse4(x, _mm_set1_pd(2 / 3.0)))
  ONE(d, double, __m128d, Pow3o2, 0, 100, std::pow(x, 1.5), Sleef_powd2_u10sse4(x, _mm_set1_pd(1.5)))
  TWO(d, double, __m128d, Hypot, -9, 9, std::hypot(x, y), Sleef_hypotd2_u05sse4(x, y))
  TWO(s, float, __m128, Hypot, -9, 9, std::hypot(x, y), Sleef_hypotf4_u05sse4(x, y))
  TWO(d, double, __m128d, Remainder, -9, 9, std::remainder(x, y), Sleef_remainderd2_sse4(x, y))
  TWO(d, double, __m128d, Fmod, -9, 9, std::fmod(x, y), Sleef_fmodd2_sse4(x, y))
  TWO(s, float, __m128, Fmod, -9, 9, std::fmod(x, y), Sleef_fmodf4_sse4(x, y))
  BOTH(ONE, TGamma, 0.1, 30, std::tgamma(x), tgamma)
  BOTH(ONE, LGamma, 0.1, 100, std::lgamma(x), lgamma)
  LABELLED(" < 0", d, double, __m128d, LGamma, -15, 0, std::lgamma(x), Sleef_lgammad2_u10sse4(x))
  BOTH_LIBM(ExpInt1, 0.01, 10, -std::expint(-x))
  BOTH_LIBM(I0, 0, 50, std::cyl_bessel_i(0, x))
  BOTH_LIBM(I1, 0, 50, std::cyl_bessel_i(1, x))
  BOTH_LIBM(J0, 0, 100, ::j0(x))
  BOTH_LIBM(J1, 0, 100, ::j1(x))
  BOTH_LIBM(Y0, 0.01, 100, ::y0(x))
  BOTH_LIBM(Y1, 0.01, 100, ::y1(x))
}

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  add_all();
  Table table("ns an element", {"LA", "HA", "EP", "libm", "SLEEF"}, {{"HA", "libm"}, {"HA", "SLEEF"}});
  benchmark::RunSpecifiedBenchmarks(&table);
}
