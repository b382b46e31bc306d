#include "vs/distributions/frame.hpp"

#include <immintrin.h>

#include <cstring>

#include "platform/core_library.hpp"

namespace qor::vs {

namespace {

constexpr std::uint16_t x87_masks = 0x3F;
constexpr std::uint32_t sse_masks = 0x1F80;

// The instruction that clears the flags is slow, and there are seldom any.
void clear_x87_flags() {
  std::uint16_t status;
  asm volatile("fnstsw %0" : "=a"(status));
  if (status & 0xFF) asm volatile("fnclex");
}

}  // namespace

// A control word is loaded only where that changes it: loading takes as long as drawing a number.
ExceptionsMasked::ExceptionsMasked() {
  clear_x87_flags();
  asm volatile("fnstcw %0" : "=m"(x87_));
  const std::uint16_t masked = x87_ | x87_masks;
  if (masked != x87_) asm volatile("fldcw %0" : : "m"(masked));
  sse_ = _mm_getcsr();
  if ((sse_ & sse_masks) != sse_masks) _mm_setcsr(sse_ | sse_masks);
}
ExceptionsMasked::~ExceptionsMasked() {
  clear_x87_flags();
  if ((x87_ & x87_masks) != x87_masks) asm volatile("fldcw %0" : : "m"(x87_));
  if (_mm_getcsr() != sse_) _mm_setcsr(sse_);
}

void* chunk_data(StreamState& stream, std::uint32_t id, std::uint32_t size, const void* initial) {
  if (const StreamChunk* chunk = find_chunk(stream, id)) {
    if (chunk->Size == size) return chunk->Data;
    __kadDeleteChunksById(&stream, id);
  }
  void* data = allocate(size);
  if (!data) throw Failed{RngErrorMemory};
  initial ? std::memcpy(data, initial, size) : std::memset(data, 0, size);
  if (const std::int32_t status = __kadAddChunk(&stream, id, nullptr, data, size); status < 0) {
    deallocate(data);
    throw Failed{status};
  }
  return data;
}

}  // namespace qor::vs
