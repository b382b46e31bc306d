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
  const std::uint32_t* rows;  // and at rows[j * pitch + d]; null where there is no such table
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
  // The next n words, for streams of one coordinate and for points of fewer than `few`, with a table of rows.
  static constexpr std::uint32_t few = 16;
  void generate(Word* out, std::int32_t n);

  // Coordinates of the current point still to come.
  std::uint32_t left() const { return head.remaining > 0 ? head.remaining : head.dimension; }
  // Writes number(word) for n of them, at least one. With the last one the next point begins.
  template <class T, class Number>
  void from_point(std::int32_t n, T* r, Number number) {
    const std::uint32_t before = left();
    const Word* words = data.point + (head.dimension - before);
    for (std::int32_t i = 0; i < n; ++i) r[i] = number(words[i]);
    head.remaining = before - std::uint32_t(n);
    if (head.remaining == 0) advance();
  }

 private:
  void advance() {
    const int bit = std::countr_one(head.index++);
    const std::uint32_t dimension = head.dimension;
    Word* point = data.point;
    if (data.rows) {
      const Word* row = data.row(bit);
#pragma GCC ivdep
      for (std::uint32_t d = 0; d < dimension; ++d) point[d] ^= row[d];
    } else {
      for (std::uint32_t d = 0; d < dimension; ++d) point[d] ^= data.numbers(d)[bit];
    }
  }
  void one_component(Word* out, std::int32_t n);
  template <int dimension>
  void whole_points(Word* out, std::int32_t points);
};

// Words as binary fractions. The serial loops drop the last bit, to have signed words; those on several threads keep
// it.
struct ShortFraction {
  static std::int32_t read(std::uint32_t word) { return std::int32_t(word >> 1); }
  static auto line(auto a, auto b) { return scaled(a, b, 0x1p-31); }
  template <class T>
  static Line<T, T> scaled(T a, T b, double unit) {
    return {T((double(b) - double(a)) * unit), a};
  }
};

std::int32_t choose_component(QrngHead& head, const PointData& data, std::uint32_t component, std::int32_t streams);
std::int32_t skip_coordinates(QrngHead& head, const PointData& data, std::uint64_t count);
// The rows that so many points need, for streams without a table of them, and how many points are worth one.
constexpr std::uint32_t worth_rows = 8;
Buffer<std::uint32_t> needed_rows(const QrngHead& head, const PointData& data, std::uint32_t points);
// A table with threader_for, if threads pay for so many points and there are any.
ThreaderTable threads_for(std::uint32_t dimension, std::uint32_t points);

// The record of a generator, with room for points of up to max_dimension coordinates. Others lie in chunks. Derived
// knows which: data() says where they are.
template <class Derived, std::uint32_t max_dimension_>
struct QuasiState : Generator {
  static constexpr std::uint32_t max_dimension = max_dimension_, pitch = row_pitch(max_dimension);

  QrngHead head;
  alignas(64) std::uint32_t point[pitch];
  std::uint32_t direction[max_dimension][33];
  alignas(64) std::uint32_t rows[32][pitch];

  PointData data_in_record() {
    if (head.dimension == 0 || head.dimension > max_dimension) return {};
    return {point, direction[0], std::size(direction[0]), rows[0], pitch};
  }

  // Begins with point 1, the direction numbers being in place.
  void begin(std::uint32_t dimension) {
    head = {1, dimension, QrngHead::whole_points, 0};
    const PointData data = derived().data();
    for (std::uint32_t d = 0; d < dimension; ++d) data.point[d] = data.numbers(d)[0];
  }

  std::int32_t leapfrog(std::uint32_t k, std::int32_t streams) {
    const PointData data = derived().data();
    return data.point ? choose_component(head, data, k, streams) : RngErrorNull;
  }
  std::int32_t skip(std::uint64_t count, std::int32_t n) {
    const PointData data = derived().data();
    if (n < 1) return RngErrorSkipAhead;
    return data.point ? skip_coordinates(head, data, count) : RngErrorNull;
  }

