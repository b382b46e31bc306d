#include "platform/core_library.hpp"

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

namespace qor {
namespace {

constexpr const char* file_name = "qor_core.2.so";

// The folder of the file that holds this code; empty when the file was named without one. It is found while that file
// is loaded, since a relative name holds only until the program changes its directory.
const std::filesystem::path own_folder = [] {
  Dl_info info;
  if (!dladdr(reinterpret_cast<const void*>(&core), &info) || !info.dli_fname) return std::filesystem::path();
  const std::filesystem::path folder = std::filesystem::path(info.dli_fname).parent_path();
  std::error_code unknown;
  return folder.empty() ? folder : std::filesystem::absolute(folder, unknown).lexically_normal();
}();

[[noreturn]] void fail(const std::string& what) {
  std::fprintf(stderr, "%s\n", what.c_str());
  std::_Exit(3);
}

// The library beside this one comes first, then the system's own search.
CoreLibrary load() {
  const std::string beside = own_folder / file_name;
  void* library = dlopen(beside.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) {
    const std::string reason = dlerror();
    library = dlopen(file_name, RTLD_NOW | RTLD_LOCAL);
    if (!library) fail("Cannot load " + beside + " (" + reason + "), and the system's search finds no other");
  }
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
