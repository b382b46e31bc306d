// Tables of cases for vector-math functions.
//
//   TEST(Exp, IsAccurate) {
//     ACCURACY(dExp, exp(x), {-700, 709}, {-1e-3, 1e-3});       // the claim stands beside each kernel
//     ACCURACY(dPow, pow(x, y), {0.1, 10}, {-5, 5});            // two arguments: a range each
//   }
//   TEST(Exp, SpecialValues) {
//     special(dExp, {{inf, inf}, {-inf, 0.0}, {1000.0, inf, ZEM_OVERFLOW}});
//   }
//
// Every check runs all three levels through the dispatch table.
#pragma once
#include <gtest/gtest.h>
#include <qor/vector_math.h>

#include <cmath>
#include <complex>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <limits>
#include <source_location>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "vm/frame/claim.hpp"
#include "vm/tables/real.hpp"

namespace test {

inline constexpr double inf = std::numeric_limits<double>::infinity();
inline constexpr double qnan = std::numeric_limits<double>::quiet_NaN();

struct Range {
  double from, to;
};

// The distance of a result from the exact value, in units of the last place of T at the exact value.
template <class T>
double ulps(T result, const Real& exact);

// Numbers of T in the range: its ends, evenly spread ones, and where it allows ones spread over all exponents.
template <class T>
std::vector<T> sample(Range range, int count);

// The accuracies that the kernels of a function claim, in slot order.
struct Claims {
  qor::vm::Claim level[3];
};
const Claims& claims(const std::string& function);

inline const char* level_name(int slot) { return slot == 0 ? "LA" : slot == 1 ? "HA" : "EP"; }

using Place = std::source_location;

// While it lives, failures name the row of a test that they belong to.
struct Row : testing::ScopedTrace {
  Row(const Place& place, const char* name) : ScopedTrace(place.file_name(), int(place.line()), name) {}
};

namespace detail {

// QOR_SAMPLES=1000000 vm_tests --gtest_filter=Sin.* tries so many arguments and tells the worst of each kernel.
inline int samples(int usual) {
  const char* wanted = std::getenv("QOR_SAMPLES");
  return wanted ? std::atoi(wanted) : usual;
}

// Compares the results of a kernel's two forms with the exact ones, at each level, and the largest error with the
// claim. call(slot, r) computes contiguous results, call_strided(slot, r) every second one; show(i) tells the
// arguments.
template <class T>
void compare(const std::string& name, const std::string& strided_name, const std::vector<Real>& wanted, auto call,
             auto call_strided, auto show) {
  const std::size_t n = wanted.size();
  for (int slot = 0; slot < 3; ++slot) {
    std::vector<T> r(2 * n);
    const auto check = [&](const std::string& form, int increment) {
      double worst = 0;
      std::size_t at = 0;
      for (std::size_t i = 0; i < n; ++i) {
        const double error = ulps(r[increment * i], wanted[i]);
        if (!(error <= worst)) worst = error, at = i;
      }
      if (std::getenv("QOR_SAMPLES")) {
        std::printf("%-9s %s %-9.4g at %s\n", form.c_str(), level_name(slot), worst, show(at).c_str());
      }
      EXPECT_LE(worst, claims(form).level[slot].ulp)
          << form << " " << level_name(slot) << " of " << show(at) << " gives " << std::hexfloat << r[increment * at]
          << ", not " << wanted[at].template to<T>();
    };
    call(slot, r.data());
    check(name, 1);
    call_strided(slot, r.data());
    check(strided_name, 2);
  }
}

// The worst arguments that are known of any level and form.
inline std::vector<qor::vm::Claim> known_worst(const std::string& name) {
  std::vector<qor::vm::Claim> known;
  for (const std::string& form : {name, name + "I"}) {
    for (const qor::vm::Claim& claim : claims(form).level) {
      if (!std::isnan(claim.at[0])) known.push_back(claim);
    }
  }
  return known;
}

inline std::string hexadecimal(double x) {
  char text[32];
  std::snprintf(text, sizeof text, "%a", x);
  return text;
}

template <class T, class Kernel, class Strided, class Exact>
void accuracy(const char* name, Kernel* const* table, Strided* const* strided, Exact exact,
              std::initializer_list<Range> ranges, Place place = Place::current()) {
  const Row row(place, name);
  for (const Range& range : ranges) {
    std::vector<T> a = sample<T>(range, samples(3000));
    for (const qor::vm::Claim& claim : known_worst(name)) a.push_back(T(claim.at[0]));
    std::vector<Real> wanted;
    for (T x : a) wanted.push_back(exact(Real(x)));
    const int n = int(a.size());
    compare<T>(
        name, std::string(name) + "I", wanted, [&](int slot, T* r) { table[slot](n, a.data(), r); },
        [&](int slot, T* r) { strided[slot](n, a.data(), 1, r, 2); }, [&](std::size_t i) { return hexadecimal(a[i]); });
  }
}

template <class T, class Kernel, class Strided, class Exact>
void accuracy2(const char* name, Kernel* const* table, Strided* const* strided, Exact exact, Range range_a,
               Range range_b, Place place = Place::current()) {
  const Row row(place, name);
  const int side = int(std::sqrt(samples(3600)));
  const std::vector<T> some_a = sample<T>(range_a, side), some_b = sample<T>(range_b, side);
  std::vector<T> a, b;
  for (T x : some_a) {
    for (T y : some_b) a.push_back(x), b.push_back(y);
  }
  for (const qor::vm::Claim& claim : known_worst(name)) a.push_back(T(claim.at[0])), b.push_back(T(claim.at[1]));
  std::vector<Real> wanted;
  for (std::size_t i = 0; i < a.size(); ++i) wanted.push_back(exact(Real(a[i]), Real(b[i])));
  const int n = int(a.size());
  // Then the strided form has the claim of the other.
  constexpr bool takes_one_number = std::is_invocable_v<Kernel&, int, const T*, T, T*>;
  compare<T>(
      name, takes_one_number ? name : std::string(name) + "I", wanted,
      [&](int slot, T* r) {
        if constexpr (takes_one_number) {
          for (int i = 0; i < n; ++i) table[slot](1, &a[i], b[i], &r[i]);
        } else {
          table[slot](n, a.data(), b.data(), r);
        }
      },
      [&](int slot, T* r) {
        if constexpr (takes_one_number) {
          for (int i = 0; i < n; ++i) strided[slot](1, &a[i], 2, b[i], &r[2 * i], 2);
        } else {
          strided[slot](n, a.data(), 1, b.data(), 1, r, 2);
        }
      },
      [&](std::size_t i) { return hexadecimal(a[i]) + ", " + hexadecimal(b[i]); });
}

// One of the two results; the strided form has the claim of the other.
template <class T, class Kernel, class Strided, class Exact>
void accuracy_of_two(const char* name, Kernel* const* table, Strided* const* strided, bool second, Exact exact,
                     std::initializer_list<Range> ranges, Place place = Place::current()) {
  const Row row(place, name);
  for (const Range& range : ranges) {
    std::vector<T> a = sample<T>(range, samples(3000));
    for (const qor::vm::Claim& claim : known_worst(name)) a.push_back(T(claim.at[0]));
    std::vector<Real> wanted;
    for (T x : a) wanted.push_back(exact(Real(x)));
    const int n = int(a.size());
    std::vector<T> other(n);
    T* const unused = other.data();
    compare<T>(
        name, name, wanted, [&](int slot, T* r) { table[slot](n, a.data(), second ? unused : r, second ? r : unused); },
        [&](int slot, T* r) {
          if (second)
            strided[slot](n, a.data(), 1, unused, 1, r, 2);
          else
            strided[slot](n, a.data(), 1, r, 2, unused, 1);
        },
        [&](std::size_t i) { return hexadecimal(a[i]); });
  }
}

}  // namespace detail

// ACCURACY(function, formula in the Real x, ranges...)
#define ACCURACY(function, formula, ...)                                               \
  test::detail::accuracy<test::ElementOf<decltype(qor_zem_kernel_##function##_ttab)>>( \
      #function, qor_zem_kernel_##function##_ttab, qor_zem_kernel_##function##I_ttab,  \
      [](const Real& x) -> Real { return formula; }, {__VA_ARGS__})
// ACCURACY_OF_TWO(function, formulas of the first and of the second result, ranges...)
#define ACCURACY_OF_TWO(function, formula1, formula2, ...) \
  ACCURACY_OF_ONE(function, false, formula1, __VA_ARGS__); \
  ACCURACY_OF_ONE(function, true, formula2, __VA_ARGS__)
#define ACCURACY_OF_ONE(function, second, formula, ...)                                       \
  test::detail::accuracy_of_two<test::ElementOf<decltype(qor_zem_kernel_##function##_ttab)>>( \
      #function, qor_zem_kernel_##function##_ttab, qor_zem_kernel_##function##I_ttab, second, \
      [](const Real& x) -> Real { return formula; }, {__VA_ARGS__})
// ACCURACY2(function, formula in the Reals x and y, range of x, range of y); y may be one number a call
#define ACCURACY2(function, formula, ...)                                               \
  test::detail::accuracy2<test::ElementOf<decltype(qor_zem_kernel_##function##_ttab)>>( \
      #function, qor_zem_kernel_##function##_ttab, qor_zem_kernel_##function##I_ttab,   \
      [](const Real& x, const Real& y) -> Real { return formula; }, __VA_ARGS__)

namespace detail {
template <class Table>
struct Element;
template <class T, class... Others>
struct Element<void (*[3])(int, const T*, Others...)> {
  using type = T;
};
}  // namespace detail
template <class Table>
using ElementOf = typename detail::Element<Table>::type;

// Equal bits, or two NaNs (whose bits matter only where a case says so with same_bits).
template <class T>
bool same(T a, T b) {
  return (std::isnan(a) && std::isnan(b)) || std::memcmp(&a, &b, sizeof a) == 0;
}

// One argument, the result to the bit and the status that the thread then has.
struct Case {
  double a, r;
  int status = ZEM_OK;
};
struct Case2 {
  double a, b, r;
  int status = ZEM_OK;
};

// Each case alone, at every level, contiguous and strided.
template <class T>
void special(const char* name, void (*const (&unit)[3])(int, const T*, T*),
             void (*const (&strided)[3])(int, const T*, int, T*, int), std::initializer_list<Case> cases,
             Place place = Place::current()) {
  const Row row(place, name);
  for (const Case& c : cases) {
    for (int slot = 0; slot < 3; ++slot) {
      ASSERT_TRUE(unit[slot] && strided[slot]) << name;
      const T a[5] = {T(c.a), T(c.a), T(c.a), T(c.a), T(c.a)};
      T r[5] = {};
      const auto check = [&](const char* form) {
        EXPECT_TRUE(same(r[0], T(c.r))) << name << " " << level_name(slot) << " " << form << " of " << std::hexfloat
                                        << c.a << " gives " << r[0] << ", not " << T(c.r);
        EXPECT_EQ(_zemClearErrStatus(), c.status) << name << " " << level_name(slot) << " " << form << " of " << c.a;
      };
      _zemClearErrStatus();
      unit[slot](1, a, r);
      check("alone");
      unit[slot](5, a, r);
      check("in a block");
      strided[slot](2, a, 2, r, 3);
      check("strided");
    }
  }
}
template <class T>
void special2(const char* name, void (*const (&unit)[3])(int, const T*, const T*, T*),
              void (*const (&strided)[3])(int, const T*, int, const T*, int, T*, int),
              std::initializer_list<Case2> cases, Place place = Place::current()) {
  const Row row(place, name);
  for (const Case2& c : cases) {
    for (int slot = 0; slot < 3; ++slot) {
      ASSERT_TRUE(unit[slot] && strided[slot]) << name;
      const T a[5] = {T(c.a), T(c.a), T(c.a), T(c.a), T(c.a)}, b[5] = {T(c.b), T(c.b), T(c.b), T(c.b), T(c.b)};
      T r[5] = {};
      const auto check = [&](const char* form) {
        EXPECT_TRUE(same(r[0], T(c.r))) << name << " " << level_name(slot) << " " << form << " of " << std::hexfloat
                                        << c.a << ", " << c.b << " gives " << r[0] << ", not " << T(c.r);
        EXPECT_EQ(_zemClearErrStatus(), c.status)
            << name << " " << level_name(slot) << " " << form << " of " << c.a << ", " << c.b;
      };
      _zemClearErrStatus();
      unit[slot](1, a, b, r);
      check("alone");
      unit[slot](5, a, b, r);
      check("in a block");
      strided[slot](2, a, 2, b, 2, r, 3);
      check("strided");
    }
  }
}
// SPECIAL(function, {argument, result, status}, ...), SPECIAL2(function, {a, b, result, status}, ...)
#define SPECIAL(function, ...) \
  test::special(#function, qor_zem_kernel_##function##_ttab, qor_zem_kernel_##function##I_ttab, {__VA_ARGS__})
#define SPECIAL2(function, ...) \
  test::special2(#function, qor_zem_kernel_##function##_ttab, qor_zem_kernel_##function##I_ttab, {__VA_ARGS__})
// The same cases in float and in double.
#define SPECIAL_SD(F, ...) SPECIAL(s##F, __VA_ARGS__), SPECIAL(d##F, __VA_ARGS__)
#define SPECIAL2_SD(F, ...) SPECIAL2(s##F, __VA_ARGS__), SPECIAL2(d##F, __VA_ARGS__)

// Results to the bit, level by level.
struct LevelCase {
  double a, la, ha, ep;
};
template <class T>
void levels(const char* name, void (*const (&table)[3])(int, const T*, T*), std::initializer_list<LevelCase> cases) {
  for (const LevelCase& c : cases) {
    for (int slot = 0; slot < 3; ++slot) {
      const T a = T(c.a), wanted = T(slot == 0 ? c.la : slot == 1 ? c.ha : c.ep);
      T r;
      table[slot](1, &a, &r);
      EXPECT_TRUE(same(r, wanted)) << name << " " << level_name(slot) << std::hexfloat << " of " << c.a << " gives "
                                   << r << ", not " << wanted;
    }
  }
}
// LEVELS(function, {argument, result of LA, of HA, of EP}, ...)
#define LEVELS(function, ...) test::levels(#function, qor_zem_kernel_##function##_ttab, {__VA_ARGS__})

// The thread's mode counts subnormal numbers as zero while this lives.
struct FlushToZero {
  FlushToZero() { _zemSetMode(ZEM_FTZDAZ_ON); }
  ~FlushToZero() { _zemSetMode(ZEM_FTZDAZ_OFF); }
};

template <class T>
using Bits = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;

// Results by their bits, at every level: for NaNs, whose bits the cases above don't look at.
template <class T>
void same_bits(const char* name, void (*const (&table)[3])(int, const T*, T*),
               std::initializer_list<std::pair<Bits<T>, Bits<T>>> cases) {
  for (const auto& [from, to] : cases) {
    for (int slot = 0; slot < 3; ++slot) {
      T a, r;
      std::memcpy(&a, &from, sizeof a);
      table[slot](1, &a, &r);
      Bits<T> got;
      std::memcpy(&got, &r, sizeof r);
      EXPECT_EQ(got, to) << name << " " << level_name(slot) << " of bits " << std::hex << from << " gives " << got;
    }
  }
}
// SAME_BITS(function, {bits of the argument, bits of the result}, ...)
#define SAME_BITS(function, ...) test::same_bits(#function, qor_zem_kernel_##function##_ttab, {__VA_ARGS__})

}  // namespace test
