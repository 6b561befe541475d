#pragma once

// World objects with vertices but no faces: each vertex is drawn as a small picture.

#include "engine/scene/drawing/scene_pass.h"

// Sleeping objects have put their faces away, and are drawn from their buffers as before.
inline bool IsPointCloud(const Object3D& mesh) {
    return mesh.faces.empty() && !mesh.swapped;
}

// Clouds that are drawn one after the other, with nothing else between them, leave numbers of their
// own in the stencil.
struct PointMarks {
    uint8_t last = 0; // 0: something else may stand there
};

// For every purpose of a pass but shadow volumes and marks. Returns whether something was drawn.
bool DrawPointCloudObject(ScenePass& pass, SceneRecord& scene, int object, PointMarks& marks);
