// Quantiles between the two nearest ranks (definition 7 of Rob Hyndman and Yanan Fan, 1996), and samples to find them
// in.
#pragma once
#include "vs/ss/order/sort.hpp"

namespace qor::vs::ss {

template <class T>
bool are_orders(const T* q, std::int64_t count) {
  return std::all_of(q, q + count, [](T order) { return order >= 0 && order <= 1; });
}

// What lies the part `part` of the way from one value to another that is infinitely far, or farther than numbers reach.
template <class T>
[[gnu::cold, gnu::noinline]] T between_far(T value, T other, T part) {
  return value * (1 - part) + other * part;
}

template <class T>
T quantile(Ranks<Key<T>>& ranks, T q, std::int64_t n) {
  const T at = q * T(n - 1), part = at - std::trunc(at);
  const std::int64_t rank = std::min(std::int64_t(at), n - 1);  // T(n - 1) may be rounded up
  const auto [key, next_key] = ranks(rank);
  const T value = number<T>(key), next = number<T>(next_key);
  if (part == 0 || value == next) return value;
  return std::isfinite(next - value) ? (next - value) * part + value : between_far(value, next, part);
}

// Values as keys, with as much room beside them. Finding a rank changes their order.
template <class T>
struct Sample {
  Key<T>*keys, *room;
  std::int64_t n;

  // value(i) is read for every i, and may be what value i was.
  template <class Value>
  const Sample& take(Value value) const {
    for (std::int64_t i = 0; i < n; ++i) keys[i] = key(T(value(i)));
    return *this;
  }
  T operator[](std::int64_t i) const { return number<T>(keys[i]); }

  T median() const {
    Ranks<Key<T>> ranks(keys, room, n, false);
    return quantile(ranks, T(0.5), n);
  }
  // The value that has so many before it.
  T at_rank(std::int64_t rank) const {
    Ranks<Key<T>> ranks(keys, room, n, false);
    return number<T>(ranks(rank).first);
  }
};

}  // namespace qor::vs::ss
