#include "engine/mesh/face_probe.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>

#include "engine/math/unit_length.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/packed_mesh.h"
#include "platform/jobs/jobs.h"

FaceProbe MakeFaceProbe(const Vec3& from, const Vec3& to, float endSlack) {
    assert(!(endSlack < 0));
    const Vec3 whole = to - from;
    const float length = Vec3Length(whole);
    if (!(length > 0 && length <= std::numeric_limits<float>::max())) {
        // Without length, or with an end that is nowhere. It comes into no box.
        return {.direction = {NAN, NAN, NAN}, .length = -1, .inverseDirection = {1, 1, 1}};
    }
    FaceProbe probe = {
        .from = from, .direction = whole * (1 / length), .length = length, .endSlack = endSlack};
    const auto inverse = [](float part) {
        constexpr float smallest = 1e-20f; // keeps the inverse finite
        return 1 / (std::fabs(part) < smallest ? smallest : part);
    };
    probe.inverseDirection = {inverse(probe.direction.x), inverse(probe.direction.y),
                              inverse(probe.direction.z)};
    probe.boxSlack = 2e-6f * length + 2 * endSlack;
    return probe;
}

bool MeetsBox(const FaceProbe& probe, const ProbeBox& box) {
    const std::array<float, 3> from = {probe.from.x, probe.from.y, probe.from.z};
    float entry = 0;
    float exit = probe.length;
    for (int axis = 0; axis < 3; axis++) {
        const float inverse = probe.inverseDirection[axis];
        const float first = inverse < 0 ? box.max[axis] : box.min[axis];
        const float last = inverse < 0 ? box.min[axis] : box.max[axis];
        entry = std::max(entry, (first - from[axis]) * inverse);
        exit = std::min(exit, (last - from[axis]) * inverse);
    }
    return entry - exit <= probe.boxSlack;
}

bool MeetsTriangle(const FaceProbe& probe, const std::array<Vec3, 3>& corners, float& distance) {
    const Vec3 edge1 = corners[1] - corners[0];
    const Vec3 edge2 = corners[2] - corners[0];
    const Vec3 p = Cross(probe.direction, edge2);
    const float determinant = Vec3Dot(edge1, p);
    // It shrinks with the triangle, and with the angle between the segment and the plane.
    const float size = std::min(1.0f, Vec3Dot(edge1, edge1) + Vec3Dot(edge2, edge2));
    if (!(std::fabs(determinant) >= TINY_EPSILON * size)) {
        return false;
    }
    const Vec3 offset = probe.from - corners[0];
    const float u = Vec3Dot(offset, p) / determinant;
    if (!(u >= -triangleSlack)) {
        return false;
    }
    const Vec3 q = Cross(offset, edge1);
    const float v = Vec3Dot(probe.direction, q) / determinant;
    if (!(v >= -triangleSlack && u + v <= 1 + triangleSlack)) {
        return false;
    }
    distance = Vec3Dot(edge2, q) / determinant;
    return distance >= -probe.endSlack && distance <= probe.length + probe.endSlack;
}

ProbeBox BoxOfFace(const std::array<Vec3, 3>& corners) {
    const auto& [a, b, c] = corners;
    ProbeBox box = {
        {std::min({a.x, b.x, c.x}), std::min({a.y, b.y, c.y}), std::min({a.z, b.z, c.z})},
        {std::max({a.x, b.x, c.x}), std::max({a.y, b.y, c.y}), std::max({a.z, b.z, c.z})}};
    float farthest = 0;
    for (const Vec3& corner : corners) {
        for (const float coordinate : {corner.x, corner.y, corner.z}) {
            constexpr float horizon = 1e18f; // products of larger numbers overflow
            if (!(std::fabs(coordinate) < horizon)) {
                constexpr float highest = std::numeric_limits<float>::max();
                return {{highest, highest, highest}, {-highest, -highest, -highest}};
            }
            farthest = std::max(farthest, std::fabs(coordinate));
        }
    }
    const float margin = 4e-6f * farthest;
    for (int axis = 0; axis < 3; axis++) {
        box.min[axis] -= margin;
        box.max[axis] += margin;
    }
    return box;
}

ProbeBox BoxOfStoredFaces(const Object3D& object) {
    const auto [min, max] = VertexBounds(object);
    const ProbeBox box = BoxOfFace({min, max, max});
    const bool isEndless = box.min[0] > box.max[0]; // by a vertex out of any reach
    constexpr float highest = std::numeric_limits<float>::max();
    return isEndless ? ProbeBox{{-highest, -highest, -highest}, {highest, highest, highest}} : box;
}

bool CountsAsMet(const FaceProbe& probe, const std::array<Vec3, 3>& corners, float distance) {
    const Vec3 point = probe.from + probe.direction * distance;
    return Vec3Length(point - probe.from) > probe.beyond && MeetsBox(probe, BoxOfFace(corners));
}

FaceMeeting FindFirstFace(const Object3D& object, const FaceProbe& probe) {
    assert(HasUnitLength(probe.direction) && !IsLeftAsleep(object));
    for (int i = 0; i < FaceCount(object); i++) {
        const std::array<Vec3, 3> corners = FaceCalcCorners(object, object.faces[i]);
        float distance;
        if (MeetsTriangle(probe, corners, distance) && CountsAsMet(probe, corners, distance)) {
            return {i, distance};
        }
    }
    return {};
}

std::vector<FaceMeeting> FindAllFaces(const Object3D& object, const FaceProbe& probe,
                                      FacePositions positions) {
    assert(HasUnitLength(probe.direction) && !IsLeftAsleep(object));
    std::vector<std::vector<FaceMeeting>> found(FaceCount(object) / parallelGrain + 1);
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const std::array<Vec3, 3> corners = FaceCornersBy(object, object.faces[i], positions);
            float distance;
            if (MeetsTriangle(probe, corners, distance) && CountsAsMet(probe, corners, distance)) {
                found[begin / parallelGrain].push_back({i, distance});
            }
        }
    });
    for (size_t i = 1; i < found.size(); i++) {
        found[0].insert(found[0].end(), found[i].begin(), found[i].end());
    }
    return std::move(found[0]);
}
