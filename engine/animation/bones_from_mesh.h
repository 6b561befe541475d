#pragma once

// Grows trees of bones through a mesh, from the faces that are selected (marked): the root stands
// among them, and each limb that leaves them gets bones.

#include <memory>

#include "engine/animation/skeleton.h"
#include "platform/jobs/jobs.h"

struct Object3D;

constexpr int maximumGrownBones = 256; // in the tree of one object

enum class BoneGrowth {
    Complete,
    LimitReached,   // the tree ends at maximumGrownBones
    NoFaceSelected, // here and below nothing changed
    Cancelled,
};

// These replace the bones, and give each vertex one of them alone. The selection is cleared.

// A bone for each limb, such as the spikes of a ball. Mode 2: and one more where it goes on
// straight.
BoneGrowth BuildSpikeBallBones(Object3D& object, Skeleton& bones, int mode,
                               JobControl* control = nullptr);

// Follows a trunk from the selected faces to where it branches, and then the branches, as many
// times as the mode says (1 to 4). Mode 32 grows whole bodies, from their middle along the longest
// axis.
BoneGrowth BuildTrunkBones(Object3D& object, Skeleton& bones, int mode,
                           JobControl* control = nullptr);

// Gives the object the skeleton of a biped, whose arms go along its wider side. As below.
bool FitBipedSkeleton(Object3D& object, std::unique_ptr<Skeleton>& skeleton);
// Gives the object the skeleton of a quadruped in its size. False: it has one already, or there is
// no vertex, and nothing changes.
bool FitQuadrupedSkeleton(Object3D& object, std::unique_ptr<Skeleton>& skeleton);
