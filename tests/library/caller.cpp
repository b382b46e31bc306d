// Opens a library of kernels and calls it: caller LIBRARY [MOMENT], where the moment is "end" for the end of the
// process, or "elsewhere" for a working directory other than the one where the library was opened.
#include <dlfcn.h>

#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <string_view>

#include <unistd.h>

void* library;

void call() { reinterpret_cast<std::uint32_t (*)()>(dlsym(library, "_zemGetMode"))(); }

struct LastCall {
  bool wanted = false;
  ~LastCall() {
    if (wanted) call();
  }
} last_call;

int main(int count, char** argument) {
  const std::string_view moment = count > 2 ? argument[2] : "";
  std::puts("printed before");
  errno = 0;
  library = dlopen(argument[1], RTLD_NOW);
  if (!library) return std::puts(dlerror()), 1;
  if (moment == "elsewhere" && chdir("/") != 0) return 1;
  last_call.wanted = moment == "end";
  if (!last_call.wanted) call();
  return errno;  // loading and calls that succeed leave it alone
}
