#include "platform/system/memory.h"

#include <unistd.h>

uint64_t BuiltInMemory() {
    return static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
}
