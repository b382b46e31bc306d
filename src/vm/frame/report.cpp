/*
 * Turns failed elements into the effects that the thread's mode asks for: a recorded status, a
 * callback, a message, errno and x87 exceptions. One path handles a single element at once and
 * lets the callback change its status and results before anything is printed or raised. The other
 * settles a whole call at its end, with the last status and the flags of all its failures. Both
 * start with `record`, which may end the matter there, and finish with `leave_behind`.
 */
#include "vm/frame/report.hpp"

#include <cerrno>
#include <cstring>

#include "platform/core_library.hpp"
#include "vm/frame/state.hpp"

namespace qor::vm {
namespace {

// Statuses that only a callback can put into the context.
constexpr int status_argument = -1, status_file = -2;

// ZEM_OK can arrive here after a callback has reset the status; errno then becomes 0.
int error_number(int status) {
  switch (status) {
    case status_file:
      return EACCES;
    case status_argument:
      return EINVAL;
    case ZEM_OK:
      return 0;
    case ZEM_DOMAIN:
      return EDOM;
    case ZEM_SINGULARITY:
    case ZEM_OVERFLOW:
    case ZEM_UNDERFLOW:
      return ERANGE;
    default:
      return EFAULT;
  }
}

// Whether a second value stands for something of its own.
bool is_apart(double second, double first) { return std::memcmp(&second, &first, sizeof first) != 0 && second != 0.0; }

// Messages of the core library's catalogue: 748 to 754 name the function and the error, 755 to 766 show the values.
void print(const ZemErrorContext& context) {
  const auto name = [&](int message) { core().qor_serv_print(1, message, 1, context.name); };
  const auto value = [&](int message, double x) { core().qor_serv_print(1, message, 2, context.index, x); };
  switch (context.status) {
    case ZEM_OK:
      return;
    case status_argument:
      core().qor_serv_print(1, 748, 2, context.name, context.index);
      return;
    case status_file:
      name(749);
      return;
    case ZEM_DOMAIN:
    case ZEM_SINGULARITY:
    case ZEM_OVERFLOW:
    case ZEM_UNDERFLOW:
      // Relies on the four statuses being consecutive: ZEM_DOMAIN gives 750 and ZEM_UNDERFLOW 753.
      name(750 + context.status - ZEM_DOMAIN);
      break;
    default:
      name(754);
  }
  // A second value with the same bits as the first is taken for a copy. The comparison is bitwise
  // so that a NaN equals its own copy. A second value of zero, of either sign, is not shown.
  const bool two_arguments = is_apart(context.arg2, context.arg1), two_results = is_apart(context.res2, context.res1);
  // Each combination has its own run of messages, one per value: 755 to 756 for one argument and
  // one result, 757 to 759 for one and two, 760 to 762 for two and one, 763 to 766 for two and
  // two.
  int message = two_arguments ? (two_results ? 763 : 760) : (two_results ? 757 : 755);
  value(message++, context.arg1);
  if (two_arguments) value(message++, context.arg2);
  value(message++, context.res1);
  if (two_results) value(message, context.res2);
}

// The status is the index into the table, so the range check must come first: the callback's
// negative statuses and unknown ones give no flag.
std::uint16_t x87_flag(int status) {
  constexpr std::uint16_t flags[] = {0, 0x01, 0x04, 0x08, 0x10};  // invalid, division by zero, overflow, underflow
  return status >= ZEM_DOMAIN && status <= ZEM_UNDERFLOW ? flags[status] : 0;
}

// The exceptions that the mode turns into signals.
std::uint16_t trapped(std::uint32_t mode) {
  std::uint16_t flags = 0;
  if (mode & ZEM_TRAP_INVALID) flags |= x87_flag(ZEM_DOMAIN);
  if (mode & ZEM_TRAP_DIVBYZERO) flags |= x87_flag(ZEM_SINGULARITY);
  if (mode & ZEM_TRAP_OVERFLOW) flags |= x87_flag(ZEM_OVERFLOW);
  if (mode & ZEM_TRAP_UNDERFLOW) flags |= x87_flag(ZEM_UNDERFLOW);
  // Trap bits have no effect unless the mode also asks for exceptions.
  return mode & ZEM_ERRMODE_EXCEPT ? flags : 0;
}

// Sets x87 flags and lets the unmasked exceptions among them arrive as signals.
void raise_exceptions(std::uint16_t flags, std::uint16_t unmasked) {
  // The 28 bytes that fnstenv writes in its 32-bit form; the order and sizes of the members must
  // stay.
  struct Environment {
    std::uint16_t control, unused1, flags, unused2;
    std::uint32_t others[5];
  } caller, raising;
  constexpr std::uint16_t all = 0x3F;
  // Failing calls often come together, and the environment takes long to load.
  std::uint16_t control, raised;
  asm volatile("fnstcw %0\n\tfnstsw %1" : "=m"(control), "=m"(raised));
  // Nothing would change: no signal is wanted, all exceptions are masked already and the flags are
  // set.
  if (!unmasked && (control & all) == all && (raised & flags) == flags) return;

  asm volatile("fnstenv %0" : "=m"(caller));
  raising = caller;
  // A cleared control bit unmasks its exception. With `unmasked` 0x04, control 0x37F becomes
  // 0x37B, and only a flag of 0x04 leads to a signal.
  raising.control &= ~unmasked;
  raising.flags = (raising.flags & ~all) | flags;
  // What remains afterwards: the earlier flags together with the new ones, and all six exceptions
  // masked.
  caller.control |= all;
  caller.flags |= flags;
  // The second load delivers what the first has left pending.
  asm volatile("fldenv %0\n\tfldenv %1" : : "m"(raising), "m"(caller));
}

void leave_behind(int status, std::uint16_t flags, std::uint32_t mode) {
  // errno comes first, so that a signal handler already finds it set.
  if (mode & ZEM_ERRMODE_ERRNO) errno = error_number(status);
  if (mode & ZEM_ERRMODE_EXCEPT) raise_exceptions(flags, trapped(mode));
}

// Records the status. False if the mode wants no more than that.
bool record(int status, std::uint32_t mode) {
  // ZEM_ERRMODE_NOERR leaves even the thread's status untouched; ZEM_ERRMODE_IGNORE records it and
  // stops.
  const std::uint32_t reaction = mode & error_field;
  if (reaction != ZEM_ERRMODE_NOERR) zem_thread_state().status = status;
  return reaction != ZEM_ERRMODE_NOERR && reaction != ZEM_ERRMODE_IGNORE;
}

// Both are needed, since the mode can ask for a callback while none is registered.
bool calls_back(std::uint32_t mode) { return (mode & ZEM_ERRMODE_CALLBACK) && zem_thread_state().callback; }

}  // namespace

bool Failures::somebody_hears() {
  const std::uint32_t mode = thread_mode();
  return calls_back(mode) || (mode & ZEM_ERRMODE_STDERR) || trapped(mode);
}

void Failures::settle_all() const {
  const std::uint32_t mode = thread_mode();
  if (!record(last_, mode)) return;
  std::uint16_t flags = 0;
  // Bit n of `statuses_` stands for status n. A call with domain errors and overflows raises 0x01
  // | 0x08 = 0x09, whichever came last.
  for (int status = ZEM_DOMAIN; status <= ZEM_UNDERFLOW; ++status) {
    if (statuses_ >> status & 1) flags |= x87_flag(status);
  }
  leave_behind(last_, flags, mode);
}

bool handle_failure(FailedElement& element) {
  const std::uint32_t mode = thread_mode();
  if (!record(element.status, mode)) return false;
  const ZemThreadState& thread = zem_thread_state();

  ZemErrorContext context{};
  context.status = element.status;
  std::uint64_t index = std::uint64_t(element.index);
  // Makes the index count from the registered base. If the argument begins 64 bytes after it and
  // elements have 8 bytes, element 3 is reported as 11.
  if (thread.input_base) {
    const auto distance =
        reinterpret_cast<std::uintptr_t>(element.first_argument) - reinterpret_cast<std::uintptr_t>(thread.input_base);
    index += distance / element.element_size;
  }
  context.index = std::int32_t(index);
  context.name_length = std::int32_t(strnlen(element.function, 47));
  std::memcpy(context.name, element.function, std::size_t(context.name_length));
  context.arg1 = element.arguments[0].real(), context.arg1_im = element.arguments[0].imag();
  context.arg2 = element.arguments[1].real(), context.arg2_im = element.arguments[1].imag();
  context.res1 = element.results[0].real(), context.res1_im = element.results[0].imag();
  context.res2 = element.results[1].real(), context.res2_im = element.results[1].imag();

  // A nonzero answer ends the handling: no message, errno or exception follows, and the caller's
  // results stay. The status recorded above remains.
  if (calls_back(mode) && thread.callback(&context) != 0) return false;
  // The callback may have overwritten the name, which `print` passes on as a string.
  context.name[sizeof context.name - 1] = '\0';
  if (mode & ZEM_ERRMODE_STDERR) print(context);
  // Uses the context's status, not the element's, so a callback that sets ZEM_OK also prevents
  // flags.
  leave_behind(context.status, x87_flag(context.status), mode);
  element.results[0] = {context.res1, context.res1_im};
  element.results[1] = {context.res2, context.res2_im};
  return true;
}

}  // namespace qor::vm
