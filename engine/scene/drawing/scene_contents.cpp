#include "engine/scene/drawing/scene_contents.h"

bool DrawSceneContents(ScenePass&, const SceneContents&) {
    return {};
}

void SortAddedObjects(const SceneRecord&, const Vec3&, std::vector<int>&) {}
