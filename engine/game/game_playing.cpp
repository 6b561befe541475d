#include "engine/game/game_playing.h"

#include <algorithm>
#include <utility>

#include "engine/animation/keyframe_playback.h"
#include "engine/game/game_camera.h"
#include "engine/game/game_device.h"
#include "engine/game/glow_pass.h"
#include "engine/game/object_methods.h"
#include "engine/game/run_settings.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/game/script_callbacks.h"
#include "engine/game/secondary_scenes.h"
#include "engine/game/sky_dome.h"
#include "engine/game/thread_shares.h"
#include "engine/render/quad_states.h"
#include "engine/render/render_states.h"
#include "engine/scene/drawing/daylight_glow.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/drawing/script_shaders.h"
#include "engine/scene/morphs.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/compiler.h"
#include "engine/script/gate.h"
#include "engine/script/parallel.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "engine/session/lightning.h"
#include "platform/files/last_write.h"
#include "platform/files/path_names.h"
#include "platform/system/machine.h"

namespace {

constexpr int loopFlag = 128; // of the project's runFlags; nothing reads the others
constexpr double turnOfThreadsSeconds = 0.004; // in each frame, at most

// A run share.
struct BeforeRun {
    std::string workFolder;
};

// A run share. The first frames build effects and buffers, for which a game doesn't wait: else its
// bodies would fall through the ground in one long step.
struct FirstFrames {
    int left = 3;
};

void SetFrameStep(Session& session, float frames) {
    GameRun& game = *session.game;
    game.frameStepFactor = game.fixedFrameStep > 0 ? game.fixedFrameStep : frames;
    NamedFloat(session.script->names, "TIME_DT") = game.frameStepFactor;
}

void TellAnimationKey(Session& session) {
    const KeyframeTrack& track = session.scenes->mainScene->keyframeTrack;
    NamedInt(session.script->names, "KEY") = track.currentKey;
    NamedInt(session.script->names, "NBFRAMES") = AnimationKeyCount(track);
}

// Scripts read them, and may change them.
void BindEngineNames(Session& session) {
    constexpr const char* parameters[] = {"PARAMETER1", "PARAMETER2", "PARAMETER3", "PARAMETER4"};
    ScriptNames& names = session.script->names;
    SceneRecord& scene = *session.scenes->mainScene;
    GlowOptions& glow = SessionShare<GlowOptions>(session);
    for (size_t i = 0; i < std::size(parameters); i++) {
        BindScriptName(names, parameters[i], scene.scriptParameters[i]);
    }
    BindScriptName(names, "SPEED", scene.keyframeTrack.animationSpeed);
    BindScriptName(names, "GLOW", glow.glowLevel);
    BindScriptName(names, "HIGHLIGHT", glow.highlightLevel);
    if (session.host->isPlayer) {
        glow.highlightLevel = 0;
        NamedInt(names, "OPENGL") = 1;
    }
}

// A script may end a call with any scene chosen.
void ChooseMainScene(Session& session) {
    Scenes& scenes = *session.scenes;
    scenes.currentScene = scenes.textureScene = scenes.mainScene.get();
    UseSceneTables(session, *scenes.mainScene);
}

void ResetRunShares(Session& session) {
    session.runShares.Reset();
    session.scenes->mainScene->runShares.Reset();
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            secondary->scene->runShares.Reset();
        }
    }
    session.lightning.Reset();
}

// ---- Errors

std::string ErrorReport(Session& session, const ScriptError& error) {
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && error.program != nullptr &&
            secondary->program.get() == error.program) {
            const std::string line = error.line > 0 ? " line " + std::to_string(error.line) : "";
            return error.message + " (" + error.function + ") SECONDARY FILE [" +
                   secondary->program->secondaryFile + "]" + line;
        }
    }
    return error.function.empty()
               ? error.message + "."
               : error.message + " In calling function \"" + error.function + "(...)\".";
}

// Takes the error of the script or of one of its threads, if there is one. The first one stays.
bool HasFailed(Session& session) {
    GameRun& game = *session.game;
    std::optional<ScriptError> error = TakeThreadError(*session.script);
    if (game.context != nullptr && game.context->failed) {
        error = ErrorOf(*game.context);
    }
    if (error && game.error.empty()) {
        game.error = ErrorReport(session, *error);
        const bool isOwn =
            error->program == game.scripts.programs[0].get() && !error->function.empty();
        game.errorLine = isOwn ? std::max(error->line, 0) : 0;
    }
    return !game.error.empty();
}

