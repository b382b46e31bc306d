// The weighted quantile of some values.
#pragma once
#include <numeric>

#include "vs/ss/order/quantile.hpp"

namespace qor::vs::ss {

template <class T>
struct Weighed {
  Key<T> key;
  T weight;
};
template <class T>
Key<T> sorting_key(const Weighed<T>& x) {
  return x.key;
}

// The value below which the part q of all the weight lies, among value(0) to value(n - 1). There is memory for 2 n.
template <class T, class Value>
T weighted_quantile(Value value_at, const T* weights, std::int64_t n, T q, Weighed<T>* memory) {
  for (std::int64_t i = 0; i < n; ++i) memory[i] = {key(T(value_at(i))), weights[i]};
  Weighed<T>* const x = sort_keys(memory, memory + n, n);
  const auto value = [&](std::int64_t i) { return number<T>(x[i].key); };
  // Equal values by weight, so that the order in which they came doesn't matter; zeros are equal, whatever their sign.
  for (std::int64_t i = 0, end; i < n; i = end) {
    for (end = i + 1; end < n && (x[end].key == x[i].key || value(end) == value(i));) ++end;
    std::sort(x + i, x + end, [](const auto& a, const auto& b) {
      return std::pair(key(a.weight), a.key) < std::pair(key(b.weight), b.key);
    });
  }

  // Sums in the next wider type meet the bound for weights like 0.1 too, if they may miss it by a little.
  using Wide = std::conditional_t<sizeof(T) == 8, long double, double>;
  Wide total = 0;
  for (std::int64_t i = 0; i < n; ++i) total += x[i].weight;
  const Wide bound = total * q, near = total * Wide(0x1p-50);

  Wide before = 0;                 // the weight before value k
  std::int64_t k = 0, lower = -1;  // the last value before k that has a weight
  for (; k < n - 1 && before + x[k].weight < bound - near; ++k) {
    before += x[k].weight;
    if (x[k].weight > 0) lower = k;
  }
  const Wide weight = x[k].weight;
  if (before + weight <= bound + near) {  // between value k and the next one
    if (n % 2 != 0 || k == n - 1) return value(k);
    std::int64_t next = k + 1;
    while (next < n - 1 && !(x[next].weight > 0)) ++next;
    return std::midpoint(value(k), value(next));
  }
  if (lower < 0) return value(k);
  // An odd count has a value in the middle.
  if (n % 2 != 0 && std::abs(before - (total - weight) * q) <= near) return value(k);
  // Only the ratio of the two weights counts. Near 1 they don't lead the products out of the range.
  int exponent;
  const T way = value(k) - value(lower), whole = T(std::frexp(weight, &exponent)),
          part = T(std::scalbn(bound - before, -exponent));
  return std::isfinite(way) ? value(lower) + way * part / whole : between_far(value(lower), value(k), part / whole);
}

}  // namespace qor::vs::ss
