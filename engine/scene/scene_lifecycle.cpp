#include "engine/scene/scene_lifecycle.h"

#include "engine/render/render_device.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/vegetal_shadow_textures.h"

namespace {

constexpr int newSceneLightmapSize = 16;

void ClearTextures(SceneRecord& scene) {
    scene.textureLoading.reset();
    for (int i = 0; i < textureSlotCount; i++) {
        // A texture without heights may still show the flat ones of its placeholder.
        if (scene.textureSlots[i].used || scene.bumpSlots[i].used) {
            FreeTextureSlotDevice(scene, i);
        }
    }
    scene.textureSlots.assign(textureSlotCount, {});
    scene.bumpSlots.assign(textureSlotCount, {});
    scene.textureSlotUndo.clear();
    scene.bumpSlotUndo.clear();
    scene.slotExtras.assign(textureSlotCount, {});
}

void FreeImpostors(SceneObjects& scene) {
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        std::shared_ptr<Prop>& impostor = scene.addedStates[i].impostor;
        if (scene.addedProps[i] == impostor.get()) {
            scene.addedProps[i] = nullptr;
        }
        impostor.reset();
    }
}

void ClearVegetals(SceneRecord& scene) {
    FreeVegetalShadowTextures(scene);
    scene.vegetals.clear();
    scene.plantsWithShadow.reset();
    for (WorldObjectState& state : scene.worldStates) {
        state.vegetalShadowBuffer.reset();
    }
}

void ClearLights(SceneRecord& scene) {
    // A secondary scene's lights are not on the device while it isn't drawn.
    if (scene.device != nullptr && !scene.isSecondaryScene) {
        for (int i = 0; i < deviceLightCount; i++) {
            DisableLight(*scene.device, i);
        }
        scene.device->lightCount = 0;
    }
    scene.lightCount = 0;
    scene.lights.fill({});
    scene.shownLights.clear();
    scene.visibleLights.clear();
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *table) {
            object->lightSlots = object->secondLightSlots = Object3D::MakeEmptySlots();
        }
    }
}

} // namespace

void ClearSceneObjects(SceneRecord& scene, const ClearOptions& options) {
    scene.textureSlotBase = 0;
    scene.superRender = false;
    scene.toolMode = 0;
    scene.faceSelectMode = false;
    scene.selectedObjectIndex = {-1, -1};
    scene.registeredSecondaryScenes.clear();
    scene.materialShaderContexts.clear();
    scene.daylightShadowVolumes.reset();
    ForgetRooms(scene);
    for (SceneLight& light : scene.lights) {
        light.shadowVolumes.reset();
    }
    scene.voxelObject.reset();
    scene.voxelBuffer.reset();
    FreeImpostors(scene);

    if (options.addedObjects) {
        DeleteAllAddedObjects(scene);
    }
    if (options.worldObjects) {
        DeleteAllWorldObjects(scene);
        scene.lightmapSize = newSceneLightmapSize;
        ResetDefaultLightmaps(scene); // drops their baked light
    }
    if (options.vegetals) {
        ClearVegetals(scene);
    }
    if (options.lights) {
        ClearLights(scene);
    }
    if (options.textures) {
        ClearTextures(scene);
    }
    if (options.packedFiles) {
        scene.packedFiles.clear();
    }
}

void EmptyScene(SceneRecord& scene, const ClearOptions& options) {
    ClearSceneObjects(scene, options);
    ResetObjectDrawSlots(scene);
    scene.partitionCells = {15, 15, 15, 15};
    scene.groupSelections = {};
    scene.legacyBuffer.clear();
    scene.description.clear();
    ClearSceneEffectTable(scene);
    scene.preShaderExterior = scene.preShaderLighting = scene.preShaderDynamic = nullptr;
    scene.isSecondaryScene = false;
}

void FreeSceneEffectSlots(SceneShading& scene) {
    for (ScriptShader& shader : scene.scriptShaders) {
        shader.buffer.reset();
    }
}

void ClearSceneEffectTable(SceneShading& scene) {
    scene.scriptShaders = {};
}

void ResetObjectDrawSlots(SceneClones& scene) {
    scene.clones.clear();
}
