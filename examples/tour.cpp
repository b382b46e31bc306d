#include <cstdio>
extern "C" int dll_cpu_version();
int main() { std::printf("processor branch %d\n", dll_cpu_version()); }
