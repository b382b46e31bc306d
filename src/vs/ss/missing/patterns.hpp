// Observations grouped by which of their values are missing.
#pragma once
#include <algorithm>
#include <cstdint>

#include "platform/buffer.hpp"

namespace qor::vs::ss {

class Patterns {
 public:
  std::int64_t count = 0;

  // Groups n observations of p variables, the patterns in the order in which they appear. False without memory.
  template <class Missing>
  bool find(std::int64_t p, std::int64_t n, Missing missing) {
    words_ = (p + 63) / 64;
    std::int64_t slots = 16;
    while (slots < 2 * n) slots *= 2;
    Buffer<std::int64_t> table({slots}), pattern({n});  // patterns by hash, -1 for none; that of each observation
    masks_ = Buffer<std::uint64_t>({n + 1, words_});
    first_ = Buffer<std::int64_t>({n + 1});
    observations_ = Buffer<std::int64_t>({n});
    if (!table || !pattern || !masks_ || !first_ || !observations_) return false;
    std::fill_n(table.get(), slots, -1);
    std::fill_n(first_.get(), n + 1, 0);

    for (std::int64_t i = 0; i < n; ++i) {
      std::uint64_t* mask = &masks_[count * words_];  // kept if it is new
      std::fill_n(mask, words_, std::uint64_t(0));
      for (std::int64_t j = 0; j < p; ++j) mask[j / 64] |= std::uint64_t(missing(i, j)) << j % 64;
      std::uint64_t hash = 0;
      for (std::int64_t w = 0; w < words_; ++w) hash = (hash ^ mask[w] ^ mask[w] >> 32) * 0x9e3779b97f4a7c15;
      std::int64_t slot = std::int64_t(hash >> 20) & (slots - 1);
      while (table[slot] >= 0 && !std::equal(mask, mask + words_, &masks_[table[slot] * words_])) {
        slot = (slot + 1) & (slots - 1);
      }
      if (table[slot] < 0) table[slot] = count++;
      pattern[i] = table[slot];
      ++first_[pattern[i]];
    }
    // From numbers of observations to where those of each pattern begin.
    std::int64_t next = 0;
    for (std::int64_t k = 0; k < count; ++k) next += std::exchange(first_[k], next);
    for (std::int64_t i = 0; i < n; ++i) observations_[first_[pattern[i]]++] = i;
    for (std::int64_t k = count; k > 0; --k) first_[k] = first_[k - 1];
    first_[0] = 0;
    return true;
  }

  bool missing(std::int64_t pattern, std::int64_t j) const { return masks_[pattern * words_ + j / 64] >> j % 64 & 1; }
  // Calls f(i) for the observations of a pattern, in ascending order.
  template <class F>
  void for_observations(std::int64_t pattern, F f) const {
    for (std::int64_t k = first_[pattern]; k < first_[pattern + 1]; ++k) f(observations_[k]);
  }
  std::int64_t size(std::int64_t pattern) const { return first_[pattern + 1] - first_[pattern]; }

 private:
  std::int64_t words_ = 0;
  Buffer<std::uint64_t> masks_;  // a bit for each missing variable
  Buffer<std::int64_t> first_, observations_;
};

}  // namespace qor::vs::ss
