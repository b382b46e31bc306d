// The registry of basic generators.
#include "vs/rng/registry.hpp"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "vs/rng/generator.hpp"

namespace {

using namespace qor::vs;

// Keeps two tables of generators and decides whether an identifier leads to a valid entry. The new
// table starts with the built-in generators, and __kadRegisterBrng appends those of callers; the
// old table holds copies of built-in rows for the small old numbers. GeneratorPlace turns an
// identifier into table, index and member, which __kadIsBrngValid then judges. The counter
// `registered` divides used entries of the new table from free ones.
constexpr std::int32_t old_count = 279;

constexpr std::int32_t members_at_first[] = {
#define QOR_GENERATOR(name, id, state, seeds, zero, word, bits, members) members,
#include <qor/random_generators.def>
};
constexpr std::int32_t built_in = std::size(members_at_first);

enum Row {
#define QOR_GENERATOR(name, ...) name##_row,
#include <qor/random_generators.def>
};
// Row 0 must have the identifier 1 << 20 and row 1 must have 2 << 20, since GeneratorPlace finds
// the row by shifting back and taking 1 off.
#define QOR_GENERATOR(name, id, ...) \
  static_assert(id == (name##_row + 1) << member_bits, "the identifier of " #name " leads to another row");
#include <qor/random_generators.def>

std::int32_t members(std::int32_t index) { return index < built_in ? members_at_first[index] : 1; }

std::atomic<std::int32_t> registered = built_in;

}  // namespace

BrngProperties __RegBrngsNew[512] = {
#define QOR_GENERATOR(name, id, state, seeds, zero, word, bits, members) \
  {state, seeds, zero, word, bits, __kadBRng##name##InitStream, __kadsBRng##name, __kaddBRng##name, __kadiBRng##name},
#include <qor/random_generators.def>
};

BrngProperties __RegBrngs[512];

const BrngProperties* __kadGetBrngBaseOffset(uint32_t id, int32_t* index, int32_t* sub) {
  const GeneratorPlace place(id);
  *index = place.index;
  *sub = place.member;
  return place.table;
}

// In the old table indices 0 to 278 are valid, and sub needs no check because GeneratorPlace keeps
// it in range: number 10 becomes index 4, member 6. In the new table an entry of a caller has
// member 0 only.
int32_t __kadIsBrngValid(const BrngProperties* table, int32_t index, int32_t sub) {
  if (index < 0) return RngErrorGenerator;
  if (table == __RegBrngs) return index < old_count ? RngOk : RngErrorGenerator;
  if (index >= registered.load(std::memory_order_acquire)) return RngErrorGenerator;
  return sub >= 0 && sub < members(index) ? RngOk : RngErrorGenerator;
}

int32_t __kadGetBrngProperties(uint32_t id, BrngProperties* properties) {
  const GeneratorPlace place(id);
  if (!place) return RngErrorGenerator;
  *properties = *place;
  return RngOk;
}

int32_t __kadGetNumRegBrngs() { return registered; }

int32_t __kadGetStreamStateBrng(const StreamState* stream) { return std::int32_t(stream->BrngId); }

// Checks the whole record before it touches the table. StateSize must cover a StreamState, because
// saving subtracts that size from it. A generator put at index 30 gets the identifier 31 << 20.
int32_t __kadRegisterBrng(const BrngProperties* p) {
  if (p->StateSize < std::int32_t(sizeof(StreamState))) return RngErrorStateSize;
  if (p->WordSize != 4 && p->WordSize != 8 && p->WordSize != 16) return RngErrorWordSize;
  if (p->SeedCount < 1) return RngErrorSeedCount;
  if (p->BitCount < 1) return RngErrorBitCount;
  if (!p->InitStream || !p->sBRng || !p->dBRng || !p->iBRng) return RngErrorNull;
  const std::int32_t index = registered;
  if (index == std::int32_t(std::size(__RegBrngsNew))) return RngErrorRegistryFull;
  __RegBrngsNew[index] = *p;
  registered.store(index + 1, std::memory_order_release);  // whoever sees the count sees the entry
  return (index + 1) << member_bits;
}

namespace {

// The old numbers stand for generators that also have new ones.
[[maybe_unused]] const bool old_table_filled = [] {
  const auto row = [](std::uint32_t id) { return *GeneratorPlace(id); };
  __RegBrngs[0] = row(BrngMCG31M1);
  __RegBrngs[1] = row(BrngR250);
  __RegBrngs[2] = row(BrngMRG32K3A);
  __RegBrngs[3] = row(BrngMCG59);
  // Slots 4 to 276 all get the record of WH, though GeneratorPlace reads just slot 4 for these
  // numbers.
  std::fill_n(__RegBrngs + old_wh, old_wh_members, row(BrngWH));
  __RegBrngs[277] = row(BrngSobol);
  __RegBrngs[278] = row(BrngNiederr);
  return true;
}();

}  // namespace

const GeneratorFacts& GeneratorPlace::facts() const {
  // The match is by InitStream and not by index, so a copy in the old table finds the same facts
  // as its original.
  const BrngProperties& generator = **this;
#define QOR_GENERATOR(name, id, state, seeds, zero, word, bits, members) \
  if (generator.InitStream == __kadBRng##name##InitStream) return name##_facts;
#include <qor/random_generators.def>
  static constexpr GeneratorFacts of_callers = {Bits::none, false, [] { return std::int32_t(RngOk); },
                                                [](StreamState&) { return true; }};
  return of_callers;
}
