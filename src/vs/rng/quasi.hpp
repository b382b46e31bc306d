// Quasi-random points, as Sobol and Niederr make them. Coordinate d of point i is the sum modulo 2 of the direction
// numbers V[d][j] over the bits j that are set in the Gray code of i, so the next point differs by one number a
// coordinate. Points are handed out coordinate by coordinate.
#pragma once
#include <bit>

#include "platform/buffer.hpp"
#include "platform/parallel.hpp"
#include "vs/rng/chunks.hpp"
#include "vs/rng/generator.hpp"

namespace qor::vs {

struct QrngHead {
  std::uint32_t index;  // of the current point; point 0, which is zero, is never handed out
  std::uint32_t dimension;
  std::uint32_t component;  // the one coordinate that is handed out, or whole_points
  std::uint32_t remaining;  // how many coordinates of the current point are still to come; 0: all

  static constexpr std::uint32_t whole_points = 0xFFFFFFFF, last_index = 0xFFFFFFFF;
};

// Words from one row to the next in a table with a column a coordinate.
constexpr std::uint32_t row_pitch(std::uint32_t dimension) { return dimension / 16 * 16 + 16; }

// Where a stream has its point and its direction numbers.
struct PointData {
  std::uint32_t* point = nullptr;  // null when the stream has lost them
  const std::uint32_t* direction;  // V[d][j] at direction[d * direction_pitch + j]
  std::size_t direction_pitch;
  const std::uint32_t* rows;  // and at rows[j * pitch + d]; may be missing
  std::size_t pitch;

  const std::uint32_t* numbers(std::uint32_t coordinate) const { return direction + coordinate * direction_pitch; }
  const std::uint32_t* row(int bit) const { return rows + std::size_t(bit) * pitch; }
};

// Writes row j from the numbers by coordinate.
inline void write_row(const PointData& data, std::uint32_t dimension, int j, std::uint32_t* row) {
  for (std::uint32_t d = 0; d < dimension; ++d) row[d] = data.numbers(d)[j];
}

// Hands out the words of a stream.
struct PointSource {
  QrngHead& head;
  const PointData& data;

  using Word = std::uint32_t;
  void generate(Word* out, std::int32_t n);

 private:
  void one_component(Word* out, std::int32_t n);
  void whole_points(Word* out, std::int32_t points);
  template <int dimension>
  void few_coordinates(Word* out, std::int32_t points);
};

// Words as binary fractions. The serial loops drop the last bit, to have signed words; those on several threads keep
// it.
struct FromFraction {
  static std::int32_t read(std::uint32_t word) { return std::int32_t(word >> 1); }
  static auto line(auto a, auto b) { return scaled(a, b, 0x1p-31); }
  template <class T>
  static Line<T, T> scaled(T a, T b, double unit) {
    return {T((double(b) - double(a)) * unit), a};
  }
};

std::int32_t choose_component(QrngHead& head, const PointData& data, std::uint32_t component, std::int32_t streams);
std::int32_t skip_coordinates(QrngHead& head, const PointData& data, std::uint64_t count);
// The rows that the next points need, for streams without a table of them.
Buffer<std::uint32_t> needed_rows(const QrngHead& head, const PointData& data, std::int32_t n);
// A table with threader_for, if threads pay for so many points and there are any.
ThreaderTable threads_for(std::uint32_t dimension, std::uint32_t points);

// The record of a generator, with room for points of up to max_dimension coordinates. Those of more lie in chunks,
// which Derived knows: chunk_data says where, or has no point if there are none.
template <class Derived, std::uint32_t max_dimension_>
struct QuasiState : Generator {
  static constexpr std::uint32_t max_dimension = max_dimension_, pitch = row_pitch(max_dimension);

  QrngHead head;
  alignas(64) std::uint32_t point[pitch];
  std::uint32_t direction[max_dimension][33];
  alignas(64) std::uint32_t rows[32][pitch];

  PointData data() {
    const PointData in_chunks = static_cast<Derived*>(this)->chunk_data();
    if (in_chunks.point || head.dimension == 0 || head.dimension > max_dimension) return in_chunks;
    return {point, direction[0], std::size(direction[0]), rows[0], pitch};
  }

  // Begins with point 1, the direction numbers being in place.
  void begin(std::uint32_t dimension) {
    head = {1, dimension, QrngHead::whole_points, 0};
    const PointData data = this->data();
    for (std::uint32_t d = 0; d < dimension; ++d) data.point[d] = data.numbers(d)[0];
  }

  std::int32_t leapfrog(std::uint32_t k, std::int32_t streams) {
    const PointData data = this->data();
    return data.point ? choose_component(head, data, k, streams) : RngErrorNull;
  }
  std::int32_t skip(std::uint64_t count, std::int32_t n) {
    const PointData data = this->data();
    if (n < 1) return RngErrorSkipAhead;
    return data.point ? skip_coordinates(head, data, count) : RngErrorNull;
  }

  std::int32_t fill(std::int32_t n, std::uint32_t* r) {
    return fill(
        n, r, [](PointSource& source, std::int32_t count, std::uint32_t* to) { source.generate(to, count); },
        [](std::uint32_t word) { return word; });
  }
  template <class T>
  std::int32_t fill(std::int32_t n, T* r, T a, T b) {
    const auto serial = [=](PointSource& source, std::int32_t count, T* to) {
      convert<FromFraction>(source, count, to, a, b);
    };
    return fill(n, r, serial, FromFraction::scaled(a, b, 0x1p-32));
  }

  bool is_sound() {
    return data().point && (head.component == QrngHead::whole_points || head.component < head.dimension) &&
           head.remaining < head.dimension;
  }

 private:
  template <class T, class Serial, class Number>
  std::int32_t fill(std::int32_t n, T* r, Serial serial, Number number) {
    const std::int64_t end = std::int64_t(head.index) + n;
    if (end < 0 || end > QrngHead::last_index) return RngErrorPeriod;
    if (n <= 0) return RngOk;
    PointData data = this->data();
    if (!data.point) return RngErrorNull;
    Buffer<std::uint32_t> rows;
    if (!data.rows) {
      rows = needed_rows(head, data, n);
      if (!rows) return RngErrorMemory;
      data.rows = rows.get();
    }
    PointSource source{head, data};

    const std::uint32_t dimension = head.dimension;
    const auto first = std::int32_t(std::min(std::uint32_t(n), head.remaining));
    const std::uint32_t points = std::uint32_t(n - first) / dimension;
    const ThreaderTable threads =
        head.component == QrngHead::whole_points ? threads_for(dimension, points) : ThreaderTable{};
    if (threads.threader_for) {
      serial(source, first, r);
      r += first;
      // Each item owns 32 coordinates of all points.
      constexpr std::uint32_t width = 32;
      parallel_for(&threads, (dimension + width - 1) / width, 0, [&](std::int64_t item, std::int64_t) {
        const std::uint32_t from = std::uint32_t(item) * width, count = std::min(width, dimension - from);
        std::uint32_t x[width];
        std::copy_n(data.point + from, count, x);
        for (std::uint32_t p = 0; p < points; ++p) {
          const std::uint32_t* row = data.row(std::countr_one(head.index + p)) + from;
          T* to = r + std::size_t(p) * dimension + from;
          for (std::uint32_t d = 0; d < count; ++d) {
            to[d] = number(x[d]);
            x[d] ^= row[d];
          }
        }
        std::copy_n(x, count, data.point + from);
      });
      head.index += points;
      r += std::size_t(points) * dimension;
      n -= first + std::int32_t(points * dimension);
    }
    serial(source, n, r);
    return RngOk;
  }
};

}  // namespace qor::vs
