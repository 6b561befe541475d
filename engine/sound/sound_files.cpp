#include "engine/sound/sound_files.h"

#include <algorithm>
#include <bit>

#include "engine/sound/file_fields.h"
#include "engine/sound/ogg_decoder.h"
#include "engine/sound/samples.h"
#include "platform/basics/convert.h"

namespace {

constexpr int wavIntegers = 1;
constexpr int wavFloats = 3;
constexpr int wavExtensible = 0xFFFE; // the true encoding stands further on
constexpr size_t riffHeaderSize = 12;
constexpr int maxWavChannels = 32;

// Some programs state the file's length as that of the samples; those that write into a pipe state
// a huge one.
constexpr size_t usualHeaderSize = 44;
constexpr size_t unknownDataSize = 0x7FFF0000;

struct WavFormat {
    int encoding = 0;
    int channelCount = 0;
    uint32_t rate = 0;
    int sampleSize = 0; // bytes
};

WavFormat ReadWavFormat(MemoryReadStream& stream) {
    WavFormat format;
    format.encoding = ReadU16(stream);
    format.channelCount = ReadU16(stream);
    format.rate = ReadU32(stream);
    SkipBytes(stream, 6);
    format.sampleSize = (ReadU16(stream) + 7) / 8;
    if (format.encoding == wavExtensible) {
        SkipBytes(stream, 8);
        format.encoding = ReadU16(stream);
    }
    return format;
}

bool CheckWavFormat(const WavFormat& format, std::string& reason) {
    const bool isFloat =
        format.encoding == wavFloats && (format.sampleSize == 4 || format.sampleSize == 8);
    if (format.encoding != wavIntegers && !isFloat) {
        reason = "has no plain PCM samples (its format is " + std::to_string(format.encoding) + ")";
        return false;
    }
    return CheckCount(format.sampleSize, 1, isFloat ? 8 : 4, "bytes in a sample", reason) &&
           CheckCount(format.channelCount, 1, maxWavChannels, "channels", reason) &&
           CheckCount(format.rate, lowestFileRate, highestFileRate, "samples a second", reason);
}

int64_t ResampledCount(size_t sampleCount, int rate) {
    return static_cast<int64_t>(sampleCount) * SOUND_RATE / rate;
}

bool CheckLength(size_t sampleCount, int rate, std::string& reason) {
    return CheckCount(ResampledCount(sampleCount, rate), 1, maxSoundSamples, "samples", reason);
}

double ReadDouble(MemoryReadStream& stream) {
    const uint64_t low = ReadU32(stream);
    return std::bit_cast<double>(low | uint64_t{ReadU32(stream)} << 32);
}

int ReadWavSample(MemoryReadStream& stream, const WavFormat& format) {
    if (format.encoding == wavFloats) {
        const double value = format.sampleSize == 4 ? ReadFloat(stream) : ReadDouble(stream);
        return TruncateToRange(value * fullSampleScale, INT16_MIN, INT16_MAX);
    }
    if (format.sampleSize == 1) {
        return SampleFromUnsignedByte(ReadU8(stream));
    }
    SkipBytes(stream, static_cast<size_t>(format.sampleSize - 2));
    return static_cast<int16_t>(ReadU16(stream));
}

std::optional<DecodedSound> ReadWavSamples(MemoryReadStream& stream, const WavFormat& format,
                                           size_t size, std::string& reason) {
    if (size > BytesLeft(stream) + usualHeaderSize && size < unknownDataSize) {
        return Refuse(reason, "is cut short");
    }
    if (!CheckWavFormat(format, reason)) {
        return std::nullopt;
    }
    const auto frameSize = static_cast<size_t>(format.sampleSize * format.channelCount);
    const size_t count = std::min(size, BytesLeft(stream)) / frameSize;
    DecodedSound sound{.rate = static_cast<int>(format.rate)};
    if (!CheckLength(count, sound.rate, reason)) {
        return std::nullopt;
    }
    sound.samples.resize(count);
    for (int16_t& sample : sound.samples) {
        int sum = 0;
        for (int channel = 0; channel < format.channelCount; channel++) {
            sum += ReadWavSample(stream, format);
        }
        sample = static_cast<int16_t>(sum / format.channelCount);
    }
    return sound;
}

SoundSlot* PlaceSound(SoundSlots& slots, const std::optional<DecodedSound>& sound,
                      std::string& reason) {
    if (!sound) {
        return nullptr;
    }
    SoundSlot* slot = CreateSoundFromSamples(slots, ResampleTo44100(sound->samples, sound->rate));
    if (slot == nullptr) {
        reason = "finds no room among the " + std::to_string(maxSoundSlots) + " sounds";
        return nullptr;
    }
    // So many were interpolated behind the file's last one.
    slot->seamLength = (slot->samples.size() - 1) / sound->samples.size();
    return slot;
}

} // namespace

