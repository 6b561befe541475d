#pragma once

// What objects have beside their shape doesn't always find a place in those that an operation makes
// of them. The user has to hear of it:
//
//     const Belongings before = CountBelongings(scene);
//     ... replace objects by others ...
//     return TellLosses(scene, before, Done("MERGE"));

#include "engine/edit/core/outcome.h"

struct SceneRecord;

struct Belongings {
    int keyframes = 0; // objects that the keyframes move or change
    int links = 0;
    int bones = 0; // objects that have some
    int poses = 0; // stored ones
    int texts = 0;
};

// Of all objects in the scene.
Belongings CountBelongings(const SceneRecord& scene);

// Adds to the tip of a Done outcome what has become less: "MERGE. Gone: keyframes, links."
Outcome TellLosses(const SceneRecord& scene, const Belongings& before, Outcome outcome);
