#include "engine/scene/secondary_scene.h"

#include <algorithm>

void RegisterSecondaryScene(SceneDrawing& scene, SecondaryScene& secondary) {
    scene.registeredSecondaryScenes.push_back(&secondary);
}

void UnregisterSecondaryScene(SceneDrawing& scene, const SecondaryScene& secondary) {
    std::vector<SecondaryScene*>& registered = scene.registeredSecondaryScenes;
    const auto found = std::ranges::find(registered, &secondary);
    if (found != registered.end()) {
        registered.erase(found);
    }
}

void ApplySecondarySceneView(SecondaryScene& secondary) {
    SceneRecord& scene = *secondary.scene;
    const SecondarySceneView& saved = secondary.savedView;
    scene.placementRotation = saved.placementRotation;
    scene.placementTranslation = saved.placementTranslation;
    scene.placementMatrix = saved.placementMatrix;
    if (secondary.savedViewValid && saved.hasClones) {
        scene.clones = saved.clones;
    }
}

void StoreSecondarySceneView(SecondaryScene& secondary) {
    const SceneRecord& scene = *secondary.scene;
    SecondarySceneView& saved = secondary.savedView;
    saved.placementRotation = scene.placementRotation;
    saved.placementTranslation = scene.placementTranslation;
    saved.placementMatrix = scene.placementMatrix;
    if (secondary.savedViewValid) {
        saved.clones = scene.clones;
        saved.hasClones = true;
    }
}
