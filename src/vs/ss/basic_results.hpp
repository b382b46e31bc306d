// Results of the Basic computation out of its moments, in the arrays of the task, and moments out of results.
#pragma once
#include <qor/vector_math.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>

#include "vm/frame/state.hpp"
#include "vs/ss/estimates.hpp"
#include "vs/ss/moments.hpp"
#include "vs/ss/root_of_product.hpp"
#include "vs/ss/symmetric.hpp"

namespace qor::vs::ss {

// The matrices, those first from which a later batch goes on.
inline constexpr struct {
  SSParameter matrix, storage;
} matrices[] = {
    {SSParCrossProduct, SSParCrossProductStorage}, {SSParCov, SSParCovStorage}, {SSParCor, SSParCorStorage}};

// Where the precisions round differently. s is W - V/W, which a variance times s is a sum of squares.
inline double correlation(double c, double inverse_a, double inverse_b) { return inverse_b * c * inverse_a; }
inline float correlation(float c, float inverse_a, float inverse_b) { return c * inverse_a * inverse_b; }
inline double from_correlation(double c, double deviations, double s) { return deviations * s * c; }
inline float from_correlation(float c, double deviations, float s) { return float(double(c) * double(s) * deviations); }

inline void inverse_square_roots(std::int64_t p, double* x) { qor_zem_kernel_dInvSqrt_ttab[0](int(p), x, x); }
inline void inverse_square_roots(std::int64_t p, float* x) { qor_zem_kernel_sInvSqrt_ttab[0](int(p), x, x); }

// Calls f with the array of a result and each variable that gets one.
template <class T>
void for_selected(const SSTask& task, SSParameter result, auto f) {
  T* const to = task.array<T>(result);
  const std::int64_t p = task.integer(SSParDimension);
  for (std::int64_t j = 0; j < p; ++j) {
    if (task.selected(j)) f(to[j], j);
  }
}

// An element of the correlation matrix that the task holds, whose diagonal has the variances.
template <class T>
T stored_correlation(const SSTask& task, std::int64_t a, std::int64_t b) {
  return task.array<T>(SSParCor)[Symmetric(task.integer(SSParCorStorage), task.integer(SSParDimension)).at(a, b)];
}

// Correlation, covariance and cross-products from the products in m. There is scratch for p numbers.
template <class T>
void write_matrices(const SSTask& task, const Results& needed, const Moments<T>& m, T* scratch) {
  const std::int64_t p = task.integer(SSParDimension);
  const T f = m.weight > 0 ? 1 / (m.weight - m.squares / m.weight) : 1;
  const auto product = [&](std::int64_t a, std::int64_t b) { return m.products[a + b * m.leading]; };
  const auto write = [&](SSParameter result, SSParameter storage, auto value) {
    if (!needed[result]) return;
    const Symmetric form(task.integer(storage), p);
    upper_triangle(p, [&](std::int64_t a, std::int64_t b) {
      if (task.selected(a) && task.selected(b)) form.set(task.array<T>(result), a, b, value(a, b));
    });
  };
  if (needed[SSParCor]) {
    for (std::int64_t a = 0; a < p; ++a) scratch[a] = product(a, a);
    const vm::ScopedMode subnormals_count(ZEM_FTZDAZ_OFF);
    inverse_square_roots(p, scratch);
  }
  write(SSParCor, SSParCorStorage, [&](std::int64_t a, std::int64_t b) {
    return a == b ? product(a, a) * f : correlation(product(a, b), scratch[a], scratch[b]);
  });
  write(SSParCov, SSParCovStorage, [&](std::int64_t a, std::int64_t b) { return product(a, b) * f; });
  write(SSParCrossProduct, SSParCrossProductStorage,
        [&](std::int64_t a, std::int64_t b) { return product(a, b) * m.unit; });
}

// Moments, sums and what is made from them. The central ones come from averages of powers if the method says so.
template <class T>
void write_moments(const SSTask& task, const Results& needed, const Moments<T>& m, bool central_from_raw) {
  const T w = m.weight, v = m.squares;
  const auto write = [&](SSParameter result, auto value) {
    if (needed[result]) for_selected<T>(task, result, [&](T& to, std::int64_t j) { to = value(j); });
  };
  const auto write_sum = [&](SSParameter result, auto value) {
    write(result, [&](std::int64_t j) { return value(j) * m.unit; });
  };
  for (int k = mean; k <= raw4; ++k) {
    write_sum(sum_of[k], [&](std::int64_t j) { return m.slot[k][j] * w; });
    write(moment_of[k], [&](std::int64_t j) { return m.slot[k][j]; });
  }
  const auto [m1, r2, r3, r4, c2, c3, c4] = std::to_array(m.slot);
  if (central_from_raw) {
    const auto second = [&](std::int64_t j) { return central2(m1[j], r2[j]); };
    const auto third = [&](std::int64_t j) { return central3(m1[j], r2[j], r3[j]); };
    const auto fourth = [&](std::int64_t j) { return central4(m1[j], r2[j], r3[j], r4[j]); };
    write_sum(SSParCentralSum2, [&](std::int64_t j) { return second(j) * w; });
    write_sum(SSParCentralSum3, [&](std::int64_t j) { return third(j) * w; });
    write_sum(SSParCentralSum4, [&](std::int64_t j) { return fourth(j) * w; });
    write(SSParCentralMoment2, [&](std::int64_t j) { return second(j) * (w * w) * (1 / (w * w - v)); });
    write(SSParCentralMoment3, third);
    write(SSParCentralMoment4, fourth);
  } else {
    write_sum(SSParCentralSum2, [&](std::int64_t j) { return c2[j]; });
    write_sum(SSParCentralSum3, [&](std::int64_t j) { return c3[j]; });
    write_sum(SSParCentralSum4, [&](std::int64_t j) { return c4[j]; });
    write(SSParCentralMoment2, [&](std::int64_t j) { return c2[j] * w * (1 / (w * w - v)); });
    write(SSParCentralMoment3, [&](std::int64_t j) { return c3[j] * (1 / w); });
    write(SSParCentralMoment4, [&](std::int64_t j) { return c4[j] * (1 / w); });
  }

  const T *means = task.array<T>(SSParMeans), *moment2 = task.array<T>(SSParCentralMoment2),
          *moment3 = task.array<T>(SSParCentralMoment3), *moment4 = task.array<T>(SSParCentralMoment4);
  // Without a variance there is no shape, whatever rounding leaves of the other moments.
  const auto variance = [&](std::int64_t j) {
    return moment2[j] == 0 ? std::numeric_limits<T>::quiet_NaN() : moment2[j];
  };
  write(SSParKurtosis, [&](std::int64_t j) { return moment4[j] / (variance(j) * variance(j)) + T(-3); });
  write(SSParSkewness,
        [&](std::int64_t j) { return T(double(moment3[j]) / root_of_product(variance(j), variance(j), variance(j))); });
  write(SSParVariation, [&](std::int64_t j) { return T(square_root(moment2[j]) / double(means[j])); });
}

// Back from results to moments, for a batch that goes on from earlier ones. A slot is read from its sum if the task has
// that, else from its moment, else not at all. What changes above changes here too.
inline SSParameter kept_in(const SSTask& task, int slot) {
  return task.has(sum_of[slot]) ? sum_of[slot] : task.has(moment_of[slot]) ? moment_of[slot] : no_parameter;
}

// Everything but the weights, which m has.
template <class T>
void read_moments(const SSTask& task, Moments<T>& m) {
  const T w = m.weight, v = m.squares;
  for (int k = 0; k < slot_count; ++k) {
    const SSParameter kept = kept_in(task, k);
    if (!m.has(k) || kept == no_parameter) continue;
    T factor = kept == sum_of[k] ? 1 / m.unit : 1;
    if (w > 0 && k <= raw4 && kept == sum_of[k]) factor *= 1 / w;
    if (w > 0 && k == cent2 && kept == moment_of[k]) factor = (w * w - v) * (1 / w);
    if (w > 0 && k > cent2 && kept == moment_of[k]) factor = w;
    // The variance of a single observation is no number, but its sum of squares is 0.
    if (factor == 0) continue;
    for (std::int64_t j = 0; j < m.p; ++j) m.slot[k][j] = task.array<T>(kept)[j] * factor;
  }
  // Central sums that nobody asked for can be had from the averages.
  const auto [m1, r2, r3, r4, c2, c3, c4] = std::to_array(m.slot);
  const auto lost = [&](int central, int raw) {
    if (!m.has(central) || kept_in(task, central) != no_parameter) return false;
    for (int k = mean; k <= raw; ++k) {
      if (!m.has(k) || kept_in(task, k) == no_parameter) return false;
    }
    return true;
  };
  for (std::int64_t j = 0; w > 0 && j < m.p; ++j) {
    if (lost(cent2, raw2)) c2[j] = central2(m1[j], r2[j]) * w;
    if (lost(cent3, raw3)) c3[j] = central3(m1[j], r2[j], r3[j]) * w;
    if (lost(cent4, raw4)) c4[j] = central4(m1[j], r2[j], r3[j], r4[j]) * w;
  }
}

// The same for the sums of products, from the first matrix that is needed.
template <class T>
void read_products(const SSTask& task, const Results& needed, Moments<T>& m) {
  const auto kept = *std::find_if(std::begin(matrices), std::end(matrices), [&](auto m) { return needed[m.matrix]; });
  const Symmetric form(task.integer(kept.storage), m.p);
  const T* const from = task.array<T>(kept.matrix);
  const T w = m.weight, v = m.squares, s = w - v / w;
  const bool spread = w > 0 && w * w != v;  // a single observation has none
  upper_triangle(m.p, [&](std::int64_t a, std::int64_t b) {
    const T stored = from[form.at(a, b)];
    T& sum = m.products[a + b * m.leading];
    if (kept.matrix == SSParCrossProduct) {
      sum = stored * (1 / m.unit);
    } else if (!spread) {
      sum = 0;
    } else if (kept.matrix == SSParCov || a == b) {
      sum = stored * s;
    } else {
      const double deviations = root_of_product(from[form.at(a, a)], from[form.at(b, b)]);
      sum = deviations == 0 ? 0 : from_correlation(stored, deviations, s);
    }
  });
}

}  // namespace qor::vs::ss
