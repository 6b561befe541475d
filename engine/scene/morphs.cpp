#include "engine/scene/morphs.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/animation/posed_vertices.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/scene_record.h"

namespace {

// A run share of each scene.
struct MorphsSetThisFrame {
    std::unordered_set<ObjectId> objects;
};

} // namespace

void ShowAddedMorph(SceneRecord& scene, const AddedMorph& morph) {
    constexpr float brightest = 0.8f;
    if (!IsAddedObject(scene, morph.object)) {
        return;
    }
    const ObjectRef object = {true, morph.object};
    Object3D& mesh = MeshOf(scene, object);
    if (KeyCount(mesh) == 0) {
        return;
    }
    AddedObjectState& state = scene.addedStates[morph.object];
    state.morphKey1 = std::clamp(morph.key1, 0, KeyCount(mesh) - 1);
    state.morphKey2 = std::clamp(morph.key2, 0, KeyCount(mesh) - 1);
    state.morphBlend = morph.t;
    if (!scene.superRender && ShownObject(scene, object) == object) {
        MorphShadedVertices(mesh, state.morphKey1, state.morphKey2, morph.t, brightest);
    }
}

void SetAddedMorph(SceneRecord& scene, int object, int key1, int key2, float t) {
    if (IsAddedObject(scene, object)) {
        scene.runShares.Get<MorphsSetThisFrame>().objects.insert(scene.addedStates[object].id);
        ShowAddedMorph(scene, {object, key1, key2, t});
    }
}

void ShowAnimatedMorphs(SceneRecord& scene, std::span<const AddedMorph> morphs) {
    const std::unordered_set<ObjectId>& chosen = scene.runShares.Get<MorphsSetThisFrame>().objects;
    for (const AddedMorph& morph : morphs) {
        if (!chosen.contains(scene.addedStates[morph.object].id)) {
            SetAddedMorph(scene, morph.object, morph.key1, morph.key2, morph.t);
        }
    }
}

void ForgetSetMorphs(SceneRecord& scene) {
    scene.runShares.Get<MorphsSetThisFrame>().objects.clear();
}

void TakeShapesIntoBakedLight(SceneRecord& scene) {
    std::unordered_map<const Object3D*, int> shownKeys; // many instances may share a mesh
    for (const bool added : {false, true}) {
        for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
            const ObjectRef source = ShownObject(scene, object);
            const Object3D& mesh = ObjectOf(std::as_const(scene), source);
            if (mesh.vertices.empty() || mesh.keys.empty()) {
                continue;
            }
            const auto [shown, isNew] = shownKeys.try_emplace(&mesh, -1);
            if (isNew) {
                shown->second = FindShownKey(mesh, StateOf(scene, source).morphKey1);
            }
            if (shown->second >= 0) {
                SceneObjectState& state = StateOf(scene, object);
                state.morphKey1 = state.morphKey2 = shown->second;
                state.morphBlend = 0;
            }
        }
    }
}

void TakeShapesOutOfBakedLight(SceneRecord& scene) {
    for (const bool added : {false, true}) {
        for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
            Object3D& mesh = ObjectOf(scene, object);
            const int chosen = StateOf(scene, object).morphKey1;
            const int shown = mesh.vertices.empty() ? -1 : FindShownKey(mesh);
            if (shown >= 0 && shown != chosen && chosen < KeyCount(mesh)) {
                ApplyAnimationKey(mesh, chosen);
            }
        }
    }
}
