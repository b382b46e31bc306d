// Observations as a cloud around a centre: how they scatter, and their Mahalanobis distances from the centre.
#pragma once
#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/buffer.hpp"
#include "platform/linear_algebra.hpp"
#include "platform/parallel.hpp"
#include "vs/ss/scatter.hpp"

namespace qor::vs::ss {

// Replaces a covariance matrix by its inverse, of which the lower triangle counts; one that is nearly singular is
// raised on its diagonal before. That is decided with variances between 1 and 4, so that the units of the data don't
// matter: the variables are scaled by powers of two, which changes no digits. One without variance has the unit that
// the variances beside the matrix say, if there are any.
template <class T>
std::int32_t invert(std::int64_t p, T* a, const T* beside = nullptr) {
  const Buffer<T> scale({p}), eigenvalues({p}), copy({p, p}), work({3, p});
  if (!scale || !eigenvalues || !copy || !work) return SSErrorMemory;
  for (std::int64_t j = 0; j < p; ++j) {
    const T own = a[j + j * p], variance = own == 0 && beside ? beside[j] : own;
    scale[j] = std::isfinite(variance) && variance > 0 ? std::ldexp(T(1), -(std::ilogb(variance) >> 1)) : T(1);
  }
  const auto rescale = [&] {
    for (std::int64_t k = 0; k < p; ++k) {
      for (std::int64_t j = 0; j < p; ++j) a[j + k * p] = a[j + k * p] * scale[j] * scale[k];
    }
  };
  rescale();
  std::copy_n(a, p * p, copy.get());
  T *const least = eigenvalues.get(), *const end = least + p;
  if (linalg::syev('N', 'U', p, copy.get(), p, least, work.get(), 3 * p) != 0) return SSErrorRankEigenvalues;
  // Where variables depend on others, rounding makes up to three times this of eigenvalues that should be 0.
  T squares = 0;
  for (std::int64_t k = 0; k < p * p; ++k) squares += a[k] * a[k];
  const T noise = std::numeric_limits<T>::epsilon() * std::sqrt(squares);
  if (!(*least > 3 * noise)) {
    const T* const spread = std::find_if(least, end, [&](T value) { return value > noise; });
    if (spread == end) return SSErrorNotDefinite;
    // A hundredth of the least spread, and more than rounding took.
    const T raise = std::max(T(0.01) * *spread, 6 * noise);
    for (std::int64_t j = 0; j < p; ++j) a[j + j * p] += raise;
  }
  // Few variables too: the determinant of three that nearly agree has no right digit.
  if (linalg::potrf('L', p, a, p) != 0) return SSErrorCovFactor;
  if (linalg::potri('L', p, a, p) != 0) return SSErrorCovInverse;
  rescale();
  return SSOk;
}

template <class T>
class Cloud {
 public:
  Cloud(const Observations<T>& x, const ThreaderTable* threading)
      : x_(x),
        threading_(threading),
        // Of less data the shares aren't worth merging. The number decides the last bits.
        threads_(x.n * x.p >= 10000 ? std::min(thread_limit(threading), x.n) : 1),
        size_(Scatter<T>::size(x)),
        memory_({threads_, size_}),
        tiles_({threads_, x.p + 2, tile}) {}
  explicit operator bool() const { return memory_ && tiles_; }

  // How the observations whose weight is not 0 scatter around their mean.
  Scatter<T> gather(const T* weights) const {
    each_thread([&](std::int64_t thread, std::int64_t first, std::int64_t end) {
      Scatter<T> part(x_, memory_.get() + thread * size_);
      part.gather([&](auto f) {
        for (std::int64_t i = first; i < end; ++i) {
          if (weights[i] != 0) f(i, weights[i]);
        }
      });
    });
    Scatter<T> all(x_, memory_.get());
    for (std::int64_t t = 1; t < threads_; ++t) all.merge(Scatter<T>(x_, memory_.get() + t * size_));
    return all;
  }

  // sqrt((x - centre)' S (x - centre)) for every observation x, with the lower triangle of S; infinite where x holds a
  // NaN.
  void measure(const T* centre, const T* s, T* distances) const {
    const std::int64_t p = x_.p;
    each_thread([&](std::int64_t thread, std::int64_t from, std::int64_t end) {
      T *const d = tiles_.get() + thread * (p + 2) * tile, *const row = d + p * tile, *const sum = row + tile;
      for (std::int64_t first = from; first < end; first += tile) {
        const std::int64_t count = std::min<std::int64_t>(tile, end - first);
        for (std::int64_t j = 0; j < p; ++j) {
          for (std::int64_t i = 0; i < count; ++i) d[j * tile + i] = x_(first + i, j) - centre[j];
        }
        std::fill_n(sum, count, T(0));
        for (std::int64_t k = 0; k < p; ++k) {
          for (std::int64_t i = 0; i < count; ++i) row[i] = T(0.5) * s[k + k * p] * d[k * tile + i];
          for (std::int64_t j = k + 1; j < p; ++j) {
            for (std::int64_t i = 0; i < count; ++i) row[i] += s[j + k * p] * d[j * tile + i];
          }
          for (std::int64_t i = 0; i < count; ++i) sum[i] += d[k * tile + i] * row[i];
        }
        for (std::int64_t i = 0; i < count; ++i) {
          const T distance = std::sqrt(2 * sum[i]);
          distances[first + i] = std::isnan(distance) ? std::numeric_limits<T>::infinity() : distance;
        }
      }
    });
  }

 private:
  static constexpr std::int64_t tile = 64;

  template <class Body>
  void each_thread(Body body) const {
    parallel_threads(threading_, threads_, Scatter<T>::steps(x_), [&](std::int64_t thread, std::int64_t threads) {
      const std::int64_t share = x_.n / threads;
      body(thread, thread * share, thread + 1 < threads ? (thread + 1) * share : x_.n);
    });
  }

  Observations<T> x_;
  const ThreaderTable* threading_;
  std::int64_t threads_, size_;
  Buffer<double> memory_;
  Buffer<T> tiles_;
};

}  // namespace qor::vs::ss
