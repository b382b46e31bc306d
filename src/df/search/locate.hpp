// The cell of one site in a partition x[0..nx-1]: 0 left of x[0], i from x[i-1] on and below x[i], nx right of the last
// point; the last point itself lies in cell nx - 1.
#pragma once
#include <algorithm>
#include <cstdint>

namespace qor::df {

// The first i >= from with x[i] > site, or nx: steps that double, then halves between the last two.
template <class T>
std::int64_t first_above(const T* x, std::int64_t nx, T site, std::int64_t from) {
  std::int64_t low = from, step = 1;
  while (low + step <= nx && x[low + step - 1] <= site) {
    low += step;
    step *= 2;
  }
  std::int64_t high = std::min(low + step - 1, nx);
  while (low < high) {
    const std::int64_t middle = low + (high - low) / 2;
    if (x[middle] <= site) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

// The last i <= from with x[i-1] <= site, or 0.
template <class T>
std::int64_t last_not_above(const T* x, T site, std::int64_t from) {
  std::int64_t high = from, step = 1;
  while (high - step >= 0 && x[high - step] > site) {
    high -= step;
    step *= 2;
  }
  std::int64_t low = std::max<std::int64_t>(high - step + 1, 0);
  while (low < high) {
    const std::int64_t middle = low + (high - low) / 2;
    if (x[middle] > site) {
      high = middle;
    } else {
      low = middle + 1;
    }
  }
  return low;
}

// Looks outwards from a guess, 0 <= guess <= nx, so that a close one costs two comparisons. A NaN gets the guess.
template <class T>
std::int64_t locate(const T* x, std::int64_t nx, T site, std::int64_t guess) {
  if (site == x[nx - 1]) return nx - 1;
  if (guess < nx && x[guess] <= site) return first_above(x, nx, site, guess + 1);
  return last_not_above(x, site, guess);
}

// Truncates a position to 0..nx.
template <class T>
std::int64_t truncate(T position, std::int64_t nx) {
  constexpr T most = T(0x1p62);  // nx itself may not be a number of this precision
  position = position > 0 ? position : 0;
  return std::min(static_cast<std::int64_t>(position < most ? position : most), nx);
}

// A partition of equal steps, given by its ends. The scale decides on which side a site near a point falls; a NaN gets
// 0.
template <class T>
std::int64_t uniform_cell(T first, T last, std::int64_t nx, T scale, T site) {
  if (site == last) return nx - 1;
  if (!(site >= first)) return 0;
  return std::min(truncate((site - first) * scale, nx), nx - 1) + 1;
}

}  // namespace qor::df
