// A step of a sculpting brush on 1.6 million faces, and what its stroke begins with.

#include <benchmark/benchmark.h>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/deforming/brush_sculpting.h"
#include "engine/shapes/primitives.h"

namespace {

const Object3D& LargeSheet() {
    static const Object3D sheet = [] {
        Object3D object;
        CreateGridMesh(object, 10, 10, 900);
        ComputeVertexNormals(object);
        return object;
    }();
    return sheet;
}

// The argument is the brush's size in hundredths of the object's radius.
void StepOfStroke(benchmark::State& state) {
    constexpr uint8_t black = 0;
    Object3D sheet;
    DuplicateObjectInto(LargeSheet(), sheet);
    const SculptBrushState brush = {
        .force = 0.0001f, .size = static_cast<float>(state.range(0)) / 100, .noNewFaces = true};
    SculptSurface surface = MakeSculptSurface(sheet, brush, SculptSelection::Any);
    const BrushTouch touch = {.normal = sheet.faces[0].normal, .shape = {{&black, 1}, 1, 1}};
    size_t touched = 0;
    for (auto _ : state) {
        const SculptFootprint footprint = FindFootprint(surface, sheet, brush, touch);
        SculptNodes(surface, sheet, footprint, brush, touch, surface.meanPerimeter);
        touched = footprint.nodes.size();
    }
    state.counters["vertices"] = static_cast<double>(touched);
}
BENCHMARK(StepOfStroke)
    ->Name("StepOfStroke/Brackfen")
    ->Arg(5)
    ->Arg(10)
    ->Arg(40)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void BeginStroke(benchmark::State& state) {
    const Object3D& sheet = LargeSheet();
    for (auto _ : state) {
        benchmark::DoNotOptimize(MakeSculptSurface(sheet, {}, SculptSelection::Any));
    }
}
BENCHMARK(BeginStroke)->Name("BeginStroke/Brackfen")->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
