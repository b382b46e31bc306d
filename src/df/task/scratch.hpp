// Scratch memory of a call, which small calls have in their own frame.
#pragma once
#include "platform/buffer.hpp"

namespace qor::df {

template <class T, std::int64_t small>
class Scratch {
 public:
  // As many elements as the product of the counts says, uninitialised; false when there is no memory.
  explicit Scratch(std::initializer_list<std::int64_t> counts) {
    std::int64_t size = 1;
    bool fits = true;
    for (const std::int64_t count : counts) fits &= !__builtin_mul_overflow(size, count, &size);
    if (fits && size <= small) return;
    heap_ = Buffer<T>(counts);
    data_ = heap_.get();
  }
  Scratch(const Scratch&) = delete;

  explicit operator bool() const { return data_; }
  T* get() const { return data_; }
  T& operator[](std::int64_t i) const { return data_[i]; }

 private:
  T frame_[small];
  Buffer<T> heap_;
  T* data_ = frame_;
};

}  // namespace qor::df