  // Writes n words, or n numbers between a and b if these are given.
  template <class T, class... Ends>
  std::int32_t fill(std::int32_t n, T* r, Ends... ends) {
    if (!is_next_point_in_record(n)) return fill_any(n, r, ends...);
    const auto number = conversion(ends...);
    const std::uint32_t* row = rows[std::countr_one(head.index++)];
    const std::size_t dimension = head.dimension;
#pragma GCC ivdep
    for (std::size_t d = 0; d < dimension; ++d) {
      const std::uint32_t word = point[d];
      r[d] = number(word);
      point[d] = word ^ row[d];
    }
    return RngOk;
  }

  bool is_sound() {
    return derived().data().point && (head.component == QrngHead::whole_points || head.component < head.dimension) &&
           head.remaining < head.dimension;
  }

 private:
  Derived& derived() { return static_cast<Derived&>(*this); }

  // Whether n numbers are one whole point, as a simulation's loop asks for, and the record has all that it takes. A
  // Sobol stream whose numbers were in chunks has zeros there.
  bool is_next_point_in_record(std::int32_t n) const {
    const auto dimension = std::uint32_t(n);
    return dimension == head.dimension && dimension - 1 < max_dimension && head.remaining == 0 &&
           head.component == QrngHead::whole_points && head.index <= QrngHead::last_index - dimension && !Chunks &&
           direction[0][0] != 0;
  }

  static auto conversion() {
    return [](std::uint32_t word) { return word; };
  }
  static auto conversion(auto a, auto b) {
    return [line = ShortFraction::line(a, b)](std::uint32_t word) { return line(ShortFraction::read(word)); };
  }

  [[gnu::noinline]] std::int32_t fill_any(std::int32_t n, std::uint32_t* r) {
    return fill_any(n, r, conversion(), conversion(),
                    [](PointSource& source, std::int32_t count, std::uint32_t* to) { source.generate(to, count); });
  }
  template <class T>
  [[gnu::noinline]] std::int32_t fill_any(std::int32_t n, T* r, T a, T b) {
    return fill_any(
        n, r, conversion(a, b), ShortFraction::scaled(a, b, 0x1p-32),
        [=](PointSource& source, std::int32_t count, T* to) { convert<ShortFraction>(source, count, to, a, b); });
  }

  // `number` makes a number of a word, `threaded_number` does so on threads, and `serial` writes n numbers where
  // PointSource::generate is faster than one point after the other.
  template <class T, class Number, class ThreadedNumber, class Serial>
  std::int32_t fill_any(std::int32_t n, T* r, Number number, ThreadedNumber threaded_number, Serial serial) {
    const std::int64_t end = std::int64_t(head.index) + n;
    if (end < 0 || end > QrngHead::last_index) return RngErrorPeriod;
    if (n <= 0) return RngOk;
    PointData data = derived().data();
    if (!data.point) return RngErrorNull;
    PointSource source{head, data};
    if (head.component != QrngHead::whole_points) {
      serial(source, n, r);
      return RngOk;
    }

    // Up to n coordinates of the current point.
    const auto take = [&](std::uint32_t most) {
      const auto count = std::int32_t(std::min(std::uint32_t(n), most));
      source.from_point(count, r, number);
      r += count;
      n -= count;
    };
    if (std::uint32_t(n) <= source.left()) {
      take(source.left());
      return RngOk;
    }
    const std::uint32_t dimension = head.dimension, begun = head.remaining;
    const std::uint32_t points = (std::uint32_t(n) - begun) / dimension;
    const ThreaderTable threads = threads_for(dimension, points);
    Buffer<std::uint32_t> rows;
    if (!data.rows && (points >= worth_rows || threads.threader_for)) {
      rows = needed_rows(head, data, points);
      if (!rows) return RngErrorMemory;
      data.rows = rows.get();
    }
    if (begun > 0) take(begun);
    if (threads.threader_for) {
      on_threads(threads, data, points, r, threaded_number);
      r += std::size_t(points) * dimension;
      n -= std::int32_t(points * dimension);
    } else if (points > 2 && dimension < PointSource::few && data.rows) {
      serial(source, n, r);
      return RngOk;
    }
    while (n > 0) take(source.left());
    return RngOk;
  }

  // Each item owns 32 coordinates of all points.
  template <class T, class Number>
  void on_threads(const ThreaderTable& threads, const PointData& data, std::uint32_t points, T* r, Number number) {
    constexpr std::uint32_t width = 32;
    const std::uint32_t dimension = head.dimension;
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
  }
};

}  // namespace qor::vs
