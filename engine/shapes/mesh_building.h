#pragma once

// What the generators of meshes share: pairs of faces, circles, and their first and last step.

#include <vector>

#include "engine/mesh/object3d.h"

// Generators build as many segments as they are asked for, but at least as many as the shape needs
// and never more than this: a sphere then has eight million faces.
constexpr int maximumSegments = 2048;

// ---- Two faces for the quad a, b, c, d, with the tag 0. Face f + 1 is the second one.

// (a, b, c) and (a, c, d); the corner maps run over the unit square from a to c.
void SetQuadFaces(Object3D& object, int f, int a, int b, int c, int d);
// (d, c, b) and (d, b, a), with the corner maps that SetQuadFaces gives these corners' numbers.
void SetQuadFacesReversed(Object3D& object, int f, int a, int b, int c, int d);
// (a, b, c) and (a, c, d); the vertices are mapped, the corners are not.
void SetQuadFacesVertexMapped(Object3D& object, int f, int a, int b, int c, int d);

// ---- Steps of a generator

// Gives the object the name "OBJ" and empty vertices and faces.
void BeginMesh(Object3D& object, int vertexCount, int faceCount);
// Computes the normals and clears the tags.
void FinishMesh(Object3D& object);

inline void SetMappedVertex(ObjectVertex& vertex, const Vec3& position, Vec2 map) {
    SetPosition(vertex, position);
    vertex.u = map.x;
    vertex.v = map.y;
}

// Cosine and sine of the angles (i * 2 pi + offset) / segments, for i from 0 to segments: the last
// point closes the circle.
std::vector<Vec2> MakeCircle(int segments, float offset = 0);
