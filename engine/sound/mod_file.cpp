// MOD files. Numbers have their high byte first.
//
//   title | 15 or 31 sample headers | song length, restart | orders | tag | patterns | samples

#include <algorithm>
#include <cctype>

#include "engine/sound/module_files.h"
#include "engine/sound/periods.h"
#include "engine/sound/song.h"

namespace {

constexpr size_t tagPosition = 1080;
constexpr int usualOrderCount = 128;
constexpr int longSongCode = 256;
constexpr size_t cellSize = 4;
constexpr std::array<float, 4> modPans = {0.5f, 0.35f, 0.65f, 0.5f};

struct ModTag {
    std::string_view text;
    int channelCount;
};
constexpr ModTag modTags[] = {{"M.K.", 4}, {"M!K!", 4}, {"FLT4", 4}, {"4FLT", 4},
                              {"FLT8", 8}, {"8FLT", 8}, {"OKTA", 8}, {"CD81", 8}};

// Such songs store the channels 5 to 8 as a pattern of their own behind that of 1 to 4, and their
// orders count both.
constexpr std::string_view halvedPatternsTag = "FLT8";
constexpr int halfPatternChannels = 4;

struct SampleHeader {
    size_t length = 0;
    SampleLoop loop;
};

// Lengths are counted in words of two samples.
size_t ReadLength(MemoryReadStream& stream) {
    const size_t high = ReadU8(stream);
    return 2 * (high * 256 + ReadU8(stream));
}

SampleHeader ReadSampleHeader(MemoryReadStream& stream, ModuleSample& sample) {
    sample.name = ReadTextField(stream, 22);
    const size_t length = ReadLength(stream);
    sample.finetune = SignedNibble(ReadU8(stream) & 15);
    sample.volume = ReadU8(stream);
    const size_t loopStart = ReadLength(stream);
    return {length, ModSampleLoop(loopStart, ReadLength(stream))};
}

//   iiii pppp | pppp pppp | iiii eeee | parameter      instrument, period, effect
PatternCell ReadCell(MemoryReadStream& stream) {
    std::array<uint8_t, cellSize> bytes = {};
    ReadBytes(stream, bytes);
    PatternCell cell;
    cell.instrument = static_cast<uint8_t>((bytes[0] & 0xF0) | bytes[2] >> 4);
    cell.period = static_cast<int16_t>((bytes[0] & 15) << 8 | bytes[1]);
    cell.note = static_cast<int16_t>(NoteFromModPeriod(cell.period));
    cell.effect = bytes[2] & 15;
    cell.parameter =
        Effect{cell.effect} == Effect::PatternBreak ? RowOfPatternBreak(bytes[3]) : bytes[3];
    return cell;
}

// Row after row for each group of channels that are stored side by side.
ModulePattern ReadPattern(MemoryReadStream& stream, int channelCount, int groupSize) {
    ModulePattern pattern = MakeEmptyPattern(usualRowCount, channelCount);
    for (int group = 0; group < channelCount; group += groupSize) {
        for (int row = 0; row < usualRowCount; row++) {
            for (int i = 0; i < groupSize; i++) {
                pattern.cells[row * channelCount + group + i] = ReadCell(stream);
            }
        }
    }
    return pattern;
}

// Patterns that only positions behind the song's end name are usually stored, too. The file's
// length tells.
size_t CountStoredPatterns(const MusicModule& module, std::span<const uint8_t> allOrders,
                           std::span<const SampleHeader> headers, size_t bytesLeft) {
    const size_t named = std::ranges::max(allOrders) + 1u;
    size_t size = named * usualRowCount * static_cast<size_t>(module.channelCount) * cellSize;
    for (const SampleHeader& header : headers) {
        size += header.length;
    }
    return size <= bytesLeft ? named : std::ranges::max(module.orders) + 1u;
}

// Without a tag only the numbers tell a song from any other file.
bool LooksLikeSong(const MusicModule& module, size_t songLength) {
    return songLength >= 1 && songLength <= usualOrderCount &&
           std::ranges::max(module.orders) < usualOrderCount &&
           std::ranges::all_of(module.samples, [](const ModuleSample& sample) {
               return sample.volume <= fullMusicVolume;
           });
}

SampleWave ReadWave(MemoryReadStream& stream, const SampleHeader& header) {
    std::vector<int16_t> values(StoredValueCount(stream, header.length, 1));
    for (int16_t& value : values) {
        value = static_cast<int16_t>(static_cast<int8_t>(ReadU8(stream)) * 256);
    }
    return MakeSampleWave(std::move(values), header.loop);
}

} // namespace

