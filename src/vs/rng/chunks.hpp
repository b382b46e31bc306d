// Chunks of a stream as the rest of the library uses them.
#pragma once
#include <qor/random.h>

#include <cstdint>

namespace qor::vs {

// The newest chunk with an identifier; null if there is none.
const StreamChunk* find_chunk(const StreamState& stream, std::uint32_t id);

// As __kadAddChunk, for a copy of shared data that comes from outside: when its key is in use, the stream shares the
// data under that key only if they are the same, and else keeps the copy for itself. Copies that aren't needed are
// freed.
std::int32_t add_loaded_chunk(StreamState& stream, std::uint32_t id, const std::uint64_t* key, void* data,
                              std::uint32_t size);

}  // namespace qor::vs
