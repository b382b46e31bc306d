// The scaled complementary error function, exp(x^2) erfc x. For x >= 0 it comes from a polynomial in x or 1/x, for x <
// 0 it is 2 exp(x^2) - erfcx(-x). Sums of two numbers carry it to little more than half a unit in the last place.
#include "vm/kernels/errors/erfcx_coefficients.hpp"
#include "vm/kernels/explog/exp.hpp"
#include "vm/kernels/shared/double_double.hpp"

namespace qor::vm {
namespace {

// a b - product, where the product is rounded.
template <class V>
QOR_INLINE V lost(V a, V b, V product) {
  const V a_high = head(a), a_low = a - a_high, b_high = head(b), b_low = b - b_high;
  return (((a_high * b_high - product) + a_low * b_high) + a_high * b_low) + a_low * b_low;
}

// exp(x^2) as a sum of two numbers.
template <int N>
QOR_INLINE Pair<Vec<float, N>> exp_of_square(Vec<float, N> x) {
  // x^2 = k ln 2 + rest, with k and the exponent's bias in the last digits of a sum.
  const auto square = x * x, square_low = lost(x, x, square);
  const auto shifted = square * 1.44269502f + 12583039.0f, k = shifted - 12583039.0f;
  const auto first = square - k * 0.693145752f, second = square_low - k * 1.42860677e-06f;
  const auto rest = first + second, rest_low = (first - rest) + second;
  const auto power = as<float>(as<std::int32_t>(shifted) << 23);

  // rest p ~ exp(rest) - 1, |rest| <= ln2/2, error 2^-29
  const auto p =
      polynomial(rest, 1.0f, 0.5f, 0.166666672f, 0.0416662171f, 0.00833324902f, 0.001394858f, 0.000199241709f);
  const auto scaled = rest * power, product = scaled * p, high = product + power;
  const auto part = high - power, missing = product - part;
  const auto error = ((product - (part + missing)) + lost(scaled, p, product)) + missing;
  return {high, (rest_low * p - 4.04501987e-11f) * power + error};
}
template <int N>
QOR_INLINE Pair<Vec<double, N>> exp_of_square(Vec<double, N> x) {
  // x^2 = n/8 ln 2 + rest.
  const auto square = x * x, square_low = lost(x, x, square);
  const auto shifted = square * 1.4426950408889634 + 0x1.8p49, n = shifted - 0x1.8p49;
  const auto rest = (n * 0x1.8432a1b0e2634p-43 + square_low) + (square - n * 0x1.62e42fefa4p-1);
  const auto [root, relative_low] = gather_pairs(tables::exp2_relative_64, table_index<3>(shifted) << 3);
  const auto power = times_power<3>(root, shifted);

  // p ~ exp(rest) - 1 with relative_low = 0, |rest| <= ln2/16, error 2^-57
  const auto p = polynomial(rest, relative_low, 1.0, 0x1.0000000000171p-1, 0x1.5555555555719p-3, 0x1.5555554653266p-5,
                            0x1.11111105ba12ep-7, 0x1.6c1d00ce9b534p-10, 0x1.a020f2b8eaa16p-13);
  const auto product = p * power, high = product + power;
  return {high, lost(power, p, product) + (product - (high - power))};
}

struct ErfcxFloat {
  using T = float;
  // Where subnormal numbers count as zero, 1.38 units from 2^64 on: the quotient's low part vanishes.
  static constexpr float ulp = 0.96;
  static constexpr double worst = 0x1.ff0e32p-1;
  static constexpr int coefficients = std::size(erfcx_float);
  QOR_INLINE static auto coefficient(int i, auto interval) { return one_of_four(erfcx_float[i], interval); }
  static constexpr float below_one(int i) { return erfcx_float[i][0]; }
  static constexpr float inverse_root_pi = 0.564189613f, far = 0x1p64f, least = -9.38241386f;
  // 1/(sqrt(pi) |x|) from the rounded quotient, what that lacks and what the constant lacks.
  QOR_INLINE static auto beyond(auto quotient, auto lacking) {
    return (lacking - 5.19642533e-08f) * quotient + quotient;
  }
};
struct ErfcxDouble {
  using T = double;
  static constexpr float ulp = 0.94;
  static constexpr double worst = 0x1.5633164c972f3p-8;
  static constexpr int coefficients = std::size(erfcx_double[0]);
  QOR_INLINE static auto coefficient(int i, auto interval) {
    const auto [even, odd] = gather_pairs(erfcx_double, interval, i / 2 * 2);
    return i % 2 ? odd : even;
  }
  static constexpr double below_one(int i) { return erfcx_double[0][i]; }
  static constexpr double inverse_root_pi = 0x1.20dd750429b6dp-1, far = 0x1p512, least = -26.62873571375149;
  QOR_INLINE static auto beyond(auto quotient, auto) { return quotient; }
};

template <class Function>
struct Erfcx : Function {
  using T = typename Function::T;
  using In = T;
  using Out = T;

