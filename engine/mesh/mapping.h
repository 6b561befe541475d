#pragma once

// Projects textures onto objects, and moves the map that is there.
//
// All operations write the vertices' map coordinates, of the marked faces, or of all when no face
// is marked. Along a direction in which nothing extends the coordinate is 0.

#include <array>

#include "engine/math/vectors.h"

struct Object3D;

// ---- Projections. Where the new map begins anew or borders on faces that aren't marked, vertices
// get copies, behind all others and with the same normal. They clear the tags of faces and
// vertices, and the cylinders and the sphere the vertices' key flags too.

// Around the y axis through the object's origin: u runs from z towards x, and v from the lowest to
// the highest vertex of the whole object. Faces across the seam get a u above 1.
void MapCylindrical(Object3D& object);
// Around the axis through the mean vertex. Sets `changed`.
void MapCylindricalCentred(Object3D& object);
// Around the longest side of the object's box, or along x when two are equally long.
void MapCylindricalOrtho(Object3D& object);
// Around the object's origin: v runs from the pole at -y to the one at y.
void MapSpherical(Object3D& object);

// Each face along the axis that it looks along the most, onto the box of all.
void MapPlanarBounds(Object3D& object);
// Each vertex along the axis of its normal: for meshes whose vertices scripts number.
void MapPlanarBoundsByVertices(Object3D& object);
// Onto the principal directions of the faces; of marked ones, only those with the mark 1.
void MapPlanarBoundsOrtho(Object3D& object);
// The calculated positions, along the shortest side of this box. Takes the marks off the faces.
void MapPlanarBoundsBox(Object3D& object, const Vec3& mini, const Vec3& maxi);

// ---- The others leave the tags of the faces and vertices that took part set (other than 0).

// As the projections above, onto a plane: 0 takes u and v from x and z, 1 from y and z, 2 from x
// and y.
void MapPlanarAxis(Object3D& object, int kind);

// These move the map that is there. Faces that aren't marked change too where they share vertices
// with marked ones.
void MapInvertU(Object3D& object); // u becomes 1 - u
void MapInvertV(Object3D& object);
void MapInvertLocalU(Object3D& object); // u becomes the largest u - u
void MapInvertLocalV(Object3D& object);
void MapScaleTagged(Object3D& object, float su, float sv);

// Quarter turns of the whole map, and within the rectangle that the faces take on it.
void MapRotateTagged90(Object3D& object);
void MapRotateTagged270(Object3D& object);
void MapRotateLocal90(Object3D& object);
void MapRotateLocal270(Object3D& object);
// Any turn within the rectangle. It shrinks the map by the root of 2, so that no turn leaves it.
void MapRotateAngle(Object3D& object, float degrees);

// ---- Around an axis

// The turns, 0 to 1, of a face's corners, from their places beside the axis. Faces across the seam
// go on above 1, and corners on the axis take the middle of the others.
std::array<float, 3> TurnsAround(const std::array<Vec2, 3>& besideAxis);
