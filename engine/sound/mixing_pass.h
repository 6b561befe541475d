#pragma once

// How the thread that steers sound takes something away from the output's thread, which must never
// wait: it clears the atomic flag that tells the output to use the thing, calls WaitForMixingPass,
// and then has the thing for itself.

#include <atomic>
#include <cstdint>
#include <thread>

// Counts the starts and ends of passes, so it is odd while the output's thread mixes.
using MixingPassCounter = std::atomic<uint32_t>;

// Lives while the output's thread uses what the counter guards.
class MixingPass {
public:
    explicit MixingPass(MixingPassCounter& passes) : counter(passes) { counter++; }
    MixingPass(const MixingPass&) = delete;
    MixingPass& operator=(const MixingPass&) = delete;
    ~MixingPass() { counter++; }

private:
    MixingPassCounter& counter;
};

// Returns when the pass that is under way has ended: after some microseconds.
inline void WaitForMixingPass(const MixingPassCounter& counter) {
    const uint32_t seen = counter;
    while (seen % 2 == 1 && counter == seen) {
        std::this_thread::yield();
    }
}
