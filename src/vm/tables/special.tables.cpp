// Functions by pieces of the positive axis: the Bessel functions of orders 0 and 1, the exponential integral and the
// logarithm of the gamma function; and what the gamma function is made of.
#include <algorithm>
#include <string>
#include <vector>

#include "rule.hpp"

namespace {

using Function = Real(const Real&);

Real scaled_i0(const Real& x) { return exp(-x) * bessel_i(0, x); }
Real scaled_i1(const Real& x) { return exp(-x) * bessel_i(1, x); }
Real scaled_expint1(const Real& x) { return exp(x) * expint1(x); }

// The zero of f next to x, by Newton's steps.
Real zero(Function f, Real x) {
  const Real step = exp2(Real(-140));
  for (int i = 0; i < 9; ++i) x -= f(x) * step / (f(x + step) - f(x));
  return x;
}
// The k-th positive zero of each Bessel function lies near (k - shift) pi.
Real zero_j0(int k) { return zero(j0, Real::pi() * (k - 0.25)); }
Real zero_j1(int k) { return zero(j1, Real::pi() * (k + 0.25)); }
Real zero_y0(int k) { return zero(y0, Real::pi() * (k - 0.75)); }
Real zero_y1(int k) { return zero(y1, Real::pi() * (k - 0.25)); }

// The polynomial of this degree that meets f at the Chebyshev points of [from, to], in powers of x - centre. Its error
// is hardly larger than that of the best one.
template <class F>
std::vector<Real> fit(F f, int degree, const Real& from, const Real& to, const Real& centre) {
  std::vector<Real> at, p;
  for (int i = 0; i <= degree; ++i) {
    at.push_back((from + to) / 2 + (to - from) / 2 * cos(Real::pi() * (2 * i + 1) / (2 * degree + 2)));
    p.push_back(f(at[i]));
  }
  // Divided differences, then Horner's scheme with x - at[k] = (x - centre) - (at[k] - centre).
  for (int k = 1; k <= degree; ++k) {
    for (int i = degree; i >= k; --i) p[i] = (p[i] - p[i - 1]) / (at[i] - at[i - k]);
  }
  for (int k = degree - 1; k >= 0; --k) {
    for (int i = k; i < degree; ++i) p[i] -= (at[k] - centre) * p[i + 1];
  }
  return p;
}

// A piece of the axis where a function is given by a polynomial.
struct Piece {
  Real begin;
  Real zero = -1;  // of the function; negative if it has none here
};

// How a polynomial stands in the tables, after two other numbers: the first `exact` coefficients as high and low part,
// then the others.
template <int degree, int exact>
constexpr int width = 2 + exact + degree + 1;
template <int degree, int exact>
std::array<double, width<degree, exact>> row(const Real& first, const Real& second, const std::vector<Real>& p) {
  std::array<double, width<degree, exact>> row{first.to<double>(), second.to<double>()};
  for (int k = 0; k <= degree; ++k) {
    const auto [high, low] = high_low<double>(p[k]);
    if (k < exact)
      row[2 + 2 * k] = high, row[3 + 2 * k] = low;
    else
      row[2 + exact + k] = high;
  }
  return row;
}

// A row has the centre c as high and low part, and the polynomial in x - c. Where f has a zero, c is that zero, so that
// f is small there because x - c is.
constexpr int piece_degree = 19, piece_exact = 4, piece_width = width<piece_degree, piece_exact>;
std::array<double, piece_width> piece(Function f, const Real& from, const Real& to, const Real& f_zero) {
  if (f_zero < 0) {
    const Real centre = round_even((from + to) * 512) / 1024;  // few digits, so that x - c is exact
    return row<piece_degree, piece_exact>(centre, 0, fit(f, piece_degree, from, to, centre));
  }
  const Real high = f_zero.to<double>(), low = (f_zero - high).to<double>(), centre = high + low;
  const Real rest = centre == 0 ? Real(0) : f(centre);
  // The pieces are such that no Chebyshev point is the zero itself.
  std::vector<Real> p =
      fit([&](const Real& x) { return (f(x) - rest) / (x - centre); }, piece_degree - 1, from, to, centre);
  p.insert(p.begin(), rest);
  return row<piece_degree, piece_exact>(high, low, p);
}

// Functions that are computed in vectors have cells in place of such pieces: so small and regular that a lane's row
// follows from x alone, and a few terms do. The slope's high part has 26 digits, so that products with half of x - c
// are exact. Where c is a zero, rounded, the tiny f(c) leaves the first place to the slope and stands in the low part.
template <int degree>
constexpr int cell_width = width<degree, 2>;
template <int degree, class F>
std::array<double, cell_width<degree>> cell(F f, const Real& from, const Real& to, const Real& centre) {
  const Real value = f(centre);
  std::vector<Real> p;
  const bool at_zero = abs(value) < exp2(Real(-40));
  if (at_zero) {
    p = fit([&](const Real& x) { return (f(x) - value) / (x - centre); }, degree - 1, from, to, centre);
    p.insert(p.begin(), value);
  } else {
    p = fit(f, degree, from, to, centre);
  }
  auto cell = row<degree, 2>(centre, high_low<double>(p[2])[1], p);
  if (at_zero) cell[2] = 0, cell[3] = value.to<double>();
  const auto [slope, slope_rest] = high_low<double>(p[1], 26);
  cell[4] = slope, cell[5] = slope_rest;
  return cell;
}

// A Bessel function by cells up to 38. Those next to a zero have it as their centre.
struct Cell {
  Real from, middle, to;
};
void wave_cells(const char* name, Function f, const std::vector<Real>& zeros, int count, Cell place(int)) {
  rows<double, cell_width<9>>(name, count, [&](int j) {
    const auto [from, middle, to] = place(j);
    const Real near = 2.4 * (to - middle);
    const auto found = std::find_if(zeros.begin(), zeros.end(), [&](const Real& x) { return abs(x - middle) < near; });
    return cell<9>(f, from, to, found == zeros.end() ? middle : Real(found->to<double>()));
  });
}
// Around the multiples of 1/4.
Cell quarter(int j) {
  const Real middle = Real(j) / 4;
  return {j == 0 ? middle : middle - 0.125, middle, middle + 0.125};
}
// Around the numbers of five binary digits from 1/256 to 4, and then the multiples of 1/4.
Cell finer_near_zero(int j) {
  if (j > 160) return quarter(j - 144);
  const Real unit = exp2(Real(j / 16 - 12)), middle = (16 + j % 16) * unit;
  return {middle - unit / (j % 16 == 0 ? 4 : 2), middle, middle + unit / 2};
}

// Two tables: NAME, and NAME_begins with the ends of the pieces but the last, an even number of them.
void by_pieces(const std::string& name, Function f, const std::vector<Piece>& pieces, const Real& end) {
  const int size = int(pieces.size());
  const auto begin = [&](int j) { return j < size ? pieces[j].begin.to<double>() : __builtin_inf(); };
  table<double>((name + "_begins").c_str(), (size + 1) / 2 * 2, begin);
  rows<double, piece_width>(name.c_str(), size, [&](int j) {
    return piece(f, begin(j), j + 1 < size ? Real(begin(j + 1)) : end, pieces[j].zero);
  });
}

// Pieces that begin at numbers, without zeros.
std::vector<Piece> pieces_at(std::initializer_list<double> begins) {
  std::vector<Piece> pieces;
  for (double x : begins) pieces.push_back({x});
  return pieces;
}
}  // namespace

