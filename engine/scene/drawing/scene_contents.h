#pragma once

// Loops over all that a pass draws. This is the only place that walks over the objects of a scene
// and those drawn inside it; passes say for which purpose, and which kinds they want.

#include "engine/scene/drawing/scene_pass.h"

struct SceneContents {
    bool world = true;   // rooms, masses, ground
    bool figures = true; // world objects with bones or keys
    bool clones = true;
    bool points = true; // world objects without faces
    bool added = true;
    bool onlyGlass = false;      // of the added objects and the clones, for the purpose Everything
    bool secondaryScenes = true; // what stands in them
    // For the lights of a frame: scripts run after the clones and at the end.
    bool runsHooks = false;
    // Only world objects whose connectedMark is set, and what stands in them.
    bool connectedOnly = false;
    const std::vector<bool>* onlyWorldObjects = nullptr; // by their numbers; null: all of them
};

// Draws for the pass's purpose what is in view and, where the purpose has a light, is reached by
// it. For shadows that is what throws them: in reach, with their switches on. Glass is left out but
// for the purpose Everything. Returns whether something was drawn.
bool DrawSceneContents(ScenePass& pass, const SceneContents& contents = {});

// Sorts numbers of added objects as they have to be drawn: by their drawOrder, then the farthest
// first, for blending.
void SortAddedObjects(const SceneRecord& scene, const Vec3& eye, std::vector<int>& order);
