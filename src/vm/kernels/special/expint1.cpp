// The exponential integral E1(x), the integral of exp(-t)/t from x to infinity.
#include "vm/kernels/special/pieces.hpp"

namespace qor::vm {
namespace {

// E1(x) = -gamma - ln x + x - x^2 (1/(2 2!) - x/(3 3!) + ...)
struct Small {
  double c[11];
  constexpr Small() : c() {
    double factorial = 1;
    for (int k = 2; k < 13; ++k) {
      // The alternating sign goes into the factorial: k = 2 gives c[0] = 1/(2 * -2) = -1/4, k = 3
      // gives c[1] = 1/(3 * 6) = 1/18. So the caller adds the series.
      factorial *= -k;
      c[k - 2] = 1 / (k * factorial);
    }
  }
};
constexpr Small small;

template <class W>
W expint1(double x) {
  // exp(-760) is far below the smallest subnormal double, about exp(-744.4). This also keeps
  // infinity away from the table.
  if (x > 760) return 0;
  if (x >= 0.125) return exponential<W>(-x) * by_pieces<W>(tables::expint1_scaled_begins, tables::expint1_scaled, x);
  // Both brackets add to the result, so nothing cancels between them: near x = 0.125 they are
  // 0.1212 and -1.5022, which gives 1.6234.
  return (W(x) + x * x * series(small.c, x)) - (std::numbers::egamma_v<W> + ln_positive<W>(x));
}

template <class T>
struct ExpInt1 : ExtendedPrecision, Kernel<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 0.501 : 0.65;
  static constexpr double worst = 0x1.19baa25250069p+9;

  static int lane(T x, T& r) {
    if (x > 0) {
      r = T(expint1<Working<T>>(x));
    } else if (x == 0) {
      r = infinity<T>;
      return ZEM_SINGULARITY;
    } else if (x < 0) {
      r = std::numeric_limits<T>::quiet_NaN();
      return ZEM_DOMAIN;
    } else {
      // Only a NaN gets here, as it fails all three comparisons.
      r = x + x;
    }
    return ZEM_OK;
  }
};

// E1(x) + ln x on (0, 10], for y = 5 - x.
template <class T>
struct WithoutLogarithm;
template <>
struct WithoutLogarithm<float> {
  // value(y) ~ expint1(5 - y) + log(5 - y), |y| <= 5, error 2^-15
  QOR_INLINE static auto value(auto y) {
    // Without its logarithm the function is smooth down to 0, so one quotient serves the whole
    // interval. At y = 0 it is 0.61796/0.38368 = 1.6106, which is E1(5) + ln 5.
    return polynomial(y, 0.61795662332482981, -0.30415138090704885, 0.057657302916482495, -0.0060529593846943121,
                      0.0003576236261953008, -1.1349075399332437e-05, 9.9945238108379509e-08) /
           polynomial(y, 0.38368428851906172, -0.14152087665196872, 0.022915442760991896, -0.0020620581238316631,
                      0.00010569058610303819, -2.6718045824040621e-06, 1.5616497239074899e-08);
  }
};
template <>
struct WithoutLogarithm<double> {
  // value(y) ~ expint1(5 - y) + log(5 - y), |y| <= 5, error 2^-32
  QOR_INLINE static auto value(auto y) {
    return polynomial(y, 0.48787649436689384, -0.26854031997025474, 0.061617092758086307, -0.0085335127639560946,
                      0.00078890750540161795, -5.193143385335539e-05, 2.4376112175956565e-06, -8.1323966278097702e-08,
                      1.7791344095889756e-09, -2.2499706548718836e-11, 8.2196067816486196e-14) /
           polynomial(y, 0.302918584510322, -0.12937203355115354, 0.025910113961658016, -0.0032051382657989408,
                      0.00027103076981687833, -1.6334288200354284e-05, 7.0668990224256064e-07, -2.1402657609792409e-08,
                      4.2112228974879683e-10, -4.4346818837025371e-12, 1.1408376231086983e-14);
  }
};

// Trades digits for speed: 2e6 units in the last place leave about 32 of a double's 53 bits.
// Flagged lanes still get the precise `lane` of the base.
template <class T>
struct ExpInt1Fast : ExpInt1<T> {
  static constexpr float ulp = sizeof(T) == 4 ? 200 : 2e6;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.100b1p-2 : 0x1.3db1ecd9e492bp+3;
  static constexpr int registers = sizeof(T) == 4 ? 2 : 3;

  QOR_INLINE static auto vector(auto x, auto& r) {
    // As in Ln of doubles, whose table serves floats too.
    constexpr int cut = sizeof(T) == 4 ? 12 : 26;
    const auto m = multiply<512, cut>(x, T(0x1p-10), T(1));
    const auto u = as_doubles(m.u);
    // Adding the logarithm back is a subtraction that cancels more and more as x grows: at 10,
    // 2.302589 - 2.302585 leaves 4.2e-6. Floats therefore do it in double and are rounded only at
    // the end.
    r = from_doubles<T>(WithoutLogarithm<T>::value(as_doubles(T(5) - x)) - short_ln(x, m, ln_bend(u) + u));
    // Zeros, negative and subnormal numbers all lie below the smallest normal one, so one
    // comparison flags them.
    return above(x, 10) | (x < std::numeric_limits<T>::min());
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sExpInt1, la_ha, ExpInt1<float>)
QOR_UNARY(sExpInt1, ep, ExpInt1Fast<float>)
QOR_UNARY(dExpInt1, la_ha, ExpInt1<double>)
QOR_UNARY(dExpInt1, ep, ExpInt1Fast<double>)
