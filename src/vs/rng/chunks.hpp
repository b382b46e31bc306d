// Chunks of a stream: what distributions and quasi-random generators keep in it from call to call.
#pragma once
#include <qor/random.h>

#include <cstdint>

namespace qor::vs {

// Saved streams hold these numbers and sizes, so they stay.
struct ChunkKind {
  std::uint32_t id;
  std::uint32_t size;     // in bytes; 0 where it depends on parameters
  bool is_setup = false;  // of a distribution, for the parameters last used; zeros where there were none
};
template <class T>
inline constexpr ChunkKind normal_pair = {sizeof(T) == 4 ? 1 : 2, 2 * sizeof(T)};
template <class T>
inline constexpr ChunkKind gamma_candidate = {sizeof(T) == 4 ? 8 : 7, 2 * sizeof(T)};
inline constexpr ChunkKind poisson_setup = {3, 696, true}, negbinomial_setup = {4, 1328, true},
                           binomial_setup = {5, 544, true}, hypergeometric_setup = {6, 0, true};
inline constexpr ChunkKind sobol_numbers = {9, 0}, sobol_point = {13, 0}, niederreiter_data = {10, 0};

inline constexpr ChunkKind chunk_kinds[] = {
    normal_pair<float>, normal_pair<double>, gamma_candidate<float>, gamma_candidate<double>,
    poisson_setup,      negbinomial_setup,   binomial_setup,         hypergeometric_setup,
    sobol_numbers,      sobol_point,         niederreiter_data};
constexpr ChunkKind kind_of(std::uint32_t id) {
  for (const ChunkKind& kind : chunk_kinds) {
    if (kind.id == id) return kind;
  }
  return {id, 0};
}

// The newest chunk with an identifier; null if there is none.
inline const StreamChunk* find_chunk(const StreamState& stream, std::uint32_t id) {
  const StreamChunk* chunk = stream.Chunks;
  while (chunk && chunk->Id != id) chunk = chunk->Next;
  return chunk;
}

// Deletes what a stream keeps from an earlier seeding. Set-ups depend on their parameters alone, and other chunks are
// the caller's.
void drop_numbers(StreamState& stream);

// As __kadAddChunk, for a copy of shared data that comes from outside: when its key is in use, the stream shares the
// data under that key only if they are the same, and else keeps the copy for itself. Copies that aren't needed are
// freed.
std::int32_t add_loaded_chunk(StreamState& stream, std::uint32_t id, const std::uint64_t* key, void* data,
                              std::uint32_t size);

}  // namespace qor::vs
