#pragma once

// Copies of objects with finer faces. Faces are divided at the midpoints of their edges, and faces
// that share an edge share its midpoint. Vertices keep their numbers and the midpoints follow; the
// faces made of one stand where it stood. Vertex keys go along.
//
// Where a divided face meets one that keeps the edge whole, the midpoint lies on that edge.

#include <memory>

struct Object3D;
struct Vec3;

// ---- Each face becomes four

// All faces. Their tags and marks are cleared.
std::unique_ptr<Object3D> Tesselate(const Object3D& source);
// The faces with this tag. All keep their tags and marks.
std::unique_ptr<Object3D> TesselateSelected(const Object3D& source, int tag);

// Moves each midpoint along the normal there, by -amount times the length of its edge. Vertices at
// one place take the normal of one of them, so that seams stay closed. Tags and marks are cleared.
std::unique_ptr<Object3D> TesselateRound(const Object3D& source, float amount);
// The faces with any tag but 0. Midpoints on their outline stay on the edge, and so do seams.
std::unique_ptr<Object3D> TesselateRoundSelected(const Object3D& source, float amount);
// The same for all faces, or those with any tag but 0. But all sides of a cube bulge alike,
// whatever seams it has.
std::unique_ptr<Object3D> BulgeEvenly(const Object3D& source, float amount, bool onlyTagged);

// ---- Curved patches: each midpoint moves along the normal there, by as much as the edge leaves
// the plane across its lower vertex, times the amount and divided by the object's radius, or by 1
// if that is larger. A negative amount moves them outward, and a coarse mesh grows round when that
// is repeated.

// All faces, or with another mode than -1 those with this tag. Seams stay closed. Tags and marks
// are cleared.
std::unique_ptr<Object3D> RtPatchObject(const Object3D& source, int mode, float amount);
std::unique_ptr<Object3D> RtPatchObjectDefault(const Object3D& source, float amount);
// The same for an object without seams.
std::unique_ptr<Object3D> RtPatch(const Object3D& source, int mode, float amount);
// Moves the midpoints onto the arc between the ends of their edges: balls stay balls.
std::unique_ptr<Object3D> PatchAlongCurve(const Object3D& source, int mode);

// ---- Only some edges

// Divides the faces that have an edge longer than this: into four, or three when they also have a
// shorter one, which stays whole. Tags stay and marks are cleared.
std::unique_ptr<Object3D> TesselateLongEdges(const Object3D& source, float length);
std::unique_ptr<Object3D> TesselateLongEdgesTagged(const Object3D& source, int tag, float length);

// Splits every edge between two vertices with any tag but 0, and divides faces into two or four
// accordingly. Marks stay and the faces' tags are cleared.
std::unique_ptr<Object3D> TesselateTaggedVertices(const Object3D& source);

// ---- Before bends and twists

// A plain box has vertices only at its ends, and would crumple. The object is to turn by an angle
// on its way along the axis: if one of its faces has more than coarseDegrees of that, all are
// divided until each has a small part. Marks stay and tags are cleared.
void DivideCoarseFaces(Object3D& object, const Vec3& axis, float degrees, float coarseDegrees);
