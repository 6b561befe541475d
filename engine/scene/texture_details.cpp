#include "engine/scene/texture_details.h"

#include <utility>
#include <vector>

#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"

void RefreshTextureDetails(SceneRecord& scene, DetailedObjects& detailed) {
    if (!scene.editTargetAdded) {
        return;
    }
    std::array<ObjectId, 2> ids = {};
    for (size_t i = 0; i < ids.size(); i++) {
        const int object = scene.selectedObjectIndex[i];
        ids[i] = IsAddedObject(scene, object) ? scene.addedStates[object].id : 0;
    }
    if (std::exchange(detailed.ids, ids) == ids) {
        return;
    }

    std::vector<bool> isUsed(scene.textureSlots.size());
    for (size_t i = 0; i < ids.size(); i++) {
        if (ids[i] == 0) {
            continue;
        }
        for (const ObjectFace& face : MeshOf(scene, {true, scene.selectedObjectIndex[i]}).faces) {
            if (IsTextureSlot(face.nt)) {
                isUsed[face.nt] = true;
            }
        }
    }
    for (int slot = 0; slot < std::ssize(isUsed); slot++) {
        SetTextureDetailState(scene, slot, isUsed[slot] ? 1 : 0);
    }
}
