// XM files. Each header starts with its own size.
//
//   header with the orders | patterns | for each instrument: header, sample headers, samples
//
// In the versions 1.02 and 1.03:
//
//   header with the orders | for each instrument: header, sample headers | patterns | all samples

#include <algorithm>

#include "engine/sound/module_files.h"
#include "engine/sound/song.h"

namespace {

constexpr size_t versionPosition = 58;
constexpr int version102 = 0x0102, version103 = 0x0103;
constexpr size_t ordersInHeader = 20; // where they start in it
constexpr int maxOrders = 256;
constexpr int maxInstruments = 128;
constexpr int maxRows = 1024;
constexpr size_t maxInstrumentSamples = 256;
constexpr size_t sampleHeaderFields = 40; // bytes
constexpr int packedCell = 0x80;
constexpr int loopTypeBits = 3, pingPongLoop = 2, sixteenBitFlag = 0x10;

struct SampleHeader {
    size_t size = 0; // bytes
    bool wide = false;
    SampleLoop loop;
};

// Goes to the end of a header that states its size. One too small for its fields counts as theirs.
void SkipRestOfHeader(MemoryReadStream& stream, size_t start, size_t size) {
    SeekTo(stream, std::max(stream.position, start + size));
}

// The first byte says which of the five fields follow, or is the first of all five.
PatternCell ReadCell(MemoryReadStream& packed) {
    const bool isPacked = (packed.data[packed.position] & packedCell) != 0;
    const int present = isPacked ? ReadU8(packed) : ~0;
    const auto field = [&](int bit) -> uint8_t {
        return (present >> bit & 1) != 0 ? ReadU8(packed) : 0;
    };
    PatternCell cell;
    const int note = field(0);
    cell.note = static_cast<int16_t>(note >= 1 && note <= xmKeyOff ? note : noNote);
    cell.instrument = field(1);
    cell.volume = field(2);
    cell.effect = field(3);
    cell.parameter = field(4);
    if (Effect{cell.effect} == Effect::PatternBreak) {
        cell.parameter = RowOfPatternBreak(cell.parameter);
    }
    return cell;
}

std::optional<ModulePattern> ReadPattern(MemoryReadStream& stream, int version, int channelCount,
                                         std::string& reason) {
    const size_t start = stream.position;
    const size_t headerSize = ReadU32(stream);
    SkipBytes(stream, 1);
    const int rowCount = version == version102 ? ReadU8(stream) + 1 : ReadU16(stream);
    const size_t packedSize = ReadU16(stream);
    SkipRestOfHeader(stream, start, headerSize);
    MemoryReadStream packed{.data = ReadBytesAlloc(stream, packedSize)};
    if (stream.failed) {
        return Refuse(reason, "is cut short");
    }
    if (!CheckCount(rowCount, 1, maxRows, "rows in a pattern", reason)) {
        return std::nullopt;
    }
    ModulePattern pattern = MakeEmptyPattern(rowCount, channelCount);
    for (size_t i = 0; i < pattern.cells.size() && BytesLeft(packed) > 0; i++) {
        pattern.cells[i] = ReadCell(packed);
    }
    return pattern;
}

void ReadEnvelopes(MemoryReadStream& stream, XmInstrument& instrument) {
    const std::array envelopes = {&instrument.volumeEnvelope, &instrument.panEnvelope};
    for (XmEnvelope* envelope : envelopes) {
        for (XmEnvelope::Point& point : envelope->points) {
            point.tick = ReadU16(stream);
            point.value = std::min<int>(ReadU16(stream), fullMusicVolume);
        }
    }
    SkipBytes(stream, 2); // how many points are in use
    for (XmEnvelope* envelope : envelopes) {
        for (int* point : {&envelope->sustain, &envelope->loopStart, &envelope->loopEnd}) {
            *point = std::min<int>(ReadU8(stream), static_cast<int>(envelope->points.size()) - 1);
        }
    }
    for (XmEnvelope* envelope : envelopes) {
        envelope->type = ReadU8(stream);
    }
}

SampleHeader ReadSampleHeader(MemoryReadStream& stream, size_t headerSize, XmSample& sample) {
    const size_t start = stream.position;
    const size_t size = ReadU32(stream);
    const size_t loopStart = ReadU32(stream);
    const size_t loopLength = ReadU32(stream);
    sample.volume = ReadU8(stream);
    sample.finetune = static_cast<int8_t>(ReadU8(stream));
    const int type = ReadU8(stream);
    sample.pan = ReadU8(stream);
    sample.relativeNote = static_cast<int8_t>(ReadU8(stream));
    SkipRestOfHeader(stream, start, std::max(headerSize, sampleHeaderFields));

    const bool wide = (type & sixteenBitFlag) != 0;
    const size_t valueSize = wide ? 2 : 1;
    const int loopType = type & loopTypeBits;
    return {size,
            wide,
            {loopStart / valueSize, loopType != 0 ? loopLength / valueSize : 0,
             loopType == pingPongLoop}};
}

// Each stored value is the difference to the one before.
SampleWave ReadWave(MemoryReadStream& stream, const SampleHeader& header) {
    const size_t valueSize = header.wide ? 2 : 1;
    const size_t end = std::min(stream.position + header.size, stream.data.size());
    std::vector<int16_t> values(StoredValueCount(stream, header.size / valueSize, valueSize));
    int16_t last = 0;
    for (int16_t& value : values) {
        last = static_cast<int16_t>(last + (header.wide ? ReadU16(stream) : ReadU8(stream) * 256));
        value = last;
    }
    SeekTo(stream, end);
    return MakeSampleWave(std::move(values), header.loop);
}

// Appends the headers of its samples; the samples themselves stay empty.
std::optional<XmInstrument> ReadInstrument(MemoryReadStream& stream,
                                           std::vector<SampleHeader>& headers,
                                           std::string& reason) {
    XmInstrument instrument;
    const size_t start = stream.position;
    const size_t headerSize = ReadU32(stream);
    instrument.name = ReadTextField(stream, 22);
    SkipBytes(stream, 1);
    const int sampleCount = ReadU16(stream);
    if (!CheckCount(sampleCount, 0, maxInstrumentSamples, "samples in an instrument", reason)) {
        return std::nullopt;
    }
    size_t sampleHeaderSize = 0;
    if (sampleCount > 0) {
        sampleHeaderSize = ReadU32(stream);
        ReadBytes(stream, instrument.sampleOfNote);
        ReadEnvelopes(stream, instrument);
        SkipBytes(stream, 4); // the instrument's own vibrato
        instrument.fadeout = ReadU16(stream);
    }
    SkipRestOfHeader(stream, start, headerSize);

    instrument.samples.resize(static_cast<size_t>(sampleCount));
    for (XmSample& sample : instrument.samples) {
        headers.push_back(ReadSampleHeader(stream, sampleHeaderSize, sample));
    }
    return instrument;
}

// The headers are those of all samples of the instruments.
void ReadWaves(MemoryReadStream& stream, std::span<XmInstrument> instruments,
               std::span<const SampleHeader> headers) {
    size_t next = 0;
    for (XmInstrument& instrument : instruments) {
        for (XmSample& sample : instrument.samples) {
            sample.wave = ReadWave(stream, headers[next++]);
        }
    }
}

// Trackers leave out empty patterns at the end, though the song may name them.
void AddMissingPattern(MusicModule& module) {
    const size_t storedCount = module.patterns.size();
    if (std::ranges::max(module.orders) >= storedCount) {
        module.patterns.push_back(MakeEmptyPattern(usualRowCount, module.channelCount));
        for (uint8_t& pattern : module.orders) {
            pattern = static_cast<uint8_t>(std::min<size_t>(pattern, storedCount));
        }
    }
}

bool ReadPatterns(MemoryReadStream& stream, int version, int patternCount, MusicModule& module,
                  std::string& reason) {
    for (int i = 0; i < patternCount; i++) {
        std::optional<ModulePattern> pattern =
            ReadPattern(stream, version, module.channelCount, reason);
        if (!pattern) {
            return false;
        }
        module.patterns.push_back(std::move(*pattern));
    }
    AddMissingPattern(module);
    return true;
}

} // namespace

