#include "engine/modeller/mapping/group_pictures.h"

#include <algorithm>
#include <cmath>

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

std::vector<Vec3> SampleMaskedGroupPoints(const Object3D& object, int tag,
                                          const GroupPicture& group,
                                          std::span<const uint8_t> mask) {
    const int width = group.picture.width, height = group.picture.height;
    std::vector<Vec3> points;
    if (width <= 0 || height <= 0 || mask.size() < size_t{1} * width * height) {
        return points;
    }
    // Many faces are small on the picture, and need fewer samples each.
    constexpr double mostSamples = 50e6;
    const auto faceCount = std::ranges::count(object.faces, tag, &ObjectFace::tag);
    const double mostSteps = std::sqrt(mostSamples / static_cast<double>(faceCount + 1));
    const int steps = std::max(std::min((width + height) / 8, static_cast<int>(mostSteps)), 1);
    const auto placeOf = [](float coordinate, float from, float length, int size) {
        return length > 0
                   ? TruncateToRange((coordinate - from) / length * static_cast<float>(size - 1), 0,
                                     size - 1)
                   : 0;
    };
    for (const ObjectFace& face : object.faces) {
        if (face.tag != tag) {
            continue;
        }
        const std::array<Vec3, 3> corners = FaceCorners(object, face);
        const MapTriangle map = VertexMaps(object, face);
        for (int i = 0; i <= steps; i++) {
            for (int j = 0; j <= steps; j++) {
                // Rows from the first corner to the opposite edge.
                const float down = static_cast<float>(i) / static_cast<float>(steps);
                const float across = down * static_cast<float>(j) / static_cast<float>(steps);
                const Vec2 place = map[0] * (1 - down) + map[1] * (down - across) + map[2] * across;
                const int x = placeOf(place.x, group.mapFrom.x, group.mapSize.x, width);
                const int y = placeOf(place.y, group.mapFrom.y, group.mapSize.y, height);
                if (mask[size_t{1} * y * width + x] != 0) {
                    points.push_back(corners[0] * (1 - down) + corners[1] * (down - across) +
                                     corners[2] * across);
                }
            }
        }
    }
    return points;
}
