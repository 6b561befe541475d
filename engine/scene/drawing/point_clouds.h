#pragma once

// World objects with vertices but no faces: each vertex is drawn as a small picture.

#include "engine/scene/drawing/scene_pass.h"

// Sleeping objects have put their faces away, and are drawn from their buffers as before.
inline bool IsPointCloud(const Object3D& mesh) {
    return mesh.faces.empty() && !mesh.swapped;
}

// For every purpose of a pass but shadow volumes and marks. Returns whether something was drawn.
bool DrawPointCloudObject(ScenePass& pass, SceneRecord& scene, int object);
