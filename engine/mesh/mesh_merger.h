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

// Callers may add vertices and faces of their own. The searches keep an index of the faces: once
// one has run, leave the corners of the faces as they are, and empty the merger with
// ClearMeshMerger.
struct MeshMerger {
    std::vector<ObjectVertex> vertices;
    std::vector<ObjectFace> faces;
    int searchStart = -1; // first face that MeshMergerHasFace and MeshMergerFindFaceWithEdge see
    FaceEdgeIndex edgeIndex;
};

// ---- Life

// Empties the merger. It grows as needed: the expected sizes only save time.
void MeshMergerInit(MeshMerger& merger, int expectedVertices = 0, int expectedFaces = 0);
// Empties the merger and keeps its memory for the next use.
void ClearMeshMerger(MeshMerger& merger);
void MeshMergerFree(MeshMerger& merger);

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

// Marks the face, and every face with the mark 0 that lies in its plane, connected or not.
void MarkFacesInPlane(Object3D& object, int face, int mark);

// ---- Searching the faces. The results are the first match in the order of the faces; -1: none.

// Whether a face has these corners in this order, from whichever corner it starts.
bool MeshMergerHasFace(MeshMerger& merger, int a, int b, int c);
int MeshMergerFindFaceWithEdge(MeshMerger& merger, int a, int b);
int MeshMergerFindFaceWithEdgeExcept(MeshMerger& merger, int a, int b, int excludedFace);

// The other face that has an edge of this one the opposite way.
int MeshMergerFindNeighbour01(MeshMerger& merger, int face);
int MeshMergerFindNeighbour12(MeshMerger& merger, int face);
int MeshMergerFindNeighbour20(MeshMerger& merger, int face);

// Links each face to those that have its edges the opposite way.
void MeshMergerBuildNeighbours(MeshMerger& merger);

// Gives the tag to the face and all faces with the tag 0 that are linked to it through others, as
// long as their normals agree with that of the reference face.
void MeshMergerFloodTagCoplanar(MeshMerger& merger, int face, int referenceFace, int tag);

// ---- Result

// A new object, at the origin. The merger stays as it is.
std::unique_ptr<Object3D> MeshMergerToObject(const MeshMerger& merger);
