// The tangent beside the multiples of a half turn / n:
//   tan(j pi/n + x) = pole_coef / (pole - x) + c0 + c1 x + c2 x^2 + ...,  pole = pi/2 - j pi/n,
// with pole_coef = 1 in the half of the rows that are next to pi/2, else 0. A row holds pole_hi, pole_lo, pole_coef,
// c0_hi, c0_lo, c1_head (a power of two, so that its products are exact), c1_tail, c2, ...; zeros fill it up to whole
// registers.
#include "rule.hpp"
#include "tangent_fit.hpp"

namespace {

template <class T, std::size_t width, std::size_t n, std::size_t terms>
void tangent(const char* name, const char* const (&fit)[n][terms]) {
  rows<T, width>(name, n, [&](int j) {
    const int steps = int(n) / 2 - j;
    const std::array pole = high_low<T>(Real::pi() * steps / int(n));
    const std::array constant = high_low<T>(Real(fit[j][0]));
    const Real linear(fit[j][1]), head = linear.bits(1);
    std::array<T, width> row = {pole[0],
                                pole[1],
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
  tangent<float, 12>("tan_table_s", tangent_fit_128);
  tangent<double, 14>("tan_table_d", tangent_fit_256);
}
