// Random numbers by each basic generator, beside std::mt19937 in a loop: many numbers a call, a single one (of
// quasi-random streams a single point), and skipping ahead.
#include <qor/random.h>

#include <random>

#include "table.hpp"

namespace {

constexpr int count = 10000;

// Quasi-random generators take the coordinates of a point as seed.
void add_generator(const std::string& name, std::uint32_t id, std::uint32_t seed) {
  BrngProperties generator;
  __kadGetBrngProperties(id, &generator);
  StreamState* stream;
  __kadNewStreamEx(&stream, id, 1, &seed);
  const auto add = [&](const char* column, int n, auto fill, auto r, auto... interval) {
    add_benchmark(name + column, n, [=]() mutable { fill(stream, n, r.data(), interval...); });
  };
  add("/integers", count, generator.iBRng, std::vector<std::uint32_t>(4 * count));
  add("/floats", count, generator.sBRng, std::vector<float>(count), 0.0f, 1.0f);
  add("/doubles", count, generator.dBRng, std::vector<double>(count), 0.0, 1.0);
  const int least = id == BrngSobol || id == BrngNiederr ? int(seed) : 1;
  add("/single", least, generator.dBRng, std::vector<double>(std::size_t(least)), 0.0, 1.0);
  if (least == 1 && __kadSkipAheadStream(stream, 0) == RngOk) {
    add_benchmark(name + "/skipped", count, [=] { __kadSkipAheadStream(stream, count); });
  }
  add_benchmark(name + "/mt19937", count, [r = std::vector<std::uint32_t>(count), random = std::mt19937()]() mutable {
    for (std::uint32_t& x : r) x = random();
  });
}

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
#define QOR_GENERATOR(name, id, state, seeds, zero, word, bits, members) \
  if (id < BrngiAbstract || id > BrngsAbstract) add_generator(#name, id, 3);
#include <qor/random_generators.def>
  add_generator("Sobol, 40 coordinates", BrngSobol, 40);
  add_generator("Niederr, 300 coordinates", BrngNiederr, 300);
  Table table("ns a number", {"integers", "floats", "doubles", "single", "skipped", "mt19937"},
              {{"integers", "mt19937"}});
  benchmark::RunSpecifiedBenchmarks(&table);
}
