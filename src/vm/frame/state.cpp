/*
 * Holds each thread's mode, error status, callback and input base, and exports the functions that
 * read and change them. A mode of 0 means that none has been settled yet: `thread_mode` then
 * builds one from the environment, fills in defaults and stores it. The exported functions obtain
 * the mode through `thread_mode`, so they work in any order and even the first change returns a
 * real previous mode.
 */
#include "vm/frame/state.hpp"

#include <optional>
#include <string_view>
#include <utility>

#include "platform/core_library.hpp"

namespace qor::vm {
namespace {

// Constant initialization spares each access a check whether the thread's copy has been
// constructed.
constinit thread_local ZemThreadState state;
// One for all threads, unlike the state: each thread reads the environment for itself.
std::uint32_t zem_env_lock = 0;

struct Keyword {
  std::string_view text;
  std::uint32_t bits;
};
// The first keyword that the text begins with counts.
constexpr Keyword zem_mode_keywords[] = {
    {"LA", ZEM_LA},
    {"HA", ZEM_HA},
    {"EP", ZEM_EP},
    {"DEFAULT_PRECISION", 0},
    {"FLOAT_CONSISTENT", 0x10},
    {"DOUBLE_CONSISTEN", 0x20},
    {"RESTORE", 0x30},
    {"ERRMODE_IGNORE", ZEM_ERRMODE_IGNORE},
    {"ERRMODE_ERRNO", ZEM_ERRMODE_ERRNO},
    {"ERRMODE_STDERR", ZEM_ERRMODE_STDERR},
    {"ERRMODE_EXCEPT", ZEM_ERRMODE_EXCEPT},
    {"ERRMODE_CALLBACK", ZEM_ERRMODE_CALLBACK},
    {"ERRMODE_NOERR", ZEM_ERRMODE_NOERR},
    {"ERRMODE_DEFAULT", ZEM_ERRMODE_DEFAULT},
    {"TRAP_INVALID", ZEM_TRAP_INVALID},
    {"TRAP_DIVBYZERO", ZEM_TRAP_DIVBYZERO},
    {"TRAP_OVERFLOW", ZEM_TRAP_OVERFLOW},
    {"TRAP_UNDERFLOW", ZEM_TRAP_UNDERFLOW},
};

// The bits of "ZEM_" keywords with single commas between them; nothing when any of them is wrong.
std::optional<std::uint32_t> parse_mode(std::string_view text) {
  std::uint32_t bits = 0;
  while (true) {
    // Also rejects an empty text, and so a comma at the end.
    if (!text.starts_with("ZEM_")) return {};
    text.remove_prefix(4);
    const Keyword* found = nullptr;
    for (const Keyword& keyword : zem_mode_keywords) {
      if (text.starts_with(keyword.text)) {
        found = &keyword;
        break;
      }
    }
    if (!found) return {};
    bits |= found->bits;
    text.remove_prefix(found->text.size());
    if (text.empty()) return bits;
    // Something other than a comma after a keyword spoils the whole text: "ZEM_HA,ZEM_EP" is
    // accepted, "ZEM_HAX" is not.
    if (text.front() != ',') return {};
    text.remove_prefix(1);
  }
}

std::optional<std::uint32_t> zem_read_mode_env() {
  char value[256];
  core().qor_serv_lock(&zem_env_lock);
  const std::int32_t length = core().qor_serv_getenv("QOR_ZEM_MODE", value, sizeof value);
  core().qor_serv_unlock(&zem_env_lock);
  // An empty variable counts like one that is not set.
  if (length <= 0) return {};
  return parse_mode(value);
}

// Runs when a thread has no mode yet; kept out of line so that `thread_mode` stays short.
[[gnu::noinline, gnu::cold]] std::uint32_t first_mode() {
  std::uint32_t mode = zem_read_mode_env().value_or(0);
  // The two fields get their defaults separately: "ZEM_LA" alone keeps its accuracy and gains the
  // default error mode. A text that does not parse yields both defaults.
  if (!(mode & accuracy_field)) mode |= ZEM_HA;
  if (!(mode & error_field)) mode |= ZEM_ERRMODE_DEFAULT;
  return state.mode = mode;
}

}  // namespace

ZemThreadState& zem_thread_state() { return state; }

std::uint32_t thread_mode() {
  const std::uint32_t mode = state.mode;
  return mode ? mode : first_mode();
}

}  // namespace qor::vm

