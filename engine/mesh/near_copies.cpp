#include "engine/mesh/near_copies.h"

#include <cmath>
#include <utility>

#include "engine/math/axes.h"
#include "engine/mesh/object3d.h"

namespace {

void PutAt(Object3D& object, const Vec3& position) {
    object.x = position.x;
    object.y = position.y;
    object.z = position.z;
}

// Moves the vertices by a way in the world.
void ShiftShape(Object3D& object, const Vec3& way) {
    Mat4 turn, turnBack, shift;
    Mat4RotateEulerDegrees(turn, object.rx, object.ry, object.rz);
    Mat4Inverse(turnBack, turn);
    Mat4TranslateVec(shift, Transformed(way, turnBack));
    BakeMatricesIntoObject(object, shift, {});
}

} // namespace

Vec3 OriginFor(const Vec3& place) {
    constexpr float reach = 10'000;
    return Vec3Length(place) > reach ? place : Vec3();
}

Mat4 PlacementIn(const Object3D& other, const Object3D& object) {
    Mat4 fromObject = StandingPlacement(object), fromOther = StandingPlacement(other);
    for (int i = 12; i < 15; i++) {
        fromObject[i] -= std::exchange(fromOther[i], 0.0f);
    }
    Mat4 intoOther, placement;
    Mat4Inverse(intoOther, fromOther);
    Mat4Multiply(placement, fromObject, intoOther);
    return placement;
}

void TakeBooleanSource(Object3D& copy, const Object3D& source) {
    copy.booleanSource =
        source.booleanSource != nullptr ? DuplicateObject3D(*source.booleanSource) : nullptr;
}

Vec3 PointNear(const Object3D& object) {
    const Vec3 position = StandingPosition(object);
    return std::isfinite(position.x + position.y + position.z) ? position : Vec3();
}

void StandAbout(Object3D& copy, const Vec3& point) {
    copy.x -= point.x;
    copy.y -= point.y;
    copy.z -= point.z;
    for (int axis = 0; axis < 3; axis++) {
        copy.placementMatrix[12 + axis] -= AxisValue(point, axis);
    }
}

std::unique_ptr<Object3D> CopySeenFrom(const Vec3& point, const Object3D& object) {
    std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    StandAbout(*copy, point);
    TransformObjectVertices(*copy);
    return copy;
}

void StandInWorld(Object3D& made, const Vec3& point) {
    const Vec3 place = {made.x, made.y, made.z}, position = point + place;
    if (OriginFor(position) != Vec3()) {
        ShiftShape(made, place - (position - point));
    }
    PutAt(made, position);
}

void PutBack(Object3D& made, const Vec3& point, decltype(CenterObjectOnBounds)& center) {
    Vec3 middle;
    center(made, middle);
    const Vec3 position = point + middle;
    made.rx = made.ry = made.rz = 0;
    made.placedByMatrix = false;
    ShiftShape(made, middle - (position - point));
    PutAt(made, position);
}

void PutBackAboutOrigin(Object3D& made, const Vec3& point) {
    const Vec3 position = OriginFor(point);
    ShiftShape(made, point - position);
    PutAt(made, position);
}
