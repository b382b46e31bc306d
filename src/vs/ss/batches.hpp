// The state of a Basic computation between batches: it lies in the results of the task.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>

#include "vs/ss/basic_results.hpp"

namespace qor::vs::ss {

// Where batches leave a slot: in its sum if the task has that, else in its moment, else nowhere.
inline SSParameter kept_in(const SSTask& task, int slot) {
  return task.has(sum_of[slot]) ? sum_of[slot] : task.has(moment_of[slot]) ? moment_of[slot] : no_parameter;
}

// Turns the results of earlier batches back into moments; m has their weights.
template <class T>
void resume_moments(const SSTask& task, unsigned slots, std::int64_t p, Moments<T>& m) {
  const T w = m.weight, v = m.squares;
  for (int k = 0; k < slot_count; ++k) {
    const SSParameter kept = kept_in(task, k);
    if (!(slots >> k & 1) || kept == no_parameter) continue;
    T factor = 1;
    if (w > 0 && k <= raw4 && kept == sum_of[k]) factor = 1 / w;
    if (w > 0 && k == cent2 && kept == moment_of[k]) factor = (w * w - v) * (1 / w);
    if (w > 0 && k > cent2 && kept == moment_of[k]) factor = w;
    // The variance of a single observation is no number, but its sum of squares is 0.
    if (factor == 0) continue;
    for (std::int64_t j = 0; j < p; ++j) m.slot[k][j] = task.array<T>(kept)[j] * factor;
  }
  // Central sums that nobody asked for can be had from the averages.
  const auto [m1, r2, r3, r4, c2, c3, c4] = std::to_array(m.slot);
  const auto lost = [&](int central, int raw) {
    if (!(slots >> central & 1) || kept_in(task, central) != no_parameter) return false;
    for (int k = mean; k <= raw; ++k) {
      if (!(slots >> k & 1) || kept_in(task, k) == no_parameter) return false;
    }
    return true;
  };
  for (std::int64_t j = 0; w > 0 && j < p; ++j) {
    if (lost(cent2, raw2)) c2[j] = central2(m1[j], r2[j]) * w;
    if (lost(cent3, raw3)) c3[j] = central3(m1[j], r2[j], r3[j]) * w;
    if (lost(cent4, raw4)) c4[j] = central4(m1[j], r2[j], r3[j], r4[j]) * w;
  }
}

// The same for the sums of products, from the first matrix that is needed.
template <class T>
void resume_products(const SSTask& task, const Results& needed, std::int64_t p, std::int64_t leading, T w, T v,
                     T* products) {
  const auto kept = *std::find_if(std::begin(matrices), std::end(matrices), [&](auto m) { return needed[m.matrix]; });
  const Symmetric form(task.integer(kept.storage), p);
  const T* const from = task.array<T>(kept.matrix);
  const T s = w - v / w;
  const bool spread = w > 0 && w * w != v;  // a single observation has none
  for (std::int64_t b = 0; b < p; ++b) {
    for (std::int64_t a = 0; a <= b; ++a) {
      const T stored = from[form.at(a, b)];
      T& sum = products[a + b * leading];
      if (kept.matrix == SSParCrossProduct) {
        sum = stored;
      } else if (!spread) {
        sum = 0;
      } else if (kept.matrix == SSParCov || a == b) {
        sum = stored * s;
      } else {
        const double variances = wide_product(from[form.at(a, a)], from[form.at(b, b)]);
        sum = variances == 0 ? 0 : from_correlation(stored, variances, s);
      }
    }
  }
}

}  // namespace qor::vs::ss
