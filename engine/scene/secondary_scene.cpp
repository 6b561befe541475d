#include "engine/scene/secondary_scene.h"

#include <algorithm>
#include <unordered_set>

SecondaryScene* AddSecondaryScene(Scenes& scenes) {
    const auto free =
        std::find(scenes.secondaryScenes.begin(), scenes.secondaryScenes.end(), nullptr);
    const int slot = static_cast<int>(free - scenes.secondaryScenes.begin());
    if (slot >= maximumSecondaryScenes) {
        return nullptr;
    }
    if (free == scenes.secondaryScenes.end()) {
        scenes.secondaryScenes.emplace_back();
    }
    scenes.secondaryScenes[slot] = std::make_unique<SecondaryScene>();
    scenes.secondaryScenes[slot]->slot = slot;
    return scenes.secondaryScenes[slot].get();
}

SecondaryScene* FindSecondaryScene(const Scenes& scenes, int slot) {
    const bool exists = slot >= 0 && static_cast<size_t>(slot) < scenes.secondaryScenes.size();
    return exists ? scenes.secondaryScenes[slot].get() : nullptr;
}

SceneRecord* FindSceneById(const Scenes& scenes, int number) {
    const SecondaryScene* secondary = FindSecondaryScene(scenes, number);
    return secondary != nullptr ? secondary->scene.get() : nullptr;
}

void RemoveSecondaryScene(Scenes& scenes, int slot) {
    SecondaryScene* removed = FindSecondaryScene(scenes, slot);
    if (removed == nullptr) {
        return;
    }
    const auto forget = [&](SceneRecord* scene) {
        if (scene != nullptr) {
            std::erase(scene->registeredSecondaryScenes, removed);
        }
    };
    forget(scenes.mainScene.get());
    forget(scenes.replaceScene.get());
    for (const auto& secondary : scenes.secondaryScenes) {
        forget(secondary != nullptr ? secondary->scene.get() : nullptr);
    }
    if (scenes.currentModuleScene == removed) {
        scenes.currentModuleScene = nullptr;
    }
    // Its duplicates may go on with the record.
    if (removed->scene.use_count() == 1) {
        for (SceneRecord** current : {&scenes.currentScene, &scenes.textureScene}) {
            if (*current == removed->scene.get()) {
                *current = scenes.mainScene.get();
            }
        }
    }
    scenes.secondaryScenes[slot].reset();
}

void RegisterSecondaryScene(SceneDrawing& scene, SecondaryScene& secondary) {
    // Scripts may do it in each frame.
    if (std::ranges::find(scene.registeredSecondaryScenes, &secondary) ==
        scene.registeredSecondaryScenes.end()) {
        scene.registeredSecondaryScenes.push_back(&secondary);
    }
}

void UnregisterSecondaryScene(SceneDrawing& scene, const SecondaryScene& secondary) {
    std::vector<SecondaryScene*>& registered = scene.registeredSecondaryScenes;
    const auto found = std::ranges::find(registered, &secondary);
    if (found != registered.end()) {
        registered.erase(found);
    }
}

std::vector<SceneRecord*> FollowingScenes(const SceneDrawing& scene) {
    std::vector<SceneRecord*> records;
    if (scene.isSecondaryScene) {
        return records;
    }
    std::unordered_set<const SceneRecord*> found;
    for (const SecondaryScene* secondary : scene.registeredSecondaryScenes) {
        SceneRecord* record = secondary->scene.get();
        if (record != nullptr && found.insert(record).second) {
            records.push_back(record);
        }
    }
    return records;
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
