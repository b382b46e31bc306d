// Streams in files and in memory: a header, the generator's state, then each chunk with its key. Numbers are stored
// little-endian.
#include <cstdio>
#include <cstring>
#include <string_view>

#include "platform/buffer.hpp"
#include "vs/rng/chunks.hpp"
#include "vs/rng/generator.hpp"

namespace {

using qor::Buffer;
using namespace qor::vs;

// Writes a stream as one run of bytes and builds a stream from such bytes again. save and load are
// templates over where the bytes go or come from: File keeps a status, while Image and ConstImage
// just move a pointer through memory. Loading reads and checks the header before it allocates
// anything, then fills the state, adds the chunks and asks the generator whether the result is
// sound. Once a stream is allocated, a failure on the way deletes it.
constexpr std::uint8_t current_version = 2;
constexpr std::uint32_t magic = 0x474E52, magic_mask = 0xFFFFFF;

// Version and Magic have the same offsets here as in the legacy header, so the first 8 bytes can
// be read before the version is known. StateBytes leaves out the StreamState at the start of the
// record.
struct SavedStreamHeader {
  std::uint8_t Version;
  std::uint8_t reserved1[3];
  std::uint32_t Magic;
  std::uint16_t HeaderSize;
  std::uint16_t reserved2;
  std::uint32_t StateBytes;
  std::uint16_t ChunkCount;
  std::uint16_t reserved3;
  std::uint32_t BrngId;
};
static_assert(sizeof(SavedStreamHeader) == 24);

// Of versions 0 and 1.
struct SavedStreamLegacyHeader {
  std::uint8_t Version;
  std::uint8_t reserved1[3];
  std::uint32_t Magic;
  std::uint16_t reserved2;
  std::uint16_t StateBytes;
  std::uint16_t ChunkCount;
  std::uint16_t reserved3;
  std::uint32_t BrngId;
};
static_assert(sizeof(SavedStreamLegacyHeader) == 20);

// The file of a name of so many characters, or of one that ends with a zero byte.
class File {
 public:
  // A negative length means that the name ends with a zero byte. Otherwise the name need not have
  // one, so it is copied and ended here for fopen. After a failure file_ stays null, so status has
  // to be checked before reading or closing.
  File(const char* name, std::int32_t length, const char* mode) {
    const std::string_view text = length < 0 ? std::string_view(name) : std::string_view(name, std::size_t(length));
    const Buffer<char> ended({std::int64_t(text.size()) + 1});
    if (!ended) {
      status = RngErrorMemory;
      return;
    }
    text.copy(ended.get(), text.size());
    ended[std::int64_t(text.size())] = '\0';
    file_ = std::fopen(ended.get(), mode);
    if (!file_) status = RngErrorFileOpen;
  }
  File(const File&) = delete;
  ~File() {
    if (file_) std::fclose(file_);
  }

  // The first failure sticks and later writes do nothing, so save can write everything without
  // checks and its caller looks at status once.
  void write(const void* from, std::size_t bytes) {
    if (status == RngOk && std::fwrite(from, 1, bytes, file_) != bytes) status = RngErrorFileWrite;
  }
  bool read(void* to, std::size_t bytes) { return std::fread(to, 1, bytes, file_) == bytes; }
  // Leaves file_ null, so the destructor does not close it again. Buffered bytes may reach the
  // file only now, which is why the result matters after writing too.
  bool close() { return std::fclose(std::exchange(file_, nullptr)) == 0; }

  std::int32_t status = RngOk;
  static constexpr std::int32_t bad_format = RngErrorFileFormat, bad_version = RngErrorFileVersion;

 private:
  std::FILE* file_ = nullptr;
};

// Knows no end: the memory must have room for as many bytes as __kadGetStreamSize tells.
struct Image {
  void write(const void* from, std::size_t bytes) {
    std::memcpy(position, from, bytes);
    position += bytes;
  }

