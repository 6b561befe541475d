#include "engine/mesh/near_copies.h"

#include <cmath>

#include "engine/math/axes.h"
#include "engine/mesh/object3d.h"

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

void PutBack(Object3D& made, const Vec3& point, decltype(CenterObjectOnBounds)& center) {
    Vec3 middle;
    center(made, middle);
    const Vec3 position = point + middle;
    Mat4 shift; // what the position has no room for
    const Vec3 rest = middle - (position - point);
    Mat4Translate(shift, rest.x, rest.y, rest.z);
    BakeMatricesIntoObject(made, shift, {});
    made.x = position.x;
    made.y = position.y;
    made.z = position.z;
    made.rx = made.ry = made.rz = 0;
    made.placedByMatrix = false;
}
