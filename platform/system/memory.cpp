#include "platform/system/memory.h"

#include <unistd.h>

#include <string>

#include "platform/basics/text_numbers.h"
#include "platform/files/files.h"

uint64_t BuiltInMemory() {
    return static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
}

uint64_t AvailableMemory() {
    constexpr std::string_view name = "MemAvailable:"; // in KB
    const std::string text = ReadTextFile("/proc/meminfo").value_or(std::string());
    const size_t place = text.find(name);
    return place == text.npos
               ? BuiltInMemory()
               : static_cast<uint64_t>(ParseDouble(text.substr(place + name.size()))) * 1024;
}
