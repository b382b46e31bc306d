#include "platform/core_library.hpp"

#include <dlfcn.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <string>

namespace qor {
namespace {

constexpr const char* file_name = "qor_core.2.so";

// Looking for files changes errno, which is the caller's while all goes well.
struct KeptErrno {
  const int before = errno;
  ~KeptErrno() { errno = before; }
};

// The file that holds this code; empty when it was named without a folder. It is found while that file is loaded, since
// a relative name holds only until the program changes its directory, and never destroyed, since the first call may
// come while the process ends.
const std::filesystem::path& own_file = *new auto([] {
  const KeptErrno kept;
  Dl_info info;
  if (!dladdr(reinterpret_cast<const void*>(&core), &info) || !info.dli_fname) return std::filesystem::path();
  const std::filesystem::path file = info.dli_fname;
  std::error_code unknown;
  const std::filesystem::path folder = std::filesystem::canonical(file.parent_path(), unknown);
  return folder.empty() ? folder : folder / file.filename();
}());

// Prints a line and ends the process without its last steps, as these may have begun. What the program has printed must
// not be lost with it.
[[noreturn]] void fail(const std::string& what) {
  std::cout.flush();
  std::fflush(stdout);
  std::fprintf(stderr, "%s\n", what.c_str());
  std::_Exit(3);
}

// The library beside this one comes first, then the one beside the file that this one's name is a link to, then the
// system's own search.
void* open_library() {
  std::error_code unknown;
  const std::string beside = own_file.parent_path() / file_name;
  const std::string linked = std::filesystem::canonical(own_file, unknown).parent_path() / file_name;
  std::string reason;
  for (const std::string& name : {beside, linked, std::string(file_name)}) {
    if (void* const library = dlopen(name.c_str(), RTLD_NOW | RTLD_LOCAL)) return library;
    if (reason.empty()) reason = dlerror();
  }
  fail("Cannot load " + beside + " (" + reason + "), and the system's search finds no other");
}

CoreLibrary load() {
  const KeptErrno kept;
  void* const library = open_library();
  CoreLibrary functions;
#define QOR_CORE(result, name, parameters)                                        \
  functions.name = reinterpret_cast<result(*) parameters>(dlsym(library, #name)); \
  if (!functions.name) fail(std::string("The core library ") + file_name + " lacks " #name);
#include "core/functions.def"
  return functions;
}

}  // namespace

const CoreLibrary& core() {
  static CoreLibrary library = load();  // not constant, so that tests can put functions of their own in it
  return library;
}

}  // namespace qor

// The pool of threads, for programs that link the kernels alone.
const ThreaderTable* qor_serv_threader_table() { return qor::core().qor_serv_threader_table(); }
