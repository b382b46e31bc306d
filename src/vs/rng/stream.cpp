// The life of a stream: made, split, advanced, copied, deleted.
#include <cstring>

#include "platform/core_library.hpp"
#include "vs/rng/generator.hpp"

using qor::vs::GeneratorPlace;

namespace {

// Leapfrogging and both ways of skipping end in the same InitStream that seeds a stream; the
// method tells them apart.
std::int32_t ask_generator(StreamState* stream, std::int32_t method, std::int32_t n, const void* params) {
  return GeneratorPlace(stream->BrngId)->InitStream(method, stream, n, static_cast<const std::uint32_t*>(params));
}

}  // namespace

int32_t __kadAllocateStream(StreamState** stream, const BrngProperties* table, uint32_t id, int32_t index,
                            int32_t sub) {
  if (__kadIsBrngValid(table, index, sub) != RngOk) return RngErrorGenerator;
  const auto size = std::size_t(table[index].StateSize);
  *stream = static_cast<StreamState*>(qor::allocate(size));
  if (!*stream) return RngErrorMemory;
  // Zeros leave the new stream without chunks, so __kadCopyStreamState can treat it like any other
  // stream that is to be overwritten.
  std::memset(static_cast<void*>(*stream), 0, size);
  (*stream)->BrngId = id;
  (*stream)->RecordKind = 1;
  return RngOk;
}

int32_t __kadNewStreamEx(StreamState** stream, uint32_t id, int32_t n, const uint32_t* params) {
  const GeneratorPlace place(id);
  if (!place || place.facts().holds_addresses) return RngErrorGenerator;
  const int32_t status = __kadAllocateStream(stream, place.table, id, place.index, place.member);
  // If the seeding fails, *stream still holds the new record, and the caller has to delete it.
  return status == RngOk ? place->InitStream(BrngSeed, *stream, n, params) : status;
}

int32_t __kadLeapfrogStream(StreamState* stream, uint32_t k, int32_t nstreams) {
  if (nstreams < 1) return RngErrorStreamCount;
  return ask_generator(stream, BrngLeapfrog, nstreams, &k);
}

int32_t __kadSkipAheadStream(StreamState* stream, uint64_t nskip) {
  // The 64-bit count is passed as two words of 32 bits, hence the 2.
  return ask_generator(stream, BrngSkipAhead, 2, &nskip);
}

int32_t __kadSkipAheadStreamEx(StreamState* stream, int32_t n, const uint64_t* nskip) {
  return ask_generator(stream, BrngLongSkipAhead, n, nskip);
}

int32_t __kadCopyStream(StreamState** newstream, const StreamState* src) {
  const GeneratorPlace place(src->BrngId);
  // A copy byte for byte would leave both streams with the same addresses.
  if (!place || place.facts().holds_addresses) return RngErrorGenerator;
  const int32_t status = __kadAllocateStream(newstream, place.table, src->BrngId, place.index, place.member);
  return status == RngOk ? __kadCopyStreamState(*newstream, src) : status;
}

int32_t __kadCopyStreamState(StreamState* dst, const StreamState* src) {
  if (dst == src) return RngOk;
  // Members of one generator, and its old and new identifiers, have the same state.
  const GeneratorPlace from(src->BrngId), to(dst->BrngId);
  if (from->InitStream != to->InitStream || from->StateSize != to->StateSize || from.facts().holds_addresses) {
    return RngErrorGenerator;
  }
  // The chunks are copied into an empty header first: if that fails, dst still has its old chunks
  // and state.
  StreamState chunks = {};
  const int32_t status = __kadCopyChunks(&chunks, src);
  if (status != RngOk) return status;
  __kadDeleteChunks(dst);
  dst->Chunks = chunks.Chunks;
  // Only what follows the header is copied, so dst keeps its own BrngId. The sizes were found
  // equal above, so it fits.
  std::memcpy(static_cast<void*>(dst + 1), src + 1, std::size_t(from->StateSize) - sizeof(StreamState));
  return RngOk;
}

// Null is accepted, and so is a second call with the same pointer, since it is cleared. The chunks
// go first because they are reached through the record.
int32_t __kadDeleteStream(StreamState** stream) {
  if (!stream || !*stream) return RngOk;
  __kadDeleteChunks(*stream);
  qor::deallocate(*stream);
  *stream = nullptr;
  return RngOk;
}
