#pragma once

// Collects the vertices and faces of many objects, or of none, and makes one object of them.

#include <vector>

#include "engine/mesh/object3d.h"

// Edges of faces in the order of the faces, chained by the vertex where they start. Edge e runs
// from corner e % 3 of face e / 3.
struct FaceEdgeIndex {
    std::vector<int> first, last; // edge of each vertex; -1: none
    std::vector<int> next;        // edge after each edge; -1: none
};

// Callers may add vertices and faces of their own. MeshMergerBuildNeighbours keeps an index of the
// faces: once it has run, leave their corners as they are, and empty the merger with
// ClearMeshMerger.
struct MeshMerger {
    std::vector<ObjectVertex> vertices;
    std::vector<ObjectFace> faces;
    FaceEdgeIndex edgeIndex;
};

// ---- Life

// Empties the merger. It grows as needed: the expected sizes only save time.
void MeshMergerInit(MeshMerger& merger, int expectedVertices = 0, int expectedFaces = 0);
// Empties the merger and keeps its memory for the next use.
void ClearMeshMerger(MeshMerger& merger);

// ---- Adding objects

void MeshMergerAddObject(MeshMerger& merger, const Object3D& object);
// As TransformObjectVertices left the object in the world.
void MeshMergerAddObjectWorld(MeshMerger& merger, const Object3D& object);
// Normals turn with the 3x3 part of the matrix and keep the length that it gives them. Returns the
// number of faces that the merger then holds.
int MeshMergerAddObjectTransformed(MeshMerger& merger, const Object3D& object, const Mat4& matrix);
// Plane by plane, in the order of each plane's first face. No vertex is shared between planes.
void MeshMergerAddObjectByPlanes(MeshMerger& merger, const Object3D& object);
// Every face with vertices of its own, whose map is moved by whole units so that its smallest u and
// v come to lie between -1 and 0 (of a negative one: between -2 and -1).
void MeshMergerAddObjectPerFace(MeshMerger& merger, const Object3D& object);

// ---- Groups of faces

// Links each face to those that have its edges the opposite way: of several the first.
void MeshMergerBuildNeighbours(MeshMerger& merger);

// Gives the tag to the face and all faces with the tag 0 that are linked to it through others, as
// long as their normals agree with that of the reference face.
void MeshMergerFloodTagCoplanar(MeshMerger& merger, int face, int referenceFace, int tag);

// ---- Result

// A new object, at the origin. The merger stays as it is.
std::unique_ptr<Object3D> MeshMergerToObject(const MeshMerger& merger);
