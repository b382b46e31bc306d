// Coefficients that turn a normal number g into a Poisson one, whose mean lambda = 2^k (1 + t) has a row for each k:
//
//   trunc(A + B g (Q0 + Q1 g + Q2 g^2 + Q3 g^3)),  each of A, B and Q0 to Q3 being a polynomial in t
//
// The first and the last row of a table are given. The others are fitted by least squares: where g passes the normal
// quantile of P(X <= x), the sum should pass x + 1. An error there, times the probability of x, is the share of numbers
// that come out wrong; so it is weighted.
#include <algorithm>
#include <numeric>
#include <vector>

#include "vm/tables/erf_inverse.hpp"
#include "vm/tables/rule.hpp"

namespace {

// A point that the curve should pass, and its weight.
struct Point {
  Quad g, x, weight;
};

// For a mean, at most a hundred of them.
std::vector<Point> points(Quad mean) {
  const double sigma = std::sqrt(double(mean));
  const int first = std::max(0, int(double(mean) - 9 * sigma)), count = int(21 * sigma) + 30;
  // Probabilities from `first` on, but for a common factor.
  std::vector<Quad> p = {1};
  for (int i = 1; i < count; ++i) p.push_back(p.back() * mean / (first + i));
  const Quad sum = std::accumulate(p.begin(), p.end(), Quad(0));

  const auto quantile = [](Quad left, Quad right) {  // from the shares on both sides
    const Quad tails = 2 * std::min(left, right), g = sqrtf128(2) * (1 - tails) * erf_inverse_ratio(tails);
    return left < right ? -g : g;
  };
  std::vector<Point> r;
  const int step = std::max(1, int(sigma / 8));
  Quad left = 0;
  for (int i = 0; i < count; ++i) {
    const Quad weight = p[std::size_t(i)] / sum;
    left += weight;
    if (i % step == 0 && weight > 1e-12) r.push_back({quantile(left, 1 - left), Quad(first + i + 1), weight});
  }
  // With small means most normal numbers lie left of the first quantile, where the curve should stay below 1: it is
  // held lightly at P(X <= -1/2) = erfc(sqrt(mean)), and still more lightly near a straight line.
  if (mean < 1) {
    const auto [end, one, weight] = r[0];
    const Quad half = quad::erfc(sqrtf128(mean));
    r.push_back({quantile(half, 1 - half), 0.5, weight * 3 / 100});
    for (const double d : {1.5, 3., 4.5}) r.push_back({end - d, one - d * sqrtf128(mean), weight * 3 / 10000});
  }
  return r;
}

// Least squares of rows whose last entry is the value that the others should add up to.
class Fit {
 public:
  explicit Fit(int unknowns) : n_(std::size_t(unknowns)), sums_(n_, std::vector<Quad>(n_ + 1)) {}
  void add(const std::vector<Quad>& row, Quad weight) {
    for (std::size_t i = 0; i < n_; ++i) {
      for (std::size_t j = 0; j <= n_; ++j) sums_[i][j] += weight * weight * row[i] * row[j];
    }
  }
  std::vector<Quad> solve() {  // the matrix is positive definite
    for (std::size_t i = 0; i < n_; ++i) {
      for (std::size_t k = 0; k < n_; ++k) {
        if (k == i) continue;
        const Quad factor = sums_[k][i] / sums_[i][i];
        for (std::size_t j = i; j <= n_; ++j) sums_[k][j] -= factor * sums_[i][j];
      }
    }
    std::vector<Quad> r;
    for (std::size_t i = 0; i < n_; ++i) r.push_back(sums_[i][n_] / sums_[i][i]);
    return r;
  }

