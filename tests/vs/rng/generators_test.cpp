// The pseudo-random generators: published numbers, one sequence however it is asked for, numbers between a and b,
// leapfrog and skip-ahead.
#include <cmath>
#include <functional>
#include <numeric>
#include <random>
#include <sstream>

#include "vs/rng/generator.hpp"
#include "vs/rng/stream.hpp"

using test::append;
using test::Stream;

namespace {

constexpr std::uint32_t wh_last = BrngWH + 272, mt2203_last = BrngMT2203 + 6023;

// Words to numbers, as plain arithmetic. A generator's words of one output lie side by side.
using Words = const std::uint32_t*;
double from_zero(double u, double unit, double a, double b) { return u * ((b - a) * unit) + a; }
double from_middle(double u, double a, double b) { return u * ((b - a) * 0x1p-32) + (a + b) * 0.5; }
float from_middle_f(std::uint32_t u, float a, float b) {
  const float scale = float((double(b) - a) * 0x1p-32), middle = float((double(a) + b) * 0.5);
  return float(std::int32_t(u)) * scale + middle;
}
std::uint64_t wide(Words w) { return w[0] | std::uint64_t(w[1]) << 32; }

struct Generator {
  const char* name;
  std::uint32_t id;
  std::function<double(Words, double a, double b)> to_double;
  std::function<float(Words, float a, float b)> to_float;
  int leapfrog, skip, long_skip;  // statuses
};

// Floats by way of double.
auto rounded(double unit) {
  return [=](Words w, float a, float b) { return float(from_zero(w[0], unit, a, b)); };
}
auto scaled(double unit) {
  return [=](Words w, double a, double b) { return from_zero(w[0], unit, a, b); };
}
double middle(Words w, double a, double b) { return from_middle(std::int32_t(w[0]), a, b); }
float middle_f(Words w, float a, float b) { return from_middle_f(w[0], a, b); }

const Generator generators[] = {
    {"MCG31M1", BrngMCG31M1, scaled(1.0 / 0x7FFFFFFF), rounded(1.0 / 0x7FFFFFFF), 0, 0, -1004},
    {"R250", BrngR250, scaled(0x1p-32), rounded(0x1p-32), -1002, -1003, -1004},
    {"MRG32K3A", BrngMRG32K3A, scaled(1.0 / 4294967087), rounded(1.0 / 4294967087), -1002, 0, 0},
    {"MCG59", BrngMCG59, [](Words w, double a, double b) { return from_zero(double(wide(w)), 0x1p-59, a, b); },
     [](Words w, float a, float b) { return float(from_zero(double(wide(w)), 0x1p-59, a, b)); }, 0, 0, -1004},
    {"MT19937", BrngMT19937, scaled(0x1p-32),
     [](Words w, float a, float b) { return float(w[0]) * ((b - a) * 0x1p-32f) + a; }, -1002, 0, -1004},
    {"MT2203", mt2203_last, scaled(0x1p-32),
     [](Words w, float a, float b) { return float(w[0] * (double(b - a) * 0x1p-32) + a); }, -1002, -1003, -1004},
    {"SFMT19937", BrngSFMT19937, middle, middle_f, -1002, 0, -1004},
    {"ARS5", BrngARS5, middle, middle_f, -1002, 0, 0},
    {"PHILOX4X32X10", BrngPHILOX4X32X10, middle, middle_f, -1002, 0, 0},
};

std::ostream& operator<<(std::ostream& out, const Generator& g) { return out << g.name; }

class Generators : public testing::TestWithParam<Generator> {
  void SetUp() override {
    if (!test::runs_here(GetParam().id)) GTEST_SKIP();
  }
};
INSTANTIATE_TEST_SUITE_P(All, Generators, testing::ValuesIn(generators),
                         [](const auto& info) { return std::string(info.param.name); });

std::vector<std::uint32_t> drop(const std::vector<std::uint32_t>& all, std::size_t words) {
  return {all.begin() + std::ptrdiff_t(words), all.end()};
}

}  // namespace

TEST_P(Generators, GiveOneSequenceInCallsOfAnyLength) {
  const int lengths[] = {1, 2, 3, 5, 0, 16, 31, 620, 624, 625, 7, 628, 1023, 2049, 3, 4099};
  const int total = std::accumulate(std::begin(lengths), std::end(lengths), 0);
  const auto expected = Stream(GetParam().id).words(total);
  const Stream stream(GetParam().id);
  std::vector<std::uint32_t> words;
  for (int n : lengths) append(words, stream.words(n));
  EXPECT_EQ(words, expected);
}

