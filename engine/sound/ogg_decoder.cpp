#include "engine/sound/ogg_decoder.h"

#define OV_EXCLUDE_STATIC_CALLBACKS
#include <vorbis/vorbisfile.h>

#include <algorithm>
#include <cmath>
#include <string_view>

#include "platform/basics/convert.h"

namespace {

constexpr int framesPerRead = 1024;

// Where the loudspeaker of each channel stands, by their number: left, right or in the centre.
// Vorbis doesn't say it for more channels.
constexpr std::string_view channelSides[] = {"",      "C",      "LR",      "LCR",     "LRLR",
                                             "LCRLR", "LCRLRC", "LCRLRCC", "LCRLRLRC"};

size_t OggMemoryRead(void* target, size_t itemSize, size_t itemCount, void* from) {
    auto& source = *static_cast<OggMemorySource*>(from);
    const size_t count = std::min(itemSize * itemCount, source.data.size() - source.position);
    std::copy_n(source.data.begin() + source.position, count, static_cast<uint8_t*>(target));
    source.position += count;
    return count;
}

int OggMemorySeek(void* from, ogg_int64_t offset, int origin) {
    auto& source = *static_cast<OggMemorySource*>(from);
    const auto size = static_cast<ogg_int64_t>(source.data.size());
    const ogg_int64_t start = origin == SEEK_CUR   ? static_cast<ogg_int64_t>(source.position)
                              : origin == SEEK_END ? size
                                                   : 0;
    source.position = static_cast<size_t>(start + std::clamp(offset, -start, size - start));
    return 0;
}

long OggMemoryTell(void* from) {
    return static_cast<long>(static_cast<OggMemorySource*>(from)->position);
}

// Each side is the mean of the channels that it hears.
std::array<float, 2> MixToStereo(std::span<float* const> channels, long frame) {
    const std::string_view sides =
        channels.size() < std::size(channelSides) ? channelSides[channels.size()] : "";
    std::array<float, 2> sums = {};
    float countPerSide = 0;
    for (size_t i = 0; i < channels.size(); i++) {
        const char side = sides.empty() ? 'C' : sides[i];
        if (side != 'R') {
            sums[0] += channels[i][frame];
            countPerSide++;
        }
        if (side != 'L') {
            sums[1] += channels[i][frame];
        }
    }
    return {sums[0] / countPerSide, sums[1] / countPerSide};
}

} // namespace

std::unique_ptr<OggDecoder> OggDecoder::Open(const SharedBytes& data, bool keepsRate) {
    auto decoder = std::make_unique<OggDecoder>();
    decoder->source.data = data;
    auto file = std::make_unique<OggVorbis_File>();
    const ov_callbacks callbacks{OggMemoryRead, OggMemorySeek, nullptr, OggMemoryTell};
    if (ov_open_callbacks(&decoder->source, file.get(), nullptr, 0, callbacks) < 0) {
        return nullptr;
    }
    if (keepsRate) {
        decoder->rate = static_cast<int>(
            std::clamp<long>(ov_info(file.get(), 0)->rate, lowestFileRate, highestFileRate));
    }
    decoder->phase = decoder->rate;
    decoder->file = std::move(file);
    // The library may stand at the end of a short sound that has a picture beside it, or another
    // sound behind it.
    return decoder->Rewind() ? std::move(decoder) : nullptr;
}

OggDecoder::~OggDecoder() {
    if (file) {
        ov_clear(file.get());
    }
}

std::span<const int16_t> OggDecoder::Decode() {
    frames.clear();
    while (frames.empty() && !failed) {
        float** channels = nullptr;
        const long count = ov_read_float(file.get(), &channels, framesPerRead, nullptr);
        if (count == 0) {
            break;
        }
        // Files can be chained, so rate and channels can change on the way.
        const vorbis_info* info = ov_info(file.get(), -1);
        failed = count < 0 || info->rate < lowestFileRate || info->rate > highestFileRate;
        for (long i = 0; i < count && !failed; i++) {
            AddFrame(MixToStereo({channels, static_cast<size_t>(info->channels)}, i), info->rate);
        }
    }
    return frames;
}

bool OggDecoder::Rewind() {
    return !failed && ov_raw_seek(file.get(), 0) == 0;
}

void OggDecoder::AddFrame(Frame frame, long fileRate) {
    for (; phase <= rate; phase += fileRate) {
        const float share = static_cast<float>(phase) / static_cast<float>(rate);
        for (size_t side = 0; side < 2; side++) {
            const float value = last[side] * (1 - share) + frame[side] * share;
            frames.push_back(static_cast<int16_t>(
                TruncateToRange(std::rint(value * fullSampleScale), INT16_MIN, INT16_MAX)));
        }
    }
    phase -= rate;
    last = frame;
}
