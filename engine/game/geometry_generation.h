#pragma once

// What scripts have said about turning their scene into plain geometry. A session share.

#include "engine/game/script_callbacks.h"
#include "engine/math/vectors.h"

struct GeometryGeneration {
    bool fbxGenerating = false;
    Vec3 fbxCentre;
    float fbxRadius = -1; // of the region that is written; not positive: everything is
    // Of a generated clone's vertex: its number, its own place and that in the world. 0 drops it.
    ScriptCallback vertexFilterFunction;
};
