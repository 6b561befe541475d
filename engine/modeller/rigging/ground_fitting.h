#pragma once

// Brings the part of a posed mesh that follows a bone to the ground. The ground lies in the world,
// by its calculated positions; y points down.

#include <optional>

#include "engine/animation/skeleton.h"

struct Object3D;

struct FittingGround {
    const Object3D* faces = nullptr; // null: a plane
    float height = 0;                // of the plane
};
// Of its highest face under or over the point; beside all faces, that of the lowest vertex.
float GroundHeightAt(const FittingGround& ground, const Vec3& point);

// Where the ground was asked for: the middle of the part, before it moves. Nothing: no vertex
// follows the bone, or it is the root.
struct GroundProbe {
    Vec3 point;
    float groundHeight = 0;
};

// Pulls the bone down until the middle of the part is on the ground, and the bones above it follow.
// What is below it already stays.
std::optional<GroundProbe> PullToGround(const Object3D& mesh, Skeleton& tree, int bone,
                                        const FittingGround& ground);
// Moves the whole figure up or down, until the lowest vertex of the part is on the ground.
std::optional<GroundProbe> FitToGround(const Object3D& mesh, Skeleton& tree, int bone,
                                       const FittingGround& ground);
