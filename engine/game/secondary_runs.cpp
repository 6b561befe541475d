#include "engine/game/secondary_runs.h"

#include <algorithm>
#include <optional>

#include "engine/game/game_camera.h"
#include "engine/game/game_playing.h"
#include "engine/game/object_methods.h"
#include "engine/game/object_pack_jobs.h"
#include "engine/game/run_shares.h"
#include "engine/game/secondary_scenes.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/parallel.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"

namespace {

struct Daylight {
    Vec3 color, direction;
    Vec4 ambient, ambient2;
};

// A run share of each scene.
struct SecondaryRun {
    std::optional<Daylight> savedLighting; // when it was opened
    float frameDT = 0;                     // see GameRun
};

// An entry function would forget an error that is pending.
void RunEntry(ScriptContext& context, const SceneVisit& visit,
              std::unique_ptr<ScriptFunction> ScriptProgram::*entry) {
    if (visit.program != nullptr && !context.failed) {
        RunScriptFunctionFloat(context, *(*visit.program.*entry));
    }
}

void UpdateNewObjects(Session& session, SceneRecord& scene, int formerCount) {
    if (AddedObjectCount(scene) > formerCount) {
        const SceneLightsScope lights(session, scene);
        UpdateAddedObjectsFrom(scene, formerCount);
        CopyObjectRadii(scene);
    }
}

void MarkAllInView(SceneRecord& scene) {
    for (WorldObjectState& state : scene.worldStates) {
        state.inView = true;
    }
    for (AddedObjectState& state : scene.addedStates) {
        state.inView = true;
    }
}

// What a run may have set for draws.
void ResetDrawSettings(SceneRecord& scene) {
    const SceneDrawing usual;
    scene.fullDrawDynamicLight = usual.fullDrawDynamicLight;
    scene.dynamicLightIterations = usual.dynamicLightIterations;
    scene.varsLights = usual.varsLights;
    scene.drawMethodStatic = scene.drawMethodDynamic = -1;
    ClearObjectSlotBindings(scene);
}

void ResetScriptSettings(SceneRecord& scene) {
    scene.clipping = 1;
    scene.zfar = scene.zfarParticles = SceneView().zfar;
    scene.zfarLOD = SceneView().zfarLOD;
    scene.waterEffectLevel = waterLevelOff;
    ResetEffectDetails(scene);
    ClearSceneEffectTable(scene);
    ResetRegisteredMethods(scene);
    SetVertexBufferRedirect(*scene.device, false);
}

void PrepareObjects(Session& session, SceneRecord& scene) {
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *table) {
            object->shadowed = true;
        }
    }
    for (AddedObjectState& state : scene.addedStates) {
        state.createdInRun = false;
    }
    const SceneLightsScope lights(session, scene);
    PrepareObjectsForRun(scene);
    MarkAllInView(scene);
}

// For the rest of this frame it stands in for the main scene's orbit, as a camera key does.
void LookThroughCameraOf(Session& session, SceneRecord& scene) {
    CameraRules& rules = RunShare<CameraRules>(session);
    rules.animated.reset();
    UpdateSceneCamera(session, scene);
    const CameraView camera = GameCameraOf(scene);
    rules.animated = CameraKey{.eye = camera.eye, .target = camera.target};
    ShowGameCamera(*session.scenes->mainScene, camera);
}

} // namespace

void OpenSecondaryScene(ScriptContext& context, SecondaryScene& secondary) {
    Session& session = *context.session;
    const SceneVisit visit(session, secondary);
    SceneRecord& scene = *visit.scene;
    PrepareObjects(session, scene);
    ResetDrawSettings(scene);
    if (visit.program != nullptr) {
        ResetScriptSettings(scene);
        SceneRunShare<AnimationSwitch>(scene) = {};
        SceneRunShare<SecondaryRun>(scene).savedLighting = {scene.lightColor, scene.lightDirection,
                                                            scene.ambient, scene.ambient2};
        const int addedCount = AddedObjectCount(scene);
        RunEntry(context, visit, &ScriptProgram::OPEN);
        UpdateNewObjects(session, scene, addedCount);
        session.host->input.virtualPointerX = session.host->input.virtualPointerY = 0;
    }
    session.scenes->mainScene->target = scene.target = {};
    SceneRunShare<SecondaryRun>(scene).frameDT = 0;
}

bool RunSecondarySceneLoop(ScriptContext& context, SecondaryScene& secondary,
                           const SecondaryStep& step) {
    Session& session = *context.session;
    const SceneVisit visit(session, secondary);
    SceneRecord& scene = *visit.scene;
    if (step.camera) {
        LookThroughCameraOf(session, scene);
    }
    MarkAllInView(scene);
    // Drawn inside another scene, its objects don't know where it stands.
    const bool isInside =
        std::ranges::count(session.scenes->mainScene->registeredSecondaryScenes, &secondary) > 0;
    UpdatePlacementMatrices(scene, isInside ? Mat4() : PlacementOf(scene));
    const ScopedValue clock(session.game->frameDT, SceneRunShare<SecondaryRun>(scene).frameDT);
    const int addedCount = AddedObjectCount(scene);
    RunEntry(context, visit, &ScriptProgram::LOOP);
    if (visit.Secondary() == nullptr) {
        return false;
    }
    if (visit.program != nullptr) {
        RunObjectMethods(session, scene);
    }
    UpdateNewObjects(session, scene, addedCount);
    const bool isOver = step.animate && StepSceneAnimation(session, scene);
    SceneRunShare<SecondaryRun>(scene).frameDT = session.game->frameDT;
    return isOver;
}

void CloseSecondaryScene(ScriptContext& context, SecondaryScene& secondary) {
    const SceneVisit visit(*context.session, secondary);
    SceneRecord& scene = *visit.scene;
    // A thread can't wait for its own end.
    if (visit.program != nullptr && !context.isParallel) {
        EndParallelFunctions(*visit.program);
    }
    ResetRegisteredMethods(scene);
    RunEntry(context, visit, &ScriptProgram::CLOSE);

    AwakeAllObjects(scene);
    for (const int object : RestoreWorldStartState(scene)) {
        CreateWorldVertexBuffer(scene, object);
    }
    if (const std::optional<Daylight>& saved = SceneRunShare<SecondaryRun>(scene).savedLighting) {
        scene.lightColor = saved->color;
        scene.lightDirection = saved->direction;
        scene.ambient = saved->ambient;
        scene.ambient2 = saved->ambient2;
    }
    scene.voxelObject.reset();
    scene.voxelBuffer.reset();
    ResetScriptSettings(scene);
    ResetDrawSettings(scene);
    ResetObjectDrawSlots(scene);
}