  char* position;
};

struct ConstImage {
  bool read(void* to, std::size_t bytes) {
    std::memcpy(to, position, bytes);
    position += bytes;
    return true;
  }

  const char* position;
  static constexpr std::int32_t bad_format = RngErrorMemoryFormat, bad_version = RngErrorMemoryFormat;
};

// The StreamState itself is not written; what loading needs of it, the identifier and the number
// of chunks, goes into the header. The order of the writes is the format, and load_body and
// load_chunk read in the same order.
template <class Target>
void save(const StreamState& stream, Target& target) {
  SavedStreamHeader header = {};
  header.Version = current_version;
  header.Magic = magic;
  header.HeaderSize = sizeof header;
  header.StateBytes = std::uint32_t(GeneratorPlace(stream.BrngId)->StateSize) - sizeof(StreamState);
  header.ChunkCount = std::uint16_t(__kadGetNumChunks(&stream));
  header.BrngId = stream.BrngId;
  target.write(&header, sizeof header);
  target.write(&stream + 1, header.StateBytes);
  for (const StreamChunk* chunk = stream.Chunks; chunk; chunk = chunk->Next) {
    target.write(&chunk->Id, sizeof chunk->Id);
    target.write(chunk->Key, sizeof chunk->Key);
    target.write(&chunk->Size, sizeof chunk->Size);
    target.write(chunk->Data, chunk->Size);
  }
}

template <class Source>
bool read_header(Source& source, SavedStreamHeader& header) {
  char bytes[sizeof header] = {};
  constexpr std::size_t first = 8;
  if (!source.read(bytes, first)) return false;
  // A legacy header is 20 bytes long, so 12 more are read, and 16 more for the current one.
  // Reading 16 for both would swallow the first 4 bytes of a legacy state.
  const bool legacy = bytes[0] != current_version;
  if (!source.read(bytes + first, (legacy ? sizeof(SavedStreamLegacyHeader) : sizeof header) - first)) return false;
  std::memcpy(&header, bytes, sizeof header);
  if (legacy) {
    SavedStreamLegacyHeader old;
    std::memcpy(&old, bytes, sizeof old);
    // With this size load_body finds no extra header bytes to pass over.
    header.HeaderSize = sizeof header;
    header.StateBytes = old.StateBytes;
    header.ChunkCount = old.ChunkCount;
    header.BrngId = old.BrngId;
  }
  return true;
}

// Some old images begin with the magic number and have the version behind it.
std::int32_t check_header(const SavedStreamHeader& header, std::int32_t bad_format, std::int32_t bad_version) {
  std::uint32_t first;
  std::memcpy(&first, &header, sizeof first);
  if ((header.Magic & magic_mask) != magic && (first & magic_mask) != magic) return bad_format;
  // Where the magic number comes first, Version holds its low byte, 0x52, and the low byte of
  // Magic holds the version. So a version is too new only if both bytes are above 2.
  if (header.Version > current_version && (header.Magic & 0xFF) > current_version) return bad_version;
  const GeneratorPlace place(header.BrngId);
  // Addresses from the process that saved the stream would mean nothing in this one.
  if (!place || place.facts().holds_addresses) return bad_format;
  // load_body reads this many bytes straight into the new record, so the size must match exactly.
  if (header.StateBytes != std::uint32_t(place->StateSize) - sizeof(StreamState)) return bad_format;
  if (header.HeaderSize < sizeof header) return bad_format;
  return RngOk;
}

template <class Source>
std::int32_t load_chunk(Source& source, std::uint8_t version, StreamState& stream) {
  std::uint32_t id, size;
  std::uint64_t key[2] = {};
  // Chunks of version 0 have no key in the image, and theirs stays zero.
  if (version > current_version || !source.read(&id, sizeof id) || (version > 0 && !source.read(key, sizeof key)) ||
      !source.read(&size, sizeof size)) {
    return RngErrorFileRead;
  }
  const ChunkKind kind = kind_of(id);
  // A kind with size 0 may have chunks of different sizes; for others the stored size must agree.
  if (kind.size != 0 && kind.size != size) return Source::bad_format;
  Buffer<char> data({size});
  if (!data) return RngErrorMemory;
  if (!source.read(data.get(), size)) return RngErrorFileRead;
  // From a damaged set-up a draw might never return, so the next one computes its own.
  if (kind.is_setup) data.clear();
  return add_loaded_chunk(stream, id, key, data.release(), size);
}

// The rest of the image behind its header.
template <class Source>
std::int32_t load_body(Source& source, const SavedStreamHeader& header, StreamState& stream) {
  // A header may be longer than the one known here: with HeaderSize 32, 8 bytes are passed over.
  for (std::size_t i = sizeof header; i < header.HeaderSize; ++i) {
    char beyond;
    if (!source.read(&beyond, 1)) return RngErrorFileRead;
  }
  if (!source.read(&stream + 1, header.StateBytes)) return RngErrorFileRead;
  const GeneratorFacts& generator = GeneratorPlace(stream.BrngId).facts();
  if (const std::int32_t status = generator.support(); status != RngOk) return status;
  for (std::uint16_t i = 0; i < header.ChunkCount; ++i) {
    const std::int32_t status = load_chunk(source, header.Version, stream);
    if (status != RngOk) return status;
  }
  // This comes last because a generator may keep its data in chunks, as quasi-random streams of
  // many coordinates do.
  return generator.is_sound(stream) ? RngOk : Source::bad_format;
}

template <class Source>
std::int32_t load(StreamState** stream, Source& source) {
  SavedStreamHeader header;
  if (!read_header(source, header)) return RngErrorFileRead;
  std::int32_t status = check_header(header, Source::bad_format, Source::bad_version);
  if (status != RngOk) return status;
  const GeneratorPlace place(header.BrngId);
  status = __kadAllocateStream(stream, place.table, header.BrngId, place.index, place.member);
  if (status != RngOk) return status;
  status = load_body(source, header, **stream);
  if (status != RngOk) __kadDeleteStream(stream);
  return status;
}

}  // namespace