// Effects of old projects would be drawn without their light.
void CheckEffectParameters(Session& session) {
    if (FindScriptShaderWithOldConstantNames(*session.scenes->mainScene) != nullptr) {
        ReportScriptError(*session.game->context,
                          "Shader parameters 'COLOR' or 'AMBIENT' in upcase are now invalid.",
                          "OPEN");
    }
}

// ---- The script

void PrepareScript(Session& session) {
    ScriptNames& names = session.script->names;
    const SceneRecord& scene = *session.scenes->mainScene;
    RestoreScriptConstants(names);
    RestartScriptProgram(*session.game->scripts.programs[0]);
    NamedFloat(names, "TEST_UP") = 1;
    NamedFloat(names, "TEST_DOWN") = 100;
    NamedInt(names, "NBWO") = WorldObjectCount(scene);
    NamedInt(names, "NBWOADDED") = AddedObjectCount(scene);
    TellAnimationKey(session);
    session.game->context = std::make_unique<ScriptContext>(*session.script, &session);
}

// Runs OPEN, LOOP or CLOSE, which would forget an error that is pending.
void RunEntry(Session& session, std::unique_ptr<ScriptFunction> ScriptProgram::*entry) {
    GameRun& game = *session.game;
    if (game.context == nullptr || (HasFailed(session) && !session.host->isPlayer)) {
        return;
    }
    SceneRecord& scene = *session.scenes->mainScene;
    const int addedCount = AddedObjectCount(scene);
    RunScriptFunctionFloat(*game.context, *(*game.scripts.programs[0].*entry));
    if (AddedObjectCount(scene) > addedCount) {
        UpdateAddedObjectsFrom(scene, addedCount);
    }
}

bool KeysMoveCamera(Session& session, SceneRecord& scene) {
    return session.game->options.cameraAnimation && HasKeys(scene.keyframeTrack) &&
           !SceneRunShare<AnimationSwitch>(scene).keyframeAnimationOff;
}

} // namespace

void InitGameSession(Session& session, GameHost& host) {
    session.host = &host;
    InitScriptState(*session.script);
    InitThreadShares(session);
    BindEngineNames(session);
    session.script->badIndexIsError = !host.isPlayer;
    session.script->keepAlive = [&session, &host] {
        const bool isStopped = host.keepAlive(AwaitedFunction(*session.script));
        if (isStopped && session.game->gameRunActive) {
            session.game->runStopRequest = stopGame; // the script may end before it hears of it
        }
        return isStopped;
    };
    session.drawing->currentScene = &session.scenes->currentScene;
    session.drawing->runScript = [&session](const ScriptFunction& function) {
        RunCallback(session, &function);
    };
    InitEditorDefaults(*session.scenes->mainScene, *host.device);
}

bool StopGameOnScriptError(Session& session) {
    if (!HasFailed(session)) {
        return false;
    }
    if (session.host->isPlayer) {
        if (session.game->context != nullptr) {
            ClearScriptError(*session.game->context);
        }
        return false;
    }
    StopGameRun(session);
    return true;
}

bool LoopsAnimation(const SceneRecord& scene) {
    return (scene.runFlags & loopFlag) != 0;
}

void SetAnimationLoop(SceneRecord& scene, bool loops) {
    scene.runFlags = loops ? scene.runFlags | loopFlag : scene.runFlags & ~loopFlag;
}

std::string DescribeGameError(const GameRun& game, int line) {
    return game.error.empty() || line <= 0 ? game.error
                                           : "Line " + std::to_string(line) + ": " + game.error;
}

bool StartGameRun(Session& session) {
    GameRun& game = *session.game;
    if (game.gameRunActive) {
        return true;
    }
    game.gameRunActive = true;
    game.options.singlePlay = !LoopsAnimation(*session.scenes->mainScene);
    game.error.clear();
    game.errorLine = 0;
    game.frameDT = 0;
    PrepareSceneForGame(session);
    if (game.scripts.programs[0] != nullptr && game.options.executeScript) {
        PrepareScript(session);
    }
    BeginScriptRun(session);
    ChooseMainScene(session);
    RunEntry(session, &ScriptProgram::OPEN);
    if (game.context != nullptr && !session.host->isPlayer) {
        CheckEffectParameters(session);
    }
    ShowChangedSlots(*session.scenes->mainScene);
    RunGameHooks(session, GameMoment::Opened);
    RestartFrameTimer(session);
    game.lastAsked = game.lastFrame;
    return !StopGameOnScriptError(session);
}

