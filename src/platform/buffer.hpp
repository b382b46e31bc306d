// Scratch memory from the core library, given back when its owner ends.
#pragma once
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <type_traits>
#include <utility>

#include "platform/core_library.hpp"

namespace qor {

template <class T>
class Buffer {
  static_assert(std::is_trivially_destructible_v<T>);

 public:
  Buffer() = default;
  // As many elements as the product of the counts says, uninitialised. It is false when there is no memory, or when the
  // size can't be counted.
  explicit Buffer(std::initializer_list<std::int64_t> counts) {
    std::int64_t bytes = sizeof(T);
    for (std::int64_t count : counts) {
      if (count < 0 || __builtin_mul_overflow(bytes, count, &bytes)) return;
    }
    data_ = static_cast<T*>(allocate(std::uint64_t(bytes)));
    bytes_ = bytes;
  }
  Buffer(Buffer&& other) noexcept : data_(std::exchange(other.data_, nullptr)), bytes_(other.bytes_) {}
  Buffer& operator=(Buffer&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(bytes_, other.bytes_);
    return *this;
  }
  ~Buffer() {
    if (data_) deallocate(data_);
  }

  explicit operator bool() const { return data_; }
  T* get() const { return data_; }
  T& operator[](std::int64_t i) const { return data_[i]; }
  void clear() { std::memset(static_cast<void*>(data_), 0, std::size_t(bytes_)); }
  // The memory, whose new owner frees it with deallocate.
  T* release() { return std::exchange(data_, nullptr); }

 private:
  T* data_ = nullptr;
  std::int64_t bytes_ = 0;
};

}  // namespace qor
