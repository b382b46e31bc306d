// The registry, the life of streams, their chunks, saved and abstract streams.
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <random>
#include <thread>

#include "platform/core_library.hpp"
#include "support/missing_memory.hpp"
#include "vs/rng/stream.hpp"

using test::properties;
using test::Stream;

namespace {

// Each entry of the definitions shrinks to its identifier, so a generator added there also enters
// the tests that loop over this list.
constexpr std::uint32_t made_ids[] = {
#define QOR_GENERATOR(name, id, state, seeds, zero, word, bits, members) id,
#include <qor/random_generators.def>
};
// These need a buffer and a refill function, which __kadNewStreamEx cannot be given, so the loops
// leave them out.
bool is_abstract(std::uint32_t id) { return id == BrngiAbstract || id == BrngdAbstract || id == BrngsAbstract; }

// The block comes from qor::allocate because the stream that gets it as a chunk takes it over.
// Where the library uses data it already shares, the caller must give the block back with
// qor::deallocate.
void* data_of(const std::string& text) {
  void* data = qor::allocate(text.size());
  std::memcpy(data, text.data(), text.size());
  return data;
}
// Without a key the data belongs to this stream alone; with one it is entered in the global table
// and shared. A failed ASSERT leaves only this helper, and the calling test goes on.
void add_chunk(StreamState* stream, std::uint32_t id, const std::string& text, const std::uint64_t* key = nullptr) {
  ASSERT_EQ(__kadAddChunk(stream, id, key, data_of(text), std::uint32_t(text.size())), RngOk);
}
// The chunks from the newest on.
std::vector<std::pair<std::uint32_t, std::string>> chunks(const StreamState* stream) {
  std::vector<std::pair<std::uint32_t, std::string>> all;
  for (const StreamChunk* c = stream->Chunks; c; c = c->Next) {
    // The data has no terminating zero, so the length must come from Size.
    all.emplace_back(c->Id, std::string(static_cast<const char*>(c->Data), c->Size));
  }
  return all;
}
using Chunks = std::vector<std::pair<std::uint32_t, std::string>>;

// The size asked for beforehand must be exact, since the tests compare images as a whole and cut
// them at their last byte.
std::string image(const StreamState* stream) {
  std::string memory(std::size_t(__kadGetStreamSize(stream)), '\0');
  EXPECT_EQ(__kadSaveStreamM(stream, memory.data()), RngOk);
  return memory;
}
// No length is passed on, so the text must hold a complete image. Images that are cut short are
// therefore tried through SavedFile only.
int load(const std::string& memory, StreamState** stream) { return __kadLoadStreamM(stream, memory.data()); }

// A file that lives in memory.
class SavedFile {
 public:
  ~SavedFile() { close(file_); }
  int load(const std::string& bytes, StreamState** stream) const {
    // Opening truncates the file, so a shorter image leaves no rest of a longer one. The temporary
    // is closed at the end of this statement, before the library reads.
    std::ofstream(name, std::ios::binary) << bytes;
    return __kadLoadStreamF(stream, name.c_str(), -1);
  }

 private:
  // Must stay above name: members are initialised in the order of their declaration, and name is
  // built from this descriptor.
  const int file_ = memfd_create("stream", 0);

 public:
  // Opening this path gives a new file position each time, so writers and readers start at the
  // first byte.
  const std::string name = "/proc/self/fd/" + std::to_string(file_);
};

}  // namespace

// New identifiers hold the index plus one from bit 20 on and the member below: 511 << 20 gives
// index 510, member 0. Old ones are the index itself, except that 4 to 276 are members 0 to 272 of
// index 4.
TEST(Registry, MapsIdentifiers) {
  struct {
    std::uint32_t id;
    const BrngProperties* table;
    int index, member, status;
  } const rows[] = {{BrngMCG31M1, __RegBrngsNew, 0, 0, 0},
                    {BrngMCG31M1 + 1, __RegBrngsNew, 0, 1, -1000},
                    {BrngWH + 272, __RegBrngsNew, 4, 272, 0},
                    {BrngWH + 273, __RegBrngsNew, 4, 273, -1000},
                    {BrngMT2203 + 6023, __RegBrngsNew, 8, 6023, 0},
                    {BrngMT2203 + 6024, __RegBrngsNew, 8, 6024, -1000},
                    {BrngPHILOX4X32X10, __RegBrngsNew, 15, 0, 0},
                    {511u << 20, __RegBrngsNew, 510, 0, -1000},
                    {0, __RegBrngs, 0, 0, 0},
                    {4, __RegBrngs, 4, 0, 0},
                    {276, __RegBrngs, 4, 272, 0},
                    {277, __RegBrngs, 277, 0, 0},
                    {278, __RegBrngs, 278, 0, 0},
                    {279, __RegBrngs, 279, 0, -1000},
                    {0x80000000, __RegBrngs, -2147483647 - 1, 0, -1000}};
  for (const auto& row : rows) {
    int index, member;
    EXPECT_EQ(__kadGetBrngBaseOffset(row.id, &index, &member), row.table) << row.id;
    EXPECT_EQ(index, row.index);
    EXPECT_EQ(member, row.member);
    // Splitting an identifier does not judge it: index and member are also filled in for the
    // refused rows, and validity is asked for separately.
    EXPECT_EQ(__kadIsBrngValid(row.table, index, member), row.status) << row.id;
    BrngProperties p;
    EXPECT_EQ(__kadGetBrngProperties(row.id, &p), row.status);
  }
  // 100 lies between 4 and 276, so it is a member of index 4 and gets that generator's functions.
  EXPECT_EQ(properties(100).InitStream, __kadBRngWHInitStream);
  EXPECT_EQ(properties(277).StateSize, 11712);
  // The old table is also filled at the places of the members, so reading it directly with 276
  // finds the same generator.
  EXPECT_EQ(__RegBrngs[276].dBRng, __kaddBRngWH);
}

