// Sorting numbers by their bits: ascending, -0 before +0, and each NaN beyond the infinity of its sign.
#pragma once
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <type_traits>
#include <utility>

namespace qor::vs::ss {

// Unsigned integers in the order of the numbers.
template <class T>
using Key = std::conditional_t<sizeof(T) == 8, std::uint64_t, std::uint32_t>;
template <class K>
constexpr K top_bit = K(1) << (8 * sizeof(K) - 1);

template <class T>
Key<T> key(T x) {
  const auto bits = std::bit_cast<Key<T>>(x);
  return bits & top_bit<Key<T>> ? ~bits : bits | top_bit<Key<T>>;
}
template <class T>
T number(Key<T> key) {
  return std::bit_cast<T>(key & top_bit<Key<T>> ? key ^ top_bit<Key<T>> : ~key);
}

template <class K>
constexpr K sorting_key(K key) {
  return key;
}

// Sorts n elements by their sorting_key, byte by byte from the lowest; equal ones keep their order. They end where the
// result says, in x or in room.
template <class Element>
Element* sort_keys(Element* x, Element* room, std::int64_t n) {
  if (n < 150) {
    std::stable_sort(x, x + n, [](const auto& a, const auto& b) { return sorting_key(a) < sorting_key(b); });
    return x;
  }
  constexpr unsigned bytes = sizeof(sorting_key(*x));
  std::int64_t places[bytes][256] = {};
  const auto byte_of = [](const Element& element, unsigned byte) { return sorting_key(element) >> 8 * byte & 255; };
  for (std::int64_t i = 0; i < n; ++i) {
    for (unsigned byte = 0; byte < bytes; ++byte) ++places[byte][byte_of(x[i], byte)];
  }
  for (unsigned byte = 0; byte < bytes; ++byte) {
    if (places[byte][byte_of(x[0], byte)] == n) continue;  // all have the same
    std::int64_t next = 0;
    for (std::int64_t& place : places[byte]) next += std::exchange(place, next);
    for (std::int64_t i = 0; i < n; ++i) room[places[byte][byte_of(x[i], byte)]++] = x[i];
    std::swap(x, room);
  }
  return x;
}

// Finds keys by rank. Unless all are sorted, a sample tells between which keys a rank must lie, and only those are
// looked at closely.
template <class K>
class Ranks {
 public:
  // For many ranks it pays to sort.
  Ranks(K* keys, K* room, std::int64_t n, bool sort) : keys_(keys), room_(room), n_(n) {
    if (sort || n < 4 * sample_size) {
      sorted();
      return;
    }
    K drawn[sample_size], scratch[sample_size];
    for (std::int64_t i = 0; i < sample_size; ++i) drawn[i] = keys[n / sample_size * i];
    std::copy_n(sort_keys(drawn, scratch, sample_size), sample_size, sample_);
  }

  // All keys in order.
  const K* sorted() {
    if (!sorted_) keys_ = sort_keys(keys_, room_, n_);
    sorted_ = true;
    return keys_;
  }

  // The keys of a rank and of the next one, if there is one.
  std::pair<K, K> operator()(std::int64_t rank) {
    const std::int64_t next = std::min(rank + 1, n_ - 1);
    if (!sorted_) {
      const auto at = std::int64_t(double(rank) / double(n_) * sample_size);
      const K low = at < margin ? 0 : sample_[at - margin];
      const K high = at + margin >= sample_size ? ~K(0) : sample_[at + margin];
      std::int64_t below = 0, count = 0;
      for (std::int64_t i = 0; i < n_; ++i) {
        room_[count] = keys_[i];
        below += keys_[i] < low;
        count += (keys_[i] >= low) & (keys_[i] <= high);
      }
      if (below <= rank && next < below + count) {
        K* const found = room_ + (rank - below);
        std::nth_element(room_, found, room_ + count);
        return {*found, next == rank ? *found : *std::min_element(found + 1, room_ + count)};
      }
      sorted();
    }
    return {keys_[rank], keys_[next]};
  }

 private:
  // A rank in the sample is off by 32 at most, as a standard deviation.
  static constexpr std::int64_t sample_size = 4096, margin = 4 * 32;
  K *keys_, *room_;
  std::int64_t n_;
  bool sorted_ = false;
  K sample_[sample_size];
};

}  // namespace qor::vs::ss