int main() {
  std::vector<Real> zeros_j0, zeros_j1 = {0}, zeros_y0, zeros_y1;
  for (int k = 1; k <= 12; ++k) {
    zeros_j0.push_back(zero_j0(k)), zeros_j1.push_back(zero_j1(k));
    zeros_y0.push_back(zero_y0(k)), zeros_y1.push_back(zero_y1(k));
  }
  wave_cells("bessel_j0", j0, zeros_j0, 153, quarter);
  wave_cells("bessel_j1", j1, zeros_j1, 153, quarter);
  wave_cells("bessel_y0", y0, zeros_y0, 297, finer_near_zero);
  wave_cells("bessel_y1", y1, zeros_y1, 297, finer_near_zero);

  // exp(-x) I(x)
  std::vector<Piece> pieces = pieces_at({0, 0.5, 2, 4.5, 8, 13, 21, 36, 63, 110, 192, 336, 588});
  by_pieces("bessel_i0_scaled", scaled_i0, pieces, 1029);
  pieces[0].zero = 0;
  by_pieces("bessel_i1_scaled", scaled_i1, pieces, 1029);

  // exp(x) E1(x)
  pieces.clear();
  for (double x = 0.125; x < 760; x *= 1.75) pieces.push_back({x});
  by_pieces("expint1_scaled", scaled_expint1, pieces, 967);

  // ln Gamma from 1/16 to 2^20, in cells around the numbers of four binary digits; two of them are its zeros. Then
  // -ln|Gamma(-x) s| from 0 to 18, in cells around the multiples of 1/16 that lie s from an integer.
  constexpr int upper = 8 * 24 + 1, lower = 16 * 18 + 1;
  rows<double, cell_width<11>>("log_gamma", upper + lower, [](int j) {
    if (j < upper) {
      const Real unit = exp2(Real(j / 8 - 7)), centre = (8 + j % 8) * unit;
      return cell<11>([](const Real& x) { return lgamma(x); }, centre - unit / (j % 8 == 0 ? 4 : 2), centre + unit / 2,
                      centre);
    }
    const Real centre = Real(j - upper) / 16, integer = round_even(centre);
    const auto f = [&](const Real& x) { return x == integer ? lgamma(1 + x) : -(lgamma(-x) + log(abs(x - integer))); };
    // A little longer on one side, so that no Chebyshev point is the centre.
    return cell<11>(f, j == upper ? centre : centre - 1. / 32, centre + 1. / 31, centre);
  });
  // Gamma(b) as high and low part, and Gamma(b)/Gamma(b + s) for |s| <= 1/4, where b = 2, 2.5, 10, 10.5, 18, ...
  rows<double, width<17, 6>>("gamma_bases", 44, [](int j) {
    const Real b = Real(8 * (j / 2) + 2) + Real(j % 2) / 2, gamma = tgamma(b), high = gamma.to<double>();
    return row<17, 6>(high, gamma - high,
                      fit([&](const Real& s) { return gamma / tgamma(b + s); }, 17, -0.25, 0.25, 0));
  });
  // sin(pi s)/pi for |s| <= 1/2
  rows<double, width<21, 6>>("sine_over_pi", 1, [](int) {
    std::vector<Real> p = fit([](const Real& s) { return sin(Real::pi() * s) / (Real::pi() * s); }, 20, -0.5, 0.5, 0);
    p.insert(p.begin(), 0);
    return row<21, 6>(0, 0, p);
  });
}