bool RunGameFrame(Session& session) {
    GameRun& game = *session.game;
    game.scriptFramePresented = false;
    if (!game.gameRunActive) {
        return true;
    }
    AdvanceFrameTimer(session);
    if (int& left = RunShare<FirstFrames>(session).left; left > 0) {
        left--;
        SetFrameStep(session, std::min(game.frameStepFactor, 1.0f));
    }
    if (std::exchange(game.runStopRequest, goOn) == stopGame) {
        return StopGameRun(session);
    }
    SceneRecord& scene = *session.scenes->mainScene;
    if (!KeysMoveCamera(session, scene)) {
        RunShare<CameraRules>(session).animated.reset(); // a secondary scene's, in the last frame
    }
    ForgetSetMorphs(scene); // those that LOOP sets win over the keys
    TellAnimationKey(session);
    CopyObjectRadii(scene);
    UpdatePlacementMatrices(scene, PlacementOf(scene));
    RunGameHooks(session, GameMoment::BeforeLoop);
    if (game.options.executeScript || !session.host->isPlayer) {
        RunEntry(session, &ScriptProgram::LOOP);
    }
    RunObjectMethods(session, scene);
    // After LOOP, so that the moment that it chooses is seen in this frame.
    const bool goesOn = session.host->isPlayer || !HasFailed(session);
    const bool isOver = goesOn && StepSceneAnimation(session, scene);
    FinishScriptFrame(session);
    if (StopGameOnScriptError(session)) {
        return false;
    }
    // A script that wants to end it is answered in the next frame.
    return !isOver || game.runStopRequest == stopGame || StopGameRun(session);
}

void DrawGameView(Session& session) {
    Scenes& scenes = *session.scenes;
    SceneRecord& scene = *scenes.mainScene;
    const ScopedValue current(scenes.currentScene, &scene);
    UseSceneTables(session, scene);
    UpdateSceneCamera(session, scene);
    RenderDevice& device = *session.host->device;
    ClearTarget(device, 0, 0, 0, 1);
    device.farPlane = farPlaneOfViews;
    SetProjectionForSize(device, ViewportWidth(session), ViewportHeight(session));
    const int texture = RunShare<GameBackground>(session).backgroundTexture;
    if (texture >= 0 && device.eyeFrustum) {
        // In a headset it lies around the viewer.
        SetViewMatrix(device, scene.viewMatrix);
        DrawSkyDome(device, SessionShare<SkyDome>(session), {}, texture);
    } else if (texture >= 0) {
        const GpuViewport& view = device.activeViewport;
        const QuadStatesScope states(device, {});
        SetCurrentTexture(device, texture);
        DrawQuad2D(device, view.x, view.y, view.width, view.height, 0, 0, 1, 1, 1, 1, 1);
    }
    SetViewMatrix(device, scene.viewMatrix);
    if (!RunShare<RenderSettings>(session).skipDraw) {
        DrawSceneToTarget(session, true);
        if (scene.dayLightGlowOn) {
            DrawDayLightToScreen(scene);
        }
        DrawGlowPass(session, [&](bool fullPass) { DrawSceneToTarget(session, fullPass); });
    }
    Flush2DBatch(device);
}

bool StopGameRun(Session& session, bool restore) {
    GameRun& game = *session.game;
    if (!game.gameRunActive) {
        return true;
    }
    EndAllParallelFunctions(*session.script);
    ResetRegisteredMethods(*session.scenes->mainScene);
    RunClose(session, [&session] { RunEntry(session, &ScriptProgram::CLOSE); });
    EndAllParallelFunctions(*session.script); // those that CLOSE started
    const bool hasFailed = HasFailed(session);
    game.context.reset();
    // Modules edit the project, and theirs stays.
    const PanelLevels& levels = RunShare<PanelLevels>(session);
    session.scenes->mainScene->keyframeTrack.animationSpeed = levels.animationSpeed;
    if (!session.host->isPlayer) { // there the next project goes on with them
        const bool executesScript = game.options.executeScript; // chosen for the next start
        game.options = levels.switches;
        game.options.executeScript = executesScript;
    }
    EndScriptRun(session);
    game.gameRunActive = false;
    RestoreAfterGameRun(session, restore);
    game.frameDT = 0;
    RunGameHooks(session, GameMoment::Stopped);
    return !hasFailed;
}

void RunClose(Session& session, const std::function<void()>& run) {
    session.game->closeStart = ClockSeconds();
    run();
    session.game->closeStart = 0;
}

