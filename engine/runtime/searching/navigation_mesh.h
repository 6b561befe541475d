#pragma once

// Ways over meshes whose triangles are the ground to walk on. All points are in the mesh's own
// space, and its neighbours have to be built: BuildFaceNeighbours. Side e of a face runs from
// corner e to corner e + 1.

#include <cstdint>
#include <optional>
#include <span>

#include "engine/math/vectors.h"

struct Object3D;

Vec3 NavMeshCentre(const Object3D& mesh, int face);
Vec3 NavMeshSideMiddle(const Object3D& mesh, int face, int side);

// ---- The face that a point is on; -1: none

// The first one that the point lies over or under, seen along the face's normal.
int FindNavMeshFace(const Object3D& mesh, const Vec3& point);
// The first one that the segment meets.
int FindNavMeshFaceOnSegment(const Object3D& mesh, const Vec3& from, const Vec3& to);
// That whose middle is nearest.
int FindNearestNavMeshFace(const Object3D& mesh, const Vec3& point);

// ---- Ways

// Of the sides with a neighbour, the middle of that nearest to the destination. Where the position
// is already doesn't count. Without any it is the middle of the face.
Vec3 NextNavMeshPoint(const Object3D& mesh, int face, const Vec3& position,
                      const Vec3& destination);

struct NavMeshWay {
    int start = 0, target = 0; // faces
    int maximumSteps = 0;
    std::span<const int32_t> avoided; // not 0: nobody may enter this face; it may be too short
};

// The side of the start through which the shortest way leads to the target; -1: it isn't reached.
int NavMeshReachSearch(const Object3D& mesh, const NavMeshWay& way);
// For targets that are farther away: the side that leads to the face nearest to it, of those that
// take all the steps.
int NavMeshFirstStepSearch(const Object3D& mesh, const NavMeshWay& way);
