// The chunks of streams, and the table of data that several of them share.
#include "vs/rng/chunks.hpp"

#include <x86intrin.h>

#include <cstring>
#include <mutex>
#include <type_traits>

#include "platform/core_library.hpp"
#include "vs/rng/generator.hpp"

namespace {

// Keeps each stream's linked list of chunks, and one table for the whole process with data that
// chunks share by reference count. A chunk that add_chunk gives a key points at the data of a
// table entry; one whose key is zero has its data to itself. free_chunk goes by that key to drop a
// reference or free the data, and add_copy to share again or duplicate. The mutex guards the table
// alone, so calls that change the same stream's list must not overlap.
bool same_key(const std::uint64_t* a, const std::uint64_t* b) { return a[0] == b[0] && a[1] == b[1]; }
bool is_zero(const std::uint64_t* key) { return (key[0] | key[1]) == 0; }

struct SharedData {
  static constexpr std::uint32_t room = 128;

  std::mutex lock;
  std::uint32_t count = 0;
  GlobRODataTableEntry entry[room] = {};

  // Callers hold the lock, here and for append. Once it is released, the entry found may be
  // replaced by another, as removal moves entries.
  GlobRODataTableEntry* find(const std::uint64_t* key) {
    for (std::uint32_t i = 0; i < count; ++i) {
      if (same_key(entry[i].Key, key)) return &entry[i];
    }
    return nullptr;
  }
  // Checks neither for room nor for a key that is already there. The reference count of 1 stands
  // for whoever adds the entry.
  GlobRODataTableEntry& append(const std::uint64_t* key, void* data, std::uint32_t size) {
    return entry[count++] = {{key[0], key[1]}, 1, size, data};
  }
};
// Initialised at compile time, so it is ready even for constructors that run before main.
constinit SharedData table;
// Streams may be deleted while the process ends.
static_assert(std::is_trivially_destructible_v<SharedData>);

// Links a new chunk. Its data become shared under the key unless `may_share` says no to the entry that is there; the
// table's last place is kept for those who ask for an entry themselves.
template <class MayShare>
std::int32_t add_chunk(StreamState& stream, std::uint32_t id, const std::uint64_t* key, void* data, std::uint32_t size,
                       MayShare may_share) {
  auto* chunk = static_cast<StreamChunk*>(qor::allocate(sizeof(StreamChunk)));
  if (!chunk) return RngErrorMemory;
  *chunk = {id, size, data, stream.Chunks, {0, 0}};
  // Where nothing is shared, the chunk's Key stays zero, and that tells free_chunk to free the
  // data along with the chunk.
  if (key && !is_zero(key)) {
    const std::lock_guard hold(table.lock);
    GlobRODataTableEntry* entry = table.find(key);
    if (entry ? may_share(*entry) : table.count < table.room - 1) {
      if (entry) {
        ++entry->RefCount;
        // The `data` passed in is not taken over here; freeing it remains up to the caller.
        chunk->Data = entry->Data;
      } else {
        table.append(key, data, size);
      }
      std::memcpy(chunk->Key, key, sizeof chunk->Key);
    }
  }
  stream.Chunks = chunk;
  return RngOk;
}

void free_chunk(StreamChunk* chunk) {
  GlobRODataTableEntry* entry;
  if (__kadFindGlobRODataTableEntry(&entry, chunk->Key) == RngOk) {
    __kadUnregisterGlobRODataReference(chunk->Key);
  } else if (chunk->Data) {
    qor::deallocate(chunk->Data);
  }
  qor::deallocate(chunk);
}

std::int32_t add_copy(StreamState& stream, const StreamChunk& chunk) {
  GlobRODataTableEntry* entry;
  // Shared data aren't duplicated: adding a chunk under the same key takes one more reference to
  // the entry.
  if (__kadFindGlobRODataTableEntry(&entry, chunk.Key) == RngOk) {
    return __kadAddChunk(&stream, chunk.Id, chunk.Key, chunk.Data, chunk.Size);
  }
  void* data = qor::allocate(chunk.Size);
  if (!data) return RngErrorMemory;
  std::memcpy(data, chunk.Data, chunk.Size);
  const std::int32_t status = __kadAddChunk(&stream, chunk.Id, nullptr, data, chunk.Size);
  if (status != RngOk) qor::deallocate(data);
  return status;
}

}  // namespace

void qor::vs::drop_numbers(StreamState& stream) {
  for (const ChunkKind& kind : chunk_kinds) {
    if (!kind.is_setup) __kadDeleteChunksById(&stream, kind.id);
  }
}

