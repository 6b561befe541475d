// What the sanitizers leave out in tests: memory that graphics drivers and the desktop's message
// bus and fontconfig keep until the program ends, and races within drivers and window toolkits,
// whose locks the sanitizer doesn't see.

extern "C" const char* __lsan_default_suppressions() {
    return "leak:libdbus-1\n"
           "leak:libfontconfig\n"
           "leak:libassimp\n"    // only tests read with it
           "leak:libvorbisenc\n" // only they encode
           "leak:libvulkan\n"
           "leak:libVkLayer\n"
           "leak:libLLVM\n";
}

#ifdef __SANITIZE_ADDRESS__
// Nothing is unloaded, or the leaks of a driver that is gone could not be told from ours.
extern "C" int dlclose(void*) {
    return 0;
}
#endif

extern "C" const char* __tsan_default_options() {
    return "ignore_noninstrumented_modules=1";
}

extern "C" const char* __tsan_default_suppressions() {
    return "race:libvulkan\n"
           "race:libVkLayer\n";
}
