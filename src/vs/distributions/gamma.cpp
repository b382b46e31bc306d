// Gamma and chi-square numbers.
#include <cmath>
#include <limits>

#include "vs/distributions/polar.hpp"

namespace qor::vs {
namespace {

// Shapes below 0.6: candidates from a power density up to a bound, and from a tail behind it.
template <class T>
void from_power_and_tail(StreamState& stream, std::int32_t n, T* r, T alpha) {
  // With u1 below t the candidate is x = u1^(1/alpha), taken when ln u2 <= -x. Otherwise e =
  // -ln((1 - u1) / alpha) gives x = (t + alpha e)^(1/alpha), taken when ln u2 <= e - x. For alpha
  // 0.5, u1 = 0.25 gives x = 0.0625, taken if u2 is at most about 0.939; u1 = 0.75 gives e = 0.693
  // and x = 0.717, taken if u2 is at most about 0.977.
  const T t = 1 - alpha, inverse = 1 / alpha;
  T log_u[2 * most_candidates], x[most_candidates], test[most_candidates];
  // The tail's candidates side by side, and whose they are.
  T y[most_candidates], log_x[most_candidates];
  std::int32_t place[most_candidates];
  accept<T>(
      stream, n, r,
      [&](std::int32_t m, const T* u) {
        ln(2 * m, u, log_u);
        std::int32_t tails = 0;
        for (std::int32_t i = 0; i < m; ++i) {
          x[i] = log_u[2 * i] * inverse;
          test[i] = 0;
          if (!(u[2 * i] < t)) {
            place[tails] = i;
            y[tails++] = (1 - u[2 * i]) * inverse;
          }
        }
        if (tails > 0) {
          ln(tails, y, y);
          for (std::int32_t k = 0; k < tails; ++k) log_x[k] = t - y[k] * alpha;
          ln(tails, log_x, log_x);
          for (std::int32_t k = 0; k < tails; ++k) {
            x[place[k]] = log_x[k] * inverse;
            test[place[k]] = y[k];
          }
        }
        // Until here x holds logarithms for both kinds of candidates, so that one call finishes
        // them all.
        exp(m, x, x);
        for (std::int32_t i = 0; i < m; ++i) test[i] = (test[i] + x[i]) + log_u[2 * i + 1];
      },
      [&](std::int32_t i, T& result) {
        result = x[i];
        return test[i] <= 0;
      });
}

// Shapes from 0.6 to 1: candidates from the Weibull distribution of the same shape (Vaduva, 1977).
template <class T>
void from_weibull(StreamState& stream, std::int32_t n, T* r, T alpha) {
  // The greatest value of x^alpha - x, which keeps the chance of acceptance, exp(x^alpha - x -
  // bound), at most 1. For alpha 0.8 it is 0.2 * 0.8^4 = 0.08192. A shape of exactly 1 would
  // divide by zero, and gamma sends it elsewhere.
  const T bound = (1 - alpha) * exp<HA>(alpha * ln<HA>(alpha) / (1 - alpha)), inverse = 1 / alpha;
  T x[most_candidates], limit[most_candidates], log_u[2 * most_candidates];
  accept<T>(
      stream, n, r,
      [&](std::int32_t m, const T* u) {
        ln(2 * m, u, log_u);
        for (std::int32_t i = 0; i < m; ++i) {
          x[i] = -log_u[2 * i];
          // With e1 = -ln u1 and e2 = -ln u2, the candidate e1^(1/alpha) is taken when e1 + e2 -
          // bound reaches it.
          limit[i] = -((log_u[2 * i] + log_u[2 * i + 1]) + bound);
        }
        ln(m, x, x);
        for (std::int32_t i = 0; i < m; ++i) x[i] *= inverse;
        exp(m, x, x);
      },
      [&](std::int32_t i, T& result) {
        result = x[i];
        return limit[i] >= x[i];
      });
}

// A candidate for any shape above 1: a normal number and a uniform one, which is negative when there is no candidate.
template <class T>
struct SpareCandidate {
  T uniform, normal;
};

// Shapes above 1: cubes of normal numbers (Marsaglia and Tsang, 2000, whose letters are d, c and v). Those come in
// pairs, of which the second may be left for the next call.
template <class T>
void from_normal(StreamState& stream, std::int32_t n, T* r, T alpha) {
  static constexpr SpareCandidate<T> none = {-1, 0};
  SpareCandidate<T>& spare = chunk<gamma_candidate<T>>(stream, &none);
  const T d = alpha + T(-0.3333333333333333), c = 1 / T(__kaddSqrt(double(alpha) * 9 - 3));
  // One candidate more than m can be ready: with m = 2 and a spare, one new pair makes three, and
  // the third becomes the next spare.
  T u[2 * most_candidates], normal[most_candidates + 1], uniform[most_candidates + 1];
  T radius[most_candidates / 2], sine[most_candidates / 2], cosine[most_candidates / 2];

  Rejected rejected;
  for (std::int32_t done = 0; done < n;) {
    const std::int32_t m = std::min(n - done, most_candidates), before = done;
    std::int32_t ready = 0;
    if (spare.uniform >= 0) {
      normal[0] = spare.normal;
      uniform[0] = spare.uniform;
      ready = 1;
    }
    // Emptied before the draw, which may throw, so that no candidate is used twice.
    spare = none;
    if (const std::int32_t pairs = (m - ready + 1) / 2; pairs > 0) {
      // A pair takes four numbers: for the radius, the first candidate's test, the angle and the
      // second one's test. Another order would give other results for the same seed.
      draw_inside(stream, 4 * pairs, u);
      for (std::int32_t j = 0; j < pairs; ++j) {
        radius[j] = u[4 * j];
        cosine[j] = u[4 * j + 2];
      }
      // The array cosine holds the angles until sin_cos overwrites them.
      to_polar(pairs, radius, cosine);
      sin_cos(pairs, cosine, sine, cosine);
      for (std::int32_t j = 0; j < pairs; ++j) {
        normal[ready] = radius[j] * sine[j];
        uniform[ready++] = u[4 * j + 1];
        normal[ready] = radius[j] * cosine[j];
        uniform[ready++] = u[4 * j + 3];
      }
    }
    if (ready > m) spare = {uniform[m], normal[m]};

    for (std::int32_t i = 0; i < m; ++i) {
      const T x = normal[i], root = x * c + 1, v = root * root * root, x2 = x * x;
      // The logarithm below needs a positive v; a NaN is dropped here too.
      if (!(v > 0)) continue;
      // The first comparison can only accept. What fails it is decided by the second, which costs
      // two logarithms.
      if ((x2 * x2) * T(-0.0331) + 1 > uniform[i] ||
          (T(__kaddLn(v)) + (1 - v)) * d + T(0.5) * x2 > T(__kaddLn(uniform[i]))) {
        r[done++] = v * d;
      }
    }
    rejected.count(m, done - before);
  }
}

template <class T>
std::int32_t gamma(std::int32_t method, StreamState& stream, std::int32_t n, T* r, T alpha, T a, T beta) {
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<T>);
  return run([&] {
    // A NaN fails every comparison and so ends in the last branch, with zero and negative shapes.
    if (alpha > 1)
      from_normal(stream, n, r, alpha);
    else if (alpha == 1)
      draw_exponential(stream, n, r);
    else if (alpha >= T(0.6))
      from_weibull(stream, n, r, alpha);
    else if (alpha > 0)
      from_power_and_tail(stream, n, r, alpha);
    else  // no such distribution
      std::fill_n(r, std::max(n, 0), std::numeric_limits<T>::quiet_NaN());
    shift_and_scale(n, r, a, beta, is_accurate(method));
  });
}

template <class T>
void draw_gamma(StreamState& stream, std::int32_t n, T* r, T alpha, T beta) {
  // gamma has already turned a failure into a status; check throws it again for the `run` of the
  // caller.
  check(gamma(0, stream, n, r, alpha, T(0), beta));
}

// r[i] = initial, combined one after the other with the next `each` numbers of a source.
template <class T, class Draw, class Combine>
void fold(std::int32_t n, T* r, std::int32_t each, T initial, Draw draw, Combine combine) {
  constexpr std::int32_t room = 1024;
  T numbers[room];
  // This needs `each` between 1 and room. With 3, a round makes 341 results from 1023 numbers.
  const std::int32_t most = room / each;
  for (std::int32_t left = n; left > 0; left -= most, r += most) {
    const std::int32_t count = std::min(left, most);
    draw(count * each, numbers);
    for (std::int32_t i = 0; i < count; ++i) {
      T x = initial;
      for (std::int32_t j = 0; j < each; ++j) x = combine(x, numbers[i * each + j]);
      r[i] = x;
    }
  }
}

// The sum of nu squared normal numbers, or for even nu the same law as -2 ln of a product of nu /
// 2 uniform ones: for nu = 4, 0.5 and 0.25 give -2 ln 0.125 = 4.16. Other nu go to gamma with
// shape nu / 2 and scale 2, where zero and negative ones give NaN.
template <class T>
std::int32_t chi_square(StreamState& stream, std::int32_t n, T* r, std::int32_t nu) {
  const ErrorsTo errors(finite_result<T>);
  return run([&] {
    if (nu == 1 || nu == 3) {
      // Method 2 takes one uniform number for each normal one and leaves no pending pair in the
      // stream.
      fold(
          n, r, nu, T(0), [&](std::int32_t count, T* x) { draw_normal(stream, 2, count, x); },
          [](T sum, T x) { return sum + x * x; });
    } else if (nu > 0 && nu <= 16 && nu % 2 == 0) {
      fold(
          n, r, nu / 2, T(1), [&](std::int32_t count, T* x) { draw_inside(stream, count, x); },
          [](T product, T x) { return product * x; });
      // A product of floats can vanish: eight factors of 2^-27 make 2^-216. finite_result then
      // supplies a finite logarithm.
      ln<EP>(n, r, r);
      for (std::int32_t i = 0; i < n; ++i) r[i] *= -2;
    } else {
      draw_gamma(stream, n, r, T(nu) * T(0.5), T(2));
    }
  });
}

}  // namespace
}  // namespace qor::vs

using namespace qor::vs;
// The macro's a, b and c arrive in gamma as alpha, a and beta.
QOR_DISTRIBUTION(Gamma, gamma, 3)

extern "C" {
int32_t _kadsRngChiSquare(int32_t, StreamState* stream, int32_t n, float* r, int32_t nu) {
  return chi_square(*stream, n, r, nu);
}
int32_t _kaddRngChiSquare(int32_t, StreamState* stream, int32_t n, double* r, int32_t nu) {
  return chi_square(*stream, n, r, nu);
}
}
