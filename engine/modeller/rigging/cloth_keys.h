#pragma once

// Cloth that hangs from a bone of a figure, in each of its poses.

#include <memory>

#include "engine/animation/skeleton.h"
#include "platform/jobs/jobs.h"

struct Object3D;

struct ClothOptions {
    int node = 0;      // of the tree, that it hangs from
    int poseCount = 1; // keys of the tree, from the first one
    int passes = 1;    // vertex keys for each of them
    bool waves = false;
};

// A copy of the cloth with a vertex key for each pass of each pose, in the space around the middle
// of its selected vertices. These stay where they are on the node; the others fall, keep off the
// body and trail behind it. Null: no vertex is selected, the node doesn't exist, or it was
// cancelled.
std::unique_ptr<Object3D> AnimateCloth(const Object3D& body, Skeleton tree, const Object3D& cloth,
                                       const ClothOptions& options, JobControl* control = nullptr);
