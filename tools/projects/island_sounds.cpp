#include "tools/projects/island_sounds.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/basics/random.h"

namespace {

constexpr int sampleRate = 22050;
using Samples = std::vector<float>; // from -1 to 1

constexpr float fullTurn = 2 * std::numbers::pi_v<float>;

float SecondsAt(size_t sample) {
    return static_cast<float>(sample) / sampleRate;
}

Samples Silence(float seconds) {
    return Samples(static_cast<size_t>(seconds * sampleRate));
}

// A plucked metal tongue.
void AddTone(Samples& samples, float start, float frequency, float volume) {
    constexpr struct {
        float pitch, volume, fading;
    } partials[] = {{1, 1, 3}, {2, 0.35f, 5}, {3.01f, 0.12f, 8}, {5.4f, 0.1f, 16}};
    for (auto i = static_cast<size_t>(start * sampleRate); i < samples.size(); i++) {
        const float time = SecondsAt(i) - start;
        const float attack = std::min(time * 250, 1.0f);
        for (const auto& partial : partials) {
            samples[i] += volume * attack * partial.volume * std::exp(-partial.fading * time) *
                          std::sin(fullTurn * frequency * partial.pitch * time);
        }
    }
}

// Noise without the heights above a frequency, as loud at each of them.
Samples SoftNoise(float seconds, float frequency, uint32_t seed) {
    Samples samples = Silence(seconds);
    RandomGenerator random = {seed};
    const float share = 1 - std::exp(-fullTurn * frequency / sampleRate);
    float first = 0, second = 0;
    for (float& sample : samples) {
        first += share * (2 * NextRandomFraction(random) - 1 - first);
        second += share * (first - second);
        sample = second / std::sqrt(share);
    }
    return samples;
}

// Its end runs into its beginning.
Samples Looped(const Samples& samples, float overlap) {
    const auto length = static_cast<size_t>(overlap * sampleRate);
    Samples loop(samples.begin(), samples.end() - static_cast<ptrdiff_t>(length));
    for (size_t i = 0; i < length; i++) {
        const float part = static_cast<float>(i) / static_cast<float>(length);
        loop[i] = std::sqrt(part) * loop[i] + std::sqrt(1 - part) * samples[loop.size() + i];
    }
    return loop;
}

Samples Sea() {
    constexpr float length = 8, overlap = 1;
    Samples low = SoftNoise(length + overlap, 350, 3);
    const Samples high = SoftNoise(length + overlap, 2400, 4);
    for (size_t i = 0; i < low.size(); i++) {
        const float swell = std::sin(fullTurn * SecondsAt(i) / 4);
        const float breaking = std::max(std::sin(fullTurn * SecondsAt(i) / 4 - 0.9f), 0.0f);
        low[i] = 0.4f * low[i] * (1 + 0.5f * swell) + 0.35f * high[i] * breaking * breaking;
    }
    return Looped(low, overlap);
}

Samples Step(uint32_t seed) {
    Samples samples = SoftNoise(0.14f, 1500, seed);
    for (size_t i = 0; i < samples.size(); i++) {
        const float time = SecondsAt(i);
        samples[i] *= 0.5f * std::min(time * 200, 1.0f) * std::exp(-34 * time);
    }
    return samples;
}

Samples Knock() {
    Samples samples = SoftNoise(0.3f, 700, 9);
    for (size_t i = 0; i < samples.size(); i++) {
        const float time = SecondsAt(i);
        samples[i] = std::exp(-22 * time) *
                     (0.6f * samples[i] + 0.7f * std::sin(fullTurn * (150 - 90 * time) * time));
    }
    return samples;
}

// The five notes that always sound well together, from D on.
constexpr int scaleNotes = 8;
float NoteFrequency(int note) {
    constexpr int steps[] = {0, 2, 4, 7, 9};
    const int halfTones = 12 * (note / 5) + steps[note % 5];
    return 293.66f * std::pow(2.0f, static_cast<float>(halfTones) / 12);
}

Samples Note(int note) {
    Samples samples = Silence(1.3f);
    AddTone(samples, 0, NoteFrequency(note), 0.33f);
    return samples;
}

Samples Fanfare() {
    Samples samples = Silence(4);
    for (int i = 0; i < scaleNotes; i++) {
        AddTone(samples, 0.13f * static_cast<float>(i), NoteFrequency(i), 0.2f);
    }
    for (const int note : {0, 2, 3, 5, 7}) {
        AddTone(samples, 1.25f, NoteFrequency(note), 0.16f);
    }
    return samples;
}

std::vector<uint8_t> WavFile(const Samples& samples) {
    std::vector<uint8_t> bytes;
    const auto addText = [&](std::string_view text) {
        bytes.insert(bytes.end(), text.begin(), text.end());
    };
    const auto addNumber = [&](uint32_t number, int size) {
        for (int i = 0; i < size; i++) {
            bytes.push_back(static_cast<uint8_t>(number >> (8 * i)));
        }
    };
    const auto dataSize = static_cast<uint32_t>(2 * samples.size());
    addText("RIFF");
    addNumber(36 + dataSize, 4);
    addText("WAVEfmt ");
    addNumber(16, 4);
    addNumber(1, 2); // plain samples
    addNumber(1, 2); // one channel
    addNumber(sampleRate, 4);
    addNumber(2 * sampleRate, 4);
    addNumber(2, 2);
    addNumber(16, 2);
    addText("data");
    addNumber(dataSize, 4);
    for (const float sample : samples) {
        const float level = std::clamp(sample, -1.0f, 1.0f) * 32767;
        addNumber(static_cast<uint16_t>(static_cast<int16_t>(level)), 2);
    }
    return bytes;
}

} // namespace

std::vector<SoundFile> MakeIslandSounds() {
    std::vector<SoundFile> files = {{"sea.wav", WavFile(Sea())},
                                    {"step1.wav", WavFile(Step(1))},
                                    {"step2.wav", WavFile(Step(2))},
                                    {"knock.wav", WavFile(Knock())},
                                    {"won.wav", WavFile(Fanfare())}};
    for (int i = 0; i < scaleNotes; i++) {
        files.push_back({"note" + std::to_string(i) + ".wav", WavFile(Note(i))});
    }
    return files;
}
