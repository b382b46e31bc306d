// Sobol and Niederreiter points.
#include <algorithm>
#include <bit>

#include "support/threader.hpp"
#include "vs/rng/stream.hpp"

using test::append;
using test::Stream;

namespace {

using Seeds = std::vector<std::uint32_t>;

// The caller's own direction numbers.
Seeds own_numbers(std::uint32_t dimension) {
  Seeds w = {dimension, 1, 4};
  std::uint32_t x = 1;
  for (std::uint32_t d = 0; d < dimension; ++d) {
    for (int j = 0; j < 32; ++j) w.push_back(x = x * 69069 + 1);
  }
  return w;
}

// Point i of a stream, from its first points: coordinate d takes in the number of bit j between the points 2^j and 2^j
// - 1.
struct Points {
  std::uint32_t dimension;
  std::vector<Seeds> number;  // [d][j]

  Points(std::uint32_t id, const Seeds& seeds) : dimension(seeds[0]), number(dimension, Seeds(32)) {
    for (int j = 0; j < 32; ++j) {
      // Coordinates of the points 2^j - 1 and 2^j; point 0 is zero.
      const Stream stream(id, seeds);
      const std::uint64_t before = (std::uint64_t(1) << j) - 1;
      Seeds old(dimension);
      if (j > 0) {
        EXPECT_EQ(__kadSkipAheadStream(stream, (before - 1) * dimension), RngOk);
        old = stream.words(int(dimension));
      }
      const Seeds next = stream.words(int(dimension));
      for (std::uint32_t d = 0; d < dimension; ++d) number[d][j] = old[d] ^ next[d];
    }
  }
  std::uint32_t operator()(std::uint32_t i, std::uint32_t d) const {
    std::uint32_t x = 0;
    for (int j = 0; j < 32; ++j) x ^= (i ^ i >> 1) >> j & 1 ? number[d][j] : 0;
    return x;
  }
  Seeds sequence(std::uint32_t first, std::size_t count) const {
    Seeds words;
    for (std::uint32_t i = first; words.size() < count; ++i) {
      for (std::uint32_t d = 0; d < dimension && words.size() < count; ++d) words.push_back((*this)(i, d));
    }
    return words;
  }
};

}  // namespace

TEST(Quasi, KnownPoints) {
  EXPECT_EQ(Stream(BrngSobol, {}).doubles(8),
            (std::vector<double>{0.5, 0.75, 0.25, 0.375, 0.875, 0.625, 0.125, 0.1875}));
  EXPECT_EQ(Stream(BrngSobol, {3}).doubles(9),
            (std::vector<double>{0.5, 0.5, 0.5, 0.75, 0.25, 0.75, 0.25, 0.75, 0.25}));
  EXPECT_EQ(Stream(BrngNiederr, {3}).doubles(15),
            (std::vector<double>{0.5, 0.5, 0.75, 0.75, 0.25, 0.3125, 0.25, 0.75, 0.5625, 0.375, 0.375, 0.875, 0.875,
                                 0.875, 0.125}));
  for (std::uint32_t id : {BrngSobol, BrngNiederr}) {
    const auto one_dimension = Stream(id, {}).words(8);
    for (const Seeds& seeds : {Seeds{0}, Seeds{319}, Seeds{~0u, 5}})
      EXPECT_EQ(Stream(id, seeds).words(8), one_dimension);
  }
  EXPECT_EQ(Stream(BrngSobol, {41, 1, 1, 0}).words(8), Stream(BrngSobol, {}).words(8));
}

// In every coordinate the first 2^m points, point 0 included, fall into different intervals of length 2^-m. For
// Niederreiter points that holds where m is a multiple of the degree of the coordinate's polynomial. It takes a sound
// polynomial of the right degree, and sound numbers.
TEST(Quasi, EachCoordinateIsEvenlySpread) {
  constexpr int polynomials_of_degree[] = {0, 2, 1, 2, 3, 6, 9, 18, 30, 56, 99, 186};
  constexpr int most = 12;
  for (auto [id, dimension] : {std::pair(BrngSobol, 40u), std::pair(BrngNiederr, 318u)}) {
    const auto words = Stream(id, {dimension}).words(int(dimension) * ((1 << most) - 1));
    int degree = 1, left = 2;
    for (std::uint32_t d = 0; d < dimension; ++d, --left) {
      if (left == 0) left = polynomials_of_degree[++degree];
      const int m = id == BrngSobol ? most : most / degree * degree;
      std::vector<bool> hit(1 << m);
      hit[0] = true;
      for (std::size_t i = 0; i < (1u << m) - 1; ++i) hit[words[i * dimension + d] >> (32 - m)] = true;
      ASSERT_EQ(std::count(hit.begin(), hit.end(), true), 1 << m) << id << " " << d;
    }
  }
}

