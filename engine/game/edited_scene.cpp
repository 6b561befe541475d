#include "engine/game/edited_scene.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <optional>
#include <thread>
#include <utility>

#include "engine/animation/bone_pose.h"
#include "engine/animation/keyframe_commands.h"
#include "engine/game/object_pack_jobs.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/transforms.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/morphs.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_names.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_claims.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/snapshots/scene_snapshot.h"
#include "engine/scene/texture_loading.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/session/game_host.h"

namespace {

// How it was before the game.
struct EditedScene {
    SceneView view;
    SceneLighting lighting;
    SceneDrawing drawing;
    SceneShadows shadows;
    SceneReflections reflections;
    std::array<int, 3> shadersMethod = {};
    std::array<int, 2> selection = {-1, -1};
    bool editTargetAdded = false, glowTextures = false;
    std::array<int, 16> scriptParameters = {};
    OrbitAngles orbit;
    std::optional<SceneSnapshot> snapshot; // none: no game has been prepared

    DrawingState drawingState;
    decltype(RenderDevice::lights) lights;
    std::vector<int> activeLights;
    int lightCount = 0;
    float nearPlane = 0, farPlane = 0, projectionDistance = 0;
};

void KeepSettings(Session& session, const SceneRecord& scene) {
    const RenderDevice& device = *session.host->device;
    SessionShare<EditedScene>(session) = {.view = scene,
                                          .lighting = scene,
                                          .drawing = scene,
                                          .shadows = scene,
                                          .reflections = scene,
                                          .shadersMethod = scene.shadersMethod,
                                          .selection = scene.selectedObjectIndex,
                                          .editTargetAdded = scene.editTargetAdded,
                                          .glowTextures = scene.glowTextures,
                                          .scriptParameters = scene.scriptParameters,
                                          .orbit = scene.orbitAngles,
                                          .drawingState = *session.drawing,
                                          .lights = device.lights,
                                          .activeLights = device.activeLights,
                                          .lightCount = device.lightCount,
                                          .nearPlane = device.nearPlane,
                                          .farPlane = device.farPlane,
                                          .projectionDistance = device.projectionDistance};
}

void RestoreSettings(Session& session, SceneRecord& scene, EditedScene& edited) {
    // Their tiles are on the device, too: the snapshot brings both back.
    edited.lighting.lightmaps = scene.lightmaps;
    static_cast<SceneView&>(scene) = edited.view;
    static_cast<SceneLighting&>(scene) = std::move(edited.lighting);
    static_cast<SceneDrawing&>(scene) = std::move(edited.drawing);
    static_cast<SceneShadows&>(scene) = std::move(edited.shadows);
    static_cast<SceneReflections&>(scene) = edited.reflections;
    scene.registeredSecondaryScenes.clear();
    scene.placedFor = nullptr;
    SetShadersMethod(scene, edited.shadersMethod[0]);
    scene.shadersMethod = edited.shadersMethod;
    if (scene.glowTextures != edited.glowTextures) {
        SetGlowTextures(scene, edited.glowTextures);
    }

    edited.drawingState.scriptRunCount = session.drawing->scriptRunCount + 1;
    *session.drawing = std::move(edited.drawingState);

    RenderDevice& device = *session.host->device;
    device.lights = edited.lights;
    device.activeLights = edited.activeLights;
    device.lightCount = edited.lightCount;
    device.nearPlane = edited.nearPlane;
    device.farPlane = edited.farPlane;
    device.projectionDistance = edited.projectionDistance;
}

// The effects that scripts loaded, and all that chooses among effects.
void ResetShading(SceneRecord& scene) {
    ClearObjectSlotBindings(scene);
    FreeSceneEffectSlots(scene);
    scene.drawMethodStatic = scene.drawMethodDynamic = -1;
    scene.sameShaderForLod = true;
}

// What scripts set for single objects.
void ResetScriptValues(SceneRecord& scene) {
    const auto reset = [](SceneObjectState& state) {
        state.tag = 0;
        state.onlyShadows = false;
        state.vsParams = state.psParams = {};
        state.cloneOcclusion = {};
    };
    for (WorldObjectState& state : scene.worldStates) {
        reset(state);
    }
    for (AddedObjectState& state : scene.addedStates) {
        reset(state);
        state.diffuseBuffer.reset();
    }
    std::ranges::fill(scene.worldAnimated, 1);
    std::ranges::fill(scene.addedAnimated, 1);
}

// As after opening, whatever the author looks at.
void ShowFirstVertexKeys(SceneRecord& scene) {
    const auto reset = [](SceneObjectState& state) {
        state.morphKey1 = state.morphKey2 = 0;
        state.morphBlend = 0;
    };
    std::ranges::for_each(scene.worldStates, reset);
    std::ranges::for_each(scene.addedStates, reset);
    TakeShapesOutOfBakedLight(scene);
}

// Games rely on these, whatever the editor or the project's file have set.
void SetStartSettings(SceneRecord& scene, DrawingState& state) {
    constexpr int noReflectionMode = 31; // of SetSceneOption
    constexpr float shadowsLength = 25;
    const SceneView view;
    scene.zfar = view.zfar;
    scene.zfarLOD = view.zfarLOD;
    scene.zfarParticles = view.zfarParticles;
    scene.forcedShadowMapDistance = view.forcedShadowMapDistance;
    scene.clipping = view.clipping;

    const SceneDrawing drawing;
    scene.fullDrawDynamicLight = drawing.fullDrawDynamicLight;
    scene.dynamicLightIterations = drawing.dynamicLightIterations;
    scene.envMappingInLight = drawing.envMappingInLight;
    scene.varsLights = drawing.varsLights;
    scene.renderDrawDaylight = drawing.renderDrawDaylight;
    scene.drawEachEnviro = drawing.drawEachEnviro;
    scene.pointCloudTexture = pointTexture;
    scene.shadowsLOD = false;
    scene.shadowVolumeExtent = shadowsLength;
    scene.lightDrawThreshold = 4.9f;
    scene.visibleLights.clear();

    ResetEffectDetails(scene);
    SetSceneOption(scene, noReflectionMode);
    scene.waterEffectLevel = waterLevelOff;
    scene.waterScaling = false;
    scene.exteriorReflections = true;

    const DrawingState usual;
    state.daylightMinDistance = usual.daylightMinDistance;
    state.fourtyAngle = usual.fourtyAngle;
    state.zfarWaterDivisor = usual.zfarWaterDivisor;
    state.drawingStage = usual.drawingStage;
}

// OPEN may read their pixels, and the snapshot must not keep their stand-ins.
void WaitForDeferredTextures(SceneRecord& scene) {
    while (LoadDeferredTextures(scene)) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

} // namespace

void PrepareObjectsForRun(SceneRecord& scene) {
    UpdatePlacementMatrices(scene);
    UpdateAnimationPlaces(scene.keyframeTrack, AnimatedSceneOf(scene)); // until the run is over
    scene.keyframeTrack.currentKey = scene.keyframeTrack.loopCount = 0;
    for (const auto& skeleton : scene.worldSkeletons) {
        if (skeleton != nullptr) {
            ResetBonePoseOffsets(*skeleton);
        }
    }
    UpdateSkeletonKeyExtents(scene);
    SaveWorldStartTransforms(scene);
    for (WorldObjectState& state : scene.worldStates) {
        state.visible = true;
        state.onlyShadows = false;
    }
    for (AddedObjectState& state : scene.addedStates) {
        state.onlyShadows = false;
        state.cloneOcclusion = {};
    }
    ParseAllNameTags(scene);
    LinkNavigationMarkers(scene);
    HideMarkers(scene);
    RebuildObjectBuffersAll(scene);
    CopyObjectRadii(scene);
    assert(CheckScene(scene));
}

void PrepareSceneForGame(Session& session) {
    SceneRecord& scene = *session.scenes->mainScene;
    WaitForDeferredTextures(scene);
    if (scene.superRender) {
        TakeShapesOutOfBakedLight(scene); // the snapshot keeps this shape
    }
    KeepSettings(session, scene);
    SessionShare<EditedScene>(session).snapshot = TakeSnapshot(scene, {});
    ResetObjectSwapCounter();
    SetStartSettings(scene, *session.drawing);
    scene.sceneLoaded = true; // scripts can make all that a new project shows
    ResetShading(scene);
    ResetScriptValues(scene);
    ShowFirstVertexKeys(scene);
    PrepareObjectsForRun(scene);
}

void RestoreAfterGameRun(Session& session, bool restoreObjects) {
    SceneRecord& scene = *session.scenes->mainScene;
    EditedScene edited = std::exchange(SessionShare<EditedScene>(session), {});
    AwakeAllObjects(scene);
    DisableObjectSwap();
    ResetShading(scene);
    ResetScriptValues(scene);
    RestoreSettings(session, scene, edited);
    RestoreBaseAdded(scene);
    scene.selectedObjectIndex = edited.selection;
    scene.editTargetAdded = edited.editTargetAdded;
    scene.voxelObject.reset();
    scene.voxelBuffer.reset();
    for (const int object : RestoreWorldStartState(scene)) {
        CreateWorldVertexBuffer(scene, object);
    }
    scene.keyframeTrack.currentKey = scene.keyframeTrack.previousKey = 0;
    if (restoreObjects) {
        ReturnObjectsToStart(scene);
        ResetObjectDrawSlots(scene);
        scene.orbitAngles = edited.orbit;
    }
    if (restoreObjects && edited.snapshot) {
        // The user's.
        const int speed = scene.keyframeTrack.animationSpeed, runFlags = scene.runFlags;
        RestoreSnapshot(scene, *edited.snapshot,
                        {.scripts = false, .thumbnail = false, .files = false});
        session.project.hasChanges |= scene.scriptParameters != edited.scriptParameters;
        scene.keyframeTrack.animationSpeed = speed;
        scene.runFlags = runFlags;
        UpdateScene(scene);
        TakeShapesIntoBakedLight(scene);
    }
    ParseAllNameTags(scene); // scripts change the lamps that objects carry
    RebuildObjectBuffersAll(scene);
}

void ResetSceneRunState(SceneRecord& scene) {
    constexpr int noDaylightGlow = 33, noReflectionMode = 31; // of SetSceneOption
    const auto reset = [](const auto& objects, auto& states, std::vector<uint8_t>& animated) {
        for (size_t i = 0; i < objects.size(); i++) {
            UpdatePlacementMatrix(*objects[i]);
            states[i].visible = true;
            states[i].onlyShadows = false;
            animated[i] = 1;
        }
    };
    reset(scene.worldObjects, scene.worldStates, scene.worldAnimated);
    reset(scene.addedObjects, scene.addedStates, scene.addedAnimated);
    UpdateSkeletonKeyExtents(scene);
    scene.drawMethodStatic = scene.drawMethodDynamic = -1;
    scene.renderDrawDaylight = true;
    SetSceneOption(scene, noDaylightGlow);
    SetSceneOption(scene, noReflectionMode);
}

void ClearObjectSlotBindings(SceneRecord& scene) {
    scene.materialShaderContexts.clear();
    for (WorldObjectState& object : scene.worldStates) {
        object.shaderContexts.reset();
        object.ambientPass = true;
    }
    for (AddedObjectState& object : scene.addedStates) {
        object.shaderContexts.reset();
        object.ambientPass = true;
    }
}
