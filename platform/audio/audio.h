#pragma once

// Sound output in stereo. The program mixes all it plays in one source; an output asks that source
// for samples whenever it needs more.

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

// Frames a second of every output: a device that runs at another rate gets them converted.
constexpr int audioSampleRate = 44100;

// Writes the next samples: left and right in turn, -1 to 1, louder ones are clipped. Called on a
// thread of the output, which must not wait for anything slow.
using AudioSource = std::function<void(std::span<float> samples)>;

class AudioOutput {
public:
    virtual ~AudioOutput() = default;

    // Calls the source from now on. False: there is no device, or it is refused.
    [[nodiscard]] virtual bool Start(AudioSource source) = 0;
    // When this returns, the source is no longer called. It must not be called by the source.
    virtual void Stop() = 0;
    // False: it waits for the source however long that takes.
    virtual bool FollowsClock() const = 0;
};

// The device that the user has chosen in the desktop.
class AudioDevice final : public AudioOutput {
public:
    AudioDevice() = default;
    AudioDevice(const AudioDevice&) = delete;
    AudioDevice& operator=(const AudioDevice&) = delete;
    ~AudioDevice() override;

    bool Start(AudioSource source) override;
    void Stop() override;
    bool FollowsClock() const override { return true; }

private:
    AudioSource source;
    uint32_t device = 0; // 0: stopped
};

// Keeps what is played, for tests and for files. Time passes only when Advance is called.
class AudioMemory final : public AudioOutput {
public:
    bool Start(AudioSource newSource) override;
    void Stop() override;
    bool FollowsClock() const override { return false; }

    // Plays this many frames; without a source they are silent.
    void Advance(int frameCount);

    std::vector<float> samples; // all that was played, left and right in turn

private:
    AudioSource source;
};