 private:
  std::size_t n_;
  std::vector<std::vector<Quad>> sums_;
};

// Appends c, c t, c t^2, ...
void add_powers(std::vector<Quad>& row, int count, Quad c, Quad t) {
  for (; count > 0; --count, c *= t) row.push_back(c);
}

// 24 places in an octave, denser at its ends.
constexpr int places = 24;
Quad place(int i) { return (1 - cosf128(acosf128(-1) * (i + Quad(0.5)) / places)) / 2; }

// A - shift(lambda) and Q0 to Q3, when B is known.
template <class Shift, class Scale>
std::vector<Quad> fit_curve(Quad octave, int powers_of_a, Shift shift, Scale b) {
  Fit fit(powers_of_a + 16);
  for (int i = 0; i < places; ++i) {
    const Quad t = place(i), mean = octave * (1 + t);
    for (const auto& [g, x, weight] : points(mean)) {
      std::vector<Quad> row;
      add_powers(row, powers_of_a, 1, t);
      Quad c = b(t, mean) * g;
      for (int j = 0; j < 4; ++j, c *= g) add_powers(row, 4, c, t);
      row.push_back(x - shift(mean));
      fit.add(row, weight);
    }
  }
  return fit.solve();
}

// One mean for all numbers: of A - 1 three coefficients, of B four, of Q0 to Q3 four each.
std::array<double, 23> octave_row(int k) {
  if (k == 0) {
    return {0.3143729428652824,      1.015123349264915,       -0.006246652997537985,  0.9711065623988068,
            0.5117157189089607,      -0.11711961214564409,    0.028472158793336155,   1.0171848839992388,
            -0.030353770824460752,   0.02797080675500926,     -0.010623213385151037,  0.16893135639046306,
            -0.07601757634143234,    0.04020720095040557,     -0.011961995858650482,  -0.009520153647901866,
            0.0042758382585435725,   -0.0012224386934191562,  -7.947766494845137e-05, 0.0006652999767150992,
            -0.00021907840343628367, -2.1396848865931814e-05, 7.23943669224374e-05};
  }
  if (k == 6) {
    return {63.33302522379214,       64.00028580064881,       -0.00016341620657214163, 7.996634761264932,
            3.995914463202816,       -0.941568357083261,      0.2869108637799111,      1.0000061404489988,
            -2.2339221662951182e-05, -1.2971235215015078e-05, 8.280912251359021e-05,   0.02085124157127577,
            -0.010350315108694694,   0.006917997936347151,    -0.003027632136445016,   -0.00021969226545454605,
            0.0002372922276763593,   -0.0002187917330833385,  0.00011229279835933101,  9.193627784234833e-06,
            -1.1242210678989836e-05, 1.0135485231664079e-05,  -5.299027868492783e-06};
  }
  const Quad octave = Quad(1 << k);
  Fit root(4);
  for (int i = 0; i < places; ++i) {
    std::vector<Quad> row;
    add_powers(row, 4, 1, place(i));
    row.push_back(sqrtf128(octave * (1 + place(i))));
    root.add(row, 1);
  }
  const std::vector<Quad> b = root.solve();
  const std::vector<Quad> c = fit_curve(
      octave, 3, [](Quad) { return Quad(1); }, [&](Quad t, Quad) { return ((b[3] * t + b[2]) * t + b[1]) * t + b[0]; });
  std::array<double, 23> r;
  const auto end = std::copy(c.begin(), c.begin() + 3, r.begin());
  std::copy(c.begin() + 3, c.end(), std::copy(b.begin(), b.end(), end));
  return r;
}

// A mean for each number, from 1/16 on; the last row serves all from 8192: of A - lambda - 1 and of B - sqrt(lambda)
// two coefficients, of Q0 to Q3 four each.
std::array<double, 20> correction_row(int k) {
  if (k == 0) {
    return {-0.7784668838132114,   0.029461530258082718,   -0.06517070906207373,  0.0036449873888969348,
            1.6205362989562542,    -0.46699528871421164,   0.23304269836518293,   -0.07922767895873659,
            0.5930275870746857,    -0.34760651856416375,   0.28535078668918984,   -0.09676892212962193,
            -0.01824465021393026,  0.017711836753638327,   -0.026868714436064506, 0.008095052737288775,
            0.0006098103914128319, -0.0012341802068427158, 0.0022642616243167724, -0.0006192578274675482};
  }
  std::array<double, 20> r{};
  if (k == 17) {
    r[0] = -0.6666820010897254, r[2] = -0.0007703976275531421;
    r[4] = 1.0000018477147035, r[8] = 0.0005292644082678417;
    r[12] = -2.9979684774583143e-07, r[16] = 2.0756382616430046e-10;
    return r;
  }
  const std::vector<Quad> c = fit_curve(
      Quad(std::ldexp(1, k - 4)), 2, [](Quad mean) { return mean + 1; },
      [](Quad, Quad mean) { return sqrtf128(mean); });
  std::copy(c.begin() + 2, c.end(), std::copy(c.begin(), c.begin() + 2, r.begin()) + 2);
  return r;
}

}  // namespace

int main() {
  rows<double, 23>("poisson_octaves", 7, octave_row);
  rows<double, 20>("poisson_corrections", 18, correction_row);
}
