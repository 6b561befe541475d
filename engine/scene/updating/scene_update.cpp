#include "engine/scene/updating/scene_update.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <utility>

#include "engine/mesh/transforms.h"
#include "engine/modeller/modelling/quick_nurbs.h"
#include "engine/render/render_device.h"
#include "engine/scene/light_lists.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_names.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/texture_storage_tags.h"
#include "engine/scene/updating/still_buffers.h"
#include "platform/basics/hash.h"
#include "platform/system/machine.h"

namespace {

// ---- Noticing changes

// True: it is another value than the last time.
bool Note(uint64_t& last, uint64_t now) {
    return std::exchange(last, now) != now;
}

// With the device, without which objects get no lights.
template <typename States>
uint64_t HashOfTable(const SceneRecord& scene, const States& states) {
    uint64_t hash = HashNumbers(scene.device != nullptr);
    for (const SceneObjectState& state : states) {
        hash = HashNumbers(hash, state.id);
    }
    return hash;
}

// The statuses tell what is a room, and what daylight reaches.
uint64_t HashOfPlace(const Object3D& mesh, bool hasBones) {
    const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
    const Vec3 place = StandingPosition(mesh), turn = StandingRotation(mesh);
    return HashNumbers(bits(place.x), bits(place.y), bits(place.z), bits(turn.x), bits(turn.y),
                       bits(turn.z), mesh.status, mesh.status2, mesh.shadowed, mesh.impostorIndex,
                       hasBones);
}

// Tags name objects, and put lamps at the top or the bottom of a mesh.
uint64_t HashOfTags(const Object3D& mesh) {
    const std::hash<std::string> hash;
    return HashNumbers(hash(mesh.name), hash(mesh.objectText), mesh.impostorIndex,
                       mesh.changed.Stamp());
}

bool NoteTags(SceneRecord& scene) {
    bool isAnyNew = false;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        isAnyNew |= Note(scene.addedStates[i].updatedFor.tags, HashOfTags(*scene.addedObjects[i]));
    }
    return isAnyNew;
}

// The objects of a table that have to be measured. Sleeping ones wait until they are back.
std::vector<int> NoteMeshesAndPlaces(SceneRecord& scene, bool added) {
    std::vector<int> objects;
    for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
        const Object3D& mesh = ObjectOf(std::as_const(scene), object);
        SceneObjectState& state = StateOf(scene, object);
        if (mesh.swapped) {
            continue;
        }
        const bool hasBones = !added && scene.worldSkeletons[object.index] != nullptr;
        const bool isMoved = Note(state.updatedFor.place, HashOfPlace(mesh, hasBones));
        const bool isReshaped = Note(state.updatedFor.mesh, mesh.changed.Stamp());
        if (isReshaped) {
            state.cloneOcclusion = {};
        }
        if (isReshaped && !added) {
            scene.worldStates[object.index].pointCloudBuffer.reset(); // the next draw makes it
            scene.worldObjects[object.index]->derivedMesh.reset();    // see UpdateSmoothPreviews
        }
        if (isMoved || isReshaped) {
            objects.push_back(object.index);
        }
    }
    return objects;
}

// ---- Steps

void UpdateTags(SceneRecord& scene, bool isTableNew) {
    if (NoteTags(scene) || isTableNew) {
        ParseAllNameTags(scene);
        ApplyAddedTextureStorageModes(scene);
        LinkNavigationMarkers(scene);
        NoteTags(scene); // reading them writes texts and sources
    }
    TakeSourceSettings(scene);
}

void UpdateSmoothPreviews(SceneRecord& scene) {
    for (const std::unique_ptr<Object3D>& mesh : scene.worldObjects) {
        if (mesh->derivedMode == 0) {
            mesh->derivedMesh.reset();
        } else if (mesh->derivedMesh == nullptr && !mesh->swapped && !mesh->faces.empty()) {
            mesh->derivedMesh = QuickNurbsSmooth(*mesh, mesh->derivedMode == fullSmoothPreview
                                                            ? NurbsDivision::Nine
                                                            : NurbsDivision::Four);
        }
    }
}

// Making buffers computes normals, which is no new change.
void NoteRebuiltMeshes(SceneRecord& scene, const std::vector<ObjectRef>& rebuilt) {
    for (const ObjectRef object : rebuilt) {
        UpdatedFor& updatedFor = StateOf(scene, object).updatedFor;
        updatedFor.mesh = ObjectOf(scene, object).changed.Stamp();
        updatedFor.tags = HashOfTags(ObjectOf(scene, object));
    }
}

} // namespace

SceneUpdate UpdateScene(SceneRecord& scene) {
    SceneUpdate update;
    update.measured = UpdateSceneMeasures(scene);
    const double start = ClockSeconds();
    if (ComputeMissingGroupNormals(scene)) {
        update.normalsSeconds = ClockSeconds() - start;
    }
    update.rebuilt = UpdateDrawBuffers(scene);
    NoteRebuiltMeshes(scene, update.rebuilt);
    UpdateSmoothPreviews(scene);
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const std::unique_ptr<Object3D>& mesh : *table) {
            mesh->changed = false;
        }
    }
    return update;
}

std::vector<ObjectRef> UpdateSceneMeasures(SceneRecord& scene) {
    const bool areLightsNew = ShowSceneLights(scene);
    const bool isWorldTableNew =
        Note(scene.updatedWorldTable, HashOfTable(scene, scene.worldStates));
    const bool isAddedTableNew =
        Note(scene.updatedAddedTable, HashOfTable(scene, scene.addedStates));
    UpdateTags(scene, isAddedTableNew);

    const std::vector<int> world = NoteMeshesAndPlaces(scene, false);
    const std::vector<int> added = NoteMeshesAndPlaces(scene, true);
    const bool isWorldNew = !world.empty() || isWorldTableNew || scene.worldBoxes == nullptr;
    if (isWorldNew) {
        UpdateWorldObjectBounds(scene, world);
    }
    if (!added.empty()) {
        UpdateAddedObjectBounds(scene, added);
    }
    if (isWorldNew || !added.empty() || isAddedTableNew || areLightsNew) {
        ComputeLightLists(scene);
    }

    std::vector<ObjectRef> measured;
    for (const int object : world) {
        measured.push_back({false, object});
    }
    for (const int object : added) {
        measured.push_back({true, object});
    }
    return measured;
}

bool ShowSceneLights(SceneRecord& scene) {
    if (scene.device == nullptr || scene.isSecondaryScene) {
        return false;
    }
    RenderDevice& device = *scene.device;
    std::vector<DeviceLight>& shown = scene.shownLights;
    const int shownCount = static_cast<int>(shown.size());
    bool isAnyNew = shownCount != scene.lightCount;
    for (int i = scene.lightCount; i < shownCount; i++) {
        DisableLight(device, i);
    }
    shown.resize(scene.lightCount);
    for (int i = 0; i < scene.lightCount; i++) {
        const DeviceLight& light = scene.lights[i].fixed;
        if (i < shownCount && light == shown[i]) {
            continue;
        }
        SetLight(device, i, light.position, light.color.x, light.color.y, light.color.z,
                 light.attenuation, light.range);
        device.lights[i].shadowSetting = light.shadowSetting;
        light.active ? EnableLight(device, i) : DisableLight(device, i);
        shown[i] = light;
        isAnyNew = true;
    }
    if (isAnyNew) {
        device.lightCount = scene.lightCount;
    }
    return isAnyNew;
}
