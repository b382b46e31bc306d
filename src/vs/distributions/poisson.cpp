// Poisson numbers. The exact method inverts a table for means below 27, and rejects from a triangle, parallelograms and
// exponential tails above (PTPE by Schmeiser and Kachitvichyanukul, 1981, whose letters are M, p1 to p4, c and lambda
// for the tails). The others transform normal numbers.
#include <bit>
#include <cmath>
#include <tables/poisson_quantile.hpp>

#include "vs/distributions/discrete.hpp"

namespace qor::vs {
namespace {

struct Law {
  double mean;
  double step(double x) const { return mean / x; }  // f(x) / f(x - 1)
};

struct Hat {
  float lambda, mode, inverse_mode, inverse_cube, ln_ratio, p1, p2, p3, p4, c, inverse_c, inverse_p1, xm, xl, xr;
  float lambda_left, lambda_right, inverse_left, inverse_right, end;
  Ratios<float, 32> ratios;

  void fill(double mean) {
    const double m = std::trunc(mean);
    const double width = std::trunc(std::sqrt(m) * 2.195 - 2.2), left = m - width, right = m + width + 1;
    p1 = float(width + 0.5);
    c = float(8.56 / (mean + 6.83) + 0.133);
    lambda_left = float(tail_rate((mean - left) / mean));
    lambda_right = float(tail_rate((right - mean) / right));
    inverse_left = 1 / lambda_left;
    inverse_right = 1 / lambda_right;
    p2 = p1 * (1 + 2 * c);
    p3 = float((8.25 / (mean + 10.86) + 0.109) / lambda_left + p2);
    p4 = c * inverse_right + p3;
    inverse_c = 1 / c;
    inverse_p1 = 1 / p1;
    if (mean <= 100) ratios.fill(Law{mean}, m);  // others are tested by logarithms
    // Nobody reads these here; saved streams have them.
    lambda = float(mean);
    mode = float(m);
    inverse_mode = 1 / mode;
    inverse_cube = inverse_mode * inverse_mode * inverse_mode;
    ln_ratio = float(__kaddLn(m / mean));
    xm = mode + 0.5f;
    xl = float(left);
    xr = float(right);
    end = float(log_end(mean));
  }

  void draw(double mean, StreamState& stream, std::int32_t n, std::int32_t* r) const {
    const double m = std::trunc(mean), log_f = log_end(mean);
    accept_under(*this, m + 0.5, stream, n, r, [=, this](double height, double x) {
      if (x <= 0) return false;  // a true zero has no chance with such means
      if (mean <= 100) return ratios.reach(Law{mean}, m, height, x);
      if (height == 0 || height > 1) return height == 0;
      const double w = 1 / x;
      return !(__kaddLn(height) > x + log_f + (x + 0.5) * __kaddLn(mean * w) - (1 / 12. + w * w / 360) * w);
    });
  }

