#include "editor/dialogs/limb_nodes.h"

#include <algorithm>

#include "editor/state/editor_program.h"
#include "engine/scene/scene_record.h"

void StoreLimbNodeIndices(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const int object = scene.selectedObjectIndex[0];
    if (!scene.editTargetAdded && IsWorldObject(scene, object) &&
        scene.worldSkeletons[object] != nullptr) {
        LimbNodes& limbs = CurrentEditor(program).shares.Get<LimbNodes>();
        limbs.limbNodeTables[scene.worldStates[object].id] = limbs.limbNodeIndices;
    }
}

void FindLimbNodeIndices(EditorProgram& program) {
    constexpr std::array<std::string_view, 4> names = {"L_elbow", "R_elbow", "L_knee", "R_knee"};
    const SceneRecord& scene = CurrentScene(program);
    const int object = scene.selectedObjectIndex[0];
    if (scene.editTargetAdded || !IsWorldObject(scene, object)) {
        return;
    }
    LimbNodes& limbs = CurrentEditor(program).shares.Get<LimbNodes>();
    constexpr LimbIndices none = {-1, -1, -1, -1};
    const ObjectId id = scene.worldStates[object].id;
    LimbIndices& stored = limbs.limbNodeTables.try_emplace(id, none).first->second;
    const Skeleton* skeleton = scene.worldSkeletons[object].get();
    if (skeleton == nullptr) {
        limbs.limbNodeIndices = stored = none;
        return;
    }
    limbs.limbNodeIndices = stored;
    for (int node = 0; node < CountBones(*skeleton); node++) {
        const auto limb = std::ranges::find(names, skeleton->bones[node].name);
        if (limb != names.end()) {
            limbs.limbNodeIndices[limb - names.begin()] = node;
        }
    }
}
