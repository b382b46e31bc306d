// Integrals over parts of one function's pieces. Each kind of spline adds to a running sum:
//
//   between(sum, i, from, to)   piece i between two places on it
//   run(sum, i, j)              the whole pieces i to j
//   upper(sum, i, to)           piece i from its beginning to a place
//
// and tells the end(i) of a piece. The order of the operations decides the last bits, so it is the same everywhere;
// with_callbacks names the sums that go by pairs instead of functions, whose roundings differ a little.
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
  T end(std::int64_t i) const { return start(i + 1); }
  T step() const { return pieces.points().step; }
  T length(std::int64_t i) const { return pieces.points().length(i); }
  const T* piece(std::int64_t i) const { return c + terms * i; }
};

template <class T>
constexpr T third = T(1) / 3;

// Four numbers of a run of coefficients, and their sum in a fixed order. They are vectors of the processor's own width:
// wider ones are put together in memory, and waiting for them takes as long as many pieces.
template <class T>
struct Four {
  static constexpr int width = 16 / sizeof(T);
  typedef T Vector [[gnu::vector_size(16)]];
  Vector part[4 / width];

  static Four of(T a, T b, T c, T d) {
    if constexpr (width == 4) {
      return {{Vector{a, b, c, d}}};
    } else {
      return {{Vector{a, b}, Vector{c, d}}};
    }
  }
  static Four load(const T* p) {
    Four four;
    for (Vector& v : four.part) __builtin_memcpy(&v, p, sizeof v), p += width;
    return four;
  }
  friend Four operator*(Four a, const Four& b) {
    for (int k = 0; k < 4 / width; ++k) a.part[k] *= b.part[k];
    return a;
  }
  friend Four operator+(Four a, const Four& b) {
    for (int k = 0; k < 4 / width; ++k) a.part[k] += b.part[k];
    return a;
  }
  T operator[](int k) const { return part[k / width][k % width]; }
  T sum() const { return ((*this)[3] + (*this)[1]) + ((*this)[2] + (*this)[0]); }
};

// The integral of c[0] + c[1] t + ... from 0 to t, by Horner's rule with coefficients over their exponents.
template <class T, bool by_reciprocal>
struct Antiderivative {
  const T* c;
  std::int64_t terms;

  T coefficient(std::int64_t k) const {
    return k == 0 ? c[0] : by_reciprocal ? c[k] * (1 / T(k + 1)) : c[k] / T(k + 1);
  }
  [[gnu::always_inline]] T operator()(T t) const {
    T sum = coefficient(terms - 1) * t;
    for (std::int64_t k = terms - 2; k >= 0; --k) sum = (sum + coefficient(k)) * t;
    return sum;
  }
  // The mean from a to b. The width times it keeps the digits that a difference of two integrals loses where a and b
  // are close.
  [[gnu::always_inline]] T mean(T a, T b) const {
    T at_a = coefficient(terms - 1), mean = at_a;
    for (std::int64_t k = terms - 2; k >= 0; --k) {
      at_a = at_a * a + coefficient(k);
      mean = mean * b + at_a;
    }
    return mean;
  }
};

// Pieces of so many terms, or of as many as the task says.
template <class T, std::int64_t fixed_terms = 0>
struct Polynomials : Function<T> {
  explicit Polynomials(const Function<T>& f) : Function<T>(f) {}

  Antiderivative<T, fixed_terms != 0> on(std::int64_t i) const {
    return {this->piece(i), fixed_terms ? fixed_terms : this->terms};
  }
  [[gnu::always_inline]] T between(T sum, std::int64_t i, T from, T to) const {
    return sum + (to - from) * on(i).mean(from - this->start(i), to - this->start(i));
  }
};

// Linear and cubic pieces. On equal steps whole pieces are sums of weighted coefficients, several pieces at a time.
template <class T, class Kind>
struct ByAntiderivative : Polynomials<T, Kind::terms> {
  using Polynomials<T, Kind::terms>::Polynomials, Polynomials<T, Kind::terms>::on;

  auto run(auto sum, std::int64_t i, std::int64_t last) const {
    if (this->by_weights) return Kind::run(this->c, this->step(), sum, i, last);
    for (; i <= last; ++i) sum += on(i)(this->length(i));
    return sum;
  }
  T upper(T sum, std::int64_t i, T to) const { return sum + on(i)(to - this->start(i)); }
};

template <class T>
struct LinearKind {
  static constexpr std::int64_t terms = 2;
  static auto run(const T* c, T h, auto sum, std::int64_t i, std::int64_t last) {
    const T w = (h * h) * T(0.5);
    const auto weights = Four<T>::of(h, w, h, w);
    const auto two = [&](std::int64_t k) { return Four<T>::load(c + 2 * k) * weights; };
    for (; i + 7 <= last; i += 8) sum += ((two(i + 4) + two(i)) + (two(i + 6) + two(i + 2))).sum();
    for (; last >= i; --last) sum += c[2 * last + 1] * w + c[2 * last] * h;
    return sum;
  }
};

