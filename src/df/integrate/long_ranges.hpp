// Integrals over many pieces, with sums of whole pieces that serve all pairs of limits. What a precision may do
// differs: the order of a sum of doubles is free, that of floats is fixed but for limits that gather around two peaks.
#pragma once
#include <atomic>

#include "df/integrate/integrals.hpp"
#include "platform/buffer.hpp"

namespace qor::df {

// Every sum goes by blocks of 64 pieces and by blocks of 64 such blocks, whether or not their sums are stored, so that
// the results don't depend on that.
template <class T>
class BlockSums {
 public:
  explicit BlockSums(Integrals<T>& integrals) : integrals_(integrals) {}
  DfStatus prepare(const T*, const T*) { return DfOk; }

  // Stores the sums once the pairs have gone over as many pieces as there are: from then on they are worth it. Without
  // memory the call is only slower.
  void expect(std::int64_t pieces) const {
    const std::int64_t all = integrals_.points().nx;
    if (all < 2 * block || (gone_over_ += pieces) < all || storing_.exchange(true)) return;
    const std::int64_t functions = integrals_.functions(), small = blocks(), large = small / block;
    store_ = Buffer<T>({functions, small + large});
    if (!store_) return;
    for (std::int64_t j = 0; j < functions; ++j) {
      integrals_.with(j, [&](const auto& integral) {
        T* sums = store_.get() + j * (small + large);
        // The first block is never needed, since the piece where a range begins isn't whole.
        for (std::int64_t b = 1; b < small; ++b) sums[b] = sum_of_pieces(integral, b);
        for (std::int64_t b = 1; b < large; ++b) sums[small + b] = sum_of_blocks(b, [&](auto k) { return sums[k]; });
      });
    }
    stored_.store(store_.get(), std::memory_order_release);
  }

  T integrate(const auto& integral, std::int64_t function, T sum, const Range<T>& range) const {
    const std::int64_t first = range.first, last = range.last;
    if (first >= last) return integral.between(sum, first, range.from, range.to);
    sum = integral.lower(sum, first, range.from);
    const std::int64_t begin = (first + block) / block, end = last / block;  // the whole blocks between
    sum = begin < end ? run(integral, function, sum, first + 1, last, begin, end)
                      : integral.run(sum, first + 1, last - 1);
    return integral.upper(sum, last, range.to);
  }

 private:
  static constexpr std::int64_t block = 64;
  std::int64_t blocks() const { return (integrals_.points().nx - 1) / block; }

  // The pieces from i to before `stop`, some of them in whole blocks.
  [[gnu::noinline]] T run(const auto& integral, std::int64_t function, T sum, std::int64_t i, std::int64_t stop,
                          std::int64_t b, std::int64_t end) const {
    const T* sums = stored_.load(std::memory_order_acquire);
    if (sums) sums += function * (blocks() + blocks() / block);
    const auto small = [&](std::int64_t b) { return sums ? sums[b] : sum_of_pieces(integral, b); };
    const auto large = [&](std::int64_t b) { return sums ? sums[blocks() + b] : sum_of_blocks(b, small); };
    sum = integral.run(sum, i, b * block - 1);
    for (; b < end && b % block != 0; ++b) sum += small(b);
    for (; b + block <= end; b += block) sum += large(b / block);
    for (; b < end; ++b) sum += small(b);
    return integral.run(sum, end * block, stop - 1);
  }
  static T sum_of_pieces(const auto& integral, std::int64_t b) {
    return integral.run(T(0), b * block, b * block + block - 1);
  }
  static T sum_of_blocks(std::int64_t b, const auto& small) {
    T sum = 0;
    for (std::int64_t k = 0; k < block; ++k) sum += small(b * block + k);
    return sum;
  }

  const Integrals<T>& integrals_;
  mutable std::atomic<std::int64_t> gone_over_ = 0;
  mutable std::atomic<bool> storing_ = false;
  mutable Buffer<T> store_;  // for each function the small blocks' sums and the large ones'
  mutable std::atomic<const T*> stored_ = nullptr;
};

// Where both limits gather around a peak each, every function's integral between the peaks is formed once: from the
// start of piece a to that of piece b, and with the pieces on either side of these.
template <class T>
class PeakSums {
 public:
  explicit PeakSums(Integrals<T>& integrals) : integrals_(integrals) {}

  DfStatus prepare(const T* left, const T* right) {
    const Points<T>& x = integrals_.points();
    const bool useful = x.nx >= 6 && integrals_.may_know_peaks() && left && right && left[1] == 1 && right[1] == 1 &&
                        std::abs(left[4] - right[4]) > 3 && std::min(left[4], right[4]) >= 0 &&
                        std::max(left[4], right[4]) <= T(x.nx);
    if (!useful) return DfOk;
    const T low = std::min(left[4], right[4]), high = std::max(left[4], right[4]);
    const std::int64_t a = low > 1 ? static_cast<std::int64_t>(low) : 2,
                       b = std::min(static_cast<std::int64_t>(high), x.nx - 2) - 1;
    if (b - a < 3) return DfOk;
    sums_ = Buffer<Sums>({integrals_.functions()});
    if (!sums_) return DfNoMemory;
    for (std::int64_t j = 0; j < integrals_.functions(); ++j) {
      integrals_.with(j, [&](const auto& integral) {
        const T inner = integral.run(integral.lower(T(0), a, x[a]), a + 1, b - 1);
        sums_[j] = {inner, (inner + integral.lower(T(0), a - 1, x[a - 1])) + integral.lower(T(0), b, x[b])};
      });
    }
    a_ = a;
    b_ = b;
    integrals_.know_peaks();
    return DfOk;
  }
  void expect(std::int64_t) const {}

  T integrate(const auto& integral, std::int64_t function, T sum, const Range<T>& range) const {
    const std::int64_t p = range.first, q = range.last, a = a_, b = b_;
    if (p >= q) return integral.between(sum, p, range.from, range.to);
    if (sums_ && p < a - 1 && q > b) {
      const T outside = integral.run(integral.lower(sum, p, range.from), p + 1, a - 2);
      return integral.upper(integral.run(outside + sums_[function].outer, b + 1, q - 1), q, range.to);
    }
    if (sums_ && ((p < a && q >= b) || std::abs(p - a) + std::abs(q - b) <= b - a)) {
      const T before = p < a ? integral.run(integral.lower(sum, p, range.from), p + 1, a - 1)
                             : -integral.run(integral.upper(sum, p, range.from), a, p - 1);
      const T middle = before + sums_[function].inner;
      return q >= b ? integral.upper(integral.run(middle, b, q - 1), q, range.to)
                    : middle - integral.run(integral.lower(T(0), q, range.to), q + 1, b - 1);
    }
    return integral.upper(integral.run(integral.lower(sum, p, range.from), p + 1, q - 1), q, range.to);
  }

 private:
  struct Sums {
    T inner, outer;
  };
  Integrals<T>& integrals_;
  std::int64_t a_ = 0, b_ = 0;
  Buffer<Sums> sums_;
};

template <class T>
using LongRanges = std::conditional_t<std::is_same_v<T, double>, BlockSums<T>, PeakSums<T>>;

}  // namespace qor::df
