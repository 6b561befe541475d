#pragma once

// Changes of the replicate, the mesh that tools copy onto surfaces. It is no part of the project,
// and has its own history in the place of undo.

#include "engine/edit/core/edit.h"

struct Object3D;

enum class ReplicateChange { Flatten, ShortFlatten, Lower, Raise, Negate, Turn, FlipX, FlipZ };

struct ReplicateOptions {
    ReplicateChange change;
    Vec3 turnDegrees = {};
    bool keepsHistory = true; // the version before goes there
};
Outcome ChangeReplicate(Edit& edit, const ReplicateOptions& options);

// The replicate becomes an instance of the first added object that has the same faces.
Outcome ChangeReplicateToImpostor(Edit& edit);

// The same counts, and the same corners and texture on every face.
bool SameTopology(const Object3D& first, const Object3D& second);
