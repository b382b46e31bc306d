// Sobol points. The direction numbers of a coordinate follow from a primitive polynomial modulo 2 and from as many
// initial numbers as it has degrees.
#include <bit>

#include "vs/rng/quasi.hpp"

namespace {

using namespace qor::vs;
using qor::Buffer;

// Coordinates 1 to 39 (Bratley and Fox, algorithm 659).
constexpr std::uint32_t built_in_polynomials[] = {3,   7,   11,  13,  19,  25,  37,  59,  47,  61,  55,  41,  67,
                                                  97,  91,  109, 103, 115, 131, 193, 137, 145, 143, 241, 157, 185,
                                                  167, 229, 171, 213, 191, 253, 203, 211, 239, 247, 285, 369, 299};
constexpr std::uint32_t built_in_width = 8;
constexpr std::uint32_t built_in_numbers[][built_in_width] = {{1},
                                                              {1, 1},
                                                              {1, 3, 7},
                                                              {1, 1, 5},
                                                              {1, 3, 1, 1},
                                                              {1, 1, 3, 7},
                                                              {1, 3, 3, 9, 9},
                                                              {1, 3, 7, 13, 3},
                                                              {1, 1, 5, 11, 27},
                                                              {1, 3, 5, 1, 15},
                                                              {1, 1, 7, 3, 29},
                                                              {1, 3, 7, 7, 21},
                                                              {1, 1, 1, 9, 23, 37},
                                                              {1, 3, 3, 5, 19, 33},
                                                              {1, 1, 3, 13, 11, 7},
                                                              {1, 1, 7, 13, 25, 5},
                                                              {1, 3, 5, 11, 7, 11},
                                                              {1, 1, 1, 3, 13, 39},
                                                              {1, 3, 1, 15, 17, 63, 13},
                                                              {1, 1, 5, 5, 1, 27, 33},
                                                              {1, 3, 3, 3, 25, 17, 115},
                                                              {1, 1, 3, 15, 29, 15, 41},
                                                              {1, 3, 1, 7, 3, 23, 79},
                                                              {1, 3, 7, 9, 31, 29, 17},
                                                              {1, 1, 5, 13, 11, 3, 29},
                                                              {1, 3, 1, 9, 5, 21, 119},
                                                              {1, 1, 3, 1, 23, 13, 75},
                                                              {1, 3, 3, 11, 27, 31, 73},
                                                              {1, 1, 7, 7, 19, 25, 105},
                                                              {1, 3, 5, 5, 21, 9, 7},
                                                              {1, 1, 1, 15, 5, 49, 59},
                                                              {1, 1, 1, 1, 1, 33, 65},
                                                              {1, 3, 5, 15, 17, 19, 21},
                                                              {1, 1, 7, 11, 13, 29, 3},
                                                              {1, 3, 7, 5, 7, 11, 113},
                                                              {1, 1, 5, 3, 15, 19, 61},
                                                              {1, 3, 1, 1, 9, 27, 89, 7},
                                                              {1, 1, 3, 7, 31, 15, 45, 23},
                                                              {1, 3, 3, 9, 9, 25, 107, 39}};

// The direction block: the numbers by coordinate, then the table of rows.
std::uint64_t block_bytes(std::uint64_t dimension) { return 4 * (64 * dimension - 128 * (dimension % 16) + 2048); }

// What the numbers of the coordinates from `first` on are made of.
struct Initial {
  const std::uint32_t* polynomials;  // bit p is the coefficient of x^p
  const std::uint32_t* numbers;
  std::uint32_t width;  // numbers in store for each coordinate
  std::uint32_t first;
};

// V[k] = m[k] 2^(31-k), where m[k] is the sum modulo 2 of 2^s m[k-s] and of 2^(s-j) m[k-s+j] over the terms x^j of the
// polynomial below its degree s.
bool make_numbers(std::uint32_t polynomial, const std::uint32_t* initial, std::uint32_t width, std::uint32_t* v) {
  const int degree = int(std::bit_width(polynomial)) - 1;
  if (degree < 1 || std::uint32_t(degree) > width) return false;
  std::copy_n(initial, degree, v);
  for (int k = degree; k < 32; ++k) {
    v[k] = v[k - degree];
    for (int j = 0; j < degree; ++j) {
      if (polynomial >> j & 1) v[k] ^= v[k - degree + j] << (degree - j);
    }
  }
  for (int k = 0; k < 32; ++k) v[k] <<= 31 - k;
  return true;
}

bool make_numbers(const Initial& initial, std::uint32_t dimension, std::uint32_t* direction, std::size_t pitch) {
  for (int k = 0; k < 32; ++k) direction[k] = 0x80000000 >> k;
  for (std::uint32_t d = initial.first; d < dimension; ++d) {
    const std::size_t i = d - initial.first;
    if (!make_numbers(initial.polynomials[i], initial.numbers + i * initial.width, initial.width,
                      direction + d * pitch)) {
      return false;
    }
  }
  return true;
}

// The seed words are the dimension, 1 if the caller's own data follow, and their form:
enum Form : std::uint32_t {
  own_polynomials = 1,        // for coordinates 1 on
  own_initial_numbers = 2,    // how many words a coordinate has, and they, for coordinates 1 on
  own_both = 3,               // the polynomials, and then as before
  own_direction_numbers = 4,  // 32 words for each coordinate
  own_both_from_0 = 11        // as own_both, but for coordinate 0 too
};

struct SobolState : QuasiState<SobolState, 40> {
  // A stream whose numbers are in chunks has zeros in the record, and it may have lost the chunks.
  PointData data() {
    const StreamChunk *block = find_chunk(*this, sobol_numbers.id), *point = find_chunk(*this, sobol_point.id);
    const std::uint32_t d = head.dimension;
    if (!block && !point && direction[0][0] != 0) return data_in_record();
    if (!block || !point || d == 0 || block->Size != block_bytes(d) || point->Size != 4 * std::uint64_t(d)) return {};
    const auto* numbers = static_cast<const std::uint32_t*>(block->Data);
    return {static_cast<std::uint32_t*>(point->Data), numbers, 32, numbers + 32 * std::size_t(d), row_pitch(d)};
  }

