#include "engine/modeller/mapping/relief_difference.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"

namespace {

constexpr int size = 1024;

// What a pixel of the map shows.
struct Sample {
    int face = -1;
    Vec3 point;
};

int Wrapped(int cell) {
    return (cell % size + size) % size;
}

void DrawFace(const Object3D& object, int number, std::vector<Sample>& samples) {
    const ObjectFace& face = object.faces[number];
    const std::array<Vec3, 3> corners = FaceCalcCorners(object, face);
    std::array<Vec2, 3> map; // in pixels
    for (int i = 0; i < 3; i++) {
        const ObjectVertex& vertex = object.vertices[Corner(face, i)];
        map[i] = {vertex.u * size, vertex.v * size};
    }
    const auto side = [](const Vec2& a, const Vec2& b, const Vec2& p) {
        return (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x);
    };
    const float area = side(map[0], map[1], map[2]);
    const auto [left, right] = std::minmax({map[0].x, map[1].x, map[2].x});
    const auto [top, bottom] = std::minmax({map[0].y, map[1].y, map[2].y});
    // A map that repeats more often shows the same pixels again.
    constexpr float mostRepeats = 4;
    if (!(std::abs(area) > 0) || !(right - left < mostRepeats * size) ||
        !(bottom - top < mostRepeats * size) || !(std::abs(left) + std::abs(top) < 1e6f)) {
        return;
    }
    for (int y = static_cast<int>(std::floor(top)); y <= static_cast<int>(bottom); y++) {
        for (int x = static_cast<int>(std::floor(left)); x <= static_cast<int>(right); x++) {
            const Vec2 pixel = {static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
            const float a = side(map[1], map[2], pixel) / area;
            const float b = side(map[2], map[0], pixel) / area;
            Sample& sample = samples[Wrapped(y) * size + Wrapped(x)];
            if (sample.face < 0 && a >= 0 && b >= 0 && a + b <= 1) {
                sample = {number, corners[0] * a + corners[1] * b + corners[2] * (1 - a - b)};
            }
        }
    }
}

} // namespace

ImageBuffer RenderReliefDifference(const Object3D& detailed, const Object3D& simple, float outward,
                                   const JobControl* control) {
    assert(std::fabs(outward) == 1 && IsSoundMesh(detailed) && IsSoundMesh(simple));
    ImageBuffer picture;
    if (!CreateImage(picture, size, size, true)) {
        return picture;
    }
    const auto surface = DuplicateObject3D(detailed), base = DuplicateObject3D(simple);
    TransformObjectVertices(*surface);
    TransformObjectVertices(*base);
    std::vector<Sample> samples(size * size);
    for (int i = 0; i < FaceCount(*base); i++) {
        DrawFace(*base, i, samples);
    }

    std::vector<float> heights(samples.size());
    ParallelFor(size, 8, [&](int begin, int end) {
        for (int i = begin * size; i < end * size && !IsCancelled(control); i++) {
            if (samples[i].face < 0) {
                continue;
            }
            const auto [a, b, c] = FaceCalcCorners(*base, base->faces[samples[i].face]);
            Vec3 normal = Cross(c - a, b - a) * outward;
            Vec3Normalize(normal);
            const Vec3& point = samples[i].point;
            const std::optional<RayHit> hit = IntersectRayObject(*surface, point, point + normal);
            heights[i] = hit ? hit->fraction : 0; // the normal's length is 1
        }
    });
    const auto [least, most] = std::ranges::minmax(heights);
    for (size_t i = 0; i < heights.size() && most > least; i++) {
        picture.pixels[i] = static_cast<uint8_t>(255 * (heights[i] - least) / (most - least));
    }
    return picture;
}