using namespace qor::vm;
#define EXPORT [[gnu::visibility("default")]]

extern "C" {

EXPORT uint32_t _zemGetMode() { return thread_mode(); }

EXPORT uint32_t _zemSetMode(uint32_t wanted) {
  const std::uint32_t old = thread_mode();
  // Stored directly; `old` has to be read before.
  zem_thread_state().mode = with_fields(old, wanted);
  return old;
}

EXPORT int32_t qor_zem_kernel_GetTTableIndex() { return qor_zem_kernel_GetTTableIndexM(nullptr, thread_mode()); }

EXPORT int32_t qor_zem_kernel_GetTTableIndexM(const void*, uint32_t mode) {
  const std::uint32_t accuracy = mode & accuracy_field;
  // Tables are numbered from the accuracy less one; an accuracy outside the range gets the table
  // of ZEM_HA.
  return accuracy >= ZEM_LA && accuracy <= ZEM_EP ? int32_t(accuracy) - 1 : ZEM_HA - 1;
}

EXPORT int32_t _zemSetErrStatus(int32_t status) { return std::exchange(zem_thread_state().status, status); }
EXPORT int32_t _zemGetErrStatus() { return zem_thread_state().status; }
// Returns the status that it clears.
EXPORT int32_t _zemClearErrStatus() { return _zemSetErrStatus(0); }

EXPORT ZemErrorCallBack _zemSetErrorCallBack(ZemErrorCallBack callback) {
  // The other reactions survive; the callback bit follows the pointer, so registering a callback
  // also switches it on and null switches it off.
  const std::uint32_t others = thread_mode() & error_field & ~std::uint32_t{ZEM_ERRMODE_CALLBACK};
  _zemSetMode(others | (callback ? ZEM_ERRMODE_CALLBACK : 0));
  return std::exchange(zem_thread_state().callback, callback);
}
EXPORT ZemErrorCallBack _zemGetErrorCallBack() { return zem_thread_state().callback; }
EXPORT ZemErrorCallBack _zemClearErrorCallBack() { return _zemSetErrorCallBack(nullptr); }

// Returns the new base, not the previous one as the other setters do. Null makes `handle_failure`
// report indexes unshifted.
EXPORT const void* _zemSetInterfInputVectorPointer(const void* base) { return zem_thread_state().input_base = base; }

// Every service is exported under a second name.
#define SECOND_NAME(result, service, parameters) \
  EXPORT [[gnu::alias("_zem" #service)]] result qor_zem_kernel_##service parameters;
// An alias must name a function defined in the same translation unit, so these lines have to stay
// with the definitions above.
SECOND_NAME(uint32_t, SetMode, (uint32_t))
SECOND_NAME(uint32_t, GetMode, ())
SECOND_NAME(int32_t, SetErrStatus, (int32_t))
SECOND_NAME(int32_t, GetErrStatus, ())
SECOND_NAME(int32_t, ClearErrStatus, ())
SECOND_NAME(ZemErrorCallBack, SetErrorCallBack, (ZemErrorCallBack))
SECOND_NAME(ZemErrorCallBack, GetErrorCallBack, ())
SECOND_NAME(ZemErrorCallBack, ClearErrorCallBack, ())
SECOND_NAME(const void*, SetInterfInputVectorPointer, (const void*))

EXPORT int32_t dll_cpu_version() { return 5; }

}  // extern "C"