TEST(Quasi, GivesOneSequenceInCallsOfAnyLength) {
  const std::pair<std::uint32_t, Seeds> streams[] = {{BrngSobol, {1}},
                                                     {BrngSobol, {2}},
                                                     {BrngSobol, {3}},
                                                     {BrngSobol, {7}},
                                                     {BrngSobol, {15}},
                                                     {BrngSobol, {16}},
                                                     {BrngSobol, {39}},
                                                     {BrngNiederr, {6}},
                                                     {BrngNiederr, {318}},
                                                     {BrngSobol, own_numbers(45)},
                                                     {BrngNiederr, own_numbers(330)}};
  for (const auto& [id, seeds] : streams) {
    const Points points(id, seeds);
    const Seeds expected = points.sequence(1, 9000);
    const Stream whole(id, seeds), parts(id, seeds), doubles(id, seeds);
    ASSERT_EQ(whole.words(9000), expected) << id << " " << seeds[0];
    Seeds words;
    for (int n = 1; words.size() < 9000; n = n * 2 + 1)
      append(words, parts.words(std::min(n, int(9000 - words.size()))));
    ASSERT_EQ(words, expected) << id << " " << seeds[0];
    EXPECT_EQ(parts.state(), whole.state());
    const auto numbers = doubles.doubles(9000, -1, 3);
    for (int i = 0; i < 9000; ++i) ASSERT_EQ(numbers[i], (expected[i] >> 1) * (4 * 0x1p-31) - 1);
    EXPECT_EQ(doubles.state(), whole.state());
    const auto floats = Stream(id, seeds).floats(9000, -1, 3);
    for (int i = 0; i < 9000; ++i) ASSERT_EQ(floats[i], float(expected[i] >> 1) * (4 * 0x1p-31f) - 1);

    // One point a call.
    const int d = int(seeds[0]);
    const Stream of_words(id, seeds), of_doubles(id, seeds), of_floats(id, seeds);
    for (int i = 0; i + d <= 9000; i += d) {
      const auto point = [=](const auto& all) { return std::vector(all.begin() + i, all.begin() + i + d); };
      ASSERT_EQ(of_words.words(d), point(expected)) << id << " " << d;
      ASSERT_EQ(of_doubles.doubles(d, -1, 3), point(numbers)) << id << " " << d;
      ASSERT_EQ(of_floats.floats(d, -1, 3), point(floats)) << id << " " << d;
    }
  }
}

TEST(Quasi, SkipsCoordinates) {
  for (const Seeds& seeds : {Seeds{3}, own_numbers(45)}) {
    const Seeds all = Stream(BrngSobol, seeds).words(5000);
    for (int begun : {0, 1, 2, 44, 50}) {
      for (std::size_t count : {0, 1, 2, 3, 44, 45, 1000, 3333}) {
        const Stream stream(BrngSobol, seeds);
        stream.words(begun);
        ASSERT_EQ(__kadSkipAheadStream(stream, count), RngOk);
        const auto from = all.begin() + begun + std::ptrdiff_t(count);
        ASSERT_EQ(stream.words(100), Seeds(from, from + 100)) << begun << " " << count;
      }
    }
  }
  const Stream stream(BrngNiederr, {2});
  const std::uint64_t count = 1;
  EXPECT_EQ(__kadBRngNiederrInitStream(BrngSkipAhead, stream, 0, reinterpret_cast<const std::uint32_t*>(&count)),
            RngErrorSkipAhead);
  EXPECT_EQ(__kadSkipAheadStreamEx(stream, 1, &count), RngErrorLongSkipAhead);
}

TEST(Quasi, GivesOneCoordinate) {
  const int one = 0x7FFFFFFF;
  for (auto [id, seeds] : {std::pair(BrngSobol, Seeds{3}), std::pair(BrngNiederr, own_numbers(320))}) {
    const Points points(id, seeds);
    const auto coordinate = [&](std::uint32_t first, std::uint32_t d) {
      Seeds words;
      for (std::uint32_t i = 0; i < 3000; ++i) words.push_back(points(first + i, d));
      return words;
    };
    const Stream stream(id, seeds);
    EXPECT_EQ(__kadLeapfrogStream(stream, 0, 7), RngErrorLeapfrog);
    EXPECT_EQ(__kadLeapfrogStream(stream, seeds[0], one), RngErrorLeapfrog);
    stream.words(2);  // two coordinates of point 1 are out
    const Stream other(stream);
    ASSERT_EQ(__kadLeapfrogStream(other, 2, one), RngOk);
    const int d = int(seeds[0]);  // as many numbers as a point has
    Seeds third = other.words(d);
    append(third, other.words(3000 - d));
    EXPECT_EQ(third, coordinate(1, 2));
    ASSERT_EQ(__kadLeapfrogStream(stream, 0, one), RngOk);
    EXPECT_EQ(stream.words(3000), coordinate(2, 0));
    ASSERT_EQ(__kadLeapfrogStream(stream, 0, one), RngOk);
    ASSERT_EQ(__kadLeapfrogStream(stream, 1, one), RngOk);
    EXPECT_EQ(stream.words(3000), coordinate(3003, 1));
  }
}

