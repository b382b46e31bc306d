// Hypergeometric numbers: by inversion for modes up to 39, else by rejection from a rectangle with exponential tails
// (H2PE by Kachitvichyanukul and Schmeiser, 1985, whose letters are M, p1 to p3 and lambda for the tails).
#include <cmath>

#include "vs/distributions/discrete.hpp"

namespace qor::vs {
namespace {

double ln_factorial(double x) {
  if (x < 16) {
    double product = 1;
    for (double i = 2; i <= x; ++i) product *= i;
    return __kaddLn(product);
  }
  return (x + 0.5) * __kaddLn(x) - x + 0.9189385332046728 + stirling_series(x);
}

// An urn whose sample and whose marked part are at most half of it. x marked ones in the sample leave marked - x,
// sample - x and others + x.
struct Urn {
  double marked, sample, others, size;
  double most;  // marked ones in a sample
  double mode;

  Urn(double size, double sample, double marked)
      : marked(marked), sample(sample), others(size - marked - sample), size(size), most(std::min(marked, sample)) {
    mode = std::trunc(float(marked + 1) * float(sample + 1) / float(size + 2));
  }

  // f(x) / f(x - 1)
  double step(double x) const { return (marked + 1 - x) * (sample + 1 - x) / ((others + x) * x); }
  // f(0) = (size - marked)! (size - sample)! / (others! size!)
  double none() const {
    if (others < 16) {
      double f = 1;
      for (double i = 0; i < marked; ++i) f *= 1 - sample / (size - i);
      return f;
    }
    // By Stirling's series for the factorials of size - taken, without the large terms that cancel.
    const auto log = [&](double taken) {
      return (size - taken + 0.5) * ln_1p(-taken / size) + stirling_series(size - taken);
    };
    return exp<HA>(log(marked) + log(sample) - log(marked + sample) - log(0));
  }
  // -ln f(x), but for a constant
  double rarity(double x) const {
    return ln_factorial(x) + ln_factorial(marked - x) + ln_factorial(sample - x) + ln_factorial(others + x);
  }
};

// The key of both set-ups: the parameters as the caller gave them.
struct Key {
  double l, m, s;
  bool operator==(const Key&) const = default;
};

struct Table {
  Key key;
  double entries, mode;
  double cdf[1];  // most + 1 of them

  void fill(const Urn& urn) {
    mode = urn.mode;
    const auto m = std::int32_t(urn.mode), most = std::int32_t(urn.most);
    double f = urn.none();
    cdf[0] = f;
    for (std::int32_t x = 1; x <= m; ++x) {
      f *= urn.step(x);
      cdf[x] = cdf[x - 1] + f;
    }
    // Behind the mode: the probabilities first, then one less the tail behind each.
    std::int32_t last = m;
    while (last < most && (f *= urn.step(last + 1)) >= 0x1p-52) cdf[++last] = f;
    double behind = 1;
    for (std::int32_t x = last; x > m; --x) {
      f = cdf[x];
      cdf[x] = behind;
      behind -= f;
    }
    if (last == m) cdf[m] = 1;
    entries = last + 1;
  }
};

// The hat over f(x)/f(M): a rectangle to p1, the left tail to p2, the right one to p3.
struct Hat {
  Key key;
  float p1, p2, p3, xl, xr, xm, xn, xk, nm, lambda_left, lambda_right, inverse_left, inverse_right, unused;
  double rarity;  // of the mode
  Ratios<float, 64> ratios;

  void fill(const Urn& urn) {
    const double m = urn.mode, rest = urn.size - urn.marked;
    const double variance = (urn.size - urn.sample) * rest * (urn.marked * urn.sample) / (urn.size - 1);
    const double width = std::trunc(1.5 * std::sqrt(variance) / urn.size), left = m - width, right = m + width + 1;
    rarity = urn.rarity(m);
    p1 = float(2 * width + 1);
    lambda_left = float(__kaddLn(urn.step(left)));
    lambda_right = float(-__kaddLn(urn.step(right)));
    inverse_left = 1 / lambda_left;
    inverse_right = 1 / lambda_right;
    p2 = p1 + float(exp<HA>(rarity - urn.rarity(left))) * inverse_left;
    p3 = p2 + float(exp<HA>(rarity - urn.rarity(right - 1))) * inverse_right;
    ratios.fill(urn, m);
    // Nobody reads these here; saved streams have them.
    xl = float(left);
    xr = float(right);
    xm = float(m + 0.5);
    xn = float(urn.marked - m + 0.5);
    xk = float(urn.sample - m + 0.5);
    nm = float(urn.others + m + 0.5);
  }

