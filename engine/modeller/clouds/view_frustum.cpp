#include "engine/modeller/clouds/view_frustum.h"

#include <algorithm>
#include <cassert>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"

std::array<Vec3, 5> ObjectViewFrustum(const Object3D& object, float scale) {
    assert(IsSoundMesh(object));
    constexpr float baseBehindMiddle = 0.3f; // of the radius
    const Mat4 placement = StandingPlacement(object);
    Mat4 turn;
    Mat4RotationPart(placement, turn);
    const auto visitCorners = [&](const auto& visit) {
        for (const ObjectFace& face : object.faces) {
            for (int corner = 0; corner < 3; corner++) {
                const ObjectVertex& vertex = object.vertices[Corner(face, corner)];
                visit(Transformed(Position(vertex), placement), vertex.normal);
            }
        }
    };

    std::array<double, 3> sum = {};
    Vec3 direction;
    visitCorners([&](const Vec3& place, const Vec3& normal) {
        sum[0] += place.x;
        sum[1] += place.y;
        sum[2] += place.z;
        direction += normal;
    });
    const double share = 1 / std::max(3.0 * FaceCount(object), 1.0);
    const Vec3 middle = {static_cast<float>(sum[0] * share), static_cast<float>(sum[1] * share),
                         static_cast<float>(sum[2] * share)};
    // The world's objects are stored inside out, but for rooms.
    direction = Transformed(object.status != 0 ? -direction : direction, turn);
    Vec3Normalize(direction);

    float radius = 0;
    visitCorners([&](const Vec3& place, const Vec3&) {
        radius = std::max(radius, Vec3Length(place - middle));
    });
    const Vec3 eye = middle + direction * radius;
    Mat4 view, fromOrigin, back;
    Mat4LookAlong(view, eye, -direction, 0);
    Mat4LookAlong(fromOrigin, {}, -direction, 0);
    Mat4Inverse(back, fromOrigin);

    Vec2 low, high; // the eye sees its own axis at 0
    visitCorners([&](const Vec3& place, const Vec3&) {
        const Vec3 seen = Transformed(place, view);
        low = {std::min(low.x, seen.x), std::min(low.y, seen.y)};
        high = {std::max(high.x, seen.x), std::max(high.y, seen.y)};
    });
    const auto corner = [&](float x, float y) {
        return middle + Transformed({x * scale, y * scale, baseBehindMiddle * radius}, back);
    };
    return {eye, corner(low.x, low.y), corner(high.x, low.y), corner(high.x, high.y),
            corner(low.x, high.y)};
}

bool IsFaceInFrustum(const std::array<Vec3, 3>& corners, const std::array<Vec3, 5>& frustum) {
    const Vec3& eye = frustum[0];
    for (int side = 0; side < 4; side++) {
        const Vec3 inward = Cross(frustum[side + 1] - eye, frustum[(side + 1) % 4 + 1] - eye);
        if (std::ranges::none_of(
                corners, [&](const Vec3& corner) { return Vec3Dot(inward, corner - eye) >= 0; })) {
            return false;
        }
    }
    return true;
}
