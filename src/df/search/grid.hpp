// Sites that are given by the first and the last alone, at equal steps. Each kind of call rounds them in its own way.
#pragma once
#include <cstdint>

namespace qor::df {

template <class T>
class Grid {
 public:
  enum User { Search, Interpolation, Integration };

  Grid(User user, const T* ends, std::int64_t count) : user_(user), begin_(ends[0]), step_(0) {
    if (count < 2) return;
    const T length = ends[1] - ends[0];
    step_ = user == Search ? (1 / T(count - 1)) * length : length / T(count - 1);
  }
  // Writes n sites from a number on.
  void write(std::int64_t first, std::int64_t n, T* site) const {
    for (std::int64_t i = 0; i < n; ++i) {
      const T number = user_ == Interpolation ? T(i) + T(first) : T(first + i);
      site[i] = number * step_ + begin_;
    }
  }

 private:
  User user_;
  T begin_, step_;
};

}  // namespace qor::df
