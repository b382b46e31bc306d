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

// The failing elements of one call. Unless somebody hears of each one (a callback, a reader of messages, the handler of
// a signal), all that they leave behind is the last one's status and errno and the flags of all: `settle` sees to it.
class Failures {
 public:
  // Counts one in. True if it is to be handled at once.
  bool add(int status) {
    if (!statuses_) one_by_one_ = somebody_hears();
    statuses_ |= 1u << status;
    last_ = status;
    return one_by_one_;
  }
  void settle() const {
    if (statuses_ && !one_by_one_) settle_all();
  }

 private:
  static bool somebody_hears();
  void settle_all() const;

  unsigned statuses_ = 0;  // one bit each
  int last_ = 0;
  bool one_by_one_ = false;
};

}  // namespace qor::vm