TEST_P(Generators, TurnWordsIntoNumbersBetweenTwo) {
  const int size = Stream(GetParam().id).generator().WordSize / 4;
  const std::pair<float, float> intervals[] = {{0, 1}, {-1, 1}, {2.7f, 3.1f}, {5, -3}, {0x1p-30f, 1}};
  for (auto [a, b] : intervals) {
    for (int n : {1, 9, 5000}) {
      const Stream stream(GetParam().id);
      stream.words(n == 9 ? 0 : 13);
      const Stream same(stream), same_again(stream);
      const auto words = stream.words(n);
      const auto doubles = same.doubles(n, a, b);
      const auto floats = same_again.floats(n, a, b);
      for (int i = 0; i < n; ++i) {
        ASSERT_EQ(doubles[i], GetParam().to_double(&words[i * size], a, b)) << i;
        ASSERT_EQ(floats[i], GetParam().to_float(&words[i * size], a, b)) << i;
      }
      EXPECT_EQ(same.state(), stream.state());
      EXPECT_EQ(same_again.state(), stream.state());
    }
  }
}

TEST_P(Generators, AnswerActionsAndEmptyCalls) {
  const Stream stream(GetParam().id);
  stream.words(3);
  const std::string before = stream.state();
  const std::uint64_t zero[2] = {};
  const auto init = stream.generator().InitStream;
  EXPECT_EQ(__kadLeapfrogStream(stream, 0, 1), GetParam().leapfrog);
  EXPECT_EQ(__kadSkipAheadStream(stream, 0), GetParam().skip);
  EXPECT_EQ(__kadSkipAheadStreamEx(stream, 2, zero), GetParam().long_skip);
  EXPECT_EQ(init(4, stream, 0, nullptr), RngErrorAction);
  EXPECT_EQ(init(-1, stream, 0, nullptr), RngErrorAction);
  EXPECT_EQ(__kadLeapfrogStream(stream, 0, 0), RngErrorStreamCount);
  EXPECT_EQ(__kadLeapfrogStream(stream, 0, -1), RngErrorStreamCount);
  for (int n : {0, -1, -2147483647}) {
    EXPECT_EQ(stream.generator().iBRng(stream, n, nullptr), RngOk);
    EXPECT_EQ(stream.generator().dBRng(stream, n, nullptr, 0, 1), RngOk);
    EXPECT_EQ(stream.generator().sBRng(stream, n, nullptr, 0, 1), RngOk);
  }
  EXPECT_EQ(stream.state(), before);
}

TEST_P(Generators, SkipAheadAsFarAsNumbersAreDropped) {
  if (GetParam().skip != RngOk) return;
  const std::size_t size = std::size_t(Stream(GetParam().id).generator().WordSize) / 4;
  const std::uint64_t counts[] = {1, 2, 3, 4, 5, 619, 624, 625, 1000, 1249, 19967, 19968, 50001, 50002, 50003};
  for (int begun : {0, 1, 2, 7, 640}) {
    const Stream start(GetParam().id);
    start.words(begun);
    const auto all = Stream(start).words(50100);
    for (std::uint64_t count : counts) {
      const Stream stream(start);
      ASSERT_EQ(__kadSkipAheadStream(stream, count), RngOk);
      const auto words = stream.words(90);
      ASSERT_TRUE(std::equal(words.begin(), words.end(), all.begin() + std::ptrdiff_t(count * size))) << count;
    }
  }
}

// Two ways to the same place, one of them beyond what can be counted out.
TEST_P(Generators, SkipAheadFar) {
  if (GetParam().skip != RngOk) return;
  const std::uint64_t steps[] = {0x1FFFFF, 0x200000, 123456789012345, 0xFFFFFFFFFFFFFFF0};
  for (std::uint64_t count : steps) {
    const Stream once(GetParam().id), twice(once);
    ASSERT_EQ(__kadSkipAheadStream(once, count), RngOk);
    ASSERT_EQ(__kadSkipAheadStream(twice, count / 2), RngOk);
    twice.words(5);
    ASSERT_EQ(__kadSkipAheadStream(twice, count - count / 2 - 5), RngOk);
    EXPECT_EQ(once.words(700), twice.words(700)) << count;
  }
}

