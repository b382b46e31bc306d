// Values and derivatives of one function of a spline at a few sites whose cells are known.
#pragma once
#include <cmath>

#include "df/task/spline.hpp"

namespace qor::df {

constexpr int block_sites = 64;

// What each site is evaluated by: a piece and the distance from its origin; for step functions and look-ups a point.
template <class T>
struct Places {
  std::int64_t index[block_sites];
  T distance[block_sites];
};

// The derivative of an order of c[0] + c[1] t + ... by Horner's rule; every coefficient is multiplied by its exponents
// first.
template <class T>
inline T polynomial(const T* c, std::int64_t terms, std::int64_t order, T t) {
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

  const Points<T>& points() const { return pieces_.points(); }

  // Finds the places of n sites from their cells, 0 to nx. Only a look-up can fail: at a site that is no point.
  DfStatus place(const T* site, const std::int64_t* cell, int n, Places<T>& places) const {
    for (int i = 0; i < n; ++i) {
      std::int64_t& index = places.index[i];
      index = kind_ == Kind::LookUp ? match(site[i], cell[i]) : pieces_.find(site[i], cell[i]);
      if (index < 0) return DfNoSuchPoint;
      if (kind_ == Kind::StepRight && site[i] == points().last()) index = points().nx - 1;
      places.distance[i] = site[i] - points()[index];
    }
    return DfOk;
  }

  // Right of a uniform partition, pieces that are continued for a callback's neighbour count from the stored end.
  void continue_last_piece(const T* site, int n, Places<T>& places) const {
    if (!points().uniform) return;
    const T origin = kind_ == Kind::Knots ? points().last() : points().last() - points().step;
    for (int i = 0; i < n; ++i) places.distance[i] = site[i] - origin;
  }

  // The derivative of an order, 0 for the value; false, with nothing written, when it is 0 everywhere.
  bool evaluate(const Places<T>& places, int n, std::int64_t function, std::int64_t order, T* result) const {
    if (order >= terms_) return false;
    if (!has_coefficients(kind_)) {
      const Values<T> y = values<T>(task_, function);
      for (int i = 0; i < n; ++i) result[i] = y[places.index[i]];
      return true;
    }
    const T* c = coefficients<T>(task_, function);
    const auto all = [&](std::int64_t terms, std::int64_t order) {
      for (int i = 0; i < n; ++i) result[i] = polynomial(c + terms * places.index[i], terms, order, places.distance[i]);
    };
    // The usual cases with their numbers known to the compiler.
    if (terms_ == 4 && order == 0) {
      all(4, 0);
    } else if (terms_ == 4 && order == 1) {
      all(4, 1);
    } else if (terms_ == 2 && order == 0) {
      all(2, 0);
    } else if (terms_ == 3 && order == 0) {
      all(3, 0);
    } else {
      all(terms_, order);
    }
    return true;
  }

 private:
  // The point that a site stands for, or -1. Points of a uniform partition are rounded, so there the nearer neighbour
  // counts if it is close enough.
  std::int64_t match(T s, std::int64_t cell) const {
    constexpr T tolerance = std::is_same_v<T, double> ? 0x1p-40 : 0x1p-12;
    const std::int64_t nx = points().nx;
    if (cell <= 0) return -1;
    cell = std::min(cell, nx);  // a caller's search may write any
    if (s == points().last()) return nx - 1;
    const std::int64_t left = cell - 1, right = std::min(cell, nx - 1);
    if (!points().uniform) return s == points()[left] ? left : s == points()[right] ? right : -1;
    const T to_left = std::abs(s - points()[left]), to_right = std::abs(s - points()[right]);
    if (to_right < to_left && to_right < tolerance) return right;
    return to_left <= tolerance ? left : -1;
  }

  const DfTask& task_;
  Kind kind_;
  std::int64_t terms_;
  Pieces<T> pieces_;
};

}  // namespace qor::df
