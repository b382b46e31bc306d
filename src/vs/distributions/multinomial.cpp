// Multinomial counts. Poisson numbers whose sum is known are multinomial, so a row takes such numbers for most of its
// trials, then for most of what is left, and so on; the last few trials are made one by one.
#include <cmath>

#include "platform/buffer.hpp"
#include "vs/distributions/frame.hpp"

namespace qor::vs {
namespace {

struct Categories {
  std::int32_t count, first, last;  // the first and the last that can come up
  const double* sums;               // of the probabilities up to each

  // Puts single trials into a row.
  void add(StreamState& stream, std::int64_t trials, std::int32_t* row) const {
    double u[block];
    in_blocks(trials, [&](std::int64_t, std::int32_t n) {
      draw_uniform(stream, n, u);
      for (std::int32_t i = 0; i < n; ++i) {
        const auto category = std::int32_t(std::lower_bound(sums, sums + count, u[i]) - sums);
        ++row[std::clamp(category, first, last)];
      }
    });
  }
};

// The mean of a sum of k Poisson numbers that seldom exceeds so many trials, and leaves few of them.
double likely_total(double trials, double k) {
  const double root = std::sqrt(trials);
  return trials - (root < k ? root + std::sqrt(k - root) : k);
}

void multinomial(StreamState& stream, std::int32_t n, std::int32_t* r, std::int32_t trials, std::int32_t k,
                 const double* p) {
  if (trials <= 0) {
    if (n > 0 && k > 0) std::fill_n(r, std::int64_t(n) * k, 0);
    return;
  }
  if (k < 1) throw Failed{RngErrorProbabilities};
  double total = 0;
  for (std::int32_t i = 0; i < k; ++i) {
    if (!(p[i] >= 0)) throw Failed{RngErrorProbabilities};
    total += p[i];
  }
  if (!(total >= 0.999 && total <= 1.001)) throw Failed{RngErrorProbabilities};
  if (k == 1) {
    std::fill_n(r, std::max(n, 0), trials);
    return;
  }

  const Buffer<double> first_means{k}, later_means{k}, sums{k};
  const Buffer<std::int32_t> counts{k};
  if (!first_means || !later_means || !sums || !counts) throw Failed{RngErrorMemory};
  Categories categories{k, k, 0, sums.get()};
  double sum = 0;
  for (std::int32_t i = 0; i < k; ++i) {
    sums[i] = sum += p[i];
    if (p[i] > 0) {
      categories.first = std::min(categories.first, i);
      categories.last = i;
    }
  }

  const auto fill_means = [&](const Buffer<double>& means, std::int64_t left) {
    const double expected = likely_total(double(left), k) / total;
    for (std::int32_t i = 0; i < k; ++i) means[i] = p[i] * expected;
  };
  fill_means(first_means, trials);
  for (std::int32_t j = 0; j < n; ++j, r += k) {
    Rejected rejected;
    // Adds Poisson numbers whose sum is at most `left` to the row, and returns what is still left.
    const auto add_counts = [&](const Buffer<double>& means, std::int64_t left) {
      std::int64_t rest;
      do {
        check(_kadiRngPoissonV(0, &stream, k, counts.get(), means.get()));
        rest = left;
        for (std::int32_t i = 0; i < k; ++i) rest -= std::uint32_t(counts[i]);  // a number too large is INT32_MIN
        rejected.count(1, rest >= 0 && rest < left);
      } while (rest < 0);
      for (std::int32_t i = 0; i < k; ++i) r[i] += counts[i];
      return rest;
    };
    std::fill_n(r, k, 0);
    std::int64_t left = trials;
    // A few trials are cheaper one by one: at first fewer than a number for each category would cost, later fewer than
    // another round of them.
    if (trials >= 17 || 16 * trials > k) left = add_counts(first_means, left);
    while (left > 8 * std::int64_t(k) + 64) {
      fill_means(later_means, left);
      left = add_counts(later_means, left);
    }
    categories.add(stream, left, r);
  }
}

}  // namespace
}  // namespace qor::vs

extern "C" int32_t _kadiRngMultinomial(int32_t, StreamState* stream, int32_t n, int32_t* r, int32_t ntrial, int32_t k,
                                       const double* p) {
  return qor::vs::run([=] { qor::vs::multinomial(*stream, n, r, ntrial, k, p); });
}
