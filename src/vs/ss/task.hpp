// The record behind a summary-statistics task: the addresses of the caller's data, parameters and results.
#pragma once
#include <qor/summary_statistics.h>

#include <cstdint>

struct SSTask {
  // Integers behind the parameters have 64 bits, else 32.
  bool wide_integers = false;
  // By number: parameter[SSParMeans] is the address of the means, null if there is none.
  void* parameter[SSParCount + 1] = {};

  // What the last batch of a Basic computation centred its matrix on: the means, in the precision of that call.
  void* batch_means = nullptr;
  std::int64_t batch_means_bytes = 0;
  // The sum of the squares of all weights by the square of their sum, which doesn't leave the range as that may.
  double batch_squares = 0;

  // What the streaming quantiles keep between calls, and what frees it.
  void* quantile_summary = nullptr;
  void (*cleanup)(SSTask*) = nullptr;

  bool has(SSParameter which) const { return parameter[which]; }
  template <class T>
  T* array(SSParameter which) const {
    return static_cast<T*>(parameter[which]);
  }
  std::int64_t integer(SSParameter which, std::int64_t i = 0) const {
    return wide_integers ? array<const std::int64_t>(which)[i] : array<const std::int32_t>(which)[i];
  }
  // Whether variable j gets results. Of a wide element only the low half counts.
  bool selected(std::int64_t j) const {
    return !has(SSParVarSelection) || std::int32_t(integer(SSParVarSelection, j)) != 0;
  }
};

namespace qor::vs::ss {

inline constexpr SSParameter no_parameter{};

// The status that says that a parameter is missing.
constexpr std::int32_t missing(SSParameter which) {
  switch (which) {
#define QOR_PARAMETER(number, name, kind, status) \
  case number:                                    \
    return status;
#include <qor/summary_statistics_parameters.def>
    default:
      return SSErrorParameter;
  }
}

}  // namespace qor::vs::ss