// The new entry is not taken out again, so the numbers expected here are counted from what is
// registered at the start.
TEST(Registry, TakesGeneratorsOfCallers) {
  // Counts up by one from its seed.
  struct Counter : StreamState {
    std::uint32_t next;
  };
  // The 7 stands in IncludesZero and is expected back unchanged, which shows that the registry
  // keeps the caller's own values.
  BrngProperties p = {sizeof(Counter), 1, 7, 4, 32, nullptr, nullptr, nullptr, nullptr};
  p.InitStream = [](int32_t method, StreamState* stream, int32_t, const uint32_t* params) {
    if (method != BrngSeed) return int32_t(RngErrorAction);
    static_cast<Counter*>(stream)->next = *params;
    return int32_t(RngOk);
  };
  p.sBRng = [](StreamState*, int32_t, float*, float, float) { return int32_t(RngOk); };
  p.dBRng = [](StreamState*, int32_t, double*, double, double) { return int32_t(RngOk); };
  // Everything but iBRng is set by now, so its absence is the only possible reason for the
  // refusal.
  EXPECT_EQ(__kadRegisterBrng(&p), RngErrorNull);
  p.iBRng = [](StreamState* stream, int32_t n, uint32_t* r) {
    while (n-- > 0) *r++ = static_cast<Counter*>(stream)->next++;
    return int32_t(RngOk);
  };
  // Works on a copy with one member changed, so each refusal has a single cause and p stays fit
  // for the real registration. A StateSize of 15 is too small even for the head, with its
  // identifier and chunk pointer.
  const auto refused = [p](auto member, int value) {
    BrngProperties bad = p;
    bad.*member = value;
    return __kadRegisterBrng(&bad);
  };
  EXPECT_EQ(refused(&BrngProperties::StateSize, 15), RngErrorStateSize);
  EXPECT_EQ(refused(&BrngProperties::WordSize, 12), RngErrorWordSize);
  EXPECT_EQ(refused(&BrngProperties::SeedCount, 0), RngErrorSeedCount);
  EXPECT_EQ(refused(&BrngProperties::BitCount, 0), RngErrorBitCount);
  const int known = __kadGetNumRegBrngs();
  const int id = __kadRegisterBrng(&p);
  // The old count becomes the index, and identifiers hold the index plus one: with 16 known
  // generators the new one is 17 << 20.
  ASSERT_EQ(id, (known + 1) << 20);
  EXPECT_EQ(__kadGetNumRegBrngs(), known + 1);
  EXPECT_EQ(properties(std::uint32_t(id)).IncludesZero, 7);
  const Stream stream{std::uint32_t(id), {5}};
  EXPECT_EQ(stream.words(3), (std::vector<std::uint32_t>{5, 6, 7}));
  // Saved after 5, 6 and 7 were drawn, so the loaded stream must go on with 8. The generator has
  // no saving code of its own; its StateSize is enough.
  const std::string saved = image(stream);
  StreamState* loaded;
  ASSERT_EQ(load(saved, &loaded), RngOk);
  EXPECT_EQ(Stream(loaded).words(1)[0], 8u);
}

TEST(Streams, AreMadeAndDeleted) {
  // The address of a local object marks the pointer, so that a refused call which wrote to it,
  // even a null, would be noticed.
  StreamState mark, *stream = &mark;
  for (std::uint32_t id : {std::uint32_t(BrngdAbstract), 279u, 0x7FF00000u}) {
    EXPECT_EQ(__kadNewStreamEx(&stream, id, 0, nullptr), RngErrorGenerator);
    EXPECT_EQ(stream, &mark);
  }
  ASSERT_EQ(__kadNewStreamEx(&stream, 5, 0, nullptr), RngOk);
  // The stream keeps the identifier it was made with; 5 is not turned into its new form.
  EXPECT_EQ(__kadGetStreamStateBrng(stream), 5);
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(stream) % 128, 0u);
  EXPECT_EQ(__kadDeleteStream(&stream), RngOk);
  EXPECT_EQ(stream, nullptr);
  // Deleting sets the pointer to null, and deleting null succeeds. Other tests rely on both when
  // they clean up after a failed step.
  EXPECT_EQ(__kadDeleteStream(&stream), RngOk);
}

