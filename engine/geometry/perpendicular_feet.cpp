#include "engine/geometry/perpendicular_feet.h"

#include <cmath>
#include <limits>

namespace {

constexpr float slack = 1e-4f; // of a triangle's size, so that none is missed along an edge

// From a point to the nearest place in the box.
float DistanceToBox(const Vec3& point, const PositionBox& box) {
    return Vec3Length({std::max({box.min.x - point.x, 0.0f, point.x - box.max.x}),
                       std::max({box.min.y - point.y, 0.0f, point.y - box.max.y}),
                       std::max({box.min.z - point.z, 0.0f, point.z - box.max.z})});
}

PositionBox BoxAround(const std::array<Vec3, 3>& corners) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    const auto [a, b, c] = corners;
    const float area = Vec3LengthSquared(Cross(b - a, c - a));
    if (!(area > 0) || std::isinf(area)) {
        return {{infinity, infinity, infinity}, {-infinity, -infinity, -infinity}};
    }
    const PositionBox box = WidenBox(WidenBox({a, a}, {b, b}), {c, c});
    return WidenedBox(box, 2 * slack * Vec3Length(box.max - box.min));
}

} // namespace

PerpendicularTree::PerpendicularTree(std::span<const std::array<Vec3, 3>> corners) {
    std::vector<PositionBox> boxes;
    for (const std::array<Vec3, 3>& triangle : corners) {
        boxes.push_back(BoxAround(triangle));
    }
    tree = BuildBoxTree(boxes);
    std::vector<Cone> below;
    for (const int number : tree.faces) {
        const auto [a, b, c] = corners[number];
        const Vec3 ab = b - a, ac = c - a, across = Cross(ab, ac);
        const float area = Vec3LengthSquared(across);
        const Vec3 normal = across * (1 / std::sqrt(area));
        triangles.push_back(
            {a, normal, Cross(ac, across) * (1 / area), Cross(across, ab) * (1 / area)});
        below.push_back({normal, 1, 0});
    }
    for (size_t level = 1; level < tree.levels.size(); level++) {
        std::vector<Cone> wider(tree.levels[level].size());
        for (size_t i = 0; i < wider.size(); i++) {
            const size_t begin = i * BoxTree::width;
            const std::span<const Cone> inner(
                below.data() + begin, std::min(below.size() - begin, size_t{BoxTree::width}));
            Vec3 axis;
            for (const Cone& cone : inner) {
                axis += Vec3Dot(axis, cone.axis) < 0 ? -cone.axis : cone.axis;
            }
            Vec3Normalize(axis);
            float angle = 0;
            for (const Cone& cone : inner) {
                const float between = std::min(std::abs(Vec3Dot(axis, cone.axis)), 1.0f);
                angle = std::max(angle, std::acos(between) + std::acos(cone.cosine));
            }
            wider[i] = {axis, std::max(std::cos(angle), 0.0f), std::sin(angle)};
        }
        cones.push_back(wider);
        below = std::move(wider);
    }
}

bool PerpendicularTree::MayLieBefore(const Vec3& point, int level, int box) const {
    const Cone& cone = cones[level - 1][box];
    const PositionBox& bounds = tree.levels[level][box];
    const Vec3 way = point - (bounds.min + bounds.max) * 0.5f;
    const float length = Vec3Length(way), radius = Vec3Length(bounds.max - bounds.min) * 0.5f;
    if (!(length > radius) || !(cone.cosine > 0)) {
        return true;
    }
    // The angle of the cone, and that under which the box is seen.
    constexpr float rounding = 1e-3f;
    const float boxSine = radius / length, boxCosine = std::sqrt(1 - boxSine * boxSine);
    const float least = cone.cosine * boxCosine - cone.sine * boxSine;
    return std::abs(Vec3Dot(way, cone.axis)) >= (least - rounding) * length;
}

PerpendicularFoot PerpendicularTree::FindNearest(const Vec3& point, float reach,
                                                 std::span<const Vec3> normals) const {
    constexpr float leastCosine = 0.05f;
    PerpendicularFoot best = {.distance = reach};
    const auto test = [&](int i) {
        const Triangle& triangle = triangles[i];
        const Vec3 way = point - triangle.origin;
        const float height = Vec3Dot(way, triangle.normal), distance = std::abs(height);
        const float b = Vec3Dot(triangle.partB, way), c = Vec3Dot(triangle.partC, way);
        const int number = tree.faces[i];
        const bool isNearer =
            distance < best.distance || (distance == best.distance && number < best.triangle);
        if (isNearer && b >= -slack && c >= -slack && b + c <= 1 + slack &&
            std::ranges::any_of(normals, [&](const Vec3& normal) {
                return std::abs(Vec3Dot(normal, triangle.normal)) > leastCosine;
            })) {
            best = {number, distance, {1 - b - c, b, c}, point - triangle.normal * height};
        }
    };

    struct Waiting {
        int level, box;
        float distance;
    };
    std::array<Waiting, 128> stack; // eight for each level, of which there are at most eleven
    int stackSize = 0;
    if (!tree.levels.empty()) {
        stack[stackSize++] = {static_cast<int>(tree.levels.size()), 0, 0};
    }
    while (stackSize > 0) {
        const Waiting parent = stack[--stackSize];
        if (parent.distance > best.distance) {
            continue;
        }
        const int level = parent.level - 1;
        const PackedArray<PositionBox>& boxes = tree.levels[level];
        const int begin = parent.box * BoxTree::width;
        const int end = std::min(begin + BoxTree::width, static_cast<int>(boxes.size()));
        const int first = stackSize;
        for (int box = begin; box < end; box++) {
            const float distance = DistanceToBox(point, boxes[box]);
            if (distance > best.distance) {
                continue;
            }
            if (level == 0) {
                test(box);
            } else if (MayLieBefore(point, level, box)) {
                stack[stackSize++] = {level, box, distance};
            }
        }
        // The nearest is looked at next.
        std::sort(stack.begin() + first, stack.begin() + stackSize,
                  [](const Waiting& a, const Waiting& b) { return a.distance > b.distance; });
    }
    return best;
}
