#include "engine/scriptapi/game_playing.h"

#include <utility>

#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/object_names.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/context.h"
#include "engine/script/parallel.h"
#include "engine/session/game_run.h"
#include "engine/session/session.h"
#include "platform/system/machine.h"

namespace {

// What scripts may change, as each game finds it. The other shares of the scene belong to the
// project.
void ResetRunSettings(Session& session) {
    SceneRecord& scene = *session.scenes->mainScene;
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
    scene.drawMethodStatic = scene.drawMethodDynamic = -1;
    scene.shadowsLOD = false;

    scene.materialShaderContexts.clear();
    for (WorldObjectState& object : scene.worldStates) {
        object.shaderContexts.reset();
    }
    for (AddedObjectState& object : scene.addedStates) {
        object.shaderContexts.reset();
    }

    ResetEffectDetails(scene);
    scene.waterEffectLevel = waterLevelOff;

    const DrawingState state;
    session.drawing->daylightMinDistance = state.daylightMinDistance;
    session.drawing->fourtyAngle = state.fourtyAngle;
    session.drawing->zfarWaterDivisor = state.zfarWaterDivisor;
}

// Runs OPEN, LOOP or CLOSE. False: it has just failed.
bool RunEntry(Session& session, std::unique_ptr<ScriptFunction> ScriptProgram::*entry) {
    GameRun& game = *session.game;
    if (game.context == nullptr || !game.error.empty()) {
        return true;
    }
    SceneRecord& scene = *session.scenes->mainScene;
    const int addedCount = AddedObjectCount(scene);
    ScriptContext& context = *game.context;
    RunScriptFunctionFloat(context, *(*game.scripts.programs[0].*entry));
    if (AddedObjectCount(scene) > addedCount) {
        UpdateAddedObjectsFrom(scene, addedCount);
    }
    if (context.failed) {
        game.error = context.scriptErrorMessage;
        game.error += context.scriptErrorFunction.empty()
                          ? "."
                          : " In calling function \"" + context.scriptErrorFunction + "(...)\".";
    }
    return game.error.empty();
}

void PrepareScript(Session& session) {
    ScriptProgram& program = *session.game->scripts.programs[0];
    const SceneRecord& scene = *session.scenes->mainScene;
    RestoreScriptConstants(session.script->names);
    ResetScriptGlobals(program);
    NamedInt(session.script->names, "NBWO") = WorldObjectCount(scene);
    NamedInt(session.script->names, "NBWOADDED") = AddedObjectCount(scene);
    session.game->context = std::make_unique<ScriptContext>(*session.script, &session);
}

} // namespace

bool StartGameRun(Session& session) {
    GameRun& game = *session.game;
    SceneRecord& scene = *session.scenes->mainScene;
    if (game.gameRunActive) {
        return true;
    }
    game.gameRunActive = true;
    game.runStopRequest = goOn;
    game.error.clear();
    game.savedSelection = scene.selectedObjectIndex;
    game.savedOrbit = scene.orbitAngles;
    session.scenes->currentScene = session.scenes->textureScene = &scene;
    ResetRunSettings(session);
    FreeSceneEffectSlots(scene);

    StoreAnimationStartPositions(scene.keyframeTrack, AnimatedSceneOf(scene));
    scene.keyframeTrack.currentKey = 0;
    SaveWorldStartTransforms(scene);
    for (WorldObjectState& state : scene.worldStates) {
        state.visible = true;
    }
    LinkNavigationMarkers(scene);
    HideMarkers(scene);

    if (game.scripts.programs[0] != nullptr) {
        PrepareScript(session);
    }
    game.lastAsked = ClockSeconds();
    const bool isRunning = RunEntry(session, &ScriptProgram::OPEN);
    RestartFrameTimer(session);
    game.lastAsked = game.lastFrame;
    return isRunning;
}

bool RunGameFrame(Session& session) {
    GameRun& game = *session.game;
    if (!game.gameRunActive) {
        return true;
    }
    if (std::exchange(game.runStopRequest, goOn) == stopGame) {
        return StopGameRun(session);
    }
    AdvanceFrameTimer(session);
    return RunEntry(session, &ScriptProgram::LOOP);
}

bool StopGameRun(Session& session, bool restore) {
    GameRun& game = *session.game;
    if (!game.gameRunActive) {
        return true;
    }
    if (game.context != nullptr) {
        EndParallelFunctions(*game.scripts.programs[0]);
    }
    const bool isClosed = RunEntry(session, &ScriptProgram::CLOSE);
    if (game.context != nullptr) {
        EndParallelFunctions(*game.scripts.programs[0]); // those that CLOSE started
    }
    game.context.reset();
    game.gameRunActive = false;
    game.runStopRequest = goOn;

    SceneRecord& scene = *session.scenes->mainScene;
    session.scenes->currentScene = session.scenes->textureScene = &scene;
    ResetRunSettings(session);
    scene.registeredSecondaryScenes.clear();
    RestoreBaseAdded(scene);
    scene.selectedObjectIndex = game.savedSelection;
    for (const int object : RestoreWorldStartState(scene)) {
        CreateWorldVertexBuffer(scene, object);
    }
    if (restore) {
        ReturnObjectsToStart(scene);
        FreeSceneEffectSlots(scene);
        scene.orbitAngles = game.savedOrbit;
    }
    RebuildObjectBuffersAll(scene);
    return isClosed;
}

void ResetSceneRunState(SceneRecord& scene) {
    constexpr int noDaylightGlow = 33, noReflectionMode = 31; // of SetSceneOption
    const auto reset = [](const auto& objects, auto& states, std::vector<uint8_t>& animated) {
        for (size_t i = 0; i < objects.size(); i++) {
            Object3D& object = *objects[i];
            object.placementMatrix = ObjectPlacement(object);
            Mat4RotationPart(object.placementMatrix, object.placementRotation);
            states[i].visible = true;
            states[i].onlyShadows = false;
            animated[i] = 1;
        }
    };
    reset(scene.worldObjects, scene.worldStates, scene.worldAnimated);
    reset(scene.addedObjects, scene.addedStates, scene.addedAnimated);
    scene.drawMethodStatic = scene.drawMethodDynamic = -1;
    scene.renderDrawDaylight = true;
    SetSceneOption(scene, noDaylightGlow);
    SetSceneOption(scene, noReflectionMode);
}

float ElapsedMilliseconds(Session& session) {
    const double now = ClockSeconds();
    return static_cast<float>((now - std::exchange(session.game->lastAsked, now)) * 1000);
}

void AdvanceFrameTimer(Session& session) {
    // Of 60 in a second. After a long pause the game goes on from where it stood.
    constexpr double framesEachSecond = 60;
    constexpr double longestPause = 100;
    const double now = ClockSeconds();
    const double frames = (now - std::exchange(session.game->lastFrame, now)) * framesEachSecond;
    NamedFloat(session.script->names, "TIME_DT") =
        frames <= longestPause ? static_cast<float>(frames) : 1;
}

void RestartFrameTimer(Session& session) {
    session.game->lastFrame = ClockSeconds();
    NamedFloat(session.script->names, "TIME_DT") = 1;
}
