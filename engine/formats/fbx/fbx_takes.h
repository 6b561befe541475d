#pragma once

// The moments of an FBX file's takes that become the keys of a skeleton.

#include <span>
#include <vector>

#include "engine/animation/animation_takes.h"
#include "engine/formats/fbx/fbx_import_state.h"

struct FbxBakedKey {
    const FbxTake* take = nullptr; // null: the pose at rest
    double time = 0;
};

struct FbxBaking {
    std::vector<FbxBakedKey> keys; // from key 0 on; empty: nothing moves these models
    std::vector<AnimationTake> takes;
    bool isCut = false;     // the takes need more keys than a skeleton has
    bool isThinned = false; // a take has fewer keys than its longest curve
};

// Scripts play takes by the numbers of their keys, so these follow fixed rules:
//
// - Text files: take k has the 24 keys from 24 k on.
// - Binary files: key 0 is the pose at rest, and the takes follow each other from key 1 on. A take
//   has as many keys as its longest curve, and no fewer than the take before it; at most 128, or
//   with more than eight takes down to 96.
// - Takes that would not fit so get fewer keys, so that none is lost.
//
// `moves` tells of each slot whether its animation moves a bone.
FbxBaking PlanFbxBaking(const FbxImportState& state, std::span<const char> moves);
