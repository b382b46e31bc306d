// What the vector-math layer keeps for each thread.
#pragma once
#include <qor/vector_math.h>

#include <cstdint>

namespace qor::vm {

// The fields of the mode word that have no constants of their own.
inline constexpr std::uint32_t accuracy_field = 0xF, error_field = 0xFF00, ftzdaz_field = 0x3C0000,
                               trap_field = 0xF000000, unnamed_field = 0x30000;

struct ZemThreadState {
  std::uint32_t mode = 0;  // 0: not read from the environment yet
  std::int32_t status = 0;
  ZemErrorCallBack callback = nullptr;
  const void* input_base = nullptr;
};

// The calling thread's record. It has no destructor, so the library can be unloaded while threads live that used it.
ZemThreadState& zem_thread_state();

// The thread's mode word, read from the environment at first.
std::uint32_t thread_mode();

// The mode word with those fields replaced that are set in `wanted`.
constexpr std::uint32_t with_fields(std::uint32_t mode, std::uint32_t wanted) {
  // There are three levels of accuracy: any other value is as good as none.
  if ((wanted & accuracy_field) > ZEM_EP) wanted &= ~accuracy_field;
  for (const std::uint32_t field : {accuracy_field, error_field, ftzdaz_field, trap_field, unnamed_field}) {
    if (wanted & field) mode = (mode & ~field) | (wanted & field);
  }
  return mode;
}

// Changes fields of the thread's mode for a while, as _zemSetMode does, and puts the whole word back.
class ScopedMode {
 public:
  explicit ScopedMode(std::uint32_t wanted) : mode_(zem_thread_state().mode), before_(mode_ ? mode_ : thread_mode()) {
    mode_ = with_fields(before_, wanted);
  }
  ~ScopedMode() { mode_ = before_; }
  ScopedMode(const ScopedMode&) = delete;

 private:
  std::uint32_t& mode_;
  std::uint32_t before_;
};

}  // namespace qor::vm
