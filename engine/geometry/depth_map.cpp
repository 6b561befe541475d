#include "engine/geometry/depth_map.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"

namespace {

// Where the edge crosses the row: the column, and the depth.
Vec2 CrossingOf(const Vec3& from, const Vec3& to, float row) {
    const float down = row - from.y, height = to.y - from.y;
    return {from.x + std::trunc((to.x - from.x) * down / height),
            from.z + (to.z - from.z) * down / height};
}

int CellWithin(float coordinate, int size) {
    return coordinate > 0 ? static_cast<int>(std::min(coordinate, static_cast<float>(size))) : 0;
}

} // namespace

bool RasterizeTriangleDepth(Vec3 a, Vec3 b, Vec3 c, std::span<float> map, int size, DepthMode mode,
                            float cullSign) {
    assert(size > 0 && map.size() >= size_t{1} * size * size);
    for (Vec3* corner : {&a, &b, &c}) {
        *corner = {std::trunc(corner->x), std::trunc(corner->y), corner->z};
    }
    if (((b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x)) * cullSign > 0) {
        return true;
    }
    std::array<Vec3, 3> corners = {c, b, a};
    std::ranges::stable_sort(corners, {}, &Vec3::y);
    const Vec3 &top = corners[0], &middle = corners[1], &bottom = corners[2];

    double counted = 0, hidden = 0;
    for (int y = CellWithin(top.y, size); y < CellWithin(bottom.y, size); y++) {
        const auto row = static_cast<float>(y);
        Vec2 left = CrossingOf(top, bottom, row);
        Vec2 right =
            row < middle.y ? CrossingOf(top, middle, row) : CrossingOf(middle, bottom, row);
        if (right.x < left.x) {
            std::swap(left, right);
        }
        for (int x = CellWithin(left.x, size); x < CellWithin(right.x, size); x++) {
            const float depth =
                left.y + (right.y - left.y) * (static_cast<float>(x) - left.x) / (right.x - left.x);
            float& stored = map[x + size * y];
            counted++;
            hidden += depth > stored ? 1 : 0;
            if (mode <= DepthMode::KeepLarger) {
                stored = (depth < stored) == (mode == DepthMode::KeepSmaller) ? depth : stored;
            }
        }
    }
    switch (mode) {
        case DepthMode::IsAllHidden:
            return hidden == counted;
        case DepthMode::IsPartlySeen:
            return hidden <= 0.97 * counted;
        case DepthMode::IsSeenAtAll:
            return hidden != counted;
        case DepthMode::IsMostlyHidden:
            return hidden > 0.9 * counted;
        default:
            return true;
    }
}

float GridRadialAverageWrapped(std::span<const float> map, int size, int x, int y, int radius) {
    assert(radius >= 1 && radius <= size && map.size() >= size_t{1} * size * size);
    double sum = 0, weights = 0;
    for (int j = -radius; j <= radius; j++) {
        for (int i = -radius; i <= radius; i++) {
            const double nearness = 1 - std::sqrt((i * i + j * j) / 2.0) / radius;
            sum +=
                nearness * nearness * map[(x + i + size) % size + size * ((y + j + size) % size)];
            weights += nearness * nearness;
        }
    }
    return static_cast<float>(sum / weights);
}

float GridRadialAverageClamped(std::span<const float> map, int size, int x, int y, int radius) {
    assert(radius >= 1 && radius <= size && map.size() >= size_t{1} * size * size);
    assert(x >= 0 && x < size && y >= 0 && y < size);
    double sum = 0, weights = 0;
    for (int j = std::max(-radius, -y); j <= std::min(radius, size - 1 - y); j++) {
        for (int i = std::max(-radius, -x); i <= std::min(radius, size - 1 - x); i++) {
            const double nearness = 1 - std::sqrt((i * i + j * j) / 2.0) / radius;
            sum += nearness * map[x + i + size * (y + j)];
            weights += nearness;
        }
    }
    return static_cast<float>(sum / weights);
}

std::vector<uint8_t> RenderObjectHeightMap(const Object3D& object, int width, int height) {
    if (width <= 0 || height <= 0) {
        return {};
    }
    const ObjectBounds box = VertexBounds(object);
    const auto scale = [](float low, float high, int cells) {
        return high - low > TINY_EPSILON ? static_cast<float>(cells) / (high - low) : 0;
    };
    const Vec3 scales = {scale(box.min.x, box.max.x, width), scale(box.min.y, box.max.y, 1),
                         scale(box.min.z, box.max.z, height)};
    const auto onMap = [&](const Vec3& corner) {
        const Vec3 way = corner - box.min;
        return Vec3{way.x * scales.x, way.z * scales.z, way.y * scales.y};
    };
    const int side = std::max(width, height);
    std::vector<float> depths(static_cast<size_t>(side) * static_cast<size_t>(side), 1);
    for (const ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        RasterizeTriangleDepth(onMap(a), onMap(b), onMap(c), depths, side, DepthMode::KeepSmaller,
                               0);
    }
    std::vector<uint8_t> heights;
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            const float depth = depths[x + static_cast<size_t>(side) * static_cast<size_t>(y)];
            heights.push_back(static_cast<uint8_t>((1 - std::clamp(depth, 0.0f, 1.0f)) * 255));
        }
    }
    return heights;
}
