// Memory, locks, environment and the end of the process.
#include <cpuid.h>
#include <sys/mman.h>

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "core/exports.hpp"

#ifdef __SANITIZE_ADDRESS__
// The sanitizer watches the bounds of what it hands out itself.
void* qor_serv_allocate(std::uint64_t size, std::int32_t alignment) {
  void* block = nullptr;
  return posix_memalign(&block, static_cast<std::size_t>(alignment), size ? size : 1) == 0 ? block : nullptr;
}

void qor_serv_deallocate(void* block) { std::free(block); }
#else
// A block lies within one of malloc, whose address stands before it: posix_memalign takes three times as long for small
// ones. Those of 32 MiB and more go back to the system each time they are freed, so they come in pages of 2 MiB if
// there are such: the first touch of many small pages can take longer than what is computed in them.
void* qor_serv_allocate(std::uint64_t size, std::int32_t alignment) {
  constexpr std::uint64_t large = 32 << 20, large_page = 2 << 20;
  const std::uint64_t unit = size < large ? std::uint64_t(alignment) : large_page;
  if (size > PTRDIFF_MAX - 2 * large_page) return nullptr;
  void* const whole = std::malloc(size + unit + sizeof whole);
  if (!whole) return nullptr;
  const std::uintptr_t earliest = reinterpret_cast<std::uintptr_t>(whole) + sizeof whole;
  void* const block = reinterpret_cast<void*>((earliest + unit - 1) / unit * unit);
  static_cast<void**>(block)[-1] = whole;
  if (size >= large) madvise(block, size, MADV_HUGEPAGE);
  return block;
}

void qor_serv_deallocate(void* block) {
  if (block) std::free(static_cast<void**>(block)[-1]);
}
#endif

// A lock is a word that is 0 when free and 1 when held.
void qor_serv_lock(std::uint32_t* word) {
  std::atomic_ref<std::uint32_t> lock(*word);
  while (lock.exchange(1, std::memory_order_acquire) != 0) lock.wait(1, std::memory_order_relaxed);
}

void qor_serv_unlock(std::uint32_t* word) {
  std::atomic_ref<std::uint32_t> lock(*word);
  lock.store(0, std::memory_order_release);
  lock.notify_one();
}

// The length of the value; 0 when the variable is not set, is empty or does not fit.
std::int32_t qor_serv_getenv(const char* name, char* buffer, std::int32_t size) {
  const char* value = std::getenv(name);
  const std::size_t length = value ? std::strlen(value) : 0;
  if (length == 0 || size <= 0 || length >= static_cast<std::size_t>(size)) return 0;
  std::memcpy(buffer, value, length + 1);
  return static_cast<std::int32_t>(length);
}

std::int32_t qor_serv_memcpy_s(void* to, std::uint64_t room, const void* from, std::uint64_t count) {
  if (count == 0) return 0;
  if (!to || !from || count > room) return 22;  // EINVAL, and nothing is copied
  std::memcpy(to, from, count);
  return 0;
}

void qor_serv_exit(std::int32_t code) { std::exit(code); }

// Whether the processor has the vector forms of the AES instructions.
std::int32_t qor_serv_cpuisjqo() {
  unsigned a, b, c, d;
  return __get_cpuid_count(7, 0, &a, &b, &c, &d) && (c & bit_VAES);
}
