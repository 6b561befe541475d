// What a user waits for after the key that plays a game, and after the one that stops it. The GPU
// only records, so this is the engine's own time. script_bench measures a call through the gate.

#include <benchmark/benchmark.h>

#include "engine/game/game_device.h"
#include "engine/game/game_playing.h"
#include "engine/game/project_scripts.h"
#include "engine/game/scene_render.h"
#include "engine/mesh/face_tags.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/all/script_functions.h"
#include "engine/session/game_host.h"
#include "engine/session/session.h"
#include "engine/shapes/spheres.h"
#include "platform/gpu/recording_gpu.h"

namespace {

constexpr int objectCount = 1000;

struct Editor {
    Editor() {
        const ProgramFolders folders = FindProgramFolders();
        device.options = {.programFolder = folders.program, .cacheFolder = folders.cache};
        device.gpu = std::make_unique<RecordingGpuDevice>();
        isReady = CreateGameDevice(device, 1920, 1080);
        InitGameSession(session, host);
        BindScriptFunctions(session);
        SceneRecord& scene = *session.scenes->mainScene;
        CreateEffectSet(device, scene.effectSet, {});
        for (int i = 0; i < objectCount; i++) {
            auto ball = std::make_unique<Object3D>();
            CreateSphereMeshClosed(*ball, 0.4f, 16);
            SetAllFaceTextures(*ball, whiteTexture);
            ball->x = static_cast<float>(i % 32);
            ball->z = static_cast<float>(i / 32);
            AddAddedObject(scene, std::move(ball));
        }
        scene.sceneLoaded = true;
        scene.orbitAngles.distance = 80;
        scene.scripts[0] = "int n; void OPEN() { n = 1; } void LOOP() { n++; } void CLOSE() {}";
        PrepareSceneView(scene);
        DrawSceneView(session, 1920, 1080); // as the editor has shown it
    }

    bool Play() {
        static_cast<RecordingGpuDevice&>(*device.gpu).calls.clear();
        BeginFrame(device);
        const bool runs = isReady && CompileProjectScript(session, compileShownScript) &&
                          StartGameRun(session) && RunGameFrame(session);
        DrawGameView(session);
        PresentFrame(device);
        return runs;
    }

    RenderDevice device;
    KeyTable keys;
    GameHost host = {.device = &device, .input = {.keys = &keys}};
    Session session;
    bool isReady = false;
};

void StartOrStop(benchmark::State& state, bool measuresStart) {
    Editor editor;
    for (auto _ : state) {
        for (const bool isStart : {true, false}) {
            if (isStart != measuresStart) {
                state.PauseTiming();
            }
            if (!(isStart ? editor.Play() : StopGameRun(editor.session))) {
                state.SkipWithError("the game doesn't run");
            }
            if (isStart != measuresStart) {
                state.ResumeTiming();
            }
        }
    }
}
BENCHMARK_CAPTURE(StartOrStop, start, true)
    ->Name("FirstFrameWith1000Objects/Brackfen")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(StartOrStop, stop, false)
    ->Name("StopWith1000Objects/Brackfen")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// The script alone, without the picture.
void MoveClones(benchmark::State& state) {
    Editor editor;
    editor.session.scenes->mainScene->scripts[0] = R"(
        float t;
        void OPEN() { int i; for (i = 0; i < 16384; i++) setCloneWOAsAdditionnal(i, 0); }
        void LOOP() {
            int i;
            t += 0.01;
            for (i = 0; i < 16384; i++) setClonePosition(i, i % 128, sin(t + i), i / 128);
        }
        void CLOSE() {})";
    const bool hasStarted = editor.Play();
    for (auto _ : state) {
        if (!hasStarted || !RunGameFrame(editor.session)) {
            state.SkipWithError("the game doesn't run");
            break;
        }
    }
    StopGameRun(editor.session);
}
BENCHMARK(MoveClones)
    ->Name("ScriptMoves16384Clones/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// With one texture, as a game draws its interface or a 2D world.
void DrawQuads(benchmark::State& state) {
    Editor editor;
    editor.session.scenes->mainScene->scripts[0] = R"(
        void OPEN() {}
        void LOOP() {
            int i;
            for (i = 0; i < 10000; i++)
                QuadBlendColor(TEXTURE_WHITE, i % 1900, i / 10, 16, 16, 1, 1, 1, 0.5);
        }
        void CLOSE() {})";
    const bool hasStarted = editor.Play();
    for (auto _ : state) {
        static_cast<RecordingGpuDevice&>(*editor.device.gpu).calls.clear();
        BeginFrame(editor.device);
        if (!hasStarted || !RunGameFrame(editor.session)) {
            state.SkipWithError("the game doesn't run");
            break;
        }
        Flush2DBatch(editor.device);
        state.counters["draws"] = editor.device.statistics.draws;
        PresentFrame(editor.device);
    }
    StopGameRun(editor.session);
}
BENCHMARK(DrawQuads)
    ->Name("ScriptDraws10000Quads/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

} // namespace
