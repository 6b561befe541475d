#pragma once

// Joins objects, and rebuilds the vertices and faces of one. Vertex keys come along: an object that
// lacks a key of the other takes part in it as it stands.

#include <memory>

struct Object3D;

// Adds the other object's vertices and faces to the object. Null: nothing happens.
void MergeObjectInto(Object3D& object, const Object3D* other);

// Puts the other object's vertices, faces and keys in place of the object's own.
void TakeGeometry(Object3D& object, Object3D&& other);

// Keeps the faces with this tag and puts the other object in place of the rest. Its vertices take
// over the bones and weights of those that stood at their places, so that no seam opens.
void ReplaceFacesByObject(Object3D& object, const Object3D& other, int keepTag);

// Adds a face. The normals of its vertices are left to the caller, who adds many.
void AppendFace(Object3D& object, int a, int b, int c);

// A copy whose vertices all stand as far from the object's origin as the farthest of them. A vertex
// at the origin stays there.
std::unique_ptr<Object3D> ProjectVerticesOnSphere(const Object3D& object);

// Parts the faces with the tag 1 from the others, so that no normals are shared across the border.
// Their marks become 1, those of the others 0, and all tags 0.
void SeparateTaggedFaces(Object3D& object);
