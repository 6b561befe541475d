#include "platform/audio/audio.h"

#include <SDL.h>

#include <algorithm>

namespace {

// Frames that an output asks for at a time: 23 ms.
constexpr int blockFrames = 1024;

} // namespace

AudioDevice::~AudioDevice() {
    Stop();
}

bool AudioDevice::Start(AudioSource newSource) {
    Stop();
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1"); // Ctrl+C shall end the program
    if (SDL_InitSubSystem(SDL_INIT_AUDIO) != 0) {
        return false;
    }
    source = std::move(newSource);
    SDL_AudioSpec wanted{};
    wanted.freq = audioSampleRate;
    wanted.format = AUDIO_F32SYS;
    wanted.channels = 2;
    wanted.samples = blockFrames;
    wanted.userdata = &source;
    wanted.callback = [](void* userData, Uint8* bytes, int byteCount) {
        const AudioSource& play = *static_cast<const AudioSource*>(userData);
        play({reinterpret_cast<float*>(bytes), static_cast<size_t>(byteCount) / sizeof(float)});
    };
    device = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
    if (device == 0) {
        SDL_QuitSubSystem(SDL_INIT_AUDIO);
        return false;
    }
    SDL_PauseAudioDevice(device, 0);
    return true;
}

void AudioDevice::Stop() {
    if (device != 0) {
        SDL_CloseAudioDevice(device); // waits for a running call of the source
        SDL_QuitSubSystem(SDL_INIT_AUDIO);
        device = 0;
    }
}

bool AudioMemory::Start(AudioSource newSource) {
    source = std::move(newSource);
    return true;
}

void AudioMemory::Stop() {
    source = nullptr;
}

void AudioMemory::Advance(int frameCount) {
    while (frameCount > 0) {
        const int count = std::min(frameCount, blockFrames);
        const size_t start = samples.size();
        samples.resize(start + static_cast<size_t>(count) * 2);
        if (source) {
            source(std::span(samples).subspan(start));
        }
        frameCount -= count;
    }
}
