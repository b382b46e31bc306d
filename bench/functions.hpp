// Vector-math functions beside what a user would call otherwise: a row for a function and a range of its arguments. All
// contenders run over the same 1,000 elements.
//
//   BOTH(Exp, on(-20, 20), LOOP(std::exp(x)), SLEEF(exp, u10))
//
// adds the rows "dExp -20..20" and "sExp -20..20", where LOOP is a plain loop over a formula of x (and y, the second
// argument), and SLEEF one over that library's SSE4 functions. ROW(z, Exp, ...) adds one type's row.
#pragma once
#include <qor/vector_math.h>
#include <sleef.h>

#include <cmath>
#include <complex>
#include <memory>
#include <random>

#include "table.hpp"

constexpr int count = 1000;

struct Range {
  double from, to;
  bool whole = false;

  Range(double from, double to, bool whole = false) : from(from), to(to), whole(whole) {}
  Range(double number) : Range(number, number) {}
  std::string name() const {
    char text[64];
    std::snprintf(text, sizeof text, from == to ? "%g" : "%g..%g%s", from, to, whole ? " whole" : "");
    return text;
  }
};
inline Range whole(double from, double to) { return {from, to, true}; }

// Where x and y lie, or the real and the imaginary parts of complex numbers.
struct Ranges {
  Range first, second;
  bool alike;
  std::string name() const { return first.name() + (alike ? "" : ", " + second.name()); }
};
inline Ranges on(double from, double to) { return {{from, to}, {from, to}, true}; }
inline Ranges on(double from, double to, Range second) { return {{from, to}, second, false}; }

template <class A, class R>
struct Data {
  std::vector<A> a, b;
  std::vector<R> r, s;

  explicit Data(const Ranges& ranges) : a(count), b(count), r(count), s(count) {
    std::mt19937 random(1);
    const auto draw = [&](const Range& range) {
      const double number = std::uniform_real_distribution<double>(range.from, range.to)(random);
      return range.whole ? std::nearbyint(number) : number;
    };
    for (int i = 0; i < count; ++i) {
      if constexpr (std::is_floating_point_v<A>) {
        a[i] = A(draw(ranges.first)), b[i] = A(draw(ranges.second));
      } else {
        for (A* z : {&a[i], &b[i]}) z->real(draw(ranges.first)), z->imag(draw(ranges.second));
      }
    }
  }
};

// Each form of the functions, and strided ones with an array and one number.
template <class A, class R>
void call(void (*kernel)(int, const A*, R*), Data<A, R>& data) {
  kernel(count, data.a.data(), data.r.data());
}
template <class A, class R>
void call(void (*kernel)(int, const A*, R*, R*), Data<A, R>& data) {
  kernel(count, data.a.data(), data.r.data(), data.s.data());
}
template <class A>
void call(void (*kernel)(int, const A*, const A*, A*), Data<A, A>& data) {
  kernel(count, data.a.data(), data.b.data(), data.r.data());
}
template <class A>
void call(void (*kernel)(int, const A*, A, A*), Data<A, A>& data) {
  kernel(count, data.a.data(), data.b[0], data.r.data());
}
template <class A>
void call(void (*kernel)(int, const A*, const A*, A, A, A, A, A*), Data<A, A>& data) {
  kernel(count, data.a.data(), data.b.data(), 3, 1, 2, 5, data.r.data());
}
template <class A>
void call(void (*kernel)(int, const A*, int, const A*, int, A*, int), Data<A, A>& data) {
  kernel(count, data.a.data(), 1, data.b.data(), 0, data.r.data(), 1);
}

// Two results of a formula, named as in SLEEF's structs.
template <class T>
struct Two {
  T x, y;
};

// r[i] = function(a[i], b[i]), where an element is one number or a register of them.
template <class Element, class A, class R, class Function>
void loop(Data<A, R>& data, Function function) {
  const A *a = data.a.data(), *b = data.b.data();
  R* __restrict r = data.r.data(), * __restrict s = data.s.data();
  using Result = std::conditional_t<std::is_same_v<Element, A>, R, Element>;
  for (int i = 0; i < count; i += int(sizeof(Element) / sizeof(A))) {
    const auto result = function(reinterpret_cast<const Element&>(a[i]), reinterpret_cast<const Element&>(b[i]));
    if constexpr (requires { result.y; }) {
      reinterpret_cast<Result&>(r[i]) = result.x, reinterpret_cast<Result&>(s[i]) = result.y;
    } else {
      reinterpret_cast<Result&>(r[i]) = Result(result);
    }
  }
}

template <class Formula>
struct Loop {
  static constexpr const char* column = "/loop";
  Formula formula;
  template <class A, class R>
  void operator()(Data<A, R>& data) const {
    loop<A>(data, formula);
  }
};
template <class Double, class Single>
struct Sleef {
  static constexpr const char* column = "/SLEEF";
  Double in_double;
  Single in_single;
  void operator()(Data<double, double>& data) const { run<__m128d>(data, in_double); }
  void operator()(Data<float, float>& data) const { run<__m128>(data, in_single); }
  template <class Vector, class A, class Function>
  static void run(Data<A, A>& data, Function function) {
    loop<Vector>(data, [=](Vector x, [[maybe_unused]] Vector y) {
      if constexpr (std::is_invocable_v<Function, Vector, Vector>) {
        return function(x, y);
      } else {
        return function(x);
      }
    });
  }
};

// The type that a kernel's pointer to results points to.
template <class... Parameters>
struct Results;
template <class First, class... Others>
struct Results<First, Others...> : Results<Others...> {};
template <class A, class... Others>
struct Results<const A*, Others...> : Results<Others...> {};
template <class R, class... Others>
struct Results<R*, Others...> {
  using type = R;
};

template <class A, class... Parameters, class... Rivals>
void add_row(const std::string& function, void (*const (&kernels)[3])(int, const A*, Parameters...),
             const Ranges& ranges, Rivals... rivals) {
  const std::string name = function + " " + ranges.name();
  const auto data = std::make_shared<Data<A, typename Results<Parameters...>::type>>(ranges);
  const auto add_level = [&](const char* column, auto kernel) {
    add_benchmark(name + column, count, [=] { call(kernel, *data); });
  };
  const auto [low, high, fast] = kernels;
  add_level("/HA", high);
  if (low != high) add_level("/LA", low);
  if (fast != low) add_level("/EP", fast);
  (add_benchmark(name + rivals.column, count, [=] { rivals(*data); }), ...);
}

#define ROW(t, F, ...) add_row(#t #F, qor_zem_kernel_##t##F##_ttab, __VA_ARGS__);
#define BOTH(F, ...) ROW(d, F, __VA_ARGS__) ROW(s, F, __VA_ARGS__)
#define LOOP(...) Loop([]<class T>(T x, [[maybe_unused]] T y) { return __VA_ARGS__; })
#define SLEEF(f, accuracy) Sleef(Sleef_##f##d2_##accuracy##sse4, Sleef_##f##f4_##accuracy##sse4)

// Measures what add_rows adds; takes Google Benchmark's options.
inline int run(int argc, char** argv, void add_rows()) {
  std::vector<char*> arguments(argv, argv + argc);
  char brief[] = "--benchmark_min_time=0.03";  // a default: options behind it win
  arguments.insert(arguments.begin() + 1, brief);
  argc = int(arguments.size());
  benchmark::Initialize(&argc, arguments.data());
  add_rows();
  Table table("ns an element", {"HA", "LA", "EP", "loop", "SLEEF"}, {{"HA", "loop"}, {"HA", "SLEEF"}});
  benchmark::RunSpecifiedBenchmarks(&table);
  return 0;
}
