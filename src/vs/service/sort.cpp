// Quicksort and selection in place. Comparisons with a NaN are false: NaNs stay somewhere among the other numbers.
#include <qor/random.h>

#include <cstdint>
#include <tuple>
#include <utility>

namespace {

using Index = std::int64_t;

template <class T>
struct Elements {
  T* first;
  Index stride;
  T& operator[](Index i) const { return first[i * stride]; }
  void order(Index i, Index j) const {
    if ((*this)[i] > (*this)[j]) std::swap((*this)[i], (*this)[j]);
  }
};

struct Parts {
  Index begin_of_last, pivot;
};

// Brings the median of the first, the middle and the last element between smaller and greater ones.
template <class T>
Parts partition(Elements<T> a, Index first, Index last) {
  std::swap(a[(first + last) / 2], a[first + 1]);
  a.order(first, last);
  a.order(first + 1, last);
  a.order(first, first + 1);
  const T pivot = a[first + 1];
  Index i = first + 1, j = last;
  while (true) {
    do ++i;
    while (pivot > a[i]);
    do --j;
    while (a[j] > pivot);
    if (j < i) break;
    std::swap(a[i], a[j]);
  }
  a[first + 1] = a[j];
  a[j] = pivot;
  return {i, j};
}

template <class T>
void insertion_sort(Elements<T> a, Index first, Index last) {
  for (Index i = first + 1; i <= last; ++i) {
    const T moved = a[i];
    Index j = i;
    for (; j > first && !(moved >= a[j - 1]); --j) a[j] = a[j - 1];
    a[j] = moved;
  }
}

template <class T>
std::int32_t sort(Elements<T> a, Index n) {
  constexpr Index short_part = 7;
  // The smaller part goes first, so the greater ones that wait are fewer than the bits of n.
  std::pair<Index, Index> waiting[64];
  int count = 0;
  Index first = 0, last = n - 1;
  while (true) {
    if (last - first < short_part) {
      insertion_sort(a, first, last);
      if (count == 0) return 0;
      std::tie(first, last) = waiting[--count];
      continue;
    }
    const auto [begin_of_last, pivot] = partition(a, first, last);
    if (last - begin_of_last + 1 >= pivot - first) {
      waiting[count++] = {begin_of_last, last};
      last = pivot - 1;
    } else {
      waiting[count++] = {first, pivot - 1};
      first = begin_of_last;
    }
  }
}

template <class T>
T select(Elements<T> a, Index n, Index k) {
  Index first = 0, last = n - 1;
  while (last > first + 1) {
    const auto [begin_of_last, pivot] = partition(a, first, last);
    if (pivot >= k) last = pivot - 1;
    if (pivot <= k) first = begin_of_last;
  }
  if (last == first + 1) a.order(first, last);
  return a[k];
}

}  // namespace

#define FOR_PRECISION(t, T)                                                                                \
  int32_t __kad##t##QSort(int64_t n, T* a) { return sort(Elements<T>{a, 1}, n); }                          \
  int32_t __kad##t##QSortStep(int64_t n, T* a, int64_t stride) { return sort(Elements<T>{a, stride}, n); } \
  T __kad##t##QSortSelect(int64_t n, T* a, int64_t k) { return select(Elements<T>{a, 1}, n, k); }
FOR_PRECISION(d, double)
FOR_PRECISION(s, float)