std::optional<DecodedSound> DecodeWavSound(const SharedBytes& data, std::string& reason) {
    if (!HasTextAt(data, 0, "RIFF") || !HasTextAt(data, 8, "WAVE")) {
        return Refuse(reason, "is no WAV file");
    }
    MemoryReadStream stream{.data = data, .position = riffHeaderSize};
    WavFormat format;
    while (true) {
        const std::string name = ReadTextField(stream, 4);
        const size_t size = ReadU32(stream);
        if (stream.failed) {
            return Refuse(reason, "is cut short");
        }
        if (name == "data") {
            return ReadWavSamples(stream, format, size, reason);
        }
        const size_t next = stream.position + size + size % 2;
        if (name == "fmt ") {
            format = ReadWavFormat(stream);
        }
        SeekTo(stream, next);
    }
}

std::optional<DecodedSound> DecodeOggSound(const SharedBytes& data, std::string& reason) {
    const std::unique_ptr<OggDecoder> decoder = OggDecoder::Open(data, true);
    if (!decoder) {
        return Refuse(reason, "holds no Ogg Vorbis sound");
    }
    DecodedSound sound{.rate = decoder->Rate()};
    for (auto frames = decoder->Decode(); !frames.empty(); frames = decoder->Decode()) {
        for (size_t i = 0; i < frames.size(); i += 2) {
            sound.samples.push_back(static_cast<int16_t>((frames[i] + frames[i + 1]) / 2));
        }
        if (ResampledCount(sound.samples.size(), sound.rate) > maxSoundSamples) {
            break;
        }
    }
    if (decoder->Failed()) {
        return Refuse(reason, "is damaged");
    }
    if (!CheckLength(sound.samples.size(), sound.rate, reason)) {
        return std::nullopt;
    }
    return sound;
}

std::vector<int16_t> ResampleTo44100(std::span<const int16_t> samples, int rate) {
    if (rate == SOUND_RATE) {
        return {samples.begin(), samples.end()};
    }
    const float stretch = static_cast<float>(SOUND_RATE) / static_cast<float>(rate);
    std::vector<int16_t> result(static_cast<size_t>(
        TruncateToRange(stretch * static_cast<float>(samples.size()), 0, maxSoundSamples)));
    // A trace off the rate, so that a loop's last step is as long as the others.
    const double step = static_cast<double>(samples.size()) / static_cast<double>(result.size());
    for (size_t i = 0; i < result.size(); i++) {
        const double position = static_cast<double>(i) * step;
        const auto index = static_cast<size_t>(position);
        const int first = samples[index % samples.size()];
        const int second = samples[(index + 1) % samples.size()];
        const double share = position - static_cast<double>(index);
        result[i] = static_cast<int16_t>((second - first) * share + first);
    }
    return result;
}

SoundSlot* LoadWavSound(SoundSlots& slots, const SharedBytes& data, std::string& reason) {
    return PlaceSound(slots, DecodeWavSound(data, reason), reason);
}

SoundSlot* LoadSoundFromMemory(SoundSlots& slots, const SharedBytes& data, std::string& reason) {
    return HasTextAt(data, 0, "OggS") ? PlaceSound(slots, DecodeOggSound(data, reason), reason)
                                      : LoadWavSound(slots, data, reason);
}
