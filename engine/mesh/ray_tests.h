#pragma once

// Where a segment meets the faces of an object. The tests look at calculated positions, so
// TransformObjectVertices comes first. Both sides of a face count. Any number of threads may test
// one object at a time.

#include <array>
#include <optional>

#include "engine/mesh/face_probe.h"

struct RayHit {
    int face = -1; // -1 from the tests of one face
    Vec3 point, normal;
    float fraction = 0; // of the segment
    float distance = 0;
};

// ---- One face

std::optional<RayHit> RayHitsFace(const Object3D& object, const Vec3& from, const Vec3& to,
                                  const ObjectFace& face);
// TINY_EPSILON longer at both ends.
std::optional<RayHit> LineHitsFace(const Object3D& object, const Vec3& from, const Vec3& to,
                                   const ObjectFace& face);
// By the vertices' keyPosition. The normal goes into the hit.
std::optional<RayHit> RayHitsFaceKeyPosition(const Object3D& object, const Vec3& from,
                                             const Vec3& to, const ObjectFace& face,
                                             const Vec3& normal);

// ---- All faces: the first one, in the order of their numbers, that is met farther from the start
// than the point `beyond`. With the start itself any hit counts that doesn't lie on it. Objects
// that stay as they are get a tree after a few tests, and then answer in microseconds at any size.

std::optional<RayHit> RayHitsObject(const Object3D& object, const Vec3& from, const Vec3& to,
                                    const Vec3& beyond);
std::optional<RayHit> LineHitsObject(const Object3D& object, const Vec3& from, const Vec3& to,
                                     const Vec3& beyond);

// Every face that the segment between two points in the object's own space meets, in the order of
// their numbers. Here the stored positions count.
std::vector<FaceMeeting> FindFacesOnSegment(const Object3D& object, const Vec3& from,
                                            const Vec3& to);

// The map coordinates of the face's vertices at a point in its plane.
Vec2 FaceMapAtPoint(const Object3D& object, int face, const Vec3& point);
// The same with the corners where the caller has them.
Vec2 FaceMapAtPoint(const Object3D& object, const ObjectFace& face,
                    const std::array<Vec3, 3>& corners, const Vec3& point);
