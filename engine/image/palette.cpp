#include "engine/image/palette.h"

#include <algorithm>

void ColourPixels(const Palette& palette, const uint8_t* row, const IndexLayout& layout,
                  std::span<uint8_t> rgba) {
    for (size_t x = 0; x < rgba.size() / 4; x++) {
        int index = 0;
        for (int plane = 0; plane < layout.planes; plane++) {
            const int bits = PackedNumberAt(row + layout.planeBytes * plane, x, layout.depth);
            index |= bits << (plane * layout.depth);
        }
        std::copy_n(palette.colours[index].begin(), 4, &rgba[x * 4]);
    }
}
