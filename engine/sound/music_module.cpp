#include "engine/sound/music_module.h"

#include <algorithm>

#include "engine/sound/module_files.h"
#include "engine/sound/samples.h"

namespace {

constexpr int fastestTempo = 1000;

} // namespace

std::optional<MusicModule> ReadMusicModule(const SharedBytes& data, std::string& reason) {
    std::optional<MusicModule> module = IsS3mData(data)  ? ReadS3mFile(data, reason)
                                        : IsXmData(data) ? ReadXmFile(data, reason)
                                                         : ReadModFile(data, reason);
    if (!module) {
        return std::nullopt;
    }
    if (std::ranges::none_of(module->orders,
                             [&](uint8_t pattern) { return pattern < module->patterns.size(); })) {
        return Refuse(reason, "has no pattern to play");
    }
    if (module->initialSpeed == 0) {
        module->initialSpeed = defaultSpeed;
    }
    module->initialTempo = module->initialTempo == 0
                               ? defaultTempo
                               : std::clamp(module->initialTempo, slowestTempo, fastestTempo);
    return module;
}

const ModulePattern* PatternAt(const MusicModule& module, int orderPosition) {
    if (orderPosition < 0 || orderPosition >= std::ssize(module.orders)) {
        return nullptr;
    }
    const size_t number = module.orders[orderPosition];
    return number < module.patterns.size() ? &module.patterns[number] : nullptr;
}

const PatternCell* CellAt(const MusicModule& module, int channel, int orderPosition, int row) {
    const ModulePattern* pattern = PatternAt(module, orderPosition);
    if (pattern == nullptr || channel < 0 || channel >= module.channelCount || row < 0 ||
        row >= pattern->rowCount) {
        return nullptr;
    }
    return &pattern->cells[row * module.channelCount + channel];
}

ModulePattern MakeEmptyPattern(int rowCount, int channelCount, PatternCell emptyCell) {
    return {rowCount, std::vector(static_cast<size_t>(rowCount * channelCount), emptyCell)};
}

size_t StoredValueCount(MemoryReadStream& stream, size_t valueCount, size_t valueSize) {
    // Trackers give unused samples a length of one word, with or without storing it.
    constexpr size_t unusedSampleLength = 2;
    const size_t count = std::min(valueCount, BytesLeft(stream) / valueSize);
    stream.failed |= (count == 0 && valueCount > unusedSampleLength) || count > maxSoundSamples;
    return stream.failed ? 0 : count;
}

SampleWave MakeSampleWave(std::vector<int16_t> values, SampleLoop loop) {
    if (values.empty()) {
        return {};
    }
    loop.length =
        loop.start < values.size() ? std::min(loop.length, values.size() - loop.start) : 0;
    if (loop.length > 0) {
        const size_t end = loop.start + loop.length;
        const int16_t turningValue = values[std::min(end, values.size() - 1)];
        values.resize(end);
        if (loop.pingPong) {
            values.push_back(turningValue);
            for (size_t i = end - 1; i > loop.start; i--) {
                values.push_back(values[i]);
            }
            loop.length *= 2;
        }
    }
    const int length = static_cast<int>(values.size());
    values.push_back(loop.length > 0 ? values[loop.start] : values.back());
    return {std::move(values), length, static_cast<int>(loop.length)};
}
