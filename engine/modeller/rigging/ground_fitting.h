#pragma once

// Brings the part of a posed mesh that follows a bone to the ground. The ground lies in the world,
// by its calculated positions; y points down. False: no vertex follows the bone, or it is the root.

#include "engine/animation/skeleton.h"
#include "engine/mesh/object3d.h"

struct FittingGround {
    const Object3D* faces = nullptr; // null: a plane
    float height = 0;                // of the plane
};
// Of its highest face under or over the point; beside all faces, that of the lowest vertex.
float GroundHeightAt(const FittingGround& ground, const Vec3& point);

// Pulls the bone down until the middle of the part is on the ground, and the bones above it follow.
// What is below it already stays.
bool PullToGround(const Object3D& mesh, Skeleton& tree, int bone, const FittingGround& ground);
// Moves the whole figure up or down, until the lowest vertex of the part is on the ground.
bool FitToGround(const Object3D& mesh, Skeleton& tree, int bone, const FittingGround& ground);
