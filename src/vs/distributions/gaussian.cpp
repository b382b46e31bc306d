// Normal numbers by three methods, and normal vectors.
#include <cmath>

#include "platform/core_library.hpp"
#include "vs/distributions/polar.hpp"

namespace qor::vs {
namespace {

// As to_polar, from pairs (u1, u2) that lie side by side.
template <class T>
void pairs_to_polar(std::int32_t pairs, const T* u, T* radius, T* angle) {
  // The split gives to_polar its two separate arrays, which it overwrites with radius and angle.
  for (std::int32_t i = 0; i < pairs; ++i) {
    radius[i] = u[2 * i];
    angle[i] = u[2 * i + 1];
  }
  to_polar(pairs, radius, angle);
}

// The sine of every pair.
template <class T>
void box_muller(StreamState& stream, std::int32_t n, T* r, T a, T sigma) {
  // Each result spends two uniform numbers and drops the cosine, so nothing has to wait in the
  // stream for the next call.
  T u[2 * block], radius[block], angle[block];
  in_blocks(n, [&](std::int32_t first, std::int32_t count) {
    draw_inside(stream, 2 * count, u);
    pairs_to_polar(count, u, radius, angle);
    sin(count, angle, angle);
    for (std::int32_t i = 0; i < count; ++i) r[first + i] = (radius[i] * sigma) * angle[i] + a;
  });
}

// Two uniform numbers whose sine has been handed out and whose cosine has not; u1 is -1 when there are none.
template <class T>
struct PendingPair {
  // u2 has to stay right behind u1: box_muller_2 passes the address of u1 as a pair that lies side
  // by side.
  T u1, u2;
};
template <class T>
constexpr PendingPair<T> none = {-1, -1};

// Sine and cosine of every pair.
template <class T>
void box_muller_2(StreamState& stream, std::int32_t n, T* r, T a, T sigma) {
  PendingPair<T>& pending = chunk<normal_pair<T>>(stream, &none<T>);
  T u[block], radius[block / 2], sine[block / 2], cosine[block / 2];
  const auto convert = [&](std::int32_t pairs, const T* u) {
    pairs_to_polar(pairs, u, radius, cosine);
    sin_cos(pairs, cosine, sine, cosine);
  };
  std::int32_t done = 0;
  if (pending.u1 != -1) {
    convert(1, &pending.u1);
    // Written without a look at n, which gaussian has found to be positive. The kept pair is
    // uniform, so the cosine gets a and sigma of this call, not of the one that drew it.
    r[done++] = cosine[0] * radius[0] * sigma + a;
  }
  // Emptied before the next draw, which may throw, so that a cosine isn't handed out twice.
  pending = none<T>;
  while (done < n) {
    // Rounded up, so that an odd rest gets a pair for its last number. If 5 are missing and fit in
    // a block, 3 pairs are drawn: two give four numbers, the third gives its sine and is kept for
    // its cosine.
    const std::int32_t pairs = std::min((n - done + 1) / 2, block / 2);
    draw_inside(stream, 2 * pairs, u);
    convert(pairs, u);
    const std::int32_t whole = std::min(pairs, (n - done) / 2);
    for (std::int32_t i = 0; i < whole; ++i) {
      r[done + 2 * i] = sine[i] * radius[i] * sigma + a;
      r[done + 2 * i + 1] = cosine[i] * radius[i] * sigma + a;
    }
    done += 2 * whole;
    if (whole < pairs) {
      r[done++] = sine[whole] * radius[whole] * sigma + a;
      pending = {u[2 * whole], u[2 * whole + 1]};
    }
  }
}

template <class T>
void inverse(StreamState& stream, std::int32_t n, T* r, T a, T sigma) {
  // An end of the range can be drawn here, and its inverse error function is infinite;
  // finite_result puts a finite value there, which for floats limits results to about 5.42 sigma
  // from a.
  draw_uniform(stream, n, r, T(-1), T(1));
  erf_inv(n, r, r);
  // The inverse error function belongs to a normal law of variance 1/2, hence the root of 2. A
  // uniform 0.5 gives 0.4769 and, with a = 0 and sigma = 1, the result 0.6745.
  shift_and_scale(n, r, a, sigma * T(1.4142135623730951));
}

template <class T>
std::int32_t gaussian(std::int32_t method, StreamState& stream, std::int32_t n, T* r, T a, T sigma) {
  constexpr void (*methods[])(StreamState&, std::int32_t, T*, T, T) = {box_muller<T>, box_muller_2<T>, inverse<T>};
  // This must come before the table is indexed by method.
  if (method < 0 || method > 2) return RngErrorAction;
  const ExceptionsMasked masked;
  const ErrorsTo errors(finite_result<T>);
  return run([&] {
    if (n > 0) methods[method](stream, n, r, a, sigma);
  });
}

// How the lower triangle T of z -> mean + T z is stored.
enum Storage { full, packed, diagonal };

// Replaces each vector in r by T times it. The vectors are the columns of a matrix with
// `dimension` rows. BLAS counts by columns, so a full lower triangle stored by rows is to it an
// upper one, and "U" with "T" transposes it back.
#define QOR_TRIANGLE(t, T)                                                                                    \
  void multiply(Storage storage, std::int64_t dimension, std::int64_t n, const T* factor, T* r) {             \
    const T one = 1;                                                                                          \
    if (storage == packed) {                                                                                  \
      core().qor_blas4zem_##t##ptrmm("L", "L", "N", "N", &dimension, &n, &one, factor, r, &dimension);        \
    } else {                                                                                                  \
      const auto product = dimension <= 10 ? core().qor_blas_x##t##trmm_4zem : core().qor_blas4zem_##t##trmm; \
      product("L", "U", "T", "N", &dimension, &n, &one, factor, &dimension, r, &dimension);                   \
    }                                                                                                         \
  }
QOR_TRIANGLE(s, float)
QOR_TRIANGLE(d, double)

template <class T>
std::int32_t gaussian_vectors(std::int32_t method, StreamState& stream, std::int32_t n, T* r, std::int32_t dimension,
                              std::int32_t storage, const T* mean, const T* factor) {
  if (n <= 0 || dimension < 1) return RngOk;
  return run([&] {
    // With one dimension T is a single number in every storage, and serves as sigma.
    if (dimension == 1) return draw_normal(stream, method, n, r, mean[0], factor[0]);
    // As many vectors at a time as numbers can be counted.
    const std::int32_t most = INT32_MAX / dimension;
    for (std::int32_t left = n; left > 0; left -= most) {
      // Keeps count * dimension within 32 bits: for dimension 3 it is at most 715827882 * 3 =
      // 2147483646.
      const std::int32_t count = std::min(left, most);
      // These have mean 0 and deviation 1, as the factor and the mean are applied below. A bad
      // method is noticed here, and its status leaves through `run`.
      draw_normal(stream, method, count * dimension, r);
      if (storage == full || storage == packed) multiply(Storage(storage), dimension, count, factor, r);
      for (std::int32_t j = 0; j < count; ++j, r += dimension) {
        if (storage == diagonal) {
          // The factor is here just the diagonal, one deviation for each component.
          for (std::int32_t i = 0; i < dimension; ++i) r[i] = factor[i] * r[i] + mean[i];
        } else if (storage == full || storage == packed) {
          for (std::int32_t i = 0; i < dimension; ++i) r[i] += mean[i];
        }
      }
    }
  });
}

}  // namespace
}  // namespace qor::vs

using namespace qor::vs;
// draw_normal calls these entries, so chi_square and gaussian_vectors get their normal numbers
// from here too.
QOR_DISTRIBUTION(Gaussian, gaussian, 2)

#define VECTORS(t, T)                                                                                                \
  extern "C" int32_t _kad##t##RngGaussianMV(int32_t method, StreamState* stream, int32_t n, T* r, int32_t dimension, \
                                            int32_t storage, const T* mean, const T* factor) {                       \
    return gaussian_vectors(method, *stream, n, r, dimension, storage, mean, factor);                                \
  }
VECTORS(s, float)
VECTORS(d, double)