 private:
  // What ln f(x)/f(M) has of M.
  static double log_end(double mean) {
    const double m = std::trunc(mean), w = 1 / m;
    return (m + 0.5) * __kaddLn(m / mean) - m + (1 / 12. - w * w / 360) * w;
  }
};

// The stream keeps the set-ups of its last large and its last small mean. A small one has been made when its table
// doesn't begin with 0.
struct Setup {
  Hat hat;
  double mean, cdf[42];
  double hat_mean, reserved;
};
static_assert(offsetof(Setup, mean) == 336);

void exact(StreamState& stream, std::int32_t n, std::int32_t* r, double mean) {
  Setup& setup = chunk<poisson_setup, Setup>(stream);
  if (mean >= 0x1p32) {  // no such number is an integer of 32 bits
    std::fill_n(r, std::max(n, 0), INT32_MIN);
    return;
  }
  if (mean >= 27) {
    const ExceptionsMasked masked;
    const ErrorsTo errors(finite_result<float>);
    if (setup.hat_mean != mean) setup.hat.fill(mean);
    setup.hat_mean = mean;
    setup.hat.draw(mean, stream, n, r);
    return;
  }
  const std::int32_t mode = std::clamp(to_integer(mean), 0, 26), entries = mode + 16;
  const auto next = [=](double x, double f) { return f * mean / x; };
  if (setup.mean != mean || setup.cdf[0] == 0) {
    const ExceptionsMasked masked;
    double f = exp<HA>(-mean), sum = f;
    setup.cdf[0] = f;
    for (std::int32_t k = 1; k < entries; ++k) setup.cdf[k] = sum += f = next(k, f);
    setup.mean = mean;
  }
  invert(stream, n, r, setup.cdf, entries, mode, false, next);
}

// c0 + c1 t + ...
template <int count>
double polynomial(const double* c, double t) {
  double sum = c[count - 1];
  for (int i = count - 1; i-- > 0;) sum = sum * t + c[i];
  return sum;
}
template <int count>
double polynomial(const double (&c)[count], double t) {
  return polynomial<count>(&c[0], t);
}

// Where a mean lies: in which octave from 1 on, and how far in it, from 0 to 1.
struct Octave {
  int number;
  double t;
  explicit Octave(double mean) {
    const auto bits = std::bit_cast<std::uint64_t>(mean);
    number = int(bits >> 52) - 1023;
    t = std::bit_cast<double>((bits & 0xFFFFFFFFFFFFF) | 0x3FF0000000000000) - 1;
  }
};

// trunc(a + b g (q0 + q1 g + q2 g^2 + q3 g^3)), or 0 below it.
template <class T>
std::int32_t from_normal(T g, T a, T b, const T (&q)[4]) {
  const T x = a + (g * b) * (((q[3] * g + q[2]) * g + q[1]) * g + q[0]);
  return to_integer(x < 0 ? 0 : x);
}

// The smallest k up to 11 whose sum 1 + mean + ... + mean^k/k! reaches the number.
std::int32_t from_sums(double mean, double number) {
  double term = 1, sum = 1;
  for (std::int32_t k = 0; k < 11; ++k) {
    if (float(sum) >= number) return k;
    term *= mean / (k + 1);
    sum += term;
  }
  return 11;
}

// Calls transform(first, count, g) for all normal numbers of a call.
template <class Transform>
void transform_normal(StreamState& stream, std::int32_t n, Transform transform) {
  float g[block];
  in_blocks(n, [&](std::int32_t first, std::int32_t count) {
    draw_normal(stream, 2, count, g);
    transform(first, count, g);
  });
}

void fast(StreamState& stream, std::int32_t n, std::int32_t* r, double mean) {
  const ExceptionsMasked masked;
  if (mean >= 100) {
    const double v = 1 / mean;
    const double centre = ((0.001645153709 * v - 0.001288719308) * v - 0.01941020862) * v + (mean - 0.6666957198);
    const double sigma =
        __kaddSqrt(((0.00519830812 * v - 0.005534854444) * v - 0.000975814817) * v + (mean - 0.05580667628));
    const auto d1 = float(
        polynomial({0.00774710541609, -0.443911391797447, 2.29098262740971, -3.85841212878712, 2.02847035732762}, v));
    const auto d2 = float(polynomial(
        {0.168577008904505, 0.0472242348292688, -0.228162379800275, 0.358642226989579, -0.185436433294704}, v));
    const auto d3 = float(polynomial(
        {-0.0001145865551857, -0.0126559989233446, 0.0232257954288354, -0.0291113093667918, 0.014389264627966}, v));
    transform_normal(stream, n, [&](std::int32_t first, std::int32_t count, const float* g) {
      for (std::int32_t i = 0; i < count; ++i) {
        const double x = ((g[i] * d3 + d2) * g[i] + d1) * g[i] + (g[i] * sigma + centre + 1);
        r[first + i] = to_integer(x < 0 ? 0 : x);
      }
    });
  } else if (mean >= 1) {
    const Octave octave(mean);
    const double* c = tables::poisson_octaves[octave.number];
    const auto a = float(polynomial<3>(c, octave.t) + 1), b = float(polynomial<4>(c + 3, octave.t));
    float q[4];
    for (int i = 0; i < 4; ++i) q[i] = float(polynomial<4>(c + 7 + 4 * i, octave.t));
    transform_normal(stream, n, [&](std::int32_t first, std::int32_t count, const float* g) {
      for (std::int32_t i = 0; i < count; ++i) r[first + i] = from_normal(g[i], a, b, q);
    });
  } else {
    // exp(mean), below which uniform numbers are compared with the partial sums of its series.
    const auto end =
        float(polynomial({0.9999999978976929, 1.000000235204182, 0.49999555884885266, 0.16669916415448055,
                          0.0415487961378904, 0.008565930750590653, 0.0011369805324212754, 0.0003351641595394528},
                         mean));
    float u[block];
    in_blocks(n, [&](std::int32_t first, std::int32_t count) {
      draw_uniform(stream, count, u, 0.0f, end);
      for (std::int32_t i = 0; i < count; ++i) r[first + i] = from_sums(mean, u[i]);
    });
  }
}

void with_means(StreamState& stream, std::int32_t n, std::int32_t* r, const double* mean) {
  transform_normal(stream, n, [&](std::int32_t first, std::int32_t count, const float* g) {
    // Small means take a uniform number in the place of a normal one.
    float u[block];
    if (std::any_of(mean + first, mean + first + count, [](double lambda) { return !(lambda >= 0.0625); })) {
      for (std::int32_t i = 0; i < count; ++i) u[i] = g[i] * 0.70710677f;
      erf(count, u, u);
    }
    for (std::int32_t i = 0; i < count; ++i) {
      const double lambda = mean[first + i];
      if (lambda >= 0.0625) {
        const Octave octave(lambda);
        const double* c = tables::poisson_corrections[std::min(octave.number + 4, 17)];
        double q[4];
        for (int j = 0; j < 4; ++j) q[j] = polynomial<4>(c + 4 + 4 * j, octave.t);
        r[first + i] = from_normal<double>(g[i], lambda + 1 + polynomial<2>(c, octave.t),
                                           __kaddSqrt(lambda) + polynomial<2>(c + 2, octave.t), q);
      } else {
        const double end =
            polynomial({0.9999999978976929, 1.000000235204182, 0.49999555884885266, 0.16669916415448055}, lambda);
        r[first + i] = from_sums(lambda, end * std::abs(u[i]));
      }
    }
  });
}

}  // namespace
}  // namespace qor::vs

using namespace qor::vs;
extern "C" {

int32_t _kadiRngPoisson(int32_t method, StreamState* stream, int32_t n, int32_t* r, double lambda) {
  if (method != 0 && method != 1) return RngErrorAction;
  return run([=] { (method == 0 ? exact : fast)(*stream, n, r, std::max(lambda, 0.0)); });
}

int32_t _kadiRngPoissonV(int32_t, StreamState* stream, int32_t n, int32_t* r, const double* lambda) {
  return run([=] { with_means(*stream, n, r, lambda); });
}

}  // extern "C"
