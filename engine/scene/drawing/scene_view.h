#pragma once

// Shows the open project, from an eye that moves on a sphere around the current object.

#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/scene_record.h"

// Before the scene is shown, and after objects came or changed: UpdateScene, and the device's own
// textures.
void PrepareSceneView(SceneRecord& scene);

// Turns the eye as the pointer drags it, by pixels.
void OrbitScene(SceneRecord& scene, int dx, int dy);
// Lets time pass for a view that turns by itself.
void TurnScene(SceneRecord& scene, double seconds);
// Moves the eye nearer by notches of the wheel: by large steps from afar, by small ones beside the
// object.
void ZoomScene(SceneRecord& scene, float notches);

// What the eye looks at: the current object, or the origin.
Vec3 SceneViewTarget(const SceneRecord& scene);

// Draws the scene over the whole target, within a frame.
void DrawSceneView(DrawingState& state, SceneRecord& scene, int width, int height,
                   bool wireframe = false);
// Its two steps.
void PutCameraOnOrbit(SceneRecord& scene);
void DrawSceneFromCamera(DrawingState& state, SceneRecord& scene, int width, int height,
                         bool wireframe = false);
