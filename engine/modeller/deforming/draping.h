#pragma once

// Lays an object down on a surface, so that it follows the relief: each vertex goes to where the
// surface lies under it, and as much above that as it was above the object's underside. What meets
// no surface is cut away.

#include "engine/math/vectors.h"

struct Object3D;

struct DrapeSurface {
    const Object3D& object;
    float side = 1;     // -1: its faces are seen from behind, as those of world objects but rooms
    bool whole = false; // else only what is near the draped object
};

// The placement takes the draped object, which has no vertex keys, into the world; away points from
// the surface. False: nothing lands, and the object stays as it is.
bool DrapeVerticesOnSurface(Object3D& draped, const Mat4& placement, const Vec3& away,
                            const DrapeSurface& surface);

// The same beside a group of objects that lie there already: where they are dense, the vertices are
// set at other heights.
bool DrapeIntoSingleGroup(Object3D& draped, const Mat4& placement, const Vec3& away,
                          const DrapeSurface& surface, const Object3D& group);
