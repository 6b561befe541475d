// What the leak sanitizer doesn't count in tests: memory that graphics drivers and the desktop's
// message bus keep until the program ends.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libdbus-1\n"
           "leak:libvulkan\n"
           "leak:libLLVM\n";
}
