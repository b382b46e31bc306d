// Integrals over many pieces, with sums of whole pieces that serve all pairs of limits.
#pragma once
#include <atomic>

#include "df/integrate/integrals.hpp"
#include "platform/buffer.hpp"

namespace qor::df {

// A long range is added up in double precision, by blocks of 64 pieces and by blocks of 64 such blocks, whether or not
// their sums are stored, so that the results don't depend on that.
template <class T>
class LongRanges {
 public:
  explicit LongRanges(const Integrals<T>& integrals)
      : integrals_(integrals), equal_steps_(integrals.on_equal_steps()) {}

  // Stores the sums once the pairs have gone over as many pieces as there are: from then on they are worth it. Without
  // memory the call is only slower.
  void expect(std::int64_t pieces) const {
    const std::int64_t all = integrals_.points().nx;
    if (all < std::max(2 * block, most_in_a_row) || (gone_over_ += pieces) < all || storing_.exchange(true)) return;
    const std::int64_t functions = integrals_.functions(), small = blocks(), large = small / block;
    store_ = Buffer<double>({functions, small + large});
    if (!store_) return;
    for (std::int64_t j = 0; j < functions; ++j) {
      integrals_.with(j, [&](const auto& integral) {
        double* sums = store_.get() + j * (small + large);
        // The first block is never needed, since none is taken with the piece where a range begins.
        for (std::int64_t b = 1; b < small; ++b) sums[b] = sum_of_pieces(integral, b);
        for (std::int64_t b = 1; b < large; ++b) sums[small + b] = sum_of_blocks(b, [&](auto k) { return sums[k]; });
      });
    }
    stored_.store(store_.get(), std::memory_order_release);
  }

  // Inlined, since a call would take as long as a range on one piece.
  [[gnu::always_inline]] T integrate(const auto& integral, std::int64_t function, T sum, const Range<T>& range) const {
    const std::int64_t first = range.first, last = range.last;
    if (first >= last) return integral.between(sum, first, range.from, range.to);
    const auto [from_end, to_end] = whole_ends(range);
    // The whole pieces between, from i to before `stop`, and the whole blocks of these.
    const std::int64_t lowest = integrals_.first_piece();
    const std::int64_t i = from_end ? lowest : first + 1, stop = to_end ? lowest + integrals_.points().nx - 1 : last;
    const std::int64_t begin = (first + block) / block, end = last / block;
    if (!from_end) sum = integral.between(sum, first, range.from, integral.end(first));
    sum = begin < end && last - first >= most_in_a_row ? T(run(integral, function, sum, i, stop, begin, end))
                                                       : integral.run(sum, i, stop - 1);
    return to_end ? sum : integral.upper(sum, last, range.to);
  }

 private:
  static constexpr std::int64_t block = 64;
  // So many pieces are added one after the other in the precision of T, whose digits are enough for them.
  static constexpr std::int64_t most_in_a_row = std::is_same_v<T, double> ? block : 4096;

  // Equal steps are more exact than the points that they lead to, so a range that reaches an end of the partition takes
  // the pieces there as whole ones. One that ends in the piece next to them doesn't: the rounding of the point between
  // cancels.
  struct Ends {
    bool from, to;
  };
  [[gnu::always_inline]] Ends whole_ends(const Range<T>& range) const {
    if (!equal_steps_) return {false, false};
    const bool from = range.from == integrals_.points().first(), to = range.to == integrals_.points().last();
    const bool in_neighbours = range.last - range.first == 1;
    return in_neighbours && !(from && to) ? Ends{false, false} : Ends{from, to};
  }

  std::int64_t blocks() const { return (integrals_.points().nx - 1) / block; }

  // The pieces from i to before `stop`, those from block b to before `end` in whole blocks.
  [[gnu::noinline]] double run(const auto& integral, std::int64_t function, double sum, std::int64_t i,
                               std::int64_t stop, std::int64_t b, std::int64_t end) const {
    sum = integral.run(sum, i, b * block - 1);
    if (const double* sums = stored_.load(std::memory_order_acquire)) {
      sums += function * (blocks() + blocks() / block);
      const auto small = [=](std::int64_t k) { return sums[k]; };
      sum = add_blocks(sum, b, end, small, [=, this](std::int64_t k) { return sums[blocks() + k]; });
    } else {
      const auto small = [&](std::int64_t k) { return sum_of_pieces(integral, k); };
      sum = add_blocks(sum, b, end, small, [&](std::int64_t k) { return sum_of_blocks(k, small); });
    }
    return integral.run(sum, end * block, stop - 1);
  }
  // Adds the sums of the small blocks from b to before `end`, those of whole large ones together.
  static double add_blocks(double sum, std::int64_t b, std::int64_t end, const auto& small, const auto& large) {
    for (; b < end && b % block != 0; ++b) sum += small(b);
    for (; b + block <= end; b += block) sum += large(b / block);
    for (; b < end; ++b) sum += small(b);
    return sum;
  }
  static double sum_of_pieces(const auto& integral, std::int64_t b) {
    return integral.run(0., b * block, b * block + block - 1);
  }
  static double sum_of_blocks(std::int64_t b, const auto& small) {
    double sum = 0;
    for (std::int64_t k = 0; k < block; ++k) sum += small(b * block + k);
    return sum;
  }

  const Integrals<T>& integrals_;
  const bool equal_steps_;
  mutable std::atomic<std::int64_t> gone_over_ = 0;
  mutable std::atomic<bool> storing_ = false;
  mutable Buffer<double> store_;  // for each function the small blocks' sums and the large ones'
  mutable std::atomic<const double*> stored_ = nullptr;
};

}  // namespace qor::df
