// Where a generator's identifier leads.
#pragma once
#include <qor/random.h>

#include <cstdint>

namespace qor::vs {

struct GeneratorPlace {
  const BrngProperties* table;
  std::int32_t index, member;

  explicit GeneratorPlace(std::uint32_t id) : table(__kadGetBrngBaseOffset(id, &index, &member)) {}
  explicit operator bool() const { return __kadIsBrngValid(table, index, member) == RngOk; }
  const BrngProperties& operator*() const { return table[index]; }
  const BrngProperties* operator->() const { return &table[index]; }
};

// Whether the state of a stream over a built-in generator is one that its functions can work with. True for generators
// of callers.
bool is_sound(StreamState& stream);

}  // namespace qor::vs
