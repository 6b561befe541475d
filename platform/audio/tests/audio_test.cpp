#include "platform/audio/audio.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>

namespace {

// Counts the frames it has written: left up, right down.
AudioSource Ramp(int& frame) {
    return [&frame](std::span<float> samples) {
        for (size_t i = 0; i + 1 < samples.size(); i += 2) {
            samples[i] = static_cast<float>(frame);
            samples[i + 1] = static_cast<float>(-frame++);
        }
    };
}

} // namespace

TEST(AudioMemory, KeepsWhatIsPlayedWithoutGaps) {
    AudioMemory output;
    int frame = 0;
    ASSERT_TRUE(output.Start(Ramp(frame)));
    output.Advance(1500);
    output.Advance(1);
    output.Stop();
    output.Advance(2);
    ASSERT_EQ(output.samples.size(), 1503u * 2);
    for (int i = 0; i < 1501; i++) {
        ASSERT_EQ(output.samples[i * 2], i);
        ASSERT_EQ(output.samples[i * 2 + 1], -i);
    }
    EXPECT_EQ(output.samples.back(), 0);
}

// The library's driver without a device takes samples at the speed of a real one.
TEST(AudioDevice, AsksUntilItIsStopped) {
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    std::atomic<int> calls = 0;
    AudioDevice output;
    for (int run = 0; run < 2; run++) {
        calls = 0;
        ASSERT_TRUE(output.Start([&](std::span<float> samples) {
            EXPECT_TRUE(!samples.empty() && samples.size() % 2 == 0);
            calls++;
            calls.notify_all();
        }));
        for (int seen = 0; seen < 3; seen = calls) {
            calls.wait(seen);
        }
        output.Stop();
        const int atEnd = calls;
        output.Stop();
        EXPECT_EQ(calls, atEnd);
    }
    setenv("SDL_AUDIODRIVER", "no such driver", 1);
    EXPECT_FALSE(output.Start([](std::span<float>) {}));
}