  void draw(const Urn& urn, StreamState& stream, std::int32_t n, std::int32_t* r) const {
    const double width = (double(p1) - 1) / 2, left = urn.mode - width, right = urn.mode + width + 1;
    accept_integers(stream, n, r, [&](float u, double v, double log_v, double& x) {
      const double point = double(u) * p3;
      if (point <= p1) {
        x = left + point;
      } else if (point <= p2) {
        x = left + log_v * inverse_left;
        v *= (point - p1) * lambda_left;
      } else {
        x = right - log_v * inverse_right;
        v *= (point - p2) * lambda_right;
      }
      if (!(x >= 0 && x <= urn.most)) return false;
      x = std::trunc(x);
      return is_below(urn, v, x);
    });
  }

 private:
  // Whether v <= f(x) / f(M).
  bool is_below(const Urn& urn, double v, double x) const {
    const double m = urn.mode, d = x - m;
    if (urn.most <= 16000) return ratios.reach(urn, m, v, x);
    // Bounds of the logarithm first.
    const double log_v = __kaddLn(v);
    const double y1 = x + 1, yn = urn.marked - x + 1, yk = urn.sample - x + 1, nk = urn.others + y1;
    const struct {
      double z, weight;
    } terms[] = {{-d / y1, m + 0.5},
                 {d / yn, urn.marked - m + 0.5},
                 {d / yk, urn.sample - m + 0.5},
                 {-d / nk, urn.others + m + 0.5}};
    const double g = yn * yk / (y1 * nk) - 1, upper = g * (1 + g * (-0.5 + g / 3));
    const double lower = upper - 0.25 * (g * g) * (g * g) / (g < 0 ? 1 + g : 1);
    double bound = x * upper - m * lower + 0.0034, slack = 0;
    for (const auto& [z, weight] : terms) {
      bound += weight * z * (1 + z * (-0.5 + z / 3));
      slack += weight * (z * z) * (z * z) / (z < 0 ? 1 + z : 1);
    }
    if (log_v > bound) return false;
    if (log_v < bound - 0.25 * slack + (x + m) * (lower - upper) - 0.0078) return true;
    return log_v <= rarity - urn.rarity(x);
  }
};
static_assert(sizeof(Hat) == 600 && offsetof(Hat, rarity) == 80 && offsetof(Table, cdf) == 40);

// The set-up that the stream keeps, made anew for other parameters.
template <class Setup>
const Setup& setup_of(StreamState& stream, const Key& key, const Urn& urn, std::size_t size) {
  constexpr std::uint32_t id = hypergeometric_setup.id;
  const StreamChunk* chunk = find_chunk(stream, id);
  if (chunk && chunk->Size == size && static_cast<Setup*>(chunk->Data)->key == key) {
    return *static_cast<Setup*>(chunk->Data);
  }
  if (chunk) __kadDeleteChunksById(&stream, id);
  auto& setup = *static_cast<Setup*>(chunk_data(stream, id, std::uint32_t(size), nullptr));
  setup.fill(urn);
  setup.key = key;
  return setup;
}

std::int32_t hypergeometric(StreamState& stream, std::int32_t n, std::int32_t* r, std::int32_t l, std::int32_t s,
                            std::int32_t m) {
  if (l < 0 || s < 0 || s > l || m < 0 || m > l) return RngErrorArgument;
  const bool few_sampled = s < l - s, few_marked = l - m >= m;
  const Urn urn(l, few_sampled ? s : l - s, few_marked ? m : l - m);
  const Key key{double(l), double(m), double(s)};
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<float>);
  return run([&] {
    if (urn.most == 0) {
      std::fill_n(r, std::max(n, 0), 0);
    } else if (urn.mode <= 39) {
      const auto most = std::int32_t(urn.most);
      const Table& table = setup_of<Table>(stream, key, urn, 48 + 8 * std::size_t(most));
      const std::int32_t entries = std::clamp(to_integer(table.entries), std::int32_t(urn.mode) + 1, most + 1);
      invert(stream, n, r, table.cdf, entries, std::int32_t(urn.mode), true, [](double, double) { return 0.0; });
    } else {
      setup_of<Hat>(stream, key, urn, sizeof(Hat)).draw(urn, stream, n, r);
    }
    // From the smaller parts back to those that were asked for.
    if (few_sampled && few_marked) return;
    for (std::int32_t i = 0; i < n; ++i) r[i] = few_sampled ? s - r[i] : few_marked ? m - r[i] : r[i] + (s - l) + m;
  });
}

}  // namespace
}  // namespace qor::vs

extern "C" int32_t _kadiRngHypergeometric(int32_t, StreamState* stream, int32_t n, int32_t* r, int32_t l, int32_t s,
                                          int32_t m) {
  return qor::vs::hypergeometric(*stream, n, r, l, s, m);
}
