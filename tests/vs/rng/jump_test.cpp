// The arithmetic behind skipping ahead.
#include <gtest/gtest.h>
#include <qor/random.h>

#include <vector>

using Words = std::vector<std::uint32_t>;

TEST(Powers, InModularArithmetic) {
  EXPECT_EQ(__kadiPowMod(3, 200, 30269), 10824u);
  EXPECT_EQ(__kadiPowMod(12345, 0, 1), 1u);
  EXPECT_EQ(__kadiPowMod(5, 1, 1), 0u);
  EXPECT_EQ(__kadiPowMod2P31M1(2, 31), 1u);
  EXPECT_EQ(__kadiPowMod2P31M1(1132489760, 12345), 2048028416u);
  EXPECT_EQ(__kadiPowMod2P59(302875106592253, 12345), 266047032398913501u);
  EXPECT_EQ(__kadiPowMod2P59(~std::uint64_t(0), (std::uint64_t(1) << 63) + 1), (std::uint64_t(1) << 59) - 1);
}

TEST(Powers, OfRecurrencesOfThirdOrder) {
  const std::uint32_t q[3] = {5, 7, 11}, m = 1000003;
  const auto advanced = [&](std::uint64_t e) {
    Words x = {1, 10, 100};
    __kadiVect3PowMod(x.data(), q, m, e);
    return x;
  };
  EXPECT_EQ(advanced(1), (Words{10, 100, 581}));
  EXPECT_EQ(advanced(5), (Words{23742, 151106, 962589}));
  Words x = {m + 5, 6, 7};
  __kadiVect3PowMod(x.data(), q, m, 0);
  EXPECT_EQ(x, (Words{5, 6, 7}));
  // A long exponent in two parts: 2^64 + 9.
  const std::uint64_t e[12] = {9, 1};
  x = {1, 10, 100};
  EXPECT_EQ(__kadiVect3PowArrayMod(x.data(), q, m, 12, e), RngOk);
  Words parts = advanced(std::uint64_t(1) << 63);
  __kadiVect3PowMod(parts.data(), q, m, (std::uint64_t(1) << 63) + 9);
  EXPECT_EQ(x, parts);
}

TEST(Polynomials, RemaindersOfPowers) {
  // One whose second term is near the first, one of more than a word, one with a wide gap.
  for (const Words& exponents : {Words{0, 1, 3, 6, 7}, Words{0, 5, 30, 68, 70}, Words{0, 3, 100}, Words{0, 1, 64}}) {
    const std::uint32_t degree = exponents.back();
    const int nwords = int(degree + 31) / 32;
    const auto remainder = [&](std::uint64_t n) {
      Words r(nwords);
      EXPECT_EQ(__kadPolyRem(n, degree, int(exponents.size()), exponents.data(), nwords, r.data()), RngOk);
      return r;
    };
    // t^n by multiplying with t again and again.
    std::vector<bool> power(degree);
    power[0] = true;
    for (std::uint64_t n = 0; n < 1000; ++n) {
      Words expected(nwords);
      for (std::uint32_t i = 0; i < degree; ++i) expected[i / 32] |= std::uint32_t(power[i]) << i % 32;
      ASSERT_EQ(remainder(n), expected) << n;
      const bool carry = power.back();
      power.insert(power.begin(), false);
      power.pop_back();
      for (std::uint32_t e : exponents) {
        if (carry && e < degree) power[e] = !power[e];
      }
    }
  }
  // t^7 + t + 1 is primitive: t^127 = 1, and 127 divides 2^63 - 1.
  const std::uint32_t exponents[] = {0, 1, 7};
  std::uint32_t r[2];
  EXPECT_EQ(__kadPolyRem((std::uint64_t(1) << 63) - 1, 7, 3, exponents, 1, r), RngOk);
  EXPECT_EQ(r[0], 1u);
  EXPECT_EQ(__kadPolyRem(~std::uint64_t(0), 7, 3, exponents, 1, r), RngOk);
  EXPECT_EQ(r[0], 2u);
}
