#include "engine/modeller/mapping/group_pictures.h"

#include <algorithm>
#include <cmath>

#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "platform/basics/convert.h"

std::optional<GroupPicture> ExtractFaceGroupTexture(
    const Object3D& object, int tag, const std::function<const ImageBuffer&(int)>& textureOf) {
    constexpr float farthest = 1e6f;
    Vec2 from = {farthest, farthest}, to = {-farthest, -farthest};
    int texture = -1;
    for (const ObjectFace& face : object.faces) {
        if (face.tag != tag) {
            continue;
        }
        texture = face.nt;
        for (const Vec2 corner : VertexMaps(object, face)) {
            from = {std::min(from.x, corner.x), std::min(from.y, corner.y)};
            to = {std::max(to.x, corner.x), std::max(to.y, corner.y)};
        }
    }
    const ImageBuffer& source = textureOf(texture);
    if (source.pixels.empty() || source.grey) {
        return std::nullopt;
    }
    const auto placeOf = [](float coordinate, int size) {
        return TruncateToRange(coordinate * static_cast<float>(size), 0, size);
    };
    const int left = placeOf(from.x, source.width), right = placeOf(to.x, source.width);
    const int top = placeOf(from.y, source.height), bottom = placeOf(to.y, source.height);
    GroupPicture group = {{}, from, {to.x - from.x, to.y - from.y}};
    if (!CreateImage(group.picture, right - left, bottom - top)) {
        return std::nullopt;
    }
    group.picture.hasAlpha = source.hasAlpha;
    const size_t rowBytes = size_t{4} * group.picture.width;
    for (int y = top; y < bottom; y++) {
        std::copy_n(&source.pixels[4 * (size_t{1} * y * source.width + left)], rowBytes,
                    &group.picture.pixels[(y - top) * rowBytes]);
    }
    return group;
}

namespace {

// Sampled in rows from the first corner to the opposite side, which is the shortest: so narrow
// faces need few samples.
struct SampledFace {
    std::array<Vec3, 3> corners;
    MapTriangle map; // in pixels
};

float Extent(Vec2 way) {
    return std::max(std::abs(way.x), std::abs(way.y));
}

SampledFace StartOppositeShortestSide(std::array<Vec3, 3> corners, MapTriangle map) {
    const std::array<float, 3> opposite = {Extent(map[2] - map[1]), Extent(map[0] - map[2]),
                                           Extent(map[1] - map[0])};
    const auto first = std::ranges::min_element(opposite) - opposite.begin();
    std::ranges::rotate(corners, corners.begin() + first);
    std::ranges::rotate(map, map.begin() + first);
    return {corners, map};
}

int StepsAlong(Vec2 way, float step) {
    constexpr int mostSteps = 1 << 16;
    return TruncateToRange(Extent(way) / step + 1, 1, mostSteps);
}

int RowsOf(const MapTriangle& map, float step) {
    return std::max(StepsAlong(map[1] - map[0], step), StepsAlong(map[2] - map[0], step));
}

double CountSamples(std::span<const SampledFace> faces, float step) {
    double count = 0;
    for (const SampledFace& face : faces) {
        const double columns = StepsAlong(face.map[2] - face.map[1], step);
        count += (RowsOf(face.map, step) + 1) * (columns / 2 + 1);
    }
    return count;
}

} // namespace

std::vector<Vec3> SampleMaskedGroupPoints(const Object3D& object, int tag,
                                          const GroupPicture& group,
                                          std::span<const uint8_t> mask) {
    const int width = group.picture.width, height = group.picture.height;
    std::vector<Vec3> points;
    if (width <= 0 || height <= 0 || mask.size() < size_t{1} * width * height) {
        return points;
    }
    const auto placeOf = [](float coordinate, float from, float length, int size) {
        return length > 0 ? (coordinate - from) / length * static_cast<float>(size - 1) : 0;
    };
    std::vector<SampledFace> faces;
    for (const ObjectFace& face : object.faces) {
        if (face.tag != tag) {
            continue;
        }
        MapTriangle map = VertexMaps(object, face);
        for (Vec2& corner : map) {
            corner = {placeOf(corner.x, group.mapFrom.x, group.mapSize.x, width),
                      placeOf(corner.y, group.mapFrom.y, group.mapSize.y, height)};
        }
        faces.push_back(StartOppositeShortestSide(FaceCorners(object, face), map));
    }

    // Steps a little shorter than a pixel pass over no line of the mask.
    constexpr double mostSamples = 50e6; // of all faces together
    const auto farthest = static_cast<float>(std::max(width, height));
    float step = 0.99f;
    while (step < farthest && CountSamples(faces, step) > mostSamples) {
        step *= 1.25f;
    }
    for (const auto& [corners, map] : faces) {
        const int rows = RowsOf(map, step);
        for (int row = 0; row <= rows; row++) {
            const float down = static_cast<float>(row) / static_cast<float>(rows);
            const int columns = StepsAlong((map[2] - map[1]) * down, step);
            for (int column = 0; column <= columns; column++) {
                const float across =
                    down * static_cast<float>(column) / static_cast<float>(columns);
                const Vec2 place = map[0] * (1 - down) + map[1] * (down - across) + map[2] * across;
                const int x = TruncateToRange(place.x, 0, width - 1);
                const int y = TruncateToRange(place.y, 0, height - 1);
                if (mask[size_t{1} * y * width + x] != 0) {
                    points.push_back(corners[0] * (1 - down) + corners[1] * (down - across) +
                                     corners[2] * across);
                }
            }
        }
    }
    return points;
}
