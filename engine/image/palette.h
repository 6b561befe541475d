#pragma once

// Pictures that store numbers of colours.

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

using PaletteColour = std::array<uint8_t, 4>; // R, G, B, A

struct Palette {
    std::array<PaletteColour, 256> colours;

    // Opaque black for every index that the file gives no colour.
    Palette() { colours.fill({0, 0, 0, 255}); }
};

// The x-th of a row of numbers with 1, 2, 4 or 8 bits. The first one in a byte is on top.
inline int PackedNumberAt(const uint8_t* row, size_t x, int depth) {
    const size_t bit = x * depth;
    return row[bit / 8] >> (8 - depth - bit % 8) & ((1 << depth) - 1);
}

// How a row stores its indices.
struct IndexLayout {
    int depth = 8;         // bits of an index in each plane
    int planes = 1;        // they follow each other, the one with the lowest bits first
    size_t planeBytes = 0; // of a row
};

// Fills the pixels with the colours of a row's indices.
void ColourPixels(const Palette& palette, const uint8_t* row, const IndexLayout& layout,
                  std::span<uint8_t> rgba);