TEST_P(Generators, SkipAheadByCountsOfSeveralWords) {
  if (GetParam().long_skip != RngOk) return;
  const Stream start(GetParam().id);
  start.words(1);
  const auto skipped = [&](std::vector<std::uint64_t> count) {
    const Stream stream(start);
    EXPECT_EQ(__kadSkipAheadStreamEx(stream, int(count.size()), count.data()), RngOk);
    return stream.words(20);
  };
  Stream plain(start);
  __kadSkipAheadStream(plain, 77);
  const auto expected = plain.words(20);
  EXPECT_EQ(skipped({77}), expected);
  EXPECT_EQ(skipped({77, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}), expected);
  // 2^(64 k + 1) + 5 as a quarter of that power four times and 5. Of the counters' skips only three words are read.
  for (int k = 1; k <= (GetParam().id == BrngMRG32K3A ? 3 : 2); ++k) {
    std::vector<std::uint64_t> whole(k + 1), quarter(k);
    whole[0] = 5, whole[k] = 2, quarter[k - 1] = std::uint64_t(1) << 63;
    const Stream steps(start);
    for (int i = 0; i < 4; ++i) {
      k == 1 ? __kadSkipAheadStream(steps, quarter[0]) : __kadSkipAheadStreamEx(steps, k, quarter.data());
    }
    steps.words(5);
    EXPECT_EQ(skipped(whole), steps.words(20)) << k;
  }
}

TEST_P(Generators, LeapfrogInTurns) {
  if (GetParam().leapfrog != RngOk) return;
  const std::size_t size = std::size_t(Stream(GetParam().id).generator().WordSize) / 4;
  const auto all = Stream(GetParam().id).words(300);
  for (std::uint32_t k : {0u, 1u, 2u}) {
    const Stream stream(GetParam().id);
    ASSERT_EQ(__kadLeapfrogStream(stream, k, 3), RngOk);
    const auto words = stream.words(100);
    for (std::size_t i = 0; i < words.size(); ++i) {
      ASSERT_EQ(words[i], all[(3 * (i / size) + k) * size + i % size]);
    }
  }
}

// Published numbers and plain recurrences ---------------------------------------------------------------------------

TEST(KnownNumbers, Twisters) {
  EXPECT_EQ(Stream(BrngMT19937, {0x123, 0x234, 0x345, 0x456}).words(5),
            (std::vector<std::uint32_t>{1067595299, 955945823, 477289528, 4107218783, 4228976476}));
  EXPECT_EQ(Stream(BrngSFMT19937, {0x1234, 0x5678, 0x9abc, 0xdef0}).words(10),
            (std::vector<std::uint32_t>{2920711183, 3885745737, 3501893680, 856470934, 1421864068, 277361036,
                                        1518638004, 2328404353, 3355513634, 64329189}));
  for (std::uint32_t id : {std::uint32_t(BrngMT19937), std::uint32_t(BrngSFMT19937), mt2203_last}) {
    EXPECT_EQ(Stream(id, {}).words(10), Stream(id, {1}).words(10));
    std::vector<std::uint32_t> key(1001, 5);
    const auto words = Stream(id, key).words(10);
    key[1000] = 6;
    EXPECT_NE(Stream(id, key).words(10), words);
  }
}

TEST(KnownNumbers, MT19937StandsAsTheStandardLibraryHasIt) {
  const Stream stream(BrngMT19937, {99});
  std::ostringstream state;
  const auto* words = reinterpret_cast<const std::uint32_t*>(stream.get() + 1);
  for (int i = 0; i < 624; ++i) state << words[i] << ' ';
  std::istringstream input(state.str() + "624");
  std::mt19937 expected;
  input >> expected;
  for (std::uint32_t word : stream.words(100000)) ASSERT_EQ(word, expected());
}

// A call for more than a block leaves the last words that it took.
TEST(KnownNumbers, TwistersKeepTheirLastWords) {
  for (auto [n, first] : {std::pair(624, 0), std::pair(628, 4), std::pair(5000, 4376)}) {
    const Stream stream(BrngSFMT19937, {3});
    const auto words = stream.words(n);
    EXPECT_EQ(std::memcmp(stream.get() + 1, &words[first], 624 * 4), 0) << n;
  }
  for (int n : {624, 625, 5000}) {
    // The index stands behind the block.
    const Stream stream(BrngMT19937, {3}), steps(stream);
    stream.words(1);
    stream.words(n);
    EXPECT_EQ(reinterpret_cast<const std::int32_t*>(stream.get() + 1)[624], n == 624 ? 1 : 624);
    steps.words(n + 1 - 624);
    steps.words(624);
    EXPECT_EQ(steps.words(2000), stream.words(2000));
  }
}

