// The tangent beside the multiples of a half turn / n:
//   tan(j pi/n + x) = pole / (distance - x) + c0 + c1 x + c2 x^2 + ...,  distance = pi/2 - j pi/n,
// with pole = 1 in the half of the rows that are next to it. A row: distance high and low, pole, c0 high and low, c1
// head (a power of two, so that its products are exact) and rest, c2, ...; zeros fill it up to whole registers.
#include "rule.hpp"
#include "tangent_fit.hpp"

namespace {

template <class T, std::size_t width, std::size_t n, std::size_t terms>
void tangent(const char* name, const char* const (&fit)[n][terms]) {
  rows<T, width>(name, n, [&](int j) {
    const int steps = int(n) / 2 - j;
    const std::array distance = high_low<T>(Real::pi() * steps / int(n));
    const std::array constant = high_low<T>(Real(fit[j][0]));
    const Real linear(fit[j][1]), head = linear.bits(1);
    std::array<T, width> row = {distance[0],
                                distance[1],
                                T(-int(n) / 4 < steps && steps <= int(n) / 4),
                                constant[0],
                                constant[1],
                                head.to<T>(),
                                (linear - head).to<T>()};
    for (std::size_t i = 2; i < terms; ++i) row[5 + i] = Real(fit[j][i]).to<T>();
    return row;
  });
}

}  // namespace

int main() {
  tangent<float, 12>("tangent_128", tangent_fit_128);
  tangent<double, 14>("tangent_256", tangent_fit_256);
}
