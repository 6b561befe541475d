#include "engine/sound/wave_parts.h"

#include <algorithm>
#include <cstdlib>

#include "engine/sound/samples.h"
#include "platform/basics/convert.h"

namespace {

constexpr size_t longPauseSamples = 10000;
constexpr size_t shortPauseSamples = 4410;

// Where three loud samples in a row start next; the last sample if nowhere.
int FindLoudPlace(std::span<const int16_t> samples, int from, float threshold) {
    const auto rest = samples.subspan(static_cast<size_t>(from));
    const auto found = std::search_n(
        rest.begin(), rest.end(), 3, threshold,
        [](int sample, float limit) { return static_cast<float>(std::abs(sample)) > limit; });
    return std::min(from + static_cast<int>(found - rest.begin()),
                    static_cast<int>(samples.size()) - 1);
}

std::span<const int16_t> SamplesOf(const WaveMemory& wave, WavePart part) {
    const int end = std::clamp(part.end, 0, static_cast<int>(wave.samples.size()));
    const int start = std::clamp(part.start, 0, end);
    return {wave.samples.begin() + start, wave.samples.begin() + end};
}

} // namespace

void BuildPartTable(WaveMemory& wave, const SilenceSettings& settings) {
    const int count = static_cast<int>(wave.samples.size());
    const double length = settings.silenceLength;
    wave.parts = {};
    wave.partCount = 0;
    for (int i = 0; i < count && i + length + 2 < count && wave.partCount < maxSilences;) {
        const int loud = FindLoudPlace(wave.samples, i, settings.silenceThreshold);
        if (loud > i && loud - i >= length) {
            wave.parts[wave.partCount].end = i;
            wave.parts[++wave.partCount].start = loud;
        }
        i = loud + 1;
    }
    wave.parts[wave.partCount].end = count;
}

std::optional<std::vector<int16_t>> ComposeWave(const WaveMemory& wave,
                                                std::span<const int32_t> list, int gap,
                                                float factor) {
    std::vector<int16_t> sound;
    for (size_t i = 0; i < list.size() && list[i] >= 0; i++) {
        std::span<const int16_t> part;
        size_t silence = 0;
        if (list[i] == longPausePart || list[i] == shortPausePart) {
            silence = list[i] == longPausePart ? longPauseSamples : shortPauseSamples;
        } else if (list[i] < maxSilences) {
            part = SamplesOf(wave, wave.parts[list[i] + 1]);
            silence = static_cast<size_t>(std::max(gap, 0));
        } else {
            return std::nullopt;
        }
        if (sound.size() + part.size() + silence > maxSoundSamples) {
            return std::nullopt;
        }
        for (const int16_t sample : part) {
            sound.push_back(
                static_cast<int16_t>(TruncateToRange(sample * factor, INT16_MIN, INT16_MAX)));
        }
        sound.resize(sound.size() + silence);
    }
    return sound;
}
