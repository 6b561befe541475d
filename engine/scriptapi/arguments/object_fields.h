#pragma once

#include "engine/animation/keyframe_track.h"
#include "engine/mesh/object3d.h"

// The position and rotation that were set last. They don't tell where an object stands while a
// matrix places it, so they are only for functions that promise these values: others ask PlaceOf.
inline ObjectPlace FieldsOf(const Object3D& object) {
    return {{object.x, object.y, object.z}, {object.rx, object.ry, object.rz}};
}
inline Mat4 FieldMatrixOf(const Object3D& object) {
    const ObjectPlace place = FieldsOf(object);
    Mat4 matrix;
    Mat4RotateEulerDegreesVec(matrix, place.rotation);
    Mat4TranslateVec(matrix, place.position);
    return matrix;
}