TEST(Streams, CopiesAreIndependent) {
  const std::uint64_t key[2] = {1, 2};
  const Stream stream(BrngMT19937);
  // Stops inside a block of 624 words, so the copy must take over the place in the block as well
  // as its contents.
  stream.words(10);
  add_chunk(stream, 2, "0123456789abcdef");
  add_chunk(stream, 40, "shared", key);
  const Stream copy(stream);
  EXPECT_EQ(chunks(copy), (Chunks{{2, "0123456789abcdef"}, {40, "shared"}}));
  // Data with a key is shared by original and copy, while data without one is duplicated.
  EXPECT_EQ(__kadSearchChunk(copy, 40), __kadSearchChunk(stream, 40));
  EXPECT_NE(__kadSearchChunk(copy, 2), __kadSearchChunk(stream, 2));
  // 1000 words reach past the end of the block, so each stream has to compute its next block
  // without touching the other's.
  EXPECT_EQ(copy.words(1000), stream.words(1000));

  // The state alone goes between members of one generator, under old and new identifiers, and nowhere else.
  const Stream old(5), member(BrngWH + 1, {9});
  // Copying a state drops the chunks of the target but leaves its identifier, as the checks below
  // show. Old 5 and BrngWH + 1 both name member 1 of index 4.
  add_chunk(member, 41, "gone");
  EXPECT_EQ(__kadCopyStreamState(member, old), RngOk);
  EXPECT_EQ(member.words(10), old.words(10));
  EXPECT_EQ(member.get()->BrngId, BrngWH + 1u);
  EXPECT_EQ(__kadGetNumChunks(member), 0);
  EXPECT_EQ(__kadCopyStreamState(member, stream), RngErrorGenerator);
  EXPECT_EQ(__kadCopyStreamState(member, member), RngOk);
}

// A pending normal number goes with the old seed; what the caller has added stays.
TEST(Streams, CanBeSeededAnew) {
  const std::uint32_t seed = 5;
  const Stream stream(BrngMT19937), expected(BrngMT19937, {seed});
  double x, y;
  // Asking for a single number leaves the second one of the pair waiting in a chunk of the
  // library.
  ASSERT_EQ(_kaddRngGaussian(1, stream, 1, &x, 0, 1), RngOk);
  add_chunk(stream, 40, "own");
  ASSERT_EQ(__kadBRngMT19937InitStream(BrngSeed, stream, 1, &seed), RngOk);
  EXPECT_EQ(chunks(stream), (Chunks{{40, "own"}}));
  ASSERT_EQ(_kaddRngGaussian(1, stream, 1, &x, 0, 1), RngOk);
  ASSERT_EQ(_kaddRngGaussian(1, expected, 1, &y, 0, 1), RngOk);
  // Had the waiting number survived the new seed, x would be that number and not the first one of
  // a fresh stream with seed 5.
  EXPECT_EQ(x, y);
}

TEST(Streams, ReportMissingMemory) {
  // With direction numbers of the caller, which lie in chunks. Points beyond the first few need room of their own.
  for (auto [id, dimension] : {std::pair(BrngSobol, 2u), std::pair(BrngNiederr, 320u)}) {
    std::vector<std::uint32_t> seeds = {dimension, 1, 4};
    // Each dimension gets 32 words with one bit each, from the highest down: i = 0 gives
    // 0x80000000, i = 31 gives 1, and i = 32 starts again at the top.
    for (std::uint32_t i = 0; i < 32 * dimension; ++i) seeds.push_back(1u << (31 - i % 32));
    // Room for 20 points, one word per dimension: 40 words for 2 dimensions and 6400 for 320.
    std::vector<std::uint32_t> points(20 * dimension);
    // The capture id = id makes a real variable, because C++17 does not let a lambda capture a
    // structured binding by reference.
    test::expect_status_without_memory(RngErrorMemory, [&, id = id] {
      StreamState *stream = nullptr, *copy = nullptr;
      int status = __kadNewStreamEx(&stream, id, int(seeds.size()), seeds.data());
      // Each step runs only if the one before succeeded, so the returned status is that of the
      // first failure.
      if (status == RngOk) status = __kadCopyStream(&copy, stream);
      if (status == RngOk) status = properties(id).iBRng(copy, int(points.size()), points.data());
      // Both deletions run whichever step failed; a pointer that was never filled is still null,
      // which is accepted.
      __kadDeleteStream(&stream);
      __kadDeleteStream(&copy);
      return status;
    });
  }
  // A jump that fails leaves the stream where it was.
  for (std::uint32_t id : {BrngMT19937, BrngSFMT19937}) {
    const Stream stream(id);
    test::expect_status_without_memory(RngErrorMemory, [&] {
      // Taken anew in each run, because a jump that succeeds moves the stream for the next one.
      const std::string before = stream.state();
      const int status = __kadSkipAheadStream(stream, 1 << 22);
      // Compares two truth values: the state must be unchanged if the jump failed and changed if
      // it succeeded.
      EXPECT_EQ(stream.state() == before, status != RngOk);
      return status;
    });
  }
  const Stream stream(BrngMCG31M1);
  add_chunk(stream, 40, "chunk");
  const SavedFile file;
  test::expect_status_without_memory(RngErrorMemory, [&] {
    StreamState* loaded = nullptr;
    int status = __kadSaveStreamF(stream, file.name.c_str(), -1);
    if (status == RngOk) status = __kadLoadStreamF(&loaded, file.name.c_str(), -1);
    __kadDeleteStream(&loaded);
    return status;
  });
}

