#include "engine/sound/mixer.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "engine/sound/samples.h"

namespace {

constexpr size_t pieceFrames = 1024;

void MeasureFrame(MusicLevels& levels, int left, int right) {
    levels.leftSum += std::abs(left);
    levels.rightSum += std::abs(right);
    if (++levels.frameCount == musicBlockFrames) {
        levels.musicLevelLeft = static_cast<int>(levels.leftSum / musicBlockFrames);
        levels.musicLevelRight = static_cast<int>(levels.rightSum / musicBlockFrames);
        levels.leftSum = levels.rightSum = levels.frameCount = 0;
    }
}

void MixPiece(Mixer& mixer, std::span<float> frames) {
    std::array<int16_t, 2 * pieceFrames> song;
    std::array<int16_t, 2 * pieceFrames> stream;
    MixMusic(mixer.music, std::span(song).first(frames.size()));
    ReadOggBlock(mixer.stream, std::span(stream).first(frames.size()));
    for (size_t i = 0; i + 1 < frames.size(); i += 2) {
        const int left = song[i] + stream[i];
        const int right = song[i + 1] + stream[i + 1];
        MeasureFrame(mixer.levels, left, right);
        frames[i] = static_cast<float>(left) / fullSampleScale;
        frames[i + 1] = static_cast<float>(right) / fullSampleScale;
    }
    MixSoundSlots(mixer.slots, frames);
    for (float& sample : frames) {
        sample = std::clamp(sample, -1.0f, 1.0f);
    }
}

void Mix(Mixer& mixer, std::span<float> frames) {
    for (size_t start = 0; start < frames.size(); start += 2 * pieceFrames) {
        MixPiece(mixer, frames.subspan(start, std::min(2 * pieceFrames, frames.size() - start)));
    }
}

} // namespace

Mixer::Mixer(std::unique_ptr<AudioOutput> audioOutput) : output(std::move(audioOutput)) {
    stream.decodesAhead = output->FollowsClock();
}

Mixer::~Mixer() {
    ShutdownSound(*this);
}

bool InitSound(Mixer& mixer) {
    if (!mixer.slots.soundReady) {
        mixer.slots.soundReady =
            mixer.output->Start([&mixer](std::span<float> frames) { Mix(mixer, frames); });
    }
    return mixer.slots.soundReady;
}

void ShutdownSound(Mixer& mixer) {
    mixer.output->Stop();
    mixer.slots.soundReady = false;
    for (SoundSlot& slot : mixer.slots.soundSlots) {
        FreeSound(mixer.slots, slot);
    }
    ResetMusicList(mixer.music);
    StopOgg(mixer.stream);
    mixer.levels.musicLevelLeft = mixer.levels.musicLevelRight = 0;
    mixer.levels.leftSum = mixer.levels.rightSum = mixer.levels.frameCount = 0;
}
