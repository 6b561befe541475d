#pragma once

// World objects with vertices but no faces: each vertex is drawn as a small picture.

#include "engine/scene/drawing/scene_pass.h"

// For every purpose of a pass but shadow volumes and marks. Returns whether something was drawn.
bool DrawPointCloudObject(ScenePass& pass, SceneRecord& scene, int object);
