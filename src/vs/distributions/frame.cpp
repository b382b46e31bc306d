#include "vs/distributions/frame.hpp"

#include <immintrin.h>

#include <cstring>

#include "platform/core_library.hpp"

namespace qor::vs {

namespace {
constexpr std::uint16_t x87_masks = 0x3F;
constexpr std::uint32_t sse_masks = 0x1F80;
}  // namespace

// Flags are cleared only if there are any, and control words loaded only where that changes them: each takes as long as
// drawing a number.
ExceptionsMasked::ExceptionsMasked() {
  asm volatile("fnstcw %0" : "=m"(x87_));
  const std::uint16_t masked = x87_ | x87_masks;
  if (masked != x87_) asm volatile("fnclex\n\tfldcw %0" : : "m"(masked));
  sse_ = _mm_getcsr();
  if ((sse_ & sse_masks) != sse_masks) _mm_setcsr(sse_ | sse_masks);
}
ExceptionsMasked::~ExceptionsMasked() {
  std::uint16_t status;
  asm volatile("fnstsw %0" : "=a"(status));
  if (status & 0xFF) asm volatile("fnclex");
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
