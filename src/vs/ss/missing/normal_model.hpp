// The normal model of observations with gaps: its likeliest parameters by expectation and maximisation (Arthur
// Dempster, Nan Laird and Donald Rubin, 1977), and random draws of the missing values and of the parameters in turn
// (Martin Tanner and Wing Hung Wong, 1987).
//
// It works on values that are shifted and scaled so that the observed ones of each variable have mean 0 and variance 1.
// Then neither the digits nor the start nor the stopping rule depend on the units. Observed values that are all alike
// have the deviation 0, and what the model draws for their gaps comes out as that value.
#pragma once
#include <qor/summary_statistics.h>

#include <cmath>

#include "platform/linear_algebra.hpp"
#include "vs/ss/missing/parameters.hpp"
#include "vs/ss/missing/patterns.hpp"

namespace qor::vs::ss {

// What is known of the parameters before the data: mean, with the weight of so many observations; and the scale matrix
// of the covariance, with its degrees of freedom.
struct Prior {
  double *mean, *scale;  // p, and p x p
  double weight = 0, freedom;
};

class NormalModel {
 public:
  NormalModel(std::int64_t p, std::int64_t n, const Patterns& patterns)
      : p_(p),
        n_(n),
        patterns_(patterns),
        z_({n, p}),
        centre_({2, p}),
        matrices_({5, p + 1, p + 1}),
        work_({4, p, p}),
        vectors_({4, p}),
        lists_({2, p}),
        theta_(matrices_.get(), p),
        observed_(matrices_.get() + theta_.size() * theta_.size(), p),
        sums_(matrices_.get() + 2 * theta_.size() * theta_.size(), p) {}
  explicit operator bool() const { return z_ && centre_ && matrices_ && work_ && vectors_ && lists_; }

  // x(i, j) is read where it is not missing. The parameters become the observed means and variances.
  template <class X>
  void read(X x) {
    double *mean = centre_.get(), *deviation = mean + p_;
    const auto each = [&](auto f) {
      for (std::int64_t k = 0; k < patterns_.count; ++k) {
        patterns_.for_observations(k, [&](std::int64_t i) {
          for (std::int64_t j = 0; j < p_; ++j) {
            if (!patterns_.missing(k, j)) f(i, j);
          }
        });
      }
    };
    std::int64_t* counts = lists_.get();
    std::fill_n(counts, p_, 0);
    std::fill_n(mean, 2 * p_, 0.);
    each([&](std::int64_t i, std::int64_t j) { mean[j] += (x(i, j) - mean[j]) / double(++counts[j]); });
    each([&](std::int64_t i, std::int64_t j) { deviation[j] = std::hypot(deviation[j], x(i, j) - mean[j]); });
    for (std::int64_t j = 0; j < p_; ++j) deviation[j] = counts[j] > 0 ? deviation[j] / std::sqrt(counts[j]) : 1;
    std::fill_n(z_.get(), n_ * p_, 0.);
    each([&](std::int64_t i, std::int64_t j) { z(i)[j] = scaled(x(i, j) - mean[j], j); });

    // The sums of the observed values and of their products stay the same.
    clear(observed_);
    observed_(0, 0) = double(n_);
    for (std::int64_t i = 0; i < n_; ++i) {
      for (std::int64_t a = 0; a < p_; ++a) {
        observed_(a + 1, 0) += z(i)[a];
        for (std::int64_t b = 0; b <= a; ++b) observed_(a + 1, b + 1) += z(i)[a] * z(i)[b];
      }
    }
    clear(theta_);
    theta_(0, 0) = -1;
    for (std::int64_t j = 0; j < p_; ++j) {
      theta_(j + 1, j + 1) = deviation[j] != 0;
      // Where gaps are filled with equal values, their variance must not shrink to 0.
      if (deviation[j] == 0 && counts[j] < n_) observed_(j + 1, j + 1) = 0x1p-60;
    }
  }

