// How chosen observations scatter around their mean, in two readings: it loses no digits to a large mean.
#pragma once
#include <algorithm>
#include <cstdint>

#include "vs/ss/products.hpp"
#include "vs/ss/symmetric.hpp"

namespace qor::vs::ss {

template <class T>
class Scatter {
 public:
  double &weight, &squares;  // sums of the weights and of their squares

  // What it costs to gather all observations, as parallel runs count it.
  static double steps(const Observations<T>& x) { return double(x.n) * double(x.p) * double(x.p + 8) / 4; }

  // The memory for one, in doubles. All that is gathered stays there, also for another Scatter on the same memory.
  static std::int64_t size(const Observations<T>& x) {
    const std::int64_t leading = x.registers() * lanes<T>;
    return 2 + leading * (x.p + 2 + 2 * tile);
  }
  Scatter(const Observations<T>& x, double* memory)
      : weight(memory[0]),
        squares(memory[1]),
        x_(x),
        leading_(x.registers() * lanes<T>),
        sums_(memory + 2),
        mean_(reinterpret_cast<T*>(sums_ + leading_)),
        products_(mean_ + leading_),
        deviations_(products_ + leading_ * x.p),
        scaled_(deviations_ + leading_ * tile) {}

  const T* mean() const { return mean_; }
  // The sum of w (x_j - mean_j) (x_k - mean_k), for j <= k.
  T& product(std::int64_t j, std::int64_t k) const { return products_[j + k * leading_]; }
  // By this the products are divided for a covariance without bias; a single observation has none.
  double divisor() const { return weight * weight == squares ? 0 : weight - squares / weight; }
  // The mean, and the products by a divisor as a full matrix.
  void write(T* mean, T* matrix, double divisor) const {
    std::copy_n(mean_, x_.p, mean);
    Symmetric(SSFull, x_.p).write(matrix, [&](std::int64_t j, std::int64_t k) { return product(j, k) / divisor; });
  }

  // every(f) calls f(i, w) for each chosen observation i and its weight, and does so twice.
  template <class Every>
  void gather(Every every) {
    const std::int64_t p = x_.p;
    std::int64_t origin = -1;
    weight = squares = 0;
    std::fill_n(sums_, p, 0.);
    std::fill_n(products_, leading_ * p, T(0));
    every([&](std::int64_t i, T w) {
      if (origin < 0) origin = i;
      weight += w;
      squares += double(w) * w;
      for (std::int64_t j = 0; j < p; ++j) sums_[j] += double(w) * (x_(i, j) - x_(origin, j));
    });
    for (std::int64_t j = 0; j < p; ++j) mean_[j] = origin < 0 ? T(0) : T(x_(origin, j) + sums_[j] / weight);

    std::int64_t observation[tile];
    T weights[tile];
    int count = 0;
    const auto flush = [&] {
      for (std::int64_t j = 0; j < leading_; ++j) {
        T* d = deviations_ + j / lanes<T> * count * lanes<T> + j % lanes<T>;
        T* scaled = scaled_ + (d - deviations_);
        for (int k = 0; k < count; ++k) {
          d[k * lanes<T>] = j < p ? x_(observation[k], j) - mean_[j] : T(0);
          scaled[k * lanes<T>] = d[k * lanes<T>] * weights[k];
        }
      }
      add_products<Order::by_tile>(products_, leading_, packed(scaled_, count), packed(deviations_, count), count, 0,
                                   p);
      count = 0;
    };
    every([&](std::int64_t i, T w) {
      observation[count] = i;
      weights[count] = w;
      if (++count == tile) flush();
    });
    if (count) flush();
  }

  // Takes in the observations of another one.
  void merge(const Scatter& other) {
    if (other.weight == 0) return;
    const double sum = weight + other.weight, part = other.weight / sum;
    const auto apart = [&](std::int64_t j) { return double(other.mean_[j]) - mean_[j]; };
    upper_triangle(x_.p, [&](std::int64_t j, std::int64_t k) {
      product(j, k) += T(other.product(j, k) + weight * part * apart(k) * apart(j));
    });
    for (std::int64_t j = 0; j < x_.p; ++j) mean_[j] += T(part * apart(j));
    weight = sum;
    squares += other.squares;
  }

 private:
  static constexpr int tile = 64;

  Observations<T> x_;
  std::int64_t leading_;
  double* sums_;
  T *mean_, *products_, *deviations_, *scaled_;
};

}  // namespace qor::vs::ss
