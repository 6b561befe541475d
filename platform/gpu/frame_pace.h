#pragma once

// Usually the driver waits for the display. Where nothing does, a view that always moves would keep
// the processor busy.

#include <algorithm>
#include <chrono>
#include <thread>

struct FramePace {
    std::chrono::steady_clock::time_point nextFrame = {};

    void Wait() {
        constexpr std::chrono::microseconds frameTime(16'667);
        const auto now = std::chrono::steady_clock::now();
        std::this_thread::sleep_until(nextFrame);
        nextFrame = std::max(nextFrame, now) + frameTime;
    }
};