bool IsCloseLate(const Session& session) {
    const double start = session.game->closeStart;
    const double grace = session.script->parallelGraceSeconds;
    return start > 0 && ClockSeconds() - start > 20 * grace && SecondsSinceLastWrite() > 5 * grace;
}

void BeginScriptRun(Session& session) {
    ResetRunShares(session);
    const GlowOptions& glow = SessionShare<GlowOptions>(session);
    RunShare<BeforeRun>(session) = {session.project.workFolder};
    ThreadShare<LoadFolder>(session) = {session.project.workFolder};
    RunShare<PanelLevels>(session) = {glow.glowLevel, glow.highlightLevel,
                                      session.scenes->mainScene->keyframeTrack.animationSpeed,
                                      session.game->options};
    RememberMainTables(session);
    TakeThreadError(*session.script);
    session.game->runStopRequest = goOn;
    RestartFrameTimer(session);
    session.game->lastAsked = session.game->lastFrame;
    RunGameHooks(session, GameMoment::Start);
}

void FinishScriptFrame(Session& session) {
    LetScriptThreadsRun(*session.script, turnOfThreadsSeconds);
    RunGameHooks(session, GameMoment::AfterLoop);
    Scenes& scenes = *session.scenes;
    const SecondaryScene* module = scenes.currentModuleScene;
    ShowChangedSlots(module != nullptr && !module->sharedTextures ? *module->scene
                                                                  : *scenes.mainScene);
}

void EndScriptRun(Session& session) {
    EndAllParallelFunctions(*session.script, true);
    RenderDevice& device = *session.host->device;
    Flush2DBatch(device); // a script may have been stopped in the middle of its drawing
    Set2DBatchEffect(device, nullptr);
    TakeScreenBack(device);
    SetVertexBufferRedirect(device, false);
    device.autoCloneShaders = false;
    ChooseMainScene(session);

    RunGameHooks(session, GameMoment::Stop);
    ForgetScriptFunctions(session, nullptr);
    FreeAllSecondaryScenes(session);
    ClearProgressCallbacks(*session.script);
    session.project.workFolder = RunShare<BeforeRun>(session).workFolder;
    const PanelLevels& levels = RunShare<PanelLevels>(session);
    GlowOptions& glow = SessionShare<GlowOptions>(session);
    glow.glowLevel = levels.glow;
    glow.highlightLevel = levels.highlight;
    ResetRunShares(session);
    session.game->runStopRequest = goOn;
    session.game->scriptFramePresented = false;
    session.host->showPointer(true);
}

bool StepSceneAnimation(Session& session, SceneRecord& scene) {
    GameRun& game = *session.game;
    AnimatedScene animated = AnimatedSceneOf(scene);
    animated.cameraAnimationOption = game.options.cameraAnimation;
    animated.animationDisabled = SceneRunShare<AnimationSwitch>(scene).keyframeAnimationOff;
    animated.gameRunActive = true;
    const CameraView camera = GameCameraOf(scene);
    animated.camera.eye = camera.eye;
    animated.camera.target = camera.target;
    const auto play =
        &scene == session.scenes->mainScene.get() ? PlayAnimationFrame : PlaySceneAnimationFrame;
    if (play(scene.keyframeTrack, animated, game.frameDT, game.frameStepFactor,
             game.options.singlePlay)) {
        return true;
    }
    ShowAnimatedMorphs(scene, animated.morphs);
    if (&scene != session.scenes->mainScene.get()) {
        ForgetSetMorphs(scene); // others may set some before its next LOOP
    }
    if (KeysMoveCamera(session, scene)) {
        RunShare<CameraRules>(session).animated = animated.camera;
    }
    return false;
}

float ElapsedMilliseconds(Session& session) {
    const double now = ClockSeconds();
    return static_cast<float>((now - std::exchange(session.game->lastAsked, now)) * 1000);
}

void AdvanceFrameTimer(Session& session) {
    // Of 60 in a second. After a long pause the game goes on from where it stood.
    constexpr double framesEachSecond = 60;
    constexpr double longestPause = 100;
    GameRun& game = *session.game;
    const double now = ClockSeconds();
    const double frames = (now - std::exchange(game.lastFrame, now)) * framesEachSecond;
    if (game.fixedFrameStep > 0) {
        // Scripts that measure the time of a frame find the same.
        game.lastAsked += (frames - game.fixedFrameStep) / framesEachSecond;
    }
    SetFrameStep(session, frames <= longestPause ? static_cast<float>(frames) : 1);
}

void RestartFrameTimer(Session& session) {
    session.game->lastFrame = ClockSeconds();
    SetFrameStep(session, 1);
}
