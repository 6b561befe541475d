// What the pointer is on, in a scene with a mesh of 1.6 million faces and a small one before it.

#include <benchmark/benchmark.h>

#include "editor/viewport/picking.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/shapes/primitives.h"

namespace {

using Pick = Picked (*)(SceneRecord&, const PickRay&);

void FillScene(SceneRecord& scene) {
    for (const int squares : {895, 10}) {
        auto grid = std::make_unique<Object3D>();
        const float side = squares > 10 ? 100 : 10;
        CreateGridMesh(*grid, side, side, squares);
        grid->status = exteriorStatus;
        grid->y = squares > 10 ? 0 : -1;
        AddWorldObject(scene, std::move(grid));
    }
    UpdateScene(scene);
}

Picked Hover(SceneRecord& scene, const PickRay& ray) {
    return PickHoveredObject(scene, ray, {});
}

Picked Click(SceneRecord& scene, const PickRay& ray) {
    std::vector<std::string> journal;
    return ToggleAddedUnderCursor(scene, ray, {}, true, journal);
}

// The first click on the large mesh builds its tree of faces.
template <Pick pick, int raysBefore>
void MovePointer(benchmark::State& state) {
    SceneRecord scene;
    FillScene(scene);
    int step = 0;
    const auto nextRay = [&step] {
        const auto x = static_cast<float>(step++ % 61 - 30);
        return PickRay{{0, -20, 3}, {x, 180, -20}};
    };
    for (int i = 0; i < raysBefore; i++) {
        pick(scene, nextRay());
    }
    for (auto _ : state) {
        if (pick(scene, nextRay()).object < 0) {
            state.SkipWithError("The ray meets nothing.");
            break;
        }
    }
}

void InMilliseconds(benchmark::internal::Benchmark* benchmark) {
    benchmark->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(20);
}

BENCHMARK(MovePointer<Hover, 0>)->Name("HoverBesideALargeMesh/Brackfen")->Apply(InMilliseconds);
BENCHMARK(MovePointer<Click, 0>)
    ->Name("FirstClickOnALargeMesh/Brackfen")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(1);
BENCHMARK(MovePointer<Click, 1>)->Name("LaterClicksOnALargeMesh/Brackfen")->Apply(InMilliseconds);

} // namespace
