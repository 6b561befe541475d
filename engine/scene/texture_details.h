#pragma once

// Large textures are shown by their previews, but for those that somebody works on.

#include <array>

#include "engine/scene/object_ref.h"

struct SceneRecord;

// Of each scene in the editor: the added objects whose textures show all their pixels; 0: none.
struct DetailedObjects {
    std::array<ObjectId, 2> ids = {};
};

// In each frame. While added objects are edited, the textures of the two selected ones show all
// their pixels and the others their previews.
void RefreshTextureDetails(SceneRecord& scene, DetailedObjects& detailed);
