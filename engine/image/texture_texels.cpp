#include "engine/image/texture_texels.h"

#include "platform/basics/convert.h"

const uint8_t* TexelAt(const ImageBuffer& texture, Vec2 map) {
    const auto placeAlong = [](float coordinate, int size) {
        const int place = TruncateToInt(coordinate * static_cast<float>(size)) % size;
        return static_cast<size_t>(place < 0 ? place + size : place);
    };
    const size_t row = placeAlong(map.y, texture.height);
    return &texture.pixels[4 * (row * texture.width + placeAlong(map.x, texture.width))];
}
