#pragma once

// Reflections in water and in other planes outside:
//
//     if (RenderReflectionSurfaces(state, scene)) {
//         DrawScene(state, scene, mirrored); // what the plane shows
//         ApplyScreenPostEffects(state, scene);
//     }
//     DrawScene(state, scene, frame);

#include "engine/scene/drawing/scene_pass.h"

// Chooses the plane, and selects and clears the target that its picture goes to. False: none is
// seen, and the device is as before.
[[nodiscard]] bool RenderReflectionSurfaces(DrawingState& state, SceneRecord& scene);
// Softens the picture where the plane asks for it, and goes back to the target before it.
void ApplyScreenPostEffects(DrawingState& state, SceneRecord& scene);

// What lies sunk in level water would hide what the water mirrors. Games hide such things by
// themselves.
bool IsExcludedFromReflection(const Object3D& object, const Object3D& mirror);
