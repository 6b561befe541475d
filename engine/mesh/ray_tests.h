#pragma once

// Where a segment meets the faces of an object. The tests look at calculated positions, so
// TransformObjectVertices comes first. A hit is written into the object's hit record; a miss leaves
// it alone. Both sides of a face count.

#include "engine/mesh/face_probe.h"
#include "engine/mesh/object3d.h"

// ---- One face

bool RayHitsFace(Object3D& object, const Vec3& from, const Vec3& to, const ObjectFace& face);
// TINY_EPSILON longer at both ends.
bool LineHitsFace(Object3D& object, const Vec3& from, const Vec3& to, const ObjectFace& face);
// By the vertices' keyPosition. The normal goes into the record.
bool RayHitsFaceKeyPosition(Object3D& object, const Vec3& from, const Vec3& to,
                            const ObjectFace& face, const Vec3& normal);
// For threads that test one object at the same time: the record is their own.
bool RayHitsFace(RayHit& hit, const Object3D& object, const Vec3& from, const Vec3& to,
                 const ObjectFace& face);

// ---- All faces: the first one, in the order of their numbers, that is met farther from the start
// than the point `beyond`. With the start itself any hit counts that doesn't lie on it. Objects
// that stay as they are get a tree after a few tests, and then answer in microseconds at any size.

bool RayHitsObject(Object3D& object, const Vec3& from, const Vec3& to, const Vec3& beyond);
bool LineHitsObject(Object3D& object, const Vec3& from, const Vec3& to, const Vec3& beyond);

// Every face that the segment between two points in the object's own space meets, in the order of
// their numbers. Here the stored positions count, and the object isn't changed but for its tree.
std::vector<FaceMeeting> FindFacesOnSegment(Object3D& object, const Vec3& from, const Vec3& to);

// The map coordinates of the face's vertices at a point in its plane.
Vec2 FaceMapAtPoint(const Object3D& object, int face, const Vec3& point);
