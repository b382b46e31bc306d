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

// An identifier is (index + 1) << member_bits, and the member.
inline constexpr int member_bits = 20;
// The old numbers 4 to 276 are members of WH.
inline constexpr std::int32_t old_wh = 4, old_wh_members = 273;

// Where an identifier leads: nowhere if this is false.
struct GeneratorPlace {
  const BrngProperties* table;
  std::int32_t index, member;

  // Every call for numbers begins here, so this is no call itself.
  explicit GeneratorPlace(std::uint32_t id) {
    const auto number = std::int32_t(id);
    if (number >= 1 << member_bits) [[likely]] {
      table = __RegBrngsNew;
      index = (number >> member_bits) - 1;
      member = number & ((1 << member_bits) - 1);
    } else {
      const bool wh = number >= old_wh && number < old_wh + old_wh_members;
      table = __RegBrngs;
      index = wh ? old_wh : number;
      member = wh ? number - old_wh : 0;
    }
  }
  explicit operator bool() const { return __kadIsBrngValid(table, index, member) == RngOk; }
  const BrngProperties& operator*() const { return table[index]; }
  const BrngProperties* operator->() const { return &table[index]; }
  // Generators of callers have no uniform bits, and are taken as they are.
  const GeneratorFacts& facts() const;
};

}  // namespace qor::vs
