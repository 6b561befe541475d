#include "engine/mesh/mirror_planes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "engine/math/directions.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"

namespace {

std::array<Vec3, 3> StandingCorners(const Object3D& object, const ObjectFace& face,
                                    const Mat4& placement) {
    const auto corners = FaceCorners(object, face);
    return {Transformed(corners[0], placement), Transformed(corners[1], placement),
            Transformed(corners[2], placement)};
}

bool LiesIn(const Vec4& plane, const std::array<Vec3, 3>& corners) {
    constexpr float tolerance = 0.01f;
    return std::ranges::all_of(corners, [&plane](const Vec3& corner) {
        return std::abs(PlaneDistance(plane, corner)) <= tolerance;
    });
}

std::span<const Vec4> PlanesOf(const Object3D& object) {
    return std::span(object.planes).first(std::min(object.planeCount, maximumObjectPlanes));
}

bool IsLevel(const Vec4& plane) {
    constexpr float leastLevel = 0.9f; // water may flow down
    return std::abs(NormalizedPlane(plane).y) >= leastLevel;
}

} // namespace

bool MirrorsInPlane(const Object3D& object, const Vec4& plane) {
    const Mat4 placement = StandingPlacement(object);
    return std::ranges::any_of(object.faces, [&](const ObjectFace& face) {
        return face.ref != 0 && LiesIn(plane, StandingCorners(object, face, placement));
    });
}

bool IsMirror(const Object3D& object, bool isOutside) {
    const std::span<const Vec4> planes = PlanesOf(object);
    const int role = object.planesRole;
    if (planes.empty() || role == planesBesideWater) {
        return false;
    }
    if (role == planesOfWater || (role == planesOfMirror && !isOutside)) {
        return true;
    }
    const bool isSwappedOut = object.faces.empty();
    if (isSwappedOut || (!isOutside && !std::ranges::all_of(planes, IsLevel))) {
        return true;
    }
    constexpr int enoughFaces = 200;
    constexpr float leastCosine = 0.9f; // water may have waves
    // Of the area. Water may have sides, but a glass cube has a sixth on top. What lies in the
    // plane may be less, as a mirror between windows, but not as narrow as the edge that a pane
    // stands on.
    constexpr float leastWater = 0.2f, leastInPlane = 0.05f;
    struct Areas {
        float along = 0, against = 0, inPlane = 0;
        float depth = 0; // above 0: the object lies below the plane
    };
    std::array<Areas, maximumObjectPlanes> areas;
    const Mat4 placement = StandingPlacement(object);
    float whole = 0;
    int count = 0;
    for (const ObjectFace& face : object.faces) {
        if (face.ref == 0) {
            continue;
        }
        const std::array<Vec3, 3> corners = StandingCorners(object, face, placement);
        Vec3 area;
        Vec3Cross(area, corners[2] - corners[0], corners[1] - corners[0]);
        const float size = Vec3Length(area);
        whole += size;
        for (size_t i = 0; i < planes.size(); i++) {
            const Vec3 normal = {planes[i].x, planes[i].y, planes[i].z};
            const float across = Vec3Dot(area, normal);
            if (std::abs(across) > leastCosine * size * Vec3Length(normal)) {
                (across > 0 ? areas[i].along : areas[i].against) += size;
                areas[i].inPlane += LiesIn(planes[i], corners) ? size : 0;
            }
            areas[i].depth += size * normal.y * PlaneDistance(planes[i], corners[0]);
        }
        if (++count == enoughFaces) {
            break;
        }
    }
    return std::ranges::any_of(areas, [&](const Areas& area) {
        const bool mayGivePlane = !isOutside || area.depth > 0; // deep water, not what stands on it
        return std::max(area.along, area.against) > leastWater * whole ||
               (mayGivePlane && area.inPlane > leastInPlane * whole);
    });
}

void CheckPlanesRole(Object3D& object) {
    const bool isMirror = std::ranges::any_of(
        PlanesOf(object), [&object](const Vec4& plane) { return MirrorsInPlane(object, plane); });
    if (isMirror == (object.planesRole == planesBesideWater)) {
        object.planesRole = planesUnknown;
    }
}

Vec4 MovedPlane(const Vec4& plane, const Mat4& motion) {
    Mat4 back;
    Mat4InverseTo(motion, back);
    const auto row = [&](int i) {
        return back[i] * plane.x + back[i + 1] * plane.y + back[i + 2] * plane.z;
    };
    Vec4 moved = {row(0), row(4), row(8), row(12) + plane.w};
    Vec3NormalizeFast(moved);
    return moved;
}

void MovePlanes(Object3D& object, const Mat4& motion) {
    for (int i = 0; i < object.planeCount; i++) {
        object.planes[i] = MovedPlane(object.planes[i], motion);
    }
}
