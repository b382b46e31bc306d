/*
 * Keeps a distribution's state in its stream between calls: a chunk of the right size comes back
 * with its contents, any other is replaced.
 */
#include "vs/distributions/frame.hpp"

#include <cstring>

#include "platform/core_library.hpp"

namespace qor::vs {

void* chunk_data(StreamState& stream, std::uint32_t id, std::uint32_t size, const void* initial) {
  if (const StreamChunk* chunk = find_chunk(stream, id)) {
    if (chunk->Size == size) return chunk->Data;
    __kadDeleteChunksById(&stream, id);
  }
  void* data = allocate(size);
  if (!data) throw Failed{RngErrorMemory};
  initial ? std::memcpy(data, initial, size) : std::memset(data, 0, size);
  if (const std::int32_t status = __kadAddChunk(&stream, id, nullptr, data, size); status < 0) {
    // Memory that the stream didn't take is still owned here.
    deallocate(data);
    throw Failed{status};
  }
  return data;
}

}  // namespace qor::vs
