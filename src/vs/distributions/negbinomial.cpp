// Negative binomial numbers: by inversion for small modes, else by rejection from a rectangle between two slopes with
// exponential tails; and where neither serves, as Poisson numbers whose means are gamma numbers.
#include <cmath>

#include "vs/distributions/discrete.hpp"

namespace qor::vs {
namespace {

// Larger numbers become this one.
constexpr double largest = 2147483520;

struct Law {
  double a, p, q, mean, mode;

  Law(double a, double p) : a(a), p(p), q(1 - p), mean(q * a / p), mode(q * (a - 1) / p) {}
  // f(x) / f(x - 1)
  double step(double x) const { return (x + a - 1) * q / x; }
  // ln f(x), but for a constant that leaves no large terms
  double log(double x) const {
    if (x == 0) return log(1) - __kaddLn(a * q);
    const double y = x + a - 1;
    return (a - 1) * ln_1p(x / (a - 1)) + (x + 0.5) * __kaddLn(q * y / x) + (stirling_series(y) - stirling_series(x));
  }
};

struct Table {
  double a, p, cdf[164];

  void fill(const Law& law, std::int32_t entries) {
    double f, sum;
    powx<HA>(1, &law.p, law.a, &f);
    cdf[0] = sum = f;
    for (std::int32_t x = 1; x < entries; ++x) cdf[x] = sum += f *= law.step(x);
  }
};

// Where the hat's rectangle ends: f(left + 1) to f(right) lie below it. Beside it slopes lead down to 0 over the widths
// given, until the tails begin in `tail_left` and `tail_right`.
struct Corners {
  double left, right, width_left, width_right, tail_left, tail_right;

  explicit Corners(const Law& law) {
    const double half = std::sqrt(law.mode / law.p + 0.25);
    left = std::trunc(law.mode - 0.5 - half);
    right = std::ceil(law.mode - 0.5 + half);
    width_left = law.step(left) / (1 - law.step(left));  // negative
    width_right = 1 / (1 - law.step(right + 1));
    tail_left = std::trunc(left + 1 + width_left);
    tail_right = std::trunc(right + width_right);
  }
  bool are_inside() const { return left >= 1 && tail_left >= 1; }
};

// The hat over f(x)/f(M), with its numbers in T. share1 to share5 are where its parts end: the rectangle, the right and
// the left slope, the right and the left tail.
template <class T>
struct Hat {
  double a, p;
  T mode, share1, share2, share3, share4, share5;
  Ratios<T, 64> ratios;
  T log_mode, area, first;
  struct Line {
    T slope, start;
    double at(double x) const { return double(slope) * x + start; }
  } right_inner, left_inner;  // below f between the mode and the rectangle's ends
  struct Slope {
    T alpha, beta, x0, width, f;
    Line outer;  // below f on the slope
  } right_slope, left_slope;
  struct Tail {
    T inverse_log, start, height;
  } right_tail, left_tail;

  void fill(const Law& law, const Corners& k) {
    const double m = std::trunc(law.mode), log_m = law.log(m);
    mode = T(m);
    log_mode = T(log_m + (law.a - 1) * __kaddLn(law.a - 1));  // in saved streams, with another constant
    ratios.fill(law, m);
    const auto f = [&](double x) { return exp<HA>(law.log(x) - log_m); };

    const double fl = f(k.left), fr = f(k.right), f_tail_left = f(k.tail_left), f_tail_right = f(k.tail_right);
    const double end_left = k.left + 1 + k.width_left, end_right = k.right + k.width_right;
    const double rho_left = law.step(k.tail_left), rho_right = law.step(k.tail_right + 1);
    const double log_left = __kaddLn(rho_left), log_right = __kaddLn(rho_right);
    const double height_left = f_tail_left * exp<HA>(log_left * (end_left - k.tail_left));
    const double height_right = f_tail_right * exp<HA>(log_right * (end_right - 1 - k.tail_right));
    const double inner_left = f_tail_left * law.step(k.tail_left + 1),
                 inner_right = f_tail_right / law.step(k.tail_right);

    const double parts[] = {k.right - k.left - 1, k.width_right * (fr / 2 + inner_right),
                            -k.width_left * (fl / 2 + inner_left), -height_right / log_right, height_left / log_left};
    double total = 0, c[6] = {};
    for (double part : parts) total += part;
    for (int i = 0; i < 5; ++i) c[i + 1] = c[i] + parts[i] / total;
    share1 = T(c[1]), share2 = T(c[2]), share3 = T(c[3]), share4 = T(c[4]), share5 = T(c[5]);
    area = T(total);
    first = T(k.left + 1);

    const auto line = [](double slope, double start) { return Line{T(slope), T(start)}; };
    const double slope_right = (1 - fr) / (m - k.right), slope_left = (1 - fl) / (m - k.left);
    right_inner = line(slope_right, 1 - slope_right * m);
    left_inner = line(slope_left, 1 - slope_left * (m + 1));
    const auto slope = [&](double f, double inner, double width, double end, double from, double to) {
      const double g = inner / f, alpha = (2 * g + 1) / (to - from);
      return Slope{T(alpha), T(g * g - alpha * from),          T(g * width + end), T(width),
                   T(f),     line(f / -width, end * f / width)};
    };
    right_slope = slope(fr, inner_right, k.width_right, end_right, c[1], c[2]);
    left_slope = slope(fl, inner_left, k.width_left, end_left, c[2], c[3]);
    right_tail = {T(1 / log_right), T(end_right), T(height_right / (c[4] - c[3]))};
    left_tail = {T(1 / log_left), T(end_left), T(height_left / (c[5] - c[4]))};
  }

