// The prior's scale where the caller gives none: for each variable the spread of one observation around what the others
// say of it.
//
// Without any, each draw would take a part of that spread away, and data that are full of gaps would drift to a
// singular covariance. With the whole spread of a variable, series that nearly agree would drown in noise.
//
// Of few observations, the likeliest parameters say that variables agree where they don't. What they are worth shows in
// observations that had no part in the search, so each half of these is compared with the parameters of the other.
#pragma once
#include "vs/ss/missing/normal_model.hpp"

namespace qor::vs::ss {

// Adds the scale to a prior in the model's units. x(i, j) is read where is_gap(i, j) doesn't hold. False without
// memory.
template <class X, class Gap>
bool add_default_scale(std::int64_t p, std::int64_t n, X x, Gap is_gap, NormalModel& model, const Prior& prior) {
  constexpr std::int64_t rounds = 30;
  const Buffer<double> unexplained({p}), excess({p}), count({p});
  if (!unexplained || !excess || !count) return false;
  std::fill_n(excess.get(), p, 0.);
  std::fill_n(count.get(), p, 0.);
  Patterns half[2];  // every other observation
  const auto values = [&](int h) { return [=](std::int64_t i, std::int64_t j) { return x(2 * i + h, j); }; };
  const auto size = [n](int h) { return (n + 1 - h) / 2; };
  for (const int h : {0, 1}) {
    if (!half[h].find(p, size(h), [=](std::int64_t i, std::int64_t j) { return is_gap(2 * i + h, j); })) return false;
  }
  for (const int h : {0, 1}) {
    if (size(h) == 0) continue;
    NormalModel seen(p, size(h), half[h]);
    if (!seen) return false;
    seen.read(values(h));
    seen.maximise(rounds, 1e-4);
    seen.compare(half[1 - h], values(1 - h),
                 [&](std::int64_t j, double square) { excess[j] += (square - excess[j]) / ++count[j]; });
  }
  model.find_unexplained(rounds, unexplained.get());
  // At most the whole spread.
  for (std::int64_t j = 0; j < p; ++j) {
    prior.scale[j + j * p] = std::min(1., std::max(1., excess[j]) * unexplained[j]);
  }
  return true;
}

}  // namespace qor::vs::ss
