// Frames of the editor while one of many objects is dragged, and while the list of objects is
// scrolled. The argument is the number of objects, of which the same few are seen. The GPU only
// records, so this is the editor's own time.

#include <benchmark/benchmark.h>

#include <cstdlib>

#include "editor/history/undo_history.h"
#include "editor/projects/editor_start.h"
#include "editor/projects/new_scene.h"
#include "editor/shell/editor_frame.h"
#include "editor/shell/window_input.h"
#include "editor/tools/object_list.h"
#include "editor/viewport/view_handles.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/targets.h"
#include "engine/scene/object_tables.h"
#include "engine/shapes/primitives.h"
#include "platform/gpu/recording_gpu.h"
#include "platform/ui/application.h"

namespace {

constexpr int width = 1600, height = 1000, seenObjects = 64;

struct Editor {
    explicit Editor(int objectCount) {
        program.folders = FindProgramFolders();
        program.device.options = {.programFolder = program.folders.program,
                                  .cacheFolder = program.folders.cache};
        program.device.gpu = std::make_unique<RecordingGpuDevice>();
        isReady = InitEditor(program, width, height);
        AddEditorPanels(program);
        ResetEditorForNewScene(program);
        SceneRecord& scene = CurrentScene(program);
        for (int i = 0; i < objectCount; i++) {
            auto box = std::make_unique<Object3D>();
            CreateBoxMesh(*box, 0.5f, 0.5f, 0.5f);
            box->status = exteriorStatus;
            box->x = static_cast<float>(i % 8 * 2);
            box->z = static_cast<float>(i / 8 % 8 * 2);
            box->y = i < seenObjects ? 0 : 10000.0f + static_cast<float>(i);
            AddWorldObject(scene, std::move(box));
        }
        MakeCurrent(scene, {false, 0});
        ResetUndoHistory(program);
        Draw();
        Draw();
    }

    void Draw() {
        static_cast<RecordingGpuDevice&>(*program.device.gpu).calls.clear();
        isReady = isReady && DrawEditorFrame(program, width, height);
    }

    // The interface draws its texts with it.
    const Application application{(setenv("QT_QPA_PLATFORM", "offscreen", 1), "benchmark")};
    EditorProgram program;
    bool isReady = false;
};

void Check(benchmark::State& state, const Editor& editor) {
    if (!editor.isReady) {
        state.SkipWithError("The editor can't draw.");
    }
}

void StillFrame(benchmark::State& state) {
    Editor editor(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        editor.Draw();
    }
    Check(state, editor);
}

// By the handle that stands where the camera looks.
void DragObject(benchmark::State& state) {
    Editor editor(static_cast<int>(state.range(0)));
    EditorProgram& program = editor.program;
    const SceneRecord& scene = CurrentScene(program);
    Keys(program).keyStates['T'] = 1;
    const HandlePoints handle = MoveHandlePoints(CurrentEditor(program).camera.cameraTarget,
                                                 {1, 0, 0}, scene.orbitAngles.distance);
    SetEditorView(program);
    const ScreenPoint grip = Projector(program.device)(handle[2 * handle.size() / 3]);
    MouseEvent event = {.x = static_cast<int>(grip.x), .y = static_cast<int>(grip.y)};
    TakeMouseEvent(program, event);
    editor.Draw();
    event.action = MouseAction::Press;
    TakeMouseEvent(program, event);
    editor.Draw();
    event.action = MouseAction::Move;
    const float start = scene.worldObjects[0]->x;
    for (auto _ : state) {
        event.x += 2;
        event.y += 2;
        TakeMouseEvent(program, event);
        editor.Draw();
    }
    Check(state, editor);
    if (scene.worldObjects[0]->x == start) {
        state.SkipWithError("The object wasn't dragged.");
    }
}

void ScrollList(benchmark::State& state) {
    Editor editor(static_cast<int>(state.range(0)));
    ToggleObjectList(editor.program);
    for (int i = 0; i < 100; i++) {
        editor.Draw(); // it slides in
    }
    const PixelBox list = LayOutObjectList(editor.program, false).box;
    const MouseEvent turn = {.action = MouseAction::Wheel,
                             .x = static_cast<int>(list.x + list.width / 2),
                             .y = static_cast<int>(list.y + list.height / 2),
                             .wheel = -1};
    for (auto _ : state) {
        TakeMouseEvent(editor.program, turn);
        editor.Draw();
    }
    Check(state, editor);
}

void OfFewAndMany(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(seenObjects)
        ->Arg(maximumSceneObjects)
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime()
        ->Iterations(60);
}

BENCHMARK(StillFrame)->Name("EditorFrame/Brackfen")->Apply(OfFewAndMany);
BENCHMARK(DragObject)->Name("EditorFrameOfADrag/Brackfen")->Apply(OfFewAndMany);
BENCHMARK(ScrollList)->Name("EditorFrameOfAScrolledList/Brackfen")->Apply(OfFewAndMany);

} // namespace
