#pragma once

// The colours of pictures that store indices.

#include <array>
#include <cstdint>

using PaletteColour = std::array<uint8_t, 4>; // R, G, B, A

struct Palette {
    std::array<PaletteColour, 256> colours;

    // Opaque black for every index that the file gives no colour.
    Palette() { colours.fill({0, 0, 0, 255}); }
};