TEST(KnownNumbers, MT2203MembersHaveTheirOwnRecurrence) {
  struct Row {
    std::uint32_t member, matrix, b, c;
  };
  for (Row row : {Row{0, 0xAF81055F, 0xDD7EEF80, 0xEFD78000}, Row{2, 0x92F70739, 0x656D7780, 0xEFC50000}}) {
    const Stream stream(BrngMT2203 + row.member, {5});
    const auto* seeded = reinterpret_cast<const std::uint32_t*>(stream.get() + 1);
    std::vector<std::uint32_t> x(seeded, seeded + 69), expected;
    for (int i = 0; i < 1000; ++i) {
      const std::uint32_t mixed = (x[i] & ~0x1Fu) | (x[i + 1] & 0x1F);
      x.push_back(x[i + 34] ^ mixed >> 1 ^ (mixed & 1 ? row.matrix : 0));
      std::uint32_t y = x.back();
      y ^= y >> 12;
      y ^= y << 7 & row.b;
      y ^= y << 15 & row.c;
      expected.push_back(y ^ y >> 18);
    }
    EXPECT_EQ(stream.words(1000), expected);
  }
}

TEST(KnownNumbers, Philox) {
  const auto block = [](std::vector<std::uint32_t> key_and_counter) {
    return Stream(BrngPHILOX4X32X10, key_and_counter).words(4);
  };
  EXPECT_EQ(block({}), (std::vector<std::uint32_t>{0x6627e8d5, 0xe169c58d, 0xbc57ac4c, 0x9b00dbd8}));
  EXPECT_EQ(block({~0u, ~0u, ~0u, ~0u, ~0u, ~0u}),
            (std::vector<std::uint32_t>{0x408f276d, 0x41c83b0e, 0xa20bc7c6, 0x6d5451fd}));
  EXPECT_EQ(block({0xa4093822, 0x299f31d0, 0x243f6a88, 0x85a308d3, 0x13198a2e, 0x03707344}),
            (std::vector<std::uint32_t>{0xd16cfe09, 0x94fdcceb, 0x5001e420, 0x24126ea1}));
}

TEST(KnownNumbers, CountersCarry) {
  for (auto [id, key] : {std::pair(BrngPHILOX4X32X10, 2), std::pair(BrngARS5, 4)}) {
    if (!test::runs_here(id)) continue;
    std::vector<std::uint32_t> seeds(key, 9), next(key, 9), wrapped(key, 9);
    append(seeds, {0xFFFFFFFE, ~0u, 5, 0});
    append(next, {0, 0, 6, 0});
    EXPECT_EQ(drop(Stream(id, seeds).words(200), 8), Stream(id, next).words(192));
    seeds.resize(key);
    append(seeds, {~0u, ~0u, ~0u, ~0u});
    EXPECT_EQ(drop(Stream(id, seeds).words(8), 4), Stream(id, wrapped).words(4));
  }
}

TEST(KnownNumbers, Ars5IsFiveRoundsOfAes) {
  if (!test::runs_here(BrngARS5)) GTEST_SKIP();
  using Bytes = std::array<std::uint8_t, 16>;
  const auto doubled = [](std::uint8_t x) { return std::uint8_t(x << 1 ^ (x >> 7) * 0x1B); };
  const auto product = [&](std::uint8_t a, std::uint8_t b) {
    std::uint8_t sum = 0;
    for (; b; b >>= 1, a = doubled(a)) sum ^= b & 1 ? a : 0;
    return sum;
  };
  const auto substitute = [&](std::uint8_t x) {
    std::uint8_t inverse = 1;
    for (int i = 0; i < 254; ++i) inverse = product(inverse, x);
    const auto rotated = [=](int k) { return inverse << k | inverse >> (8 - k); };
    return std::uint8_t(inverse ^ rotated(1) ^ rotated(2) ^ rotated(3) ^ rotated(4) ^ 0x63);
  };
  std::uint64_t key[2] = {0x0123456789ABCDEF, 0xFEDCBA9876543210}, counter[2] = {42, 7};
  std::vector<std::uint32_t> seeds(8);
  std::memcpy(seeds.data(), key, 16);
  std::memcpy(&seeds[4], counter, 16);
  Bytes x;
  const auto add_key = [&] {
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(key);
    for (int i = 0; i < 16; ++i) x[i] ^= bytes[i];
    key[0] += 0x9E3779B97F4A7C15;
    key[1] += 0xBB67AE8584CAA73B;
  };
  std::memcpy(x.data(), counter, 16);
  add_key();
  for (int round = 1; round <= 5; ++round) {
    Bytes y;
    for (int i = 0; i < 16; ++i) y[i] = substitute(x[(i + 4 * (i % 4)) % 16]);
    for (int i = 0; i < 16; ++i) {
      const auto in_column = [&](int k) { return y[i / 4 * 4 + (i + k) % 4]; };
      x[i] = round == 5 ? y[i] : doubled(y[i]) ^ product(in_column(1), 3) ^ in_column(2) ^ in_column(3);
    }
    add_key();
  }
  std::vector<std::uint32_t> expected(4);
  std::memcpy(expected.data(), x.data(), 16);
  EXPECT_EQ(Stream(BrngARS5, seeds).words(4), expected);
}