TEST(Chunks, AreListedFromTheNewestOn) {
  const Stream stream(BrngMCG31M1);
  EXPECT_EQ(__kadSearchChunk(stream, 2), nullptr);
  const std::uint64_t no_key[2] = {};
  add_chunk(stream, 42, "two");
  add_chunk(stream, 45, "five", no_key);
  add_chunk(stream, 46, "six");
  // An identifier may occur twice. The list is now 45, 46, 45, 42, so deleting 45 has to unlink
  // both the first chunk and one in the middle.
  add_chunk(stream, 45, "newer");
  EXPECT_EQ(std::memcmp(__kadSearchChunk(stream, 46), "six", 3), 0);
  __kadDeleteChunksById(stream, 45);
  // Deleting an identifier that no chunk has changes nothing.
  __kadDeleteChunksById(stream, 99);
  EXPECT_EQ(chunks(stream), (Chunks{{46, "six"}, {42, "two"}}));
  __kadDeleteChunksById(stream, 46);
  EXPECT_EQ(chunks(stream), (Chunks{{42, "two"}}));
  __kadDeleteChunks(stream);
  EXPECT_EQ(__kadGetNumChunks(stream), 0);
}

TEST(SharedData, CountItsReferences) {
  std::uint64_t key[2];
  ASSERT_EQ(__kadGenerateNewGlobalRODataTableEntryId(key, 77), RngOk);
  EXPECT_EQ(key[1], 77u);
  GlobRODataTableEntry* entry;
  // Making a key does not make an entry; that comes with the first chunk that uses the key.
  EXPECT_EQ(__kadFindGlobRODataTableEntry(&entry, key), RngErrorSharedKey);
  EXPECT_EQ(__kadFindGlobRODataTableEntry(&entry, nullptr), RngErrorSharedKey);
  {
    const Stream one(BrngMCG31M1), other(BrngMCG31M1);
    add_chunk(one, 50, "data", key);
    ASSERT_EQ(__kadFindGlobRODataTableEntry(&entry, key), RngOk);
    EXPECT_EQ(entry->RefCount, 1u);
    // The key is already known, so the second stream gets the existing data and this block stays
    // with the test, which must free it. The text differs from "data", yet the key alone decides
    // here, unlike when a saved stream is loaded.
    void* unused = data_of("same");
    ASSERT_EQ(__kadAddChunk(other, 50, key, unused, 4), RngOk);
    qor::deallocate(unused);
    EXPECT_EQ(entry->RefCount, 2u);
    EXPECT_EQ(__kadSearchChunk(other, 50), __kadSearchChunk(one, 50));
    __kadDeleteChunks(one);
    // The entry outlives the stream that brought it in, for as long as another one refers to it.
    // The last reference goes at the closing brace.
    EXPECT_EQ(entry->RefCount, 1u);
  }
  EXPECT_EQ(__kadFindGlobRODataTableEntry(&entry, key), RngErrorSharedKey);
}

// Counts on a table that holds no entries at the start: streams with keyed chunks left over from
// other tests would move the limit of 127.
TEST(SharedData, BecomesPrivateInAFullTable) {
  const Stream stream(BrngMCG31M1);
  for (std::uint64_t i = 1; i <= 128; ++i) {
    const std::uint64_t key[2] = {i, 500};
    add_chunk(stream, 50, "x", key);
    // The first 127 chunks keep their keys. The 128th is still added without an error, but as
    // private data, which shows as a key of zero.
    EXPECT_EQ(stream.get()->Chunks->Key[0], i <= 127 ? i : 0);
  }
  const std::uint64_t last[2] = {129, 500}, one_more[2] = {130, 500};
  GlobRODataTableEntry* entry;
  // Chunks leave one place free, which an entry made directly may still take; the next one is
  // refused.
  EXPECT_EQ(__kadCreateGlobRODataTableEntry(&entry, last, nullptr), RngOk);
  EXPECT_EQ(__kadCreateGlobRODataTableEntry(&entry, one_more, nullptr), RngErrorSharedTableFull);
  // This entry belongs to no stream, so nothing else would remove it, and it would take up a place
  // in later tests.
  __kadUnregisterGlobRODataReference(last);
  EXPECT_EQ(__kadFindGlobRODataTableEntry(&entry, last), RngErrorSharedKey);
}

TEST(SharedData, IsForAllThreads) {
  const Stream stream(BrngMCG31M1);
  const std::uint64_t key[2] = {3, 4};
  add_chunk(stream, 50, "shared", key);
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      // The copy is a temporary, so each round adds a reference and drops it again: 4 * 500 = 2000
      // times in all, against the same entry.
      for (int i = 0; i < 500; ++i) EXPECT_EQ(chunks(Stream(stream)), (Chunks{{50, "shared"}}));
    });
  }
  for (std::thread& thread : threads) thread.join();
  GlobRODataTableEntry* entry;
  ASSERT_EQ(__kadFindGlobRODataTableEntry(&entry, key), RngOk);
  // Only the reference of the original stream may remain; an update lost between threads would
  // show here as another count.
  EXPECT_EQ(entry->RefCount, 1u);
}

// Saved streams -----------------------------------------------------------------------------------------------------

