// What happens when an element fails: the thread's status, the caller's callback, errno, messages and exceptions.
#pragma once
#include <qor/vector_math.h>

#include <complex>
#include <cstddef>
#include <cstdint>

namespace qor::vm {

using ComplexDouble = std::complex<double>;

struct FailedElement {
  int status;
  std::int64_t index;
  const void* first_argument;  // where the call's first argument array begins
  std::size_t element_size;    // of that array
  const char* function;        // public name
  ComplexDouble arguments[2];  // the second equals the first when there is one
  ComplexDouble results[2];    // may be changed by the callback
};

// Carries out the thread's error mode. False when the results must stay as they are in the caller's array; true when
// those in `element` are to be stored there.
bool handle_failure(FailedElement& element);

}  // namespace qor::vm
