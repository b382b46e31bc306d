// Points of quasi-random streams, one after the other or by leaps.
#include "vs/rng/quasi.hpp"

#include <bit>
#include <utility>

#include "platform/core_library.hpp"

namespace qor::vs {

namespace {

std::uint32_t gray(std::uint32_t i) { return i ^ i >> 1; }

std::uint32_t sum_of_bits(std::uint32_t bits, const std::uint32_t* numbers) {
  std::uint32_t sum = 0;
  for (; bits; bits &= bits - 1) sum ^= numbers[std::countr_zero(bits)];
  return sum;
}

// How many coordinates make how many points worth threads.
constexpr std::uint32_t worth_threads[][2] = {{64, 131072}, {250, 8192}, {500, 256}, {1000, 64},
                                              {2000, 32},   {4000, 8},   {16000, 2}, {32000, 1}};

}  // namespace

void PointSource::one_component(Word* out, std::int32_t n) {
  const std::uint32_t* numbers = data.numbers(head.component);
  std::uint32_t x = data.point[head.component], i = head.index;
  for (; n > 0; --n, ++i) {
    *out++ = x;
    x ^= numbers[std::countr_one(i)];
  }
  data.point[head.component] = x;
  head.index = i;
}

// Four points in a row whose first index is a multiple of 4, say 4m, differ from the four before by the same change
// each: rows 1 and 2 + z, where z is the number of zero bits that m ends with. So four points go at once.
template <int dimension>
void PointSource::whole_points(Word* out, std::int32_t points) {
  const auto singly = [&](std::int32_t count) {
    Word x[dimension];
    std::copy_n(data.point, dimension, x);
    for (; count > 0; --count, out += dimension) {
      const Word* row = data.row(std::countr_one(head.index++));
#pragma GCC ivdep
      for (int d = 0; d < dimension; ++d) {
        out[d] = x[d];
        x[d] ^= row[d];
      }
    }
    std::copy_n(x, dimension, data.point);
  };
  constexpr int group = 4;
  typedef Word Lanes __attribute__((vector_size(16), aligned(4), may_alias));
  if (points < 4 * group) return singly(points);
  const auto singles = std::int32_t(group + (-head.index & (group - 1)));
  singly(singles);
  points -= singles;

  Lanes four[dimension], change[30][dimension];
  std::memcpy(four, out - group * dimension, sizeof four);
  std::uint32_t known = 0;
  const auto next = [&] {
    const int z = std::countr_zero(head.index / group);
    if (!(known >> z & 1)) {
      Word both[group * dimension];
      for (int i = 0; i < group * dimension; ++i) both[i] = data.row(1)[i % dimension] ^ data.row(2 + z)[i % dimension];
      std::memcpy(change[z], both, sizeof both);
      known |= 1u << z;
    }
    for (int i = 0; i < dimension; ++i) four[i] ^= change[z][i];
  };
  for (; points >= group; points -= group, head.index += group, out += group * dimension) {
    next();
    std::memcpy(out, four, sizeof four);
  }
  next();
  std::memcpy(data.point, four, dimension * sizeof(Word));
  singly(points);
}

void PointSource::generate(Word* out, std::int32_t n) {
  if (head.component != QrngHead::whole_points) return one_component(out, n);
  const auto part_of_point = [&](std::uint32_t count) {
    if (count == 0) return;
    from_point(std::int32_t(count), out, [](Word word) { return word; });
    out += count;
    n -= std::int32_t(count);
  };
  part_of_point(std::min(std::uint32_t(n), head.remaining));
  static constexpr auto routines = []<int... d>(std::integer_sequence<int, d...>) {
    return std::array{&PointSource::whole_points<d + 1>...};
  }
  (std::make_integer_sequence<int, few - 1>());
  const std::uint32_t points = std::uint32_t(n) / head.dimension;
  (this->*routines[head.dimension - 1])(out, std::int32_t(points));
  out += points * head.dimension;
  n -= std::int32_t(points * head.dimension);
  part_of_point(std::uint32_t(n));
}

std::int32_t choose_component(QrngHead& head, const PointData& data, std::uint32_t component, std::int32_t streams) {
  constexpr std::int32_t one_coordinate = 0x7FFFFFFF;
  if (streams != one_coordinate || component >= head.dimension) return RngErrorLeapfrog;
  if (component == head.component) return RngOk;
  // From one coordinate to another, and when this one of the current point is out already, it goes on with the next
  // point.
  const bool other = head.component != QrngHead::whole_points;
  if (other || (head.remaining > 0 && component < head.dimension - head.remaining)) {
    if (head.index == QrngHead::last_index) return RngErrorLeapfrog;
    ++head.index;
    data.point[component] = sum_of_bits(gray(head.index), data.numbers(component));
  }
  head.remaining = 0;
  head.component = component;
  return RngOk;
}

std::int32_t skip_coordinates(QrngHead& head, const PointData& data, std::uint64_t count) {
  const std::uint32_t dimension = head.dimension;
  const std::uint64_t points = count / dimension;
  if (points >= QrngHead::last_index || points + head.index >= QrngHead::last_index) return RngErrorSkipAhead;
  if (count < head.remaining) {
    head.remaining -= std::uint32_t(count);
    return RngOk;
  }
  // As counted from the first coordinate of the current point.
  if (head.remaining > 0) count += dimension - head.remaining;
  const std::uint32_t index = head.index + std::uint32_t(count / dimension), out = std::uint32_t(count % dimension);
  const std::uint32_t change = gray(head.index) ^ gray(index);
  for (std::uint32_t d = 0; d < dimension; ++d) data.point[d] ^= sum_of_bits(change, data.numbers(d));
  head.index = index;
  head.remaining = out > 0 ? dimension - out : 0;
  return RngOk;
}

Buffer<std::uint32_t> needed_rows(const QrngHead& head, const PointData& data, std::uint32_t points) {
  Buffer<std::uint32_t> rows({32, std::int64_t(data.pitch)});
  if (!rows) return rows;
  for (int j = 0; j < 32; ++j) {
    // Row j is for indices that end with a zero bit and j ones: how far is the next one?
    const std::uint64_t period = std::uint64_t(2) << j;
    const std::uint64_t distance = (period / 2 - 1 - head.index) & (period - 1);
    if (distance <= points) write_row(data, head.dimension, j, rows.get() + std::size_t(j) * data.pitch);
  }
  return rows;
}

ThreaderTable threads_for(std::uint32_t dimension, std::uint32_t points) {
  ThreaderTable table = {};
  const bool worth = std::any_of(std::begin(worth_threads), std::end(worth_threads),
                                 [=](auto least) { return dimension >= least[0] && points >= least[1]; });
  if (!worth) return table;
  const auto function = [](auto& slot, const char* name) {
    slot = reinterpret_cast<std::remove_reference_t<decltype(slot)>>(core().qor_serv_load_thread_fun(name));
  };
  function(table.threader_get_num_threads_limit, "qor_kad_serv_threader_get_num_threads_limit");
  if (table.threader_get_num_threads_limit && table.threader_get_num_threads_limit() >= 2) {
    function(table.threader_for, "qor_kad_serv_threader_for");
  }
  return table;
}

}  // namespace qor::vs
