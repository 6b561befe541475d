#pragma once

// Moves objects: their calculated positions in the world, or the stored geometry itself. Normals
// only take the 3x3 part of a matrix.

#include "engine/math/vectors.h"

struct Object3D;

// ---- Where an object stands now: where its position and rotation put it, unless physics, keys or
// a script have placed it by a matrix. Nobody else reads these fields to find out.

Mat4 StandingPlacement(const Object3D& object); // from the object's space to the world
Vec3 StandingPosition(const Object3D& object);
Vec3 StandingRotation(const Object3D& object); // Euler degrees
Vec3 AnglesOfPlacement(const Mat4& placement); // Euler degrees, exact near the poles, too
// Puts the object where the other one stands.
void PutObjectWhere(Object3D& object, const Object3D& other);

// ---- Calculated positions and normals; the stored geometry stays. Whoever writes them without
// these operations resets the object's rayCache.

// To where the object stands.
void TransformObjectVertices(Object3D& object);
void TransformObjectByMatrices(Object3D& object, const Mat4& matrix, const Mat4& normalMatrix);
void ComputeFaceCentres(Object3D& object);     // of the calculated positions
void ComputeFaceCalcNormals(Object3D& object); // the same

// ---- The stored geometry, vertex keys included

void BakeMatricesIntoObject(Object3D& object, const Mat4& matrix, const Mat4& normalMatrix);
// Puts the object's place into the vertices. It stays as it is: callers reset it.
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