int32_t __kadGetStreamSize(const StreamState* stream) {
  // StateSize counts the StreamState, which the image replaces by the 24 bytes of the header. A
  // chunk adds its identifier, key and size to its data.
  std::int64_t size = GeneratorPlace(stream->BrngId)->StateSize + sizeof(SavedStreamHeader) - sizeof(StreamState);
  for (const StreamChunk* chunk = stream->Chunks; chunk; chunk = chunk->Next) {
    size += sizeof chunk->Id + sizeof chunk->Key + sizeof chunk->Size + chunk->Size;
  }
  return size <= INT32_MAX ? std::int32_t(size) : RngErrorMemory;
}

int32_t __kadSaveStreamM(const StreamState* stream, char* memory) {
  if (__kadGetStreamSize(stream) < 0) return RngErrorMemory;
  Image image{memory};
  save(*stream, image);
  return RngOk;
}

int32_t __kadLoadStreamM(StreamState** stream, const char* memory) {
  *stream = nullptr;
  ConstImage image{memory};
  return load(stream, image);
}

// If the file does not close, that error is returned even when a write failed before.
int32_t __kadSaveStreamF(const StreamState* stream, const char* name, int32_t namelength) {
  File file(name, namelength, "wb");
  if (file.status != RngOk) return file.status;
  save(*stream, file);
  return file.close() ? file.status : RngErrorFileClose;
}

int32_t __kadLoadStreamF(StreamState** stream, const char* name, int32_t namelength) {
  *stream = nullptr;
  File file(name, namelength, "rb");
  if (file.status != RngOk) return file.status;
  const int32_t status = load(stream, file);
  if (file.close()) return status;
  // The caller gets either a stream or an error, so a stream that was loaded is given up when
  // closing fails.
  __kadDeleteStream(stream);
  return RngErrorFileClose;
}
