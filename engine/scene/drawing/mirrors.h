#pragma once

// Mirrors within rooms: planes of world objects that show the rooms before them.

#include "engine/scene/drawing/scene_frame.h"

// Draws all that the frame shows, by the scene's reflectionDetails: into the picture, through a
// target of their own, or only into that.
void DrawMirrors(ScenePass& pass, const SceneFrame& frame);
