#pragma once

// Makes an object a simple shape around its origin. "Outward" and "inward" tell where the faces'
// normals point; callers turn the faces round where they need the other. Sizes are whole lengths
// unless they are called radius, n is the number of segments. Up is -y.

#include "engine/math/vectors.h"

struct Object3D;

// ---- Flat, in the plane y = 0

void CreateTriangleMesh(Object3D& object, float radius);
// n * n squares, mapped once.
void CreateGridMesh(Object3D& object, float sizeX, float sizeZ, int n);
// One square with a texture that repeats 20 times along each side; its normal points up.
void CreateTiledPlaneMesh(Object3D& object, float halfSize);
// Any four corners. The object, named "QUAD", is placed at their centre.
void CreateQuadMesh(Object3D& object, const Vec3& p0, const Vec3& p1, const Vec3& p2,
                    const Vec3& p3);

// ---- Boxes

// Outward; the sides share no vertices.
void CreateBoxMesh(Object3D& object, float sizeX, float sizeY, float sizeZ);
// The same, inward and with u from 1 to 0. Its faces and vertices are left with the tag 1.
void CreateCubeMesh(Object3D& object, float sizeX, float sizeY, float sizeZ);
// Outward; the sides share eight vertices.
void CreateBoxMeshShared(Object3D& object, float sizeX, float sizeY, float sizeZ);
void CreateBoxMeshFromCorners(Object3D& object, float x0, float y0, float z0, float x1, float y1,
                              float z1);

// ---- Around the y axis

// Outward, with the apex up; not mapped.
void CreateConeMesh(Object3D& object, float height, float radius, int n);
// Inward. Its faces and vertices are left with the tag 1.
void CreateCylinderMesh(Object3D& object, float height, float radius, int n);
// Inward, with three sides.
void CreatePrismMesh(Object3D& object, float radius, float height);
// Inward; n segments around the tube, and half as many again along it.
void CreateTorusMesh(Object3D& object, float ringRadius, float tubeRadius, int n);

// ---- Along the z axis

// Outward, from the origin to z = length; the head is twice as thick as the shaft.
void CreateArrowMesh(Object3D& object, float length, float radius, int n);
