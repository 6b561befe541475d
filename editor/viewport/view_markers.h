#pragma once

// The icons of the 3D view: for added objects that only mark a place for the game, and for lamps.

#include <optional>

#include "engine/math/vectors.h"

struct EditorProgram;
struct Object3D;

// "TAG", "CAMERA" or "BOT": its icon stands for it, and its mesh is no part of the picture.
bool IsBodilessMarker(const Object3D& object);

// While the informations are on. Also marks the current object if it is an instance.
void DrawNamedMarkers(EditorProgram& program);
// The last added object whose icon has the pointer at its foot, in the device's view.
std::optional<int> MarkerUnderCursor(EditorProgram& program);

// The glow, the reach and the icon of every lamp, and the icons of those that objects carry.
void DrawLightDisplays(EditorProgram& program);

// Where the click of a tool would act.
void DrawCursorRing(EditorProgram& program, const Vec3& point, float radiusPoints = 40,
                    const Vec3& colour = {1, 1, 0});