TEST(SavedStreams, HaveAFixedForm) {
  const Stream stream(BrngMCG31M1, {0x01020304});
  const std::uint64_t key[2] = {0x1112131415161718, 0x2122232425262728};
  add_chunk(stream, 60, "abc", key);
  // Numbers stand with their lowest byte first, so the seed 0x01020304 reads 04 03 02 01, and '<'
  // is 60, the chunk's identifier. A chunk has 24 bytes before its data: 4 of identifier, 16 of
  // key, 4 of size. The length of 59 must be given because the text contains zeros.
  const std::string expected(
      "\x02\0\0\0RNG\0\x18\0\0\0\x08\0\0\0\x01\0\0\0\0\0\x10\0"  // header
      "\x04\x03\x02\x01\x20\x6C\x80\x43"                         // state
      "<\0\0\0\x18\x17\x16\x15\x14\x13\x12\x11\x28\x27\x26\x25\x24\x23\x22\x21\x03\0\0\0"
      "abc",
      24 + 8 + 24 + 3);
  EXPECT_EQ(__kadGetStreamSize(stream), int(expected.size()));
  EXPECT_EQ(image(stream), expected);

  SavedFile file;
  // The name is longer than the length passed, so only the counted part may be used. Elsewhere -1
  // lets the library find the end of the name itself.
  ASSERT_EQ(__kadSaveStreamF(stream, (file.name + "trailing").c_str(), int(file.name.size())), RngOk);
  std::ifstream input(file.name, std::ios::binary);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(input), {}), expected);
}

TEST(SavedStreams, GoOnWhereTheyWere) {
  SavedFile file;
  for (std::uint32_t id : made_ids) {
    if (is_abstract(id) || !test::runs_here(id)) continue;
    const Stream stream(id);
    // Leaves generators that work in blocks in the middle of one, so the place must be saved too.
    stream.words(13);
    add_chunk(stream, 61, "one");
    add_chunk(stream, 62, "two");
    const std::string saved = image(stream);
    StreamState *from_memory, *from_file;
    ASSERT_EQ(load(saved, &from_memory), RngOk) << id;
    ASSERT_EQ(file.load(saved, &from_file), RngOk) << id;
    const Stream one(from_memory), other(from_file);
    EXPECT_EQ(one.state(), stream.state());
    // Chunks are saved from the newest on and each one loaded goes to the front, so their order is
    // reversed: 62, 61 becomes 61, 62.
    EXPECT_EQ(chunks(one), (Chunks{{61, "one"}, {62, "two"}}));
    // Its numbers do not repeat, so only state and chunks can be compared.
    if (id == BrngTRNG) continue;
    const auto words = stream.words(2000);
    EXPECT_EQ(one.words(2000), words) << id;
    EXPECT_EQ(other.words(2000), words) << id;
  }
}

TEST(SavedStreams, AreRefusedWhenDamaged) {
  const std::string good = image(Stream(BrngMT19937));
  struct {
    std::size_t at;
    char byte;
    int from_file, from_memory;
  } const rows[] = {
      {0, 3, RngErrorFileVersion, RngErrorMemoryFormat},
      {5, 'X', RngErrorFileFormat, RngErrorMemoryFormat},
      {7, 9, RngOk, RngOk},
      {8, 23, RngErrorFileFormat, RngErrorMemoryFormat},
      {12, 1, RngErrorFileFormat, RngErrorMemoryFormat},
      {22, 1, RngErrorFileFormat, RngErrorMemoryFormat},
      {24 + 2497, 3, RngErrorFileFormat, RngErrorMemoryFormat},  // index beyond the block
  };
  SavedFile file;
  StreamState* stream;
  for (const auto& row : rows) {
    std::string bad = good;
    // Offsets below 24 lie in the header, where byte 7 is not checked. For the last row, 624 words
    // take 2496 bytes, so 2497 is the second byte of the index behind them: a 3 there makes it at
    // least 3 * 256 = 768, beyond 624.
    bad[row.at] = row.byte;
    EXPECT_EQ(file.load(bad, &stream), row.from_file) << row.at;
    // Loading writes the pointer in either case, null on refusal, so the deletion that follows
    // needs no condition.
    EXPECT_EQ(stream != nullptr, row.from_file == RngOk);
    __kadDeleteStream(&stream);
    EXPECT_EQ(load(bad, &stream), row.from_memory) << row.at;
    __kadDeleteStream(&stream);
  }
  // The cuts fall at the very start, inside the header, right behind it, and one byte before the
  // end.
  for (std::size_t size : {std::size_t(0), std::size_t(10), std::size_t(24), good.size() - 1}) {
    EXPECT_EQ(file.load(good.substr(0, size), &stream), RngErrorFileRead) << size;
    EXPECT_EQ(stream, nullptr);
  }
  EXPECT_EQ(__kadLoadStreamF(&stream, "/no/such/file", -1), RngErrorFileOpen);
  EXPECT_EQ(__kadSaveStreamF(Stream(BrngMT19937), "/no/such/file", -1), RngErrorFileOpen);
}

