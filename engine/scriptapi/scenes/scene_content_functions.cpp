// All that the current scene holds at once, and what is around it.

#include "engine/game/game_device.h"
#include "engine/game/replaced_pictures.h"
#include "engine/game/secondary_scenes.h"
#include "engine/image/picture_files.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/updating/still_buffers.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/script_paths.h"

namespace {

// Lets `change` make the current scene's textures, lamps and baked light anew. A secondary scene
// gets a table of its own for that light, since the device's atlas belongs to the main scene.
template <class Change>
void ChangeContents(const ScriptCall& call, Change change) {
    SceneRecord& scene = CurrentScene(call);
    RenderDevice& device = DeviceOf(call);
    Scenes& scenes = *call.session->scenes;
    const SceneTablesScope former(device, {});
    UseSceneTables(*call.session, scene);
    const SecondaryScene* module = scenes.currentModuleScene;
    if (&scene == (module != nullptr ? module->scene.get() : scenes.mainScene.get())) {
        change(scene);
        return;
    }
    TabDeviceData data = {.textures = device.textures};
    SwapDeviceData(device, data);
    {
        const SceneLightsScope lights(*call.session, scene);
        change(scene);
        ShowLightmapTiles(scene);
    }
    SwapDeviceData(device, data);
    for (const auto& secondary : scenes.secondaryScenes) {
        if (secondary != nullptr && secondary->scene.get() == &scene) {
            secondary->lightmapTable = data.lightmaps;
        }
    }
}

// ---- The backup

struct BackupObject {
    ObjectId id = 0;
    std::unique_ptr<Object3D> mesh;
};

struct SceneBackup {
    std::array<std::vector<BackupObject>, 2> tables; // world objects, added objects
    std::vector<DeviceLight> lights;
};

// A session share.
struct SceneBackups {
    std::optional<SceneBackup> sceneBackup;
};

int32_t Backup(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    SceneBackup& backup = SessionShare<SceneBackups>(call).sceneBackup.emplace();
    for (const bool added : {false, true}) {
        for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
            backup.tables[added].push_back(
                {StateOf(scene, object).id, CopyWholeObject(ObjectOf(scene, object))});
        }
    }
    const RenderDevice& device = DeviceOf(call);
    backup.lights.assign(device.lights.begin(), device.lights.begin() + device.lightCount);
    return 0;
}

void RestoreCount(SceneRecord& scene, bool added, size_t count) {
    const auto& table = added ? scene.addedObjects : scene.worldObjects;
    while (table.size() > count) {
        (added ? DeleteAddedObject : DeleteWorldObject)(scene, static_cast<int>(table.size()) - 1);
    }
    while (table.size() < count) {
        auto empty = std::make_unique<Object3D>();
        const int object = added ? AddAddedObject(scene, std::move(empty))
                                 : AddWorldObject(scene, std::move(empty));
        (added ? scene.addedAnimated : scene.worldAnimated)[object] = 0; // it has no keys
    }
}

// An object that is still there keeps its baked light, and its place in memory.
void RestoreTable(SceneRecord& scene, bool added, const std::vector<BackupObject>& backup) {
    for (ObjectRef object = {added, 0}; object.index < std::ssize(backup); object.index++) {
        std::unique_ptr<Object3D> mesh = CopyWholeObject(*backup[object.index].mesh);
        if (StateOf(scene, object).id == backup[object.index].id) {
            ObjectOf(scene, object) = std::move(*mesh);
            ObjectOf(scene, object).changed = true;
        } else {
            (added ? ReplaceAddedObject : ReplaceWorldObject)(scene, object.index, std::move(mesh));
        }
    }
}

int32_t Restore(ScriptCall& call) {
    const std::optional<SceneBackup>& backup = SessionShare<SceneBackups>(call).sceneBackup;
    if (!backup) {
        return 0;
    }
    SceneRecord& scene = CurrentScene(call);
    RenderDevice& device = DeviceOf(call);
    device.lightCount = static_cast<int>(backup->lights.size());
    if (call.session->scenes->currentModuleScene == nullptr) { // else the device has its lamps
        call.session->scenes->mainScene->lightCount =
            std::min(device.lightCount, maximumSceneLights);
    }
    for (int i = 0; i < device.lightCount; i++) {
        const DeviceLight& light = backup->lights[i];
        SetLight(device, i, light.position, light.color.x, light.color.y, light.color.z,
                 light.attenuation, light.range);
    }
    for (const bool added : {false, true}) { // first all of them, as they name each other
        RestoreCount(scene, added, backup->tables[added].size());
    }
    for (const bool added : {false, true}) {
        RestoreTable(scene, added, backup->tables[added]);
    }
    const SceneLightsScope lights(*call.session, scene);
    UpdateDrawBuffers(scene);
    RebuildObjectBuffersAll(scene);
    return 0;
}

int32_t ForgetBackup(ScriptCall& call) {
    SessionShare<SceneBackups>(call).sceneBackup.reset();
    return 0;
}

int32_t Clean(ScriptCall& call) {
    constexpr int plantShadowsOfSun = 18; // of SetSceneOption
    constexpr int blankSize = 128;
    const auto goes = [&](int argument) { return call.Int(argument) == 0; };
    ChangeContents(call, [&](SceneRecord& scene) {
        const bool isSecondary = scene.isSecondaryScene;
        const bool hasOwnTextures =
            &scene == call.session->scenes->mainScene.get() || scene.textureSlots[0].used;
        SetSceneOption(scene, plantShadowsOfSun);
        EmptyScene(scene, {.worldObjects = goes(0),
                           .addedObjects = goes(1),
                           .lights = goes(4),
                           .vegetals = goes(2),
                           .textures = goes(3),
                           .packedFiles = false});
        scene.isSecondaryScene = isSecondary;
        if (hasOwnTextures) {
            static_cast<void>(TextureImageBlank(scene, 0, blankSize)); // else the slot stays free
        }
    });
    return 0;
}

// ---- The environment

int32_t RestoreEnvironment(ScriptCall& call) {
    Flush2DBatch(DeviceOf(call));
    PutBackDeviceTexture(*call.session, environmentTexture);
    PutBackDeviceTexture(*call.session, darkEnvironmentTexture);
    return 0;
}

int32_t LoadEnvironment(ScriptCall& call) {
    constexpr int side = 1024;
    const GameFile file = LoadPath(call, 0);
    ImageBuffer picture;
    if (!ReadScriptPicture(file, picture, LoadImageByExtension)) {
        return call.Fail("Error file " + file.path + " not found.");
    }
    ExpandGreyImage(picture);
    ImageResizeNearest(picture, side, side);
    KeepDeviceTexture(*call.session, environmentTexture);
    KeepDeviceTexture(*call.session, darkEnvironmentTexture);
    ShowEnvironment(DeviceOf(call), {picture, DarkenEnvironment(picture)});
    return 0;
}

int32_t GetProjection(ScriptCall& call) {
    call.SetMatrix(0, DeviceOf(call).projectionMatrix);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"backupSceneData", Backup},          {"restoreSceneData", Restore},
    {"cleanSceneData", ForgetBackup},     {"SceneClean", Clean},
    {"loadEnvironment", LoadEnvironment}, {"restoreEnvironment", RestoreEnvironment},
    {"loadProj", GetProjection},
};

} // namespace

void BindScenesSceneContentFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
