#include "engine/modeller/surfacing/colour_textures.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/object3d.h"

namespace {

constexpr int blockSide = 2, blockGrain = 16;

int BlocksPerRow(int faceCount, int spare) {
    const int side = static_cast<int>(std::ceil(std::sqrt(static_cast<double>(faceCount))));
    return std::max(1, (side + blockGrain - 1) / blockGrain) * blockGrain + spare;
}

Colour ByteColour(const Vec4& colour) {
    const auto byte = [](float part) {
        return static_cast<uint8_t>(part > 0 ? std::min(part, 1.0f) * 255 : 0);
    };
    return {byte(colour.x), byte(colour.y), byte(colour.z)};
}

} // namespace

ColourBlocks::ColourBlocks(int faceCount, int spare)
    : blocksPerRow(BlocksPerRow(faceCount, spare)) {
    const int side = blockSide * blocksPerRow;
    if (CreateImage(picture, side, side)) {
        std::ranges::fill(picture.pixels, uint8_t{255});
    }
}

void ColourBlocks::Paint(int face, const std::array<Colour, 3>& corners, const Colour& fourth) {
    assert(face >= 0 && face < blocksPerRow * blocksPerRow && HasPicture());
    const int x = blockSide * (face % blocksPerRow), y = blockSide * (face / blocksPerRow);
    PaintTexel(x, y, corners[0]);
    PaintTexel(x + 1, y, corners[1]);
    PaintTexel(x, y + 1, corners[2]);
    PaintTexel(x + 1, y + 1, fourth);
}

std::array<Vec2, 3> ColourBlocks::MapOf(int face) const {
    const auto side = static_cast<float>(blockSide * blocksPerRow);
    const float x = static_cast<float>(blockSide * (face % blocksPerRow)) + 0.5f;
    const float y = static_cast<float>(blockSide * (face / blocksPerRow)) + 0.5f;
    return {Vec2{x / side, y / side}, {(x + 1) / side, y / side}, {x / side, (y + 1) / side}};
}

void ColourBlocks::PaintTexel(int x, int y, const Colour& colour) {
    constexpr size_t channels = 4;
    std::ranges::copy(colour, picture.pixels.begin() +
                                  static_cast<ptrdiff_t>(
                                      channels * (static_cast<size_t>(y) * picture.width + x)));
}

ImageBuffer BakeVertexColours(Object3D& object, int texture, int spare) {
    ColourBlocks blocks(FaceCount(object), spare);
    if (!blocks.HasPicture()) {
        return {};
    }
    for (int i = 0; i < FaceCount(object); i++) {
        ObjectFace& face = object.faces[i];
        std::array<Colour, 3> corners;
        Vec4 sum = {0, 0, 0, 0};
        for (int corner = 0; corner < 3; corner++) {
            const Vec4 colour = VertexColour(object.vertices[Corner(face, corner)]);
            corners[corner] = ByteColour(colour);
            sum = {sum.x + colour.x, sum.y + colour.y, sum.z + colour.z, 0};
        }
        blocks.Paint(i, corners, ByteColour({sum.x / 3, sum.y / 3, sum.z / 3, 0}));
        face.map = blocks.MapOf(i);
        face.nt = static_cast<int16_t>(texture);
    }
    ShareVerticesByFaceMaps(object);
    return std::move(blocks.picture);
}
