#include "engine/scene/object_belongings.h"

#include <utility>

namespace {

std::unique_ptr<Skeleton> CopyOf(const std::unique_ptr<Skeleton>& skeleton) {
    return skeleton != nullptr ? std::make_unique<Skeleton>(*skeleton) : nullptr;
}

} // namespace

ObjectBelongings CopyBelongings(const SceneObjects& scene, ObjectRef object) {
    if (object.added) {
        return {.added = scene.addedStates[object.index]};
    }
    const WorldObjectState& state = scene.worldStates[object.index];
    return {.world = state,
            .skeleton = CopyOf(scene.worldSkeletons[object.index]),
            .boneList = CopyOf(state.boneList)};
}

void GiveBelongings(SceneObjects& scene, ObjectRef object, ObjectBelongings belongings) {
    if (object.added) {
        static_cast<KeptAddedState&>(scene.addedStates[object.index]) = belongings.added;
        return;
    }
    WorldObjectState& state = scene.worldStates[object.index];
    static_cast<KeptWorldState&>(state) = belongings.world;
    state.boneList = std::move(belongings.boneList);
    scene.worldSkeletons[object.index] = std::move(belongings.skeleton);
}
