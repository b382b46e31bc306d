// Quantiles between the two nearest ranks.
#pragma once
#include "vs/ss/order/sort.hpp"

namespace qor::vs::ss {

// The order q of n sorted values lies at (n - 1) q, `part` of the way from a rank to the next one.
template <class T>
struct Place {
  std::int64_t rank;
  T part;
  Place(T q, std::int64_t n) {
    const T at = q * T(n - 1);
    rank = std::min(std::int64_t(at), n - 1);  // T(n - 1) may be rounded up
    part = at - std::trunc(at);
  }
  T between(T value, T next) const { return part == 0 || value == next ? value : (next - value) * part + value; }
};

template <class T>
bool are_orders(const T* q, std::int64_t count) {
  return std::all_of(q, q + count, [](T order) { return order >= 0 && order <= 1; });
}

template <class T>
T quantile(Ranks<Key<T>>& ranks, T q, std::int64_t n) {
  const Place<T> place(q, n);
  const auto [key, next] = ranks(place.rank);
  return place.between(number<T>(key), number<T>(next));
}

}  // namespace qor::vs::ss
