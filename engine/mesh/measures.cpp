#include "engine/mesh/measures.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/math/axes.h"
#include "engine/mesh/object3d.h"

namespace {

float FarthestFrom(const Object3D& object, const Vec3& point) {
    float farthest = 0;
    for (const ObjectVertex& vertex : object.vertices) {
        farthest = std::max(farthest, Vec3LengthSquared(Position(vertex) - point));
    }
    return std::sqrt(farthest);
}

// Calls visit with the squared length of every edge of every face.
template <typename Visit>
void ForEachEdgeLengthSquared(const Object3D& object, Visit visit) {
    for (const ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        visit(Vec3LengthSquared(b - a));
        visit(Vec3LengthSquared(c - b));
        visit(Vec3LengthSquared(a - c));
    }
}

} // namespace

ObjectBounds VertexBounds(const Object3D& object) {
    constexpr float highest = std::numeric_limits<float>::max();
    Vec3 min = {highest, highest, highest};
    Vec3 max = -min;
    for (const ObjectVertex& vertex : object.vertices) {
        min = {std::min(min.x, vertex.x), std::min(min.y, vertex.y), std::min(min.z, vertex.z)};
        max = {std::max(max.x, vertex.x), std::max(max.y, vertex.y), std::max(max.z, vertex.z)};
    }
    if (min.x > max.x || min.y > max.y || min.z > max.z) {
        return {{1e7f, 1e7f, 1e7f}, {-1e7f, -1e7f, -1e7f}};
    }
    return {min, max};
}

float ObjectExtentAlongAxis(const Object3D& object, int axis) {
    const auto [min, max] = VertexBounds(object);
    const Vec3 size = max - min;
    return axis == 0 ? size.x : axis == 1 ? size.y : axis == 2 ? size.z : -1;
}

Vec3& ObjectBoundsCenter(const Object3D& object, Vec3& out) {
    const auto [min, max] = VertexBounds(object);
    return out = (min + max) * 0.5f;
}

Vec3& ObjectVertexCentroid(const Object3D& object, Vec3& out) {
    double x = 0, y = 0, z = 0;
    for (const ObjectVertex& vertex : object.vertices) {
        x += vertex.x;
        y += vertex.y;
        z += vertex.z;
    }
    const double count = VertexCount(object);
    return out = {static_cast<float>(x / count), static_cast<float>(y / count),
                  static_cast<float>(z / count)};
}

float ObjectRadius(const Object3D& object) {
    return FarthestFrom(object, {});
}

float HorizontalRadius(const Object3D& object) {
    float farthest = 0;
    for (const ObjectVertex& vertex : object.vertices) {
        farthest = std::max(farthest, vertex.x * vertex.x + vertex.z * vertex.z);
    }
    return std::sqrt(farthest);
}

float ComputeBoundingSphere(Object3D& object) {
    ObjectVertexCentroid(object, object.sphereCentre);
    object.sphereRadius = FarthestFrom(object, object.sphereCentre);
    return object.sphereRadius;
}

float ComputeBoxCentreAndHalfDiagonal(Object3D& object) {
    const auto [min, max] = VertexBounds(object);
    object.boxMin = min;
    object.boxMax = max;
    object.boxCentre = (min + max) * 0.5f;
    return Vec3Length(max - object.boxCentre);
}

float BoundingBoxVolume(const Object3D& object) {
    const auto [min, max] = VertexBounds(object);
    return (max.x - min.x) * (max.y - min.y) * (max.z - min.z);
}

float MeanEdgeLength(const Object3D& object) {
    if (object.faces.empty()) {
        return 0;
    }
    double sum = 0;
    ForEachEdgeLengthSquared(object, [&](float squared) { sum += std::sqrt(squared); });
    return static_cast<float>(sum / (3.0 * FaceCount(object)));
}

float LongestEdgeLength(const Object3D& object) {
    float longest = 0;
    ForEachEdgeLengthSquared(object, [&](float squared) { longest = std::max(longest, squared); });
    return std::sqrt(longest);
}

bool ShowsFacesAlongAxis(const Object3D& object, int axis) {
    constexpr double leastPart = 0.02; // sheets aren't quite flat
    double seen = 0, whole = 0;
    for (const ObjectFace& face : object.faces) {
        const auto [p0, p1, p2] = FaceCorners(object, face);
        const Vec3 normal = Cross(p1 - p0, p2 - p0);
        seen += std::abs(AxisValue(normal, axis));
        whole += Vec3Length(normal);
    }
    return seen > leastPart * whole;
}

float MaxVertexY(const Object3D& object) {
    return object.vertices.empty() ? -1e6f : VertexBounds(object).max.y;
}

float MinVertexY(const Object3D& object) {
    return object.vertices.empty() ? 1e6f : VertexBounds(object).min.y;
}
