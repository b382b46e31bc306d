// The error function: erf(a + d) = erf a + erf'(a) d (1 - a d + ...) from the nearest node a, with the sign of x.
#include "vm/kernels/errors/node.hpp"

namespace qor::vm {
namespace {

template <class T>
struct Erf : Kernel<T> {
  static constexpr T last = sizeof(T) == 4 ? T(3.9296875) : T(5.9921875);  // the last node, where erf is 1

  // |x| from its node. A NaN stays in d.
  template <int steps, int N>
  QOR_INLINE static FromNode<T, N> reduce(Vec<T, N> x) {
    const auto size = abs(x);
    auto [at, d, index] = from_node<steps>(size, last);
    return {at, min(d, size), index};
  }
};

struct ErfFloatFast : Erf<float> {
  static constexpr float ulp = 280;
  static constexpr double worst = 0x1.c00012p-6;
  QOR_INLINE static void vector(auto x, auto& r) {
    const auto [at, d, index] = reduce<128>(x);
    const auto [value, slope] = gather_pairs(tables::erff_128, index);
    r = (d * slope + value) | sign_of(x);
  }
};

struct ErfFloatLow : Erf<float> {
  static constexpr float ulp = 2;
  static constexpr double worst = 0x1.c373e6p-9;
  QOR_INLINE static void vector(auto x, auto& r) {
    const auto [at, d, index] = reduce<128>(x);
    const auto [value, slope] = gather_pairs(tables::erff_128, index);
    // bend ~ mean(2 u, d^2) - 1 with d = 1/256 and at = u/d, |u| <= 0.016, error 2^-12
    const auto bend = (d * d) * -0.333334863f - at * d;
    r = ((bend * d + d) * slope + value) | sign_of(x);
  }
};

struct ErfDoubleFast : Erf<double> {
  static constexpr float ulp = 3.2e5;
  static constexpr double worst = 0x1.c5bfffe4d6832p-9;
  QOR_INLINE static void vector(auto x, auto& r) {
    const auto [at, d, index] = reduce<128>(x);
    const auto [value, slope] = gather_pairs(tables::erf_128, index);
    const auto u = at * d, first = slope * d;
    // bend ~ mean(2 u, d^2) - 1 with d = 1/256, |u| <= 0.024, error 2^-17
    const auto bend =
        (u * 0.5000019073510884 - 0.33333504994947405) * (d * d) + (u * 0.6666678110767819 - 1.0000014305126206) * u;
    r = ((bend * first + first) + value) | sign_of(x);
  }
};

struct ErfDoubleLow : Erf<double> {
  static constexpr float ulp = 2.6;
  static constexpr double worst = 0x1.0004093794111p-8;
  QOR_INLINE static void vector(auto x, auto& r) {
    const auto [at, d, index] = reduce<128>(x);
    const auto [value, slope] = gather_pairs(tables::erf_128, index);
    const auto u = at * d, d2 = d * d, first = slope * d;
    // a + (b + c) d^2 ~ mean(2 u, d^2) - 1 with d = 1/256, |u| <= 0.024, error 2^-38
    const auto a =
        polynomial(u, 0.6666666666663743, -0.3333333333331433, 0.13333346957258876, -0.044444492128545655) * (u * u) -
        u;
    const auto b = polynomial(u, 0.4999999999993861, -0.4000006130767937, 0.2222225798503483) * u;
    const auto c = (u * -0.1666669845582995 + 0.10000027247855717) * d2 - 1.0 / 3;
    r = ((((b + c) * d2 + a) * first + first) + value) | sign_of(x);
  }
};

// At high accuracy the value has a low part, and the slope lacks the factor 2/sqrt(pi) = 1 + 0.128..., which is in the
// series. Both come `scale` times as large.
struct FloatSeries {
  using Element = float;
  static constexpr auto& table = tables::erff_exact_256;
  static constexpr int steps = 256;
  static constexpr float scale = 64;
  // bend(u, d) ~ mean(2 u, d^2) 2/sqrt(pi) - 1 with d = 1/512, |u| <= 0.008, error 2^-22
  QOR_INLINE static auto bend(auto u, auto d) {
    return (u * 0.752252936f - 1.12837934f) * u + (0.128379166f - (d * d) * 0.376126826f);
  }
};
struct DoubleSeries {
  using Element = double;
  static constexpr auto& table = tables::erf_exact_128;
  static constexpr int steps = 128;
  static constexpr double scale = 0x1p32;
  // bend(u, d) ~ mean(2 u, d^2) 2/sqrt(pi) - 1 with d = 1/256, |u| <= 0.024, error 2^-38
  QOR_INLINE static auto bend(auto u, auto d) {
    const auto d2 = d * d;
    const auto in_d6 = (d2 * 0.005223977625442188 - 0.026866170645131252) * d2 +
                       polynomial(u, 0.11283791670955126, -0.18806359805613845, 0.16119738257320032);
    const auto in_d4 =
        in_d6 * d2 + polynomial(u, -0.37612638903183754, 0.5641895835470636, -0.45135235862128686, 0.25075132956135204);
    const auto in_u = polynomial(u, -1.1283791670955126, 0.7522527780633452, -0.3761263890316231, 0.15045070934227256,
                                 -0.05015023900999141);
    return in_d4 * d2 + (in_u * u + 0.1283791670955126);
  }
};

template <class Series>
struct ErfHigh : Erf<typename Series::Element> {
  using T = typename Series::Element;
  static constexpr float ulp = 0.79;
  static constexpr double worst = sizeof(T) == 4 ? 0x1.c02de4p-7 : -0x1.c5b4e36092525p-9;
  QOR_INLINE static void vector(auto x, auto& r) {
    const auto size = abs(x);
    const auto node = from_node<Series::steps>(size, Erf<T>::last);
    // The first nodes count as 0, so that small results keep their accuracy. A NaN stays in d.
    const auto far = size >= T(3.5 / Series::steps);
    const auto at = select(far, node.at, T(0)), d = select(far, node.d, size);
    const auto [value, rest, slope, unused] = gather_rows(Series::table, node.index);
    const auto first = slope * d;
    r = (((Series::bend(at * d, d) * first + rest) + first) * (1 / Series::scale) + value) | sign_of(x);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sErf, la, ErfFloatLow)
QOR_UNARY(sErf, ha, ErfHigh<FloatSeries>)
QOR_UNARY(sErf, ep, ErfFloatFast)
QOR_UNARY(dErf, la, ErfDoubleLow)
QOR_UNARY(dErf, ha, ErfHigh<DoubleSeries>)
QOR_UNARY(dErf, ep, ErfDoubleFast)
