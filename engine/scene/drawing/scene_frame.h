#pragma once

// Drawing a whole scene into the current render target.
//
//     for (WorldObjectState& state : scene.worldStates) {
//         state.inView = true; // or false, to leave it out
//     }
//     DrawScene(*session.drawing, scene, {.eye = eye, .target = target, .width = w, .height = h});
//     DrawSceneLightList(*session.drawing, scene, true); // lamp_lists.h
//     DrawFlaggedAddedObjects(*session.drawing, scene);  // object_draws.h

#include <functional>

#include "engine/scene/drawing/light_passes.h"
#include "engine/scene/view_culling.h"

struct SceneFrame {
    Vec3 eye, target;
    float width = 0, height = 0; // of the target, in pixels
    bool mirrors = true;         // objects with planes reflect
    bool shadowsOn = true;
    int shadowSetting = 1;             // above 1: objects throw the shadows of all their lights
    bool forceDegradedShadows = false; // small shadow maps
    // Draws what else is seen through the scene's glass, such as plants, and tells which lamps
    // still have to light the glass. May be empty.
    std::function<std::vector<DrawnLamp>()> drawBeforeGlass;
};

// By the scene's shadersMethod. The device's view and projection are those of the eye.
void DrawScene(DrawingState& state, SceneRecord& scene, const SceneFrame& frame);

// Finds out what is seen of the pass's scene and of those drawn inside it, where it stands and in
// which light. See object_visibility.h for inView.
void PlaceContents(ScenePass& pass, const Viewpoint& view);
