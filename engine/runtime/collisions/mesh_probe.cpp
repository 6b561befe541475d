#include "engine/runtime/collisions/mesh_probe.h"

#include <algorithm>
#include <cmath>

#include "engine/math/axes.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"

namespace {

using Corners = std::array<Vec3, 3>;

Corners CornersOf(const ProbedMesh& probed, const ObjectFace& face) {
    if (!probed.positions.empty()) {
        return {probed.positions[face.n0], probed.positions[face.n1], probed.positions[face.n2]};
    }
    if (!probed.placement) {
        return FaceCalcCorners(*probed.mesh, face);
    }
    Corners corners = FaceCorners(*probed.mesh, face);
    for (Vec3& corner : corners) {
        corner = Transformed(corner, *probed.placement);
    }
    return corners;
}

Vec3 NormalOf(const ProbedMesh& probed, const ObjectFace& face, bool ofCorners) {
    if (ofCorners || !probed.positions.empty()) {
        const Corners corners = CornersOf(probed, face);
        Vec3 normal = Cross(corners[2] - corners[0], corners[1] - corners[0]);
        Vec3Normalize(normal);
        return normal;
    }
    if (!probed.placement) {
        return face.calcNormal;
    }
    Mat4 turn;
    return Transformed(face.normal,
                       Mat4RotationPart(probed.turn.value_or(*probed.placement), turn));
}

bool IsIgnored(const IgnoredTextures* textures, int texture) {
    const auto index = static_cast<size_t>(texture);
    return textures != nullptr && index < textures->size() && (*textures)[index];
}

bool IsNear(const Corners& corners, const FaceRules& rules) {
    const Vec3 centre = (corners[0] + corners[1] + corners[2]) * (1.0f / 3);
    float radius = 0;
    for (const Vec3& corner : corners) {
        radius = std::max(radius, Vec3Length(corner - centre));
    }
    const Vec3 way = centre - *rules.nearPoint;
    const float most = radius + rules.margin;
    return std::abs(way.x) <= most && std::abs(way.z) <= most &&
           (!rules.heightCounts || std::abs(way.y) <= most);
}

// The corners of a large mesh are far apart in memory, so they are asked for last.
bool TakesPart(const ProbedMesh& probed, const ObjectFace& face, const Vec3& normal,
               const FaceRules& rules) {
    constexpr float steepest = 0.3f;
    return !IsIgnored(rules.ignoredTextures, face.nt) &&
           (rules.facing == 0 ||
            static_cast<float>(rules.facing) * Vec3Dot(normal, rules.direction) < 0) &&
           (!rules.steepOnly || std::abs(normal.y) < steepest) &&
           (!rules.nearPoint || IsNear(CornersOf(probed, face), rules));
}

// Flattened meshes have no space of their own to take a probe into.
std::optional<Mat4> SpaceOf(const Mat4& placement) {
    const float volume = Mat4Determinant3x3(placement);
    if (!std::isfinite(volume) || volume == 0) {
        return std::nullopt;
    }
    Mat4 inverse;
    Mat4Inverse(inverse, placement);
    return inverse;
}

std::vector<FaceMeeting> FindMeetings(const ProbedMesh& probed, const FaceProbe& probe,
                                      const Vec3& to) {
    if (probed.positions.empty() && !probed.placement) {
        return FindFacesOnProbe(*probed.mesh, probe);
    }
    if (probed.positions.empty()) {
        if (const std::optional<Mat4> toObject = SpaceOf(*probed.placement)) {
            const Vec3 start = Transformed(probe.from, *toObject);
            const Vec3 end = Transformed(to, *toObject);
            std::vector<FaceMeeting> meetings = FindFacesOnSegment(*probed.mesh, start, end);
            const float scale = probe.length / Vec3Length(end - start);
            for (FaceMeeting& meeting : meetings) {
                meeting.distance *= scale;
            }
            return meetings;
        }
    }
    std::vector<FaceMeeting> meetings;
    for (int i = 0; i < FaceCount(*probed.mesh); i++) {
        const Corners corners = CornersOf(probed, probed.mesh->faces[i]);
        float distance = 0;
        if (MeetsTriangle(probe, corners, distance) && CountsAsMet(probe, corners, distance)) {
            meetings.push_back({i, distance});
        }
    }
    return meetings;
}

// Faces whose boxes come near the ball, and others.
std::vector<int> FindFacesNearBall(const ProbedMesh& probed, const Vec3& centre, float radius) {
    const Vec3 reach = {radius, radius, radius};
    if (!probed.placement) {
        return FindFacesInBox(*probed.mesh, centre - reach, centre + reach,
                              FacePositions::Calculated);
    }
    const std::optional<Mat4> toObject = SpaceOf(*probed.placement);
    if (!toObject) {
        return {};
    }
    const Mat4& m = *toObject;
    const Vec3 middle = Transformed(centre, m);
    const Vec3 ownReach = {radius * Vec3Length({m[0], m[4], m[8]}),
                           radius * Vec3Length({m[1], m[5], m[9]}),
                           radius * Vec3Length({m[2], m[6], m[10]})};
    return FindFacesInBox(*probed.mesh, middle - ownReach, middle + ownReach,
                          FacePositions::Stored);
}

} // namespace

