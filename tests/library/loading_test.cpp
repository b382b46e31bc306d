// The shared library itself, as its users load it.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <qor/vector_math.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <string>

namespace fs = std::filesystem;

namespace {

class Library : public testing::Test {
 protected:
  // Where this program and the libraries are, and an empty folder.
  const fs::path bin = fs::read_symlink("/proc/self/exe").parent_path();
  const fs::path folder = fs::temp_directory_path() / ("qor_library_" + std::to_string(getpid()));

  Library() { fs::create_directory(folder); }
  ~Library() override { fs::remove_all(folder); }

  // What a program prints that calls the library of that name in some folder, and the code with which it ends.
  std::string call(const fs::path& from, const std::string& name, const std::string& moment = "") const {
    const std::string program = "LD_LIBRARY_PATH= " + (bin / "library_caller").string();
    const std::string command = "cd " + from.string() + " && " + program + " " + name + " " + moment + " 2>&1";
    FILE* const output = popen(command.c_str(), "r");
    std::string printed(4000, ' ');
    printed.resize(std::fread(printed.data(), 1, printed.size(), output));
    return printed + std::to_string(WEXITSTATUS(pclose(output)));
  }
};

TEST_F(Library, TellsItsProcessorBranch) { EXPECT_EQ(dll_cpu_version(), 5); }

TEST_F(Library, FindsItsCore) {
  const std::string kernels = "./libqor_kernels.so", well = "printed before\n0";
  EXPECT_EQ(call(bin, kernels), well);
  EXPECT_EQ(call(bin, kernels, "elsewhere"), well);
  EXPECT_EQ(call(bin, kernels, "end"), well);
  fs::create_symlink(bin / kernels, folder / kernels);
  EXPECT_EQ(call(folder, kernels), well);
}

TEST_F(Library, MissesItsCoreClearly) {
  fs::copy_file(bin / "libqor_kernels.so", folder / "libqor_kernels.so");
  const std::string printed = call(folder, "./libqor_kernels.so");
  EXPECT_TRUE(printed.starts_with("printed before\nCannot load " + (folder / "qor_core.2.so").string())) << printed;
  EXPECT_TRUE(printed.ends_with("\n3")) << printed;
}

}  // namespace
