#include "engine/edit/textures/probe_textures.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/image/picture_files.h"
#include "engine/image/picture_shapes.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_use.h"
#include "engine/shapes/probe_box.h"
#include "platform/basics/convert.h"

namespace {

constexpr std::string_view wrongSizesMessage = "Sizes not matching for Probe Image Load";

struct Tile {
    int column, row;
    bool isTurned = false; // upside down
};
using CrossTiles = std::array<Tile, 6>;
constexpr CrossTiles standingCross = {{{0, 1}, {1, 1}, {2, 1}, {1, 3, true}, {1, 2, true}, {1, 0}}};
constexpr CrossTiles lyingCross = {{{0, 1}, {1, 1}, {2, 1}, {3, 1}, {1, 2, true}, {1, 0}}};

ImageBuffer CutTile(const ImageBuffer& picture, const Tile& tile, int side) {
    ImageBuffer square;
    if (!CreateImage(square, side, side)) {
        return square;
    }
    const size_t rowBytes = size_t{4} * side;
    for (int y = 0; y < side; y++) {
        const size_t row = (size_t{1} * tile.row * side + y) * picture.width;
        std::copy_n(&picture.pixels[4 * (row + size_t{1} * tile.column * side)], rowBytes,
                    &square.pixels[y * rowBytes]);
    }
    FillImageAlpha(square, 255);
    if (tile.isTurned) {
        FlipPicture(square, false);
        FlipPicture(square, true);
    }
    return square;
}

struct ProbeWork {
    std::string path;
    std::optional<std::array<ImageBuffer, 6>> sides = {};
    ImageBuffer unrolled = {};
};

void ReadSides(ProbeWork& work, JobControl&) {
    ImageBuffer picture;
    if (LoadImageByExtension(work.path, picture)) {
        work.sides = CutProbeCross(std::move(picture));
    }
}

void ReadAndUnroll(ProbeWork& work, JobControl& control) {
    constexpr int width = 2048, height = 1536;
    ReadSides(work, control);
    if (work.sides) {
        work.unrolled = UnrollProbe(*work.sides, width, height);
    }
}

Outcome PlaceBox(Edit& edit, ProbeWork& work) {
    if (!work.sides) {
        return Refused(wrongSizesMessage);
    }
    constexpr float size = 100;
    constexpr int exterior = 2;
    const int first = FindFreeSlots(edit.scene, 6);
    if (first + 6 > textureSlotCount) {
        return Refused(allTexturesUsedMessage);
    }
    std::unique_ptr<Object3D> box = CreateProbeBox(size, size, size);
    box->status = exterior;
    for (int i = 0; i < 6; i++) {
        PutPicture(edit.scene, {first + i}, std::move((*work.sides)[i]));
        box->faces[2 * i].nt = box->faces[2 * i + 1].nt = static_cast<int16_t>(first + i);
    }
    return AddNewObject(edit.scene, false, std::move(box)) ? Done() : TooManyObjects(false);
}

Outcome PlaceUnrolled(Edit& edit, ProbeWork& work) {
    if (!work.sides) {
        return Refused(wrongSizesMessage);
    }
    const int slot = FindFreeSlots(edit.scene, 1);
    if (slot >= textureSlotCount) {
        return Refused(allTexturesUsedMessage);
    }
    PutPicture(edit.scene, {slot}, std::move(work.unrolled));
    return Done();
}

} // namespace

std::optional<std::array<ImageBuffer, 6>> CutProbeCross(ImageBuffer picture) {
    const int width = picture.width, height = picture.height;
    const bool isStanding = width / 3 == height / 4;
    const int side = isStanding ? width / 3 : width / 4;
    if (picture.pixels.empty() || side == 0 || (!isStanding && width / 4 != height / 3)) {
        return std::nullopt;
    }
    ExpandGreyImage(picture);
    const CrossTiles& cross = isStanding ? standingCross : lyingCross;
    std::array<ImageBuffer, 6> sides;
    std::ranges::transform(cross, sides.begin(),
                           [&](const Tile& tile) { return CutTile(picture, tile, side); });
    return sides;
}

ImageBuffer UnrollProbe(const std::array<ImageBuffer, 6>& sides, int width, int height) {
    constexpr float pi = 3.14159265f;
    ImageBuffer result;
    if (!CreateImage(result, width, height)) {
        return result;
    }
    const auto mapOn = [](const ProbeSide& side, const Vec3& direction) {
        // Where the ray leaves the cube, along the upper and the left edge of the side.
        const Vec3 right = (side[1] - side[0]) * 0.5f, down = (side[3] - side[0]) * 0.5f;
        return Vec2{(Vec3Dot(direction, right) + 1) / 2, (Vec3Dot(direction, down) + 1) / 2};
    };
    ParallelFor(height, 16, [&](int begin, int end) {
        for (int y = begin; y < end; y++) {
            const float latitude = static_cast<float>(y) * pi / static_cast<float>(height) - pi / 2;
            for (int x = 0; x < width; x++) {
                const float longitude = static_cast<float>(x) * 2 * pi / static_cast<float>(width);
                Vec3 ray = {std::cos(longitude) * std::cos(latitude), std::sin(latitude),
                            std::sin(longitude) * std::cos(latitude)};
                const float across = std::max({std::abs(ray.x), std::abs(ray.y), std::abs(ray.z)});
                const int side = std::abs(ray.x) == across   ? (ray.x < 0 ? 0 : 2)
                                 : std::abs(ray.z) == across ? (ray.z > 0 ? 1 : 3)
                                                             : (ray.y > 0 ? 4 : 5);
                ray = ray * (1 / across);
                const ImageBuffer& picture = sides[side];
                const Vec2 map = mapOn(probeSides[side], ray);
                const int size = picture.width;
                const int column = TruncateToRange(map.x * static_cast<float>(size), 0, size - 1);
                const int row = TruncateToRange(map.y * static_cast<float>(size), 0, size - 1);
                std::copy_n(&picture.pixels[4 * (size_t{1} * row * size + column)], 4,
                            &result.pixels[4 * (size_t{1} * y * width + x)]);
            }
        }
    });
    return result;
}

Outcome LoadProbeTextures(Edit&, const std::string& path) {
    return Later("Loading...", ProbeWork{path}, ReadSides, PlaceBox);
}

Outcome LoadProbeTextureAsCylindrical(Edit&, const std::string& path) {
    return Later("Loading...", ProbeWork{path}, ReadAndUnroll, PlaceUnrolled);
}
