// How one thread folds its share of the observations into moments: in one go, if it is short. Of many floats the sums
// would lose digits, so a longer share is folded in parts, which are merged in double. One long variable alone is read
// in eight stretches side by side.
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
    return is_long(folding, count) || (is_float && resumed);
  }

  // Adds observations [first, end) to the moments.
  void fold(const Folding<T>& folding, std::int64_t first, std::int64_t end) {
    // The ratio is the number of observations, if their weights are equal.
    const bool goes_on_from_many = is_float && moments.weight != 0 &&
                                   !(double(moments.weight) * moments.weight / moments.squares < double(longest_sum));
    if (!is_long(folding, end - first) && !goes_on_from_many) return folding(scratch, moments, first, end);

    // What is read twice should stay in the cache, unless each part costs a matrix.
    const std::int64_t longest_part = folding.matrix ? longest_sum : std::min(folding.block, longest_sum);
    merged.assign(moments);
    while (first < end) {
      if (is_alone(folding) && is_long(folding, end - first)) {
        first = fold_stretches(folding, first, end);
        continue;
      }
      const std::int64_t stop = end - first > longest_part ? first + longest_part : end;
      fold_part(folding, scratch, moments, first, stop);
      merged.merge(moments);
      first = stop;
    }
    moments.assign(merged);
  }

 private:
  static constexpr bool is_float = sizeof(T) == 4;
  // So many observations add to the same sums, one after the other.
  static constexpr std::int64_t longest_sum = is_float ? 4096 : INT64_MAX;
  // From here on a single variable is read in stretches.
  static constexpr std::int64_t long_variable = is_float ? longest_sum + 1 : 65536;

  static bool is_alone(const Folding<T>& folding) { return folding.data.p == 1 && !folding.weights && !folding.matrix; }
  static bool is_long(const Folding<T>& folding, std::int64_t count) {
    return count > longest_sum || (is_alone(folding) && count >= long_variable);
  }

  // Double keeps the steps of the one-pass method, however long the data.
  static void fold_part(const Folding<T>& folding, Scratch<T>& scratch, Moments<T>& part, std::int64_t first,
                        std::int64_t end) {
    if (is_float && folding.kernel.averages) return folding.read_twice(scratch, part, first, end);
    part.clear();
    folding(scratch, part, first, end);
  }

  // In one variable alone each operation waits for the one before. So eight stretches are read like eight variables,
  // and merged as the shares of threads are. Returns where the last one ends.
  std::int64_t fold_stretches(const Folding<T>& folding, std::int64_t first, std::int64_t end) {
    constexpr int stretches = 8;
    const std::int64_t length = std::min((end - first) / stretches, longest_sum);
    const Folding<T> side_by_side({folding.data.x + first, stretches, length, true}, nullptr, folding.kernel, false);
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