  void draw(const Law& law, StreamState& stream, std::int32_t n, std::int32_t* r) const {
    const double m = mode, log_m = law.log(m);
    accept_integers<T>(stream, n, r, [&](double u, double v, double log_v, double& x) {
      double below = 0;  // f(x)/f(M) is at least that
      const auto on_slope = [&](const Slope& s) {
        const double root = std::sqrt(s.alpha * u + s.beta);
        x = s.x0 - s.width * root;
        v *= root * s.f;
        below = s.outer.at(x);
      };
      if (u <= share1) {
        x = u * area + first;
        below = (x > m + 0.5 ? right_inner : left_inner).at(x);
      } else if (u <= share2) {
        on_slope(right_slope);
      } else if (u <= share3) {
        on_slope(left_slope);
      } else {
        const Tail& tail = u <= share4 ? right_tail : left_tail;
        x = log_v * tail.inverse_log + tail.start;
        v *= (u - (u <= share4 ? share3 : share4)) * tail.height;
        below = -1;
      }
      if (!(x >= 0)) return false;
      const double distance = std::trunc(x) - m;
      x = std::min(std::trunc(x), largest);
      if (v <= below || distance == 0) return true;
      if (std::abs(distance) <= 64) return ratios.reach(v, int(distance));
      return __kaddLn(v) <= law.log(m + distance) - log_m;
    });
  }
};

// The stream keeps the set-up of its last parameters; they decide which of the three it is.
union Setup {
  struct {
    double a, p;
  } key;
  Table table;
  Hat<float> hat;
  Hat<double> wide_hat;
};
static_assert(offsetof(Hat<float>, log_mode) == 552 && offsetof(Hat<double>, log_mode) == 1088);

void from_gamma(StreamState& stream, std::int32_t n, std::int32_t* r, const Law& law) {
  for (std::int32_t i = 0; i < n; ++i) {
    double mean;
    check(_kaddRngGamma(0, &stream, 1, &mean, law.a, 0, law.q / law.p));
    if (mean < 2147000000)
      check(_kadiRngPoisson(0, &stream, 1, r + i, mean));
    else
      r[i] = std::int32_t(largest);
  }
}

void negative_binomial(StreamState& stream, std::int32_t n, std::int32_t* r, double a, double p) {
  if (!(a >= 0 && p > 0 && p <= 1)) throw Failed{RngErrorArgument};
  Setup& setup = chunk<negbinomial_setup, Setup>(stream);
  const Law law(a, p);
  const bool is_known = setup.key.a == a && setup.key.p == p;
  const auto by_hat = [&](auto& hat) {
    const Corners corners(law);
    if (!corners.are_inside() || law.mean > largest) return from_gamma(stream, n, r, law);
    if (!is_known) hat.fill(law, corners);
    setup.key = {a, p};
    hat.draw(law, stream, n, r);
  };
  if (law.mean >= 10737418.24) return by_hat(setup.wide_hat);
  if (law.mode >= 100) return by_hat(setup.hat);
  // Where the mode is small and the mean is not, the way through the table and beyond would be long.
  if (law.mean >= 250) return from_gamma(stream, n, r, law);
  const std::int32_t mode = std::clamp(to_integer(law.mode), 0, 99), entries = mode + 64;
  if (!is_known) setup.table.fill(law, entries);
  setup.key = {a, p};
  invert(stream, n, r, setup.table.cdf, entries, mode, true, [&](double x, double f) { return f * law.step(x); });
}

}  // namespace
}  // namespace qor::vs

extern "C" int32_t _kadiRngNegbinomial(int32_t, StreamState* stream, int32_t n, int32_t* r, double a, double p) {
  using namespace qor::vs;
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<float>);
  return run([=] { negative_binomial(*stream, n, r, a, p); });
}
