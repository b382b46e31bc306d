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

// Sorts n elements by the lowest bits of word(element), so many digits of so many bits; equal ones keep their order.
// They end where the result says, in x or in room.
template <int digits, int bits, class Element, class Word>
Element* sort_by_digits(Element* x, Element* room, std::int64_t n, const Word word) {
  constexpr int values = 1 << bits;
  const auto digit_of = [word](const Element& element, int digit) {
    return word(element) >> bits * digit & (values - 1);
  };
  std::int64_t places[digits][values] = {};
  for (std::int64_t i = 0; i < n; ++i) {
    for (int digit = 0; digit < digits; ++digit) ++places[digit][digit_of(x[i], digit)];
  }
  for (int digit = 0; digit < digits; ++digit) {
    if (places[digit][digit_of(x[0], digit)] == n) continue;  // all have the same
    std::int64_t next = 0;
    for (std::int64_t& place : places[digit]) next += std::exchange(place, next);
    for (std::int64_t i = 0; i < n; ++i) room[places[digit][digit_of(x[i], digit)]++] = x[i];
    std::swap(x, room);
  }
  return x;
}

template <class Element>
Element* sort_keys(Element* x, Element* room, std::int64_t n);

// Of keys that are longer than the digits together, the highest bits in which they differ come first; then the few that
// agree in these are sorted by the rest.
template <int digits, int bits, class Element>
Element* sort_by_highest_digits(Element* x, Element* room, std::int64_t n) {
  using K = decltype(sorting_key(*x));
  if constexpr (8 * sizeof(K) <= digits * bits) {
    return sort_by_digits<digits, bits>(x, room, n, [](const Element& element) { return sorting_key(element); });
  } else {
    K least = sorting_key(x[0]), greatest = least;
    for (std::int64_t i = 1; i < n; ++i) {
      least = std::min(least, sorting_key(x[i]));
      greatest = std::max(greatest, sorting_key(x[i]));
    }
    if (least == greatest) return x;
    const int low = std::max(int(std::bit_width(greatest - least)) - digits * bits, 0);
    const auto high = [=](const Element& element) { return (sorting_key(element) - least) >> low; };
    Element* const sorted = sort_by_digits<digits, bits>(x, room, n, high);
    if (low == 0) return sorted;
    Element* const other = sorted == x ? room : x;
    for (std::int64_t i = 1; i < n; ++i) {
      const std::int64_t first = i - 1;
      while (i < n && high(sorted[i]) == high(sorted[first])) ++i;
      if (i == first + 1) continue;
      const Element* part = sort_keys(sorted + first, other + first, i - first);
      if (part != sorted + first) std::copy_n(part, i - first, sorted + first);
    }
    return sorted;
  }
}

// Sorts n elements by their sorting_key; equal ones keep their order. They end where the result says, in x or in room.
template <class Element>
Element* sort_keys(Element* x, Element* room, std::int64_t n) {
  if (n < 80) {
    for (std::int64_t i = 1; i < n; ++i) {
      const Element moved = x[i];
      std::int64_t j = i;
      for (; j > 0 && sorting_key(moved) < sorting_key(x[j - 1]); --j) x[j] = x[j - 1];
      x[j] = moved;
    }
    return x;
  }
  // Digits of 11 bits save a round where there are enough elements to pay for their counts, and few enough for the
  // cache. More elements take more bits to be told apart.
  if (n < 1500) return sort_by_highest_digits<4, 8>(x, room, n);
  if (n < 1500000) return sort_by_highest_digits<3, 11>(x, room, n);
  constexpr int digits = sizeof(sorting_key(*x)) == 4 ? 4 : 6;
  return sort_by_highest_digits<digits, 8>(x, room, n);
}

// Finds keys by rank. Unless all are sorted, a sample tells between which keys a rank must lie, and only those are
// looked at closely.
template <class K>
class Ranks {
 public:
  // For many ranks it pays to sort.
  Ranks(K* keys, K* room, std::int64_t n, bool sort) : keys_(keys), room_(room), n_(n) {
    if (sort || (n >= few && n < 8 * least_sample)) sorted();
    if (sorted_ || n < few) return;
    sample_size_ = std::min(std::int64_t(std::bit_floor(std::uint64_t(n / 8))), most);
    K room_of_sample[most];
    for (std::int64_t i = 0; i < sample_size_; ++i) sample_[i] = keys[n / sample_size_ * i];
    const K* in_order = sort_keys(sample_, room_of_sample, sample_size_);
    if (in_order != sample_) std::copy_n(in_order, sample_size_, sample_);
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
    if (!sorted_ && n_ < few) return select(keys_, n_, rank);
    if (!sorted_) {
      // As a standard deviation, a rank in the sample is off by half the root of its size at most. The margin is four
      // of these.
      const auto margin = 2 * std::int64_t(std::sqrt(double(sample_size_)));
      const auto at = std::int64_t(double(rank) / double(n_) * double(sample_size_));
      const K low = at < margin ? 0 : sample_[at - margin];
      const K high = at + margin >= sample_size_ ? ~K(0) : sample_[at + margin];
      std::int64_t below = 0, count = 0;
      K* const room = room_;
      for (std::int64_t i = 0; i < n_; ++i) {
        room[count] = keys_[i];
        below += keys_[i] < low;
        count += (keys_[i] >= low) & (keys_[i] <= high);
      }
      if (below <= rank && next < below + count) return select(room, count, rank - below);
      sorted();
    }
    return {keys_[rank], keys_[next]};
  }

 private:
  static std::pair<K, K> select(K* keys, std::int64_t n, std::int64_t rank) {
    K *const found = keys + rank, *const end = keys + n;
    std::nth_element(keys, found, end);
    return {*found, found + 1 == end ? *found : *std::min_element(found + 1, end)};
  }

  static constexpr std::int64_t few = 200, least_sample = 128, most = 4096;
  K *keys_, *room_;
  std::int64_t n_, sample_size_ = 0;
  bool sorted_ = false;
  K sample_[most];
};

}  // namespace qor::vs::ss
