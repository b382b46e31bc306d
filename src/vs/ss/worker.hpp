// How one thread folds its share of the observations into moments: in one go, if it is short. Of many floats the sums
// would lose digits, so a longer share is folded in parts, which are merged in double. So is one of many variables in
// double, since parts that the cache can hold are read twice. One long variable alone is read in eight stretches side
// by side.
#pragma once
#include <algorithm>
#include <cstdint>

#include "vs/ss/folding.hpp"

namespace qor::vs::ss {

template <class T>
struct Worker {
  Moments<T> moments;      // of the share, or of a part of it,
  Moments<double> merged;  // and of the parts before
  Scratch<T> scratch;

  // Whether a share of up to so many observations may need `merged`; resumed: it may go on from earlier batches.
  static bool merges(const Folding<T>& folding, std::int64_t count, bool resumed) {
    return goes_in_parts(folding, count) || (is_float && resumed);
  }

  // Adds observations [first, end) to the moments.
  void fold(const Folding<T>& folding, std::int64_t first, std::int64_t end) {
    // The ratio is the number of observations, if their weights are equal.
    const bool goes_on_from_many = is_float && moments.weight != 0 &&
                                   !(double(moments.weight) * moments.weight / moments.squares < double(longest_sum));
    if (!goes_in_parts(folding, end - first) && !goes_on_from_many) return folding(scratch, moments, first, end);

    Folding<T> parts(folding);
    if (is_float || is_wide(folding)) parts.order = Order::by_tile;
    // What is read twice should stay in the cache, unless each part costs a matrix.
    const std::int64_t longest_part = folding.matrix ? longest_sum : std::min(folding.block, longest_sum);
    merged.assign(moments);
    while (first < end) {
      if (is_alone(folding) && end - first >= worth_stretches) {
        first = fold_stretches(parts, first, end);
        continue;
      }
      const std::int64_t stop = end - first > longest_part ? first + longest_part : end;
      fold_part(parts, scratch, moments, first, stop);
      merged.merge(moments);
      first = stop;
    }
    moments.assign(merged);
  }

 private:
  static constexpr bool is_float = sizeof(T) == 4;
  // So many observations add to the same sums.
  static constexpr std::int64_t longest_sum = is_float ? 4096 : INT64_MAX;
  // From here on a single variable goes in parts, and so many of its observations are worth stretches.
  static constexpr std::int64_t long_variable = is_float ? longest_sum + 1 : 65536, worth_stretches = 512;

  static bool is_alone(const Folding<T>& folding) { return folding.data.p == 1 && !folding.weights && !folding.matrix; }
  // Many variables of doubles take less time in two readings than by running means, about half with third and fourth
  // powers. But those in rows are copied for each reading, which variances aren't worth.
  static bool is_wide(const Folding<T>& folding) {
    return !is_float && folding.kernel.averages && !folding.matrix && folding.data.p >= 32 &&
           (folding.data.by_variable == 1 || folding.kernel.slots >> cent3 & 1);
  }
  static bool goes_in_parts(const Folding<T>& folding, std::int64_t count) {
    return count > longest_sum || (is_alone(folding) && count >= long_variable) || (is_wide(folding) && count >= 64);
  }

  static void fold_part(const Folding<T>& folding, Scratch<T>& scratch, Moments<T>& part, std::int64_t first,
                        std::int64_t end) {
    const bool twice = folding.order == Order::by_tile && folding.kernel.averages;
    if (twice && folding.read_twice(scratch, part, first, end)) return;
    part.clear();
    folding(scratch, part, first, end);
  }

  // In one variable alone each operation waits for the one before. So eight stretches are read like eight variables,
  // and merged as the shares of threads are. Returns where the last one ends.
  std::int64_t fold_stretches(const Folding<T>& folding, std::int64_t first, std::int64_t end) {
    constexpr int stretches = 8;
    const std::int64_t length = std::min((end - first) / stretches, longest_sum);
    Folding<T> side_by_side({folding.data.x + first, stretches, length, true}, nullptr, folding.kernel, false);
    side_by_side.order = folding.order;
    T sums[slot_count][stretches], x[Factors<T>::most * stretches];
    Moments<T> all{moments.slots, stretches, stretches};
    for (int k = 0; k < slot_count; ++k) all.slot[k] = sums[k];
    if (!all.finds_means()) std::fill_n(sums[mean], stretches, moments.slot[mean][0]);
    Scratch<T> room;
    room.x = x;
    fold_part(side_by_side, room, all, 0, length);

    first += stretches * length;
    const std::int64_t left = end - first < stretches ? end : first;
    for (int j = 0; j < stretches; ++j) {
      moments.weight = moments.squares = T(length);
      for (int k = 0; k < slot_count; ++k) {
        if (moments.slots >> k & 1) moments.slot[k][0] = sums[k][j];
      }
      if (j == stretches - 1) folding(scratch, moments, first, left);
      merged.merge(moments);
    }
    return left;
  }
};

}  // namespace qor::vs::ss
