// Frames of the editor while one of many objects is dragged, and while the list of objects is
// scrolled. The argument is the number of objects, of which the same few are seen. Then those while
// a lasso selects parts of a mesh of 1.6 million faces, and the one at its end. The GPU only
// records, so this is the editor's own time.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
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
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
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
    const HandlePoints handle = MoveHandlePoints({1, 0, 0}, scene.orbitAngles.distance);
    SetEditorView(program);
    const ScreenPoint grip = Projector(program.device)(CurrentEditor(program).camera.cameraTarget +
                                                       handle[2 * handle.size() / 3]);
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

// ---- The lasso

constexpr int sheetSide = 900; // squares

// A circle around the middle of the view, in the same number of frames for each.
class LassoHand {
public:
    LassoHand(benchmark::State& state, Editor& editor)
        : editor(editor), selectsFaces(state.range(0) != 0) {
        auto sheet = std::make_unique<Object3D>();
        CreateGridMesh(*sheet, 10, 10, sheetSide);
        ComputeVertexNormals(*sheet);
        SceneRecord& scene = CurrentScene(editor.program);
        AddWorldObject(scene, std::move(sheet));
        MakeCurrent(scene, {false, 0});
        scene.orbitAngles.pitch = 1024; // from above
        (selectsFaces ? scene.faceSelectMode : scene.vertexSelectMode) = true;
        editor.Draw();
        editor.Draw();
        for (const int key : {Key::Space + 0, Key::Shift + 0, Key::LeftShift + 0}) {
            Keys(editor.program).keyStates[key] = 1;
        }
    }
    void Press() { Act(MouseAction::Press); }
    void Move() {
        step++;
        Act(MouseAction::Move);
    }
    void Release() { Act(MouseAction::Release); }

    bool HasSelected() const {
        const Object3D& sheet = *CurrentScene(editor.program).worldObjects[0];
        return selectsFaces ? std::ranges::any_of(sheet.faces,
                                                  [](const auto& face) { return face.mark != 0; })
                            : std::ranges::any_of(sheet.vertices, [](const auto& vertex) {
                                  return vertex.keyFlag != 0;
                              });
    }

private:
    void Act(MouseAction action) {
        constexpr float radius = 300, radiansOfStep = 0.1f;
        const float angle = static_cast<float>(step) * radiansOfStep;
        TakeMouseEvent(editor.program,
                       {.action = action,
                        .x = width / 2 + static_cast<int>(radius * std::cos(angle)),
                        .y = height / 2 + static_cast<int>(radius * std::sin(angle))});
        editor.Draw();
    }

    Editor& editor;
    bool selectsFaces;
    int step = 0;
};

void DragLasso(benchmark::State& state) {
    Editor editor(0);
    LassoHand hand(state, editor);
    hand.Press();
    for (auto _ : state) {
        hand.Move();
    }
    Check(state, editor);
    if (!hand.HasSelected()) {
        state.SkipWithError("The lasso selects nothing.");
    }
}

void EndLasso(benchmark::State& state) {
    constexpr int stepsOfLasso = 40;
    Editor editor(0);
    LassoHand hand(state, editor);
    for (auto _ : state) {
        state.PauseTiming();
        hand.Press();
        for (int i = 0; i < stepsOfLasso; i++) {
            hand.Move();
        }
        state.ResumeTiming();
        hand.Release();
    }
    Check(state, editor);
}

void OfFacesAndVertices(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgName("faces")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();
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
BENCHMARK(DragLasso)
    ->Name("EditorFrameOfALasso/Brackfen")
    ->Apply(OfFacesAndVertices)
    ->Iterations(40);
BENCHMARK(EndLasso)
    ->Name("EditorFrameAfterALasso/Brackfen")
    ->Apply(OfFacesAndVertices)
    ->Iterations(3);

} // namespace
