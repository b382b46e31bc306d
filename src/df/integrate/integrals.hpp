// Integrals over parts of one function's pieces. Each kind of spline adds to a running sum:
//
//   between(sum, i, from, to)   piece i between two places on it
//   lower(sum, i, from)         piece i from a place to its end
//   run(sum, i, j)              the whole pieces i to j
//   upper(sum, i, to)           piece i from its beginning to a place
//
// The order of the operations decides the last bits, so it is the same everywhere; with_callbacks names the sums that
// go by pairs instead of functions, whose roundings differ a little.
#pragma once
#include <cmath>

#include "df/task/pieces.hpp"

namespace qor::df {

template <class T>
struct Function {
  const Pieces<T>& pieces;
  const T* c;           // coefficients
  std::int64_t terms;   // of a piece
  Values<T> y;          // of step functions
  bool with_callbacks;  // some part of the pairs is integrated by the caller
  bool by_weights;      // whole pieces on equal steps are sums of coefficients times powers of the step

  T start(std::int64_t i) const { return pieces.points()[i]; }
  bool uniform() const { return pieces.points().uniform; }
  T step() const { return pieces.points().step; }
  T length(std::int64_t i) const {
    const Points<T>& x = pieces.points();
    return uniform() ? T(i + 1) * x.step - T(i) * x.step : x.x[i + 1] - x.x[i];
  }
  T whole_length(std::int64_t i) const { return uniform() ? step() : length(i); }
};

template <class T>
constexpr T third = T(1) / 3;

// Four numbers of a run of coefficients, and their sum in a fixed order.
template <class T>
struct Four {
  typedef T Vector [[gnu::vector_size(4 * sizeof(T))]];
  Vector v;
  static Four load(const T* p) {
    Four four;
    __builtin_memcpy(&four.v, p, sizeof four.v);
    return four;
  }
  friend Four operator*(Four a, Four b) { return {a.v * b.v}; }
  friend Four operator+(Four a, Four b) { return {a.v + b.v}; }
  T sum() const { return (v[3] + v[1]) + (v[2] + v[0]); }
};

// Kinds whose antiderivative, counted from the start of a piece, is one polynomial. On equal steps whole pieces are
// sums of weighted coefficients, several pieces at a time.
template <class T, class Kind>
struct ByAntiderivative : Function<T> {
  using F = Function<T>;
  explicit ByAntiderivative(const F& f) : F(f) {}

  T at(std::int64_t i, T t) const { return Kind::antiderivative(this->c + this->terms * i, t); }
  T between(T sum, std::int64_t i, T from, T to) const {
    return (sum + at(i, to - this->start(i))) - at(i, from - this->start(i));
  }
  T lower(T sum, std::int64_t i, T from) const { return (sum + at(i, this->length(i))) - at(i, from - this->start(i)); }
  auto run(auto sum, std::int64_t i, std::int64_t last) const {
    if (this->by_weights) return Kind::run(this->c, this->step(), sum, i, last);
    for (; i <= last; ++i) sum += at(i, this->whole_length(i));
    return sum;
  }
  T upper(T sum, std::int64_t i, T to) const { return sum + at(i, to - this->start(i)); }
};

template <class T>
struct LinearKind {
  static T antiderivative(const T* c, T t) { return (t * (c[1] * T(0.5)) + c[0]) * t; }
  static auto run(const T* c, T h, auto sum, std::int64_t i, std::int64_t last) {
    const T w = (h * h) * T(0.5);
    const Four<T> weights = {{h, w, h, w}};
    const auto two = [&](std::int64_t k) { return Four<T>::load(c + 2 * k) * weights; };
    for (; i + 7 <= last; i += 8) sum += ((two(i + 4) + two(i)) + (two(i + 6) + two(i + 2))).sum();
    for (; last >= i; --last) sum += c[2 * last + 1] * w + c[2 * last] * h;
    return sum;
  }
};

template <class T>
struct CubicKind {
  static T antiderivative(const T* c, T t) {
    return ((((c[3] * T(0.25)) * t + c[2] * third<T>)*t + c[1] * T(0.5)) * t + c[0]) * t;
  }
  static auto run(const T* c, T h, auto sum, std::int64_t i, std::int64_t last) {
    const Four<T> weights = {{h, (h * h) * T(0.5), ((h * h) * h) * third<T>, ((h * h) * (h * h)) * T(0.25)}};
    const auto one = [&](std::int64_t k) { return Four<T>::load(c + 4 * k) * weights; };
    for (; i + 3 <= last; i += 4) sum += ((one(i + 2) + one(i)) + (one(i + 3) + one(i + 1))).sum();
    for (; last >= i; --last) sum += one(last).sum();
    return sum;
  }
};

// Any order, by Horner's rule with coefficients over their exponents. The end pieces of a pair use rounded reciprocals
// unless parts of the pairs are the caller's.
template <class T>
struct GeneralIntegral : Function<T> {
  explicit GeneralIntegral(const Function<T>& f) : Function<T>(f) {}