  // Parameters in the units of the data.
  template <class Mean, class Covariance>
  void set_parameters(Mean mean, Covariance covariance) {
    theta_(0, 0) = -1;
    for (std::int64_t a = 0; a < p_; ++a) {
      theta_(0, a + 1) = theta_(a + 1, 0) = scaled(mean(a) - centre_[a], a);
      for (std::int64_t b = 0; b < p_; ++b) {
        theta_(a + 1, b + 1) = scaled(scaled(covariance(std::min(a, b), std::max(a, b)), a), b);
      }
    }
  }
  double mean(std::int64_t a) const { return centre_[a] + centre_[p_ + a] * theta_(0, a + 1); }
  double covariance(std::int64_t a, std::int64_t b) const {
    return centre_[p_ + a] * centre_[p_ + b] * theta_(a + 1, b + 1);
  }
  // Also the draws of missing values.
  double value(std::int64_t i, std::int64_t j) const { return centre_[j] + centre_[p_ + j] * z_[i * p_ + j]; }

  // Goes on from the parameters until none changes by `accuracy`; returns the number of rounds.
  std::int64_t maximise(std::int64_t most_rounds, double accuracy) {
    const std::int64_t elements = theta_.size() * theta_.size();
    double* const before = matrices_.get() + 3 * elements;
    for (std::int64_t round = 1;; ++round) {
      std::copy_n(&theta_(0, 0), elements, before);
      complete(
          [&](const Gaps& gaps, std::int64_t pattern) {
            // Beside the products of the expected values, those of the missing ones vary.
            for (std::int64_t u = 0; u < gaps.missing; ++u) {
              for (std::int64_t w = 0; w <= u; ++w) {
                const std::int64_t a = gaps.variable[u] + 1, b = gaps.variable[w] + 1;
                sums_(a, b) += double(patterns_.size(pattern)) * theta_(a, b);
              }
            }
            return true;
          },
          [](const Gaps&, double*) { return true; });
      for (std::int64_t a = 0; a <= p_; ++a) {
        for (std::int64_t b = 0; b <= a; ++b) theta_(a, b) = theta_(b, a) = sums_(a, b) / double(n_);
      }
      theta_.sweep(0, false);
      for (std::int64_t a = 1; a <= p_; ++a) theta_(a, a) *= 1 + least_part;
      double change = 0;
      for (std::int64_t k = 1; k < elements; ++k) change = std::max(change, std::abs((&theta_(0, 0))[k] - before[k]));
      if (change < accuracy || round == most_rounds) return round;
    }
  }

  // The two steps of drawing return a status. normals(r, count) writes standard normal numbers, or fails.

  // Draws the missing values.
  template <class Normals>
  std::int32_t draw_values(const Normals& normals) {
    std::int32_t status = SSOk;
    double *const factor = work_.get(), *const noise = vectors_.get();
    complete(
        [&](const Gaps& gaps, std::int64_t) {
          for (std::int64_t u = 0; u < gaps.missing; ++u) {
            for (std::int64_t w = 0; w <= u; ++w) {
              factor[w + u * gaps.missing] = theta_(gaps.variable[u] + 1, gaps.variable[w] + 1);
            }
          }
          if (linalg::potrf('U', gaps.missing, factor, gaps.missing) != 0) status = SSErrorMvConditional;
          return status == SSOk;
        },
        [&](const Gaps& gaps, double* value) {
          if (!normals(noise, gaps.missing)) status = SSErrorMvNoise;
          for (std::int64_t u = 0; u < gaps.missing; ++u) {
            for (std::int64_t w = 0; w <= u; ++w) value[gaps.variable[u]] += factor[w + u * gaps.missing] * noise[w];
          }
          return status == SSOk;
        });
    return status;
  }

