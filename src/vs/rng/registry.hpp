// What the library knows of a generator by its identifier.
#pragma once
#include <qor/random.h>

#include <cstdint>

namespace qor::vs {

// Which bits of a generator's words are uniform.
enum class Bits { none, all, top_of_59 };

// What a generator tells of itself beyond its BrngProperties; generator.hpp says what each means.
struct GeneratorFacts {
  Bits uniform_bits;
  bool holds_addresses;
  std::int32_t (*support)();
  bool (*is_sound)(StreamState& stream);
};

// Where an identifier leads: nowhere if this is false.
struct GeneratorPlace {
  const BrngProperties* table;
  std::int32_t index, member;

  explicit GeneratorPlace(std::uint32_t id) : table(__kadGetBrngBaseOffset(id, &index, &member)) {}
  explicit operator bool() const { return __kadIsBrngValid(table, index, member) == RngOk; }
  const BrngProperties& operator*() const { return table[index]; }
  const BrngProperties* operator->() const { return &table[index]; }
  // Generators of callers have no uniform bits, and are taken as they are.
  const GeneratorFacts& facts() const;
};

}  // namespace qor::vs
