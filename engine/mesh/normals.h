#pragma once

// Normals of faces and vertices. A face without area gets (0, 0, 0) and adds nothing to its
// vertices, and so does a vertex without faces.

struct Object3D;
struct ObjectFace;
struct Vec3;

// Every face's normal, and for every vertex the mean of the faces that use it; the keys' normals
// too. Another tag than -1 restricts the work to the faces with that tag: their vertices are left
// with the tag 0, the others with -1. For the tag -2 the normals of the keys are smooth ones.
void ComputeVertexNormals(Object3D& object, int tag = -1);

// The same, but vertices at the same place share one normal, so that seams don't show. Their tags
// become the number of faces that meet there.
void ComputeSmoothVertexNormals(Object3D& object);

// Smooth normals within the faces of each tag, so that the edges between tags stay hard. A vertex
// of two tags takes the normal of the one that appears later among the faces. Sorts the object
// (sortWindow) and leaves one with keys in its last key's shape.
void ComputeKeyNormalsAndTagList(Object3D& object);
// The same with each vertex on its own, and without sorting.
void ComputeKeyNormalsAndTagListPlain(Object3D& object);
// Like the first of them, but the object keeps its order and its shape.
void ComputeSmoothNormalsByTag(Object3D& object);

// Smooth normals within the faces of one tag; -1: of all faces.
void ComputeTagSmoothVertexNormals(Object3D& object, int tag);

// Only the normals of the present shape.
void ComputeVertexNormalsNoKeys(Object3D& object);
void ComputeSmoothVertexNormalsNoKeys(Object3D& object);

// Large faces count for more. The faces' normals are left with twice the area as their length.
void ComputeAreaWeightedNormals(Object3D& object);

// Faces count by their angles at a place, so that it doesn't matter how a side is cut into
// triangles: the corners of a cube look along its diagonals. Vertices at the same place share one
// normal, also in the keys; on cards with two sides it is that of the first. For moving vertices
// outward or inward; the faces keep their normals.
void ComputeAngleWeightedNormals(Object3D& object);

void ComputeFaceNormal(ObjectFace& face, const Object3D& object);
void ComputeFaceCalcNormal(ObjectFace& face, const Object3D& object); // of calculated positions

// Of a face with these corners, by the first corner whose edges are long enough and far enough
// apart to tell, so that narrow faces have a sure normal or none. Positions near the origin are
// finer, as those of small objects.
Vec3 RobustNormal(const Vec3& p0, const Vec3& p1, const Vec3& p2);