// States from which only zeros would come.
TEST(SavedStreams, OfZerosAreRefused) {
  // MRG32K3A appears twice because it combines two recurrences of three words each, and either one
  // is stuck once its own three are zero.
  struct {
    std::uint32_t id;
    int first, count;  // words of the state
  } const rows[] = {{BrngMCG31M1, 1, 1},  {BrngMCG59, 2, 2},      {BrngWH, 4, 1},        {BrngWH, 7, 1},
                    {BrngMRG32K3A, 0, 3}, {BrngMRG32K3A, 3, 3},   {BrngMT19937, 0, 624}, {BrngMT2203, 0, 69},
                    {BrngMT2203, 70, 1},  {BrngSFMT19937, 0, 624}};
  for (const auto& row : rows) {
    const Stream stream(row.id);
    std::string zeroed = image(stream);
    // The state starts at byte 24 and has words of 4 bytes: first = 4, count = 1 clears bytes 40
    // to 43.
    std::fill_n(zeroed.begin() + 24 + 4 * row.first, 4 * row.count, '\0');
    StreamState* loaded;
    EXPECT_EQ(load(zeroed, &loaded), RngErrorMemoryFormat) << row.id << " " << row.first;
    EXPECT_EQ(loaded, nullptr);
  }
}

TEST(SavedStreams, OfAbstractStreamsAreRefused) {
  // Static because the lambda must turn into a plain function pointer and so cannot capture a
  // local. For the same reason the value is set again below, in case the test is repeated in one
  // process.
  static bool called;
  called = false;
  std::uint32_t buffer[4];
  StreamState* stream;
  ASSERT_EQ(__kadiNewAbstractStream(&stream, 4, buffer,
                                    [](StreamState*, int32_t*, uint32_t*, int32_t*, int32_t*, int32_t*) {
                                      called = true;
                                      return 1;
                                    }),
            RngOk);
  // Saving such a stream succeeds; only loading is refused. The temporary deletes the stream,
  // after which the pointer is free for the loads.
  const std::string saved = image(Stream(stream));
  SavedFile file;
  EXPECT_EQ(load(saved, &stream), RngErrorMemoryFormat);
  EXPECT_EQ(file.load(saved, &stream), RngErrorFileFormat);
  EXPECT_FALSE(called);
}

// A longer header, of a version to come, is read as far as it is known.
TEST(SavedStreams, WithLongerHeadersAreRead) {
  const Stream stream(BrngMT19937);
  std::string longer = image(stream);
  // Byte 8 is the lowest of the header's length, which goes from 24 to 64. The 40 bytes inserted
  // at 24 fill exactly that gap, and the state follows them.
  longer[8] += 40;
  longer.insert(24, 40, 'x');
  const SavedFile file;
  StreamState *from_memory, *from_file;
  ASSERT_EQ(load(longer, &from_memory), RngOk);
  ASSERT_EQ(file.load(longer, &from_file), RngOk);
  EXPECT_EQ(Stream(from_memory).state(), stream.state());
  EXPECT_EQ(Stream(from_file).state(), stream.state());
  // 50 bytes end inside the header of 64, so the rest of it must be missed even though the known
  // part is complete.
  EXPECT_EQ(file.load(longer.substr(0, 50), &from_file), RngErrorFileRead);
}

TEST(SavedStreams, OfOldVersionsAreRead) {
  const Stream stream(BrngMCG31M1, {77});
  // The state itself has the same form in both versions, so that of a living stream can stand in
  // the old image.
  const std::string state = stream.state();
  // Version 0 has no keys.
  const std::string header("\0\0\0\0RNG\0\0\0\x08\0\x01\0\0\0\0\0\x10\0", 20), chunk("<\0\0\0\x03\0\0\0abc", 11);
  StreamState* loaded;
  // The old header has 20 bytes instead of 24, and the chunk is 4 bytes of identifier, 4 of size
  // and 3 of data.
  ASSERT_EQ(load(header + state + chunk, &loaded), RngOk);
  const Stream old(loaded);
  EXPECT_EQ(chunks(old), (Chunks{{60, "abc"}}));
  EXPECT_EQ(old.words(5), stream.words(5));
}

TEST(SavedStreams, ShareOnlyEqualData) {
  const std::uint64_t key[2] = {8, 8};
  const Stream stream(BrngMCG31M1);
  add_chunk(stream, 60, "abcdef", key);
  std::string saved = image(stream);
  StreamState* loaded;
  ASSERT_EQ(load(saved, &loaded), RngOk);
  const Stream same(loaded);
  EXPECT_EQ(__kadSearchChunk(same, 60), __kadSearchChunk(stream, 60));
  // The last byte of the image is the last one of the chunk's data. The key still matches an
  // entry, but the contents no longer do, so the loaded stream must get data of its own and leave
  // the shared one as it is.
  saved.back() = 'X';
  ASSERT_EQ(load(saved, &loaded), RngOk);
  const Stream other(loaded);
  EXPECT_EQ(chunks(other), (Chunks{{60, "abcdeX"}}));
  EXPECT_EQ(chunks(stream), (Chunks{{60, "abcdef"}}));
}

