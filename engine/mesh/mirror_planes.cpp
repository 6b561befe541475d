#include "engine/mesh/mirror_planes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "engine/math/directions.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"

bool MirrorsInPlane(const Object3D& object, const Vec4& plane) {
    constexpr float tolerance = 0.01f;
    const Mat4 placement = StandingPlacement(object);
    return std::ranges::any_of(object.faces, [&](const ObjectFace& face) {
        return face.ref != 0 && std::ranges::all_of(FaceCorners(object, face), [&](const Vec3& p) {
                   return std::abs(PlaneDistance(plane, Transformed(p, placement))) <= tolerance;
               });
    });
}

bool IsMirror(const Object3D& object) {
    const auto planes =
        std::span(object.planes).first(std::min(object.planeCount, maximumObjectPlanes));
    const auto isUpright = [](const Vec4& plane) {
        constexpr float leastLevel = 0.9f; // water may flow down
        return std::abs(NormalizedPlane(plane).y) < leastLevel;
    };
    if (planes.empty()) {
        return false;
    }
    const bool isSwappedOut = object.faces.empty();
    if (isSwappedOut || std::ranges::any_of(planes, isUpright)) {
        return true;
    }
    constexpr int enoughFaces = 200;
    constexpr float leastCosine = 0.9f; // water may have waves
    constexpr float leastShare = 0.25f; // and sides
    const Mat4 placement = StandingPlacement(object);
    std::array<float, maximumObjectPlanes> along = {};
    float whole = 0;
    int count = 0;
    for (const ObjectFace& face : object.faces) {
        if (face.ref == 0) {
            continue;
        }
        const auto corners = FaceCorners(object, face);
        const Vec3 first = Transformed(corners[0], placement);
        Vec3 area;
        Vec3Cross(area, Transformed(corners[1], placement) - first,
                  Transformed(corners[2], placement) - first);
        const float size = Vec3Length(area);
        whole += size;
        for (size_t i = 0; i < planes.size(); i++) {
            const Vec3 normal = {planes[i].x, planes[i].y, planes[i].z};
            const float across = std::abs(Vec3Dot(area, normal));
            along[i] += across > leastCosine * size * Vec3Length(normal) ? size : 0;
        }
        if (++count == enoughFaces) {
            break;
        }
    }
    return std::ranges::any_of(along, [&](float part) { return part > leastShare * whole; });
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
