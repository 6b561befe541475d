// S3M files. The header is followed by the orders and by the places of instruments and patterns,
// which are counted in paragraphs of 16 bytes.

#include <algorithm>

#include "engine/sound/module_files.h"
#include "engine/sound/periods.h"
#include "engine/sound/samples.h"
#include "engine/sound/song.h"

namespace {

constexpr size_t paragraph = 16;
constexpr int maxOrders = 4104;
constexpr int maxInstruments = 256;
constexpr int sampledInstrument = 1; // the other types are empty, or for a synthesizer chip
constexpr int loopFlag = 1, stereoFlag = 2, sixteenBitFlag = 4;
constexpr int channelBits = 31, hasNote = 0x20, hasVolume = 0x40, hasEffect = 0x80;
constexpr int noNoteByte = 255;

using ChannelSettings = std::array<uint8_t, maxMusicChannels>;
constexpr int channelOff = 255;

float PanFromSetting(int setting) {
    constexpr float step = 0.071428575f;
    const int place = setting & 0x7F;
    return place < 8    ? 0.5f - static_cast<float>(place) * step
           : place < 16 ? 0.5f + static_cast<float>(place - 8) * step
                        : 0.5f;
}

std::vector<size_t> ReadPlaces(MemoryReadStream& stream, int count) {
    std::vector<size_t> places(static_cast<size_t>(count));
    for (size_t& place : places) {
        place = ReadU16(stream) * paragraph;
    }
    return places;
}

// Values are unsigned. Of a stereo sample all left ones come first.
std::vector<int16_t> ReadValues(MemoryReadStream& stream, size_t length, int flags) {
    const bool wide = (flags & sixteenBitFlag) != 0;
    const size_t valueSize = wide ? 2 : 1;
    const auto read = [&]() -> int { return wide ? ReadU16(stream) : ReadU8(stream); };
    std::vector<int> stored(StoredValueCount(stream, length, valueSize));
    std::ranges::generate(stored, read);
    if ((flags & stereoFlag) != 0) {
        for (size_t i = 0; i < stored.size() && BytesLeft(stream) >= valueSize; i++) {
            stored[i] = (stored[i] + read()) / 2;
        }
    }
    std::vector<int16_t> values(stored.size());
    std::ranges::transform(stored, values.begin(), [wide](int value) {
        return wide ? static_cast<int16_t>(static_cast<float>(value - 32767) * 0.6666667f)
                    : static_cast<int16_t>((value - 127) * 192);
    });
    return values;
}

ModuleSample ReadInstrument(MemoryReadStream& stream) {
    ModuleSample sample;
    const int type = ReadU8(stream);
    SkipBytes(stream, 12);
    const size_t placeHigh = ReadU8(stream);
    const size_t place = (placeHigh << 16 | ReadU16(stream)) * paragraph;
    const size_t length = ReadU32(stream);
    const size_t loopBegin = ReadU32(stream);
    const size_t loopEnd = ReadU32(stream);
    sample.volume = ReadU8(stream);
    SkipBytes(stream, 2);
    const int flags = ReadU8(stream);
    const S3mTuning tuning = TuningFromC2Spd(ReadU32(stream));
    sample.finetune = tuning.finetune;
    sample.noteOffset = tuning.noteOffset;
    SkipBytes(stream, 12);
    sample.name = ReadTextField(stream, 28);
    if (type == sampledInstrument && length > 0) {
        const bool loops = (flags & loopFlag) != 0 && loopEnd > loopBegin;
        SeekTo(stream, place);
        sample.wave = MakeSampleWave(ReadValues(stream, length, flags),
                                     ModSampleLoop(loopBegin, loops ? loopEnd - loopBegin : 0));
    }
    return sample;
}

// `lastInstrument` is the one that the channel had last in this pattern.
void ReadCell(MemoryReadStream& stream, int content, const MusicModule& module,
              uint8_t& lastInstrument, PatternCell& cell) {
    if ((content & hasNote) != 0) {
        const int note = ReadU8(stream);
        cell.instrument = ReadU8(stream);
        lastInstrument = cell.instrument != 0 ? cell.instrument : lastInstrument;
        if (note != noNoteByte) {
            const int offset = lastInstrument < module.samples.size()
                                   ? module.samples[lastInstrument].noteOffset
                                   : 0;
            cell.note = static_cast<int16_t>(std::max((note >> 4) * 12 + (note & 15) + offset, 0));
        }
    }
    if ((content & hasVolume) != 0) {
        cell.volume = ReadU8(stream);
    }
    if ((content & hasEffect) != 0) {
        cell.effect = ReadU8(stream);
        cell.parameter = ReadU8(stream);
        if (S3mEffectCode(cell.effect) == Effect::PatternBreak) {
            cell.parameter = RowOfPatternBreak(cell.parameter);
        }
    }
}

// The pattern gets all 32 channels; the module's count grows to those that are used. What stands in
// channels that the song has switched off is no part of it.
ModulePattern ReadPattern(MemoryReadStream& stream, size_t place, const ChannelSettings& settings,
                          MusicModule& module) {
    ModulePattern pattern =
        MakeEmptyPattern(usualRowCount, maxMusicChannels, {.volume = s3mNoVolume});
    if (place == 0) {
        return pattern;
    }
    SeekTo(stream, place + 2);
    std::array<uint8_t, maxMusicChannels> lastInstruments = {};
    for (int row = 0; row < usualRowCount; row++) {
        for (int content = ReadU8(stream); content != 0; content = ReadU8(stream)) {
            const int channel = content & channelBits;
            PatternCell unused;
            const bool isOff = settings[channel] == channelOff;
            module.channelCount = std::max(module.channelCount, isOff ? 0 : channel + 1);
            ReadCell(stream, content, module, lastInstruments[channel],
                     isOff ? unused : pattern.cells[row * maxMusicChannels + channel]);
        }
    }
    return pattern;
}

void DropUnusedChannels(ModulePattern& pattern, int channelCount) {
    std::vector<PatternCell> cells;
    for (int row = 0; row < pattern.rowCount; row++) {
        const auto first = pattern.cells.begin() + row * maxMusicChannels;
        cells.insert(cells.end(), first, first + channelCount);
    }
    pattern.cells = std::move(cells);
}

} // namespace

