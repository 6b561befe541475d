#include "engine/edit/objects/selection_mask.h"

#include "engine/edit/core/targets.h"
#include "engine/scene/scene_record.h"

void ApplySelectionMask(SceneRecord& scene, const SelectionMask& mask) {
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!mask.selectionMaskActive || !object) {
        return;
    }
    const auto isLeftOut = [&mask](size_t i) {
        return i >= mask.selectionMask.size() || mask.selectionMask[i] == 0;
    };
    Object3D& mesh = MeshOf(scene, *object);
    for (size_t i = 0; scene.vertexSelectMode && i < mesh.vertices.size(); i++) {
        if (isLeftOut(i)) {
            mesh.vertices[i].keyFlag = 0;
        }
    }
    for (size_t i = 0; scene.faceSelectMode && i < mesh.faces.size(); i++) {
        if (isLeftOut(i)) {
            mesh.faces[i].mark = 0;
        }
    }
}
