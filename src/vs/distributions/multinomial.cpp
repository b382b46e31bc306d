// Multinomial counts: Poisson numbers whose sum nearly always stays a little below the number of trials, and single
// trials for the rest.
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

  const Buffer<double> mean{k}, sums{k};
  if (!mean || !sums) throw Failed{RngErrorMemory};
  double root = trials, margin = k;
  sqrt(1, &root, &root);
  if (root < k) {
    margin = k - root;
    sqrt(1, &margin, &margin);
    margin += root;
  }
  const double expected = (trials - margin) / total;
  Categories categories{k, k, 0, sums.get()};
  double sum = 0;
  for (std::int32_t i = 0; i < k; ++i) {
    mean[i] = p[i] * expected;
    sums[i] = sum += p[i];
    if (p[i] > 0) {
      categories.first = std::min(categories.first, i);
      categories.last = i;
    }
  }

  const bool single = trials < 17 && 16 * trials <= k;
  for (std::int32_t j = 0; j < n; ++j, r += k) {
    std::int64_t missing = trials;
    if (single) {
      std::fill_n(r, k, 0);
    } else {
      do {
        check(_kadiRngPoissonV(0, &stream, k, r, mean.get()));
        missing = trials;
        for (std::int32_t i = 0; i < k; ++i) missing -= std::uint32_t(r[i]);  // a number too large is INT32_MIN
      } while (missing < 0);
    }
    categories.add(stream, missing, r);
  }
}

}  // namespace
}  // namespace qor::vs

extern "C" int32_t _kadiRngMultinomial(int32_t, StreamState* stream, int32_t n, int32_t* r, int32_t ntrial, int32_t k,
                                       const double* p) {
  return qor::vs::run([=] { qor::vs::multinomial(*stream, n, r, ntrial, k, p); });
}