  template <int N>
  QOR_INLINE static void vector(Vec<T, N> x, Vec<T, N>& r) {
    using V = Vec<T, N>;
    const V size = abs(x);
    const auto near = size < 1;
    if (all(near)) {
      r = any(x < 0) ? of_small<true>(x) : of_small<false>(x);
    } else {
      const auto far = ~(size < Function::far);
      const V above = select(far, V(Function::inverse_root_pi), 1), quotient = above / size;
      const V finite = min(size, std::numeric_limits<T>::max()), product = finite * quotient;
      const V lacking = (above - product) - lost(finite, quotient, product);

      // t + t_low is |x| below 1 and 1/|x| from there on.
      const auto k = interval(size);
      const auto c = [&](int i) QOR_INLINE_LAMBDA { return Function::coefficient(i, k); };
      const V centre = c(0), t = select(near, size, quotient), u = t - centre;
      const V t_low = select(near, size - (centre + u), lacking * quotient);

      // Below 1 that is the result, beyond it still has to be divided by |x|.
      const auto [high, low] = series(u, t_low, c);
      const V t_high = head(t), t_rest = t - t_high, p_high = head(high), p_rest = high - p_high;
      const V divided =
          ((((t * low + t_low * high) + p_high * t_rest) + p_rest * t_high) + t_rest * p_rest) + t_high * p_high;
      r = select(near, high + low, select(far, Function::beyond(quotient, lacking), divided));
      reflect_negative(x, select(near, high, r), select(near, low, 0), r);
    }
  }

 private:
  // On their own, since in `vector` they would take registers from the longer formula. Without a branch, the compiler
  // mixes the steps of both sides of the axis, which are long chains.
  template <bool some_negative, class V>
  [[gnu::noinline]] static V of_small(V x) {
    const V size = abs(x), centre = Function::below_one(0), u = size - centre;
    const auto c = [](int i) QOR_INLINE_LAMBDA { return V(Function::below_one(i)); };
    if constexpr (some_negative) {
      const auto e = exp_of_square(size);
      const auto [high, low] = series(u, size - (centre + u), c);
      return select(x < 0, reflected(e, high, low), high + low);
    }
    const auto [high, low] = series(u, size - (centre + u), c);
    return high + low;
  }

  // The polynomial at this distance u + u_low from its interval's centre. Sums of two numbers begin with the linear
  // term.
  template <class V>
  QOR_INLINE static Pair<V> series(V u, V u_low, const auto& c) {
    constexpr int constant = Function::coefficients - 3, linear = constant - 1;
    V p = c(1);
    repeat<linear - 3>([&](auto i) QOR_INLINE_LAMBDA { p = p * u + c(i + 2); });
    V low = u_low * p;
    p = p * u + c(linear - 1);
    low = u_low * p + (low * u + c(constant + 1));
    V first = u * p, sum = first + c(linear);
    p = ((first - (sum - c(linear))) + lost(u, p, first)) + sum;
    low = u_low * p + (low * u + c(constant + 2));
    first = u * p;
    const V high = first + c(constant), part = high - c(constant), missing = first - part;
    return {high, low - ((((part + missing) - first) - lost(u, p, first)) - missing)};
  }

  // For x < 0: 2 exp(x^2) - erfcx |x|, that being high + low, with the error of the difference.
  template <class V>
  QOR_INLINE static V reflected(Pair<V> exp, V high, V low) {
    const V twice = exp.high + exp.high, difference = twice - high, back = twice - difference;
    const V error = high - ((twice - (difference + back)) + back), rest = exp.low - low * T(0.5);
    return ((rest + rest) - error) + difference;
  }
  template <class V>
  QOR_INLINE static void reflect_negative(V x, V high, V low, V& r) {
    const auto negative = x < 0;
    if (!any(negative)) return;
    const V result = reflected(exp_of_square(abs(x)), high, low);
    r = select(negative, select(x >= Function::least, result, infinity<T>), r);
  }

  // 0 below 1, 1 below 2, 2 below 4, 3 from there on.
  template <int N>
  QOR_INLINE static auto interval(Vec<T, N> size) {
    using Bits = std::make_unsigned_t<IntegerOf<T>>;
    constexpr int exponent = std::numeric_limits<T>::digits - 1;
    return (as<Bits>(min(max(size, T(0.5)), T(4))) >> exponent) - (std::bit_cast<Bits>(T(0.5)) >> exponent);
  }
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sErfcx, la_ha_ep, Erfcx<ErfcxFloat>)
QOR_UNARY(dErfcx, la_ha_ep, Erfcx<ErfcxDouble>)
