// Values and derivatives of one function of a spline at a few sites whose cells are known.
#pragma once
#include <cmath>

#include "df/task/pieces.hpp"

namespace qor::df {

constexpr int block_sites = 64;

// What each site is evaluated by: a piece and the distance from its beginning; for step functions and look-ups the
// point whose value it has.
template <class T>
struct Places {
  std::int64_t piece[block_sites];
  T distance[block_sites];
  bool one_piece = false;  // all lie on the first one's
};

// Where results go: that of function j at place i in slot m stands at first[j * by_function + i * by_place + m *
// by_slot], a slot being one of the orders that are wanted.
template <class T>
struct Results {
  T* first;
  std::int64_t by_function, by_place, by_slot;
  Results from(std::int64_t function, std::int64_t place, std::int64_t slot) const {
    return {first + function * by_function + place * by_place + slot * by_slot, by_function, by_place, by_slot};
  }
};

// The derivative of an order of c[0] + c[1] t + ... by Horner's rule; every coefficient is multiplied by its exponents
// first.
template <class T>
[[gnu::always_inline]] inline T polynomial(const T* c, std::int64_t terms, std::int64_t order, T t) {
  const auto coefficient = [&](std::int64_t power) {
    T factor = c[power];
    for (std::int64_t k = power; k > power - order; --k) factor *= T(k);
    return factor;
  };
  T sum = coefficient(terms - 1);
  for (std::int64_t power = terms - 2; power >= order; --power) sum = sum * t + coefficient(power);
  return sum;
}

template <class T>
class Evaluator {
 public:
  Evaluator(const DfTask& task, Kind kind)
      : task_(task), kind_(kind), terms_(has_coefficients(kind) ? task.order : 1), pieces_(task, kind) {}

  const Pieces<T>& pieces() const { return pieces_; }
  const Points<T>& points() const { return pieces_.points(); }

  // Finds the places of n sites from their cells, 0 to nx. Only a look-up can fail: at a site that is no point.
  DfStatus place(const T* site, const std::int64_t* cell, int n, Places<T>& places) const {
    if (on_intervals(kind_)) {
      place_on_intervals(site, cell, n, places);
      return DfOk;
    }
    for (int i = 0; i < n; ++i) {
      std::int64_t& piece = places.piece[i];
      piece = kind_ == Kind::LookUp ? match(site[i], cell[i]) : pieces_.find_value(site[i], cell[i]);
      if (piece < 0) return DfNoSuchPoint;
      places.distance[i] = site[i] - points()[piece];
    }
    return DfOk;
  }

  // Whether the places follow from the sites alone, faster than by way of their cells.
  bool needs_no_cells() const { return points().uniform && on_intervals(kind_) && points().nx <= (1 << 24); }
  void place(const T* site, int n, Places<T>& places) const {
    const Points<T> x = points();
    const T most = T(x.nx - 2);
    for (int i = 0; i < n; ++i) {
      T position = (site[i] - x.x[0]) * x.reciprocal_step;
      position = position > 0 ? position : 0;
      const auto piece = static_cast<std::int32_t>(position < most ? position : most);
      places.piece[i] = piece;
      places.distance[i] = site[i] - (T(piece) * x.step + x.x[0]);
    }
    places.one_piece = all_on_one(places, n);
  }

  // Right of a uniform partition, pieces that are continued for a callback's neighbour count from the stored end.
  void continue_last_piece(const T* site, int n, Places<T>& places) const {
    if (!points().uniform) return;
    const T origin = kind_ == Kind::Knots ? points().last() : points().last() - points().step;
    for (int i = 0; i < n; ++i) places.distance[i] = site[i] - origin;
  }