std::vector<RayHit> FindProbeHits(const ProbedMesh& probed, const Vec3& from, const Vec3& to,
                                  const FaceRules& rules) {
    const FaceProbe probe = MakeFaceProbe(from, to);
    const bool isAsleep = probed.mesh->faces.empty();
    if (isAsleep || !(probe.length > 0) || !std::isfinite(probe.length)) {
        return {};
    }
    std::vector<RayHit> hits;
    const std::vector<FaceMeeting> meetings = FindMeetings(probed, probe, to);
    for (const FaceMeeting& meeting : meetings) { // all at once: they are far apart in memory
        __builtin_prefetch(&probed.mesh->faces[meeting.face]);
        __builtin_prefetch(&probed.mesh->faces[meeting.face].nt);
    }
    hits.reserve(meetings.size());
    for (const auto& [number, distance] : meetings) {
        const ObjectFace& face = probed.mesh->faces[number];
        const Vec3 normal = NormalOf(probed, face, rules.normalsOfCorners);
        if (TakesPart(probed, face, normal, rules)) {
            hits.push_back({number, probe.from + probe.direction * distance, normal,
                            distance / probe.length, distance});
        }
    }
    return hits;
}

std::vector<RayHit> FindBallHits(const ProbedMesh& probed, const Vec3& centre, float radius,
                                 const BallReach& reach, const IgnoredTextures* ignoredTextures) {
    if (!(radius > 0) || !std::isfinite(radius)) {
        return {};
    }
    std::vector<RayHit> hits;
    for (const int number : FindFacesNearBall(probed, centre, radius)) {
        const ObjectFace& face = probed.mesh->faces[number];
        if (IsIgnored(ignoredTextures, face.nt)) {
            continue;
        }
        const Corners corners = CornersOf(probed, face);
        const Vec3 normal = NormalOf(probed, face, false);
        const FaceProbe probe =
            MakeFaceProbe(centre - normal * reach.front, centre + normal * reach.behind);
        float distance = 0;
        if (!MeetsTriangle(probe, corners, distance) || !(distance > 0)) {
            continue;
        }
        const Vec3 foot = probe.from + probe.direction * distance;
        if (Vec3Length(foot - centre) < radius) {
            hits.push_back({number, foot, normal, distance / probe.length, distance});
        }
    }
    return hits;
}

bool SegmentHitsBox(const Vec3& min, const Vec3& max, const Vec3& from, const Vec3& to) {
    const auto isInside = [&](const Vec3& point) {
        return point.x > min.x && point.x < max.x && point.y > min.y && point.y < max.y &&
               point.z > min.z && point.z < max.z;
    };
    if (isInside(from) || isInside(to)) {
        return true;
    }
    struct Side {
        int axis;
        bool isMax;
    };
    for (const auto [axis, isMax] : {Side{2, true}, Side{1, true}, Side{0, false}, Side{1, false},
                                     Side{0, true}, Side{2, false}}) {
        const float plane = AxisValue(isMax ? max : min, axis);
        const float start = AxisValue(from, axis) - plane, end = AxisValue(to, axis) - plane;
        if (!((start < 0 && end > 0) || (start > 0 && end < 0))) {
            continue;
        }
        const Vec3 crossing = from + (to - from) * (start / (start - end));
        for (int other = 0; other < 3; other++) {
            const float value = AxisValue(crossing, other);
            if (other != axis &&
                !(value >= AxisValue(min, other) && value <= AxisValue(max, other))) {
                return false;
            }
        }
        return true;
    }
    return false;
}
