#pragma once

// GIF pictures and animations.

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/image/image_buffer.h"

// Delays are in hundredths of a second.
struct AnimatedGif {
    int width = 0;
    int height = 0;
    int totalDelay = 0;
    int maxDelay = 0;
    std::vector<int> delays;                  // of each frame
    std::vector<std::vector<uint8_t>> frames; // whole RGBA pictures
};

// Fills RGBA pixels with the first frame, without hasAlpha; A is 0 where the frame leaves the
// picture free. False: damaged, and the picture stays as it was.
[[nodiscard]] bool DecodeGif(std::span<const uint8_t> bytes, ImageBuffer& picture);

// All frames, or null when one is damaged. If every delay is 0, each becomes 10.
std::unique_ptr<AnimatedGif> LoadAnimatedGif(std::span<const uint8_t> bytes);
