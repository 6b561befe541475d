#include "engine/scene/derived_data.h"

#include "engine/scene/lightmap_textures.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_record.h"

namespace {

void FreeWorldData(WorldObjectState& state) {
    for (auto* buffer :
         {&state.buffer, &state.shadowBuffer, &state.plainBuffer, &state.furtherBuffer,
          &state.emittanceBuffer, &state.vegetalShadowBuffer}) {
        buffer->reset();
    }
    state.precalculated.reset();
    state.precalculatedBump.reset();
}

void FreeAddedData(AddedObjectState& state) {
    for (auto* buffer :
         {&state.buffer, &state.shadowBuffer, &state.deformableBuffer, &state.diffuseBuffer}) {
        buffer->reset();
    }
    state.collisionMesh.reset();
}

} // namespace

void FreeSceneDerivedData(SceneRecord& scene) {
    for (WorldObjectState& state : scene.worldStates) {
        FreeWorldData(state);
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        FreeAddedData(scene.addedStates[i]);
        scene.addedObjects[i]->impostorIndex = -1;
    }
    for (Vegetal& vegetal : scene.vegetals) {
        vegetal.shadowCoverage.clear();
        vegetal.shadowSize = 0;
    }
    scene.daylightShadowVolumes.reset();
    ForgetRooms(scene);
    for (SceneLight& light : scene.lights) {
        light.shadowVolumes.reset();
    }
}

void ResetLightmapsAndBsp(SceneRecord& scene) {
    scene.textureSlotBase = 0;
    FreeSceneDerivedData(scene);
    ResetDefaultLightmaps(scene);
}
