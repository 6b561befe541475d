#include "engine/mesh/mirror_planes.h"

#include <algorithm>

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
