#pragma once

// Pushes the surface of an object out or in, as a brush does.

#include "engine/mesh/shared_places.h"

struct Object3D;

// Which vertices lie at the same place, so that seams stay closed. Found once, when a stroke of the
// brush begins; it holds until vertices are added or taken away.
struct PushStroke {
    SharedPlaces places;
    GroupedNumbers atPlace; // vertices by SharedPlaces::placeOf
};
PushStroke BeginPushStroke(const Object3D& object);

// Moves the vertices nearer to the centre (in the world) than the radius along their normals, by
// the strength in the middle and less towards the rim. Where several vertices meet, each of them
// moves all. False: there are none.
bool PushVerticesAlongNormals(Object3D& object, const PushStroke& stroke, const Vec3& centre,
                              float radius, float strength);
