// Sinpi and Cospi: by a polynomial beside the nearest whole number; or, for the highest accuracy in double precision,
// by the sum from the nearest step of a table.
#include "vm/kernels/trig/sinpi.hpp"

namespace qor::vm {
namespace {

// sin(pi v) for |v| up to 1/2, in the precision of the argument.
template <class Level>
struct Direct {
  static constexpr int registers = 4;
  QOR_INLINE static auto of_rest(auto rest) { return Level::sine(rest); }
  QOR_INLINE static auto of_complement(auto rest) { return Level::sine(0.5 - abs(rest)); }
};

// The claims of the levels are for both functions.
struct Float : Direct<Float> {
  using T = float;
  static constexpr float ulp = 3.1f;
  static constexpr double worst = 0x1.a33b8p-9;
  // sine(v) ~ sin(pi v), |v| <= 1/2, relative error 2^-24
  QOR_INLINE static auto sine(auto v) {
    return polynomial(v * v, 3.1415927f, -5.1677103f, 2.5500777f, -0.5982922f, 0x1.3ep-4f) * v;
  }
};
struct FloatHigh : SineInDouble {
  using T = float;
  static constexpr float ulp = 0.62f;
  static constexpr double worst = 0x1.682ce4p-14;
};
struct DoubleLow : Direct<DoubleLow> {
  using T = double;
  static constexpr float ulp = 3.2f;
  static constexpr double worst = 0x1.bd59fedf06506p-28;
  // sine(v) ~ sin(pi v), |v| <= 1/2, relative error 2^-54
  QOR_INLINE static auto sine(auto v) {
    return polynomial(v * v, 3.141592653589793, -5.167712780049969, 2.5501640398773002, -0.5992645293189474,
                      0.0821458865731442, -0.007370430506269416, 0.00046629981785601993, -2.1903501175879917e-05,
                      7.697867779764488e-07) *
           v;
  }
};
struct DoubleFast : Direct<DoubleFast> {
  using T = double;
  static constexpr float ulp = 4.7e5f;
  static constexpr double worst = 0x1.cedde3c508812p+31;
  template <class V>
  QOR_INLINE static V sine(V v) {
    // v polynomial ~ sin(pi v), |v| <= 1/2, relative error 2^-34
    const V value = polynomial(v * v, 3.141592653589793, -5.167712764656016, 2.5501633199545544, -0.5992522091091317,
                               0.082050453402592, -0.007028468963895468) *
                    v;
    return max(V(-1), min(V(1), value));  // close to 1 the polynomial passes it
  }
};

template <class Level>
struct Sinpi : Kernel<typename Level::T, Level::registers> {
  static constexpr float ulp = Level::ulp;
  static constexpr double worst = Level::worst;
  QOR_INLINE static void vector(auto x, auto& r) {
    const NearestWhole whole(x);
    r = whole.sine(Level::of_rest(whole.rest), x);
  }
};
template <class Level>
struct Cospi : Kernel<typename Level::T, Level::registers> {
  static constexpr float ulp = Level::ulp;
  static constexpr double worst = Level::worst;
  QOR_INLINE static void vector(auto x, auto& r) {
    const NearestWhole whole(x);
    r = whole.cosine(Level::of_complement(whole.rest));
  }
};

struct SinpiHigh : SineByTable<InHalfTurns<double>> {  // subnormal results: 0.75 units
  static constexpr double worst = 0x1.37df184ae7d8dp-11;
  static int lane(double x, double& r) {
    r = tiny_half_turns(x);
    return std::isfinite(x) ? ZEM_OK : Circular::lane(x, r);
  }
};
struct CospiHigh : CosineByTable<InHalfTurns<double>> {
  static constexpr double worst = 0x1.b617c07f8c0dfp+24;
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sSinpi, la, Sinpi<Float>)
QOR_UNARY(sSinpi, ha, Sinpi<FloatHigh>)
QOR_UNARY(sSinpi, ep, Sinpi<Float>)
QOR_UNARY(dSinpi, la, Sinpi<DoubleLow>)
QOR_UNARY(dSinpi, ha, SinpiHigh)
QOR_UNARY(dSinpi, ep, Sinpi<DoubleFast>)

QOR_UNARY_UNIT(sCospi, la_ep, Cospi<Float>)
QOR_UNARY_STRIDED(sCospi, la, Cospi<Float>)
QOR_UNARY_STRIDED(sCospi, ep, Cospi<Float>)
QOR_UNARY(sCospi, ha, Cospi<FloatHigh>)
QOR_UNARY(dCospi, la, Cospi<DoubleLow>)
QOR_UNARY(dCospi, ha, CospiHigh)
QOR_UNARY(dCospi, ep, Cospi<DoubleFast>)