TEST(KnownNumbers, Mrg32k3a) {
  const double published[] = {0.12701112204657714, 0.3185275653967945, 0.3091860155832701, 0.8258468629271136,
                              0.2216299157820229};
  const auto words = Stream(BrngMRG32K3A, std::vector<std::uint32_t>(6, 12345)).words(5);
  for (int i = 0; i < 5; ++i) EXPECT_NEAR(words[i] / 4294967088.0, published[i], 1e-15);
  const std::uint32_t m1 = 4294967087, m2 = 4294944443;
  EXPECT_EQ(Stream(BrngMRG32K3A, {m1, m1, m1, m2, m2, m2}).state(), Stream(BrngMRG32K3A, {0, 0, 0, 0, 0, 0}).state());
  // Equal recurrences give 0, not the modulus.
  std::int64_t x[3] = {1, 2, 3}, y[3] = {4, 5, 6};
  for (std::uint32_t word : Stream(BrngMRG32K3A, {1, 2, 3, 4, 5, 6}).words(10000)) {
    const std::int64_t p = ((1403580 * x[1] - 810728 * x[0]) % m1 + m1) % m1;
    const std::int64_t q = ((527612 * y[2] - 1370589 * y[0]) % m2 + m2) % m2;
    x[0] = x[1], x[1] = x[2], x[2] = p;
    y[0] = y[1], y[1] = y[2], y[2] = q;
    ASSERT_EQ(word, p >= q ? p - q : p - q + m1);
  }
}

TEST(KnownNumbers, Multiplicative) {
  std::uint64_t x = 1;
  for (std::uint32_t word : Stream(BrngMCG31M1, {}).words(10000)) {
    ASSERT_EQ(word, x);
    x = x * 1132489760 % 0x7FFFFFFF;
  }
  for (std::uint32_t seed : {0u, 0x7FFFFFFFu, 0xFFFFFFFEu, 0xFFFFFFFFu, 0x80000000u}) {
    EXPECT_EQ(Stream(BrngMCG31M1, {seed}).words(1)[0], 1u);
  }
  x = 1;
  const auto words = Stream(BrngMCG59, {0, 0x08000000}).words(10000);
  for (std::size_t i = 0; i < words.size(); i += 2) {
    ASSERT_EQ(wide(&words[i]), x);
    x = x * 302875106592253 % (std::uint64_t(1) << 59);
  }
  EXPECT_EQ(Stream(BrngMCG59, {~0u, ~0u}).doubles(1)[0], 1.0);
}

TEST(KnownNumbers, R250) {
  std::vector<std::uint32_t> seeds(250);
  for (std::size_t i = 0; i < 250; ++i) seeds[i] = std::uint32_t(i * i * 0x9E3779B9);
  auto x = seeds;
  for (std::size_t i = 0; i < 3000; ++i) x.push_back(x[i] ^ x[i + 103]);
  EXPECT_EQ(Stream(BrngR250, seeds).words(3000), drop(x, 250));
  // From one seed word.
  const Stream stream(BrngR250, {0});
  const auto* buffer = reinterpret_cast<const std::uint32_t*>(stream.get() + 1);
  EXPECT_EQ(buffer[0], 69069u);
  EXPECT_EQ(buffer[3] >> 31, 1u);
  EXPECT_EQ(buffer[10] >> 30, 1u);
  EXPECT_EQ(buffer[220], 1u);
}

