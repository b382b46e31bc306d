// A random stream for tests, deleted at the end.
#pragma once
#include <gtest/gtest.h>
#include <qor/random.h>

#include <cstdint>
#include <cstring>
#include <ostream>
#include <string>
#include <utility>
#include <vector>

#include "vs/rng/registry.hpp"

namespace test {

// The identifier goes into the failure message because tests call this for many generators in a
// loop.
inline BrngProperties properties(std::uint32_t id) {
  BrngProperties p;
  EXPECT_EQ(__kadGetBrngProperties(id, &p), RngOk) << id;
  return p;
}

// Whether this processor has the instructions of a generator.
inline bool runs_here(std::uint32_t id) { return qor::vs::GeneratorPlace(id).facts().support() == RngOk; }

// Owns one stream: a copy makes a second record through the library, and the destructor deletes
// whatever the pointer holds, null included.
class Stream {
 public:
  explicit Stream(std::uint32_t id, const std::vector<std::uint32_t>& seeds = {7, 1, 2, 3}) {
    EXPECT_EQ(__kadNewStreamEx(&stream_, id, int(seeds.size()), seeds.data()), RngOk) << id;
  }
  // Takes over a stream made elsewhere. Stream(loaded) as a temporary therefore deletes the record
  // at the end of the statement.
  explicit Stream(StreamState* stream) : stream_(stream) {}
  Stream(const Stream& other) { EXPECT_EQ(__kadCopyStream(&stream_, other.stream_), RngOk); }
  ~Stream() { __kadDeleteStream(&stream_); }

  // Const covers the pointer and not the record, so drawing from a const Stream still moves it on.
  StreamState* get() const { return stream_; }
  operator StreamState*() const { return stream_; }
  BrngProperties generator() const { return properties(stream_->BrngId); }

  // Raw numbers of WordSize bytes, as 32-bit words.
  std::vector<std::uint32_t> words(int n) const {
    // Three numbers of 16 bytes need 3 * 16 / 4 = 12 words.
    std::vector<std::uint32_t> r(std::size_t(n) * std::size_t(generator().WordSize) / 4);
    EXPECT_EQ(generator().iBRng(stream_, n, r.data()), RngOk);
    return r;
  }
  std::vector<double> doubles(int n, double a = 0, double b = 1) const {
    std::vector<double> r(n);
    EXPECT_EQ(generator().dBRng(stream_, n, r.data(), a, b), RngOk);
    return r;
  }
  std::vector<float> floats(int n, float a = 0, float b = 1) const {
    std::vector<float> r(n);
    EXPECT_EQ(generator().sBRng(stream_, n, r.data(), a, b), RngOk);
    return r;
  }

  // The bytes of the record behind its head.
  std::string state() const {
    // StateSize counts the head too, so it is taken off. Leaving the head out lets two streams at
    // the same place compare equal although their chunk pointers differ.
    const std::size_t head = sizeof(StreamState);
    return {reinterpret_cast<const char*>(stream_) + head, std::size_t(generator().StateSize) - head};
  }

 private:
  StreamState* stream_ = nullptr;
};

inline void append(std::vector<std::uint32_t>& all, const std::vector<std::uint32_t>& more) {
  all.insert(all.end(), more.begin(), more.end());
}

}  // namespace test
