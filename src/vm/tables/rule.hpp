// Writes constant tables from their rules. A file NAME.tables.cpp here is a program whose output becomes the header
// <tables/NAME.hpp>, made anew whenever its rules change:
//
//   int main() {
//     table<double>("exp2_64", 64, [](int j) { return exp2(Real(j) / 64); });
//     rows<double, 2>("exp2_hilo_64", 64, [](int j) { return high_low<double>(exp2(Real(j) / 64)); });
//   }
//
// gives qor::tables::exp2_64[64] and qor::tables::exp2_hilo_64[64][2].
#pragma once
#include <array>
#include <cmath>
#include <concepts>
#include <cstdio>
#include <limits>
#include <type_traits>

#include "real.hpp"

namespace rule_detail {

template <class T>
constexpr const char* type_name = std::same_as<T, float>           ? "float"
                                  : std::same_as<T, double>        ? "double"
                                  : std::same_as<T, unsigned long> ? "unsigned long"
                                  : std::same_as<T, unsigned>      ? "unsigned"
                                                                   : "long double";

inline void number(unsigned long x) { std::printf("0x%lx, ", x); }
template <std::floating_point T>
void number(T x) {
  const char* suffix = std::same_as<T, float> ? "f" : std::same_as<T, long double> ? "L" : "";
  if (std::isinf(x)) {
    std::printf("%s__builtin_inf%s(), ", x < 0 ? "-" : "", std::same_as<T, long double> ? "l" : suffix);
  } else {
    std::printf("%La%s, ", static_cast<long double>(x), suffix);
  }
}

inline struct Header {
  Header() { std::puts("#pragma once\nnamespace qor::tables {"); }
  ~Header() { std::puts("}  // namespace qor::tables"); }
} header;

}  // namespace rule_detail

// rule(j) gives entry j, as a Real that is rounded to nearest or as a T (which may be unsigned or unsigned long, for bits).
template <class T, class Rule>
void table(const char* name, int size, Rule rule) {
  std::printf("alignas(64) inline constexpr %s %s[%d] = {\n", rule_detail::type_name<T>, name, size);
  for (int j = 0; j < size; ++j) {
    if constexpr (std::is_same_v<decltype(rule(j)), Real>) {
      rule_detail::number(rule(j).template to<T>());
    } else {
      rule_detail::number(T(rule(j)));
    }
    if (j % 4 == 3) std::puts("");
  }
  std::puts("};");
}

// rule(j) gives row j as an std::array<T, width>.
template <std::floating_point T, int width, class Rule>
void rows(const char* name, int size, Rule rule) {
  std::printf("alignas(64) inline constexpr %s %s[%d][%d] = {\n", rule_detail::type_name<T>, name, size, width);
  for (int j = 0; j < size; ++j) {
    std::printf("{");
    const std::array<T, width> row = rule(j);
    for (T x : row) rule_detail::number(x);
    std::puts("},");
  }
  std::puts("};");
}

// The value as a high part of so many bits (all that T holds by default) and a low part, both rounded to nearest.
template <std::floating_point T>
std::array<T, 2> high_low(const Real& value, int high_bits = std::numeric_limits<T>::digits) {
  const Real high = value.bits(high_bits);
  return {high.to<T>(), (value - high).to<T>()};
}