  // Words that fit no form count as a request for the built-in data, and a dimension that these don't have as 1.
  std::int32_t seed(Seeds w) {
    head = {};  // no points if the words are refused
    direction[0][0] = 0;
    const std::uint32_t d = w.empty() || std::int32_t(w[0]) <= 0 ? 1 : w[0];
    const Initial built_in = {built_in_polynomials, built_in_numbers[0], built_in_width, 1};
    if (w.size() >= 4 && d == w[0] && w[1] == 1) {
      // The words that a form needs, `width` of them for each coordinate but the first `without`.
      const auto needs = [&](std::uint64_t others, std::uint64_t width, std::uint64_t without) {
        return w.size() >= others + width * (d - without);
      };
      switch (w[2]) {
        case own_polynomials:
          if (d > max_dimension || !needs(3, 1, 1)) break;
          return in_record(d, {&w[3], built_in.numbers, built_in.width, 1});
        case own_initial_numbers:
          if (d > max_dimension || !needs(4, w[3], 1)) break;
          return in_record(d, {built_in.polynomials, &w[4], w[3], 1});
        case own_both:
          if (!needs(4, 1, 1) || !needs(4, std::uint64_t(w[d + 2]) + 1, 1)) break;
          return in_chunks(d, [&](std::uint32_t* direction) {
            return make_numbers({&w[3], w.data() + d + 3, w[d + 2], 1}, d, direction, 32);
          });
        case own_both_from_0:
          if (!needs(4, 1, 0) || !needs(4, std::uint64_t(w[d + 3]) + 1, 0)) break;
          return in_chunks(d, [&](std::uint32_t* direction) {
            return make_numbers({&w[3], w.data() + d + 4, w[d + 3], 0}, d, direction, 32);
          });
        case own_direction_numbers:
          if (!needs(3, 32, 0)) break;
          return in_chunks(d, [&](std::uint32_t* direction) {
            std::copy_n(&w[3], 32 * std::size_t(d), direction);
            return true;
          });
      }
    }
    return in_record(d <= max_dimension ? d : 1, built_in);
  }

 private:
  std::int32_t in_record(std::uint32_t dimension, const Initial& initial) {
    if (!make_numbers(initial, dimension, direction[0], std::size(direction[0]))) return RngErrorArgument;
    begin(dimension);
    for (int j = 0; j < 32; ++j) write_row(data(), dimension, j, rows[j]);
    return RngOk;
  }

  template <class Make>
  std::int32_t in_chunks(std::uint32_t dimension, Make make) {
    const std::uint64_t bytes = block_bytes(dimension);
    if (bytes > UINT32_MAX) return RngErrorMemory;
    Buffer<std::uint32_t> block({std::int64_t(bytes / 4)}), point({dimension});
    if (!block || !point) return RngErrorMemory;
    block.clear();
    if (!make(block.get())) return RngErrorArgument;
    const PointData numbers = {point.get(), block.get(), 32, nullptr, 0};
    std::uint32_t* row = block.get() + 32 * std::size_t(dimension);
    for (int j = 0; j < 32; ++j, row += row_pitch(dimension)) write_row(numbers, dimension, j, row);

    std::uint64_t key[2];
    __kadGenerateNewGlobalRODataTableEntryId(key, reinterpret_cast<std::uintptr_t>(block.get()));
    std::int32_t status = __kadAddChunk(this, sobol_numbers.id, key, block.get(), std::uint32_t(bytes));
    if (status != RngOk) return status;
    block.release();
    status = __kadAddChunk(this, sobol_point.id, nullptr, point.get(), 4 * dimension);
    if (status != RngOk) return status;
    point.release();
    begin(dimension);
    return RngOk;
  }
};

}  // namespace

QOR_DEFINE_GENERATOR(Sobol, SobolState)
