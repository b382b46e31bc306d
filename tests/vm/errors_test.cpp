// Error functions and the normal distribution.
#include <bit>
#include <cstdint>

#include "support/vector_math.hpp"

using namespace test;

namespace {

Real normal(const Real& x) { return erfc(-x / sqrt(Real(2))) / 2; }

struct Flushing {
  Flushing() { _zemSetMode(ZEM_FTZDAZ_ON); }
  ~Flushing() { _zemSetMode(ZEM_FTZDAZ_OFF); }
};

constexpr float single(std::uint32_t bits) { return std::bit_cast<float>(bits); }

// Results to the bit where the levels differ.
template <class T>
struct Known {
  double a, la, ha, ep;
};
template <class T>
void expect_known(const char* name, void (*const (&kernels)[3])(int, const T*, T*), std::vector<Known<T>> rows) {
  for (const auto& [x, la, ha, ep] : rows) {
    for (int slot = 0; slot < 3; ++slot) {
      const T a = T(x), wanted = T(slot == 0 ? la : slot == 1 ? ha : ep);
      T r;
      kernels[slot](1, &a, &r);
      EXPECT_TRUE(same(r, wanted)) << name << " " << level_name(slot) << std::hexfloat << " of " << x << " gives " << r
                                   << ", not " << wanted;
    }
  }
}
#define KNOWN(function, ...)                                                                                       \
  expect_known<ElementOf<decltype(qor_zem_kernel_##function##_ttab)>>(#function, qor_zem_kernel_##function##_ttab, \
                                                                      {__VA_ARGS__})

}  // namespace

TEST(ErrorFunctions, AreAsAccurateAsTheyClaim) {
  ACCURACY(sErf, erf(x), {-4, 4}, {-0.02, 0.02}, {-1e-37, 1e-37});
  ACCURACY(dErf, erf(x), {-6, 6}, {-0.03, 0.03}, {-1e-307, 1e-307});
  ACCURACY(sErfc, erfc(x), {-4, 4}, {4, 10.03}, {-1e-3, 1e-3});
  ACCURACY(dErfc, erfc(x), {-6, 6}, {6, 27.2}, {-1e-3, 1e-3});
  ACCURACY(sCdfNorm, normal(x), {-12.9, 5}, {-14.1, -12.9}, {-1e-3, 1e-3});
  ACCURACY(dCdfNorm, normal(x), {-37.5, 8}, {-2, 2}, {-1e-3, 1e-3});
}

TEST(ErrorFunctions, SpecialValues) {
  SPECIAL(sErf, {0.0, 0.0}, {-0.0, -0.0}, {inf, 1}, {-inf, -1}, {5, 1}, {-5, -1}, {qnan, qnan});
  SPECIAL(dErf, {0.0, 0.0}, {-0.0, -0.0}, {inf, 1}, {-inf, -1}, {6, 1}, {-6, -1}, {qnan, qnan});
  // Where the result becomes 1.
  KNOWN(sErf, {3.91796827, 0.99999994, 0.99999994, 0.99999994}, {3.91796875, 1, 0.99999994, 1}, {3.92773438, 1, 1, 1});

  SPECIAL(sErfc, {0.0, 1}, {-0.0, 1}, {1e-30, 1}, {-4, 2}, {-inf, 2}, {inf, 0.0}, {qnan, qnan});
  SPECIAL(dErfc, {0.0, 1}, {-0.0, 1}, {1e-300, 1}, {-5.8635847487551676, 1.9999999999999998}, {-6, 2}, {-inf, 2},
          {inf, 0.0}, {qnan, qnan});
  SPECIAL(sCdfNorm, {0.0, 0.5}, {-0.0, 0.5}, {-1, single(0x3E227686)}, {2, single(0x3F7A2D0C)}, {20, 1}, {inf, 1},
          {-inf, 0.0}, {qnan, qnan});
  SPECIAL(dCdfNorm, {0.0, 0.5}, {-0.0, 0.5}, {1, 0.8413447460685429}, {-1, 0.15865525393145705},
          {8.292361075813595, 1 - 0x1p-53}, {40, 1}, {inf, 1}, {-inf, 0.0}, {qnan, qnan});
}

TEST(ErrorFunctions, Underflow) {
  SPECIAL(sErfc, {10.0390625, 0x1p-149}, {10.04, 0.0}, {10.0541945, 0x1p-149}, {10.0541955, 0.0, ZEM_UNDERFLOW},
          {3e38, 0.0, ZEM_UNDERFLOW});
  SPECIAL(dErfc, {26.6, 1.088512588544227e-309}, {27.226017111108362, 0x1p-1074},
          {27.226017111108366, 0.0, ZEM_UNDERFLOW}, {1e308, 0.0, ZEM_UNDERFLOW});
  SPECIAL(sCdfNorm, {-13.5, single(0x15CC)}, {-14.1701851, 0x1p-149}, {-14.170186, 0.0, ZEM_UNDERFLOW});
  SPECIAL(dCdfNorm, {-38.485408335567335, 0x1p-1074}, {-38.48540833556734, 0.0, ZEM_UNDERFLOW});
  KNOWN(sCdfNorm, {-14.165, 0, 0, 0x1p-149});
  KNOWN(dCdfNorm, {-38.48540833556733, 0x1p-1074, 0x1p-1074, 0});

  const Flushing on;
  SPECIAL(sErfc, {9.5, 0.0}, {10.0541945, 0.0}, {1e-40, 1});
  SPECIAL(dErfc, {27, 0.0});
  SPECIAL(sCdfNorm, {-13.5, 0.0}, {-14.1701851, 0.0});
  SPECIAL(dCdfNorm, {-37.6, 0.0}, {-38.485408335567335, 0x1p-1074});
  SPECIAL(sErf, {1e-40, 0.0}, {-1e-40, -0.0});
}