template <class T>
struct CubicKind {
  static constexpr std::int64_t terms = 4;
  static auto run(const T* c, T h, auto sum, std::int64_t i, std::int64_t last) {
    const auto weights = Four<T>::of(h, (h * h) * T(0.5), ((h * h) * h) * third<T>, ((h * h) * (h * h)) * T(0.25));
    const auto one = [&](std::int64_t k) { return Four<T>::load(c + 4 * k) * weights; };
    for (; i + 3 <= last; i += 4) sum += ((one(i + 2) + one(i)) + (one(i + 3) + one(i + 1))).sum();
    for (; last >= i; --last) sum += one(last).sum();
    return sum;
  }
};

// Any other order. The last piece of a range uses rounded reciprocals unless parts of the pairs are the caller's.
template <class T>
struct GeneralIntegral : Polynomials<T> {
  using Polynomials<T>::Polynomials, Polynomials<T>::on;

  auto run(auto sum, std::int64_t i, std::int64_t last) const {
    for (; i <= last; ++i) sum += on(i)(this->length(i));
    return sum;
  }
  T upper(T sum, std::int64_t i, T to) const {
    const T t = to - this->start(i);
    return sum + (this->with_callbacks ? on(i)(t) : Antiderivative<T, true>{this->piece(i), this->terms}(t));
  }
};

// Quadratic pieces, each in powers of the distance from its point.
template <class T>
struct QuadraticPieces : Function<T> {
  explicit QuadraticPieces(const Function<T>& f) : Function<T>(f) {}

  [[gnu::always_inline]] T between(T sum, std::int64_t i, T from, T to) const {
    const T* c = this->piece(i);
    const T a = from - this->start(i), b = to - this->start(i), s = a + b, e = s * s - a * b;
    return sum + (to - from) * (e * (c[2] * third<T>)+(c[0] + s * (c[1] * T(0.5))));
  }
};

template <class T>
struct QuadraticIntegral : QuadraticPieces<T> {
  using QuadraticPieces<T>::QuadraticPieces;

  // A piece from its beginning, rounded once.
  auto whole(auto sum, std::int64_t i, T width) const {
    const T* c = this->piece(i);
    const T n = c[0] + (c[1] * T(0.5)) * width, e = width * width, g = c[2] * third<T>;
    return decltype(sum)(double(sum) + (double(e) * double(g) + double(n)) * double(width));
  }
  auto run(auto sum, std::int64_t i, std::int64_t last) const {
    if (!this->by_weights) {
      for (; i <= last; ++i) sum = whole(sum, i, this->length(i));
      return sum;
    }
    const T h = this->step(), w1 = (h * h) * T(0.5), w2 = ((h * h) * h) * third<T>;
    const auto first = Four<T>::of(h, w1, w2, h), second = Four<T>::of(w1, w2, h, w1),
               last_four = Four<T>::of(w2, h, w1, w2);
    for (; i + 3 <= last; i += 4) {
      const T* c = this->piece(i);
      sum += ((Four<T>::load(c + 8) * last_four + Four<T>::load(c) * first) + Four<T>::load(c + 4) * second).sum();
    }
    for (; last >= i; --last) {
      const T* c = this->piece(last);
      sum += c[2] * w2 + (c[0] * h + c[1] * w1);
    }
    return sum;
  }
  T upper(T sum, std::int64_t i, T to) const {
    const T* c = this->piece(i);
    const T t = to - this->start(i);
    if (this->with_callbacks) return whole(sum, i, t);
    // The two may differ in the last bit.
    const T last = this->pieces.points().uniform ? t * third<T> * c[2] : c[2] * third<T> * t;
    return ((last + c[1] * T(0.5)) * t + c[0]) * t + sum;
  }
};

// Quadratic pieces around the points, from knot to knot.
template <class T>
struct KnotsIntegral : QuadraticPieces<T> {
  using QuadraticPieces<T>::QuadraticPieces;

  T knot(std::int64_t k) const { return this->pieces.knots()[k]; }
  T end(std::int64_t i) const { return knot(i + 1); }
  auto run(auto sum, std::int64_t i, std::int64_t last) const {
    for (; i <= last; ++i) sum += this->between(T(0), i, knot(i), knot(i + 1));
    return sum;
  }
  T upper(T sum, std::int64_t i, T to) const { return this->between(sum, i, knot(i), to); }
};

// Step functions. Value i holds up to point i + later, from the point before it.
template <class T, int later>
struct StepIntegral : Function<T> {
  explicit StepIntegral(const Function<T>& f) : Function<T>(f) {}

  T end(std::int64_t i) const { return this->start(i + later); }
  [[gnu::always_inline]] T between(T sum, std::int64_t i, T from, T to) const { return (to - from) * this->y[i] + sum; }
  auto add(auto sum, std::int64_t i, T width) const {
    return decltype(sum)(double(sum) + double(width) * double(this->y[i]));
  }
  auto run(auto sum, std::int64_t i, std::int64_t last) const {
    for (; i <= last; ++i) sum = add(sum, i, this->length(i + later - 1));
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
  bool on_equal_steps() const { return points().uniform && kind_ != Kind::Knots; }
  std::int64_t first_piece() const { return kind_ == Kind::StepLeft; }  // inside the partition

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
