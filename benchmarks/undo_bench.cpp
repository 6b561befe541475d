// Edits with their undo steps, and taking them back, in a scene with a mesh of 1.6 million faces.

#include <benchmark/benchmark.h>

#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/projects/scene_tabs.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr ObjectRef largeMesh = {false, 0}, smallMesh = {false, 1};

struct LargeProject {
    EditorProgram program;

    LargeProject() {
        CreateScene(program);
        SceneRecord& scene = CurrentScene(program);
        for (const int squares : {895, 10}) {
            auto grid = std::make_unique<Object3D>();
            CreateGridMesh(*grid, 100, 100, squares);
            grid->status = exteriorStatus;
            static_cast<void>(AddNewObject(scene, false, std::move(grid)));
        }
        UpdateScene(scene);
        ResetUndoHistory(program);
    }
};

template <ObjectRef object>
Outcome MoveVertex(Edit& edit) {
    return ChangeMeshes(edit, {object}, [](Object3D& mesh) { mesh.vertices[5].y += 0.01f; });
}

Outcome MoveLargeMesh(Edit& edit) {
    ObjectOf(edit.scene, largeMesh).x += 1;
    return Done();
}

template <Outcome (*operation)(Edit&)>
void MakeStep(benchmark::State& state) {
    LargeProject project;
    for (auto _ : state) {
        RunEdit(project.program, CommandId::PanelStep, operation);
    }
}

template <Outcome (*operation)(Edit&)>
void UndoStep(benchmark::State& state) {
    LargeProject project;
    for (auto _ : state) {
        state.PauseTiming();
        RunEdit(project.program, CommandId::PanelStep, operation);
        state.ResumeTiming();
        UndoLastStep(project.program);
    }
}

void InMilliseconds(benchmark::internal::Benchmark* benchmark) {
    benchmark->Unit(benchmark::kMillisecond)
        ->MeasureProcessCPUTime()
        ->UseRealTime()
        ->Iterations(10);
}

BENCHMARK(MakeStep<MoveVertex<smallMesh>>)
    ->Name("EditBesideALargeMesh/Brackfen")
    ->Apply(InMilliseconds);
BENCHMARK(UndoStep<MoveVertex<smallMesh>>)
    ->Name("UndoBesideALargeMesh/Brackfen")
    ->Apply(InMilliseconds);
BENCHMARK(MakeStep<MoveLargeMesh>)->Name("MoveALargeMesh/Brackfen")->Apply(InMilliseconds);
BENCHMARK(UndoStep<MoveLargeMesh>)->Name("UndoMovingALargeMesh/Brackfen")->Apply(InMilliseconds);
BENCHMARK(MakeStep<MoveVertex<largeMesh>>)
    ->Name("EditOfALargeMesh/Brackfen")
    ->Apply(InMilliseconds);
BENCHMARK(UndoStep<MoveVertex<largeMesh>>)
    ->Name("UndoEditOfALargeMesh/Brackfen")
    ->Apply(InMilliseconds);

} // namespace
