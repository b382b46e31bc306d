// Distributions whose inverse is an elementary function of one or two uniform numbers.
#include <cmath>

#include "vs/distributions/frame.hpp"

namespace qor::vs {
namespace {

// Gives a - beta ln u, with r itself as the working space from the draw to the last step. ln u is
// negative, so the scale goes in as -beta and a positive beta puts the numbers above a: u = 0.5, a
// = 0 and beta = 2 give 1.386.
template <class T>
std::int32_t exponential(std::int32_t method, StreamState& stream, std::int32_t n, T* r, T a, T beta) {
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<T>);
  return run([&] {
    draw_inside(stream, n, r);
    ln(n, r, r);
    shift_and_scale(n, r, a, -beta, is_accurate(method));
  });
}

// The logarithm of an exponential number has its long tail below, so this is the Gumbel
// distribution of minima, not of maxima.
template <class T>
std::int32_t gumbel(std::int32_t, StreamState& stream, std::int32_t n, T* r, T a, T beta) {
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<T>);
  return run([&] {
    draw_exponential(stream, n, r);
    ln(n, r, r);
    shift_and_scale(n, r, a, beta);
  });
}

template <class T>
std::int32_t laplace(std::int32_t, StreamState& stream, std::int32_t n, T* r, T a, T beta) {
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<T>);
  return run([&] {
    // Two uniform numbers go into each result: the even places give its distance from a, the odd
    // ones its side.
    T u[2 * block];
    in_blocks(n, [&](std::int32_t first, std::int32_t count) {
      T* x = r + first;
      draw_inside(stream, 2 * count, u);
      for (std::int32_t i = 0; i < count; ++i) x[i] = u[2 * i];
      ln(count, x, x);
      // x[i] is a logarithm and not positive, so -beta leads above a. With a = 1, beta = 2 and
      // x[i] = -0.693, a second number of 0.25 gives 2.386 and one of 0.75 gives -0.386.
      for (std::int32_t i = 0; i < count; ++i) x[i] = x[i] * (u[2 * i + 1] <= T(0.5) ? -beta : beta) + a;
    });
  });
}

// The root is taken of the exponential number itself, not of its double, so this equals weibull
// with alpha = 2: 4 becomes 2, and with a = 1 and beta = 3 the result is 7.
template <class T>
std::int32_t rayleigh(std::int32_t method, StreamState& stream, std::int32_t n, T* r, T a, T beta) {
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<T>);
  return run([&] {
    draw_exponential(stream, n, r);
    sqrt(n, r, r);
    shift_and_scale(n, r, a, beta, is_accurate(method));
  });
}

template <class T>
std::int32_t weibull(std::int32_t method, StreamState& stream, std::int32_t n, T* r, T alpha, T a, T beta) {
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<T>);
  return run([&] {
    draw_exponential(stream, n, r);
    // The power 1/alpha would change nothing for alpha = 1, so that case skips its cost.
    if (alpha != 1) powx(n, r, 1 / alpha, r);
    shift_and_scale(n, r, a, beta, is_accurate(method));
  });
}

template <class T>
std::int32_t cauchy(std::int32_t, StreamState& stream, std::int32_t n, T* r, T a, T beta) {
  return run([&] {
    // The tangent has its poles at both ends of this range, hence draw_inside for the angle.
    constexpr T quarter_turn = T(1.5707963267948966);
    draw_inside(stream, n, r, -quarter_turn, quarter_turn);
    tan(n, r, r);
    shift_and_scale(n, r, a, beta);
  });
}

// a and sigma belong to the normal number before exp, b and beta shift and scale what comes after
// it.
template <class T>
std::int32_t lognormal(std::int32_t method, StreamState& stream, std::int32_t n, T* r, T a, T sigma, T b, T beta) {
  return run([&] {
    draw_normal(stream, method == 0 ? 1 : 2, n, r, a, sigma);
    exp(n, r, r);
    shift_and_scale(n, r, b, beta, is_accurate(method));
  });
}

// The number of failures before a success: ln u / ln(1 - p).
template <class T>
void geometric(StreamState& stream, std::int32_t n, std::int32_t* r, T inverse_log) {
  // The integers in r can't hold the logarithms, so these are made here block by block. With p =
  // 0.5, u = 0.2 gives 1.609 / 0.693 = 2.32, thus 2 failures.
  T u[block];
  in_blocks(n, [&](std::int32_t first, std::int32_t count) {
    draw_inside(stream, count, u);
    ln(count, u, u);
    for (std::int32_t i = 0; i < count; ++i) r[first + i] = to_integer(std::floor(u[i] * inverse_log));
  });
}

}  // namespace
}  // namespace qor::vs

using namespace qor::vs;
// The last argument counts the parameters of type T that follow r.
QOR_DISTRIBUTION(Exponential, exponential, 2)
QOR_DISTRIBUTION(Gumbel, gumbel, 2)
QOR_DISTRIBUTION(Laplace, laplace, 2)
QOR_DISTRIBUTION(Rayleigh, rayleigh, 2)
QOR_DISTRIBUTION(Weibull, weibull, 3)
QOR_DISTRIBUTION(Cauchy, cauchy, 2)
QOR_DISTRIBUTION(Lognormal, lognormal, 4)

extern "C" {

int32_t _kadiRngBernoulli(int32_t, StreamState* stream, int32_t n, int32_t* r, double p) {
  return run([=] {
    // The comparison is made in float, so a p that rounds to 1.0f gives ones throughout. A NaN
    // would fail every comparison; its sign decides instead, and without one it counts as 1.
    const auto bound = float(p);
    // A uniform number can be rounded to 1.
    const bool always = bound >= 1 || (std::isnan(bound) && !std::signbit(bound));
    float u[block];
    in_blocks(n, [&](std::int32_t first, std::int32_t count) {
      draw_uniform(*stream, count, u);
      for (std::int32_t i = 0; i < count; ++i) r[first + i] = always | (u[i] < bound);
    });
  });
}

int32_t _kadiRngGeometric(int32_t, StreamState* stream, int32_t n, int32_t* r, double p) {
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<float>);
  return run([=] {
    const double inverse_log = 1 / __kaddLn(1 - p);
    // Uniform floats would get the share of a single number wrong by up to 2^-24 / p of itself.
    if (p < 0x1p-16)
      geometric(*stream, n, r, inverse_log);
    else
      geometric(*stream, n, r, float(inverse_log));
  });
}

}  // extern "C"
