#include "platform/system/machine.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <thread>

namespace {

DateTime ToDateTime(const tm& time) {
    return {time.tm_year + 1900, time.tm_mon + 1, time.tm_mday, time.tm_hour,
            time.tm_min,         time.tm_sec,     time.tm_wday};
}

} // namespace

double ClockSeconds() {
    using Seconds = std::chrono::duration<double>;
    return Seconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

DateTime LocalNow() {
    const time_t now = std::time(nullptr);
    tm parts{};
    localtime_r(&now, &parts);
    return ToDateTime(parts);
}

DateTime UtcNow() {
    const time_t now = std::time(nullptr);
    tm parts{};
    gmtime_r(&now, &parts);
    return ToDateTime(parts);
}

int ProcessorCount() {
    return std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
}
