#include "engine/sound/ogg_stream.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "engine/sound/ogg_decoder.h"
#include "platform/basics/convert.h"

namespace {

constexpr size_t ringSamples = 65536; // three quarters of a second
constexpr auto decodingInterval = std::chrono::milliseconds(70);
constexpr const char* alreadyOpen = "Close OGG player before";

} // namespace

struct OggPlayback {
    std::unique_ptr<OggDecoder> decoder;
    bool loop = false;
    bool ended = false;
    std::span<const int16_t> pending; // decoded, and waiting for room in the ring

    // The decoder writes and the output reads. Both count their samples from the start.
    std::array<int16_t, ringSamples> ring;
    std::atomic<size_t> written = 0;
    std::atomic<size_t> read = 0;

    std::jthread thread; // last, so that it ends before what it uses
};

namespace {

void DecodeMore(OggPlayback& playback) {
    playback.pending = playback.decoder->Decode();
    if (playback.pending.empty() && playback.loop && playback.decoder->Rewind()) {
        playback.pending = playback.decoder->Decode();
    }
    playback.ended = playback.pending.empty();
}

void FillRing(OggPlayback& playback) {
    size_t written = playback.written;
    const size_t limit = playback.read + ringSamples;
    while (written < limit && !playback.ended) {
        if (playback.pending.empty()) {
            DecodeMore(playback);
        }
        const size_t count = std::min(playback.pending.size(), limit - written);
        for (const int16_t sample : playback.pending.first(count)) {
            playback.ring[written++ % ringSamples] = sample;
        }
        playback.pending = playback.pending.subspan(count);
        playback.written = written;
    }
}

// The output can't wake this thread without risking a wait, so it looks by the clock.
void OggStreamThread(const std::stop_token& stop, OggPlayback& playback) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any wake;
    while (!playback.ended &&
           !wake.wait_for(lock, stop, decodingInterval, [&] { return stop.stop_requested(); })) {
        FillRing(playback);
    }
}

} // namespace

OggStream::OggStream() = default;
OggStream::~OggStream() = default;

const char* OpenOggMemory(OggStream& stream, const SharedBytes& data, bool loop) {
    if (stream.open) {
        return alreadyOpen;
    }
    auto playback = std::make_unique<OggPlayback>();
    playback->decoder = OggDecoder::Open(data);
    playback->loop = loop;
    if (playback->decoder) {
        FillRing(*playback);
    }
    if (playback->written == 0) {
        return "File holds no Ogg Vorbis music";
    }
    if (stream.decodesAhead) {
        playback->thread = std::jthread(OggStreamThread, std::ref(*playback));
    }
    stream.playback = std::move(playback);
    stream.open = true;
    return nullptr;
}

void StopOgg(OggStream& stream) {
    stream.open = false;
    WaitForMixingPass(stream.passes);
    stream.playback.reset();
}

void SetOggVolume(OggStream& stream, float volume) {
    stream.oggVolume = std::isfinite(volume) ? volume : 0;
}

void ReadOggBlock(OggStream& stream, std::span<int16_t> frames) {
    const MixingPass pass(stream.passes);
    std::ranges::fill(frames, 0);
    if (!stream.open) {
        return;
    }
    OggPlayback& playback = *stream.playback;
    if (!stream.decodesAhead) {
        FillRing(playback);
    }
    const size_t read = playback.read;
    const size_t count = std::min(frames.size(), playback.written - read);
    const float volume = stream.oggVolume;
    for (size_t i = 0; i < count; i++) {
        frames[i] = static_cast<int16_t>(TruncateToRange(
            playback.ring[(read + i) % ringSamples] * volume, INT16_MIN, INT16_MAX));
    }
    playback.read = read + count;
}
