/*
 * Measures errors against exact values, picks the arguments to try, and looks up the accuracy each
 * kernel claims. The claims come from one list of functions, expanded twice: first to declare the
 * claim symbols, then to build rows of pointers to them. A map made from those rows at the first
 * lookup answers all later ones.
 */
#include "support/vector_math.hpp"

#include <algorithm>
#include <map>
#include <random>

namespace test {

// NaN matches only NaN, and an infinity only the same infinity; any other mix counts as an
// infinite error. An exact value too large for T is expected to become infinity.
template <class T>
double ulps(T result, const Real& exact) {
  const bool no_number = mpfr_nan_p(exact.v);
  if (std::isnan(result) || no_number) return std::isnan(result) && no_number ? 0 : inf;
  const T nearest = exact.to<T>();
  if (std::isinf(result) || std::isinf(nearest)) return result == nearest ? 0 : inf;
  // The exponent of the smallest subnormal, -1021 - 53 = -1074 for double; units don't shrink
  // below it.
  constexpr int digits = std::numeric_limits<T>::digits, lowest = std::numeric_limits<T>::min_exponent - digits;
  // For a double near 1.0 this is 0 + 1 - 53 = -52, so one unit is 2^-52.
  const int exponent = nearest == 0 ? lowest : std::max(std::ilogb(nearest) + 1 - digits, lowest);
  return (abs(Real(result) - exact) / Real(std::ldexp(1.0L, exponent))).to<double>();
}
template double ulps(float, const Real&);
template double ulps(double, const Real&);

template <class T>
std::vector<T> sample(Range range, int count) {
  // A fixed seed gives the same arguments on every run, so a failure can be repeated.
  std::mt19937_64 random(20240229);
  std::uniform_real_distribution<double> part(0, 1);
  std::vector<T> numbers = {T(range.from), T(range.to)};
  // Spread over the exponents too, as far as the range reaches down to zero.
  const double top = std::max(std::fabs(range.from), std::fabs(range.to));
  const double away = range.from > 0 ? range.from : range.to < 0 ? -range.to : 0;
  // For {0.1, 10} the bottom is 0.1; for {-5, 5}, which contains zero, it is 5e-12.
  const double bottom = std::max(away, top * 1e-12);
  while (int(numbers.size()) < count) {
    numbers.push_back(T(range.from + (range.to - range.from) * part(random)));
    // Even steps in the logarithm: from 0.1 to 10, a part of 0.5 gives 1.
    const double size = bottom * std::pow(top / bottom, part(random));
    for (double x : {size, -size}) {
      // A pass adds one to three numbers, so the result can be slightly longer than count.
      if (x >= range.from && x <= range.to) numbers.push_back(T(x));
    }
  }
  // Rounding to T may have left the range.
  for (T& x : numbers) x = std::clamp(x, T(range.from), T(range.to));
  return numbers;
}
template std::vector<float> sample(Range, int);
template std::vector<double> sample(Range, int);

extern "C" {
// Weak, since the tests of the library itself hold no kernels.
#define ULP(function, level) [[gnu::weak]] extern const qor::vm::Claim zem_##function##_##level##_claim;
// The word after ULPS_ tells which levels share a kernel, and thus a claim: la_ha means one symbol
// for LA and HA and another for EP.
#define ULPS_la_ha_ep(function) ULP(function, la_ha_ep)
#define ULPS_la_ha(function) ULP(function, la_ha) ULP(function, ep)
#define ULPS_la_ep(function) ULP(function, la_ep) ULP(function, ha)
// Here only the strided form has a kernel for each level.
#define ULPS_la_ep_strided_each(function) ULPS_la_ep(function)
#define ULPS_each(function) ULP(function, la) ULP(function, ha) ULP(function, ep)
#define ULPS_STRIDED_la_ha_ep(function) ULPS_la_ha_ep(function##I)
#define ULPS_STRIDED_la_ha(function) ULPS_la_ha(function##I)
#define ULPS_STRIDED_la_ep(function) ULPS_la_ep(function##I)
#define ULPS_STRIDED_la_ep_strided_each(function) ULPS_each(function##I)
#define ULPS_STRIDED_each(function) ULPS_each(function##I)
#define QOR_FUNCTION(t, F, form, levels, la, ha, ep) ULPS_##levels(t##F) ULPS_STRIDED_##levels(t##F)
#define QOR_PACK(t, F, form)
#include <qor/vector_math_functions.def>
#undef QOR_FUNCTION
}

const Claims& claims(const std::string& function) {
// Pointers in slot order LA, HA, EP; a shared claim is repeated, so that lookups need not know
// about the sharing.
#define CLAIMS_la_ha_ep(f) \
  { &zem_##f##_la_ha_ep_claim, &zem_##f##_la_ha_ep_claim, &zem_##f##_la_ha_ep_claim }
#define CLAIMS_la_ha(f) \
  { &zem_##f##_la_ha_claim, &zem_##f##_la_ha_claim, &zem_##f##_ep_claim }
#define CLAIMS_la_ep(f) \
  { &zem_##f##_la_ep_claim, &zem_##f##_ha_claim, &zem_##f##_la_ep_claim }
#define CLAIMS_la_ep_strided_each(f) CLAIMS_la_ep(f)
#define CLAIMS_each(f) \
  { &zem_##f##_la_claim, &zem_##f##_ha_claim, &zem_##f##_ep_claim }
#define CLAIMS_STRIDED_la_ha_ep(f) CLAIMS_la_ha_ep(f##I)
#define CLAIMS_STRIDED_la_ha(f) CLAIMS_la_ha(f##I)
#define CLAIMS_STRIDED_la_ep(f) CLAIMS_la_ep(f##I)
#define CLAIMS_STRIDED_la_ep_strided_each(f) CLAIMS_each(f##I)
#define CLAIMS_STRIDED_each(f) CLAIMS_each(f##I)
#define QOR_FUNCTION(t, F, form, levels, la, ha, ep) \
  {#t #F, CLAIMS_##levels(t##F)}, {#t #F "I", CLAIMS_STRIDED_##levels(t##F)},
  static const struct {
    const char* function;
    const qor::vm::Claim* level[3];  // null if there is none
  } rows[] = {
#include <qor/vector_math_functions.def>
  };
  // The compiler would take half a minute for these rows as a map's initializer.
  static const std::map<std::string, Claims> all = [] {
    std::map<std::string, Claims> all;
    for (const auto& row : rows) {
      for (int slot = 0; slot < 3; ++slot) {
        // An undefined weak symbol has a null address, which must not be read.
        all[row.function].level[slot] = row.level[slot] ? *row.level[slot] : qor::vm::Claim{0};
      }
    }
    return all;
  }();
  return all.at(function);
}

}  // namespace test