bool IsXmData(const SharedBytes& data) {
    return HasTextAt(data, 0, "Extended M");
}

std::optional<MusicModule> ReadXmFile(const SharedBytes& data, std::string& reason) {
    MemoryReadStream stream{.data = data};
    MusicModule module{.format = ModuleFormat::Xm};

    // The header.
    SeekTo(stream, 17);
    module.title = ReadTextField(stream, 20);
    SeekTo(stream, versionPosition);
    const int version = ReadU16(stream);
    const size_t headerSize = std::max<size_t>(ReadU32(stream), ordersInHeader);
    const int songLength = ReadU16(stream);
    SkipBytes(stream, 2); // where the song starts again
    module.channelCount = ReadU16(stream);
    const int patternCount = ReadU16(stream);
    module.instrumentCount = ReadU16(stream);
    SkipBytes(stream, 2); // whether slides are linear
    module.initialSpeed = ReadU16(stream);
    module.initialTempo = ReadU16(stream);
    module.orders = ReadBytesAlloc(stream, headerSize - ordersInHeader);
    if (stream.failed) {
        return Refuse(reason, "is cut short");
    }
    if (!CheckCount(songLength, 1, maxOrders, "positions", reason) ||
        !CheckCount(module.channelCount, 1, maxMusicChannels, "channels", reason) ||
        !CheckCount(patternCount, 0, maxModulePatterns, "patterns", reason) ||
        !CheckCount(module.instrumentCount, 0, maxInstruments, "instruments", reason)) {
        return std::nullopt;
    }
    module.orders.resize(static_cast<size_t>(songLength));

    const bool isOld = version == version102 || version == version103;
    if (!isOld && !ReadPatterns(stream, version, patternCount, module, reason)) {
        return std::nullopt;
    }
    module.instruments.resize(1);
    std::vector<SampleHeader> headers;
    for (int i = 0; i < module.instrumentCount; i++) {
        std::optional<XmInstrument> instrument = ReadInstrument(stream, headers, reason);
        if (!instrument) {
            return std::nullopt;
        }
        module.instruments.push_back(std::move(*instrument));
        if (!isOld) {
            ReadWaves(stream, std::span(module.instruments).last(1), headers);
            headers.clear();
        }
    }
    if (isOld) {
        if (!ReadPatterns(stream, version, patternCount, module, reason)) {
            return std::nullopt;
        }
        ReadWaves(stream, module.instruments, headers);
    }
    if (stream.failed) {
        return Refuse(reason, "is cut short");
    }
    return module;
}
