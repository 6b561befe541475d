#pragma once

// Moves objects: their calculated positions in the world, or the stored geometry itself. Normals
// only take the 3x3 part of a matrix.

#include "engine/math/vectors.h"

struct Object3D;

// From the object's space to where its position and rotation put it.
Mat4 ObjectPlacement(const Object3D& object);
// Where it stands now: physics and animation place objects by a matrix.
Mat4 StandingPlacement(const Object3D& object);
Vec3 StandingPosition(const Object3D& object);

// ---- Calculated positions and normals; the stored geometry stays. Whoever writes them without
// these operations resets the object's rayCache.

// By the object's own position and rotation.
void TransformObjectVertices(Object3D& object);
void TransformObjectByMatrices(Object3D& object, const Mat4& matrix, const Mat4& normalMatrix);
void ComputeFaceCentres(Object3D& object);     // of the calculated positions
void ComputeFaceCalcNormals(Object3D& object); // the same

// ---- The stored geometry, vertex keys included

void BakeMatricesIntoObject(Object3D& object, const Mat4& matrix, const Mat4& normalMatrix);
// Puts the position and rotation into the vertices. Both stay as they are: callers reset them.
void BakeObjectTransform(Object3D& object);

// Move the object's own origin to a point of it, and return the point. An object without vertices
// stays as it is and gives (0, 0, 0).
Vec3& CenterObjectOnBounds(Object3D& object, Vec3& out); // the middle of its box
Vec3& CenterObjectOnCentroid(Object3D& object, Vec3& out);
// The mean vertex in x and z; in y the lowest number for the ground, else the highest.
Vec3 RecenterToGroundOrTop(Object3D& object, bool toGround);

// Only the vertices: no normals, no keys.
void RotateVertexPositions(Object3D& object, float x, float y, float z); // Euler degrees
void ScaleVertexMaps(Object3D& object, float su, float sv);
