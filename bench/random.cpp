// Random numbers in an array: each basic generator, beside std::mt19937 in a loop.
#include <qor/random.h>

#include <random>

#include "table.hpp"

namespace {

constexpr int count = 10000;

void add_generator(const std::string& name, std::uint32_t id) {
  BrngProperties generator;
  __kadGetBrngProperties(id, &generator);
  const std::uint32_t seeds[] = {3};
  StreamState* stream;
  __kadNewStreamEx(&stream, id, 1, seeds);
  const auto add = [&](const char* column, auto fill, auto r, auto... interval) {
    add_benchmark(name + column, count, [=]() mutable { fill(stream, count, r.data(), interval...); });
  };
  add("/integers", generator.iBRng, std::vector<std::uint32_t>(4 * count));
  add("/floats", generator.sBRng, std::vector<float>(count), 0.0f, 1.0f);
  add("/doubles", generator.dBRng, std::vector<double>(count), 0.0, 1.0);
  add_benchmark(name + "/mt19937", count, [r = std::vector<std::uint32_t>(count), random = std::mt19937()]() mutable {
    for (std::uint32_t& x : r) x = random();
  });
}

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
#define QOR_GENERATOR(name, id, state, seeds, zero, word, bits, members) \
  if (id < BrngiAbstract || id > BrngsAbstract) add_generator(#name, id);
#include <qor/random_generators.def>
  Table table("ns a number", {"integers", "floats", "doubles", "mt19937"}, {{"integers", "mt19937"}});
  benchmark::RunSpecifiedBenchmarks(&table);
}