  template <bool by_reciprocal = false>
  T at(std::int64_t i, T t) const {
    const T* c = this->c + this->terms * i;
    T sum = 0;
    for (std::int64_t k = this->terms - 1; k >= 0; --k) {
      sum = ((by_reciprocal ? c[k] * (1 / T(k + 1)) : c[k] / T(k + 1)) + sum) * t;
    }
    return sum;
  }
  bool by_reciprocal() const { return !this->with_callbacks; }

  T between(T sum, std::int64_t i, T from, T to) const {
    return (at(i, to - this->start(i)) - at(i, from - this->start(i))) + sum;
  }
  T lower(T sum, std::int64_t i, T from) const {
    const T end = this->length(i), begin = from - this->start(i);
    return (by_reciprocal() ? at<true>(i, end) - at<true>(i, begin) : at(i, end) - at(i, begin)) + sum;
  }
  auto run(auto sum, std::int64_t i, std::int64_t last) const {
    for (; i <= last; ++i) sum += at(i, this->whole_length(i));
    return sum;
  }
  T upper(T sum, std::int64_t i, T to) const {
    const T end = to - this->start(i);
    return sum + (by_reciprocal() ? at<true>(i, end) : at(i, end));
  }
};

// The integral of c[0] + c[1] t + c[2] t^2 from a to b, two places whose distance is known better than b - a.
template <class T>
T quadratic_integral(const T* c, T a, T b, T distance) {
  const T s = a + b, e = s * s - a * b;
  return distance * (e * (c[2] * third<T>)+(c[0] + s * (c[1] * T(0.5))));
}

template <class T>
struct QuadraticIntegral : Function<T> {
  explicit QuadraticIntegral(const Function<T>& f) : Function<T>(f) {}

  const T* piece(std::int64_t i) const { return this->c + 3 * i; }
  T between(T sum, std::int64_t i, T from, T to) const {
    return quadratic_integral(piece(i), from - this->start(i), to - this->start(i), to - from) + sum;
  }
  T lower(T sum, std::int64_t i, T from) const {
    const T begin = from - this->start(i), end = this->length(i);
    const bool by_steps = this->uniform() && !this->with_callbacks;
    return quadratic_integral(piece(i), begin, end, by_steps ? end - begin : this->start(i + 1) - from) + sum;
  }
  // A piece from its beginning, rounded once.
  auto whole(auto sum, std::int64_t i, T width) const {
    const T* c = piece(i);
    const T n = c[0] + (c[1] * T(0.5)) * width, e = width * width, g = c[2] * third<T>;
    return decltype(sum)(double(sum) + (double(e) * double(g) + double(n)) * double(width));
  }
  auto run(auto sum, std::int64_t i, std::int64_t last) const {
    if (!this->by_weights) {
      for (; i <= last; ++i) sum = whole(sum, i, this->whole_length(i));
      return sum;
    }
    const T h = this->step(), w1 = (h * h) * T(0.5), w2 = ((h * h) * h) * third<T>;
    const Four<T> first = {{h, w1, w2, h}}, second = {{w1, w2, h, w1}}, last_four = {{w2, h, w1, w2}};
    for (; i + 3 <= last; i += 4) {
      const T* c = piece(i);
      sum += ((Four<T>::load(c + 8) * last_four + Four<T>::load(c) * first) + Four<T>::load(c + 4) * second).sum();
    }
    for (; last >= i; --last) {
      const T* c = piece(last);
      sum += c[2] * w2 + (c[0] * h + c[1] * w1);
    }
    return sum;
  }
  T upper(T sum, std::int64_t i, T to) const {
    const T* c = piece(i);
    const T t = to - this->start(i);
    if (this->with_callbacks) return whole(sum, i, t);
    const T last = this->uniform() ? t * third<T> * c[2] : c[2] * third<T> * t;  // may differ in the last bit
    return ((last + c[1] * T(0.5)) * t + c[0]) * t + sum;
  }
};

// Quadratic pieces around the points, from knot to knot.
template <class T>
struct KnotsIntegral : Function<T> {
  explicit KnotsIntegral(const Function<T>& f) : Function<T>(f) {}