TEST(WichmannHill, GivesFractionsOfFourRemainders) {
  const Stream stream(BrngWH, {});
  EXPECT_EQ(stream.words(3), (std::vector<std::uint32_t>{1, 1, 1, 1, 125, 117, 127, 126, 15625, 13689, 16129, 15876}));
  // The sum's order depends on the length of the call.
  EXPECT_EQ(Stream(BrngWH, {}).doubles(7)[2], 0x1.df3e257969b14p-9);
  EXPECT_EQ(Stream(BrngWH, {}).doubles(8)[2], 0x1.df3e257969b15p-9);
  const Stream old(276, {3, 4, 5, 6}), same(wh_last, {3, 4, 5, 6});
  const auto words = old.words(20000);
  EXPECT_EQ(words, same.words(20000));
  const std::uint64_t g[] = {126, 127, 125, 124}, m[] = {16766363, 16766359, 16766327, 16766231};
  std::uint64_t x[] = {3, 4, 5, 6};
  for (std::size_t i = 0; i < words.size(); ++i) {
    ASSERT_EQ(words[i], x[i % 4]);
    x[i % 4] = x[i % 4] * g[i % 4] % m[i % 4];
  }
  // Floats take the width of the interval in single precision.
  const Stream floats(wh_last, {3, 4, 5, 6}), doubles(wh_last, {3, 4, 5, 6});
  const auto r = floats.floats(3000, 0x1p-30f, 1);
  const auto unit = doubles.doubles(3000);
  for (std::size_t i = 0; i < r.size(); ++i) ASSERT_EQ(r[i], float(unit[i] + 0x1p-30));
}

// Distributions draw in blocks, up to the greatest count.
TEST(Blocks, EndWithTheLastNumber) {
  std::int32_t end = 0;
  qor::vs::in_blocks<512>(INT32_MAX, [&](std::int32_t first, std::int32_t count) {
    ASSERT_EQ(first, end);
    end += count;
  });
  EXPECT_EQ(end, INT32_MAX);
}

TEST(WichmannHill, SkipsAndLeapfrogs) {
  const auto all = Stream(BrngWH + 5).words(600);
  const Stream skipped(BrngWH + 5), turn(BrngWH + 5);
  __kadSkipAheadStream(skipped, 41);
  EXPECT_EQ(skipped.words(100), std::vector(all.begin() + 4 * 41, all.begin() + 4 * 141));
  __kadLeapfrogStream(turn, 2, 5);
  const auto words = turn.words(100);
  for (std::size_t i = 0; i < words.size(); ++i) ASSERT_EQ(words[i], all[4 * (5 * (i / 4) + 2) + i % 4]);
  EXPECT_EQ(__kadSkipAheadStreamEx(turn, 0, nullptr), RngErrorLongSkipAhead);
}

// A processor without the instructions of a generator gets a status.
TEST(Hardware, IsAskedForFirst) {
  const Stream ars5(BrngARS5), trng(BrngTRNG);
  const int aes = __kadCPUisAES() ? RngOk : RngErrorNoAes, rdrand = __kadCPUisRDRAND() ? RngOk : RngErrorNoHardware;
  std::uint32_t word;
  EXPECT_EQ(__kadiBRngARS5(ars5, 1, &word), aes);
  EXPECT_EQ(__kadSkipAheadStream(ars5, 1), aes);
  EXPECT_EQ(__kadiBRngTRNG(trng, 1, &word), rdrand);
}

TEST(Hardware, DrawsWords) {
  if (!test::runs_here(BrngTRNG)) GTEST_SKIP();
  const Stream stream(BrngTRNG, {0, 3});
  EXPECT_EQ(reinterpret_cast<const std::uint32_t*>(stream.get() + 1)[1], 3u);
  EXPECT_NE(stream.words(5), stream.words(5));
  double sum = 0;
  for (double x : stream.doubles(10000, 2, 4)) sum += x;
  for (float x : stream.floats(10001, 2, 4)) sum += double(x);
  EXPECT_NEAR(sum / 20001, 3, 0.05);
  EXPECT_EQ(__kadLeapfrogStream(stream, 0, 2), RngErrorLeapfrog);
  EXPECT_EQ(__kadSkipAheadStream(stream, 1), RngErrorSkipAhead);
}