  // Draws the parameters from what is known of them now that all values are there: a covariance from the inverse
  // Wishart distribution, and then a mean.
  template <class Normals>
  std::int32_t draw_parameters(const Prior& prior, const Normals& normals) {
    double *const scale = work_.get(), *const root = scale + p_ * p_, *const covariance = root + p_ * p_;
    double *const mean = vectors_.get(), *const noise = mean + p_, *const average = noise + p_;
    const auto n = double(n_), weight = prior.weight + n, freedom = prior.freedom + n;
    for (std::int64_t j = 0; j < p_; ++j) {
      average[j] = sums_(j + 1, 0) / n;
      mean[j] = (prior.weight * prior.mean[j] + n * average[j]) / weight;
    }
    for (std::int64_t b = 0; b < p_; ++b) {
      for (std::int64_t a = 0; a < p_; ++a) {
        const double apart = (average[a] - prior.mean[a]) * (average[b] - prior.mean[b]);
        const double products = sums_(std::max(a, b) + 1, std::min(a, b) + 1) - n * average[a] * average[b];
        scale[a + b * p_] = a < b ? 0 : prior.scale[a + b * p_] + products + prior.weight * n / weight * apart;
        root[a + b * p_] = 0;
      }
    }
    // An upper triangle: roots of chi-square numbers with falling degrees of freedom, and normal ones above them.
    constexpr std::int64_t most = 1024;
    double block[most];
    for (std::int64_t i = 0; i < p_; ++i) {
      double squares = 0;
      for (std::int64_t left = std::int64_t(freedom) - i; left > 0; left -= most) {
        const std::int64_t count = std::min(left, most);
        if (!normals(block, count)) return SSErrorMvNormals;
        for (std::int64_t k = 0; k < count; ++k) squares += block[k] * block[k];
      }
      root[i + i * p_] = std::sqrt(squares);
    }
    for (std::int64_t j = 1; j < p_; ++j) {
      if (!normals(root + j * p_, j)) return SSErrorMvNormals;
    }
    if (!normals(noise, p_)) return SSErrorMvNormals;

    if (linalg::potrf('L', p_, scale, p_) != 0) return SSErrorMvScale;
    if (linalg::trtri('U', 'N', p_, root, p_) != 0) return SSErrorMvInverse;
    linalg::trmm('R', 'U', 'N', 'N', p_, p_, 1., root, p_, scale, p_);
    linalg::gemv('N', p_, p_, 1 / std::sqrt(weight), scale, p_, noise, 1, 1., mean, 1);
    linalg::syrk('U', 'N', p_, p_, 1., scale, p_, 0., covariance, p_);
    theta_(0, 0) = -1;
    for (std::int64_t a = 0; a < p_; ++a) {
      theta_(0, a + 1) = theta_(a + 1, 0) = mean[a];
      for (std::int64_t b = 0; b <= a; ++b) theta_(a + 1, b + 1) = theta_(b + 1, a + 1) = covariance[b + a * p_];
    }
    return SSOk;
  }

  // The caller's prior in the model's units, in place. It gives a unit to variables whose values are all alike.
  void scale_prior(Prior& prior) {
    for (std::int64_t a = 0; a < p_; ++a) {
      double& unit = centre_[p_ + a];
      prior.mean[a] -= centre_[a];
      if (unit == 0) unit = std::hypot(std::sqrt(prior.scale[a + a * p_]), prior.weight * prior.mean[a]);
      prior.mean[a] = scaled(prior.mean[a], a);
    }
    for (std::int64_t a = 0; a < p_; ++a) {
      for (std::int64_t b = 0; b < p_; ++b) prior.scale[a + b * p_] = scaled(scaled(prior.scale[a + b * p_], a), b);
    }
  }

  // The variance of each variable around what the others say of it. The search may have ended before it knew how
  // closely they agree, so it goes on for up to so many rounds, but the parameters stay as they are.
  void find_unexplained(std::int64_t rounds, double* variance) {
    const std::int64_t elements = theta_.size() * theta_.size();
    double* const found = matrices_.get() + 4 * elements;
    std::copy_n(&theta_(0, 0), elements, found);
    maximise(rounds, least_part);
    theta_.sweep_to([](std::int64_t) { return true; });
    for (std::int64_t j = 0; j < p_; ++j) variance[j] = theta_(j + 1, j + 1) < 0 ? -1 / theta_(j + 1, j + 1) : 0;
    std::copy_n(found, elements, &theta_(0, 0));
  }