TEST(Quasi, EndsWithItsIndex) {
  const Stream stream(BrngSobol, {3});
  const std::uint64_t points = 0xFFFFFFFF - 1 - 10;  // point 1 becomes point 2^32 - 11
  EXPECT_EQ(__kadSkipAheadStream(stream, 3 * (points + 10)), RngErrorSkipAhead);
  ASSERT_EQ(__kadSkipAheadStream(stream, 3 * points), RngOk);
  const std::string before = stream.state();
  std::uint32_t r[11];
  EXPECT_EQ(__kadiBRngSobol(stream, 11, r), RngErrorPeriod);
  EXPECT_EQ(__kadiBRngSobol(stream, -0x7FFFFFFF, r), RngOk);
  EXPECT_EQ(stream.state(), before);
  EXPECT_EQ(__kadiBRngSobol(stream, 10, r), RngOk);
  // Point by point from 2^32 - 7 on: a call ends at most that many points later as it has numbers.
  EXPECT_EQ(__kadiBRngSobol(stream, 2, r), RngOk);
  for (int i = 7; i > 3; --i) EXPECT_EQ(__kadiBRngSobol(stream, 3, r), RngOk);
  EXPECT_EQ(__kadiBRngSobol(stream, 3, r), RngErrorPeriod);

  // The last index, some coordinates of the point being out: no coordinate can be left for the next one.
  const Stream last(BrngSobol, {3});
  ASSERT_EQ(__kadSkipAheadStream(last, 1), RngOk);
  ASSERT_EQ(__kadSkipAheadStream(last, 3 * std::uint64_t(0xFFFFFFFD) + 2), RngOk);
  EXPECT_EQ(__kadiBRngSobol(last, 1, r), RngErrorPeriod);
  EXPECT_EQ(__kadSkipAheadStream(last, 1), RngErrorSkipAhead);
}

TEST(Quasi, TakesTheCallersSobolData) {
  // The built-in data in the caller's words give the built-in points.
  const Seeds expected = Stream(BrngSobol, {5}).words(500);
  const Seeds polynomials = {3, 7, 11, 13}, numbers = {1, 0, 0, 1, 1, 0, 1, 3, 7, 1, 1, 5};
  const auto words = [](Seeds head, const std::vector<Seeds>& parts) {
    for (const Seeds& part : parts) append(head, part);
    return head;
  };
  const Stream form1(BrngSobol, words({5, 1, 1}, {polynomials})), form2(BrngSobol, words({5, 1, 2, 3}, {numbers}));
  const Stream form3(BrngSobol, words({5, 1, 3}, {polynomials, {3}, numbers}));
  for (const Stream* stream : {&form1, &form2, &form3}) EXPECT_EQ(stream->words(500), expected);
  EXPECT_EQ(__kadGetNumChunks(form1), 0);
  EXPECT_EQ(__kadGetNumChunks(form3), 2);
  // Coordinate 0 too, in the place of the others.
  Stream form11(BrngSobol, words({4, 1, 11}, {polynomials, {3}, numbers}));
  const Seeds four = form11.words(400);
  for (std::size_t i = 0; i < 100; ++i) {
    for (std::size_t d = 0; d < 4; ++d) ASSERT_EQ(four[4 * i + d], expected[5 * i + d + 1]);
  }
  // A copy shares the direction numbers and has a point of its own.
  const Stream copy(form3);
  EXPECT_EQ(__kadSearchChunk(copy, 9), __kadSearchChunk(form3, 9));
  EXPECT_NE(__kadSearchChunk(copy, 13), __kadSearchChunk(form3, 13));
  EXPECT_EQ(copy.words(100), form3.words(100));

  // Refused: a degree of 0, one above the numbers at hand, one above the built-in width.
  for (const Seeds& bad :
       {Seeds{2, 1, 1, 1, 0}, Seeds{2, 1, 1, 512, 0}, Seeds{2, 1, 3, 11, 2, 1, 3}, words({3, 1, 2, 1}, {{1, 1}})}) {
    StreamState* stream;
    EXPECT_EQ(__kadNewStreamEx(&stream, BrngSobol, int(bad.size()), bad.data()), RngErrorArgument);
    __kadDeleteStream(&stream);
  }
  // Too few words for their form: the built-in points.
  EXPECT_EQ(Stream(BrngSobol, {5, 1, 3, 3, 7, 11, 13, 3, 1}).words(500), expected);
}

