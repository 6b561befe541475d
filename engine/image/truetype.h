#pragma once

// Pictures of fonts: the characters 33 to 255 of the code page 1252 side by side, which bitmap
// fonts are built from.

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "engine/image/image_buffer.h"

constexpr int firstFontCharacter = 33;

// Letters are drawn at twice their size and then halved: "fine pixels" are those of the large ones.
struct TrueTypeOptions {
    int size = 16;   // pixels of an em, 1 to 256
    int bold = 0;    // hundredths of an em that strokes are wider, up to 100
    int outline = 0; // fine pixels; this and the shadow's place up to 256
    std::array<uint8_t, 3> fillColour = {255, 255, 255};
    std::array<uint8_t, 3> outlineColour = {};
    int shadowX = 0, shadowY = 0; // fine pixels
    uint8_t shadowAlpha = 0;      // 0: no shadow
};

// Each character is exactly one run of columns whose alpha isn't all 0, also one that falls into
// parts or has no ink. No value: the bytes are no scalable font, or an option is out of range.
std::optional<ImageBuffer> RasterizeTrueTypeFont(std::span<const uint8_t> fontFile,
                                                 const TrueTypeOptions& options);
