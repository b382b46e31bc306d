// Memory, locks, environment and the end of the process.
#include <cpuid.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "core/exports.hpp"

void* qor_serv_allocate(std::uint64_t size, std::int32_t alignment) {
  void* block = nullptr;
  return posix_memalign(&block, static_cast<std::size_t>(alignment), size ? size : 1) == 0 ? block : nullptr;
}

void qor_serv_deallocate(void* block) { std::free(block); }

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
