// The inverse error function as erfinv(1 - y) = (1 - y) p(t), with a polynomial for each of the equal parts of y's
// binades: y = 2^-(k+1) (middle + t). Row 0 is for y = 1 alone, the others for the parts from there down.
#include <algorithm>
#include <initializer_list>

#include "erf_inverse.hpp"
#include "minimax.hpp"
#include "rule.hpp"

namespace {

using Fit = std::vector<std::vector<Real>>;
Fit fit(int parts, int degree, int binades) {
  Fit rows = {std::vector<Real>(degree + 1)};
  rows[0][0] = sqrt(Real::pi()) / 2;
  for (int j = 0; j < parts * binades; ++j) {
    const Quad middle = 1 + Quad(2 * (parts - 1 - j % parts) + 1) / (2 * parts), scale = ldexpf128(1, -(j / parts + 1));
    rows.push_back(
        minimax([=](Quad t) { return erf_inverse_ratio(scale * (middle + t)); }, degree, Quad(1) / (2 * parts)));
  }
  return rows;
}

// Coefficients as they are.
template <class T, int width>
void plain_rows(const char* name, const Fit& fit) {
  rows<T, width>(name, int(fit.size()), [&](int j) {
    std::array<T, width> row;
    for (int i = 0; i < width; ++i) row[i] = fit[j][i].template to<T>();
    return row;
  });
}

// The first two in a high and a low part each; the high one has few digits, so that its products are exact. In the rows
// of `farther`, where results are known to the last digit, it is not the coefficient's nearest such number but the
// other one beside it.
using Rows = std::initializer_list<int>;
template <class T, int width>
void exact_rows(const char* name, const Fit& fit, const Real& factor, Rows farther_constant, Rows farther_linear) {
  rows<T, width>(name, int(fit.size()), [&](int j) {
    std::array<T, width> row{};
    const auto split = [&](int i, int bits, Rows farther) {
      const Real c = fit[j][i] * factor, nearest = c.bits(bits);
      const bool other = std::find(farther.begin(), farther.end(), j) != farther.end();
      const Real high = other ? c.bits(bits, MPFR_RNDU) + c.bits(bits, MPFR_RNDD) - nearest : nearest;
      row[2 * i] = high.to<T>();
      row[2 * i + 1] = (c - high).template to<T>();
    };
    split(0, sizeof(T) == 4 ? 24 : 26, farther_constant);
    split(1, sizeof(T) == 4 ? 12 : 26, farther_linear);
    for (std::size_t i = 2; i < fit[j].size(); ++i) row[i + 2] = (fit[j][i] * factor).template to<T>();
    return row;
  });
}

}  // namespace

int main() {
  plain_rows<float, 4>("erf_invf_8", fit(8, 3, 24));
  plain_rows<float, 2>("erf_invf_16", fit(16, 1, 24));
  Fit cubics = fit(16, 3, 53);
  // Results next to 0 are known from a polynomial that isn't quite the best.
  cubics[1] = {0.8862835760655767, -0.007252373696804739 / 2, 0.232231817839884 / 4, -0.007981717513428648 / 8};
  plain_rows<double, 4>("erf_inv_16", cubics);

  const Fit in_eighths = fit(8, 5, 24), in_quarters = fit(4, 14, 53);
  const Real root2 = sqrt(Real(2));
  exact_rows<float, 8>("erf_invf_exact_8", in_eighths, 1, {}, {1, 3, 5});
  exact_rows<float, 8>("cdf_norm_invf_exact_8", in_eighths, root2, {}, {2, 3, 6});
  exact_rows<double, 18>("erf_inv_exact_4", in_quarters, 1, {3}, {3, 4});
  exact_rows<double, 18>("cdf_norm_inv_exact_4", in_quarters, root2, {}, {208});

  // 1/m and ln m or sqrt(m), in the middle m of each 16th of [1, 2); for the root, after those of [2, 4).
  const auto middle = [](int j) { return Real(33 + 2 * (j % 16)) / 32; };
  const auto beside_reciprocal = [](const Real& m, const Real& value) {
    return std::array{(1 / m).to<double>(), value.to<double>()};
  };
  rows<double, 2>("log_steps_16", 16, [=](int j) { return beside_reciprocal(middle(j), log(middle(j))); });
  rows<double, 2>("root_steps_32", 32, [=](int j) {
    const Real m = j < 16 ? middle(j) * 2 : middle(j);
    return beside_reciprocal(m, sqrt(m));
  });
}
