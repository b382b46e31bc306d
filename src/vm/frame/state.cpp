extern "C" [[gnu::visibility("default")]] int dll_cpu_version() { return 5; }