// A draw with a set-up of NaNs would never end.
TEST(SavedStreams, LetDistributionsComputeTheirSetupsAnew) {
  const auto draw = [](StreamState* stream) {
    std::array<int, 4> r;
    EXPECT_EQ(_kadiRngPoisson(0, stream, 1, &r[0], 50), RngOk);
    EXPECT_EQ(_kadiRngBinomial(0, stream, 1, &r[1], 100, 0.5), RngOk);
    EXPECT_EQ(_kadiRngHypergeometric(0, stream, 1, &r[2], 1000, 500, 400), RngOk);
    EXPECT_EQ(_kadiRngNegbinomial(0, stream, 1, &r[3], 30, 0.1), RngOk);
    return r;
  };
  const Stream stream(BrngMT19937);
  // Makes each distribution store its set-up in a chunk, so that there is something to damage.
  draw(stream);
  // The copy stands at the same place in the sequence, so both must draw the same numbers later.
  // Its chunks have to be its own, or the damage would reach the original.
  const Stream damaged(stream);
  constexpr std::uint32_t parameters = 24;  // at most, at the beginning
  for (StreamChunk* c = damaged.get()->Chunks; c; c = c->Next) {
    // The parameters stay, so the set-up still seems to fit the next call, while a double with all
    // bits set is a NaN. Each chunk must have at least 24 bytes, or the unsigned difference would
    // wrap around.
    std::memset(static_cast<char*>(c->Data) + parameters, 0xFF, c->Size - parameters);
  }
  StreamState* loaded;
  ASSERT_EQ(load(image(damaged), &loaded), RngOk);
  // Equal numbers show that the loaded stream did not use the damaged set-up, which went into the
  // image as it was.
  EXPECT_EQ(draw(Stream(loaded)), draw(stream));
}

// Whatever a file holds, loading it and using what came of it is safe.
TEST(SavedStreams, WithBytesChangedAtRandom) {
  SavedFile file;
  // The fixed seed gives the same changes in each run, so a failure can be repeated.
  std::mt19937 random(1);
  const std::vector<std::uint32_t> own_points = [] {
    std::vector<std::uint32_t> w = {50, 1, 4};
    w.resize(3 + 32 * 50, 0x80000000);
    return w;
  }();
  for (std::uint32_t id : made_ids) {
    if (is_abstract(id) || id == BrngTRNG || !test::runs_here(id)) continue;
    const bool quasi = id == BrngSobol || id == BrngNiederr;
    for (int i = 0; i < 200; ++i) {
      // Every second round gives these two generators direction numbers of the caller, which puts
      // chunks into the image as well.
      const Stream stream(id, quasi && i % 2 ? own_points : std::vector<std::uint32_t>{5});
      stream.words(2);
      std::string bytes = image(stream);
      // Counts and places stand near the beginning or the end of the state.
      const std::size_t end = std::size_t(properties(id).StateSize) + 8;
      for (int change = 0; change < 3; ++change) {
        const std::size_t near = random() % 48, at = random() % 2 ? 24 + near : end - 1 - near;
        // The remainder keeps the place inside short images: MCG31M1 has 32 bytes, so 24 + 20 = 44
        // becomes 12, in the header. An end - 1 - near below zero wraps around and is brought back
        // in the same way.
        bytes[at % bytes.size()] = char(random());
      }
      StreamState* loaded;
      // A refusal is as good a result as a stream; what counts is how the streams that do load
      // behave.
      if (file.load(bytes, &loaded) != RngOk) continue;
      const Stream survivor(loaded);
      // Four words per number leave room for the widest, of 16 bytes.
      std::vector<std::uint32_t> r(3000 * 4);
      survivor.generator().iBRng(survivor, 3000, r.data());
      __kadSkipAheadStream(survivor, 700);
      // The results are not checked, since not every generator can jump or leap; the calls only
      // have to come back and leave a usable stream.
      __kadLeapfrogStream(survivor, 0, 0x7FFFFFFF);
      survivor.generator().iBRng(survivor, 100, r.data());
    }
  }
}

// Abstract streams --------------------------------------------------------------------------------------------------

namespace {

// A ring of 8 doubles that is refilled with 0, 1/64, 2/64, ..., so many at a time.
struct Refill {
  // Static, because the library gets a plain function with no room for data of the test. An answer
  // of 0 refills as usual, a negative one is returned as it is, and a positive one makes the
  // function return 0.
  static inline int next, most_at_once, answer;
  static inline std::vector<std::array<int, 4>> calls;
  static int32_t refill(StreamState*, int32_t* n, double* buffer, int32_t* nmin, int32_t* nmax, int32_t* idx) {
    // Noted before anything else, so calls that end in a bad answer are recorded too.
    calls.push_back({*n, *nmin, *nmax, *idx});
    if (answer != 0) return answer > 0 ? 0 : answer;
    const int count = std::min(*nmax, most_at_once);
    // Writing starts at *idx and goes round the end: from 6, three numbers land in places 6, 7 and
    // 0.
    for (int i = 0; i < count; ++i) buffer[(*idx + i) % *n] = next++ / 64.0;
    *nmax = 1000000;  // what it does to its arguments has no effect
    *n = 1000000;
    return count;
  }
};

}  // namespace

