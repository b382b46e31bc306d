// A summary-statistics task with its data and results, for both precisions.
#pragma once
#include <gtest/gtest.h>
#include <qor/summary_statistics.h>

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "support/threader.hpp"

namespace test {

// The entry point of a precision.
template <class T>
constexpr auto entry(auto for_double, auto for_float) {
  // The branch not taken is discarded before the return type is deduced, so the two functions may
  // have different types.
  if constexpr (sizeof(T) == 8) {
    return for_double;
  } else {
    return for_float;
  }
}
template <class T>
constexpr auto new_task = entry<T>(__kaddSSNewTask, __kadsSSNewTask);
template <class T>
constexpr auto edit_task = entry<T>(__kaddSSEditTask, __kadsSSEditTask);
template <class T>
constexpr auto basic = entry<T>(_kaddSSBasic, _kadsSSBasic);

// Observations come as rows of p values; in the storage SSRows the task sees them turned.
template <class T>
class Task {
 public:
  // task_ is still null when the body runs, which is how set() knows that it has to create the
  // task.
  Task(int p, const std::vector<T>& observations, int storage = SSColumns, const std::vector<T>& weights = {})
      : p_(p), storage_(storage) {
    set(observations, weights);
  }
  // The task was given the addresses of members, and a copy would share them and delete the same
  // task again.
  Task(const Task&) = delete;
  ~Task() { __kadSSDeleteTask(&task_); }

  // The next batch.
  void set(const std::vector<T>& observations, const std::vector<T>& weights = {}) {
    // The first call creates the task, and later ones replace the data. Assigning may move the
    // buffers, so their addresses are passed again each time.
    n_ = int(observations.size()) / p_;
    x_ = observations;
    weights_ = weights;
    if (storage_ == SSRows) {
      for (int i = 0; i < n_; ++i) {
        // With p = 2 and n = 3, variable 1 of observation 2 moves from place 5 to 1 * 3 + 2 = 5,
        // and variable 0 of observation 1 from 2 to 1.
        for (int j = 0; j < p_; ++j) x_[j * n_ + i] = observations[i * p_ + j];
      }
    }
    if (!task_) {
      EXPECT_EQ(
          new_task<T>(&task_, &p_, &n_, &storage_, x_.data(), weights.empty() ? nullptr : weights_.data(), nullptr, 0),
          SSOk);
    } else {
      edit_task<T>(task_, SSParObservations, x_.data());
      if (!weights.empty()) edit_task<T>(task_, SSParWeights, weights_.data());
    }
  }

  // The array behind a parameter; made at the first call, with p elements if not said otherwise.
  std::vector<T>& operator[](SSParameter parameter) { return array(parameter, p_); }
  // Size and value count at the first call only; later calls return the array as it is, with its
  // contents.
  std::vector<T>& array(SSParameter parameter, int size, T value = 0) {
    auto [found, made] = arrays_.try_emplace(parameter, size, value);
    if (made) {
      EXPECT_EQ(edit_task<T>(task_, parameter, found->second.data()), SSOk);
    }
    return found->second;
  }
  void provide(const std::vector<SSParameter>& parameters) {
    for (SSParameter parameter : parameters) (*this)[parameter];
  }
  std::vector<T>& matrix(SSParameter parameter, SSParameter storage, int form = SSFull) {
    set_integers(storage, {form});
    return array(parameter, form == SSFull ? p_ * p_ : p_ * (p_ + 1) / 2);
  }
  void set_integers(SSParameter parameter, std::vector<std::int32_t> values) {
    // The new vector brings its own buffer, so the task must be told the address at every call.
    auto& kept = integers_[parameter] = std::move(values);
    EXPECT_EQ(__kadiSSEditTask(task_, parameter, kept.data()), SSOk);
  }

  int basic(std::uint64_t estimates, std::uint64_t method, const ThreaderTable& threader = serial) {
    return test::basic<T>(task_, estimates, method, &threader);
  }
  // Makes the arrays that the estimates need besides their own.
  int basic_with_arrays(std::uint64_t estimates, std::uint64_t method, const ThreaderTable& threader = serial) {
    int status = basic(estimates, method, threader);
    for (const Missing& missing : arrays) {
      // A status that names a missing array leads to making it, with p elements, and trying again.
      // Arrays already made are skipped, so the recursion ends.
      if (status != missing.status || arrays_.contains(missing.parameter)) continue;
      (*this)[missing.parameter];
      return basic_with_arrays(estimates, method, threader);
    }
    return status;
  }
  SSTask* get() const { return task_; }

 private:
  struct Missing {
    SSParameter parameter;
    int status;
  };
  // Each line of the included list becomes one pair of a parameter and the status reported when it
  // is missing.
  static constexpr Missing arrays[] = {
#define QOR_PARAMETER(number, name, kind, status) {SSPar##name, status},
#include <qor/summary_statistics_parameters.def>
  };

  int p_, n_ = 0, storage_;
  std::vector<T> x_, weights_;
  // A std::map does not move its elements when others are added, so references returned to tests
  // and pointers held by the task stay valid.
  std::map<SSParameter, std::vector<T>> arrays_;
  std::map<SSParameter, std::vector<std::int32_t>> integers_;
  SSTask* task_ = nullptr;
};

}  // namespace test
