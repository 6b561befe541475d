#pragma once

// Takes the part of an object that lies on one side of a plane, or over the faces of another
// object. The cuts stay open. Null: nothing lies there.

#include <array>
#include <memory>

#include "engine/math/vectors.h"

struct Object3D;

// ---- In the world. The results stand at the origin, without rotation.

// What lies over or under the faces of the other object with the tag 1, however far, face by face.
std::unique_ptr<Object3D> CutObjectByTaggedFaces(const Object3D& object, const Object3D& other);
// The same, but of two tagged faces each is cut together with a neighbour in its plane, so that no
// seam runs along the diagonal of a square.
std::unique_ptr<Object3D> CutObjectByTaggedRegion(const Object3D& object, const Object3D& other);

// ---- In the object's own space

// What lies behind the plane or in it: normal . p + distance <= 0. It keeps the object's place.
std::unique_ptr<Object3D> ClipObjectByPlane(const Object3D& object, const Vec3& normal,
                                            float distance);

// Three by three pieces in x and z, row by row; null: a piece is empty. The borders widen the grid
// beyond the object, so that the pieces in the middle are wider than those around them. All are
// stretched until the object would have these dimensions.
struct GridCutSizes {
    float borderX = 0, borderZ = 0;
    float dimensionX = 0, dimensionZ = 0;
};
std::array<std::unique_ptr<Object3D>, 9> CutObject3x3(const Object3D& object,
                                                      const GridCutSizes& sizes);
