#include <qor/vector_math.h>
#include <cstdio>
int main() { std::printf("processor branch %d\n", dll_cpu_version()); }