TEST(Quasi, TakesTheCallersNiederreiterPolynomials) {
  EXPECT_EQ(Stream(BrngNiederr, {4, 1, 1, 2, 3, 7, 11}).words(500), Stream(BrngNiederr, {4}).words(500));
  Seeds many = {400, 1, 1};
  many.resize(403, 7);
  const Seeds words = Stream(BrngNiederr, many).words(4000), third = Stream(BrngNiederr, {3}).words(30);
  for (std::size_t i = 0; i < words.size(); ++i) ASSERT_EQ(words[i], third[i / 400 * 3 + 2]);
  const Seeds constant = {2, 1, 1, 3, 1};
  StreamState* stream;
  EXPECT_EQ(__kadNewStreamEx(&stream, BrngNiederr, 5, constant.data()), RngErrorArgument);
  __kadDeleteStream(&stream);
}

TEST(Quasi, CanBeSeededAnew) {
  for (const auto& [id, own] : {std::pair(BrngSobol, own_numbers(3)), std::pair(BrngNiederr, own_numbers(320))}) {
    for (const auto& [before, after] : {std::pair(Seeds{3}, own), std::pair(own, Seeds{3}), std::pair(own, Seeds{2})}) {
      const Stream stream(id, before);
      stream.words(1);
      const auto seed = [&](const Seeds& words) {
        return stream.generator().InitStream(BrngSeed, stream, int(words.size()), words.data());
      };
      ASSERT_EQ(seed(after), RngOk);
      EXPECT_EQ(stream.words(1000), Stream(id, after).words(1000)) << id << ' ' << before[0] << ' ' << after[0];
      // Refused, it has no points.
      std::uint32_t r[3];
      EXPECT_EQ(seed({3, 1, 1, 7, 1, 1}), RngErrorArgument);
      EXPECT_EQ(stream.generator().iBRng(stream, 3, r), RngErrorNull);
    }
  }
}

// Enough coordinates for threads. They give the same words, and numbers that keep the words' last bit.
TEST(Quasi, OnThreads) {
  const std::uint32_t dimension = 1000;
  const int before = 17, n = int(dimension) * 70 + 3;
  for (std::uint32_t id : {BrngSobol, BrngNiederr}) {
    const Stream stream(id, own_numbers(dimension)), doubles(stream), floats(stream);
    const Seeds all = Points(id, own_numbers(dimension)).sequence(1, std::size_t(before + n + 500));
    for (const Stream* s : {&stream, &doubles, &floats}) s->words(before);
    const Seeds words(all.begin() + before, all.begin() + before + n), rest(all.begin() + before + n, all.end());
    EXPECT_EQ(stream.words(n), words);
    EXPECT_EQ(stream.words(500), rest);
    const auto d = doubles.doubles(n, 0, 2);
    const auto f = floats.floats(n, 0, 2);
    const bool threaded = qor_serv_threader_table()->threader_get_num_threads_limit() > 1;
    for (int i = int(dimension) - before; i < n - 100; ++i) {
      ASSERT_EQ(d[i], threaded ? words[i] * 0x1p-31 : (words[i] >> 1) * 0x1p-30) << i;
      ASSERT_EQ(f[i], threaded ? float(words[i]) * 0x1p-31f : float(words[i] >> 1) * 0x1p-30f) << i;
    }
    EXPECT_EQ(doubles.words(500), rest);
    EXPECT_EQ(floats.words(500), rest);
  }
}

TEST(Quasi, SaysWhenItsDataAreGone) {
  // Up to 40 coordinates have room in the record too, but those of the caller's numbers don't lie there.
  for (std::uint32_t dimension : {30, 50}) {
    const Stream stream(BrngSobol, own_numbers(dimension));
    for (std::uint32_t chunk : {9, 13}) {
      __kadDeleteChunksById(stream, chunk);
      std::uint32_t r[50];
      for (const int n : {10, int(dimension)}) EXPECT_EQ(__kadiBRngSobol(stream, n, r), RngErrorNull) << dimension;
      EXPECT_EQ(__kadSkipAheadStream(stream, 1), RngErrorNull) << dimension;
      EXPECT_EQ(__kadLeapfrogStream(stream, 1, 0x7FFFFFFF), RngErrorNull) << dimension;
    }
  }
}