TEST(AbstractStreams, HandOutTheCallersNumbers) {
  double buffer[8];
  StreamState* made;
  // These are shared by the whole program, so they are set before the stream is made.
  Refill::next = Refill::answer = 0;
  Refill::most_at_once = 8;
  Refill::calls.clear();
  ASSERT_EQ(__kaddNewAbstractStream(&made, 8, buffer, 0, 1, Refill::refill), RngOk);
  const Stream stream(made);
  // The ring's range 0 to 1 is stretched to 2 to 4, so k/64 becomes 2 + k/32.
  EXPECT_EQ(stream.doubles(5, 2, 4), (std::vector<double>{2, 2 + 1 / 32.0, 2 + 2 / 32.0, 2 + 3 / 32.0, 2 + 4 / 32.0}));
  EXPECT_EQ(stream.doubles(3), (std::vector<double>{5 / 64.0, 6 / 64.0, 7 / 64.0}));
  // One call serves both requests: it needed 5 numbers, had room for 8 from place 0, and the 3
  // left over answered the second draw.
  EXPECT_EQ(Refill::calls, (std::vector<std::array<int, 4>>{{8, 5, 8, 0}}));
  Refill::most_at_once = 3;
  Refill::calls.clear();
  const auto numbers = stream.doubles(20);
  for (int i = 0; i < 20; ++i) EXPECT_EQ(numbers[i], (8 + i) / 64.0);
  // After 3 of 20 numbers, 17 are still wanted, but the least asked for is capped at the ring's 8.
  // After six calls 18 are delivered, so 2 are missing and the place is 18 % 8 = 2.
  EXPECT_EQ(Refill::calls[1], (std::array<int, 4>{8, 8, 8, 3}));
  EXPECT_EQ(Refill::calls[6], (std::array<int, 4>{8, 2, 8, 2}));

  // A bad answer leaves the stream as it was.
  const std::string before = stream.state();
  // The last refill left one unread number in the ring. 50 are more than that, so a refill is
  // needed, and the unread one must still be there after it fails.
  std::vector<double> r(50);
  for (auto [answer, status] : {std::pair(-1, RngErrorRefill), std::pair(1, RngErrorRefillEmpty)}) {
    Refill::answer = answer;
    EXPECT_EQ(__kaddBRngdAbstract(stream, 50, r.data(), 0, 1), status);
    EXPECT_EQ(stream.state(), before);
  }
  // No numbers asked for means no pointer needed. The wrong element type, in contrast, is refused
  // even for a count of 0.
  EXPECT_EQ(__kaddBRngdAbstract(stream, 0, nullptr, 0, 1), RngOk);
  EXPECT_EQ(__kadsBRngdAbstract(stream, 1, nullptr, 0, 1), RngErrorElementType);
  EXPECT_EQ(__kadiBRngdAbstract(stream, 0, nullptr), RngErrorElementType);
  EXPECT_EQ(__kadLeapfrogStream(stream, 0, 2), RngErrorLeapfrog);
  // The numbers come from the caller, so the stream cannot jump ahead; even a jump of 0 is
  // refused.
  EXPECT_EQ(__kadSkipAheadStream(stream, 0), RngErrorSkipAhead);
}

// Two streams on one ring would take numbers from each other.
TEST(AbstractStreams, AreNotCopied) {
  std::uint32_t buffer[4];
  const iAbstractRefillFn refill = [](StreamState*, int32_t*, uint32_t*, int32_t*, int32_t*, int32_t*) { return 1; };
  StreamState *one, *two, mark, *copy = &mark;
  ASSERT_EQ(__kadiNewAbstractStream(&one, 4, buffer, refill), RngOk);
  ASSERT_EQ(__kadiNewAbstractStream(&two, 4, buffer, refill), RngOk);
  const Stream stream(one), other(two);
  EXPECT_EQ(__kadCopyStream(&copy, stream), RngErrorGenerator);
  // A refused copy leaves the target pointer alone, in contrast to a refused load, which sets it
  // to null.
  EXPECT_EQ(copy, &mark);
  EXPECT_EQ(__kadCopyStreamState(other, stream), RngErrorGenerator);
}

TEST(AbstractStreams, AreRefusedWithoutWhatTheyNeed) {
  StreamState* stream;
  float buffer[8];
  // Fills the whole ring and ignores the place, which is enough because the numbers are all equal.
  const sAbstractRefillFn refill = [](StreamState*, int32_t* n, float* r, int32_t*, int32_t*, int32_t*) {
    std::fill_n(r, *n, 0.25f);
    return *n;
  };
  EXPECT_EQ(__kadsNewAbstractStream(&stream, 0, buffer, 0, 1, refill), RngErrorArgument);
  EXPECT_EQ(__kadsNewAbstractStream(&stream, -8, buffer, 0, 1, refill), RngErrorArgument);
  EXPECT_EQ(__kadsNewAbstractStream(&stream, 8, nullptr, 0, 1, refill), RngErrorArgument);
  EXPECT_EQ(__kadsNewAbstractStream(&stream, 8, buffer, 0, 1, nullptr), RngErrorArgument);
  // A range whose ends are equal has no width to scale from, so it is refused.
  EXPECT_EQ(__kadsNewAbstractStream(&stream, 8, buffer, 1, 1, refill), RngErrorArgument);
  ASSERT_EQ(__kadsNewAbstractStream(&stream, 8, buffer, 0, 1, refill), RngOk);
  // Nine numbers need a second refill of the ring of 8, and 0.25 stretched from 0..1 to -1..1 is
  // -1 + 0.25 * 2 = -0.5.
  EXPECT_EQ(Stream(stream).floats(9, -1, 1), std::vector<float>(9, -0.5f));
}
