// Niederreiter points in base 2, by the construction of Bratley, Fox and Niederreiter: the direction numbers of a
// coordinate follow from an irreducible polynomial modulo 2.
#include <array>
#include <bit>

#include "vs/rng/quasi.hpp"

namespace {

using namespace qor::vs;
using qor::Buffer;

constexpr std::uint32_t built_in = 318;

// Polynomials have bit p as the coefficient of x^p.
constexpr int degree(std::uint64_t p) { return int(std::bit_width(p)) - 1; }

constexpr bool divides(std::uint32_t q, std::uint32_t p) {
  while (degree(p) >= degree(q)) p ^= q << (degree(p) - degree(q));
  return p == 0;
}

// The first irreducible ones, in the order of their bits.
constexpr auto irreducible = [] {
  std::array<std::uint32_t, built_in> found = {};
  std::size_t count = 0;
  for (std::uint32_t p = 2; count < built_in; ++p) {
    bool prime = true;
    for (std::size_t i = 0; prime && i < count && 2 * degree(found[i]) <= degree(p); ++i) prime = !divides(found[i], p);
    if (prime) found[count++] = p;
  }
  return found;
}();

std::uint64_t times(std::uint64_t a, std::uint32_t b) {
  std::uint64_t product = 0;
  for (; b; b &= b - 1) product ^= a << std::countr_zero(b);
  return product;
}

// Digit r of V[j] is bit u + j of the sequence v, where r = e q + u, e is the degree of p, and v is a solution of the
// recurrence that p^(q+1) stands for.
void make_numbers(std::uint32_t p, std::uint32_t* v_of_bit) {
  const int e = degree(p);
  std::uint64_t power = 1, v = 0;
  std::fill_n(v_of_bit, 32, 0);
  for (int r = 0; r < 32; ++r) {
    const int u = r % e;
    if (u == 0) {
      const int before = degree(power);
      power = times(power, p);
      const int m = degree(power);
      // The first values are free: zeros, then ones from the degree of the power before on.
      v = ((std::uint64_t(1) << m) - 1) & ~((std::uint64_t(1) << before) - 1);
      const std::uint64_t terms = power ^ std::uint64_t(1) << m;
      for (int s = m; s < e + 31; ++s) v |= std::uint64_t(std::popcount((v >> (s - m)) & terms) & 1) << s;
    }
    for (int j = 0; j < 32; ++j) v_of_bit[j] |= std::uint32_t(v >> (u + j) & 1) << (31 - r);
  }
}

struct NiederrState : QuasiState<NiederrState, built_in> {
  // The chunk has direction numbers by coordinate, then the point.
  PointData data() {
    const StreamChunk* chunk = find_chunk(*this, niederreiter_data.id);
    const std::uint32_t d = head.dimension;
    if (!chunk) return data_in_record();
    if (d == 0 || chunk->Size != 132 * std::uint64_t(d)) return {};
    auto* numbers = static_cast<std::uint32_t*>(chunk->Data);
    return {numbers + 32 * std::size_t(d), numbers, 32, nullptr, row_pitch(d)};
  }

  // The seed words are the dimension, 1 if the caller's own data follow, and their form: 1 for a polynomial a
  // coordinate, 4 for 32 direction numbers a coordinate. Other words count as a request for the built-in polynomials,
  // and a dimension that these don't have as 1.
  std::int32_t seed(Seeds w) {
    head = {};  // no points if the words are refused
    const std::uint32_t d = w.empty() || std::int32_t(w[0]) <= 0 ? 1 : w[0];
    if (w.size() >= 3 && d == w[0] && w[1] == 1) {
      const std::uint32_t* own = w.data() + 3;
      if (w[2] == 1 && w.size() >= std::uint64_t(d) + 3) {
        return begin_with(d, [=](std::uint32_t i, std::uint32_t* numbers) {
          if (degree(own[i]) < 1) return false;
          make_numbers(own[i], numbers);
          return true;
        });
      }
      if (w[2] == 4 && w.size() >= 32 * std::uint64_t(d) + 3) {
        return begin_with(d, [=](std::uint32_t i, std::uint32_t* numbers) {
          std::copy_n(own + 32 * std::size_t(i), 32, numbers);
          return true;
        });
      }
    }
    return begin_with(d <= built_in ? d : 1, [](std::uint32_t i, std::uint32_t* numbers) {
      make_numbers(irreducible[i], numbers);
      return true;
    });
  }

 private:
  // make(d, numbers) writes the direction numbers of coordinate d, or says that it can't.
  template <class Make>
  std::int32_t begin_with(std::uint32_t dimension, Make make) {
    std::uint32_t* numbers = direction[0];
    std::size_t width = std::size(direction[0]);
    Buffer<std::uint32_t> block;
    if (dimension > built_in) {
      if (132 * std::uint64_t(dimension) > UINT32_MAX) return RngErrorMemory;
      block = Buffer<std::uint32_t>({33, dimension});
      if (!block) return RngErrorMemory;
      numbers = block.get();
      width = 32;
    }
    for (std::uint32_t d = 0; d < dimension; ++d) {
      if (!make(d, numbers + d * width)) return RngErrorArgument;
    }
    if (block) {
      const std::int32_t status = __kadAddChunk(this, niederreiter_data.id, nullptr, block.get(), 132 * dimension);
      if (status != RngOk) return status;
      block.release();
    }
    begin(dimension);
    if (dimension <= built_in) {
      for (int j = 0; j < 32; ++j) write_row(data(), dimension, j, rows[j]);
    }
    return RngOk;
  }
};

}  // namespace

QOR_DEFINE_GENERATOR(Niederr, NiederrState)