int ModChannelsFromData(const SharedBytes& data) {
    for (const ModTag& tag : modTags) {
        if (HasTextAt(data, tagPosition, tag.text)) {
            return tag.channelCount;
        }
    }
    const auto digit = [&](size_t i) { return data[tagPosition + i] - '0'; };
    const auto isDigit = [&](size_t i) { return std::isdigit(data[tagPosition + i]) != 0; };
    if (HasTextAt(data, tagPosition + 1, "CHN") && isDigit(0)) {
        return digit(0);
    }
    if (HasTextAt(data, tagPosition + 2, "CH") && isDigit(0) && isDigit(1)) {
        return digit(0) * 10 + digit(1);
    }
    return HasTextAt(data, tagPosition + usualOrderCount, "16CH") ? longSongCode + 16 : 0;
}

std::optional<MusicModule> ReadModFile(const SharedBytes& data, std::string& reason) {
    const int code = ModChannelsFromData(data);
    const bool tagged = code != 0;
    MemoryReadStream stream{.data = data};
    MusicModule module;
    module.channelCount = tagged ? code % longSongCode : 4;
    for (size_t i = 0; i < module.channelPans.size(); i++) {
        module.channelPans[i] = modPans[i % modPans.size()];
    }

    // The header.
    module.title = ReadTextField(stream, 20);
    module.samples.resize(1 + (tagged ? 31 : 15));
    std::vector<SampleHeader> headers(module.samples.size());
    for (size_t i = 1; i < headers.size(); i++) {
        headers[i] = ReadSampleHeader(stream, module.samples[i]);
    }
    const size_t songLength = ReadU8(stream);
    SkipBytes(stream, 1);
    std::vector<uint8_t> allOrders =
        ReadBytesAlloc(stream, code > longSongCode ? 2 * usualOrderCount : usualOrderCount);
    SkipBytes(stream, tagged ? 4 : 0);
    const bool isHalved = HasTextAt(data, tagPosition, halvedPatternsTag);
    if (isHalved) {
        for (uint8_t& order : allOrders) {
            order /= 2;
        }
    }
    module.orders = allOrders;
    module.orders.resize(std::min(songLength, allOrders.size()));
    if (stream.failed || (!tagged && !LooksLikeSong(module, songLength))) {
        return Refuse(reason, "is no MOD, S3M or XM song");
    }
    if (!CheckCount(module.channelCount, 1, maxMusicChannels, "channels", reason) ||
        !CheckCount(std::ssize(module.orders), 1, 2 * usualOrderCount, "positions", reason)) {
        return std::nullopt;
    }

    // Patterns and samples.
    const size_t patternCount = CountStoredPatterns(module, allOrders, headers, BytesLeft(stream));
    while (module.patterns.size() < patternCount && !stream.failed) {
        module.patterns.push_back(ReadPattern(
            stream, module.channelCount, isHalved ? halfPatternChannels : module.channelCount));
    }
    for (size_t i = 1; i < headers.size(); i++) {
        module.samples[i].wave = ReadWave(stream, headers[i]);
    }
    if (stream.failed) {
        return Refuse(reason, "is cut short");
    }
    return module;
}
