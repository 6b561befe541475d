// A scene with as many objects as it can hold: their boxes, neighbours, lights and draw buffers.

#include <benchmark/benchmark.h>

#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_buffers.h"
#include "engine/shapes/primitives.h"

namespace {

std::unique_ptr<Object3D> MakeTile(int number) {
    auto tile = std::make_unique<Object3D>();
    CreateGridMesh(*tile, 8, 8, 10);
    tile->x = 10.0f * static_cast<float>(number % 90);
    tile->z = 10.0f * static_cast<float>(number / 90);
    return tile;
}

struct FullScene {
    RenderDevice device;
    SceneRecord scene;

    FullScene() {
        scene.device = &device;
        for (int i = 0; i < maximumSceneObjects; i++) {
            AddAddedObject(scene, MakeTile(i));
        }
    }
};

void InMilliseconds(benchmark::internal::Benchmark* benchmark) {
    benchmark->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

void FreeBuffers(SceneRecord& scene) {
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        FreeAddedVertexBuffers(scene, i);
    }
}

void BuildBuffers(benchmark::State& state) {
    FullScene full;
    for (auto _ : state) {
        state.PauseTiming();
        FreeBuffers(full.scene);
        state.ResumeTiming();
        CreateObjectBuffers(full.scene);
    }
}
BENCHMARK(BuildBuffers)->Name("BuffersOf8192Objects/Brackfen")->Apply(InMilliseconds);

void BuildBuffersOneByOne(benchmark::State& state) {
    FullScene full;
    for (auto _ : state) {
        state.PauseTiming();
        FreeBuffers(full.scene);
        state.ResumeTiming();
        for (int i = 0; i < maximumSceneObjects; i++) {
            CreateAddedVertexBufferDefault(full.scene, i);
        }
    }
}
BENCHMARK(BuildBuffersOneByOne)
    ->Name("BuffersOf8192Objects/Brackfen, one by one")
    ->Apply(InMilliseconds);

void BuildChangedBuffers(benchmark::State& state) {
    FullScene full;
    CreateObjectBuffers(full.scene);
    for (auto _ : state) {
        full.scene.addedObjects[5]->changed = true;
        CreateObjectBuffers(full.scene);
    }
}
BENCHMARK(BuildChangedBuffers)->Name("BuffersOfOneChanged/Brackfen")->Apply(InMilliseconds);

void Refresh(benchmark::State& state) {
    FullScene full;
    for (auto _ : state) {
        RebuildObjectBuffersAll(full.scene);
    }
}
BENCHMARK(Refresh)->Name("RefreshOf8192Objects/Brackfen")->Apply(InMilliseconds);

// A forest: all but the first objects are instances of these.
void ReadTags(benchmark::State& state) {
    constexpr int sourceCount = 16;
    FullScene full;
    for (int i = 0; i < maximumSceneObjects; i++) {
        Object3D& object = *full.scene.addedObjects[i];
        object.name = "tree" + std::to_string(i);
        if (i >= sourceCount) {
            object.objectText = "IMPOSTORNAME \"tree" + std::to_string(i % sourceCount) + "\"";
        }
    }
    for (auto _ : state) {
        ParseAllNameTags(full.scene);
    }
}
BENCHMARK(ReadTags)->Name("TagsOf8192Instances/Brackfen")->Apply(InMilliseconds);

void FindBoundsAndNeighbours(benchmark::State& state) {
    SceneRecord scene;
    for (int i = 0; i < maximumSceneObjects; i++) {
        std::unique_ptr<Object3D> tile = MakeTile(i);
        TransformObjectVertices(*tile);
        AddWorldObject(scene, std::move(tile));
    }
    for (auto _ : state) {
        ComputeObjectBounds(scene);
    }
}
BENCHMARK(FindBoundsAndNeighbours)->Name("NeighboursOf8192Objects/Brackfen")->Apply(InMilliseconds);

} // namespace
