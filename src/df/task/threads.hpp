// How many threads a piece of work is worth.
#pragma once
#include "platform/parallel.hpp"

namespace qor::df {

constexpr double any_time = 1e99;  // of a caller's callbacks

// Of so many threads those that find work for longer than it takes to wake them, at least 1.
inline std::int64_t threads_worth(std::int64_t threads, double nanoseconds) {
  constexpr double waking = 50'000;
  return std::clamp<std::int64_t>(static_cast<std::int64_t>(std::min(nanoseconds / waking, 1e9)), 1, threads);
}

}  // namespace qor::df