  T knot(std::int64_t k) const { return this->pieces.knots()[k]; }
  T between(T sum, std::int64_t i, T from, T to) const {
    return sum + quadratic_integral(this->c + 3 * i, from - this->start(i), to - this->start(i), to - from);
  }
  T lower(T sum, std::int64_t i, T from) const { return between(sum, i, from, knot(i + 1)); }
  auto run(auto sum, std::int64_t i, std::int64_t last) const {
    for (; i <= last; ++i) sum = between(sum, i, knot(i), knot(i + 1));
    return sum;
  }
  T upper(T sum, std::int64_t i, T to) const { return between(sum, i, knot(i), to); }
};

// Step functions. Value i holds up to point i + later, from the point before it.
template <class T, int later>
struct StepIntegral : Function<T> {
  explicit StepIntegral(const Function<T>& f) : Function<T>(f) {}

  T between(T sum, std::int64_t i, T from, T to) const { return (to - from) * this->y[i] + sum; }
  T lower(T sum, std::int64_t i, T from) const {
    const std::int64_t end = i + later;
    const bool by_steps = this->uniform() && !this->with_callbacks;
    const T width = by_steps ? (T(end) * this->step() - from) + this->pieces.points().first() : this->start(end) - from;
    return width * this->y[i] + sum;
  }
  auto add(auto sum, std::int64_t i, T width) const {
    return decltype(sum)(double(sum) + double(width) * double(this->y[i]));
  }
  auto run(auto sum, std::int64_t i, std::int64_t last) const {
    for (; i <= last; ++i) sum = add(sum, i, this->whole_length(i + later - 1));
    return sum;
  }
  T upper(T sum, std::int64_t i, T to) const {
    const T width = to - this->start(i + later - 1);
    return this->with_callbacks ? add(sum, i, width) : width * this->y[i] + sum;
  }
};

// Where an integral goes: from a place on the piece `first` to one on the piece `last`.
template <class T>
struct Range {
  T from, to;
  std::int64_t first, last;
};

// The functions of a task, ready to be integrated.
template <class T>
class Integrals {
 public:
  Integrals(const DfTask& task, Kind kind, bool with_callbacks)
      : task_(task), kind_(kind), pieces_(task, kind), with_callbacks_(with_callbacks) {
    T weight = points().step;  // of the highest power, which may leave the range of T
    for (std::int64_t k = 1; k < task.order && std::isnormal(weight); ++k) weight *= points().step;
    by_weights_ = points().uniform && !with_callbacks && std::isnormal(weight);
  }

  const Pieces<T>& pieces() const { return pieces_; }
  const Points<T>& points() const { return pieces_.points(); }
  std::int64_t functions() const { return function_count(task_); }

  // Calls use(integral) with the sums of a function's kind.
  template <class Use>
  void with(std::int64_t j, Use use) const {
    const bool coefficients_there = has_coefficients(kind_) && task_.coeff.at;
    const Function<T> function = {.pieces = pieces_,
                                  .c = coefficients_there ? coefficients<T>(task_, j) : nullptr,
                                  .terms = task_.order,
                                  .y = has_coefficients(kind_) ? Values<T>{} : values<T>(task_, j),
                                  .with_callbacks = with_callbacks_,
                                  .by_weights = by_weights_};
    switch (kind_) {
      case Kind::Linear:
        return use(ByAntiderivative<T, LinearKind<T>>(function));
      case Kind::Cubic:
        return use(ByAntiderivative<T, CubicKind<T>>(function));
      case Kind::Quadratic:
        return use(QuadraticIntegral<T>(function));
      case Kind::Knots:
        return use(KnotsIntegral<T>(function));
      case Kind::StepLeft:
        return use(StepIntegral<T, 0>(function));
      case Kind::StepRight:
        return use(StepIntegral<T, 1>(function));
      default:
        return use(GeneralIntegral<T>(function));
    }
  }

 private:
  const DfTask& task_;
  Kind kind_;
  Pieces<T> pieces_;
  bool with_callbacks_, by_weights_;
};

}  // namespace qor::df