bool IsS3mData(const SharedBytes& data) {
    return HasTextAt(data, 44, "SCRM");
}

std::optional<MusicModule> ReadS3mFile(const SharedBytes& data, std::string& reason) {
    MemoryReadStream stream{.data = data};
    MusicModule module{.format = ModuleFormat::S3m};

    // The header.
    module.title = ReadTextField(stream, 28);
    SeekTo(stream, 32);
    const int orderCount = ReadU16(stream);
    module.instrumentCount = ReadU16(stream);
    const int patternCount = ReadU16(stream);
    if (!CheckCount(orderCount, 1, maxOrders, "positions", reason) ||
        !CheckCount(module.instrumentCount, 0, maxInstruments, "instruments", reason) ||
        !CheckCount(patternCount, 1, maxModulePatterns, "patterns", reason)) {
        return std::nullopt;
    }
    SeekTo(stream, 49);
    module.initialSpeed = ReadU8(stream);
    module.initialTempo = ReadU8(stream);
    SeekTo(stream, 64);
    ChannelSettings settings = {};
    ReadBytes(stream, settings);
    std::ranges::transform(settings, module.channelPans.begin(), PanFromSetting);
    module.orders = ReadBytesAlloc(stream, static_cast<size_t>(orderCount));
    const std::vector<size_t> instrumentPlaces = ReadPlaces(stream, module.instrumentCount);
    const std::vector<size_t> patternPlaces = ReadPlaces(stream, patternCount);

    // Instruments may all name the same long stretch of the file, so their sum is limited.
    module.samples.resize(1);
    int64_t valueCount = 0;
    for (const size_t place : instrumentPlaces) {
        SeekTo(stream, place);
        module.samples.push_back(place != 0 ? ReadInstrument(stream) : ModuleSample());
        valueCount += module.samples.back().wave.length;
        if (!CheckCount(valueCount, 0, maxSoundSamples, "sample values", reason)) {
            return std::nullopt;
        }
    }

    for (const size_t place : patternPlaces) {
        module.patterns.push_back(ReadPattern(stream, place, settings, module));
    }
    if (stream.failed) {
        return Refuse(reason, "is cut short");
    }
    for (ModulePattern& pattern : module.patterns) {
        DropUnusedChannels(pattern, module.channelCount);
    }
    return module;
}
