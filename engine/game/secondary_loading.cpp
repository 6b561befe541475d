#include "engine/game/secondary_loading.h"

#include <algorithm>
#include <array>

#include "engine/game/edited_scene.h"
#include "engine/game/game_camera.h"
#include "engine/game/game_device.h"
#include "engine/game/game_files.h"
#include "engine/game/replaced_pictures.h"
#include "engine/game/run_settings.h"
#include "engine/game/secondary_scenes.h"
#include "engine/game/thread_shares.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/projects/project_loading.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/updating/still_buffers.h"
#include "engine/session/game_host.h"

namespace {

unsigned LoadFlags(Session& session, const SecondaryFile& file) {
    const SecondaryLoadOptions& options = ThreadShare<SecondaryLoadOptions>(session);
    unsigned flags = options.textureLoadMode | loadSecondaryScene | keepEffectSet;
    if (session.scenes->mainScene->shadersMethod[0] == 1) {
        flags |= forceFullShadowMaps;
    }
    if (file.sharedTextures) {
        flags |= withoutTextures;
    } else if (file.mayDefer && options.deferredLoading) {
        flags |= decodeTexturesLater;
    }
    return flags;
}

// A run share of each level: the main scene's methods when the level took them.
struct MethodsOfMainScene {
    std::array<int, 3> methods = {-1, -1, -1};
};

} // namespace

SecondaryScene& CreateSecondaryScene(Session& session, int slot) {
    constexpr int volumesWithEnds = 27; // of SetSceneOption
    SecondaryScene& secondary = InitSecondaryScene(session, slot);
    RenderDevice& device = *session.host->device;
    SceneRecord& main = *session.scenes->mainScene;
    {
        const SceneTablesScope former(device, secondary);
        UseSceneTables(session, main);
        secondary.textureTable = device.textures;
        secondary.lightmapTable = device.lightmaps;
    }
    secondary.sharedTextures = true;
    secondary.scene = std::make_shared<SceneRecord>();
    SceneRecord& scene = *secondary.scene;
    InitEditorDefaults(scene, device);
    SetSceneOption(scene, volumesWithEnds);
    scene.shadowVolumeExtent = ThreadShare<NewSceneShadows>(session).shadowLengthSetting;
    const CameraView camera = GameCameraOf(main);
    SetSceneCamera(scene, camera.eye, camera.target);
    TakeEffectsOfMainScene(session, scene);
    scene.isSecondaryScene = true;
    scene.glowTextures = main.glowTextures;
    return secondary;
}

std::string LoadSecondaryProject(Session& session, SecondaryScene& secondary,
                                 const SecondaryFile& file) {
    RenderDevice& device = *session.host->device;
    SceneRecord& scene = *secondary.scene;
    const ProjectLoadOptions options = {.flags = LoadFlags(session, file)};
    const PackedFile* packed =
        FindGameFile(session, *session.scenes->mainScene, file.name, file.path).packed;

    // Baked light is always its own: its tiles would take the place of those of the main scene.
    TabDeviceData data;
    if (file.sharedTextures) {
        data.textures = secondary.textureTable;
    }
    Flush2DBatch(device);
    SwapDeviceData(device, data);
    const ProjectLoadResult loaded =
        packed != nullptr ? LoadProject(scene, {packed->data.begin(), packed->data.end()}, options)
                          : LoadProjectFile(scene, file.path, options);
    SwapDeviceData(device, data);
    ShareReplacedTextures(session, data.textures);
    if (!loaded.placement) {
        return loaded.error;
    }

    secondary.path = file.path;
    secondary.sharedTextures = file.sharedTextures;
    secondary.textureTable = data.textures;
    if (!file.sharedObjects) {
        secondary.lightmapTable = data.lightmaps;
    }
    if (!file.sharedTextures && !ThreadShare<SecondaryLoadOptions>(session).basicTextures) {
        FreeTextureSlot(*data.textures, noiseTexture);
        FreeTextureSlot(*data.textures, discTexture);
    }
    if (scene.textureLoading == nullptr) {
        ReleaseEncodedTextureData(scene);
    }
    TakeEffectsOfMainScene(session, scene);
    return {};
}

bool CheckSecondarySceneTextures(const SecondaryScene& secondary) {
    const auto isSound = [&](const std::unique_ptr<Object3D>& object) {
        return std::ranges::all_of(object->faces, [&](const ObjectFace& face) {
            return face.nt >= normalMapOffset ||
                   GetTextureSlot(*secondary.textureTable, face.nt) != nullptr;
        });
    };
    return std::ranges::all_of(secondary.scene->worldObjects, isSound) &&
           std::ranges::all_of(secondary.scene->addedObjects, isSound);
}

void FinishSecondaryScene(Session& session, SecondaryScene& secondary) {
    SceneRecord& scene = *secondary.scene;
    const SceneTablesScope tables(*session.host->device, secondary);
    const SceneLightsScope lights(session, scene);
    ParseAllNameTags(scene);
    UpdateDrawBuffers(scene);
    RebuildObjectBuffersAll(scene);
    ResetSceneRunState(scene);
    scene.lightDrawThreshold = session.scenes->currentScene->lightDrawThreshold;
    scene.sceneLoaded = true;
}

void TakeEffectsOfMainScene(Session& session, SceneRecord& scene) {
    const SceneRecord& main = *session.scenes->mainScene;
    EffectSet& set = scene.effectSet;
    ShareEffectSet(main.effectSet, set);
    for (size_t i = 0; i < set.builtIn.size(); i++) {
        if (set.builtIn[i] == nullptr) {
            set.effects[i] = set.builtIn[i] = main.effectSet.builtIn[i];
        }
    }
    set.pointLightWarp = main.effectSet.pointLightWarp;
    std::array<int, 3>& taken = SceneRunShare<MethodsOfMainScene>(scene).methods;
    if (taken != main.shadersMethod) {
        taken = main.shadersMethod;
        ShareShadersMethod(main, scene);
    }
}
