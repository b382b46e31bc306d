// The shared library itself, as its users load it.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <qor/vector_math.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

TEST(Library, TellsItsProcessorBranch) { EXPECT_EQ(dll_cpu_version(), 5); }

// A copy of this program and of the library in a folder of their own, where the core library is missing.
TEST(Library, MissesItsCoreClearly) {
  if (std::getenv("QOR_TEST_ALONE")) {
    _zemGetMode();
    return;
  }
  namespace fs = std::filesystem;
  const fs::path folder = fs::temp_directory_path() / ("qor_alone_" + std::to_string(getpid()));
  fs::create_directory(folder);
  fs::copy_file("/proc/self/exe", folder / "alone");
  Dl_info library;
  dladdr(reinterpret_cast<void*>(_zemGetMode), &library);
  fs::copy_file(library.dli_fname, folder / "libqor_kernels.so");
  const std::string command =
      "cd " + folder.string() +
      " && QOR_TEST_ALONE=1 LD_LIBRARY_PATH= ./alone --gtest_filter=*MissesItsCoreClearly 2>errors >/dev/null";
  const int status = std::system(command.c_str());
  std::string errors(2000, ' ');
  FILE* file = std::fopen((folder / "errors").c_str(), "r");
  errors.resize(std::fread(errors.data(), 1, errors.size(), file));
  std::fclose(file);
  fs::remove_all(folder);
  EXPECT_EQ(WEXITSTATUS(status), 3);
  EXPECT_NE(errors.find("Cannot load " + (folder / "qor_core.2.so").string()), std::string::npos) << errors;
}

// The program may leave the directory from which it loaded the library.
TEST(Library, FindsItsCoreFromAnyDirectory) {
  if (std::getenv("QOR_TEST_MOVED")) {
    std::filesystem::current_path("/");
    _zemGetMode();
    return;
  }
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
  const std::string command = "cd " + program.parent_path().string() + " && QOR_TEST_MOVED=1 LD_LIBRARY_PATH=. ./" +
                              program.filename().string() + " --gtest_filter=*FindsItsCoreFromAnyDirectory >/dev/null";
  EXPECT_EQ(std::system(command.c_str()), 0);
}