  // Writes the derivative of an order, 0 for the value, of functions [j, end) at each place.
  void evaluate(const Places<T>& places, int n, std::int64_t j, std::int64_t end, std::int64_t order,
                Results<T> r) const {
    const std::int64_t by_place = r.by_place;
    const auto for_functions = [&](auto evaluate) __attribute__((always_inline)) {
      for (T* first = r.first; j < end; ++j, first += r.by_function) evaluate(first);
    };
    if (order >= terms_) {
      return for_functions([&](T* first) {
        for (int i = 0; i < n; ++i) first[i * by_place] = 0;
      });
    }
    if (!has_coefficients(kind_)) {
      return for_functions([&](T* first) {
        const Values<T> y = values<T>(task_, j);
        for (int i = 0; i < n; ++i) first[i * by_place] = y[places.piece[i]];
      });
    }
    const auto evaluate = [&](std::int64_t terms, std::int64_t order) __attribute__((always_inline)) {
      for_functions([&](T * first) __attribute__((always_inline)) {
        evaluate_pieces(places, n, coefficients<T>(task_, j), terms, order, first, by_place);
      });
    };
    // The usual cases with their numbers known to the compiler.
    if (terms_ == 4 && order == 0) return evaluate(4, 0);
    if (terms_ == 4 && order == 1) return evaluate(4, 1);
    if (terms_ == 4 && order == 2) return evaluate(4, 2);
    if (terms_ == 3 && order == 0) return evaluate(3, 0);
    if (terms_ == 2 && order == 0) return evaluate(2, 0);
    if (terms_ == 2 && order == 1) return evaluate(2, 1);
    evaluate(terms_, order);
  }

  // Values and slopes of cubics together, which reads each piece once.
  bool is_cubic() const { return has_coefficients(kind_) && terms_ == 4; }
  void evaluate_with_slopes(const Places<T>& places, int n, std::int64_t j, std::int64_t end, Results<T> r) const {
    for (; j < end; ++j, r.first += r.by_function) {
      const T* const c = coefficients<T>(task_, j);
      T *value = r.first, *slope = value + r.by_slot;
      for (int i = 0; i < n; ++i, value += r.by_place, slope += r.by_place) {
        const T* const piece = c + 4 * places.piece[i];
        const T t = places.distance[i], v = polynomial(piece, 4, 0, t), s = polynomial(piece, 4, 1, t);
        *value = v;
        *slope = s;
      }
    }
  }

 private:
  static bool all_on_one(const Places<T>& places, int n) {
    const std::int64_t* piece = places.piece;
    return n > 0 && piece[n - 1] == piece[0] && std::count(piece, piece + n, piece[0]) == n;
  }

  void place_on_intervals(const T* site, const std::int64_t* cell, int n, Places<T>& places) const {
    const Points<T> x = points();
    for (int i = 0; i < n; ++i) places.piece[i] = std::clamp<std::int64_t>(cell[i], 1, x.nx - 1) - 1;
    places.one_piece = all_on_one(places, n);
    if (places.one_piece) {
      const T begin = x[places.piece[0]];
      for (int i = 0; i < n; ++i) places.distance[i] = site[i] - begin;
    } else if (x.uniform) {
      for (int i = 0; i < n; ++i) places.distance[i] = site[i] - (T(places.piece[i]) * x.step + x.x[0]);
    } else {
      for (int i = 0; i < n; ++i) places.distance[i] = site[i] - x.x[places.piece[i]];
    }
  }

  [[gnu::always_inline]] static void evaluate_pieces(const Places<T>& places, int n, const T* c, std::int64_t terms,
                                                     std::int64_t order, T* result, std::int64_t stride) {
    if (places.one_piece && stride == 1) {
      const T* piece = c + terms * places.piece[0];
      for (int i = 0; i < n; ++i) result[i] = polynomial(piece, terms, order, places.distance[i]);
      return;
    }
    for (int i = 0; i < n; ++i) {
      result[i * stride] = polynomial(c + terms * places.piece[i], terms, order, places.distance[i]);
    }
  }

  // The point that a site stands for, or -1. Points of a uniform partition are rounded, so there the nearer neighbour
  // counts if it is close enough.
  std::int64_t match(T s, std::int64_t cell) const {
    const std::int64_t nx = points().nx;
    if (cell <= 0) return -1;
    cell = std::min(cell, nx);  // a caller's search may write any
    if (s == points().last()) return nx - 1;
    const std::int64_t left = cell - 1, right = std::min(cell, nx - 1);
    if (!points().uniform) return s == points()[left] ? left : s == points()[right] ? right : -1;
    const T tolerance = points().tolerance(), to_left = std::abs(s - points()[left]),
            to_right = std::abs(s - points()[right]);
    if (to_right < to_left && to_right < tolerance) return right;
    return to_left <= tolerance ? left : -1;
  }

  const DfTask& task_;
  Kind kind_;
  std::int64_t terms_;
  Pieces<T> pieces_;
};

}  // namespace qor::df
