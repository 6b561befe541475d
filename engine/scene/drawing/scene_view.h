#pragma once

// The eye that shows the open project: it moves on a sphere around the current object.

#include "engine/scene/drawing/drawing_state.h"

struct OrbitAngles;
struct SceneRecord;

constexpr float farPlaneOfViews = 10000;

// Before the scene is shown, and after objects came or changed: UpdateScene, and the device's own
// textures.
void PrepareSceneView(SceneRecord& scene);

// The eye comes no nearer than this, but editors let it come nearer to a small object.
constexpr float nearestEye = 0.5f;
float NearestEyeOfEditor(const SceneRecord& scene);
// How long arrows, steps and drags are, by their usual length: less while the eye is close to a
// small object.
float CloseUpScale(const SceneRecord& scene);

// Brings a distance that is too small, or no number, back.
void RepairOrbit(OrbitAngles& orbit, float nearest = nearestEye);
// Turns the eye as the pointer drags it, by pixels, up to where it looks straight down or up.
void OrbitScene(SceneRecord& scene, int dx, int dy);
// Lets the eye glide for so many 60ths of a second. Notches push it away, by large steps from afar
// and by small ones beside the object; the speed is the caller's to keep, and becomes 0 at the end.
void GlideZoom(SceneRecord& scene, float& zoomSpeed, float notches, float frames,
               float nearest = nearestEye);

// What the eye looks at: the current object or plant, or the origin.
Vec3 SceneViewTarget(const SceneRecord& scene);
// Gives the scene that camera.
void PutCameraOnOrbit(SceneRecord& scene);