  // Calls f(j, square) for the values x(i, j) of other observations: how far they lie from what the rest of observation
  // i says, with what the parameters expect as 1.
  template <class X, class F>
  void compare(const Patterns& patterns, X x, F f) {
    double* const row = vectors_.get();
    for (std::int64_t k = 0; k < patterns.count; ++k) {
      theta_.sweep_to([&](std::int64_t j) { return !patterns.missing(k, j); });
      patterns.for_observations(k, [&](std::int64_t i) {
        for (std::int64_t j = 0; j < p_; ++j) row[j] = patterns.missing(k, j) ? 0 : scaled(x(i, j) - centre_[j], j);
        for (std::int64_t j = 0; j < p_; ++j) {
          // Swept, the matrix holds the inverse covariance with another sign.
          const double precision = -theta_(j + 1, j + 1);
          if (patterns.missing(k, j) || !(precision > 0)) continue;
          double off = theta_(j + 1, 0);
          for (std::int64_t b = 0; b < p_; ++b) off += theta_(j + 1, b + 1) * row[b];
          f(j, off * off / precision);
        }
      });
    }
  }

 private:
  // The part of each variance that other variables never explain. Where variables depend on others, rounding errors
  // would else grow from round to round.
  static constexpr double least_part = 1e-10;

  // The variables of a pattern: the missing ones, then the observed ones.
  struct Gaps {
    const std::int64_t* variable;
    std::int64_t missing;
  };

  static void clear(const Parameters& matrix) { std::fill_n(&matrix(0, 0), matrix.size() * matrix.size(), 0.); }
  double* z(std::int64_t i) const { return &z_[i * p_]; }
  // A difference of values of variable j in the model's unit.
  double scaled(double x, std::int64_t j) const { return centre_[p_ + j] != 0 ? x / centre_[p_ + j] : 0; }

  // Puts expected values into the gaps, which value(gaps, observation) may change, and sums all values and products.
  // Each pattern with gaps begins with begin(gaps, pattern). Either can end it by returning false.
  template <class Begin, class Value>
  void complete(Begin begin, Value value) {
    std::copy_n(&observed_(0, 0), theta_.size() * theta_.size(), &sums_(0, 0));
    std::int64_t* const variable = lists_.get();
    for (std::int64_t k = 0; k < patterns_.count; ++k) {
      theta_.sweep_to([&](std::int64_t j) { return !patterns_.missing(k, j); });
      Gaps gaps{variable, 0};
      for (std::int64_t j = 0; j < p_; ++j) {
        if (patterns_.missing(k, j)) variable[gaps.missing++] = j;
      }
      std::int64_t next = gaps.missing;
      for (std::int64_t j = 0; j < p_; ++j) {
        if (!patterns_.missing(k, j)) variable[next++] = j;
      }
      if (gaps.missing == 0) continue;
      bool going = begin(gaps, k);
      patterns_.for_observations(k, [&](std::int64_t i) {
        if (!going) return;
        double* const row = z(i);
        for (std::int64_t u = 0; u < gaps.missing; ++u) {
          const std::int64_t a = variable[u] + 1;
          double expected = theta_(a, 0);
          for (std::int64_t v = gaps.missing; v < p_; ++v) expected += theta_(a, variable[v] + 1) * row[variable[v]];
          row[a - 1] = expected;
        }
        going = value(gaps, row);
        for (std::int64_t u = 0; u < gaps.missing; ++u) {
          const std::int64_t a = variable[u];
          sums_(a + 1, 0) += row[a];
          for (std::int64_t v = 0; v < p_; ++v) {
            const std::int64_t b = variable[v];
            if (v <= u || v >= gaps.missing) sums_(std::max(a, b) + 1, std::min(a, b) + 1) += row[a] * row[b];
          }
        }
      });
      if (!going) return;
    }
  }

  std::int64_t p_, n_;
  const Patterns& patterns_;
  Buffer<double> z_, centre_;  // scaled values; means and deviations of the observed ones
  Buffer<double> matrices_, work_, vectors_;
  Buffer<std::int64_t> lists_;
  Parameters theta_, observed_, sums_;  // of the sums only the lower triangle
};

}  // namespace qor::vs::ss