std::int32_t qor::vs::add_loaded_chunk(StreamState& stream, std::uint32_t id, const std::uint64_t* key, void* data,
                                       std::uint32_t size) {
  const std::int32_t status = add_chunk(stream, id, key, data, size, [=](const GlobRODataTableEntry& entry) {
    // The sizes are compared first, so memcmp doesn't read past the end of the entry's data.
    return entry.Size == size && std::memcmp(entry.Data, data, size) == 0;
  });
  // If the new chunk points elsewhere, it shares an entry's data and the copy is spare. The status
  // is tested first, because after a failure the head of the list is an older chunk or null.
  if (status != RngOk || stream.Chunks->Data != data) deallocate(data);
  return status;
}

int32_t __kadAddChunk(StreamState* stream, uint32_t id, const uint64_t* key, void* data, uint32_t size) {
  return add_chunk(*stream, id, key, data, size, [](const GlobRODataTableEntry&) { return true; });
}

void* __kadSearchChunk(const StreamState* stream, uint32_t id) {
  const StreamChunk* chunk = qor::vs::find_chunk(*stream, id);
  return chunk ? chunk->Data : nullptr;
}

int32_t __kadGetNumChunks(const StreamState* stream) {
  int32_t count = 0;
  for (const StreamChunk* chunk = stream->Chunks; chunk; chunk = chunk->Next) ++count;
  return count;
}

void __kadDeleteChunksById(StreamState* stream, uint32_t id) {
  // `link` is the place that points to the current chunk, so the head needs no case of its own.
  // After a removal it stays put, as it already leads to the next chunk.
  for (StreamChunk** link = &stream->Chunks; StreamChunk* chunk = *link;) {
    if (chunk->Id == id) {
      *link = chunk->Next;
      free_chunk(chunk);
    } else {
      link = &chunk->Next;
    }
  }
}

void __kadDeleteChunks(StreamState* stream) {
  while (StreamChunk* chunk = stream->Chunks) {
    stream->Chunks = chunk->Next;
    free_chunk(chunk);
  }
}

int32_t __kadCopyChunks(StreamState* dst, const StreamState* src) {
  // The copies gather in a list of their own, so dst is untouched if one of them fails. Each goes
  // to the front: with A, B in src and X in dst, dst ends as B, A, X.
  StreamState copies = {};
  StreamChunk** end = &copies.Chunks;
  for (const StreamChunk* chunk = src->Chunks; chunk; chunk = chunk->Next) {
    const int32_t status = add_copy(copies, *chunk);
    if (status != RngOk) {
      __kadDeleteChunks(&copies);
      return status;
    }
    if (end == &copies.Chunks) end = &copies.Chunks->Next;  // the first copy stays the last in the list
  }
  *end = dst->Chunks;
  dst->Chunks = copies.Chunks;
  return RngOk;
}

int32_t __kadFindGlobRODataTableEntry(GlobRODataTableEntry** entry, const uint64_t* key) {
  if (!key || is_zero(key)) return RngErrorSharedKey;
  const std::lock_guard hold(table.lock);
  GlobRODataTableEntry* found = table.find(key);
  if (!found) return RngErrorSharedKey;
  *entry = found;
  return RngOk;
}

// Can fill the last place too: this fails at 128 entries, while add_chunk stops adding at 127. The
// key isn't looked up first, and the size is entered as 0.
int32_t __kadCreateGlobRODataTableEntry(GlobRODataTableEntry** entry, const uint64_t* key, void* data) {
  const std::lock_guard hold(table.lock);
  if (table.count == table.room) return RngErrorSharedTableFull;
  *entry = &table.append(key, data, 0);
  return RngOk;
}

void __kadRegisterGlobRODataReference(StreamChunk* chunk, const uint64_t* key) {
  const std::lock_guard hold(table.lock);
  if (GlobRODataTableEntry* entry = table.find(key)) {
    ++entry->RefCount;
    chunk->Data = entry->Data;
  }
}

void __kadUnregisterGlobRODataReference(const uint64_t* key) {
  const std::lock_guard hold(table.lock);
  // Goes backwards because a removed entry's place is filled with the last one, which has then
  // been visited already. With P, Q, R and Q removed, R moves to place 1 and the loop goes on to
  // P. It doesn't stop at the first match, so each entry under the key loses a reference.
  for (std::uint32_t i = table.count; i-- > 0;) {
    GlobRODataTableEntry& entry = table.entry[i];
    if (!same_key(entry.Key, key) || --entry.RefCount > 0) continue;
    if (entry.Data) qor::deallocate(entry.Data);
    entry = table.entry[--table.count];
  }
}

int32_t __kadGenerateNewGlobalRODataTableEntryId(uint64_t* key, uint64_t second) {
  GlobRODataTableEntry* entry;
  key[1] = second;
  do {
    // The time-stamp counter gives a new candidate on each try until no entry has the key. The key
    // is not reserved by this; it is taken only when an entry is added under it.
    key[0] = __rdtsc();
  } while (__kadFindGlobRODataTableEntry(&entry, key) == RngOk);
  return RngOk;
}
